// Moves of bytes between blocks of 8 x 8 pixels and 32 channels, as image networks need them that crop by any
// number of columns. A piece is 4 pixels of one row, 128 bytes.
//
// Ops move parts of whole tensors by `copy`; these serve callers that walk the blocks themselves.
#pragma once
#include "kernels/blocks.h"

namespace kernels {

// out(y, x) is the larger of in(y, 2 x) and in(y, 2 x + 1). Both have their first channel at a block's
// beginning.
void max_of_pairs(view const& out, view const& in);

}  // namespace kernels

extern "C" {
#pragma GCC visibility push(default)
void pytorch_crop_align(void const* in, void* out);
// 128 bytes from byte `shift` on of two pieces that follow each other.
void pytorch_crop_unalign(void const* first, void const* second, void* out, uint32_t shift);

// Pieces of a row that begins and ends with a pixel of 128.
void python_128_copy(void* out);                  // 4 such pixels
void python_128_left(void const* in, void* out);  // the pixel before the first piece, and 3 of its pixels
// The last pixel before a piece, and 3 of it; and the same where the last n bytes are 128.
void python_128_mid(void const* before, void const* in, void* out);
void python_128_right(void const* before, void const* in, void* out, uint32_t n);

void one_crouton_copy(void const* in, void* out);                   // a block
void maxpool_PDN_zel(void const* in0, void const* in1, void* out);  // two neighbouring blocks become one

// Packed pixels into rows of blocks, with 0 in the other channels. The `unaligned` twins are the same here,
// where no address needs an alignment.
void pytorch_PSN_couton(void const* in, void* out1, void* out2);  // 16 pixels of 8 channels
void pytorch_PSN_couton_half(void const* in, void* out);          // 8 of them
void pytorch_PSN_couton_unaligned(void const* in, void* out1, void* out2);
void pytorch_PSN_couton_unaligned_half(void const* in, void* out);
void pytorch_depth2_couton(void const* in, void* out0, void* out1, void* out2, void* out3, void* out4,
                           void* out5, void* out6, void* out7);  // 64 pixels of 2 channels
void pytorch_depth2_couton_end(void const* in, void* out);       // 4 of them
void pytorch_depth2_couton_unaligned(void const* in, void* out0, void* out1, void* out2, void* out3,
                                     void* out4, void* out5, void* out6, void* out7);
void pytorch_depth2_couton_unaligned_end(void const* in, void* out);
#pragma GCC visibility pop
}
