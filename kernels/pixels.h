// Work on whole pixels: 32 channels of one position in a register.
//
// For everything that combines neighbours: pooling, resizing, attention maps, depthwise filters. The layout
// is a template argument, so an address costs little. Padding is no special case: a view knows its origin.
#pragma once
#include <algorithm>
#include <cstring>

#include "kernels/blocks.h"
#include "kernels/vectors.h"

namespace kernels {

// Where a pixel's channels c[3] to c[3] + 31 stand; c[3] is a multiple of 32, and v leaves out no pixels.
template <layout L> [[gnu::always_inline]] inline auto* pixel(view const& v, coords c) {
  using T = std::conditional_t<L.bytes == 1, uint8_t, std::conditional_t<L.bytes == 2, uint16_t, int32_t>>;
  uint32_t const b = c[0] + v.first[0], h = c[1] + v.first[1], w = c[2] + v.first[2];
  uint32_t const row = b * v.entry[0] + (h >> L.bits[1]) * v.entry[1];
  void* const block = v.blocks[row + (w >> L.bits[2]) * v.entry[2] + c[3] / 32];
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
template <layout L, class V> x32<V> load(view const& v, coords c) {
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
template <layout L, class V> void store(view const& v, coords c, x32<V> value) {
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

// Each output pixel is done(a, n): n pixels of its window lie inside the image, and `add` combined them, from
// 0 on. V is the narrowest lane that holds the result; a wider one costs up to ten times.
template <layout L, class V, class Add, class Done>
void pool(view const out, view const in, window const k, Add add, Done done) {
  auto const inside = [](int64_t at, uint32_t end) { return uint32_t(std::clamp<int64_t>(at, 0, end)); };
  each_pixel(out, [&](coords c) {
    int64_t const top = int64_t(c[1]) * k.stride_h + k.top, left = int64_t(c[2]) * k.stride_w + k.left;
    uint32_t const y0 = inside(top, in.size[1]), y1 = inside(top + k.height, in.size[1]);
    uint32_t const x0 = inside(left, in.size[2]), x1 = inside(left + k.width, in.size[2]);
    x32<V> a{};
    for (uint32_t y = y0; y < y1; ++y)
      for (uint32_t x = x0; x < x1; ++x) a = add(a, load<L, V>(in, {c[0], y, x, c[3]}));
    store<L, V>(out, c, done(a, (y1 - y0) * (x1 - x0)));
  });
}

}  // namespace kernels
