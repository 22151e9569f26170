// Resized images, or pieces of them: unsigned codes of 8 or 16 bits, in any layout.
//
//   resize_axis const twice = {-(int64_t(1) << 30), int64_t(1) << 31};  // from -1/4 on in steps of 1/2
//   resizebilin_special(view_of(out), view_of(in), twice, twice);
//
// Each axis says where the pixels of the output lie in the input. Codes stay in the input's encoding: where
// the output has another, `requant_blocks` follows.
//
// Any rows, columns and axes are safe; of an empty input nothing is written. The caller must have made sure
// that both images have elements of one size, and that `in` has at least the images and channels of `out`.
// Fast are croutons of one kind whose channels begin with a block; there the rest of a last block's 32
// channels is written too.
#pragma once
#include "kernels/rows.h"

namespace kernels {

// Output pixel i lies at start + i * step, in input pixels with 32 bits after the point. What lies before the
// first or after the last input pixel counts as that.
struct resize_axis {
  int64_t start, step;

  // Between two input pixels, at a fraction of 2^-32 of the way.
  struct place {
    uint32_t before, after, fraction;
  };
  int64_t position(uint32_t i) const { return int64_t(uint64_t(start) + uint64_t(step) * i); }
  [[gnu::always_inline]] place operator()(uint32_t i, uint32_t inputs) const {
    int64_t const at = position(i), pixel = at >> 32;
    if (pixel < 0) return {0, 0, 0};
    if (pixel + 1 >= inputs) return {inputs - 1, inputs - 1, 0};
    return {uint32_t(pixel), uint32_t(pixel) + 1, uint32_t(at)};
  }
};

// Each output pixel is the input pixel before it.
void resize_nearest(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns);

// Bilinear, with weights in eighths and one rounding. Exact where start and step are multiples of 1/8:
//
//   step 2 from 1/2             the mean of 2 x 2 pixels
//   step 1/2 from 0 or -1/4     twice as large; from 1/4, only what lies between the input's pixels
//   step 1/4 from 0 or -3/8     four times as large
//
// Other axes get weights of 15 bits, but only for codes of 16 bits.
void resizebilin_special(view const& out, view const& in, resize_axis const& rows,
                         resize_axis const& columns);

// Bilinear between any axes. Codes of 8 bits are one off at most, those of 16 bits two.
void resize_bilinear(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns);

// Any other weights: pixel(left, right, fraction of the column), where left and right are
// column(upper, lower, fraction of the row). They get 32 channels at a time, as lanes of type V.
template <class V, class Column, class Pixel>
void interpolate(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns,
                 Column column, Pixel pixel) {
  if (empty(in)) return;
  with_rows_of(out, in, [&]<class To, class From>(std::type_identity<To>, std::type_identity<From>) {
    each_row(out, [&](coords c) {
      resize_axis const along = columns;
      uint32_t const inputs = in.size[2], outputs = out.size[2];
      resize_axis::place const y = rows(c[1], in.size[1]);
      To const to(out, c);
      From const upper(in, {c[0], y.before, 0, c[3]}), lower(in, {c[0], y.after, 0, c[3]});
      auto const column_at = [&](uint32_t x) __attribute__((always_inline)) {
        return column(upper[x].template load<V>(), lower[x].template load<V>(), y.fraction);
      };
      resize_axis::place x = along(0, inputs);
      auto left = column_at(x.before), right = column_at(x.after);
      for (uint32_t i = 0; i < outputs; ++i) {
        resize_axis::place const next = along(i, inputs);
        if (next.before != x.before) left = next.before == x.after ? right : column_at(next.before);
        if (next.after != x.after) right = column_at(next.after);
        x = next;
        to[i].store(pixel(left, right, x.fraction));
      }
    });
  });
}

}  // namespace kernels
