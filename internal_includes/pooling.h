// What the poolings share: the part of an image that a window covers, and which arithmetic a result is made
// in.
#pragma once
#include "include/op_unit.h"
#include "internal_includes/reduction.h"
#include "kernels/pooling.h"
#include "kernels/rescale.h"

// A square window that the vector unit pools, in fixed point: there halves go up, where real numbers go to
// the even code. All pieces of an image must be rounded alike. So nothing may choose between the two that
// differs between bands of rows: neither where a window begins there, nor how many rows there are.
struct UnitWindow {
  enum Layouts : uint32_t { tall_bytes = 1, wide_bytes = 2, words = 4, all = 7 };

  uint32_t side, stride, layouts;

  bool serves(kernels::window const& k, kernels::layout const& order) const {
    uint32_t const found = order.bytes == 2 ? words : order == kernels::wide_8 ? wide_bytes : tall_bytes;
    return k.height == side && k.width == side && k.stride_h == stride && k.stride_w == stride &&
           (layouts & found);
  }
};

// How far the codes of two tensors lie apart.
inline float ratio_of_steps(LayoutTensor const& from, LayoutTensor const& to) {
  return from.interface_scale() * to.interface_scale_recip();
}

// `out` holds codes of `in`, and gets its own instead.
inline void reencode(LayoutTensor& out, LayoutTensor const& in) {
  requant_blocks(
      view_of(out), view_of(out),
      {kernels::scaling::of_code(ratio_of_steps(in, out)), in.interface_offset(), out.interface_offset()});
}

// The rows or columns of an image under a window, or under neighbours that are as long together.
struct Stretch {
  uint32_t begin, count;
};
inline Stretch stretch_under(uint32_t window, uint32_t stride, int32_t first, uint32_t length,
                             uint32_t extent) {
  constexpr uint64_t far_behind = uint64_t(1) << 33;  // any image
  int64_t const begin = int64_t(std::min(uint64_t(window) * stride, far_behind)) + first;
  auto const inside = [&](int64_t x) { return uint32_t(std::clamp<int64_t>(x, 0, extent)); };
  return {inside(begin), inside(begin + length) - inside(begin)};
}

// The pixels of `in` under the window of output pixel `at`, whose image is the same, with so many channels.
inline values pixels_under(values const& in, kernels::window const& k, coords at, uint32_t channels) {
  auto const [top, rows] = stretch_under(at[1], k.stride_h, k.top, k.height, in.at.size[1]);
  auto const [left, columns] = stretch_under(at[2], k.stride_w, k.left, k.width, in.at.size[2]);
  return part(in, {at[0], top, left, at[3]}, {1, rows, columns, channels});
}

// to[i] = first + from[0][i] + from[1][i] + ..., for n runs of so many elements. `to` may be one of them.
template <class Add>
void add_runs(float* to, float const* const* from, uint32_t n, size_t length, float first, Add add) {
  using lanes = kernels::vec<float>;
  auto const add_all = [=](auto n) {
    auto const add_some = [=](size_t i, auto bytes) {
      lanes total = lanes{} + first;
      for (uint32_t k = 0; k < n; ++k) total = add(total, kernels::load_first<lanes>(from[k] + i, bytes));
      kernels::store_first(to + i, bytes, total);
    };
    size_t i = 0;
    for (; i + kernels::per_register<float> <= length; i += kernels::per_register<float>)
      add_some(i, std::integral_constant<size_t, sizeof(lanes)>());
    if (i < length) add_some(i, (length - i) * sizeof(float));
  };
  n == 3 ? add_all(std::integral_constant<uint32_t, 3>()) : add_all(n);  // the common one as a constant
}

// Some columns of an image as floats. Rows that have to be converted stay at hand, as the windows further
// down need them, too.
class Band {
 public:
  static constexpr uint32_t most_rows = 8, most_elements = run_length;  // of a row

  explicit Band(values const& v) : v_(v) { held_.fill(~0u); }

  // Stays until most_rows others have been asked for.
  float const* row(uint32_t y) {
    coords const size = {1, 1, v_.at.size[2], v_.at.size[3]};
    if (float const* const in_place = floats_in_place(v_, {0, y, 0, 0}, size)) return in_place;
    float* const room = room_[y % most_rows];
    if (std::exchange(held_[y % most_rows], y) != y)
      each_run(size, [&](coords at, coords run) {
        read_run(v_, {0, y, at[2], at[3]}, run, room + at[2] * size[3] + at[3]);
      });
    return room;
  }

 private:
  values const v_;
  std::array<uint32_t, most_rows> held_;
  alignas(64) float room_[most_rows][most_elements];
};

constexpr uint32_t most_columns_of_window = 64;
constexpr uint32_t most_rows_of_window = 1024;  // sums of more lose digits in a float
constexpr uint32_t most_results = 1024;  // of a row at once: the rows under them stay in the first cache

// As pool_in_reals, for neighbours that make a run of each row. The columns under them are added up first,
// each of them once.
template <class Add, class Done>
void pool_band(values const& out, values const& in, kernels::window const& k, float first, Add add, Done done,
               coords at, coords size) {
  uint32_t const channels = size[3], span = (size[2] - 1) * k.stride_w + k.width;
  Stretch const columns = stretch_under(at[2], k.stride_w, k.left, span, in.at.size[2]);
  Band band(part(in, {at[0], 0, columns.begin, at[3]}, {1, in.at.size[1], columns.count, channels}));
  alignas(64) float totals[Band::most_elements];
  std::fill_n(totals, span * channels, first);  // and that stays so outside the image
  int64_t const outside = columns.count ? columns.begin - (int64_t(at[2]) * k.stride_w + k.left) : 0;
  float* const inside = totals + outside * channels;

  for (; at[1] < size[1]; ++at[1]) {
    Stretch const rows = stretch_under(at[1], k.stride_h, k.top, k.height, in.at.size[1]);
    uint32_t done_rows = 0;
    do {
      float const* all[Band::most_rows] = {inside};
      uint32_t n = done_rows > 0;
      while (n < Band::most_rows && done_rows < rows.count) all[n++] = band.row(rows.begin + done_rows++);
      add_runs(inside, all, n, columns.count * channels, first, add);
    } while (done_rows < rows.count);

    make_run(out, at, {1, 1, size[2], channels}, [&](float* result) {
      // Without a stride, all windows go on by one column together.
      uint32_t const steps = k.stride_w == 1 ? 1 : size[2], length = size[2] * channels / steps;
      for (uint32_t i = 0; i < steps; ++i) {
        float const* all[most_columns_of_window];
        for (uint32_t x = 0; x < k.width; ++x) all[x] = totals + (i * k.stride_w + x) * channels;
        add_runs(result + i * length, all, k.width, length, first, add);
      }
      auto const pixels = [&](uint32_t i) {  // of the i-th window that lie inside
        return rows.count * stretch_under(at[2] + i, k.stride_w, k.left, k.width, in.at.size[2]).count;
      };
      for (uint32_t i = 0, end; i < size[2]; i = end) {
        uint32_t const n = pixels(i);
        for (end = i + 1; end < size[2] && pixels(end) == n;) ++end;
        for (uint32_t c = i * channels; c < end * channels; ++c) result[c] = done(result[c], n);
      }
    });
  }
}

// out(p) = done(total, n): `add` combines the n pixels under the window in real numbers, channel by channel.
// `first` must be neutral: it is added more than once. Under large windows, totals are of its type. `in` has
// the images and channels of `out`.
template <class T, class Add, class Done>
void pool_in_reals(values const& out, values const& in, kernels::window const& k, T first, Add add,
                   Done done) {
  bool const is_large = k.width > most_columns_of_window || k.height > most_rows_of_window;
  if (k.stride_w == 0 || k.stride_w > k.width || is_large) {
    auto const under = [&](coords at, coords run) { return pixels_under(in, k, at, run[3]); };
    return fold(out, under, first, add, done, 1);
  }
  auto const [B, H, W, D] = out.at.size;
  uint32_t const channels = std::clamp(D, 1u, Band::most_elements / std::max(k.width, 16u));
  uint32_t const columns =
      std::min((Band::most_elements / channels - k.width) / k.stride_w + 1, most_results / channels);
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t w = 0; w < W; w += columns)
      for (uint32_t d = 0; d < D; d += channels)
        pool_band(out, in, k, float(first), add, done, {b, 0, w, d},
                  {1, H, std::min(columns, W - w), std::min(channels, D - d)});
}

// A cost that grows with the output and the window, the second input.
inline float by_window(Cost const&, Op const* op) {
  auto const [b, h, w, d] = view_of(output_of(op)).size;
  Tensor const& size = input_of(op, 1);
  return float(uint32_t(b * h * w * d * size.dim(1) * size.dim(2)));
}
