// Resized images, or pieces of them: unsigned codes of 8 or 16 bits, in any layout.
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
  uint32_t inputs;  // extent of the input, at least 1

  // Between two input pixels, at a fraction of 2^-32 of the way.
  struct place {
    uint32_t before, after, fraction;
  };
  [[gnu::always_inline]] place operator()(uint32_t i) const {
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
// column(upper, lower, fraction of the row). Both work on 32 channels; V is the type of a lane of `column`'s.
template <class V, class Column, class Pixel>
void interpolate(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns,
                 Column column, Pixel pixel) {
  auto const [B, H, W, D] = out.size;
  with_slices(
      out, in, [&, B = B, H = H, W = W, D = D ](auto to, auto from) __attribute__((flatten)) {
        for (uint32_t b = 0; b < B; ++b)
          for (uint32_t d = 0; d < D; d += 32)
            for (uint32_t h = 0; h < H; ++h) {
              auto const y = rows(h);
              auto const column_at = [&](uint32_t x) {
                return column(from.template load<V>({b, y.before, x, d}),
                              from.template load<V>({b, y.after, x, d}), y.fraction);
              };
              resize_axis::place x = columns(0);
              auto left = column_at(x.before), right = column_at(x.after);
              for (uint32_t w = 0; w < W; ++w) {
                auto const next = columns(w);
                if (next.before != x.before) left = next.before == x.after ? right : column_at(next.before);
                if (next.after != x.after) right = column_at(next.after);
                x = next;
                to.store({b, h, w, d}, pixel(left, right, x.fraction));
              }
            }
      });
}

}  // namespace kernels
