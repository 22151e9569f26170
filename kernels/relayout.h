// Images whose pixels move between space, batch and depth, in any layout. Codes stay as they are.
//
//   depth2space(view_of(out), view_of(in), {2, 2});
//
// Slices, concatenations and decimations need no function of their own: see copy.h, and rescale.h for a
// decimation into another encoding. Both images must have elements of one size.
#pragma once
#include "kernels/copy.h"

namespace kernels {

// An image is cut into cells of some rows and columns. The pixels at one place in all of them are an image of
// their own: place (i, j) is the (i * columns + j)-th, in the batch or in the depth. Where the extents of
// the two images don't fit each other, only what both have is moved.
struct cell {
  uint32_t rows, columns;
};
void space2batch(view const& out, view const& in, cell const& of);
void batch2space(view const& out, view const& in, cell const& of);
void depth2space(view const& out, view const& in, cell const& of);
// All of them: the images that make up `many` follow each other along an axis. Fast are croutons of one kind
// whose channels begin with a block; there the rest of a last block's 32 channels is written too.
void exchange(view const& image, view const& many, int axis, cell const& of, bool into_space);

// The pixels at one place of every cell, as far as the image goes.
inline view every(view const& v, cell const& of, uint32_t row, uint32_t column) {
  auto const count = [](uint32_t extent, uint32_t first, uint32_t step) {
    return first < extent ? (extent - first - 1) / step + 1 : 0;
  };
  coords const size = {v.size[0], count(v.size[1], row, of.rows), count(v.size[2], column, of.columns),
                       v.size[3]};
  return part(v, {0, row, column, 0}, size, {1, of.rows, of.columns, 1});
}

// f(pixels, i-th part) for the i-th place of every cell. The parts of `many` follow each other along an axis.
template <class F> void each_place(view const& image, view const& many, int axis, cell const& of, F f) {
  for (uint32_t i = 0; i < std::min(of.rows, image.size[1]); ++i)
    for (uint32_t j = 0; j < std::min(of.columns, image.size[2]); ++j) {
      view pixels = every(image, of, i, j);
      uint64_t const start = (uint64_t(i) * of.columns + j) * image.size[axis];
      if (start >= many.size[axis]) return;
      view piece = range(many, axis, uint32_t(start), many.size[axis] - uint32_t(start));
      for (int k = 0; k < 4; ++k) pixels.size[k] = std::min(pixels.size[k], piece.size[k]);
      piece.size = pixels.size;
      f(pixels, piece);
    }
}

// depth2space into croutons whose few channels begin with a block: the rest of its 32 become 0.
void d2s_shortd_crouton(view const& out, view const& in, cell const& of);

// The input of a convolution with stride 2, for one with stride 1 over the depth: even rows and columns, even
// rows and odd columns, odd rows and even columns, odd rows and columns, each in slices of its own. Every 32
// channels of `in` become 4 slices; or 2, where the filter has one row (then the odd rows are left out) or
// one column. Under a filter of odd width the odd columns lie one further to the right.
//
// `out` is in croutons and begins with a block; it may have any extents. Its slices are written whole, and
// pixels that `in` doesn't have become 0.
void s2d_stride2(view const& out, view const& in, uint32_t filter_height, uint32_t filter_width);

// The same for a filter of 3 x 3 with stride 4: its 9 taps in turn, 9 slices for every 32 channels of `in`.
void s2d_conv3x3s4(view const& out, view const& in);

// Some rows and columns of a filter, and its strides.
struct taps {
  uint32_t rows, columns, stride_h, stride_w;
};

// Whether the window has elements, and no more than a pixel of a crouton has room for.
inline bool fits_one_slice(taps const& filter, uint32_t depth) {
  double const elements = double(filter.rows) * filter.columns * depth;
  return elements >= 1 && elements <= 32;
}

// out(y, x) holds what a filter sees there, tap by tap with the channels of each; the rest of the first 32
// channels is 0. Columns to the right of `in` count as 0, rows below it as its last row.
//
// The caller must have made sure that the window fits one slice and that `in` isn't empty (else nothing is
// written), that `in` is flat without gaps between the pixels of a row, and has the images of `out`.
void im2col(view const& out, view const& in, taps const& filter);

}  // namespace kernels
