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

// Whether the channels of every part lie in one slice each, from one of its channels on.
bool have_slices(uint32_t depth, cell const& of) {
  return depth % 32 == 0 || 32 % depth == 0 || uint64_t(of.rows) * of.columns * depth <= 32;
}

// Croutons of 16 bits keep two neighbouring pixels in the halves of their words.
template <class Row> constexpr bool paired = sizeof(typename Row::element) == 2;

void store_pair(auto const& left_pixel, x32<uint32_t> const& left, x32<uint32_t> const& right) {
  x32<uint32_t> const both = left | right << 16;
  std::memcpy(left_pixel.address(), &both, sizeof both);
}

// A row of an image's part, whose channels begin with channel `first` of a slice.
template <class Row> struct row_of_part {
  Row pixels;
  uint32_t first;

  // The channels of a pixel, as lanes; those after the last one are 0.
  auto operator[](uint32_t x) const {
    using T = typename Row::element;
    auto const pixel = pixels[x];
    if constexpr (!paired<Row>) {
      return load_first<x32<T>>(pixel.address() + first, 32 - first);
    } else {
      using half __attribute__((vector_size(64))) = uint32_t;
      if (first == 0) return pixel.template load<uint32_t>();
      // What is loaded may begin with the right pixel of a pair.
      T const* const from = pixel.address() + 2 * first;
      uint32_t const size = 4 * (32 - first) - 2, front = std::min(size, 64u);
      struct {
        half front, back;
      } const both = {load_first<half>(from, front), load_first<half>(from + 32, size - front)};
      return std::bit_cast<x32<uint32_t>>(both) & 0xFFFF;
    }
  }
};

// The pixels of a row of cells. Row j of the parts, part(j), has those in column j of each cell.
template <class Row> struct cells_row {
  Row pixels;
  uint32_t columns, width;  // of a cell, and how many cells there are
  bool from_pair;           // what is written begins with the left one of a pair

  void gather(auto part) const {
    uint32_t j = 0;
    if constexpr (paired<Row>)
      for (; from_pair && columns % 2 == 0 && j < columns; j += 2) {
        auto const left = part(j), right = part(j + 1);
        for (uint32_t x = 0; x < width; ++x) store_pair(pixels[x * columns + j], left[x], right[x]);
      }
    for (; j < columns; ++j) {
      auto const from = part(j);
      for (uint32_t x = 0; x < width; ++x) pixels[x * columns + j].store(from[x]);
    }
  }
  void scatter(auto part) const {
    using lane = std::conditional_t<paired<Row>, uint32_t, typename Row::element>;
    for (uint32_t j = 0; j < columns; ++j) {
      Row const to = part(j).pixels;
      auto const pixel = [&](uint32_t x) { return pixels[x * columns + j].template load<lane>(); };
      uint32_t x = 0;
      if constexpr (paired<Row>)
        for (; from_pair && x + 1 < width; x += 2) store_pair(to[x], pixel(x), pixel(x + 1));
      for (; x < width; ++x) to[x].store(pixel(x));
    }
  }
};

// `exchange` for croutons of one kind. It goes row by row, so that what the places of a cell share is still
// at hand.
template <class Row>
void exchange_pixels(view const& image, view const& many, int axis, cell const& of, bool into_space) {
  coords const cells = {image.size[0], image.size[1] / of.rows, image.size[2] / of.columns, image.size[3]};
  bool const from_pair = (into_space ? image : many).first[2] % 2 == 0;
  each_row({nullptr, {}, cells}, [&](coords const c) {
    for (uint32_t i = 0; i < of.rows; ++i) {
      auto const part = [&](uint32_t j) -> row_of_part<Row> {
        coords at = c;
        at[axis] += (i * of.columns + j) * image.size[axis];
        uint32_t const first = at[3] % 32;
        at[3] -= first;
        return {Row(many, at), first};
      };
      cells_row<Row> const row = {Row(image, {c[0], c[1] * of.rows + i, 0, c[3]}), of.columns, cells[2],
                                  from_pair};
      into_space ? row.gather(part) : row.scatter(part);
    }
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

void exchange(view const& image, view const& many, int axis, cell const& of, bool into_space) {
  coords parts = image.size;
  bool fits = of.rows > 0 && of.columns > 0 && image.size[1] % of.rows == 0 &&
              image.size[2] % of.columns == 0 && !empty(image);
  if (fits) {
    parts[1] /= of.rows, parts[2] /= of.columns;
    uint64_t const all = uint64_t(parts[axis]) * of.rows * of.columns;
    parts[axis] = uint32_t(all);
    fits = all <= UINT32_MAX && many.size == parts &&
           (axis == 0 || (into_space ? have_slices(image.size[3], of) : image.size[3] % 32 == 0));
  }
  for (layout const* const order : {&tall_8, &wide_8, &tall_16})
    if (fits && has_whole_pixels(image, *order) && has_whole_pixels(many, *order))
      return with_rows({image, many}, [&]<class Row>(std::type_identity<Row>) {
        if constexpr (!std::is_same_v<Row, any_row<typename Row::element>>)
          exchange_pixels<Row>(image, many, axis, of, into_space);
      });
  each_place(image, many, axis, of, [&](view const& pixels, view const& part) {
    into_space ? copy(pixels, part) : copy(part, pixels);
  });
}

void space2batch(view const& out, view const& in, cell const& of) { exchange(in, out, 0, of, false); }
void batch2space(view const& out, view const& in, cell const& of) { exchange(out, in, 0, of, true); }
void depth2space(view const& out, view const& in, cell const& of) { exchange(out, in, 3, of, true); }

void d2s_shortd_crouton(view const& out, view const& in, cell const& of) {
  with_rows({out}, [&]<class Row>(std::type_identity<Row>) {
    view const slice = range(out, 3, 0, 32);
    each_pixel(slice, [&](coords c) { Row(slice, c)[0].store(x32<typename Row::element>{}); });
  });
  each_place(out, in, 3, of, [](view const& pixels, view const& channels) { copy(pixels, channels); });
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
