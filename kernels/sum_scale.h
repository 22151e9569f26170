// From sums of 32 bits to codes, where the product on the way needs 64.
#pragma once
#include "kernels/vectors.h"

namespace kernels {

// (sum * multiplier + offset) >> shift for a register of sums, saturated. The even and the odd channels are
// worked on apart, each in the 64 bits that a pair shares: so nothing has to cross lanes.
class sum_scale {
 public:
  // No product or sum may pass 64 bits.
  void set(uint32_t channel, int64_t multiplier, int64_t offset, int shift) {
    parity& of = channel % 2 ? odd_ : even_;
    of.multiplier[channel / 2] = multiplier;
    of.offset[channel / 2] = offset;
    of.shift[channel / 2] = shift;
  }

  [[gnu::always_inline]] vec<int32_t> operator()(vec<int32_t> sums, int64_t largest_code) const {
    wide const pairs = wide(sums), largest = wide{} + largest_code;
    return vec<int32_t>(even_.codes(pairs << 32 >> 32, largest) | odd_.codes(pairs >> 32, largest) << 32);
  }

 private:
  using wide = vec<int64_t>;

  struct parity {
    wide multiplier, offset, shift;

    [[gnu::always_inline]] wide codes(wide sums, wide largest) const {
      wide const scaled = (sums * multiplier + offset) >> shift, zero = {};
      wide const positive = scaled > zero ? scaled : zero;
      return positive < largest ? positive : largest;
    }
  };
  parity even_, odd_;
};

}  // namespace kernels
