// Vector registers as types: arithmetic on them works lane by lane.
#pragma once
#include <cstdint>
#include <cstring>
#include <type_traits>
#ifdef __AVX512BW__
#include <immintrin.h>
#endif

namespace kernels {

using i32x16 = int32_t __attribute__((vector_size(64)));
using i16x32 = int16_t __attribute__((vector_size(64)));
using i8x64 = int8_t __attribute__((vector_size(64)));
using u8x16 = uint8_t __attribute__((vector_size(16)));
using u8x64 = uint8_t __attribute__((vector_size(64)));

// One lane for each channel of a pixel.
template <class T> using x32 __attribute__((vector_size(32 * sizeof(T)))) = T;

// From and to any address.
template <class V> V load(void const* from) {
  V v;
  std::memcpy(&v, from, sizeof v);
  return v;
}
template <class V> void store(void* to, V const& v) { std::memcpy(to, &v, sizeof v); }

// The first bytes of a vector of 32 or 64, from none to all. No memory beyond them is touched; the other
// lanes read as 0. Masked accesses alone wait twice as long for what is not in the cache: hence the prefetch.
template <class V> V load_first(void const* from, size_t bytes) {
  if (bytes == sizeof(V)) return load<V>(from);
#if defined(__AVX512BW__) && defined(__AVX512VL__)
  __builtin_prefetch(from);
  if constexpr (sizeof(V) == 32)
    return V(_mm256_maskz_loadu_epi8(_bzhi_u32(~0u, bytes), from));
  else
    return V(_mm512_maskz_loadu_epi8(_bzhi_u64(~0ull, bytes), from));
#else
  V v = {};
  std::memcpy(&v, from, bytes);
  return v;
#endif
}
template <class V> void store_first(void* to, size_t bytes, V const& v) {
  if (bytes == sizeof(V)) return store(to, v);
#if defined(__AVX512BW__) && defined(__AVX512VL__)
  __builtin_prefetch(to);
  if constexpr (sizeof(V) == 32)
    _mm256_mask_storeu_epi8(to, _bzhi_u32(~0u, bytes), __m256i(v));
  else
    _mm512_mask_storeu_epi8(to, _bzhi_u64(~0ull, bytes), __m512i(v));
#else
  std::memcpy(to, &v, bytes);
#endif
}

// Its lanes as those of another type. The compiler takes steps of more than half or twice the size lane by
// lane, and that from 8 to 16 bits in halves.
template <class To> x32<To> convert(auto v) {
  using From = std::remove_cvref_t<decltype(v[0])>;
  constexpr bool integers = std::is_integral_v<To> && std::is_integral_v<From>;
  if constexpr (sizeof(To) == sizeof(From) && integers) return x32<To>(v);
#ifdef __AVX512BW__
  else if constexpr (std::is_same_v<From, uint8_t>)
    return convert<To>(x32<uint16_t>(_mm512_cvtepu8_epi16(__m256i(v))));
#endif
  else if constexpr (sizeof(To) > 2 * sizeof(From) || sizeof(From) > 2 * sizeof(To))
    return __builtin_convertvector(__builtin_convertvector(v, x32<uint16_t>), x32<To>);
  else
    return __builtin_convertvector(v, x32<To>);
}

}  // namespace kernels
