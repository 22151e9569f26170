// The way of data into a graph, between encodings, and out again.
#include "bench/op_bench.h"

namespace {

using namespace cls;
using bench::measure;
using bench::Subject;

constexpr kernels::encoding codes = {0.125f, 100};

// `window` are the operands in front of those that name the graph input.
Subject read_input(test::Ops& t, char const* op, coords size, std::vector<Tensor const*> window = {}) {
  // The graph input and the op's result share this definition, hence twice the bytes of one.
  OutputDef const d = t.def(size, DType::QUint8, codes);
  size_t const bytes = t.add_input(d).total_storage_bytes();
  // These three go behind the window, so "*Input" gets 3 operands, "*InputSlice" 6 and
  // "*InputSlicePad" 7.
  window.insert(window.end(), {t.shape({0, 0, 0, 0}), t.shape(size), t.shape(size)});
  return {t.make_op(op, window, {d}), 2 * bytes};
}

template <class T> Subject write_output(test::Ops& t, coords size) {
  Tensor const& in = bench::input<T>(t, size, codes);
  size_t const bytes = t.add_output(t.like(in)).total_storage_bytes();
  // The op has no output of its own: its result goes to the graph output added above, which is
  // defined like `in`.
  return {t.make_op("*OutputSlice", {&in, t.shape({0, 0, 0, 0}), t.shape({0, 0, 0, 0})}, {}), 2 * bytes};
}

void inputs_and_outputs() {
  measure("input", 1, [](test::Ops& t, coords size) { return read_input(t, "*Input", size); });
  measure("input into fast memory", 1, [](test::Ops& t, coords size) {
    return read_input(t, "*InputSlice", size, {t.shape({}), t.shape({}), t.shape(size)});
  });
  measure("input with padding", 1, [](test::Ops& t, coords size) {
    return read_input(t, "*InputSlicePad", size,
                      {t.shape({0, 1, 1, 0}), t.shape({}), t.shape(size), t.integer(100)});
  });
  measure("output", 1, write_output<QuantUint8>);
  measure("output of croutons", 1, write_output<QUint8Crouton>);
  // The width is given by hand here and must fit the type: with 1 instead of 2 the larger tensor
  // would have 128 MB.
  measure("output of croutons, 16 bits", 2, write_output<QUint16Crouton>);
}

// The measure() with two types goes by the narrower one: between floats and 8-bit codes, the codes
// have 64 MB and the floats 256 MB.
void encodings() {
  measure<QuantUint8, PlainFloat>("quantize", "Quantize");
  measure<QuantUint16, PlainFloat>("quantize, 16 bits", "Quantize");
  measure<PlainFloat, QuantUint8>("dequantize", "Dequantize");
  measure<PlainFloat, QuantUint16>("dequantize, 16 bits", "Dequantize");
  measure<PlainFloat, QUint8Crouton>("dequantize croutons", "Dequantize");
  measure<PlainFloat, QUint16Crouton>("dequantize croutons, 16 bits", "Dequantize");
  // The step is twice the input's 0.125, so the codes do change: 108, which stands for 1.0,
  // becomes 104.
  measure<QuantUint8, QuantUint8>("requantize", "Requantize", 0.25f);
  measure<QuantUint16, QuantUint16>("requantize, 16 bits", "Requantize", 0.25f);
  measure<QuantUint8, PlainFloat>("cast floats to codes", "Cast");
}

bool const registered = [] {
  inputs_and_outputs();
  encodings();
  return true;
}();

}  // namespace
