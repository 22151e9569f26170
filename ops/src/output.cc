// Graph outputs: results go straight into the caller's buffers, whole or as the part of an output that they
// are. The depth of the selector is the number of the graph output.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/graph_output.h"
#include "internal_includes/transfer.h"

// Puts `in` at `offset` into the output that the selector names, or in place of all of it; -1 where there is
// no such output, or `in` does not fit. A flat one is still under way when this returns; croutons are not.
static int write_output(Tensor const& in, std::optional<coords> offset, Shape4 const& selector,
                        Graph const& g) {
  uint32_t const index = selector.dims[3];
  if (index >= g.output_tensors.size()) {
    log_line("tarsine/ops/src/output:27:Graph does not have %d outputs\n", int(index + 1));
    return status::refused;
  }
  std::optional<values> const out = part_of_output(g, index, offset.value_or(coords{}), view_of(in).size);
  bool const fits = out && (offset || view_of(*g.output_tensors[index]).size == view_of(in).size);
  return fits ? start_transfer(g.dma, *out, in) : status::refused;
}

template <class T> int output_via_dma_impl(T const& in, Shape4 const& selector, Graph const& g) {
  return write_output(in, std::nullopt, selector, g);
}
template <class T>
int output_slice_via_dma_impl(T const& in, Shape4 const& offset, Shape4 const& selector, Graph const& g) {
  return write_output(in, offset.dims, selector, g);
}
template <class T> int output_via_tile_impl(T const& in, Shape4 const& selector, Graph const& g) {
  return write_output(in, std::nullopt, selector, g);
}
template <class T>
int output_slice_via_tile_impl(T const& in, Shape4 const& offset, Shape4 const& selector, Graph const& g) {
  return write_output(in, offset.dims, selector, g);
}

void output_ops() {
  using namespace cls;
  each_class<QuantUint8, QuantUint8_TCM, QuantUint16, QuantUint16_TCM, QuantInt8, QuantInt8_TCM, QuantInt16,
             QuantInt16_TCM, QuantInt32, QuantInt32_TCM, Int32, Int32_TCM, PlainFloat, PlainFloat_TCM,
             PlainFloat16, PlainFloat16_TCM>([]<class T>() {
    op<output_via_dma_impl<T>>("*Output", SNAIL, uses_dma);
    op<output_slice_via_dma_impl<T>>("*OutputSlice", SNAIL, uses_dma);
  });
  each_class<QUint8Crouton, QUint8Crouton_TCM, QInt8Crouton, QInt8Crouton_TCM, QUint8WideCrouton,
             QUint8WideCrouton_TCM, QUint16Crouton, QUint16Crouton_TCM, QInt32Crouton, QInt32Crouton_TCM,
             F16Crouton, F16Crouton_TCM>([]<class T>() {
    op<output_via_tile_impl<T>>("*Output", SNAIL, uses_zel);
    op<output_slice_via_tile_impl<T>>("*OutputSlice", SNAIL, uses_zel);
  });
}

namespace rules {

// Whether x is as large as the graph output of that number. Otherwise the op refuses it.
static bool fills_output(Context c, OpRef x, OpRef selector) {
  uint32_t const index = c.outdef(selector).max_sizes[3];
  auto const& all = c.graph.output_tensors;
  if (index >= all.size() || !all[index]) return true;  // which the op reports
  OutputDef const& d = c.outdef(x);
  return d.rank != 4 || std::ranges::equal(view_of(*all[index]).size, std::span(d.max_sizes).first(4));
}

// Whether the inputs of a join fill it. A client may have described another result: that is for the join to
// refuse.
static bool inputs_fill(Context c, OpRef join) {
  OpDef const& op = c.opdef(join);
  uint32_t const axis = uint32_t(c.getconst_int(op.inputs[0], 0));
  uint64_t length = 0;
  for (OpRef const input : std::span(op.inputs).subspan(1)) {
    auto size = c.outdef(input).max_sizes;
    length += size[axis];
    size[axis] = op.output.max_sizes[axis];
    if (size != op.output.max_sizes) return false;
  }
  return length == op.output.max_sizes[axis];
}

// A join that has one tensor several times over is made of few pieces, but would be written in many.
static bool repeats_inputs(Context c, OpRef join) {
  auto const& inputs = c.opdef(join).inputs;
  return std::adjacent_find(inputs.begin() + 1, inputs.end()) != inputs.end();
}

void output_rules() {
  // One op for each result.
  Tree const result = Op("*Output", INPUT("*", START("I")), gen_Shape(0, 0, 0, START("I")));
  rule(2000, OpV("Output"), ALWAYS, OP_ITER(Op("$"), "I", 0, N_INPUTS("*"), result));
  Cond const is_whole = [in = Ref("In"), selector = Ref("Sel")](Context c) {
    return fills_output(c, in(c), selector(c));
  };
  rule(4000, Op("*Output", "In", "Sel"), is_whole, Op("*OutputSlice", "In", gen_Shape(0, 0, 0, 0), "Sel"));

  // What was made in pieces is never put together: each piece goes to its place in the result.
  Tree const joined = LET("Join", OpV("Concat", constant("Axis"), "First"));
  Tree const piece =
      Op("*OutputSlice", INPUT("Join", START("I")), offset_into_concat("I", "Join", "offset"), "insel");
  rule(5000, Op("*OutputSlice", joined, "offset", "insel"),
       CONST_INT("Axis", 0) >= 0 && CONST_INT("Axis", 0) < 3 && PRED(inputs_fill, "Join") &&
           !PRED(repeats_inputs, "Join"),
       OP_ITER(Op("$"), "I", 1, N_INPUTS("Join"), piece));

  // Results in fast memory are read there.
  for (char const* const move : {croutons.out_of, flats.out_of}) {
    rule(5000, Op("*OutputSlice", Op(move, "In"), "offset", "insel"), ALWAYS,
         Op("*OutputSlice", "In", "offset", "insel"));
    rule(5000, Op("*Output", Op(move, "In"), "insel"), ALWAYS, Op("*Output", "In", "insel"));
  }
}

}  // namespace rules
