// Work on whole pixels: 32 channels of one position in a register.
//
// For everything that combines neighbours: pooling, resizing, attention maps, depthwise filters. The layout
// is a template argument, so an address costs little. Padding is no special case: a view knows its origin.
#pragma once
#include <algorithm>
#include <array>
#include <cstring>

#include "kernels/blocks.h"
#include "kernels/vectors.h"

namespace kernels {

// Where a pixel's channels c[3] to c[3] + 31 stand: a whole slice of a block. v leaves out no pixels.
template <layout L> [[gnu::always_inline]] inline auto* pixel(view const& v, coords c) {
  using T = std::conditional_t<L.bytes == 1, uint8_t, std::conditional_t<L.bytes == 2, uint16_t, int32_t>>;
  uint32_t const b = c[0] + v.first[0], h = c[1] + v.first[1], w = c[2] + v.first[2];
  uint32_t const row = b * v.entry[0] + (h >> L.bits[1]) * v.entry[1];
  void* const block = v.blocks[row + (w >> L.bits[2]) * v.entry[2] + (c[3] + v.first[3]) / 32 * v.entry[3]];
  return static_cast<T*>(block) + L.at({0, h % (1u << L.bits[1]), w % (1u << L.bits[2]), 0});
}

// Interleaved neighbours share 32 words; where in each of them the pixel's channel begins, and its bits.
struct bits {
  uint32_t place, mask;
};
template <layout L> bits place_in_words(view const& v, coords c) {
  static_assert(L.bytes * L.step[3] == 4);
  uint32_t const row = (v.first[1] + c[1]) % L.mixed_rows, col = (v.first[2] + c[2]) % L.mixed_cols;
  return {8 * L.bytes * (row * L.mixed_cols + col), ~0u >> (32 - 8 * L.bytes)};
}

// Its channels as lanes of type V.
template <layout L, class V> [[gnu::always_inline]] inline x32<V> load(view const& v, coords c) {
  auto const* p = pixel<L>(v, c);
  if constexpr (L.step[3] == 1) {
    x32<std::remove_cvref_t<decltype(*p)>> a;
    std::memcpy(&a, p, sizeof a);
    return convert<V>(a);
  } else {
    auto const [place, mask] = place_in_words<L>(v, c);
    x32<uint32_t> a;
    std::memcpy(&a, p - place / L.bytes / 8, sizeof a);
    return convert<V>(a >> place & mask);
  }
}
template <layout L, class V> [[gnu::always_inline]] inline void store(view const& v, coords c, x32<V> value) {
  auto* p = pixel<L>(v, c);
  if constexpr (L.step[3] == 1) {
    auto const a = convert<std::remove_cvref_t<decltype(*p)>>(value);
    std::memcpy(p, &a, sizeof a);
  } else {
    auto const [place, mask] = place_in_words<L>(v, c);
    x32<uint32_t> a;
    std::memcpy(&a, p - place / L.bytes / 8, sizeof a);
    a = (a & ~(mask << place)) | (convert<uint32_t>(value) & mask) << place;
    std::memcpy(p - place / L.bytes / 8, &a, sizeof a);
  }
}

// f(c) for every pixel, 32 channels at a time.
template <class F> void each_pixel(view const& out, F f) {
  auto const [B, H, W, D] = out.size;
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t d = 0; d < D; d += 32)
      for (uint32_t h = 0; h < H; ++h)
        for (uint32_t w = 0; w < W; ++w) f(coords{b, h, w, d});
}

// The window of output (0, 0) begins at row `top`, column `left`, often outside the image.
struct window {
  uint32_t height, width, stride_h, stride_w;
  int32_t top = 0, left = 0;
};

// The pixels of a window that lie inside the image.
struct rectangle {
  uint32_t top, left, bottom, right;
  uint32_t pixels() const { return (bottom - top) * (right - left); }
};
inline rectangle inside(coords const& image, window const& k, uint32_t row, uint32_t column) {
  auto const within = [](int64_t at, uint32_t end) { return uint32_t(std::clamp<int64_t>(at, 0, end)); };
  int64_t const top = int64_t(row) * k.stride_h + k.top, left = int64_t(column) * k.stride_w + k.left;
  return {within(top, image[1]), within(left, image[2]), within(top + k.height, image[1]),
          within(left + k.width, image[2])};
}

// The columns of some rows of an image, each combined from top to bottom: neighbouring windows share them.
template <layout L, class V, class Add> class combined_columns {
 public:
  static constexpr int group = std::min(8, 1 << L.bits[2]);  // lie side by side in a block
  static constexpr int64_t most = 64, guaranteed = most - group + 1;

  combined_columns(view const& in, coords first, uint32_t rows, Add add)
      : in_(in), first_(first), rows_(rows), add_(add) {}

  // Columns `from` to `to`, `guaranteed` ones at most. Outside the image they are 0.
  x32<V> const* at(int64_t from, int64_t to) {
    if (from < begin_ || to > end_) {
      begin_ = end_ = from - (in_.first[2] + uint32_t(from)) % group;
      int64_t const last = std::max(to, int64_t(in_.size[2]));
      for (; end_ < std::min(begin_ + most, last); end_ += group) combine(end_, columns_ + (end_ - begin_));
    }
    return columns_ + (from - begin_);
  }

 private:
  void combine(int64_t x, x32<V>* to) {
    constexpr uint32_t block_height = 1u << L.bits[1];
    x32<V> sums[group] = {};
    uint32_t const end = x + group > 0 && x < in_.size[2] ? first_[1] + rows_ : 0;
    for (uint32_t y = first_[1], stop; y < end; y = stop) {
      stop = std::min(end, y + block_height - (in_.first[1] + y) % block_height);
      auto const* row = pixel<L>(in_, {first_[0], y, uint32_t(x), first_[3]});
      for (uint32_t i = y; i < stop; ++i, row += L.step[1])
#pragma GCC unroll 8
        for (uint32_t j = 0; j < group; ++j) sums[j] = add_(sums[j], column(row, j));
    }
#pragma GCC unroll 8
    for (int j = 0; j < group; ++j) to[j] = sums[j];
    for (int64_t j = 0; j < std::min<int64_t>(-x, group); ++j) to[j] = x32<V>{};
    for (int64_t j = std::max<int64_t>(in_.size[2] - x, 0); j < group; ++j) to[j] = x32<V>{};
  }

  static x32<V> column(auto const* row, uint32_t j) {
    if constexpr (L.step[3] == 1) {
      return convert<V>(kernels::load<x32<std::remove_cvref_t<decltype(*row)>>>(row + j * L.step[2]));
    } else {
      static_assert(L.bytes == 2 && L.step[3] == 2);
      auto const pair = kernels::load<x32<uint32_t>>(row + j / 2 * 2 * L.step[2]);
      return convert<V>(j % 2 ? pair >> 16 : pair & 0xFFFF);
    }
  }

  view const& in_;
  coords const first_;
  uint32_t const rows_;
  Add const add_;
  int64_t begin_ = 0, end_ = 0;
  x32<V> columns_[most];
};

// Adds `count` columns to each of n neighbouring windows. A function of its own, so that all sums stay in
// registers.
template <int n, int constant_stride, class V, class Add>
[[gnu::noinline]] void add_columns(x32<V>* sums, x32<V> const* p, int64_t count, int64_t any_stride,
                                   Add add) {
  int64_t const stride = constant_stride ? constant_stride : any_stride;
  x32<V> a[n];
#pragma GCC unroll 8
  for (int j = 0; j < n; ++j) a[j] = sums[j];
  for (int64_t i = 0; i < count; ++i, ++p)
#pragma GCC unroll 8
    for (int j = 0; j < n; ++j) a[j] = add(a[j], p[j * stride]);
#pragma GCC unroll 8
  for (int j = 0; j < n; ++j) sums[j] = a[j];
}

// Each output pixel is done(a, n): n pixels of its window lie inside the image, and `add` combined them, from
// 0 on. V is the narrowest lane that holds the result; a wider one costs up to ten times.
template <layout L, class V, class Add, class Done>
void pool(view const out, view const in, window const k, Add add, Done done) {
  using columns = combined_columns<L, V, Add>;
  auto const [B, H, W, D] = out.size;
  int64_t const stride = k.stride_w;
  int const n = 7 * stride < columns::guaranteed ? 8 : 1;  // windows that are worked on together
  auto* const add_to_windows = n == 1        ? add_columns<1, 0, V, Add>
                               : stride == 1 ? add_columns<8, 1, V, Add>
                               : stride == 2 ? add_columns<8, 2, V, Add>
                                             : add_columns<8, 0, V, Add>;
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t d = 0; d < D; d += 32)
      for (uint32_t h = 0; h < H; ++h) {
        rectangle const row = inside(in.size, k, h, 0);
        columns under(in, {b, row.top, 0, d}, row.bottom - row.top, add);
        for (uint32_t w = 0; w < W; w += n) {
          x32<V> sums[8] = {};
          int64_t const left = w * stride + k.left, others = (n - 1) * stride;
          int64_t const end = std::min<int64_t>(left + k.width, in.size[2]);
          for (int64_t x = std::max(left, -others), stop; x < end; x = stop) {
            stop = std::min(end, x + columns::guaranteed - others);
            add_to_windows(sums, under.at(x, stop + others), stop - x, stride, add);
          }
          bool const whole = left >= 0 && left + others + k.width <= in.size[2];
          for (uint32_t j = 0; j < std::min<uint32_t>(n, W - w); ++j) {
            uint32_t const pixels =
                whole ? (row.bottom - row.top) * k.width : inside(in.size, k, h, w + j).pixels();
            store<L, V>(out, {b, h, w + j, d}, done(sums[j], pixels));
          }
        }
      }
}

}  // namespace kernels
