// Half-precision numbers, as their bits.
//
// The conversions have no branches, so that loops over them run on vectors. They follow the processor, not
// IEEE 754: what becomes smaller than the normal range is first rounded to 11 digits and then cut off.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>

namespace kernels {

// With `ordinary_top` the largest exponent is one like the others: no infinities and no NaNs.
inline float half_to_float(uint16_t half, bool ordinary_top = false) {
  uint32_t const sign = uint32_t(half & 0x8000) << 16, exponent = half & 0x7C00;
  uint32_t const digits = uint32_t(half & 0x7FFF) << 13;
  uint32_t const bias = exponent == 0x7C00 && !ordinary_top ? 224 : 112;
  float const small = std::bit_cast<float>(digits + (113u << 23)) - 0x1p-14f;  // an exponent too much
  uint32_t const magnitude = exponent == 0 ? std::bit_cast<uint32_t>(small) : digits + (bias << 23);
  return std::bit_cast<float>(sign | magnitude);
}

// Too large a number becomes infinite.
inline uint16_t float_to_half(float x) {
  uint32_t const bits = std::bit_cast<uint32_t>(x), sign = bits >> 16 & 0x8000, magnitude = bits & 0x7FFFFFFF;
  uint32_t const rounded = (magnitude + 0xFFF + (magnitude >> 13 & 1)) >> 13, exponent = rounded >> 10;
  uint32_t const small = (0x400 | (rounded & 0x3FF)) >> std::min(113 - exponent, 31u);
  uint32_t const finite = exponent < 113 ? small : std::min(rounded - (112 << 10), 0x7C00u);
  uint32_t const nan = magnitude & 0x400000 ? 0x7E00 : 0x7D00;
  return uint16_t(magnitude > 0x7F800000 ? nan : sign | finite);
}

// Too large a number becomes the largest finite one.
inline uint16_t float_to_half_saturated(float x) {
  return float_to_half(x > 65504 ? 65504 : x < -65504 ? -65504 : x);
}

}  // namespace kernels
