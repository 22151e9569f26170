// Sums of products of neighbours, the core of every convolution and matrix product on codes: one instruction
// where the machine has it. Keep a tile of sums in registers and stream the weights once.
#pragma once
#include <array>
#include <bit>

#include "kernels/vectors.h"

namespace kernels {

// A sum of 2 products of 16 bits in each lane. Here and below, sums wrap.
inline vec<int32_t> dot2(vec<int32_t> sum, vec<int16_t> a, vec<int16_t> b) {
#if defined(__AVX512VNNI__) && defined(__AVX512BW__)
  return vec<int32_t>(_mm512_dpwssd_epi32(__m512i(sum), __m512i(a), __m512i(b)));
#elif defined(__AVXVNNI__) && !defined(__AVX512BW__)
  return vec<int32_t>(_mm256_dpwssd_avx_epi32(__m256i(sum), __m256i(a), __m256i(b)));
#else
  using wrapping = vec<uint32_t>;
#if defined(__AVX512BW__)
  auto const products = wrapping(_mm512_madd_epi16(__m512i(a), __m512i(b)));
#elif defined(__AVX2__)
  auto const products = wrapping(_mm256_madd_epi16(__m256i(a), __m256i(b)));
#else
  using pairs = vec<int32_t>;
  auto const products = wrapping((pairs(a) >> 16) * (pairs(b) >> 16)) +
                        wrapping((pairs(a) << 16 >> 16) * (pairs(b) << 16 >> 16));
#endif
  return vec<int32_t>(wrapping(sum) + products);
#endif
}

// A sum of 4 products in each lane, unsigned activations by signed weights. Without an instruction for it the
// even and the odd bytes go apart; where one of the factors is used again, so are its halves.
inline vec<int32_t> dot4(vec<int32_t> sum, vec<uint8_t> activations, vec<int8_t> weights) {
#if defined(__AVX512VNNI__) && defined(__AVX512BW__)
  return vec<int32_t>(_mm512_dpbusd_epi32(__m512i(sum), __m512i(activations), __m512i(weights)));
#elif defined(__AVXVNNI__) && !defined(__AVX512BW__)
  return vec<int32_t>(_mm256_dpbusd_avx_epi32(__m256i(sum), __m256i(activations), __m256i(weights)));
#else
  using pairs = vec<int16_t>;
  sum = dot2(sum, pairs(activations) & 255, pairs(weights) << 8 >> 8);
  return dot2(sum, pairs(vec<uint16_t>(activations) >> 8), pairs(weights) >> 8);
#endif
}

// The same for vectors of several registers.
template <class Sums, class Activations, class Weights>
Sums dot4(Sums sums, Activations activations, Weights weights) requires(sizeof(Sums) > register_bytes) {
  constexpr size_t n = sizeof(Sums) / register_bytes;
  auto s = std::bit_cast<std::array<vec<int32_t>, n>>(sums);
  auto const a = std::bit_cast<std::array<vec<uint8_t>, n>>(activations);
  auto const w = std::bit_cast<std::array<vec<int8_t>, n>>(weights);
  for (size_t i = 0; i < n; ++i) s[i] = dot4(s[i], a[i], w[i]);
  return std::bit_cast<Sums>(s);
}

// a * b / 32768, to the nearest: the product of two fractions.
inline vec<int16_t> mul_fractions(vec<int16_t> a, vec<int16_t> b) {
#if defined(__AVX512BW__)
  return vec<int16_t>(_mm512_mulhrs_epi16(__m512i(a), __m512i(b)));
#elif defined(__AVX2__)
  return vec<int16_t>(_mm256_mulhrs_epi16(__m256i(a), __m256i(b)));
#else
  vec<int16_t> products;
  for (int i = 0; i < per_register<int16_t>; ++i) products[i] = (a[i] * b[i] + (1 << 14)) >> 15;
  return products;
#endif
}
template <class V> V mul_fractions(V a, V b) requires(sizeof(V) == 2 * register_bytes) {
  using halves = std::array<vec<int16_t>, 2>;
  auto const x = std::bit_cast<halves>(a), y = std::bit_cast<halves>(b);
  return std::bit_cast<V>(halves{mul_fractions(x[0], y[0]), mul_fractions(x[1], y[1])});
}

}  // namespace kernels
