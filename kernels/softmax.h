// Softmax over the channels of each pixel, from quantized codes. Only differences between the codes of a
// pixel count, so their zero doesn't matter.
#pragma once
#include <cmath>
#include <cstddef>

#include "kernels/lanes.h"

namespace kernels {

using f32x16 = float __attribute__((vector_size(64)));
using i64x16 = int64_t __attribute__((vector_size(128)));

// exp(-|scale| * difference), to three digits, of a difference between codes of 8 or 16 bits: an int, or 16
// of them in a vector.
//
// Taken as a power of two, its exponent is fixed-point, with 15 or 31 digits behind the point. The whole part
// becomes the exponent of the float, and a cubic of the rest its mantissa.
template <class Code> class softmax_exponential {
 public:
  explicit softmax_exponential(float scale) {
    uint32_t const bits = std::bit_cast<uint32_t>(float(std::abs(scale / 0.6931471805599453)));
    int const exponent = int(bits >> 23) - (narrow ? 134 : 110), mantissa = (bits & 0x7FFFFF) | 0x800000;
    factor_ = narrow ? -((mantissa + 1) >> 1) : -(mantissa << 7);
    up_ = std::clamp(exponent, 0, 31), down_ = std::clamp(-exponent, 0, 31);
    whole_ = std::clamp((narrow ? 15 : 31) - exponent, 0, 31);
  }

  float operator()(int difference) const { return of<float, int64_t>(difference); }
  f32x16 operator()(i32x16 difference) const { return of<f32x16, i64x16>(difference); }

 private:
  static constexpr bool narrow = sizeof(Code) == 1;

  template <class Real, class Wide, class I> Real of(I difference) const {
    auto const scaled = [](I a, I b, int by, int64_t half) {  // a * b / 2^by
      if constexpr (std::is_same_v<I, int>)
        return int((Wide(a) * b + half) >> by);
      else
        return __builtin_convertvector(
            (__builtin_convertvector(a, Wide) * __builtin_convertvector(b, Wide) + half) >> by, I);
    };
    auto const times = [&](I a, I b) {
      return narrow ? (a * b + (1 << 14)) >> 15 : scaled(a, b, 31, 1 << 30);
    };
    I const power = narrow ? difference * factor_ : scaled(difference, I{} + factor_, 16, 0);
    // Without the last digit, since the coefficients add up to 1.
    I const rest = power >> down_ << up_ & (narrow ? 0x7FFE : 0x7FFFFFFE);
    I const square = times(rest, I{} + (narrow ? 2344 : 0x0928786F)) + (narrow ? 7797 : 0x1E74B4C8);
    I const mantissa = times(rest, times(rest, square) + (narrow ? 22627 : 0x5862D2C9));
    I exponent = (power >> whole_) + 127;
    exponent = exponent > 0 ? exponent : I{};
    exponent = exponent < 255 ? exponent : I{} + 255;
    return std::bit_cast<Real>((exponent << 23) + (narrow ? mantissa << 8 : mantissa >> 8));
  }

  int factor_, up_, down_, whole_;
};

// Pixels of `depth` codes become as many floats that add up to 1. `scale` is the step of the codes times
// beta; if it is negative, the smallest code gets the largest share.
void softmax_fast_f(float* out, uint8_t const* in, float scale, uint32_t depth, size_t pixels);
void softmax_fast_f(float* out, uint16_t const* in, float scale, uint32_t depth, size_t pixels);

// The same for two codes, by a stored table: their difference leads to the share of the larger, out of 255.
// Of two equal codes the second counts as the larger.
void softmax_d2_fast_b(uint8_t* out, uint8_t const* in, uint8_t const* table, size_t pixels);

}  // namespace kernels
