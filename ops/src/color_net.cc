// Functions of single pixels from two small image networks.
#include "kernels/color_net.h"

#include "internal_includes/pixel_ops.h"

using cls::QUint8Crouton, cls::QUint8Crouton_TCM;
using cls::QUint8WideCrouton, cls::QUint8WideCrouton_TCM;

template <class T> int Color_Net_1(T& out, T const& in) { return on_pixels(kernels::color_net_1, out, in); }
template <class T> int Color_Net_2(T& out, T const& in) { return on_pixels(kernels::color_net_2, out, in); }
template <class T> int Color_Net_3(T& out, T const& in1, T const& in2, T const& in3) {
  return on_pixels(kernels::color_net_3, out, in1, in2, in3);
}
template <class T> int interleave_add(T& out, T const& in) { return on_pixels(kernels::add_halves, out, in); }

// The same in wide croutons, where a convolution of long rows may end in it.
template <class T> int interleave_add_wide(T& out, T const& in) {
  // The second summand starts at channel 16 however few channels the result has: for 3 channels, 0
  // to 2 are added to 16 to 18.
  constexpr uint32_t half = 16;
  auto const [b, h, w, d] = view_of(out).size;
  if (d > half || !contains(in, {}, {b, h, w, half + d})) return status::error;
  // The sum is formed as an int and then saturated: 200 + 100 gives 255 and does not wrap to 44.
  auto const sum = [](uint8_t x, uint8_t y) { return kernels::saturate<uint8_t>(x + y); };
  each(view_of(out), sum, range(view_of(in), 3, 0, d), range(view_of(in), 3, half, d));
  return 0;
}

void color_net_ops() {
  pixel_op<Color_Net_1<QUint8Crouton>, Color_Net_1<QUint8Crouton_TCM>>("Color_Net_1");
  pixel_op<Color_Net_2<QUint8Crouton>, Color_Net_2<QUint8Crouton_TCM>>("Color_Net_2");
  pixel_op<Color_Net_3<QUint8Crouton>, Color_Net_3<QUint8Crouton_TCM>>("Color_Net_3");
  pixel_op<interleave_add<QUint8Crouton>, interleave_add<QUint8Crouton_TCM>>("interleave_add");
  // Registered under the same name as the op above; the two differ in the class of their tensors.
  pixel_op<interleave_add_wide<QUint8WideCrouton>, interleave_add_wide<QUint8WideCrouton_TCM>>(
      "interleave_add");
}

namespace rules {

void color_net_rules() {
  for (char const* const name : {"Color_Net_1", "Color_Net_2", "interleave_add"}) {
    // A pixel of the result needs only the pixel at the same place, so a piece of 8 rows reads the
    // same 8 rows of the input, without neighbours.
    split(2008, Op(name, "in"), 1, 8, {"in"});
    pixel_op_moves(2020, 4010, Op(name, "in"), {"in"});
  }
  Tree const of_three = Op("Color_Net_3", "in1", "in2", "in3");
  // The three inputs are cut alike, since color_net_3 takes one pixel from each of them.
  split(2008, of_three, 1, 8, {"in1", "in2", "in3"});
  pixel_op_moves(2020, 4010, of_three, {"in1", "in2", "in3"});
}

}  // namespace rules
