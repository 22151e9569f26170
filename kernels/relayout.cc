#include "kernels/relayout.h"

#include "kernels/rows.h"

namespace kernels {
namespace {

// Every n-th slice of 32 channels, from one on, as far as they hold `depth` channels.
view slices(view v, uint32_t from, uint32_t n, uint32_t depth) {
  uint32_t const all = (v.size[3] + 31) / 32, taken = (all + n - 1 - from) / n;
  v.blocks += (v.first[3] / 32 + from) * v.entry[3];
  v.entry[3] *= n;
  v.first[3] = 0;
  v.size[3] = std::min(depth, taken * 32);
  return v;
}

// out(y, x) = in(y * step + top, x * step + left), and 0 where that lies outside. It runs before every
// strided convolution, and faster than copy_window would.
template <uint32_t step> void take_every(view const& out, view const& in, uint32_t top, int32_t left) {
  with_rows({out, in}, [&]<class Row>(std::type_identity<Row>) {
    using T = typename Row::element;
    each_row(out, [&](coords c) {
      uint32_t const y = c[1] * step + top, outputs = out.size[2];
      uint32_t const inputs = c[0] < in.size[0] && y < in.size[1] ? in.size[2] : 0;
      Row const to(out, c), from(in, {c[0], y, 0, c[3]});
      to.each(0, outputs, [&](uint32_t i, auto pixel) {
        uint32_t const x = i * step + left;
        pixel.store(x < inputs ? from[x].template load<T>() : x32<T>{});
      });
    });
  });
}

// What a filter sees of a flat image. The taps of one of its rows are neighbours in memory, so a vector that
// is loaded from the right distance before them has them in their lanes; a mask takes the others away.
template <class T> class filter_view {
 public:
  filter_view(view const& in, taps const& filter)
      : first_(in.at<T>({})),
        end_(in.at<T>({in.size[0] - 1, in.size[1] - 1, in.size[2] - 1, 0}) + in.size[3]),
        in_(in),
        filter_(filter),
        run_(filter.columns * in.size[3]) {
    for (uint32_t i = 0; i < filter.rows; ++i)
      for (uint32_t lane = 0; lane < 32; ++lane) lanes_of_row_[i][lane] = lane / run_ == i ? T(-1) : 0;
  }

  // All pixels of the output's row at c.
  void gather(auto const to, coords c, uint32_t outputs) const {
    uint32_t const height = filter_.rows, width = in_.size[2], depth = in_.size[3], run = run_;
    T const* rows[32];
    for (uint32_t i = 0; i < height; ++i) {
      uint64_t const y = std::min<uint64_t>(uint64_t(c[1]) * filter_.stride_h + i, in_.size[1] - 1);
      rows[i] = in_.at<T>({c[0], uint32_t(y), 0, 0});
    }
    // Between these two elements of a row, windows lie in the image and vectors in its memory.
    int64_t const begin = 32 - (rows[0] - first_);
    int64_t const end = std::min<int64_t>(int64_t(width) * depth - run, end_ - rows[height - 1] - 32);
    int64_t const step = int64_t(filter_.stride_w) * depth;
    to.each(0, outputs, [&](uint32_t x, auto output) {
      int64_t const at = x * step;
      x32<T> pixel = {};
      if (at >= begin && at <= end) [[likely]]
        for (uint32_t i = 0; i < height; ++i)
          pixel |= load<x32<T>>(rows[i] + at - i * run) & lanes_of_row_[i];
      else
        pixel = one_by_one(rows, at);
      output.store(pixel);
    });
  }

 private:
  [[gnu::noinline]] x32<T> one_by_one(T const* const* rows, int64_t at) const {
    int64_t const inside = std::min<int64_t>(int64_t(in_.size[2]) * in_.size[3] - at, run_);
    T lanes[32] = {};
    for (uint32_t i = 0; i < filter_.rows; ++i)
      for (int64_t j = 0; j < inside; ++j) lanes[i * run_ + j] = rows[i][at + j];
    return load<x32<T>>(lanes);
  }

  T const *const first_, *const end_;  // of the image's memory
  view const in_;
  taps const filter_;
  uint32_t const run_;  // elements under a row of the filter
  x32<T> lanes_of_row_[32];
};

}  // namespace

void space2batch(view const& out, view const& in, cell const& of) {
  each_place(in, out, 0, of, [](view const& pixels, view const& images) { copy(images, pixels); });
}
void batch2space(view const& out, view const& in, cell const& of) {
  each_place(out, in, 0, of, [](view const& pixels, view const& images) { copy(pixels, images); });
}
void depth2space(view const& out, view const& in, cell const& of) {
  each_place(out, in, 3, of, [](view const& pixels, view const& channels) { copy(pixels, channels); });
}

void d2s_shortd_crouton(view const& out, view const& in, cell const& of) {
  with_rows({out}, [&]<class Row>(std::type_identity<Row>) {
    view const slice = range(out, 3, 0, 32);
    each_pixel(slice, [&](coords c) { Row(slice, c)[0].store(x32<typename Row::element>{}); });
  });
  depth2space(out, in, of);
}

void s2d_stride2(view const& out, view const& in, uint32_t filter_height, uint32_t filter_width) {
  uint32_t const rows = filter_height == 1 ? 1 : 2, columns = filter_width == 1 && rows == 2 ? 1 : 2;
  bool const shifted = filter_width > 1 && filter_width % 2;
  for (uint32_t i = 0; i < rows; ++i)
    for (uint32_t j = 0; j < columns; ++j)
      take_every<2>(slices(out, i * columns + j, rows * columns, in.size[3]), in, i, j && shifted ? -1 : j);
}

void s2d_conv3x3s4(view const& out, view const& in) {
  for (uint32_t tap = 0; tap < 9; ++tap) take_every<4>(slices(out, tap, 9, in.size[3]), in, tap / 3, tap % 3);
}

void im2col(view const& out, view const& in, taps const& filter) {
  if (empty(in) || !fits_one_slice(filter, in.size[3])) return;
  with_rows({out}, [&]<class Row>(std::type_identity<Row>) {
    filter_view<typename Row::element> const seen(in, filter);
    each_row(range(out, 3, 0, std::min(out.size[3], 32u)),
             [&](coords c) { seen.gather(Row(out, c), c, out.size[2]); });
  });
}

}  // namespace kernels
