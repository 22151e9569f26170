// Sums of products of neighbours, the core of every convolution and matrix product on codes: one instruction
// where the machine has it. Keep a tile of sums in registers and stream the weights once.
#pragma once
#include "kernels/vectors.h"
#if defined(__AVX512VNNI__) || defined(__AVX512BW__)
#include <immintrin.h>
#endif

namespace kernels {

using u32x16 = uint32_t __attribute__((vector_size(64)));

// 16 sums of 4 products, unsigned activations by signed weights. Here and below, sums wrap.
inline i32x16 dot4(i32x16 sum, u8x64 activations, i8x64 weights) {
#ifdef __AVX512VNNI__
  return i32x16(_mm512_dpbusd_epi32(__m512i(sum), __m512i(activations), __m512i(weights)));
#else
  i32x16 products = {};
  for (int bit = 0; bit < 32; bit += 8)
    products += (i32x16(activations) >> bit & 255) * (i32x16(weights) << (24 - bit) >> 24);
  return i32x16(u32x16(sum) + u32x16(products));
#endif
}

// 16 sums of 2 products of 16 bits.
inline i32x16 dot2(i32x16 sum, i16x32 a, i16x32 b) {
#ifdef __AVX512VNNI__
  return i32x16(_mm512_dpwssd_epi32(__m512i(sum), __m512i(a), __m512i(b)));
#else
  i32x16 const odd = (i32x16(a) >> 16) * (i32x16(b) >> 16);
  i32x16 const even = (i32x16(a) << 16 >> 16) * (i32x16(b) << 16 >> 16);
  return i32x16(u32x16(sum) + u32x16(odd) + u32x16(even));
#endif
}

// a * b / 32768, to the nearest: the product of two fractions.
inline i16x32 mul_fractions(i16x32 a, i16x32 b) {
#ifdef __AVX512BW__
  return i16x32(_mm512_mulhrs_epi16(__m512i(a), __m512i(b)));
#else
  return convert<int16_t>((convert<int32_t>(a) * convert<int32_t>(b) + (1 << 14)) >> 15);
#endif
}

}  // namespace kernels
