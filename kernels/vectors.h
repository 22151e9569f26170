// Vector registers as types: arithmetic on them works lane by lane.
#pragma once
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>
#ifdef __AVX2__
#include <immintrin.h>
#endif

namespace kernels {

// What fills one register of this machine. The compiler keeps wider vectors in memory and takes them apart
// lane by lane, which is up to a hundred times slower: so what should be fast counts in these.
#ifdef __AVX512BW__
inline constexpr size_t register_bytes = 64, registers = 32;
#else
inline constexpr size_t register_bytes = 32, registers = 16;
#endif
template <class T> using vec __attribute__((vector_size(register_bytes))) = T;
template <class T> inline constexpr int per_register = register_bytes / sizeof(T);

using i32x16 = int32_t __attribute__((vector_size(64)));
using i16x32 = int16_t __attribute__((vector_size(64)));
using i8x64 = int8_t __attribute__((vector_size(64)));
using u8x16 = uint8_t __attribute__((vector_size(16)));
using u8x64 = uint8_t __attribute__((vector_size(64)));

// One lane for each channel of a pixel.
template <class T> using x32 __attribute__((vector_size(32 * sizeof(T)))) = T;

// f(0) to f(count - 1). The indices are constants: arrays of vectors stay in registers only if each place is
// known, and whether the compiler unrolls a loop in time for that changes with everything around it.
template <int count, int i = 0> [[gnu::always_inline, gnu::flatten]] inline void unrolled(auto const& f) {
  if constexpr (i < count) {
    f(std::integral_constant<int, i>());
    unrolled<count, i + 1>(f);
  }
}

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

// The products of the even lanes; shift both vectors down for those of the odd ones.
inline vec<int64_t> multiply_even(vec<int32_t> a, vec<int32_t> b) {
#if defined(__AVX512BW__)
  return vec<int64_t>(_mm512_maskz_mul_epi32(__mmask8(-1), __m512i(a), __m512i(b)));
#elif defined(__AVX2__)
  return vec<int64_t>(_mm256_mul_epi32(__m256i(a), __m256i(b)));
#else
  vec<int64_t> products;
  for (int i = 0; i < per_register<int64_t>; ++i) products[i] = int64_t(a[2 * i]) * b[2 * i];
  return products;
#endif
}
inline vec<int32_t> odd_to_even(vec<int32_t> v) { return vec<int32_t>(vec<uint64_t>(v) >> 32); }

// Whether any bit is set.
inline bool any(vec<int32_t> v) {
#if defined(__AVX512BW__)
  return _mm512_test_epi32_mask(__m512i(v), __m512i(v));
#elif defined(__AVX2__)
  return !_mm256_testz_si256(__m256i(v), __m256i(v));
#else
  int32_t bits = 0;
  for (int i = 0; i < per_register<int32_t>; ++i) bits |= v[i];
  return bits;
#endif
}

// ---- Within groups of 16 bytes, as the machines do it ----

// The lanes of a and b in turn: those of the lower halves of all groups, or those of the upper.
template <class V, size_t... lane> V zip_halves(V a, V b, int half, std::index_sequence<lane...>) {
  constexpr size_t group = 16 / sizeof(a[0]), all = sizeof...(lane);
  if (half == 0)
    return __builtin_shufflevector(a, b, lane / group * group + lane % group / 2 + lane % 2 * all...);
  return __builtin_shufflevector(a, b,
                                 lane / group * group + lane % group / 2 + group / 2 + lane % 2 * all...);
}
template <class V> V zip_low(V a, V b) {
  return zip_halves(a, b, 0, std::make_index_sequence<sizeof(V) / sizeof(a[0])>());
}
template <class V> V zip_high(V a, V b) {
  return zip_halves(a, b, 1, std::make_index_sequence<sizeof(V) / sizeof(a[0])>());
}

// Codes of 8 bits, as many as fit a register in lanes of 16.
inline vec<int16_t> widened(uint8_t const* codes) {
#if defined(__AVX512BW__)
  return vec<int16_t>(_mm512_cvtepu8_epi16(load<__m256i>(codes)));
#elif defined(__AVX2__)
  return vec<int16_t>(_mm256_cvtepu8_epi16(load<__m128i>(codes)));
#else
  vec<int16_t> wide;
  for (int i = 0; i < per_register<int16_t>; ++i) wide[i] = codes[i];
  return wide;
#endif
}

// One register of 32 bytes, or of two such halves: from each of these addresses, and back to them.
inline vec<uint8_t> load_halves(uint8_t const* const (&from)[register_bytes / 32], size_t offset) {
#ifdef __AVX512BW__
  using half __attribute__((vector_size(32))) = int64_t;
  auto const low = load<half>(from[0] + offset), high = load<half>(from[1] + offset);
  return vec<uint8_t>(__builtin_shufflevector(low, high, 0, 1, 2, 3, 4, 5, 6, 7));
#else
  return load<vec<uint8_t> >(from[0] + offset);
#endif
}
inline void store_halves(uint8_t* const (&to)[register_bytes / 32], size_t offset, vec<uint8_t> v) {
#ifdef __AVX512BW__
  auto const all = vec<int64_t>(v);
  store(to[1] + offset, __builtin_shufflevector(all, all, 4, 5, 6, 7));
  store(to[0] + offset, __builtin_shufflevector(all, all, 0, 1, 2, 3));
#else
  store(to[0] + offset, v);
#endif
}

// Each group of a, then that of b, in lanes of half the size, which saturate.
inline vec<int16_t> pack(vec<int32_t> a, vec<int32_t> b) {
#if defined(__AVX512BW__)
  return vec<int16_t>(_mm512_packs_epi32(__m512i(a), __m512i(b)));
#elif defined(__AVX2__)
  return vec<int16_t>(_mm256_packs_epi32(__m256i(a), __m256i(b)));
#else
  vec<int16_t> packed;
  for (int i = 0; i < per_register<int16_t>; ++i) {
    int32_t const x = (i % 8 < 4 ? a : b)[i / 8 * 4 + i % 4];
    packed[i] = x < INT16_MIN ? INT16_MIN : x > INT16_MAX ? INT16_MAX : x;
  }
  return packed;
#endif
}
inline vec<uint8_t> pack_codes(vec<int16_t> a, vec<int16_t> b) {
#if defined(__AVX512BW__)
  return vec<uint8_t>(_mm512_packus_epi16(__m512i(a), __m512i(b)));
#elif defined(__AVX2__)
  return vec<uint8_t>(_mm256_packus_epi16(__m256i(a), __m256i(b)));
#else
  vec<uint8_t> packed;
  for (int i = 0; i < per_register<uint8_t>; ++i) {
    int16_t const x = (i % 16 < 8 ? a : b)[i / 16 * 8 + i % 8];
    packed[i] = x < 0 ? 0 : x > UINT8_MAX ? UINT8_MAX : x;
  }
  return packed;
#endif
}

}  // namespace kernels
