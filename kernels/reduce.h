// Sums and extremes of 8-bit codes along some axes of an image.
//
// The output says which axes: those where its extent is 1. A sum over rows and columns is
//
//   reduce_sum(flat(&sums, 4, reduced(in.size, 6)), in);
//
// and becomes codes again by way of a lane:
//
//   each(out, reduce_rescale_b(ratio, count * zero_in, zero_out), sums);
//
// A flat tensor that is planned as five axes, kept and reduced in turn, has an extent of 1 in its first or
// its last: the other four make the views.
#pragma once
#include "kernels/blocks.h"
#include "kernels/rescale.h"

namespace kernels {

// What is left of the extents when the axes in `mask` are reduced; bit 0 stands for the batch.
inline coords reduced(coords size, uint32_t mask) {
  for (int i = 0; i < 4; ++i)
    if (mask >> i & 1) size[i] = 1;
  return size;
}

// 32-bit sums, and 8-bit codes, in any layouts. Where `in` is empty, they are 0, 0 and 255.
//
// The caller must have made sure that along each axis `out` has the extent of `in` or 1. Extents from a
// stored plan must be checked first against the elements that the tensors have, with products of 64 bits.
void reduce_sum(view const& out, view const& in);
void reduce_max(view const& out, view const& in);
void reduce_min(view const& out, view const& in);

// What means and variances are made of: the sums of codes and those of their squares, both with 64 bits.
void reduce_moments(view const& sums, view const& squares, view const& in);

// (sum - zero_sum) * ratio + zero_out, to the nearest code, ties up. `zero_sum` is the sum of as many codes
// for zero.
class reduce_rescale_b {
 public:
  reduce_rescale_b(float ratio, int32_t zero_sum, int32_t zero_out) : zero_out_(zero_out) {
    auto const [up, fraction] = long_fixed_of(ratio, 31);
    multiplier_ = fraction;
    shift_ = 31 - up;
    addend_ = (int64_t(1) << shift_ >> 1) - int64_t(multiplier_) * zero_sum;
  }
  uint8_t operator()(int32_t sum) const {
    return saturate<uint8_t>(((int64_t(sum) * multiplier_ + addend_) >> shift_) + zero_out_);
  }

 private:
  int32_t multiplier_;
  int shift_;
  int64_t addend_, zero_out_;
};

// The rescaled sum of each pixel's channels: (sum - depth * zero_in) * factor + zero_out, to the nearest
// code. `out` has one channel, and at least the pixels of `in`.
void reducesum_depth_b(view const& out, view const& in, rescale const& change);

}  // namespace kernels
