// Real numbers become codes.
#include "kernels/quantize.h"

#include "include/op_unit.h"
#include "include/rule_families.h"
#include "kernels/activations.h"

template <class Out, class In> int quantize_impl(Out& out, In const& in) { return assign(out, in); }

// As fast as the vector unit does it: the quotient has half precision.
template <class Out, class In> int quantize_zel_impl(Out& out, In const& in) {
  if (view_of(out).size != view_of(in).size) return 255;
  kernels::quantize_f_to_b const code(out.interface_scale(), out.interface_offset());
  return each(view_of(out), code, view_of(in)), 0;
}

template <class Out, class In> int quantize_f_to_x16_tile(Out& out, In const& in) {
  if (view_of(out).size != view_of(in).size) return 255;
  using Code = std::conditional_t<pelk::tensor_kind<Out>.dtype == DType::QInt16, int16_t, uint16_t>;
  kernels::quantize_f_to_x16<Code> const code(out.interface_scale(), out.interface_offset());
  return each(view_of(out), code, view_of(in)), 0;
}

void quantize_ops() {
  using namespace cls;
  op<quantize_impl<QuantUint8, PlainFloat>>("Quantize_uint8");
  op<quantize_zel_impl<QuantUint8, PlainFloat>>("Quantize", SNAIL, uses_zel);
  op<quantize_zel_impl<QuantUint8_TCM, PlainFloat_TCM>>("Quantize", SNAIL, uses_zel);
  op<quantize_impl<QuantUint8, QuantUint8>>("Quantize", SNAIL);
  op<quantize_f_to_x16_tile<QuantUint16, PlainFloat>>("Quantize", DEFAULT, uses_zel);
  op<quantize_f_to_x16_tile<QuantUint16_TCM, PlainFloat_TCM>>("Quantize", DEFAULT, uses_zel);
  op<quantize_f_to_x16_tile<QUint16Crouton, PlainFloat>>("Quantize", DEFAULT, uses_zel);
  op<quantize_f_to_x16_tile<QUint16Crouton_TCM, PlainFloat_TCM>>("Quantize", DEFAULT, uses_zel);
  op<quantize_f_to_x16_tile<QuantInt16, PlainFloat>>("Quantize", DEFAULT, uses_zel);
  op<quantize_f_to_x16_tile<QuantInt16, PlainFloat_TCM>>("Quantize", DEFAULT, uses_zel);
}

namespace rules {

void quantize_rules() {
  Tree const quantize = Op("Quantize", "In");
  rule(1000, Op("TKA_Quantize", "In"), ALWAYS, quantize);
  rule(2000, quantize, SAME_ENCODING("In", "*"), "In");

  // A slice or pad of a quantized graph input is done while the input is read, if it pads with 0.
  Tree const selected = LET("Inp", Op("*Input", "insel", "orig", "eff"));
  Cond const only_rows_and_columns = DIM("Out", 0) == 1 && DIM("Before", 0) == 0 &&
                                     DIM("Before", 3) == DIM("Start", 3) && DIM("Out", 3) == DIM("Inp", 3) &&
                                     DIM("Out", 2) >= DIM("Inp", 2) + DIM("Before", 2) - DIM("Start", 2);
  Cond const zeros = CONST_INT("Value", 0) == ZERO_OFFSET("*") && DTYPE("Inp") == Float32;
  Tree const read =
      Op("*InputSlicePad", "Before", "Start", "Out", gen_ConstScalar_f32(0.0f), "insel", "orig", "eff");
  rule(3000, Op("SlicePad_shape", Op("Quantize", selected), "Before", "Start", "Out", "Value"),
       only_rows_and_columns && zeros && fits_vtcm({"*", "*"}, flats),
       Op("flat_from_vtcm", Op("Quantize", encoded(Float32, 0, 1.0f, read))));

  // Floats in fast memory are quantized there. Croutons come of it afterwards: there are none of floats.
  Cond const possible = DTYPE("X") == Float32 && (DTYPE("*") == QUint8 || DTYPE("*") == QUInt16);
  rule(4010, Op(croutons.into, Op("Quantize", Op(flats.out_of, "X"))), possible,
       Op("ForceFormat_Crouton", Op("Quantize", "X")));
  push_out(4020, {quantize, {"In"}, "Quantize", ALWAYS, flats, flats});
  rule(4100, Op("Quantize", Op("ForceFormat_Crouton", "In")), ALWAYS, Op("ForceFormat_Crouton", quantize));
  rule(4000, Op("Dequantize", quantize), DTYPE("In") == DTYPE("*"), "In");
}

}  // namespace rules
