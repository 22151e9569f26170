// Codes become real numbers.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "kernels/quantize.h"

// As the vector unit does it, where that takes the encoding; else by the tensor's interface.
template <class Code> static int dequantize_codes(Tensor& out, LayoutTensor const& in) {
  using Lane = kernels::dequantize<Code>;
  kernels::encoding const codes = {in.interface_scale(), in.interface_offset()};
  // An encoding that the Lane refuses is no failure: assign_front does the same work element by
  // element, and its status becomes the result.
  if (!Lane::takes(codes)) return assign_front(out, in);
  auto const to = front(out, in);
  if (!to) return status::error;
  // The Lane carries scale and offset, so only the codes are read from the view; to->at exists
  // only once the test above has passed.
  dequantize_image(to->at, Lane(codes), view_of(in));
  return 0;
}

// The element type of the input picks the Lane, so one body serves signed and unsigned codes; the
// x8 template below has the same body.
template <class Out, class In> int dequantize_f_from_x16_tile(Out& out, In const& in) {
  return dequantize_codes<ElementOf<In>>(out, in);
}

template <class Out, class In> int dequantize_f_from_x8_tile(Out& out, In const& in) {
  return dequantize_codes<ElementOf<In>>(out, in);
}

template <class Out, class In> int dequantize_impl(Out& out, In const& in) { return assign_front(out, in); }

void dequantize_ops() {
  using namespace cls;
  // In each pair input and output lie both in TCM or both outside it; a mixed pair has no row of
  // its own here.
  each_pair<OutIn<PlainFloat, QuantUint16>, OutIn<PlainFloat_TCM, QuantUint16_TCM>,
            OutIn<PlainFloat, QUint16Crouton>, OutIn<PlainFloat_TCM, QUint16Crouton_TCM>,
            OutIn<PlainFloat, QuantInt16>>(
      []<class Out, class In>() { op<dequantize_f_from_x16_tile<Out, In>>("Dequantize", SNAIL, uses_zel); });
  each_pair<OutIn<PlainFloat, QuantUint8>, OutIn<PlainFloat_TCM, QuantUint8_TCM>,
            OutIn<PlainFloat, QUint8Crouton>, OutIn<PlainFloat_TCM, QUint8Crouton_TCM>,
            OutIn<PlainFloat, QUint8WideCrouton>, OutIn<PlainFloat_TCM, QUint8WideCrouton_TCM>,
            OutIn<PlainFloat, QuantInt8>, OutIn<PlainFloat_TCM, QuantInt8_TCM>,
            OutIn<PlainFloat, QInt8Crouton>, OutIn<PlainFloat_TCM, QInt8Crouton_TCM>>(
      []<class Out, class In>() { op<dequantize_f_from_x8_tile<Out, In>>("Dequantize", SNAIL, uses_zel); });
  op<dequantize_impl<PlainFloat, Tensor>>("Dequantize");
}

namespace rules {

void dequantize_rules() {
  Tree const dequantize = Op("Dequantize", "In");
  // Renamed only where input and output agree in shape; push_out below matches the new name and so
  // relies on this rule.
  rule(1000, Op("TKA_Dequantize", "In"), same_shape("In", "*"), dequantize);
  push_out(4020, {.op = dequantize, .data = {"In"}, .operands = flats});
}

}  // namespace rules
