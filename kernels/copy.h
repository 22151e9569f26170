// Moving elements between any two layouts.
//
// Slices, pads, concatenations, tiles, reshapes and the exchanges between depth, space and batch are all
// copies from a part of one tensor to a part of another. A copy advances in runs: as many columns and
// channels as lie at a fixed distance on both sides.
#pragma once
#include <algorithm>
#include <cstring>

#include "kernels/blocks.h"

namespace kernels {

// How many elements from coordinate c on along an axis lie at a fixed distance, and that distance.
struct stride {
  uint32_t count;
  ptrdiff_t step;
};
inline stride stride_from(view const& v, int axis, uint32_t c) {
  int32_t const every = int32_t(v.every[axis]);
  if (every == 0) return {~0u, 0};
  if (axis == 2 && v.order.mixed_cols > 1) return {1, 0};
  uint32_t const last = (1u << v.order.bits[axis]) - 1, at = (v.first[axis] + c * v.every[axis]) & last;
  ptrdiff_t const step = every * ptrdiff_t(v.order.step[axis]);
  if (every == 1) return {last - at + 1, step};
  return {every > 0 ? (last - at) / every + 1 : at / -every + 1, step};
}

struct steps {
  ptrdiff_t column, channel;
};
template <class T> void copy_run(uint32_t columns, uint32_t channels, T* out, steps o, T const* in, steps i) {
  auto const each_column = [&](auto copy_one) {
    for (uint32_t x = 0; x < columns; ++x) copy_one(out + x * o.column, in + x * i.column);
  };
  bool const joined = o.channel == 1 && i.channel == 1;
  if (joined && channels == 32)
    each_column([](T* to, T const* from) { std::memcpy(to, from, 32 * sizeof(T)); });
  else if (joined && o.column == channels && i.column == channels)
    std::memcpy(out, in, sizeof(T) * columns * channels);
  else if (joined)
    each_column([=](T* to, T const* from) { std::memcpy(to, from, channels * sizeof(T)); });
  else if (o.channel == 1 && i.channel == 0)
    each_column([=](T* to, T const* from) { std::fill_n(to, channels, *from); });
  else if (o.channel == 1 && i.channel == 2 && channels == 32)
    each_column([](T* to, T const* from) {
      for (int c = 0; c < 32; ++c) to[c] = from[2 * c];
    });
  else
    each_column([=](T* to, T const* from) {
      for (uint32_t c = 0; c < channels; ++c) to[c * o.channel] = from[c * i.channel];
    });
}

// Two columns of 32 channels become one interleaved pair.
template <class T> void copy_pair(T* out, T const* a, T const* b, ptrdiff_t step) {
  if (step == 1)
    for (int c = 0; c < 32; ++c) out[2 * c] = a[c], out[2 * c + 1] = b[c];
  else if (b == a + 1)
    std::memcpy(out, a, 64 * sizeof(T));
  else
    for (int c = 0; c < 32; ++c) out[2 * c] = a[2 * c], out[2 * c + 1] = b[2 * c];
}

template <class T> void copy_elements(view const out, view const in) {
  auto const [B, H, W, D] = out.size;
  bool const pairs = out.order.mixed_cols == 2 && out.order.mixed_rows == 1 && out.every[2] == 1;
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t h = 0; h < H; ++h)
      for (uint32_t d = 0, n; d < D; d += n) {
        stride const od = stride_from(out, 3, d), id = stride_from(in, 3, d);
        n = std::min({D - d, od.count, id.count});
        bool const by_pairs = pairs && n == 32 && (id.step == 1 || id.step == 2);
        for (uint32_t w = 0, k; w < W; w += k) {
          T* const o = out.at<T>({b, h, w, d});
          T const* const i = in.at<T>({b, h, w, d});
          if (by_pairs && w + 1 < W && (out.first[2] + w) % 2 == 0) {
            copy_pair(o, i, in.at<T>({b, h, w + 1, d}), id.step);
            k = 2;
            continue;
          }
          stride const ow = stride_from(out, 2, w), iw = stride_from(in, 2, w);
          k = std::min({W - w, ow.count, iw.count});
          copy_run(k, n, o, {ow.step, od.step}, i, {iw.step, id.step});
        }
      }
}

// out = in, bit by bit, for elements of one size. Where the extents of an axis differ, the first element of
// `in` there serves all. Only the elements of `out` are written; none, if `in` is empty.
inline void copy(view out, view in) {
  if (empty(in)) return;
  join_rows(out, in);
  in = repeated(in, out.size);
  if (out.order.bytes == 1)
    copy_elements<uint8_t>(out, in);
  else if (out.order.bytes == 2)
    copy_elements<uint16_t>(out, in);
  else
    copy_elements<uint32_t>(out, in);
}

// out(c) = in(c + start), and *value (one element) where that lies outside `in`: crops, pads, or both.
inline void copy_window(view out, view in, std::array<int64_t, 4> start, void const* value) {
  void* one = const_cast<void*>(value);
  view const outside = flat(&one, out.order.bytes, {1, 1, 1, 1});
  for (int i = 0; i < 4; ++i) {
    auto const piece = [i](view const& v, uint32_t at, uint32_t n) {
      coords first = {}, size = v.size;
      first[i] = at, size[i] = n;
      return part(v, first, size);
    };
    uint32_t const from = std::clamp<int64_t>(-start[i], 0, out.size[i]);
    uint32_t const to = std::clamp<int64_t>(in.size[i] - start[i], from, out.size[i]);
    copy(piece(out, 0, from), outside);
    copy(piece(out, to, out.size[i] - to), outside);
    out = piece(out, from, to - from);
    in = piece(in, uint32_t(from + start[i]), to - from);
  }
  copy(out, in);
}

}  // namespace kernels
