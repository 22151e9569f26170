// Codes from real numbers and back, as the vector unit works them out, for 16 bits and for wide results.
#pragma once
#include "kernels/lanes.h"

namespace kernels {

// (code - offset) * scale, to the nearest float; ties away from zero.
template <class T> struct dequantize {
  double scale;
  int32_t offset;

  float operator()(T code) const {
    constexpr uint64_t half = 1ull << 28, below = 2 * half - 1;  // of a float's last place
    uint64_t const bits = std::bit_cast<uint64_t>(scale * (int64_t(code) - offset));
    return float(std::bit_cast<double>((bits + half) & ~below));
  }
};

// real / scale + offset, in steps of 1/64 before it is rounded to an integer, ties up. T is uint16_t or
// int16_t.
template <class T> class quantize_f_to_x16 {
  static constexpr int32_t flip = std::is_signed_v<T> ? 0x8000 : 0;

 public:
  quantize_f_to_x16(float scale, int32_t offset) : offset_(uint32_t(offset) + flip) {
    uint32_t const s = std::bit_cast<uint32_t>(scale);
    int64_t const farthest = std::max<int64_t>(offset_, int64_t(65535) - offset_);
    most_ = std::bit_cast<uint32_t>(scale * float(farthest)) & 0x7FFFFFFF;
    float const mantissa = std::bit_cast<float>(0x3F000000 | (s & 0x807FFFFF));
    float const power = std::bit_cast<float>((most_ + (0x42800000 - (s & 0x7F800000))) & 0x7F800000);
    multiplier_ = to_int(1 / mantissa * power);
  }

  T operator()(float real) const {
    uint32_t const bits = std::bit_cast<uint32_t>(real), size = std::min(bits & 0x7FFFFFFF, most_);
    uint32_t const exponent = size >> 23;
    int32_t const mantissa = 0x40000000 + ((size & 0x7FFFFF) << 7);
    int32_t const down = exponent == 0 ? 31 : std::min(int32_t(most_ >> 23) - int32_t(exponent), 31);
    int32_t const fixed = (bits >> 31 ? -mantissa : mantissa) >> down;
    int64_t const steps = ((int64_t(fixed) * multiplier_ + (1 << 30)) >> 31) + int64_t(offset_) * 64;
    return T(uint16_t(saturate<uint16_t>((steps + 32) >> 6) ^ flip));
  }

 private:
  int32_t offset_, multiplier_;
  uint32_t most_;  // the largest magnitude that still has a code
};

}  // namespace kernels
