// Quantized convolutions in the formats of the matrix unit.
//
// Each kernel computes one image, from croutons to croutons. The weights lie as run_block_convert_rows stores
// them, for stride 2 as run_block_convert_rows_2way does. `groups` holds 256 bytes for every 32 output
// channels: their scales as requant_packed_u8 takes them (for 16 bits requant_packed_u16), then their biases.
// `words` come from the builder that stands beside the kernel.
//
// With stride 2 the input is split: for each slice of 32 channels follow the slices of the even rows and
// columns, of the even rows and odd columns, of the odd rows and even columns, and of the odd rows and
// columns. A filter of one row does without the odd rows, any other of one column without the odd columns. If
// the width of the filter is odd and not 1, the odd columns stand one to the right.
//
// The kernels check nothing. The caller must have made sure that
// - the input has every pixel that the output needs, under this filter, stride and dilation;
// - the output begins with its first block, without front padding, and so does a split input;
// - the filter has 1 to 8 rows and columns with stride 1, 1 to 16 with stride 2; a dilated one
//   dil_tap_table::most together;
// - `groups` is as long as the depth of the output asks for, and the weights have kro_weight_bytes;
// - the weights have as many slices as the input: its `depth_blocks`, which with stride 2 count 2 or 4 for
//   each. Or else they have 32 input channels, the input has a slice for every 32 output channels, and
//   kro_own_slice is set, which every kernel heeds;
// - packed weights have at most 28 input channels, unless the filter is 1x1.
#pragma once
#include "kernels/kro_layout_words.h"

namespace kernels {

using kro_kernel = void(block_view const* out, block_view const* in, int8_t const* weights,
                        int32_t const* groups, kro_layout_words const* words);
using kro_kernel_of_height = void(block_view const* out, block_view const* in, int8_t const* weights,
                                  int32_t const* groups, kro_layout_words const* words, uint32_t height);
using kro_dilated_kernel = void(block_view const* out, block_view const* in, int8_t const* weights,
                                int32_t const* groups, kro_layout_words const* words,
                                dil_tap_table const* taps);

// bbb: elements of 8 bits, in tall croutons; hbh: of 16 bits.
extern "C" {
#pragma GCC visibility push(default)
// Stride 1, words from kro_act_layout_words_general; with 16 bits at most four columns.
kro_kernel kro_convbbb_stride1, kro_convbbb_stride1_aligned;
kro_kernel kro_convhbh_stride1, kro_convhbh_stride1_aligned;

// 1x1, stride 1, words from kro_act_layout_words; bbb also on wide croutons.
kro_kernel kro_convbbb1x1_stride1, kro_convbbb1x1_stride1_unaligned;
kro_kernel kro_convhbh1x1_stride1, kro_convhbh1x1_stride1_unaligned;

// Stride 2, words from kro_act_layout_words_s2.
kro_kernel kro_convbbb_stride2, kro_convbbbNx1_stride2, kro_convbbb1xN_stride2;
kro_kernel kro_convhbh_stride2, kro_convhbhNx1_stride2, kro_convhbh1xN_stride2;

// Dilated, stride 1, words and taps from kro_weight_layout_words; bbb also on wide croutons.
kro_dilated_kernel kro_convbbb_dilate_stride1, kro_convhbh_dilate_stride1;
#pragma GCC visibility pop

// 16 bits, stride 1, more than four columns, words from kro_act_layout_words_general.
kro_kernel kro_conv_layer_a, kro_conv_layer_b;

// Wide croutons: stride 1, words from kro_act_layout_words_pair; stride 2, words from kro_act_layout_words_b.
kro_kernel_of_height kro_conv_layer_c, kro_conv_layer_stride2;
}

}  // namespace kernels
