// Powers, as near to the exact ones as the C library's. Loops of these run on vectors, which loops of its
// functions don't.
//
// x^y = 2^(y * log2 x). The error of the logarithm grows with y, and that of the product with both: so they
// are doubles, in whose many digits it is lost.
#pragma once
#include <bit>
#include <cmath>
#include <cstdint>
#include <numbers>

#include "kernels/exponential.h"
#include "kernels/lanes.h"

namespace kernels {

// Beyond these powers of two, floats are 0 or infinite.
inline constexpr float farthest_power = 152;

// 2^x to 27 digits. x lies within the farthest powers, or is a NaN whose last bits are 0: one that was a
// float.
[[gnu::always_inline]] inline float power_of_two(double x) {
  constexpr double integers = 0x1.8p52;  // has no bits for fractions
  double const shifted = x + integers, rest = (x - (shifted - integers)) * std::numbers::ln2;
  double const sum = polynomial(rest, 1 / 5040., 1 / 720., 1 / 120., 1 / 24., 1 / 6., 1 / 2., 1, 1);
  // The whole part goes into the exponent.
  return float(
      std::bit_cast<double>(std::bit_cast<uint64_t>(sum) + (std::bit_cast<uint64_t>(shifted) << 52)));
}

// Of a positive, finite number, to 34 digits: x = 2^n * m, with m as near to 1 as can be.
[[gnu::always_inline]] inline double binary_logarithm(float x) {
  constexpr auto bits_of = [](double x) { return std::bit_cast<uint64_t>(x); };
  constexpr uint64_t root_of_half = bits_of(std::numbers::sqrt2 / 2), fraction = (uint64_t(1) << 52) - 1;
  uint64_t const bits = bits_of(x) + (bits_of(1) - root_of_half);
  double const n = std::bit_cast<double>(bits >> 52 | bits_of(0x1p52)) - (0x1p52 + 1023);
  double const m = std::bit_cast<double>((bits & fraction) + root_of_half);
  double const s = (m - 1) / (m + 1);
  constexpr double c = 2 * std::numbers::log2e;
  return std::fma(s, polynomial(s * s, c / 11, c / 9, c / 7, c / 5, c / 3, c), n);
}

// x^y for many x. y is any finite number but 0.
class to_the_power {
 public:
  explicit to_the_power(float y)
      : y_(y),
        most_(farthest_power / std::abs(y_)),
        of_zero_(y > 0 ? 0 : INFINITY),
        of_infinity_(y > 0 ? INFINITY : 0) {
    bool const is_whole = std::trunc(y) == y, is_odd = is_whole && std::trunc(y / 2) != y / 2;
    least_ = is_whole ? -INFINITY : 0;
    sign_ = is_odd ? 0x80000000 : 0;
  }

  [[gnu::always_inline]] float operator()(float x) const { return power(x, binary_power(x)); }

  // Many at a time, in two steps: in a single loop, too few of the long chains would be on the way at once.
  // `f` is a copy, which no store can change.
  friend void run(to_the_power const f, size_t n, float* out, float const* in) {
    constexpr size_t most = 256;
    double powers[most];
    for (size_t count; n > 0; n -= count, out += count, in += count) {
      count = std::min(n, most);
#pragma GCC ivdep
      for (size_t i = 0; i < count; ++i) powers[i] = f.binary_power(in[i]);
#pragma GCC ivdep
      for (size_t i = 0; i < count; ++i) out[i] = f.power(in[i], powers[i]);
    }
  }

 private:
  // That of 2 which is |x|^y, if x is finite and not 0.
  [[gnu::always_inline]] double binary_power(float x) const {
    return lesser_of(most_, greater_of(-most_, binary_logarithm(std::abs(x)))) * y_;
  }
  [[gnu::always_inline]] float power(float x, double binary) const {
    float const size = std::abs(x), finite = power_of_two(binary);
    float const positive = size == 0 ? of_zero_ : size == INFINITY ? of_infinity_ : finite;
    float const power =
        std::bit_cast<float>(std::bit_cast<uint32_t>(positive) | (std::bit_cast<uint32_t>(x) & sign_));
    return (x >= least_) | (size == INFINITY) ? power : NAN;
  }

  double y_, most_;                      // the logarithms beyond which powers are too far
  float of_zero_, of_infinity_, least_;  // smaller finite numbers have no such power
  uint32_t sign_;                        // what a negative number leaves of its own
};

// x^y for many y. x is a positive, finite number but 1.
class powers_of {
 public:
  explicit powers_of(float x)
      : logarithm_(std::log2(double(x))), most_(farthest_power / float(std::abs(logarithm_))) {}
  [[gnu::always_inline]] float operator()(float y) const {
    return power_of_two(lesser_of(most_, greater_of(-most_, y)) * logarithm_);
  }

 private:
  double logarithm_;
  float most_;
};

}  // namespace kernels
