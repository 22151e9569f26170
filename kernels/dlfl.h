// The head of an image network: a corner of 4 x 4 pixels becomes a vector, and a fully connected layer of
// fixed size works on it.
//
// Images are in blocks of 8 x 8 pixels and 32 channels, with their first channel at a block's beginning.
#pragma once
#include "kernels/blocks.h"

namespace kernels {

constexpr uint32_t dlfl_corner = 4;  // rows and columns
constexpr uint32_t dlfl_inputs = 1024, dlfl_outputs = 288;
constexpr uint32_t dlfl_weight_bytes = dlfl_inputs * dlfl_outputs;  // [4 inputs][output]

// Of one image: the largest code of each channel in the corner.
void largest_in_corner(uint8_t* out, view const& in);
// Its codes, channel by channel.
void corner_by_channel(uint8_t* out, view const& in);

// bias + (in - 128) by the weights.
void dlfl_connect(int32_t* out, uint8_t const* in, uint32_t inputs, int8_t const* weights,
                  int32_t const* bias);

}  // namespace kernels

extern "C" {
#pragma GCC visibility push(default)
void DLFL_maxpool_ZEL(void const* in0, void const* in1, void const* in2, void const* in3, void* out);
void DLFL_reshape_ZEL(void const* in, void* out);
void DLFL_reshape_permute(void const* in, void* out);  // the same
void DLFL_conv_ZEL(void const* in, void* out, void const* weights, void const* bias);
// The same layer for the first 8 of every 32 inputs.
void DLFL_conv_ZEL_Morvel(void const* in, void* out, void const* weights, void const* bias);
// Two vectors of 1024 codes become the first pixels of 64 blocks that follow each other.
void DLFL_concat_ZEL(void const* in1, void const* in2, void* out);
#pragma GCC visibility pop
}
