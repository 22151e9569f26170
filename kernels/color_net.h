// Functions of single pixels from two small image networks: a colour network, and sums and thresholds.
//
// The functions on views take images in blocks of 8 x 8 pixels and 32 channels, of any size, with their first
// channel at a block's beginning. All channels that a function has no result for become 0.
#pragma once
#include "kernels/blocks.h"

namespace kernels {

void color_net_1(view const& out, view const& in);  // 10 channels to 8
void color_net_2(view const& out, view const& in);  // 11 channels to 9
// 14, 24 and 2 channels to 2.
void color_net_3(view const& out, view const& in1, view const& in2, view const& in3);

// Both halves of a pixel's channels become their sum.
void add_halves(view const& out, view const& in);

}  // namespace kernels

extern "C" {
#pragma GCC visibility push(default)
void Color_Net_1_zel(void* const* in, void* const* out, uint32_t blocks);
void Color_Net_2_zel(void* const* in, void* const* out, uint32_t blocks);
void Color_Net_3_zel(void* const* in1, void* const* in2, void* const* in3, void* const* out, uint32_t blocks);
void add_prelu_opt_zel(void* in, void* out);  // a block

// A cascade of thresholds: for each pixel seven codes and two flags from nine codes. Planes of 128 pixels:
void QSN_post_process_block_zel(uint8_t const* const* in, uint8_t* const* out, uint8_t* const* flags);
// or pixels of 16 channels, of which rows * (width / 128) groups of 128 are done. A plane has width * rows *
// count bytes.
void QSN_post_process_zel(uint8_t const* in, uint8_t* out, uint8_t* flags, uint32_t width, uint32_t rows,
                          uint32_t count);
#pragma GCC visibility pop
}
