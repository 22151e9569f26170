// What the constants of all quantized convolutions have in common.
#pragma once
#include "include/tensor_access.h"

namespace conv_constants {

// Output channels, whose constants lie together.
inline constexpr uint32_t group = 32;
constexpr uint32_t filled(uint32_t depth) { return uint32_t(kernels::round_up(depth, group)); }

// To the nearest, halves away from 0.
inline int64_t nearest(float x) {
  if (!(std::abs(x) < 0x1p62f)) return std::isnan(x) ? 0 : x < 0 ? INT64_MIN / 2 : INT64_MAX / 2;
  return int64_t(x + std::copysign(0.5f, x));
}

// Almost dead channels have smaller scales, with a bias that must survive: divided by this, all codes still
// fit 32 bits. Those of 16 bits count in steps of 2^8.
inline constexpr float least_scale = 0x1p-22f;
inline float usable(float scale) { return scale >= least_scale ? scale : least_scale; }
// What is left of a scale that has been raised to that.
inline float part_used(float scale) { return scale >= least_scale ? 1 : scale > 0 ? scale / least_scale : 0; }

// A scale of 0 means none.
inline float or_one(float scale) { return scale == 0 ? 1 : scale; }

}  // namespace conv_constants
