#include "kernels/resize.h"

#include "kernels/lanes.h"

namespace kernels {
namespace {

constexpr uint32_t eighth = 1 << 29;  // of a pixel

bool in_eighths(resize_axis const& axis) { return axis.start % eighth == 0 && axis.step % eighth == 0; }

template <class V>
void resize_by_eighths(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns) {
  auto const between = [](auto const& a, auto const& b, uint32_t fraction) {
    V const part = V(fraction / eighth);
    return a * V(8 - part) + b * part;
  };
  auto const rounded = [=](auto const& left, auto const& right, uint32_t fraction) {
    return (between(left, right, fraction) + 32) >> 6;
  };
  interpolate<V>(out, in, rows, columns, between, rounded);
}

// Weights of 15 bits; first along the rows, then between them.
void resize_by_15_bits(view const& out, view const& in, resize_axis const& rows, resize_axis const& columns) {
  struct column {
    x32<int32_t> upper, lower;
    int64_t weight;
  };
  auto const both = [](auto const& upper, auto const& lower, uint32_t fraction) {
    return column{upper, lower, fraction >> 17};
  };
  auto const blend = [](column const& left, column const& right, uint32_t fraction) {
    int32_t const after = fraction >> 17, before = (1 << 15) - after;
    x32<int32_t> const top = left.upper * before + right.upper * after;
    x32<int32_t> const bottom = left.lower * before + right.lower * after;
    x32<int32_t> codes;
    for (int i = 0; i < 32; ++i) {
      int64_t const sum = top[i] + round_shift((int64_t(bottom[i]) - top[i]) * left.weight, 15);
      codes[i] = saturate<uint16_t>(round_shift((sum + 1) >> 1, 14));
    }
    return codes;
  };
  interpolate<int32_t>(out, in, rows, columns, both, blend);
}

}  // namespace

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
  if (empty(in)) return;
  with_rows({out, in}, [&]<class Row>(std::type_identity<Row>) {
    each_row(out, [&](coords c) {
      resize_axis const along = columns;
      uint32_t const inputs = in.size[2], outputs = out.size[2];
      Row const to(out, c), from(in, {c[0], rows(c[1], in.size[1]).before, 0, c[3]});
      to.each(0, outputs, [&](uint32_t x, auto pixel) {
        pixel.store(from[along(x, inputs).before].template load<typename Row::element>());
      });
    });
  });
}

}  // namespace kernels
