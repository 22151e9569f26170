// e^x and the natural logarithm, within two units of the last place. Loops of them run on vectors, which
// loops of the C library's functions don't; power.h is slower and more exact.
#pragma once
#include <bit>
#include <cmath>
#include <cstdint>
#include <numbers>

namespace kernels {

// Its coefficients begin with that of the highest power.
template <class T> [[gnu::always_inline]] inline T polynomial(T x, T highest, auto... others) {
  T sum = highest;
  ((sum = std::fma(sum, x, T(others))), ...);
  return sum;
}

// x = n * ln 2 + rest, so e^x = 2^n * e^rest, and few terms make the second. Beyond the range it is 0 or
// infinite.
[[gnu::always_inline]] inline float exponential(float x) {
  constexpr float least = -104, most = 89;
  // The first part has so few digits that its product with n is exact.
  constexpr float ln2_high = 0.693359375f, ln2_low = float(std::numbers::ln2 - ln2_high);
  float const inside = x > least ? (x < most ? x : most) : least;
  float const n = std::nearbyint(inside * float(std::numbers::log2e));
  float const rest = inside - n * ln2_high - n * ln2_low;
  float const sum = polynomial(rest, 1 / 5040.f, 1 / 720.f, 1 / 120.f, 1 / 24.f, 1 / 6.f, 1 / 2.f, 1, 1);
  auto const power_of_two = [](int n) { return std::bit_cast<float>((n + 127) << 23); };
  int const whole = int(n), half = whole >> 1;  // no float holds the inverse of the smallest ones
  float const result = sum * power_of_two(half) * power_of_two(whole - half);
  return x == x ? result : x;
}

// x = 2^n * m, with m as near to 1 as can be. Of positive numbers that a float holds with all its digits.
[[gnu::always_inline]] inline float logarithm(float x) {
  constexpr int32_t root_of_half = 0x3F3504F3;
  int32_t const bits = std::bit_cast<int32_t>(x), n = (bits - root_of_half) >> 23;
  float const m = std::bit_cast<float>(bits - (n << 23));
  float const s = (m - 1) / (m + 1);
  float const series = polynomial(s * s, 1 / 9.f, 1 / 7.f, 1 / 5.f, 1 / 3.f, 1);
  return float(n) * float(std::numbers::ln2) + 2 * s * series;
}

}  // namespace kernels
