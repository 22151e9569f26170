// Convolutions that have a faster way of their own. They stand behind one call, so that the
// ordinary way keeps its registers.
#pragma once
#include "kernels/kro_footprint.h"
#include "kernels/kro_scale.h"

namespace kernels {

// Computes the output channels of slice g as the convolution would, if there is such a way for them. Returns
// whether it did. L is tall_8, wide_8 or tall_16.
template <layout const& L>
bool convolve_specially(block_view const& out, block_view const& in, uint32_t g, int8_t const* weights,
                        channel_scales const& scales, Footprint const& filter);

}  // namespace kernels
