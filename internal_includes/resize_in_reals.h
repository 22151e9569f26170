// Resizes of any tensors, as real numbers. Each axis is a function from a place in the result to one in the
// input.
#pragma once
#include "include/tensor_access.h"

// How far two neighbours of the result lie apart in the input. Its outermost pixels may be those of the
// input.
inline float pixels_apart(uint32_t inputs, uint32_t outputs, bool ends_meet) {
  bool const meet = ends_meet && outputs > 1;
  return float(inputs - meet) / float(outputs - meet);
}

// Between two input pixels.
struct Place {
  uint32_t before, after;
  float weight;  // of the latter
};

constexpr uint32_t most_channels = 256;  // at once

// n channels of the output row from `at` on, as resize_in_reals makes them.
template <class Along, class Blend>
void resize_row(values const& out, values const& in, coords at, uint32_t n, Place y, Along columns,
                Blend blend) {
  float corners[4][most_channels], result[most_channels];
  Place last = {};
  for (; at[2] < out.at.size[2]; ++at[2]) {
    Place const x = columns(at[2]);
    bool const are_known = at[2] > 0 && x.before == last.before && x.after == last.after;
    last = x;
    for (int i = 0; i < 4 && !are_known; ++i)
      read_channels(in, {at[0], i < 2 ? y.before : y.after, i % 2 ? x.after : x.before, at[3]}, n,
                    corners[i]);
    for (uint32_t c = 0; c < n; ++c)
      result[c] = blend(corners[0][c], corners[1][c], corners[2][c], corners[3][c], y.weight, x.weight);
    write_channels(out, at, n, result);
  }
}

// out(p) = blend(upper left, upper right, lower left, lower right, row.weight, column.weight) in real
// numbers, channel by channel, with the places that rows(i) and columns(i) give, all inside the input.
template <class Along, class Blend>
int resize_in_reals(values const& out, values const& in, Along rows, Along columns, Blend blend) {
  coords const size = out.at.size, from = in.at.size;
  if (size[0] > from[0] || size[3] > from[3] || (empty(in.at) && !empty(out.at))) return status::error;
  for (coords at{}; at[3] < size[3]; at[3] += most_channels)
    for (at[0] = 0; at[0] < size[0]; ++at[0])
      for (at[1] = 0; at[1] < size[1]; ++at[1])
        resize_row(out, in, at, std::min(most_channels, size[3] - at[3]), rows(at[1]), columns, blend);
  return 0;
}

// out(p) = the pixel of the input in row rows(i) and column columns(j), all of which must be inside.
template <class Along> int pick_pixels(values const& out, values const& in, Along rows, Along columns) {
  coords const size = out.at.size, pixel = {1, 1, 1, size[3]};
  if (size[0] > in.at.size[0] || size[3] != in.at.size[3] || (empty(in.at) && !empty(out.at)))
    return status::error;
  kernels::each_coords({size[0], size[1], size[2], 1}, [&](coords c) {
    assign_repeated(part(out, c, pixel), part(in, {c[0], rows(c[1]), columns(c[2]), 0}, pixel));
  });
  return 0;
}
