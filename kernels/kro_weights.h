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

// The size of converted weights: what the converters write and the convolution kernels read.
constexpr uint64_t kro_weight_bytes(dense_weights const& in, bool packed) {
  auto const filled_up = [](uint64_t depth, uint64_t unit) { return (depth + unit - 1) / unit * unit; };
  return filled_up(in.in_depth, packed ? 4 : 32) * filled_up(in.out_depth, 32) * in.height * in.width;
}

// The kernels want signed weights: (code - zero) * scales[output channel] / 2^16, to the nearest, ties up,
// and saturated. `scales` fills whole groups of 32. Without scales the codes stay as they are.

// For stride 1. With part_width, which the kernels for 16 bits need where a filter is wider than 4, the last
// part_width columns of the filter come first, with all their rows, then those before them, and so on.
void run_block_convert_rows(void* out, dense_weights const& in, bool packed, int32_t const* scales,
                            uint32_t part_width = 0);

// For stride 2. The even rows come before the odd ones, and in both the even columns before the odd ones.
void run_block_convert_rows_2way(void* out, dense_weights const& in, bool packed, int32_t const* scales);

// The least and the greatest byte in each of `width` columns, 128 at most, of rows that lie `stride` bytes
// apart. The least go to out[0] and on, the greatest to out[128] and on; no other column is touched.
void zel_rows_minmax_u8(uint8_t* out, uint8_t const* first, uint32_t width, uint32_t rows, ptrdiff_t stride);

}  // namespace kernels
