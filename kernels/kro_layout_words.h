// How the matrix unit is told of a convolution.
//
// Thirteen words say where in their blocks the output and the input start, which window of the input a filter
// covers and how many weights go with it. The window comes in parts: where the input starts inside a block,
// its rows there and those of the block below; with 16 bits and more than four columns, the last four columns
// and the others; with stride 2, the even and odd columns of the even and of the odd rows.
#pragma once
#include "kernels/block_view.h"

namespace kernels {

// A start is the byte offset, in its block, of the last pixel of a part; a length that of its weights,
// less 1.
struct kro_layout_words {
  uint32_t out_start, out_range;
  uint32_t start0, range0, start1, range1;
  uint32_t length0, length1, length2, length3;
  uint32_t start2, start3;
  uint32_t flags;
};

enum kro_flags : uint32_t {
  kro_inside_block = 1u << 3,  // the input's first row is not the first of its block
  kro_own_slice = 1u << 31,    // 32 output channels see only the 32 input channels of the same index
};

// What the words are made from.
struct kro_filter {
  layout const& blocks;                        // of input and output: tall_8, wide_8 or tall_16
  uint32_t height, width, depth;               // the depth is that of the stored weights, with their padding
  uint32_t front_rows = 0, front_columns = 0;  // padding before the input's first pixel; none with stride 2
  uint32_t flags = 0;                          // kro_own_slice, or any that only a reader of the words needs
};

// One builder for each way in which the kernels read the words. They write the words that their kernels read
// and leave the others alone.
void kro_act_layout_words(kro_layout_words&, kro_filter const&);          // 1x1, stride 1
void kro_act_layout_words_general(kro_layout_words&, kro_filter const&);  // larger, stride 1
void kro_act_layout_words_pair(kro_layout_words&, kro_filter const&);     // the same on wide croutons
void kro_act_layout_words_s2(kro_layout_words&, kro_filter const&);       // stride 2
void kro_act_layout_words_b(kro_layout_words&, kro_filter const&);        // the same on wide croutons

// The taps of a dilated filter: its columns from the last one back, then its rows.
struct dil_tap_table {
  static constexpr uint32_t most = 63;
  uint32_t columns, rows;
  struct {
    uint32_t entry;  // from the first block to the one that holds the pixel, in table entries
    uint32_t place;  // the pixel's place there
  } taps[most];
};

// For a dilated filter, with stride 1 and at most dil_tap_table::most rows and columns together. `in` is the
// input's record as the kernels get it.
void kro_weight_layout_words(kro_layout_words&, dil_tap_table&, kro_filter const&, block_view const& in,
                             uint32_t row_dilation, uint32_t column_dilation);

}  // namespace kernels
