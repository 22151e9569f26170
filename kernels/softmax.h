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
// Taken as a power of two, its exponent is fixed-point. The whole part becomes the exponent of the float, and
// a cubic of the rest its mantissa.
template <class Code> class softmax_exponential;

// With 15 digits behind the point.
template <> class softmax_exponential<uint8_t> {
 public:
  explicit softmax_exponential(float scale) {
    uint32_t const bits = std::bit_cast<uint32_t>(float(std::abs(scale / std::numbers::ln2)));
    factor_ = -int(((bits & 0x7FFFFF) + 0x800001) >> 1);
    // A product with the factor has 22 digits behind the point, less the exponent of the scale.
    int const behind_point = 22 - (int(bits >> 23) - 127);
    up_ = std::clamp(digits - behind_point, 0, 31);
    down_ = std::clamp(behind_point - digits, 0, 31);
    to_whole_ = std::clamp(behind_point, 0, 31);
  }

  float operator()(int difference) const { return of<float>(difference); }
  vec<float> operator()(vec<int32_t> difference) const { return of<vec<float>>(difference); }

 private:
  static constexpr int digits = 15;

  template <class Int> static Int times(Int a, Int b) { return (a * b + (1 << (digits - 1))) >> digits; }

  template <class Real, class Int> Real of(Int difference) const {
    Int const power = difference * factor_;
    Int const x = power >> down_ << up_ & 0x7FFE;  // the cubic of 1 would be too large
    Int const mantissa = times(x, times(x, times(x, Int{} + 2344) + 7797) + 22627);
    Int const biased = (power >> to_whole_) + 127;  // the power is never above 0
    Int const exponent = biased > 0 ? biased : Int{};
    return std::bit_cast<Real>((exponent << 23) + (mantissa << 8));
  }

  int factor_, up_, down_, to_whole_;
};

// With 24, of which a float holds all.
template <> class softmax_exponential<uint16_t> {
 public:
  explicit softmax_exponential(float scale)
      : factor_(-std::min(0x1p100f, std::abs(scale / float(std::numbers::ln2)) * one)) {}

  float operator()(int difference) const { return (*this)(vec<int32_t>{} + difference)[0]; }
  vec<float> operator()(vec<int32_t> difference) const {
    using reals = vec<float>;
    using ints = vec<int32_t>;
    reals const product = __builtin_convertvector(difference, reals) * factor_, least = reals{} - 127 * one;
    ints const power = __builtin_convertvector(product > least ? product : least, ints);
    reals const x = __builtin_convertvector(power & (int(one) - 1), reals) * (1 / one);
    reals const mantissa = 1 + x * (0.690521f + x * (0.237946f + x * 0.071533f));
    return reals(ints(mantissa) + (power >> 24 << 23));
  }

 private:
  static constexpr float one = 1 << 24;
  float factor_;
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
