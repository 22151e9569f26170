// The attention blocks of two image networks.
#include "kernels/ruv_uza.h"

#include "internal_includes/pixel_ops.h"

using cls::QUint8Crouton, cls::QUint8Crouton_TCM;

namespace {

// Statistics fill the first 8 pixels of a row.
constexpr coords statistics = {1, 1, 8, 32};

// The kernel gets bare views and a fixed region, so both shapes are checked first: one image of
// exactly the region's rows and columns with 32 channels, and a row of 8 pixels for the result.
int channel_statistics(Tensor& out, Tensor const& in, kernels::map_region const& region) {
  if (!has_pixels(out, statistics) || !has_pixels(in, {1, region.rows, region.columns, 32}))
    return status::error;
  kernels::channel_statistics(view_of(out), view_of(in), region);
  return 0;
}

// The statistics belong to the whole map and not to a pixel of it. They bypass on_pixels, which is
// given only out and in, and so their shape has to be checked here.
template <class F> int attend(F f, Tensor& out, Tensor const& in, Tensor const& of_channels) {
  if (!has_pixels(of_channels, statistics)) return status::error;
  return on_pixels([&](auto const& to, auto const& from) { f(to, from, view_of(of_channels)); }, out, in);
}

}  // namespace

template <class T> int RuvUza_Space(T& out, T const& in) {
  return on_pixels(kernels::largest_and_mean, out, in);
}
template <class T> int RuvUzaV_Space(T& out, T const& in) { return RuvUza_Space(out, in); }

// This and RuvUzaV_Depth differ only in the region, so each accepts maps of a single size.
template <class T> int RuvUza_Depth(T& out, T const& in) {
  return channel_statistics(out, in, kernels::ruv_uza_region);
}
template <class T> int RuvUzaV_Depth(T& out, T const& in) {
  return channel_statistics(out, in, kernels::ruv_uza_v_region);
}

template <class T> int RuvUza_Attetion_Merge(T& out, T const& in1, T const& in2) {
  return attend(kernels::attend_signed, out, in1, in2);
}
template <class T> int RuvUzaV_Attetion_Merge(T& out, T const& in1, T const& in2) {
  return attend(kernels::attend_unsigned, out, in1, in2);
}

template <class T> int RuvUza_Last_Node(T& out, T const& in1, T const& in2) {
  return on_pixels(kernels::gain_and_offset, out, in1, in2);
}
template <class T> int RuvUza_Last_Node_5(T& out, T const& in1, T const& in2) {
  return on_pixels(kernels::five_gains_and_offsets, out, in1, in2);
}

template <class T> int RuvUza_Upsize(T& out, T const& in) {
  coords const size = view_of(out).size;
  // Half the output size is rounded up: 5 output rows need (5 + 1) / 2 = 3 input rows.
  if (!has_pixels(out, size) || !has_pixels(in, {size[0], (size[1] + 1) / 2, (size[2] + 1) / 2, 32}))
    return status::error;
  kernels::upsize(view_of(out), view_of(in));
  return 0;
}

// The names are the link to ruv_uza_rules, which finds the ops by the same strings. A name
// respelled in one place, "Attetion" included, has to be respelled in the other.
void ruv_uza_ops() {
  pixel_op<RuvUza_Space<QUint8Crouton>, RuvUza_Space<QUint8Crouton_TCM>>("RuvUza_Space");
  pixel_op<RuvUza_Depth<QUint8Crouton>, RuvUza_Depth<QUint8Crouton_TCM>>("RuvUza_Depth");
  pixel_op<RuvUza_Attetion_Merge<QUint8Crouton>, RuvUza_Attetion_Merge<QUint8Crouton_TCM>>(
      "RuvUza_Attetion_Merge");
  pixel_op<RuvUza_Last_Node<QUint8Crouton>, RuvUza_Last_Node<QUint8Crouton_TCM>>("RuvUza_Last_Node");
  pixel_op<RuvUza_Last_Node_5<QUint8Crouton>, RuvUza_Last_Node_5<QUint8Crouton_TCM>>("RuvUza_Last_Node_5");
  pixel_op<RuvUza_Upsize<QUint8Crouton>, RuvUza_Upsize<QUint8Crouton_TCM>>("RuvUza_Upsize");
  pixel_op<RuvUzaV_Space<QUint8Crouton>, RuvUzaV_Space<QUint8Crouton_TCM>>("RuvUzaV_Space");
  pixel_op<RuvUzaV_Depth<QUint8Crouton>, RuvUzaV_Depth<QUint8Crouton_TCM>>("RuvUzaV_Depth");
  pixel_op<RuvUzaV_Attetion_Merge<QUint8Crouton>, RuvUzaV_Attetion_Merge<QUint8Crouton_TCM>>(
      "RuvUzaV_Attetion_Merge");
}

namespace rules {

void ruv_uza_rules() {
  // Largest value and mean are taken for each pixel, so rows can be worked on in groups of 8. The
  // two Depth ops get no such rule: their statistics cover the whole map, and a piece would fail
  // the check for the region's size.
  for (char const* const name : {"RuvUza_Space", "RuvUzaV_Space"}) split(2008, Op(name, "in"), 1, 8, {"in"});
  // "in2" is not cut, since every piece needs the statistics of all channels, while the Last_Node
  // ops below have a second input that is cut along with the first.
  for (char const* const name : {"RuvUza_Attetion_Merge", "RuvUzaV_Attetion_Merge"})
    split(2008, Op(name, "in1", "in2"), 1, 8, {"in1"});
  for (char const* const name : {"RuvUza_Last_Node", "RuvUza_Last_Node_5"})
    split(2008, Op(name, "in1", "in2"), 1, 8, {"in1", "in2"});

  // Two output rows come from one.
  Tree const upsize = Op("RuvUza_Upsize", "in");
  // Output rows 16 to 31 are made of input rows 8 to 15. The halving is exact because pieces start
  // at multiples of 16.
  Tree const half =
      AUTOSPLIT_SLICE("in", gen_Shape(0, START("I") / 2, 0, 0), resized("in", {{1, SIZE("I") / 2}}));
  // The op itself also takes odd sizes, such as 5 rows from 3, but these are not split: there,
  // halving a piece's size would lose the last input row.
  split(2005, upsize, 1, 16, {{"in", half}},
        DIM("*", 1) == DIM("in", 1) * 2 && DIM("*", 2) == DIM("in", 2) * 2);

  for (char const* const name :
       {"RuvUza_Space", "RuvUza_Depth", "RuvUza_Upsize", "RuvUzaV_Space", "RuvUzaV_Depth"})
    pixel_op_moves(2020, 4010, Op(name, "in"), {"in"});
  // Both inputs are listed here, also for the ops whose "in2" is left whole by the split.
  for (char const* const name :
       {"RuvUza_Attetion_Merge", "RuvUza_Last_Node", "RuvUza_Last_Node_5", "RuvUzaV_Attetion_Merge"})
    pixel_op_moves(2020, 4010, Op(name, "in1", "in2"), {"in1", "in2"});
}

}  // namespace rules
