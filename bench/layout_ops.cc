// Changes of layout, moves to and from VTCM, and look-ups. On 64 MB the first two are to reach 0.5 of memcpy,
// look-ups 0.4.
#include "bench/op_bench.h"

namespace {

using namespace cls;
using bench::measure;
using bench::Subject;

void layouts() {
  // The output type comes first, then the input type.
  measure<QUint8Crouton, QuantUint8>("flat to croutons", "ForceFormat_Crouton");
  measure<QuantUint8, QUint8Crouton>("croutons to flat", "ForceFormat_Flat");
  measure<QUint16Crouton, QuantUint16>("flat to croutons, 16 bits", "ForceFormat_Crouton");
  measure<QuantUint16, QUint16Crouton>("croutons to flat, 16 bits", "ForceFormat_Flat");
}

void moves() {
  // One name serves flat and crouton inputs of 8 and 16 bits, so the types of the tensors have to
  // tell the variants apart.
  char const* const into = "ConvLayer.opt.activations_to_vtcm";
  char const* const out_of = "ConvLayer.opt.activations_from_vtcm";
  measure<QuantUint8_TCM, QuantUint8>("into VTCM, flat", "flat_to_vtcm");
  measure<QUint8Crouton_TCM, QuantUint8>("into VTCM, flat to croutons", into);
  measure<QUint8Crouton_TCM, QUint8Crouton>("into VTCM, croutons", into);
  measure<QUint16Crouton_TCM, QUint16Crouton>("into VTCM, croutons, 16 bits", into);
  measure<QuantUint8_TCM, QuantUint8>("into VTCM, weights", "ConvLayer.opt.weights_to_vtcm");
  measure<QuantUint8, QuantUint8_TCM>("out of VTCM, flat", "flat_from_vtcm");
  measure<QUint8Crouton, QUint8Crouton_TCM>("out of VTCM, croutons", out_of);
  measure<QUint16Crouton, QUint16Crouton_TCM>("out of VTCM, croutons, 16 bits", out_of);
}

// The table has an entry for each of the 256 codes of 8 bits. Its contents are not set here, as
// only the time matters. The output is like the input, so the input's bytes count twice.
template <class T> Subject look_up(test::Ops& t, coords size) {
  Tensor const &in = bench::input<T>(t, size), &table = t.make<QuantUint8>({1, 1, 1, 256});
  return {t.make_op("TableLookup", {&in, &table}, {t.like(in)}), 2 * in.total_storage_bytes()};
}

// The limits 0 and 6 are operands of the op, as scalars in tensors of their own, and the output
// keeps the encoding of the input.
template <class T> Subject clamp(test::Ops& t, coords size) {
  Tensor const& in = bench::input<T>(t, size);
  return {t.make_op("ReluMinMax", {&in, t.scalar(0), t.scalar(6)}, {t.like(in)}),
          2 * in.total_storage_bytes()};
}

void activations() {
  // The number is the bytes of an element and has to agree with the type in the template: 1 for
  // 8-bit codes, 2 for 16 bits, 4 for floats.
  measure("table lookup, flat", 1, look_up<QuantUint8>);
  measure("table lookup, croutons", 1, look_up<QUint8Crouton>);
  measure("clamp, croutons", 1, clamp<QUint8Crouton>);
  measure("clamp, croutons, 16 bits", 2, clamp<QUint16Crouton>);
  measure("clamp, floats", 4, clamp<PlainFloat>);
}

// Runs while the program starts, so that the cases are known before the benchmarks are listed and
// run.
bool const registered = [] {
  layouts();
  moves();
  activations();
  return true;
}();

}  // namespace
