// Pooling of quantized images: unsigned codes of 8 or 16 bits, in any layout.
//
//   max_pool(view_of(out), view_of(in), {3, 3, 2, 2});
//
// A window may reach beyond the image: only what lies inside counts. The extent of `out` decides how many
// windows there are, so any rows, columns and windows are safe. The caller must have made sure that both
// images have elements of one size, and that `in` has at least the images and channels of `out`.
//
// Fast are croutons of one kind whose channels begin with a block; there the rest of a last block's 32
// channels is written too.
#pragma once
#include "kernels/blocks.h"
#include "kernels/rescale.h"

namespace kernels {

// The window of output (0, 0) begins at row `top`, column `left`, often outside the image.
struct window {
  uint32_t height, width, stride_h, stride_w;
  int32_t top = 0, left = 0;
};

// The largest code of each window, or 0 of one outside the image. Codes stay in the input's encoding: where
// the output has another, `requant_blocks` follows.
void max_pool(view const& out, view const& in, window const& k);

// The mean of each window, or the output's zero of one outside the image. `change.factor` is meant for the
// sum of `of` pixels: it holds the ratio of the scales divided by `of`. For a window with n pixels inside the
// image its multiplier is taken times of / n, a fraction with 16 bits after the point. So `of` is best the
// fewest pixels that windows usually have: 4 for 2x2 and 3x3, 9 for 5x5, all where none reaches outside.
void average_pool(view const& out, view const& in, window const& k, rescale const& change, uint32_t of);

}  // namespace kernels
