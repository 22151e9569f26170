// Codes of one encoding as those of another, in the fixed-point arithmetic of the vector unit.
//
//   requant_blocks(view_of(t), view_of(t), change);                        in place
//   requant_blocks(out, part(in, {}, out.size, {1, 2, 2, 1}), change);     of every second row and column
#pragma once
#include "kernels/blocks.h"
#include "kernels/lanes.h"

namespace kernels {

// (code - zero_in) * factor + zero_out
struct rescale {
  scaling factor;  // scale of the one encoding by that of the other
  int32_t zero_in, zero_out;
  bool rounds = true;  // to the nearest code; or else down, as 2x2 decimation of 8x8 blocks does

  template <class T> T apply(T code) const {
    int64_t const x = factor.before_shift(int64_t(code) - zero_in);
    return saturate<T>((rounds ? round_shift(x, factor.right) : x >> factor.right) + zero_out);
  }
};

// out = in in the other encoding, for unsigned codes of 8 or 16 bits in any layout. The two may be the same.
// The caller must have made sure that their elements are of one size, and that a `part` stays inside.
void requant_blocks(view const& out, view const& in, rescale const& change);

}  // namespace kernels
