// Images resized between their four nearest pixels, in real numbers.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "internal_includes/resize.h"
#include "internal_includes/resize_in_reals.h"

// Computes a resize in floats for tensors of whatever class, as the plain form of ResizeBilinear.
// Each axis turns an output index into two input pixels and a fraction, and resize_in_reals blends
// the four pixels with these weights. Setting both flags is an error.
template <class T> int resize_bilinear_impl(T& out, T const& in, T const& align, T const& hpc) {
  bool const corners = int(value(align)) != 0, centres = int(value(hpc)) != 0;
  if (corners && centres) {
    log_line(
        "tarsine/ops/src/resize_bilinear:85:Only one of align corners or half pixel centers may be true "
        "simultaniously");
    return status::error;
  }
  coords const from = view_of(in).size, to = view_of(out).size;
  auto const along = [&](int axis) {
    float const scale = pixels_apart(from[axis], to[axis], corners);
    return [=, last = from[axis] - 1](uint32_t i) {
      float const at = centres ? scale * (float(i) + 0.5f) - 0.5f : scale * float(i);
      // Left of the first centre the position is negative, as -0.25 when doubling with centres.
      // Both neighbours are then pixel 0, and since the weights add up to 1 the odd fraction does
      // no harm.
      float const before = std::max(std::floor(at), 0.0f);
      uint32_t const first = std::min(uint32_t(before), last);
      return Place{first, std::min(uint32_t(std::max(std::ceil(at), 0.0f)), last), at - before};
    };
  };
  // b is the neighbour along x and c the one along y.
  auto const blend = [](float a, float b, float c, float d, float y, float x) {
    return (1 - x) * (1 - y) * a + (1 - x) * y * c + x * (1 - y) * b + x * y * d;
  };
  return resize_in_reals(out, in, along(1), along(2), blend);
}

void resize_bilinear_ops() { op<resize_bilinear_impl<Tensor>>("ResizeBilinear"); }

namespace rules {

void resize_bilinear_rules() {
  client_resize("ResizeBilinear");
  Tree const resize = Op("ResizeBilinear", "In", "align", "hpc");
  // With equal extents output pixels fall exactly on input pixels, whichever flag is set.
  rule(2000, resize, same_shape("In", "*") && DTYPE("In") == DTYPE("*"), "In");
  split(2005, resize, 3, 32, {"In"}, DTYPE("*") != Float16);  // halves stay whole like floats
}

}  // namespace rules
