// Codes from real numbers and back, rounded as the vector unit rounds them. Both are lanes for `each`:
//
//   each(floats, dequantize<uint8_t>({scale, offset}), codes);
//   each(codes, quantize_f_to_x16<uint16_t>(scale, offset), floats);
#pragma once
#include "kernels/blocks.h"
#include "kernels/lanes.h"

namespace kernels {

// (code - offset) * scale, to the nearest float, ties away from zero. Code has 8 or 16 bits.
//
// Floats send ties to even. But a fused multiply-add rounds only once, so a trifle added to the exact product
// decides a tie, and nothing else. The scale's power of two comes last, so that the trifle never underflows.
template <class Code> class dequantize {
 public:
  // The offset must be a code and the scale a positive, normal number; for bytes, one below 2^120.
  static bool takes(encoding const& e) {
    float const limit = sizeof(Code) == 1 ? 0x1p120f : std::numeric_limits<float>::infinity();
    return e.offset == Code(e.offset) && e.scale >= std::numeric_limits<float>::min() && e.scale < limit;
  }

  explicit dequantize(encoding const& e)
      : offset_(e.offset), power_(std::ldexp(1.0f, std::ilogb(e.scale))), mantissa_(e.scale / power_) {}

  float operator()(Code code) const {
    constexpr float trifle = 0x1p-45f;  // 2^16 of them are less than the last place of the mantissa
    float const steps = float(code - offset_);
    return std::fma(steps, mantissa_, steps * trifle) * power_;
  }

 private:
  int32_t offset_;
  float power_, mantissa_;
};

// each(out, lane, in) for images of one size, and several times as fast from croutons to flat floats.
template <class Code> void dequantize_image(view const& out, dequantize<Code> const& lane, view const& in);

// x / scale + offset. The quotient has the 11 significant bits of half precision before it is rounded to an
// integer, ties up.
struct quantize_f_to_b {
  float steps_per_unit;
  int32_t offset;
  quantize_f_to_b(float scale, int32_t offset)
      : steps_per_unit(1 / scale), offset(std::clamp(offset, -65536, 65536)) {}

  uint8_t operator()(float x) const {
    uint32_t const bits = std::bit_cast<uint32_t>(x * steps_per_unit), sign = bits & 0x80000000;
    uint32_t const size = std::min(bits ^ sign, std::bit_cast<uint32_t>(0x1p15f));  // NaN and infinity, too
    uint32_t const half = (size + 0xFFF + (size >> 13 & 1)) & ~0x1FFFu;
    return saturate<uint8_t>(int32_t(std::floor(std::bit_cast<float>(half | sign) + 0.5f)) + offset);
  }
};

// real / scale + offset: first to 64ths, then to an integer, ties up both times. Code has 16 bits.
//
// It is done in fixed point. The magnitude is cut off at the largest one that has a code, which also stands
// for a NaN, and that one's exponent is the unit of all others. Any scale and offset are safe.
template <class Code> class quantize_f_to_x16 {
  static constexpr uint32_t sign = 0x80000000, exponent = 0x7F800000, fraction = 0x007FFFFF;
  static constexpr int fraction_bits = 23, finer_bits = 6;

 public:
  quantize_f_to_x16(float scale, int32_t offset) : offset_(std::clamp(offset, -(1 << 30), 1 << 30)) {
    using codes = std::numeric_limits<Code>;
    int32_t const farthest = std::max(offset_ - codes::min(), codes::max() - offset_);
    largest_ = std::bit_cast<uint32_t>(scale * float(farthest)) & ~sign;
    // 64 / scale, in units of twice that exponent's power of two.
    uint32_t const bits = std::bit_cast<uint32_t>(scale);
    float const mantissa = std::bit_cast<float>(std::bit_cast<uint32_t>(0.5f) | (bits & ~exponent));
    uint32_t const power = largest_ + std::bit_cast<uint32_t>(float(1 << finer_bits)) - (bits & exponent);
    multiplier_ = to_int(1 / mantissa * std::bit_cast<float>(power & exponent));
  }

  Code operator()(float real) const {
    uint32_t const bits = std::bit_cast<uint32_t>(real), size = std::min(bits & ~sign, largest_);
    int32_t const digits = (1 << 30) | (size & fraction) << (30 - fraction_bits);
    uint32_t const places = size >> fraction_bits;
    uint32_t const down = places == 0 ? 31 : std::min((largest_ >> fraction_bits) - places, 31u);
    int32_t const fixed = (bits & sign ? -digits : digits) >> down;

    constexpr int64_t halves = (int64_t(1) << 30) + (int64_t(1) << (30 + finer_bits));  // of both roundings
    int32_t const steps = int32_t((int64_t(fixed) * multiplier_ + halves) >> (31 + finer_bits));
    return saturate<Code>(steps + offset_);
  }

 private:
  int32_t offset_, multiplier_;
  uint32_t largest_;  // the bits of that magnitude
};

}  // namespace kernels
