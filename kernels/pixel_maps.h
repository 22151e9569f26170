// Functions of whole pixels: from the 32 channels of one place to the 32 channels of another.
//
// The ops of single image networks are such functions. An exported kernel does the blocks it is given, an op
// the pixels of its tensors, by one and the same function on views.
#pragma once
#include "kernels/lanes.h"
#include "kernels/pixels.h"

namespace kernels {

// out(p) = f(in(p)...) for all pixels p of `out`: f(uint8_t* out, uint8_t const* in...).
template <class F, class... V> void map_pixels(view const& out, F f, V const&... in) {
  each_pixel(out, [&](coords c) { f(pixel<tall_8>(out, c), pixel<tall_8>(in, c)...); });
}

// n blocks side by side as an image of 8 rows.
inline view row_of_blocks(void* const* table, uint32_t n) {
  coords const size = {1, 8, 8 * n, 32};
  return blocked(table, tall_8, size, size);
}

// The product of two codes around 128 as such a code, of which 128 steps are 1.
inline int32_t product_around_128(uint8_t a, uint8_t b) {
  int32_t const x = ((a - 128) * (b - 128) + 64) >> 7;
  return 128 + (x > 127 ? 127 : x);  // at least -127
}

}  // namespace kernels
