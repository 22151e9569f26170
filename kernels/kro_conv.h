// Quantized convolutions in the formats of the matrix unit.
//
// Each kernel computes one image: `out` and `in` in croutons, the weights as run_block_convert_rows or
// run_block_convert_rows_2way store them. `groups` holds 256 bytes for every 32 output channels: their scales
// as requant_packed_u8 takes them (_u16 for 16-bit elements), then their biases. `words` comes from the
// builder that stands beside the kernel.
//
// The caller vouches for the sizes: the tables cover the images, the filter fits the input, weights and
// groups are as long as the words say. A filter has at most 8 x 8 taps with stride 1, 16 x 16 with stride 2.
// Output front padding is not supported: the output begins at the origin of its first block.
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
