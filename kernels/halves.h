// Halves to floats and back, a register full of them at a time.
#pragma once
#include "kernels/half.h"
#include "kernels/vectors.h"

namespace kernels {

// to[i] = half_to_float(from[i]), but for the bits of a NaN.
inline void halves_to_floats(float* to, uint16_t const* from, size_t n) {
  size_t i = 0;
#ifdef __F16C__
  for (; i + per_register<float> <= n; i += per_register<float>)
#ifdef __AVX512BW__
    store(to + i, _mm512_maskz_cvtph_ps(__mmask16(-1), load<__m256i>(from + i)));
#else
    store(to + i, _mm256_cvtph_ps(load<__m128i>(from + i)));
#endif
#endif
  for (; i < n; ++i) to[i] = half_to_float(from[i]);
}

// to[i] = float_to_half_saturated(from[i]).
inline void floats_to_halves(uint16_t* to, float const* from, size_t n) {
  auto const one_by_one = [=](size_t i, size_t end) {
    for (; i < end; ++i) to[i] = float_to_half_saturated(from[i]);
  };
  size_t i = 0;
#ifdef __F16C__
  using reals = vec<float>;
  using words = vec<int32_t>;
  for (; i + per_register<float> <= n; i += per_register<float>) {
    reals const x = load<reals>(from + i), twice = x + x, none = twice - twice;
    if (any(words(none != none))) {  // one is a NaN, or so large that rounding may make it infinite
      one_by_one(i, i + per_register<float>);
      continue;
    }
    // Rounded to 11 digits first, a number only loses those that small halves have no room for. Too large a
    // number ends at the largest half, where it is cut off.
    words const bits = words(x);
    reals const rounded = reals(bits + 0xFFF + (bits >> 13 & 1));
#ifdef __AVX512BW__
    store(to + i,
          _mm512_maskz_cvtps_ph(__mmask16(-1), __m512(rounded), _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC));
#else
    store(to + i, _mm256_cvtps_ph(__m256(rounded), _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC));
#endif
  }
#endif
  one_by_one(i, n);
}

}  // namespace kernels
