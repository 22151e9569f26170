// A number for each channel, added to all its elements.
#include "include/log.h"
#include "include/op_unit.h"
#include "internal_includes/real_op.h"

// Adds a bias to the input in real numbers, repeating one row of channels over the other axes.
// Both registered forms of the op come here, and shapes that do not agree are refused before
// anything is written.
static int add_bias(values const& out, values const& in, values const& bias) {
  coords const channels = {1, 1, 1, in.at.size[3]};
  if (bias.at.size[3] != channels[3]) {
    log_line(
        "tarsine/ops/src/biasadd:20:oops, bad out dims on biases... or maybe you are trying to make them "
        "1D?");
    return status::bad_shapes;
  }
  // The bias may be larger in its first three axes; only the channels at their origin are used.
  if (!same_extents(out, in) || !contains(bias, {}, channels)) return status::bad_shapes;
  return in_real_numbers(
      out, [](float x, float y) { return x + y; }, in, part(bias, {}, channels));
}
template <class T> int biasadd_impl(T& out, T const& in, Tensor const& bias) {
  return add_bias(out, in, bias);
}

void biasadd_ops() {
  op<biasadd_impl<Tensor>>("BiasAdd");
  op<biasadd_impl<cls::PlainFloat>>("BiasAdd", SNAIL);
}
