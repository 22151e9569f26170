// Codes become real numbers.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "kernels/quantize.h"

template <class T, class Out, class In> static int dequantize_codes(Out& out, In const& in) {
  if (view_of(out).size != view_of(in).size) return 255;
  kernels::dequantize<T> const real = {in.interface_scale(), in.interface_offset()};
  return each(view_of(out), real, view_of(in)), 0;
}

template <class Out, class In> int dequantize_f_from_x16_tile(Out& out, In const& in) {
  constexpr bool with_sign = pelk::tensor_kind<In>.dtype == DType::QInt16;
  return dequantize_codes<std::conditional_t<with_sign, int16_t, uint16_t>>(out, in);
}
template <class Out, class In> int dequantize_f_from_x8_tile(Out& out, In const& in) {
  constexpr bool with_sign = pelk::tensor_kind<In>.dtype == DType::QInt8;
  return dequantize_codes<std::conditional_t<with_sign, int8_t, uint8_t>>(out, in);
}
template <class Out, class In> int dequantize_impl(Out& out, In const& in) { return assign(out, in); }

void dequantize_ops() {
  using namespace cls;
  auto const x16 = []<class Out, class In>() {
    op<dequantize_f_from_x16_tile<Out, In>>("Dequantize", SNAIL, uses_zel);
  };
  x16.operator()<PlainFloat, QuantUint16>();
  x16.operator()<PlainFloat_TCM, QuantUint16_TCM>();
  x16.operator()<PlainFloat, QUint16Crouton>();
  x16.operator()<PlainFloat_TCM, QUint16Crouton_TCM>();
  x16.operator()<PlainFloat, QuantInt16>();
  auto const x8 = []<class Out, class In>() {
    op<dequantize_f_from_x8_tile<Out, In>>("Dequantize", SNAIL, uses_zel);
  };
  x8.operator()<PlainFloat, QuantUint8>();
  x8.operator()<PlainFloat_TCM, QuantUint8_TCM>();
  x8.operator()<PlainFloat, QUint8Crouton>();
  x8.operator()<PlainFloat_TCM, QUint8Crouton_TCM>();
  x8.operator()<PlainFloat, QUint8WideCrouton>();
  x8.operator()<PlainFloat_TCM, QUint8WideCrouton_TCM>();
  x8.operator()<PlainFloat, QuantInt8>();
  x8.operator()<PlainFloat_TCM, QuantInt8_TCM>();
  x8.operator()<PlainFloat, QInt8Crouton>();
  x8.operator()<PlainFloat_TCM, QInt8Crouton_TCM>();
  op<dequantize_impl<PlainFloat, Tensor>>("Dequantize");
}

namespace rules {

void dequantize_rules() {
  Tree const dequantize = Op("Dequantize", "In");
  rule(1000, Op("TKA_Dequantize", "In"), ALWAYS, dequantize);
  push_out(4020, {dequantize, {"In"}, "Dequantize", ALWAYS, flats, flats});
}

}  // namespace rules
