// Pooling of quantized images: unsigned codes of 8 or 16 bits, in any layout. Fast are croutons whose
// channels begin with a block.
//
//   max_pool(view_of(out), view_of(in), {3, 3, 2, 2});
//
// A window may reach beyond the image: only what lies inside counts. The extent of `out` decides how many
// windows there are.
#pragma once
#include "kernels/pixels.h"
#include "kernels/rescale.h"

namespace kernels {

// The largest code of each window, in the encoding of the input.
void max_pool(view const& out, view const& in, window const& k);

// The mean of each window. `change.factor` is meant for the sum of `of` pixels: it holds the ratio of the
// scales divided by `of`. Windows with another number of pixels inside the image get theirs from that.
void average_pool(view const& out, view const& in, window const& k, rescale const& change, uint32_t of);

}  // namespace kernels
