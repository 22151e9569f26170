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

// The pixels of `in` under the window of output pixel `at`, whose image is the same, with so many channels.
inline values pixels_under(values const& in, kernels::window const& k, coords at, uint32_t channels) {
  auto const along = [&](int axis, uint32_t stride, int32_t first, uint32_t length) {
    constexpr uint64_t far_behind = uint64_t(1) << 33;  // any image
    int64_t const begin = int64_t(std::min(uint64_t(at[axis]) * stride, far_behind)) + first;
    auto const inside = [&](int64_t x) { return uint32_t(std::clamp<int64_t>(x, 0, in.at.size[axis])); };
    return std::pair(inside(begin), inside(begin + length) - inside(begin));
  };
  auto const [top, rows] = along(1, k.stride_h, k.top, k.height);
  auto const [left, columns] = along(2, k.stride_w, k.left, k.width);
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

constexpr uint32_t most_columns_of_window = 64, most_under_run = 4 * run_length;

// As pool_in_reals, for a run of neighbours in one row. What lies under them, no more than most_under_run, is
// added up by columns first, each of them once.
template <class Add, class Done>
void pool_run(values const& out, values const& in, kernels::window const& k, coords at, coords run,
              float first, Add add, Done done) {
  uint32_t const channels = run[3], span = (run[2] - 1) * k.stride_w + k.width;
  int64_t const left = int64_t(at[2]) * k.stride_w + k.left;
  auto const inside = [&](uint32_t column) { return std::clamp<int64_t>(left + column, 0, in.at.size[2]); };
  values const under =
      pixels_under(in, {k.height, span, k.stride_h, k.stride_w, k.top, k.left}, at, channels);
  uint32_t const rows = under.at.size[1], columns = under.at.size[2];
  alignas(64) float totals[most_under_run];
  if (columns < span || rows == 0) std::fill_n(totals, span * channels, first);
  auto const add_rows = [&](coords from, coords some) {
    constexpr uint32_t most = 4;
    alignas(64) float room[most][run_length];
    float* const to = totals + (inside(0) - left + from[2]) * channels;
    for (uint32_t y = 0; y < rows; y += most) {
      float const* all[1 + most] = {to};  // the rows before, if any
      uint32_t const before = y > 0, n = std::min(most, rows - y);
      for (uint32_t i = 0; i < n; ++i)
        all[before + i] = floats_of_run(under, {0, y + i, from[2], 0}, some, room[i]);
      add_runs(to, all, before + n, some[2] * channels, first, add);
    }
  };
  each_run({1, 1, columns, channels}, add_rows, channels < in.at.size[3] ? 1 : run_length);

  make_run(out, at, run, [&](float* result) {
    // Without a stride, all windows go on by one column together.
    uint32_t const steps = k.stride_w == 1 ? 1 : run[2], length = run[2] * channels / steps;
    for (uint32_t i = 0; i < steps; ++i) {
      float const* columns_of_window[most_columns_of_window];
      for (uint32_t x = 0; x < k.width; ++x) columns_of_window[x] = totals + (i * k.stride_w + x) * channels;
      add_runs(result + i * length, columns_of_window, k.width, length, first, add);
    }
    auto const pixels = [&](uint32_t i) {  // of the i-th window that lie inside
      uint32_t const begin = i * k.stride_w;
      return rows * uint32_t(inside(begin + k.width) - inside(begin));
    };
    for (uint32_t i = 0, end; i < run[2]; i = end) {
      uint32_t const n = pixels(i);
      for (end = i + 1; end < run[2] && pixels(end) == n;) ++end;
      for (uint32_t c = i * channels; c < end * channels; ++c) result[c] = done(result[c], n);
    }
  });
}

// out(p) = done(total, n): `add` combines the n pixels under the window in real numbers, channel by channel.
// It changes nothing to add `first`. `in` has the images and channels of `out`.
template <class Add, class Done>
void pool_in_reals(values const& out, values const& in, kernels::window const& k, float first, Add add,
                   Done done) {
  if (k.stride_w == 0 || k.stride_w > k.width || k.width > most_columns_of_window) {
    auto const under = [&](coords at, coords run) { return pixels_under(in, k, at, run[3]); };
    return fold(out, under, first, add, done, 1);
  }
  auto const [B, H, W, D] = out.at.size;
  uint32_t const channels = std::clamp(D, 1u, most_under_run / std::max(k.width, 16u));
  uint32_t const columns =
      std::min((most_under_run / channels - k.width) / k.stride_w + 1, run_length / channels);
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t h = 0; h < H; ++h)
      for (uint32_t w = 0; w < W; w += columns)
        for (uint32_t d = 0; d < D; d += channels)
          pool_run(out, in, k, {b, h, w, d}, {1, 1, std::min(columns, W - w), std::min(channels, D - d)},
                   first, add, done);
}

// A cost that grows with the output and the window, the second input.
inline float by_window(Cost const&, Op const* op) {
  auto const [b, h, w, d] = view_of(output_of(op)).size;
  Tensor const& size = input_of(op, 1);
  return float(uint32_t(b * h * w * d * size.dim(1) * size.dim(2)));
}
