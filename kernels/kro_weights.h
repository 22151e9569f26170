// Weights in the order in which the convolution kernels stream them.
//
// Four input channels by 32 output channels make 128 bytes, the four side by side. For each 32 output
// channels follow the slices of 32 input channels; for each slice the taps, row by row, each row from its
// last column to its first; and for each tap the slice's input channels. Channels that don't exist are filled
// up to whole slices, with the code of 0. Packed weights hold all input channels for each tap, filled up to a
// multiple of four.
#pragma once
#include <cstddef>
#include <cstdint>

namespace kernels {

// As a network brings them, without gaps; the output channel runs fastest.
struct dense_weights {
  uint8_t const* codes;
  uint32_t height, width, in_depth, out_depth;
  uint8_t zero;  // the code of 0
};

// The kernels want signed weights: (code - zero) * scales[output channel] / 2^16, to the nearest, ties up,
// and saturated. `scales` fills whole groups of 32. Without scales the codes stay as they are.

// For stride 1. With part_width, which the kernels for 16 bits need where a filter is wider than 4, the last
// part_width columns of the filter come first, with all their rows, then those before them, and so on.
void run_block_convert_rows(void* out, dense_weights const& in, bool packed, int32_t const* scales,
                            uint32_t part_width = 0);

// For stride 2. The even rows come before the odd ones, and in both the even columns before the odd ones.
void run_block_convert_rows_2way(void* out, dense_weights const& in, bool packed, int32_t const* scales);

// The least and the greatest byte in each column of `rows` rows, `stride` bytes apart: out[0] to out[width -
// 1] and out[128] to out[127 + width]. The width is at most 128.
void zel_rows_minmax_u8(uint8_t* out, uint8_t const* first, uint32_t width, uint32_t rows, ptrdiff_t stride);

}  // namespace kernels
