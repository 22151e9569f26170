// Resized images, or pieces of them: unsigned codes of 8 or 16 bits, in any layout.
//
//   resize_axis const twice = {-(int64_t(1) << 30), int64_t(1) << 31};  // from -1/4 on in steps of 1/2
//   resizebilin_special(view_of(out), view_of(in), twice, twice);
//
// Each axis says where the pixels of the output lie in the input. Codes stay in the input's encoding: where
// the output has another, `requant_blocks` follows.
#pragma once
#include "kernels/slices.h"

namespace kernels {

// Output pixel i lies at start + i * step, in input pixels with 32 bits after the point. What lies before the
// first or after the last input pixel counts as that.
struct resize_axis {
  int64_t start, step;

  // Between two input pixels, at a fraction of 2^-32 of the way.
  struct place {
    uint32_t before, after, fraction;
  };
  [[gnu::always_inline]] place operator()(uint32_t i, uint32_t inputs) const {
    int64_t const at = start + int64_t(uint64_t(step) * i), pixel = at >> 32;
    if (pixel < 0) return {0, 0, 0};
    if (pixel + 1 >= inputs) return {inputs - 1, inputs - 1, 0};
    return {uint32_t(pixel), uint32_t(pixel) + 1, uint32_t(at)};
  }
};

// Each output pixel is the input pixel before it.
void resize_nearest(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns);

// Bilinear, with weights in eighths: for steps of 2, 1/2 and 1/4 that start at a multiple of 1/8 they are
// exact. Steps that need more get 15 bits, for 16-bit codes only.
void resizebilin_special(view const& out, view const& in, resize_axis const& rows,
                         resize_axis const& columns);

// Any other weights: pixel(left, right, fraction of the column), where left and right are
// column(upper, lower, fraction of the row). They get 32 channels at a time, as lanes of type V.
template <class V, class Column, class Pixel>
void interpolate(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns,
                 Column column, Pixel pixel) {
  if (empty(in)) return;
  with_slices(out, in, [&](auto const& to, auto const& from) {
    each_pixel(range(out, 2, 0, 1), [&](coords c) {
      auto const row = rows(c[1], in.size[1]);
      auto const load = [&](uint32_t y, uint32_t x) { return from.template load<V>({c[0], y, x, c[3]}); };
      auto const column_at = [&](uint32_t x) __attribute__((always_inline)) {
        return column(load(row.before, x), load(row.after, x), row.fraction);
      };
      resize_axis::place x = columns(0, in.size[2]);
      auto left = column_at(x.before), right = column_at(x.after);
      for (; c[2] < out.size[2]; ++c[2]) {
        auto const next = columns(c[2], in.size[2]);
        if (next.before != x.before) left = next.before == x.after ? right : column_at(next.before);
        if (next.after != x.after) right = column_at(next.after);
        x = next;
        to.store(c, pixel(left, right, x.fraction));
      }
    });
  });
}

}  // namespace kernels
