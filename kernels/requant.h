// From the sum of a convolution to a code, with a scale packed into one word for each output channel.
//
// Bits 0-9 of the word are a mantissa below an implicit 1024, bits 10-14 a shift; bit 22 asks for rounding. A
// sum is multiplied by mantissa / 1024 * 2^(shift - 24). Sums of 16-bit activations drop their low 8 bits
// first, so their bias counts in steps of 256.
#pragma once
#include "kernels/lanes.h"

namespace kernels {

struct packed_scale {
  static constexpr uint32_t rounding_bit = 1 << 22;
  int64_t mantissa, rounds;
  int shift;
  explicit packed_scale(uint32_t word)
      : mantissa(1024 + (word & 1023)), rounds((word & rounding_bit) != 0), shift(word >> 10 & 31) {}
};

inline uint8_t requant_packed_u8(int32_t sum, int32_t bias, uint32_t word) {
  packed_scale const scale(word);
  int64_t const scaled = (int64_t(sum) + bias) << scale.shift >> 20;
  return saturate<uint8_t>((scaled * scale.mantissa + (scale.rounds << 13)) >> 14);
}

inline uint16_t requant_packed_u16(int64_t sum, int32_t bias, uint32_t word) {
  packed_scale const scale(word);
  int64_t const most = (int64_t(1) << 32) >> scale.shift;  // gives 65535 with any mantissa
  int64_t const scaled = std::clamp((sum >> 8) + bias, -most, most) << scale.shift;
  return saturate<uint16_t>((scaled * scale.mantissa + (scale.rounds << 25)) >> 26);
}

}  // namespace kernels
