// Resizes of any tensors, as real numbers. Each axis is a function from a place in the result to one in the
// input.
#pragma once
#include "internal_includes/real_runs.h"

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

// n channels of the output row from `at` on, as resize_in_reals makes them. A run of neighbours at a time, as
// long as what lies under it is no more than a run either.
template <class Along, class Blend>
void resize_row(values const& out, values const& in, coords at, uint32_t n, Place y, Along columns,
                Blend blend) {
  uint32_t const together = run_length / n;
  while (at[2] < out.at.size[2]) {
    uint32_t const first = columns(at[2]).before;
    Place places[run_length];
    uint32_t count = 0, inputs = 0;
    for (; count < std::min(together, out.at.size[2] - at[2]); ++count) {
      Place const x = columns(at[2] + count);
      uint32_t const before = x.before - first, after = x.after - first;
      if (std::max(before, after) >= together) break;
      places[count] = {before, after, x.weight};
      inputs = std::max(inputs, after + 1);
    }
    struct Pixels {
      float const* first;
      ptrdiff_t step;
      float const* operator[](uint32_t i) const { return first + i * step; }
    };
    auto const row = [&](uint32_t y, float* room) -> Pixels {
      coords const begin = {at[0], y, first, at[3]};
      if (float const* const pixel = floats_in_place(in, begin, {1, 1, 1, n}))
        return {pixel, step_along(in.at, 2)};
      read_run(in, begin, {1, 1, inputs, n}, room);
      return {room, n};
    };
    alignas(64) float room[2][run_length];
    Pixels const upper = row(y.before, room[0]), lower = row(y.after, room[1]);
    make_run(out, at, {1, 1, count, n}, [&](float* to) {
      for (uint32_t i = 0; i < count; ++i, to += n) {
        Place const x = places[i];
        float const *const a = upper[x.before], *const b = upper[x.after];
        float const *const c = lower[x.before], *const d = lower[x.after];
        for (uint32_t k = 0; k < n; ++k) to[k] = blend(a[k], b[k], c[k], d[k], y.weight, x.weight);
      }
    });
    at[2] += count;
  }
}

// out(p) = blend(upper left, upper right, lower left, lower right, row.weight, column.weight) in real
// numbers, channel by channel, with the places that rows(i) and columns(i) give, all inside the input;
// `after` is `before` or the next.
template <class Along, class Blend>
int resize_in_reals(values const& out, values const& in, Along rows, Along columns, Blend blend) {
  constexpr uint32_t most_channels = run_length / 2;  // of two neighbours
  coords const size = out.at.size, from = in.at.size;
  if (size[0] > from[0] || size[3] > from[3] || (empty(in.at) && !empty(out.at))) return status::error;
  for (coords at{}; at[0] < size[0]; ++at[0])
    for (at[1] = 0; at[1] < size[1]; ++at[1])
      for (at[3] = 0; at[3] < size[3]; at[3] += most_channels)
        resize_row(out, in, at, std::min(most_channels, size[3] - at[3]), rows(at[1]), columns, blend);
  return 0;
}

// out(p) = the pixel of the input in row rows(i) and column columns(j), all of which must be inside.
template <class Along> int pick_pixels(values const& out, values const& in, Along rows, Along columns) {
  coords const size = out.at.size, row = {1, 1, size[2], size[3]}, pixel = {1, 1, 1, size[3]};
  if (size[0] > in.at.size[0] || size[3] != in.at.size[3] || (empty(in.at) && !empty(out.at)))
    return status::error;
  bool const copies =
      out.codes->compare_equal(*in.codes) && lie_side_by_side(out.at) && lie_side_by_side(in.at);
  size_t const element = out.at.order.bytes, bytes = size[3] * element;
  ptrdiff_t const step = element * step_along(out.at, 2), step_in = element * step_along(in.at, 2);
  kernels::each_coords({size[0], size[1], 1, 1}, [&](coords at) {
    uint32_t const y = rows(at[1]);
    if (at[1] > 0 && y == rows(at[1] - 1))
      return copy(part(out.at, at, row), part(out.at, {at[0], at[1] - 1, 0, 0}, row));
    if (copies && !empty(out.at)) {
      char* to = out.at.at<char>(at);
      char const* const from = in.at.at<char>({at[0], y, 0, 0});
      for (uint32_t x = 0; x < size[2]; ++x, to += step)  // a damaged graph may let its tensors overlap
        std::memmove(to, from + columns(x) * step_in, bytes);
      return;
    }
    for (uint32_t x = 0; x < size[2]; ++x)
      assign_repeated(part(out, {at[0], at[1], x, 0}, pixel), part(in, {at[0], y, columns(x), 0}, pixel));
  });
  return 0;
}
