/*
 * Tries two shortcuts in turn, a filter of one entry within one slice before the half group. If
 * neither did the work it returns false, and the caller must convolve slice g itself.
 */
#include "kernels/kro_special.h"

#include "kernels/kro_diagonal.h"
#include "kernels/kro_half_group.h"

namespace kernels {

template <layout const& L>
bool convolve_specially(block_view const& out, block_view const& in, uint32_t g, int8_t const* weights,
                        channel_scales const& scales, Footprint const& filter) {
  bool const one_slice = filter.own_slice || (in.depth_blocks == 1 && out.depth <= 32);
  if (filter.entries == 1 && one_slice && convolve_diagonal<L>(out, in, g, weights, scales, filter))
    return true;
  if constexpr (L == tall_8 && channels_together == 32)
    return convolve_half_group(out, in, g, weights, scales, filter);
  return false;
}

// The body is visible only here, so a layout without such a line would not link.
template decltype(convolve_specially<tall_8>) convolve_specially<tall_8>;
template decltype(convolve_specially<wide_8>) convolve_specially<wide_8>;
template decltype(convolve_specially<tall_16>) convolve_specially<tall_16>;

}  // namespace kernels
