/*
 * Scales images with unsigned codes of 8 or 16 bits, by blending up to four neighbours or by
 * copying one, in integer arithmetic. Each bilinear scheme hands `interpolate` two functions: one
 * joins the upper and lower pixel of a column, the other joins two such columns and rounds back to
 * a code. Column results still carry the weights as extra bits, so both functions of a scheme must
 * agree on lane type, weight totals and shifts. The entry points at the end choose a scheme by the
 * size of a code, and `resizebilin_special` also by the axes.
 */
#include "kernels/resize.h"

#include "kernels/lanes.h"

namespace kernels {
namespace {

constexpr uint32_t eighth = 1 << 29;  // of a pixel

// If both are multiples of an eighth, so is start + i * step for every i, and dividing the
// fraction by `eighth` loses nothing.
bool in_eighths(resize_axis const& axis) { return axis.start % eighth == 0 && axis.step % eighth == 0; }

// V must hold 64 times the largest code plus 32: 16352 for bytes, which fits 16 bits, but 4194272
// for words, which takes 32.
template <class V>
void resize_by_eighths(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns) {
  auto const between = [](auto const& a, auto const& b, uint32_t fraction) {
    V const part = V(fraction / eighth);
    return a * V(8 - part) + b * part;
  };
  // Weights that total 8 on each axis make 64, hence the shift by 6. Halfway on both axes each
  // pixel counts 4 * 4 = 16 times, so codes 1, 2, 3, 4 give (160 + 32) >> 6 = 3.
  auto const rounded = [=](auto const& left, auto const& right, uint32_t fraction) {
    return (between(left, right, fraction) + 32) >> 6;
  };
  interpolate<V>(out, in, rows, columns, between, rounded);
}

// Weights of 15 bits; first along the rows, then between them.
void resize_by_15_bits(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns) {
  // The two rows stay apart until `blend`. Left and right come from the same rows, so their
  // weights are equal and `blend` reads only the left one.
  struct column {
    x32<int32_t> upper, lower;
    int64_t weight;
  };
  auto const both = [](auto const& upper, auto const& lower, uint32_t fraction) {
    return column{upper, lower, fraction >> 17};
  };
  auto const blend = [](column const& left, column const& right, uint32_t fraction) {
    int32_t const after = fraction >> 17, before = (1 << 15) - after;
    // 65535 * 2^15 is just below 2^31, so these sums fit signed lanes.
    x32<int32_t> const top = left.upper * before + right.upper * after;
    x32<int32_t> const bottom = left.lower * before + right.lower * after;
    x32<int32_t> codes;
    for (int i = 0; i < 32; ++i) {
      // The difference times 15 bits of weight outgrows 32 bits, so this step goes lane by lane in
      // 64.
      int64_t const sum = top[i] + round_shift((int64_t(bottom[i]) - top[i]) * left.weight, 15);
      codes[i] = saturate<uint16_t>(round_shift((sum + 1) >> 1, 14));
    }
    return codes;
  };
  interpolate<int32_t>(out, in, rows, columns, both, blend);
}

// An axis whose fractions, cut off to so many steps, are the nearest.
resize_axis rounded(resize_axis const& a, uint64_t steps) {
  // Adds half a step, so that cutting off rounds to the nearest. With 240 steps that is 1/480 of a
  // pixel: a fraction of 0.999 carries into the next pixel, with weight 0 there.
  return {int64_t(uint64_t(a.start) + (uint64_t(1) << 32) / (2 * steps)), a.step};
}
// At most steps - 1, so the other pixel's weight is at least 1.
uint32_t weight(uint32_t fraction, uint64_t steps) { return uint32_t(fraction * steps >> 32); }

// 240 * 34952 is just below 2^23, so that the sums fill 16 and 31 bits.
void resize_bytes(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns) {
  // Although the weights total 8388480 and the shifts divide by 2^23, the largest code survives:
  // 255 everywhere still rounds to 255.
  constexpr uint32_t down = 240, along = 34952;
  auto const column = [](auto const& upper, auto const& lower, uint32_t fraction) {
    uint16_t const after = weight(fraction, down), before = down - after;
    return upper * before + lower * after;
  };
  auto const pixel = [](auto const& left, auto const& right, uint32_t fraction) {
    uint32_t const after = weight(fraction, along), before = along - after;
    x32<uint32_t> const sum = convert<uint32_t>(left) * before + convert<uint32_t>(right) * after;
    return (((sum + (1 << 15)) >> 16) + (1 << 6)) >> 7;
  };
  interpolate<uint16_t>(out, in, rounded(rows, down), rounded(columns, along), column, pixel);
}

void resize_words(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns) {
  constexpr uint32_t steps = 1 << 15;
  auto const column = [](auto const& upper, auto const& lower, uint32_t fraction) {
    int32_t const after = weight(fraction, steps), before = steps - after;
    return upper * before + lower * after;
  };
  auto const pixel = [](auto const& left, auto const& right, uint32_t fraction) {
    int32_t const after = weight(fraction, steps);
    x32<int32_t> const change = right - left;  // times `after`, by halves: all of it has 47 bits
    // The low 16 bits are multiplied and rounded here; the high part stands for 65536 each, which
    // over 2^15 leaves the factor 2 below. Negative changes split correctly too: -1 is -1 and
    // 65535, and with `after` = 16384 the parts -32768 and 32768 cancel to 0.
    x32<int32_t> const low = ((change & 0xFFFF) * after + (1 << 14)) >> 15;
    x32<int32_t> const sum = left + (change >> 16) * (2 * after) + low;
    return (((sum + 1) >> 1) + (1 << 13)) >> 14;
  };
  interpolate<int32_t>(out, in, rounded(rows, steps), rounded(columns, steps), column, pixel);
}

}  // namespace

void resize_bilinear(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns) {
  (in.order.bytes == 1 ? resize_bytes : resize_words)(out, in, rows, columns);
}

// Bytes go by eighths on any axis, finer fractions being cut off to the eighth below; words do so
// only where nothing is cut off.
void resizebilin_special(view const& out, view const& in, resize_axis const& rows,
                         resize_axis const& columns) {
  if (in.order.bytes == 1)
    resize_by_eighths<uint16_t>(out, in, rows, columns);
  else if (in_eighths(rows) && in_eighths(columns))
    resize_by_eighths<uint32_t>(out, in, rows, columns);
  else
    resize_by_15_bits(out, in, rows, columns);
}

void resize_nearest(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns) {
  // Without input pixels, `inputs - 1` would wrap around to a huge index.
  if (empty(in)) return;
  with_rows({out, in}, [&]<class Row>(std::type_identity<Row>) {
    each_row(out, [&](coords c) {
      resize_axis const along = columns;
      uint32_t const inputs = in.size[2], outputs = out.size[2];
      Row const to(out, c), from(in, {c[0], rows(c[1], in.size[1]).before, 0, c[3]});
      to.each(0, outputs, [&](uint32_t x, auto pixel) {
        // `before` is the position rounded down, so 1.9 takes pixel 1.
        pixel.store(from[along(x, inputs).before].template load<typename Row::element>());
      });
    });
  });
}

}  // namespace kernels
