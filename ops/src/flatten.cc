// All elements of a tensor as one vector.
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/reshape.h"

// Flattening changes only the shape, so the work depends on the layout of the input. Flat tensors
// pass their storage on through flatten_inplace_impl, croutons go through flatten_crouton_impl,
// and the generic Tensor form copies. The rules drop a spare operand, deal with changes of
// encoding around the op, and split the flattening of joined bands into pieces.
template <class T> int flatten_impl(T& out, T const& in) { return reshape::copy(out, in); }

template <class Out, class In> int flatten_crouton_impl(Out& out, In const& in) {
  return reshape::copy_codes(out, in, "tarsine/ops/src/flatten:52:Scale mismatch in data_prepare!",
                             "tarsine/ops/src/flatten:53:offset mismatch in data_prepare!");
}

template <class T> int flatten_inplace_impl(T& out, T const& in) { return reshape::share(out, in); }

void flatten_ops() {
  using namespace cls;
  char const* const name = "Flatten";
  op<flatten_impl<Tensor>>(name);
  // Input and output of each pair are both in TCM or both outside it, so none of these also moves
  // data between memories.
  each_pair<OutIn<QuantUint8, QUint8Crouton>, OutIn<QuantUint8_TCM, QUint8Crouton_TCM>,
            OutIn<QuantUint8, QUint8WideCrouton>, OutIn<QuantUint8_TCM, QUint8WideCrouton_TCM>,
            OutIn<QuantUint16_TCM, QUint16Crouton_TCM>, OutIn<QuantUint16, QUint16Crouton>,
            OutIn<PlainFloat16_TCM, F16Crouton_TCM>, OutIn<PlainFloat16, F16Crouton>>(
      [=]<class Out, class In>() { op<flatten_crouton_impl<Out, In>>(name, FREE, uses_zel); });
  each_class<QuantUint8_TCM, QuantUint8, QuantUint16_TCM, QuantUint16, PlainFloat, PlainFloat_TCM,
             PlainFloat16_TCM, PlainFloat16>(
      [=]<class T>() { inplace<flatten_inplace_impl<T>, no_translate_inplace_alloc<T>>(name, FREE); });
}

namespace rules {

void flatten_rules() {
  Tree const flatten = Op("Flatten", "In");
  moves_numbers({"Flatten"});
  rule(2000, Op("Flatten", "In", "Unused"), ALWAYS, flatten);
  rule(2011, OpV("Flatten"), producer_requant_differs("*"), fold_requant_into_producer);
  requantize_behind(flatten);

  // Bands of rows follow each other in the vector too.
  auto const band = [](int axis) { return DIM(INPUT("Join", START("I")), axis); };
  Tree const piece =
      shaped(gen_Shape(1, 1, 1, band(1) * band(2) * band(3)), Op("Flatten", INPUT("Join", START("I"))));
  // Holds only for a single batch joined along the rows, where the bands lie one behind the other.
  // Two bands of 1x2x4x8 become vectors of 64, joined along axis 3 to the 128 of the whole. The
  // count starts at 1 because input 0 is the axis.
  rule(2013, Op("Flatten", LET("Join", OpV("Concat", "Axis", "First"))),
       DIM("Join", 0) == 1 && CONST_INT("Axis", 0) == 1,
       OP_ITER(Op("Concat", gen_ConstMat_i32(1, {3})), "I", 1, N_INPUTS("Join"), piece));

  push_out(4020, {.op = flatten, .data = {"In"}, .operands = flats});
  push_out(4010, {.op = flatten, .data = {"In"}, .result = flats});
}

}  // namespace rules
