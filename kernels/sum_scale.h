// From sums of 32 bits to codes, where the product on the way needs 64.
#pragma once
#include "kernels/vectors.h"

namespace kernels {

// (sum * multiplier + offset) >> shift for 16 channels, saturated. The even and the odd channels are worked
// on apart, each in the 64 bits that a pair shares: so nothing has to cross lanes.
class sum_scale {
 public:
  // No product or sum may pass 64 bits.
  void set(uint32_t channel, int64_t multiplier, int64_t offset, int shift) {
    parity& of = channel % 2 ? odd_ : even_;
    of.multiplier[channel / 2] = multiplier;
    of.offset[channel / 2] = offset;
    of.shift[channel / 2] = shift;
  }

  [[gnu::always_inline]] i32x16 operator()(i32x16 sums, int64_t largest_code) const {
    i64x8 const pairs = i64x8(sums), largest = i64x8{} + largest_code;
    return i32x16(even_.codes(pairs << 32 >> 32, largest) | odd_.codes(pairs >> 32, largest) << 32);
  }

 private:
  using i64x8 = int64_t __attribute__((vector_size(64)));

  struct parity {
    i64x8 multiplier, offset, shift;

    [[gnu::always_inline]] i64x8 codes(i64x8 sums, i64x8 largest) const {
      i64x8 const scaled = (sums * multiplier + offset) >> shift, zero = {};
      i64x8 const positive = scaled > zero ? scaled : zero;
      return positive < largest ? positive : largest;
    }
  };
  parity even_, odd_;
};

}  // namespace kernels
