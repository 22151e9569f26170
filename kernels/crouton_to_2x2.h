// Croutons whose vectors hold a group of 2 x 2 pixels, channel by channel.
#pragma once
#include "kernels/blocks.h"

namespace kernels {

// As much of `out` as `in` has, from plain croutons of 8 bits into those that mix the pixels of blocks of the
// same extents. What else a group at the edge of the image holds may change. The caller must have made sure
// that `out` is at least as large as `in` along every axis.
void crouton_to_2x2(view const& out, view const& in);

}  // namespace kernels
