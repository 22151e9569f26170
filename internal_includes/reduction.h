// What the reductions share, and ops that need one: the axes, and the walk over the elements.
#pragma once
#include "include/rule.h"
#include "include/tensor_access.h"
#include "kernels/reduce.h"

constexpr uint32_t channels_at_once = 256;

// f(at, n) for every pixel in order, and n of its channels from there on.
template <class F> void each_pixel(coords const& size, F f) {
  for (coords at{}; at[0] < size[0]; ++at[0])
    for (at[1] = 0; at[1] < size[1]; ++at[1])
      for (at[2] = 0; at[2] < size[2]; ++at[2])
        for (at[3] = 0; at[3] < size[3]; at[3] += channels_at_once)
          f(at, std::min(channels_at_once, size[3] - at[3]));
}

// total = add(total, x) for the elements x of a box, in their order. Each of its n channels has a total, or
// all have one.
template <class T, class Add> void add_up(values const& box, T* total, uint32_t n, Add add) {
  bool const one_for_all = box.at.size[3] != n;
  each_pixel(box.at.size, [&](coords at, uint32_t some) {
    float x[channels_at_once];
    read_channels(box, at, some, x);
    for (uint32_t i = 0; i < some; ++i) {
      T& to = total[one_for_all ? 0 : i];
      to = add(to, x[i]);
    }
  });
}

// out(p) = done(total, n): the n elements of the box box_of(p, channels), added up from `first` on.
template <class Box, class T, class Add, class Done>
void fold(values const& out, Box box_of, T first, Add add, Done done) {
  each_pixel(out.at.size, [&](coords at, uint32_t channels) {
    T total[channels_at_once];
    float result[channels_at_once];
    std::fill_n(total, channels, first);
    values const box = box_of(at, channels);
    add_up(box, total, channels, add);
    auto const [b, h, w, d] = box.at.size;
    uint64_t const n = uint64_t(b) * h * w * (d == channels ? 1 : d);
    for (uint32_t i = 0; i < channels; ++i) result[i] = done(total[i], n);
    write_channels(out, at, channels, result);
  });
}

// Whether `out` has, along each axis, the extent of `in`, or 1: there it is reduced.
inline bool is_reduction(kernels::view const& out, kernels::view const& in) {
  for (int i = 0; i < 4; ++i)
    if (out.size[i] != 1 && out.size[i] != in.size[i]) return false;
  return true;
}

// The box of all that makes an element of `out`.
inline auto all_reduced(values const& out, values const& in) {
  return [&out, &in](coords at, uint32_t channels) {
    coords size = {1, 1, 1, channels};
    for (int i = 0; i < 4; ++i)
      if (out.at.size[i] == 1) at[i] = 0, size[i] = in.at.size[i];
    return part(in, at, size);
  };
}

// out = in, reduced, where is_reduction() holds.
template <class T, class Add, class Done>
void reduce(values const& out, values const& in, T first, Add add, Done done) {
  fold(out, all_reduced(out, in), first, add, done);
}

namespace rules {

// Axes are constants: the client's list, or once it has been read, four different ones from 0 to 3 and how
// many of them count.
Tree canonical_reduce_axes(Ref axes);
// The shape of `in` with an extent of 1 along each of them. For both kinds of lists.
Tree reduce_keepdims_shape(Ref in, Ref axes);
Cond is_reduced(Ref axes, int axis);
// How ops on codes get to know them: six numbers. The axes are a list that has been read.
Tree reduction_plan(Ref in, Tree axes);

}  // namespace rules
