// Tensors as real numbers, a run of elements at a time, for ops that combine the elements of pixels or of
// neighbours. A run is a piece of one row: some columns with all their channels, or some channels of one
// pixel. It costs as much to reach a run as a single pixel, so small pixels are never worked on one by one.
#pragma once
#include "include/tensor_access.h"

// In elements. To begin a copy of one costs as much as to copy 500; beyond this, its floats would fall out of
// the first cache between two steps.
constexpr uint32_t run_length = 4096;

// f(at, size) for the runs that make up a tensor of this size, in order. The compiler inlines nothing with so
// large arrays by itself, and small runs would notice.
template <class F>
[[gnu::flatten]] void each_run(coords const& size, F f, uint32_t most_columns = run_length) {
  uint32_t const channels = std::clamp(size[3], 1u, run_length),
                 columns = std::min(run_length / channels, most_columns);
  for (coords at{}; at[0] < size[0]; ++at[0])
    for (at[1] = 0; at[1] < size[1]; ++at[1])
      for (at[2] = 0; at[2] < size[2]; at[2] += columns)
        for (at[3] = 0; at[3] < size[3]; at[3] += channels)
          f(at, coords{1, 1, std::min(columns, size[2] - at[2]), std::min(channels, size[3] - at[3])});
}

// Where a run lies, if nothing lies between its elements; else null.
inline void* run_in_place(kernels::view const& v, coords at, coords size) {
  bool const joined = size[2] == 1 || (v.every[2] == 1 && v.order.step[2] == size[3]);
  return v.order.flat() && v.every[3] == 1 && joined ? v.at<void>(at) : nullptr;
}

// Otherwise f(place, first element) for each of its pixels, if they are so long that this is faster than to
// gather them first. Returns whether they are.
template <class F> bool each_long_pixel(kernels::view const& v, coords at, coords size, F f) {
  constexpr uint32_t least = 64;
  if (size[3] < least || !lie_side_by_side(v)) return false;
  for (uint32_t i = 0; i < size[2]; ++i) f(v.at<void>({at[0], at[1], at[2] + i, at[3]}), i * size[3]);
  return true;
}

inline void read_run(values const& v, coords at, coords size, float* to) {
  alignas(float) char codes[run_length * sizeof(float)];
  void* from = run_in_place(v.at, at, size);
  if (!from) {
    auto const read = [&](void const* pixel, uint32_t i) { v.codes->read_floats(to + i, pixel, size[3]); };
    if (each_long_pixel(v.at, at, size, read)) return;
    from = codes;
    copy(kernels::flat(&from, v.at.order.bytes, size), part(v.at, at, size));
  }
  v.codes->read_floats(to, from, size[2] * size[3]);
}
inline void write_run(values const& v, coords at, coords size, float const* from) {
  alignas(float) char codes[run_length * sizeof(float)];
  void* to = run_in_place(v.at, at, size);
  if (to) return v.codes->write_floats(to, from, size[2] * size[3]);
  auto const write = [&](void* pixel, uint32_t i) { v.codes->write_floats(pixel, from + i, size[3]); };
  if (each_long_pixel(v.at, at, size, write)) return;
  to = codes;
  v.codes->write_floats(to, from, size[2] * size[3]);
  copy(part(v.at, at, size), kernels::flat(&to, v.at.order.bytes, size));
}

// Both without a copy, where the tensor has floats side by side.
inline float* floats_in_place(values const& v, coords at, coords size) {
  bool const are_floats = v.codes == &pelk::plain_interface<PlainInterface<float>>;
  return are_floats ? static_cast<float*>(run_in_place(v.at, at, size)) : nullptr;
}
inline float const* floats_of_run(values const& v, coords at, coords size, float* room) {
  if (float const* const from = floats_in_place(v, at, size)) return from;
  read_run(v, at, size, room);
  return room;
}
// f(to) makes the run.
template <class F> void make_run(values const& v, coords at, coords size, F f) {
  if (float* const to = floats_in_place(v, at, size)) return f(to);
  alignas(64) float room[run_length];
  f(room);
  write_run(v, at, size, room);
}

// f of all n elements and `first`, in any order: many are on the way at a time. `of` makes of an element what
// f takes.
template <class T, class F, class Of = std::identity>
T combined(float const* x, uint32_t n, T first, F f, Of of = {}) {
  constexpr uint32_t chains = 32;
  if (n >= chains) {
    T results[chains];
    for (uint32_t i = 0; i < chains; ++i) results[i] = T(of(x[i]));
    for (x += chains, n -= chains; n >= chains; x += chains, n -= chains)
      for (uint32_t i = 0; i < chains; ++i) results[i] = f(results[i], T(of(x[i])));
#pragma GCC unroll 5
    for (uint32_t half = chains / 2; half > 0; half /= 2)
      for (uint32_t i = 0; i < half; ++i) results[i] = f(results[i], results[i + half]);
    first = f(first, results[0]);
  }
  for (uint32_t i = 0; i < n; ++i) first = f(first, T(of(x[i])));
  return first;
}
