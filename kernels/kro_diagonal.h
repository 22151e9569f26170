// Convolutions whose channels see only themselves: depthwise layers, with weights for 32 by 32 channels of
// which only the diagonal is not 0.
#pragma once
#include "kernels/kro_footprint.h"
#include "kernels/kro_scale.h"

namespace kernels {

// If that is so for the output channels of slice g, and the filter is not too large, computes them with
// stride 1, as the convolution would, from the input slice of the same index. Returns whether it did. L is
// tall_8, wide_8 or tall_16.
template <layout const& L>
bool convolve_diagonal(block_view const& out, block_view const& in, uint32_t g, int8_t const* weights,
                       channel_scales const& scales, Footprint const& filter);
template <> decltype(convolve_diagonal<tall_8>) convolve_diagonal<tall_16>;

}  // namespace kernels
