// Images resized by the nearest pixel, whatever their elements are.
#include "include/log.h"
#include "include/op_unit.h"
#include "internal_includes/resize.h"
#include "internal_includes/resize_in_reals.h"

// Maps each output row and column, on its own, to an input index in real numbers, and lets
// pick_pixels fetch through the two maps; asking for both alignments at once is refused before any
// pixel is touched.
template <class T> int resizenear_shape(T& out, T const& in, T const& align, T const& hpc) {
  bool const corners = value(align) != 0, centres = value(hpc) != 0;
  if (corners && centres) {
    log_line(
        "tarsine/ops/src/resizenear:55:Only one of align corners or half pixel centers may be true "
        "simultaniously");
    return status::refused;
  }
  coords const from = view_of(in).size, to = view_of(out).size;
  auto const along = [&](int axis) {
    float const scale = pixels_apart(from[axis], to[axis], corners);
    return [=, last = from[axis] - 1](uint32_t i) {
      float const at = scale * (centres ? float(i) + 0.5f : float(i));
      // With centres and a scale of 0.5, i = 3 gives 1.75 and so pixel 1. An index past the end
      // stops at the last pixel.
      return std::min(uint32_t(corners ? std::round(at) : at), last);
    };
  };
  return pick_pixels(out, in, along(1), along(2));
}

void resizenear_ops() { op<resizenear_shape<Tensor>>("ResizeNearestNeighbor"); }

namespace rules {

void resizenear_rules() { client_resize("ResizeNearestNeighbor"); }

}  // namespace rules
