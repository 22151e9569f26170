// Parts of images, and images with padding around them. The rules bring all such ops into one form,
// "SlicePad_shape", and chains of them into one op.
#include "include/lent_blocks.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"

// A size of 0 stands for all the rest.
template <class T> int slice_shape_impl(T& out, T const& in, Shape4 const& start, Shape4 const& size) {
  values const from = in;
  coords extents = size.dims;
  for (int i = 0; i < 4; ++i) {
    if (start.dims[i] > from.at.size[i]) return status::error;
    uint32_t const rest = from.at.size[i] - start.dims[i];
    if (extents[i] == 0) extents[i] = rest;
    if (extents[i] > rest) return status::error;
  }
  return assign_repeated(out, part(from, start.dims, extents));
}

// ---- In place

// A flat tensor may lie elsewhere in every run, so this one is found anew.
template <class T> int slice_inplace_execute(T& out, T const& in, Shape4 const& start, Shape4 const&) {
  coords const all = view_of(in).size, size = view_of(out).size;
  bool const whole_rows = size[2] == all[2] && size[3] == all[3] && (size[0] == 1 || size[1] == all[1]);
  if (!whole_rows || !contains(in, start.dims, size)) return status::error;
  share_storage(out, in, start.dims);
  return 0;
}
// Where it begins is only known once addresses are.
template <class T> int slice_inplace_alloc(T& out, T const& in, Shape4 const&, Shape4 const&) {
  share_storage(out, in);
  return 0;
}

void slice_and_pad_ops() {
  using namespace cls;
  op<slice_shape_impl<Tensor>>("Slice_shape");
  each_class<PlainFloat, QUint8Crouton, QUint8WideCrouton>(
      []<class T>() { op<slice_shape_impl<T>>("Slice_shape", FREE); });
  each_class<Int32_TCM, QuantUint8_TCM, QuantUint16_TCM, PlainFloat16_TCM>(
      []<class T>() { inplace<slice_inplace_execute<T>, slice_inplace_alloc<T>>("Slice_inplace.tcm"); });
}

namespace rules {

namespace {

Tree zero_code() { return gen_ConstScalar_i32(zero_in("*")); }

// Whether a slice from "Start" on lies inside x. One that doesn't is left as it is, and fails.
Cond lies_in(Ref x) {
  return on_every_axis([x](int axis) {
    return DIM("*", axis) <= DIM(x, axis) && DIM("Start", axis) <= DIM(x, axis) - DIM("*", axis);
  });
}

// Another encoding is made afterwards.
void requantize_apart() {
  for (Tree const& op : {Op("SlicePad_shape", "In", "Before", "Start", "Size", "Value"),
                         Op("Slice_shape", "In", "Start", "Size"), Op("Pad_shape", "In", "Before", "Size")})
    rule(2000, op, has_codes("In") && has_codes("*") && requantize_needed("*"), typed("In", op));
  // The pad value is a code of the image, and none of the result.
  Tree const pad = Op("Pad_value", "In", "Paddings", "Value");
  rule(2000, pad, has_codes("In") && has_codes("*") && !can_stand_for("In", "*"), typed("In", pad));
  // A pad value is a code.
  fixed_encoding({"TKA_Pad", "SlicePad_shape", "Pad_shape", "Pad_value", "GenPad"});
  moves_numbers({"Slice_shape", "SlicePad_shape", "Pad_shape", "Pad_value"});
  rule(2011, OpV("Slice_shape"), producer_requant_differs("*"), fold_requant_into_producer);
}

// Slices of slices, pads of pads. A slice's own size may be 0, for all the rest: that of its output is not.
void merge_alike() {
  rule(2016, Op("Slice_shape", LET("Inner", Op("Slice_shape", "In", "Start2", "Size2")), "Start", "Size"),
       lies_in("Inner"), Op("Slice_shape", "In", split_merge_start("Start2", "Start"), gen_ShapeOf("*")));
  Tree const with_zeros =
      Op("Pad_shape", "In", before_pad_shape("Paddings"), shape_after_pad("In", "Paddings"));
  rule(2016, Op("Pad_shape", LET("Inner", Op("Pad_value", "In", "Paddings", "Value")), "Before", "Size"),
       CONST_INT("Value", 0) == zero_in("Inner"),
       Op("Pad_shape", like("Inner", with_zeros), "Before", "Size"));
  rule(2016, Op("Pad_shape", Op("Pad_shape", "In", "Before", "Size"), "Before2", "Size2"), ALWAYS,
       Op("Pad_shape", "In", split_merge_start("Before", "Before2"), "Size2"));
}

// A slice of a padded image, and the other way round. A pad value is a code: it is handed on only where it
// means the same in the result.
void merge_slice_and_pad() {
  Cond const lies_inside = lies_in("Inner"), same_codes = lies_inside && can_stand_for("Inner", "*");
  Tree const size = gen_ShapeOf("*");
  auto const slice = [](Tree padded) { return Op("Slice_shape", LET("Inner", padded), "Start", "Size"); };
  rule(2017, slice(Op("Pad_shape", "In", "Before", "Padded")), lies_inside,
       Op("SlicePad_shape", "In", "Before", "Start", size, zero_code()));
  rule(2017, slice(Op("Pad_shape", "In", "Before", "Padded", "Value")), same_codes,
       Op("SlicePad_shape", "In", "Before", "Start", size, "Value"));
  rule(2017, slice(Op("Pad_value", "In", "Paddings", "Value")), same_codes,
       Op("SlicePad_shape", "In", before_pad_shape("Paddings"), "Start", size, "Value"));

  // The one op pads first: what the slice has cut off would show in the place of the padding.
  Cond const cut_only_where_not_padded = on_every_axis([](int axis) {
    auto const unpadded = [axis](int side) {
      return PRED([=](Context c, OpRef x) { return c.const_element(x, side, axis) == 0.0; }, "Paddings");
    };
    return (unpadded(0) || DIM("Start", axis) == 0) &&
           (unpadded(1) || DIM("Start", axis) + DIM("Slice", axis) == DIM("In", axis));
  });
  rule(2017, Op("Pad_value", LET("Slice", Op("Slice_shape", "In", "Start", "Size")), "Paddings", "Value"),
       cut_only_where_not_padded && can_stand_for("Slice", "*"),
       Op("SlicePad_shape", "In", before_pad_shape("Paddings"), "Start", shape_after_pad("Slice", "Paddings"),
          "Value"));
}

// Slices and pads that stand alone.
void into_one_form() {
  Tree const zeros = gen_Shape(0, 0, 0, 0);
  rule(2018, Op("Slice_shape", "In", "Start", "Size"), lies_in("In"),
       Op("SlicePad_shape", "In", zeros, "Start", gen_ShapeOf("*"), zero_code()));
  rule(2018, Op("Pad_shape", "In", "Before", "Size"), ALWAYS,
       Op("SlicePad_shape", "In", "Before", zeros, "Size", zero_code()));
  rule(2018, Op("Pad_value", "In", "Paddings", "Value"), ALWAYS,
       Op("SlicePad_shape", "In", before_pad_shape("Paddings"), zeros, shape_after_pad("In", "Paddings"),
          "Value"));
}

// A window of a window; the tags of the outer one end in 2.
void merge_windows() {
  auto const twice = [](Tree const& in) {
    Tree const inner = Op("SlicePad_shape", in, "Before", "Start", "Size", "Value");
    return Op("SlicePad_shape", LET("Inner", inner), "Before2", "Start2", "Size2", "Value2");
  };
  Cond const same_codes = can_stand_for("Inner", "*");
  Cond const outer_only_cuts = on_every_axis([](int axis) {
    return DIM("Before2", axis) == 0 && DIM("Size", axis) >= DIM("Start2", axis) + DIM("Size2", axis);
  });
  rule(2019, twice("In"), same_codes && outer_only_cuts,
       Op("SlicePad_shape", "In", "Before", split_merge_start("Start", "Start2"), "Size2", "Value"));

  // The outer one may pad too, on those sides where the inner one has cut nothing off.
  Cond const same_value =
      Ref("Value") == Ref("Value2") || CONST_FLOAT("Value", 0) == CONST_FLOAT("Value2", 0);
  Cond const inner_only_cuts = on_every_axis([&](int axis) {
    Size const end = DIM("Start", axis) + DIM("Size", axis);
    Cond const outer_pads_behind =
        DIM("Start2", axis) + DIM("Size2", axis) > DIM("Before2", axis) + DIM("Size", axis);
    return DIM("Before", axis) == 0 && (end <= DIM("In", axis) || same_value) &&
           (DIM("Before2", axis) == 0 || DIM("Start", axis) == 0) &&
           (!outer_pads_behind || end == DIM("In", axis));
  });
  rule(2019, twice(LET("In", Op("*Input", "insel", "orig", "eff"))), same_codes && inner_only_cuts,
       Op("SlicePad_shape", "In", "Before2", split_merge_start("Start", "Start2"), "Size2", "Value2"));
}

}  // namespace

void slice_and_pad_rules() {
  lends_blocks({"Slice_shape"}, {.start = 1});
  lends_blocks({"Pad_shape"}, {.before = 1});
  lends_blocks({"SlicePad_shape"}, {.start = 2, .before = 1});
  requantize_apart();
  merge_alike();
  merge_slice_and_pad();
  into_one_form();
  merge_windows();
}

}  // namespace rules
