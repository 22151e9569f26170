// Softmax over the channels of each pixel, from quantized codes. Only differences between the codes of a
// pixel count, so their zero doesn't matter.
#pragma once
#include <cmath>
#include <cstddef>
#include <numbers>

#include "kernels/lanes.h"

namespace kernels {

// exp(-|scale| * difference), to three digits, of a difference between codes of 8 or 16 bits: an int, or a
// register full of them.
//
// Taken as a power of two, its exponent is fixed-point, with 15 or 31 digits behind the point. The whole part
// becomes the exponent of the float, and a cubic of the rest its mantissa.
template <class Code> class softmax_exponential {
 public:
  explicit softmax_exponential(float scale) {
    uint32_t const bits = std::bit_cast<uint32_t>(float(std::abs(scale / std::numbers::ln2)));
    int const mantissa = (bits & 0x7FFFFF) | 0x800000;
    factor_ = narrow ? -((mantissa + 1) >> 1) : -(mantissa << 7);
    // A product with the factor has 22 or 14 digits behind the point, less the exponent of the scale.
    int const behind_point = (narrow ? 22 : 14) - (int(bits >> 23) - 127);
    up_ = std::clamp(digits - behind_point, 0, 31);
    down_ = std::clamp(behind_point - digits, 0, 31);
    to_whole_ = std::clamp(behind_point, 0, 31);
  }

  float operator()(int difference) const { return of<float>(difference); }
  vec<float> operator()(vec<int32_t> difference) const { return of<vec<float>>(difference); }

 private:
  static constexpr bool narrow = sizeof(Code) == 1;
  static constexpr int digits = narrow ? 15 : 31;
  // 2^x - 1 for x from 0 to 1. The coefficients add up to 1, which is too large: so x lacks its last digit.
  static constexpr int linear = narrow ? 22627 : 0x5862D2C9;
  static constexpr int square = narrow ? 7797 : 0x1E74B4C8;
  static constexpr int cube = narrow ? 2344 : 0x0928786F;
  static constexpr int fraction_mask = narrow ? 0x7FFE : 0x7FFFFFFE;

  // (a * b + addend) >> shift, by way of 64 bits. The shift is 32 at most.
  static int long_product(int a, int b, int64_t addend, int shift) {
    return int((int64_t(a) * b + addend) >> shift);
  }
  static vec<int32_t> long_product(vec<int32_t> a, vec<int32_t> b, int64_t addend, int shift) {
    auto const shifted = [=](vec<int64_t> product) { return vec<uint64_t>(product + addend) >> shift; };
    vec<uint64_t> const even = shifted(multiply_even(a, b));
    vec<uint64_t> const odd = shifted(multiply_even(odd_to_even(a), odd_to_even(b)));
    return vec<int32_t>((even & UINT32_MAX) | odd << 32);
  }
  // Of two fractions, rounded.
  template <class Int> static Int times(Int a, Int b) {
    constexpr int half = 1 << (digits - 1);
    return narrow ? (a * b + half) >> digits : long_product(a, b, half, digits);
  }

  template <class Real, class Int> Real of(Int difference) const {
    Int const power = narrow ? difference * factor_ : long_product(difference, Int{} + factor_, 0, 16);
    Int const x = power >> down_ << up_ & fraction_mask;
    Int const mantissa = times(x, times(x, times(x, Int{} + cube) + square) + linear);
    Int const biased = (power >> to_whole_) + 127;  // the power is never above 0
    Int const exponent = biased > 0 ? biased : Int{};
    return std::bit_cast<Real>((exponent << 23) + (narrow ? mantissa << 8 : mantissa >> 8));
  }

  int factor_, up_, down_, to_whole_;
};

// Pixels of `depth` codes become as many floats that add up to 1. `scale` is the step of the codes times
// beta; if it is negative, the smallest code gets the largest share. Any scale is safe; no address
// needs an alignment, and nothing beyond depth * pixels elements is touched.
void softmax_fast_f(float* out, uint8_t const* in, float scale, uint32_t depth, size_t pixels);
void softmax_fast_f(float* out, uint16_t const* in, float scale, uint32_t depth, size_t pixels);

// The same for two codes, by a stored table: their difference leads to the share of the larger, out of 255.
// Of two equal codes the second counts as the larger. The caller must check that the table has 256 bytes.
void softmax_d2_fast_b(uint8_t* out, uint8_t const* in, uint8_t const* table, size_t pixels);

}  // namespace kernels
