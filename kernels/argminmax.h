// Which channel of a pixel holds its largest or smallest code.
#pragma once
#include "kernels/blocks.h"

namespace kernels {

enum class extreme { smallest, largest };

// A channel for each pixel of `in`, row after row: the first of those that hold the extreme. The caller must
// have made sure that `in` is in tall_8 or wide_8, with 1 to 2^24 channels that begin with a block, and that
// `out` has a word for each of its pixels.
void argminmax_depth(int32_t* out, view const& in, extreme which);

}  // namespace kernels

// The same for the first `depth` channels of single tall croutons, 32 at most. An output block receives 64
// words, one for each pixel of its input block. Mode 0 looks for the smallest code.
extern "C" [[gnu::visibility("default")]] void zel_argminmax_depth_short_b(void* const* out, void* const* in,
                                                                           int32_t depth, int32_t blocks,
                                                                           int32_t mode);
