// Clients' ops that pad their image before windows go over it.
#pragma once
#include "include/rule_shapes.h"

namespace rules {

// Whether the windows reach as far along an axis, from the first to the last, as the image is padded on each
// side. More padding would only fill memory: gigabytes, if a client likes.
inline Cond reads_padding(int axis, Ref pads, Real window, Real stride) {
  return [=, reach = (FLOAT(DIM("*", axis)) - 1.0f) * stride + window](Context c) {
    auto const pad = [&](int i) { return c.const_element(pads(c), i, axis - 1).value_or(0); };
    return pad(0) <= reach(c) && pad(1) <= reach(c);
  };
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
  auto const along = [&](int axis) -> Cond {
    Real const reach =
        (FLOAT(DIM("*", axis)) - 1.0f) * CONST_FLOAT(stride, axis - 1) + CONST_FLOAT(window, axis - 1);
    return [=, rows = FLOAT(DIM(in, axis))](Context c) {
      auto const pad = [&](int i) { return c.const_element(pads(c), i, axis - 1).value_or(0); };
      return reach(c) <= rows(c) + pad(0) + pad(1);
    };
  };
  return along(1) && along(2);
}

}  // namespace rules
