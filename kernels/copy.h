// Moving elements between any two layouts.
//
// Slices, pads, concatenations, tiles, reshapes and the exchanges between depth, space and batch are all
// copies from a part of one tensor to a part of another. With `out` and `in` the views of two tensors, from
// `view_of`:
//
//   copy(out, part(in, start, out.size));           a slice
//   copy(range(out, 3, channel, in.size[3]), in);   one input of a concatenation along the depth
//   copy(out, range(in, 1, 0, out.size[1], 2));     every second row
//   copy(out, in);                                  another layout, or one pixel for a whole image
#pragma once
#include <algorithm>

#include "kernels/blocks.h"

namespace kernels {

// out = in, bit by bit, for elements of one size. Where the extents of an axis differ, the first element of
// `in` there serves all. Only the elements of `out` are written; none, if `in` is empty. The two share none.
void copy(view out, view in);

// Every element of `out` becomes this one, given by its bits.
inline void fill(view const& out, uint32_t element) {
  void* one = &element;
  copy(out, flat(&one, out.order.bytes, {1, 1, 1, 1}));
}

// out(c) = in(c + start), and *value (one element) where that lies outside `in`: crops, pads, or both.
inline void copy_window(view out, view in, std::array<int64_t, 4> start, void const* value) {
  void* one = const_cast<void*>(value);
  view const outside = flat(&one, out.order.bytes, {1, 1, 1, 1});
  for (int i = 0; i < 4; ++i) {
    uint32_t const from = std::clamp<int64_t>(-start[i], 0, out.size[i]);
    uint32_t const to = std::clamp<int64_t>(in.size[i] - start[i], from, out.size[i]);
    copy(range(out, i, 0, from), outside);
    copy(range(out, i, to, out.size[i] - to), outside);
    out = range(out, i, from, to - from);  // what is left lies inside along this axis
    in = range(in, i, uint32_t(from + start[i]), to - from);
  }
  copy(out, in);
}

}  // namespace kernels
