// Convolutions of few output channels: a register holds the sums of all, where others need two.
#pragma once
#include "kernels/kro_footprint.h"
#include "kernels/kro_scale.h"

namespace kernels {

// If slice g of the output has at most 16 channels, and the image and the filter suit, computes them as the
// convolution would and fills the rest of the slice with 0. Returns whether it did. For tall croutons, and
// registers of 16 sums.
bool convolve_half_group(block_view const& out, block_view const& in, uint32_t g, int8_t const* weights,
                         channel_scales const& scales, Footprint const& filter);

}  // namespace kernels
