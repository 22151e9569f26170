// Windows over an image that a client's op pads: how far they reach, and how much of the padding they read.
#pragma once
#include "include/rule_shapes.h"

namespace rules {

// What the windows cover along an axis, from the first to the last.
inline Real reach_of_windows(int axis, Real window, Real stride) {
  return (FLOAT(DIM("*", axis)) - 1.0f) * stride + window;
}
// The rows or columns in front of the image (0) or behind it (1).
inline Real padding(Ref pads, int axis, int side) {
  return [=](Context c) { return float(c.const_element(pads(c), side, axis - 1).value_or(0)); };
}

// Whether the windows reach as far along an axis as the image is padded on each side. More padding would only
// fill memory: gigabytes, if a client likes.
inline Cond reads_padding(int axis, Ref pads, Real window, Real stride) {
  Real const reach = reach_of_windows(axis, window, stride);
  return padding(pads, axis, 0) <= reach && padding(pads, axis, 1) <= reach;
}
// The same along both axes, for a window and a stride in constants of two elements.
inline Cond reads_padding(Ref pads, Ref window, Ref stride) {
  auto const along = [&](int axis) {
    return reads_padding(axis, pads, CONST_FLOAT(window, axis - 1), CONST_FLOAT(stride, axis - 1));
  };
  return along(1) && along(2);
}

// Whether the last windows, too, lie within the padded image.
inline Cond ends_inside(Ref in, Ref pads, Ref window, Ref stride) {
  auto const along = [&](int axis) {
    return reach_of_windows(axis, CONST_FLOAT(window, axis - 1), CONST_FLOAT(stride, axis - 1)) <=
           FLOAT(DIM(in, axis)) + padding(pads, axis, 0) + padding(pads, axis, 1);
  };
  return along(1) && along(2);
}

}  // namespace rules
