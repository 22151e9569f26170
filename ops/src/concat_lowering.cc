// Joins as clients name them, "TKA_Concat" and "TKA_Pack", become joins whose inputs suit each other: in one
// encoding, and in whole blocks.
#include <ranges>

#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/nn_axis.h"

namespace rules {

namespace {

// The same op under another name. Names in ".tmp" keep an op apart until the next priority.
auto renamed(char const* name) {
  return [=](Replacement& r, OpDef const& op) { return r.gen_node(name, op.inputs, op); };
}
// A new op over the axis and a tree for each further input of the matched one.
Tree of_each(char const* name, Tree const& each) {
  return OP_ITER(Op(name, "Axis"), "I", 1, N_INPUTS("*"), each);
}
Ref each_input() { return INPUT("*", START("I")); }

// ---- The operands of clients

// Clients give the axis last.
auto axis_first(char const* name) {
  return [=](Replacement& r, OpDef const& op) {
    std::vector<OpRef> inputs = op.inputs;
    std::ranges::rotate(inputs, inputs.end() - 1);
    return r.gen_node(name, std::move(inputs), op);
  };
}

// The producers make the encoding of the join, so that codes can be copied.
OpRef with_one_encoding(Replacement& r, OpDef const& op) {
  std::vector<OpRef> inputs = op.inputs;
  for (OpRef& x : std::span(inputs).subspan(1)) {
    OpDef const& producer = r.opdef(x);
    if (producer.output.dtype != op.output.dtype)
      x = r.gen_node("Cast", {x}, producer.make_output_exemplar(nullptr, &op.output));
    else if (is_quantized(op.output.dtype))
      x = requantized(r, x, op.output);
  }
  return r.gen_node("Concat", std::move(inputs), op);
}

// ---- Packs

// The extents of a tensor without its batch, which is 1, but with a new axis of extent 1.
QuickShape packed(Replacement& r, OpDef const&, OpRef x, OpRef axis) {
  QuickShape shape = QuickShape::of(r.outdef(x));
  if (std::optional<int> const added = nn_axis(r.getconst_float(axis, 0))) {
    auto const first = shape.dims.begin();
    std::rotate(first, first + 1, first + 1 + *added);
    shape.dims[*added] = 1;
  }
  return shape;
}

void packs() {
  rule(500, OpV("TKA_Pack"), N_INPUTS("*") > 0, axis_first("Pack.tmp"));
  // A client counts the new axis, a join does without the batch.
  Int const axis = CONST_INT("Axis", 0);
  auto const joined = [=](Context c) -> int32_t {
    int32_t const wanted = axis(c);
    return wanted < 0 ? wanted + 4 : std::max(wanted - 1, 0);
  };
  rule(1000, OpV("Pack.tmp", "Axis", "First"), ALWAYS,
       OP_ITER(Op("Pack", gen_ConstMat_i32(1, {joined})), "I", 1, N_INPUTS("*"), each_input()));
  Tree const reshaped = typed(each_input(), Op("Reshape", each_input()));
  rule(2001, OpV("Pack", "Axis", "First"), ALWAYS,
       of_each("Concat", shaped(CALL(packed, each_input(), "Axis"), reshaped)));
}

// ---- Joins

// Thin bands are joined one by one, so that not all of them wait for the last.
OpRef one_by_one(Replacement& r, OpDef const& op) {
  std::span<OpRef const> rest = std::span(op.inputs).subspan(1);
  OutputDef joined = op.output;
  std::vector<std::pair<OpRef, OutputDef>> thin;  // each with what it makes of all behind it
  auto const rows = [&] { return r.outdef(rest[0]).max_sizes[1]; };
  auto const bytes = [&](OutputDef const& d) { return Room{d}.bytes(r.config); };
  auto const fit_together = [&] {  // all are about as large as the first
    return bytes(r.outdef(rest[0])) * double(rest.size()) + bytes(joined) <= r.config.vtcm_size;
  };
  while (rest.size() > 2 && rows() <= 2 && !fit_together()) {
    thin.push_back({rest[0], joined});
    joined.max_sizes[1] -= rows();
    rest = rest.subspan(1);
  }
  if (thin.empty()) return op.id;
  std::vector<OpRef> inputs = {op.inputs[0]};
  inputs.insert(inputs.end(), rest.begin(), rest.end());
  OpRef join = r.gen_node(op.name, std::move(inputs), op.make_output_exemplar(&joined, nullptr));
  for (auto const& [x, all] : thin | std::views::reverse)
    join = r.gen_node(op.name, {op.inputs[0], x, join}, op.make_output_exemplar(&all, nullptr));
  return join;
}

// Whether an input begins within a slice of 32 channels.
bool has_ragged_depths(Context c, OpRef join) {
  auto const& inputs = c.opdef(join).inputs;
  return inputs.size() > 2 && std::any_of(inputs.begin() + 1, inputs.end() - 1,
                                          [&](OpRef x) { return c.outdef(x).max_sizes[3] % 32 != 0; });
}

void joins() {
  moves_numbers({"Concat.tmp"});
  rule(500, OpV("TKA_Concat"), N_INPUTS("*") > 0, axis_first("Concat.tmp"));
  rule(501, OpV("Concat.tmp"), N_INPUTS("*") > 0, with_one_encoding);

  // A window of a graph input's channels beside others is taken of each, where padding is the same code in
  // all.
  auto const window = [](Tag x) {
    Tree const size = gen_Shape(DIM("*", 0), DIM("*", 1), DIM("*", 2), DIM(x, 3));
    return typed(x, shaped(size, Op("SlicePad_shape", x, "Before", "Start", size, "Value")));
  };
  Tree const input = LET("Input", Op("*Input", "sel", "orig", "eff"));
  auto const is_input = [](Context c, OpRef x) { return c.opdef(x).name == pelk::make_opname("*Input"); };
  rule(2018, Op("SlicePad_shape", Op("Concat", "Axis", "First", input), "Before", "Start", "Size", "Value"),
       !PRED(is_input, "First") && CONST_INT("Axis", 0) == 3 && DIM("Before", 3) == DIM("Start", 3) &&
           DIM("*", 3) == DIM("First", 3) + DIM("Input", 3) && can_stand_for("First", "*") &&
           can_stand_for("Input", "*"),
       Op("Concat", "Axis", window("First"), window("Input")));

  Tree const join = OpV("Concat", "Axis", "First");
  Cond const codes = has_unsigned_codes("First");
  Tree const aligned = like(each_input(), Op("AlignedSlice", each_input(), gen_Shape(0, 0, 0, 0)));
  rule(4011, join, codes && CONST_INT("Axis", 0) == 3 && PRED(has_ragged_depths, "*"),
       of_each("Concat.tmp", aligned));
  Tree const converted = shaped(each_input(), Op("Requantize", each_input()));
  rule(4101, join, codes,
       of_each("Concat.tmp", SELECT(SAME_ENCODING("*", each_input()), each_input(), converted)));
  for (int const priority : {4012, 4102})
    rule(priority, OpV("Concat.tmp", "Axis", "First"), ALWAYS, renamed("Concat"));

  rule(5002, join, CONST_INT("Axis", 0) == 1, one_by_one);
}

}  // namespace

void concat_lowering_rules() {
  joins();
  packs();
}

}  // namespace rules
