// The attention blocks of two image networks: statistics over channels and over the map, and the scaling of
// features by them.
//
// All images are in blocks of 8 x 8 pixels and 32 channels. The functions on views take images of any size,
// with their first channel at a block's beginning; the exported kernels take blocks.
#pragma once
#include "kernels/blocks.h"

namespace kernels {

// The largest channel of each pixel and the mean of all 32, in turns.
void largest_and_mean(view const& out, view const& in);

// The part of a map that counts, from its corner on.
struct map_region {
  uint32_t rows, columns;
  int32_t reciprocal;  // 65536 / pixels
};
constexpr map_region ruv_uza_region = {15, 19, 230}, ruv_uza_v_region = {8, 12, 683};
// Of each channel of the first image: its largest code into the pixels (0, 0) to (0, 3) of `out`, its mean
// into (0, 4) to (0, 7).
void channel_statistics(view const& out, view const& in, map_region const&);

// Each channel scaled by what `channel_statistics` found: codes around 128, or from 0 on.
void attend_signed(view const& out, view const& in, view const& statistics);
void attend_unsigned(view const& out, view const& in, view const& statistics);

// Features times gains plus offsets, all around 128. Gains and offsets are channels of one image: in turns,
// or five gains before five offsets.
void gain_and_offset(view const& out, view const& in, view const& gains);
void five_gains_and_offsets(view const& out, view const& in, view const& gains);

// Each pixel becomes 2 x 2 pixels of 8 channels.
void upsize(view const& out, view const& in);

}  // namespace kernels

extern "C" {
#pragma GCC visibility push(default)
void RuvUza_Space_zel(void* const* in, void* const* out, uint32_t blocks);
void RuvUza_Depth_zel(void* const* in, void* statistics);                              // 2 rows of 3 blocks
void RuvUzaV_Depth_zel(void* const* in, void* statistics);                             // 2 blocks
void RuvUza_Attetion_Merge_zel(void* const* in, void* statistics, void* const* out);   // 3 blocks
void RuvUzaV_Attetion_Merge_zel(void* const* in, void* statistics, void* const* out);  // 6 rows of 2 blocks
void RuvUza_LastNode_zel(void* in, void* gains, void* out);
void RuvUza_LastNode_5_zel(void* in, void* gains, void* out);
// Block i becomes the blocks 4 i to 4 i + 3.
void RuvUza_Upsize_zel(void* const* in, void* const* out, uint32_t blocks);
#pragma GCC visibility pop
}
