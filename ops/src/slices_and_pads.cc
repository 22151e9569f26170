// Parts of images, and images with padding around them. The rules bring all such ops into one form,
// "SlicePad_shape", and chains of them into one op.
#include "include/rule_shapes.h"
#include "internal_includes/window.h"

template <class T> int slice_shape_impl(T& out, T const& in, Shape4 const& start, Shape4 const& size) {
  values const from = in;
  coords extents = size.dims;
  for (int i = 0; i < 4; ++i) {
    if (start.dims[i] > from.at.size[i]) return 255;
    uint32_t const rest = from.at.size[i] - start.dims[i];
    if (extents[i] == 0) extents[i] = rest;
    if (extents[i] > rest) return 255;
  }
  return assign(out, part(from, start.dims, extents));
}

template <class T>
int slicepad_shape_impl(T& out, T const& in, Shape4 const& before, Shape4 const& start, Shape4 const& size,
                        Tensor const& pad) {
  if (size.dims != view_of(out).size) return 255;
  return copy_window(out, in, before, start, pad_code(out, pad));
}

int gen_pad_impl(Tensor& out, Shape4 const&, Tensor const& pad) {
  uint32_t code = pad_code(out, pad);
  void* one = &code;
  return copy(view_of(out), kernels::flat(&one, view_of(out).order.bytes, {1, 1, 1, 1})), 0;
}

void slice_and_pad_ops() {
  using namespace cls;
  op<slice_shape_impl<Tensor>>("Slice_shape");
  each_class<PlainFloat, QUint8Crouton, QUint8WideCrouton>(
      []<class T>() { op<slice_shape_impl<T>>("Slice_shape", FREE); });
  op<slicepad_shape_impl<Tensor>>("SlicePad_shape", DEFAULT, uses_zel);
  op<slicepad_shape_impl<PlainFloat>>("SlicePad_shape", SNAIL, uses_zel);
  op<gen_pad_impl>("GenPad");
}

namespace rules {

// The same test on all four axes.
template <class F> static Cond on_every_axis(F test) { return test(0) && test(1) && test(2) && test(3); }

void slice_and_pad_rules() {
  Tree const zeros = gen_Shape(0, 0, 0, 0), zero = gen_ConstScalar_i32(ZERO_OFFSET("*"));
  auto const sum = [](Tag a, Tag b) {
    return gen_Shape(DIM(a, 0) + DIM(b, 0), DIM(a, 1) + DIM(b, 1), DIM(a, 2) + DIM(b, 2),
                     DIM(a, 3) + DIM(b, 3));
  };

  // Another encoding is made afterwards.
  for (Tree const& op : {Op("SlicePad_shape", "In", "Before", "Start", "Out", "Value"),
                         Op("Slice_shape", "In", "Start", "Size"), Op("Pad_shape", "In", "Before", "Size"),
                         Op("Pad_value", "In", "Paddings", "Value")})
    rule(2000, op, has_codes("In") && has_codes("*") && requantize_needed("*"),
         Op("Requantize", typed("In", op)));

  // Slices of slices, pads of pads.
  rule(2016, Op("Slice_shape", Op("Slice_shape", "In", "Start", "Size"), "Start2", "Size2"), ALWAYS,
       Op("Slice_shape", "In", split_merge_start("Start", "Start2"), "Size2"));
  rule(2016, Op("Pad_shape", LET("Inner", Op("Pad_value", "In", "Paddings", "Value")), "Before", "Size"),
       CONST_INT("Value", 0) == ZERO_OFFSET("*"),
       Op("Pad_shape",
          like("Inner",
               Op("Pad_shape", "In", before_pad_shape("Paddings"), shape_after_pad("In", "Paddings"))),
          "Before", "Size"));
  rule(2016, Op("Pad_shape", Op("Pad_shape", "In", "Before", "Size"), "Before2", "Size2"), ALWAYS,
       Op("Pad_shape", "In", sum("Before", "Before2"), "Size2"));

  // A slice of a padded image, and the other way round.
  rule(2017, Op("Slice_shape", Op("Pad_shape", "In", "Before", "Padded"), "Start", "Size"), ALWAYS,
       Op("SlicePad_shape", "In", "Before", "Start", "Size", zero));
  rule(2017, Op("Slice_shape", Op("Pad_shape", "In", "Before", "Padded", "Value"), "Start", "Size"), ALWAYS,
       Op("SlicePad_shape", "In", "Before", "Start", "Size", "Value"));
  rule(2017, Op("Slice_shape", Op("Pad_value", "In", "Paddings", "Value"), "Start", "Size"), ALWAYS,
       Op("SlicePad_shape", "In", before_pad_shape("Paddings"), "Start", "Size", "Value"));
  Cond const nothing_cut_off = on_every_axis([](int i) {  // where there is padding
    auto const padded = [=](int side) -> Cond {
      return
          [=, paddings = Ref("Paddings")](Context c) { return c.const_element(paddings(c), side, i) != 0.0; };
    };
    return (!padded(0) || DIM("Start", i) == 0) &&
           (!padded(1) || DIM("Start", i) + DIM("Slice", i) == DIM("In", i));
  });
  rule(2017, Op("Pad_value", LET("Slice", Op("Slice_shape", "In", "Start", "Size")), "Paddings", "Value"),
       nothing_cut_off,
       Op("SlicePad_shape", "In", before_pad_shape("Paddings"), "Start", shape_after_pad("Slice", "Paddings"),
          "Value"));

  // All others.
  rule(2018, Op("Slice_shape", "In", "Start", "Size"), ALWAYS,
       Op("SlicePad_shape", "In", zeros, "Start", "Size", zero));
  rule(2018, Op("Pad_shape", "In", "Before", "Size"), ALWAYS,
       Op("SlicePad_shape", "In", "Before", zeros, "Size", zero));
  rule(2018, Op("Pad_value", "In", "Paddings", "Value"), ALWAYS,
       Op("SlicePad_shape", "In", before_pad_shape("Paddings"), zeros, shape_after_pad("In", "Paddings"),
          "Value"));

  // A window of a window.
  auto const twice = [](Tree const& in) {
    return Op("SlicePad_shape", Op("SlicePad_shape", in, "Before", "Start", "Size", "Value"), "Before2",
              "Start2", "Size2", "Value2");
  };
  rule(2019, twice("In"), on_every_axis([](int i) {
         return DIM("Before2", i) == 0 && DIM("Size", i) >= DIM("Start2", i) + DIM("Size2", i);
       }),
       Op("SlicePad_shape", "In", "Before", sum("Start", "Start2"), "Size2", "Value"));
  rule(2019, twice(LET("In", Op("*Input", "insel", "orig", "eff"))), on_every_axis([](int i) {
         Cond const begins = DIM("Before2", i) == 0 || DIM("Start", i) == 0;
         Cond const ends = DIM("Start2", i) + DIM("Size2", i) <= DIM("Before2", i) + DIM("Size", i) ||
                           DIM("Start", i) + DIM("Size", i) == DIM("In", i);
         return DIM("Before", i) == 0 && begins && ends;
       }),
       Op("SlicePad_shape", "In", "Before2", sum("Start", "Start2"), "Size2", "Value2"));
}

}  // namespace rules
