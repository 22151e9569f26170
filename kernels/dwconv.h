// Depthwise convolution on croutons: every channel has a filter of its own.
#pragma once
#include "kernels/blocks.h"

namespace kernels {

struct dwconv_filter {
  uint32_t size;                // rows and columns, 1 to 7
  uint32_t stride_h, stride_w;  // 1 or more
  void const* weights;          // stored, `dwconv_weight_bytes` for every 32 channels
  int32_t const* groups;        // for every 32 channels their 32 scales, then their 32 biases
  uint32_t shift;               // of all channels; the low 5 bits count
};
constexpr size_t dwconv_weight_bytes(uint32_t size) { return 128 * size * (size < 4 ? 1 : size / 2); }

// The window of out(y, x) begins at in(y * stride_h, x * stride_w); what lies outside `in` counts as code 0.
// The croutons of `in` hold 8 or 16 bits, those of `out` as many in blocks of the same extents. Where `in`
// mixes rows and columns of 8 bits, `out` doesn't.
void dwconv(view const& out, view const& in, dwconv_filter const& filter);

}  // namespace kernels
