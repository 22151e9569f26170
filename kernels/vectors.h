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

// From any address.
template <class V> V load(void const* from) {
  V v;
  std::memcpy(&v, from, sizeof v);
  return v;
}

// Its lanes as those of another type. The compiler takes steps of more than half or twice the size lane by
// lane, and that from 8 to 16 bits in halves.
template <class To> x32<To> convert(auto v) {
  using From = std::remove_cvref_t<decltype(v[0])>;
  constexpr bool integers = std::is_integral_v<To> && std::is_integral_v<From>;
  if constexpr (sizeof(To) == sizeof(From) && integers)
    return x32<To>(v);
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
