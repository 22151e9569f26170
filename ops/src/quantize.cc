// Real numbers become codes. The three implementations round in three ways, each as stored graphs expect.
#include "kernels/quantize.h"

#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/input_window.h"

// Ties to even.
template <class Out, class In> int quantize_impl(Out& out, In const& in) { return assign_front(out, in); }

// As the vector unit does it for bytes: the quotient has half precision, and ties go up.
template <class Out, class In> int quantize_zel_impl(Out& out, In const& in) {
  return assign_codes(out, kernels::quantize_f_to_b(out.interface_scale(), out.interface_offset()), in);
}

// As it does for 16 bits: the quotient counts in 64ths, and ties go up.
template <class Out, class In> int quantize_f_to_x16_tile(Out& out, In const& in) {
  kernels::quantize_f_to_x16<ElementOf<Out>> const code_of(out.interface_scale(), out.interface_offset());
  return assign_codes(out, code_of, in);
}

void quantize_ops() {
  using namespace cls;
  op<quantize_impl<QuantUint8, PlainFloat>>("Quantize_uint8");
  op<quantize_zel_impl<QuantUint8, PlainFloat>>("Quantize", SNAIL, uses_zel);
  op<quantize_zel_impl<QuantUint8_TCM, PlainFloat_TCM>>("Quantize", SNAIL, uses_zel);
  op<quantize_impl<QuantUint8, QuantUint8>>("Quantize", SNAIL);
  each_pair<OutIn<QuantUint16, PlainFloat>, OutIn<QuantUint16_TCM, PlainFloat_TCM>,
            OutIn<QUint16Crouton, PlainFloat>, OutIn<QUint16Crouton_TCM, PlainFloat_TCM>,
            OutIn<QuantInt16, PlainFloat>, OutIn<QuantInt16, PlainFloat_TCM>>(
      []<class Out, class In>() { op<quantize_f_to_x16_tile<Out, In>>("Quantize", DEFAULT, uses_zel); });
}

namespace rules {

// The types that have an implementation from VTCM to VTCM.
static Cond quantizable_in_vtcm(Ref x) { return DTYPE(x) == Float32 && has_unsigned_codes("*"); }

void quantize_rules() {
  Tree const quantize = Op("Quantize", "In");
  rule(1000, Op("TKA_Quantize", "In"), same_shape("In", "*"), quantize);
  rule(2000, quantize, SAME_ENCODING("In", "*"), "In");
  rule(2003, quantize, has_codes("In"), Op("Requantize", "In"));

  // Rows and columns of a graph input are cut and padded while it is read, as floats. The pad value is a
  // code, and only that of 0 is sure to come back from a float.
  Trees const window = list("Before", "Start", "Out");
  Cond const pads_with_zero = CONST_INT("Value", 0) == ZERO_OFFSET("*");
  Tree const floats =
      encoded(Float32, 0, 1.0f, Op("*InputSlicePad", window, gen_ConstScalar_f32(0.0f), input_operands()));
  rule(3000, Op("SlicePad_shape", Op("Quantize", whole_input()), window, "Value"),
       one_image_all_channels() && reaches_the_right_edge() && pads_with_zero && quantizable_in_vtcm("Inp") &&
           fits_vtcm({{"*", flats}, {.x = "*", .as = flats, .type = Float32}}),
       Op(flats.out_of, Op("Quantize", floats)));

  // Floats in VTCM are quantized there, and only then become croutons: nothing makes croutons of floats.
  VtcmForm const flat = {
      .op = quantize, .data = {"In"}, .name = "Quantize.tcm", .by = {"Quantize"}, .operands = flats};
  rule(4010, Op(croutons.into, Op("Quantize", Op(flats.out_of, "In"))),
       works(flat) && fits_vtcm({{"*", flats}, {"*"}}), Op("ForceFormat_Crouton", Op("Quantize.tcm", "In")));
  push_out(4020, flat);
  rule(4100, Op("Quantize", Op("ForceFormat_Crouton", "In")), ALWAYS, Op("ForceFormat_Crouton", quantize));
  rule(4100, Op("Quantize.tcm", "In"), ALWAYS, quantize);

  // There and back again.
  rule(4000, Op("Dequantize", quantize), DTYPE("In") == DTYPE("*"), "In");
}

}  // namespace rules
