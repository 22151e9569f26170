// Tensors joined along an axis. As every op in pieces ends in such a join, most of the rules are about doing
// without it: what reads only a part reads that part's input, and moves and conversions happen before.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "src/concat_windows.h"

template <class T>
int concat_va_impl(T& out, Tensor const& axis, T const& first, Vector<T const*> const& rest) {
  float const a = value(axis);
  int const along = a == 0 || a == 1 || a == 2 ? int(a) : 3;
  coords const room = view_of(out).size;
  auto const input = [&](size_t i) -> T const& { return i == 0 ? first : rest[i - 1]; };
  uint64_t length = 0;
  for (size_t i = 0; i <= rest.size(); ++i) {
    coords const size = view_of(input(i)).size;
    for (int d = 0; d < 4; ++d)
      if (d != along && size[d] != room[d]) {
        log_line("tarsine/ops/src/concat:87:Oops, tensor %d has mismatched dim %d (indim=%zd outdim=%zd)\n",
                 int(i), d, ssize_t(size[d]), ssize_t(room[d]));
        return 2;
      }
    length += size[along];
  }
  if (length != room[along]) return 2;
  coords at{};
  for (size_t i = 0; i <= rest.size(); ++i) {
    coords const size = view_of(input(i)).size;
    assign(part(out, at, size), input(i));
    at[along] += size[along];
  }
  return 0;
}

void concat_ops() {
  using namespace cls;
  op<concat_va_impl<Tensor>>("Concat", DEFAULT, uses_zel);
  each_class<PlainFloat, PlainFloat_TCM, Int32, Int32_TCM>(
      []<class T>() { op<concat_va_impl<T>>("Concat", FREE, uses_zel); });
  each_class<PlainFloat16, PlainFloat16_TCM, F16Crouton_TCM, F16Crouton, QuantUint8, QuantUint8_TCM,
             QuantUint16, QuantUint16_TCM, QuantInt32, QuantInt32_TCM, QUint8Crouton, QUint8Crouton_TCM,
             QUint8WideCrouton_TCM, QUint16Crouton_TCM>(
      []<class T>() { op<concat_va_impl<T>>("Concat", SNAIL, uses_zel); });
}

namespace rules {

static OpDef const& matched(Context c) {
  static Tag const root = "*";
  return c.opdef(c.lookup(root));
}

// ---- Encodings

// Codes are copied as they are, so the inputs are made in the encoding of the output.
static Cond const inputs_encoded_otherwise = [](Context c) {
  OpDef const& op = matched(c);
  bool differs = false;
  if (op.output.dtype != QUint8 && op.output.dtype != QUInt16) return false;
  for (size_t i = 1; i < op.inputs.size(); ++i) {
    OpDef const& in = c.opdef(op.inputs[i]);
    if (in.output.dtype != op.output.dtype || !op_not_in_special_output_list(in)) return false;
    differs |= !same_encoding(in.output, op.output);
  }
  return differs;
};
static OpRef requantized_inputs(Replacement& r, OpDef const& op) {
  std::vector<OpRef> inputs = op.inputs;
  for (size_t i = 1; i < inputs.size(); ++i) inputs[i] = requantized(r, inputs[i], op.output);
  return r.gen_node(op.name, inputs, op);
}

// ---- Joins of joins

// Whether x joins along the same axis as op.
static bool continues(Context c, OpDef const& op, OpRef x) {
  OpDef const* const inner = c.graph.find(x);
  if (!inner || inner->name != op.name || inner->inputs.size() < 2) return false;
  int32_t const axis = c.getconst_int(op.inputs[0], 0);
  return axis >= 0 && c.getconst_int(inner->inputs[0], 0) == axis;
}
static Cond const joins_of_joins = [](Context c) {
  OpDef const& op = matched(c);
  return op.inputs.size() > 1 &&
         std::any_of(op.inputs.begin() + 1, op.inputs.end(), [&](OpRef x) { return continues(c, op, x); });
};
static OpRef one_join(Replacement& r, OpDef const& op) {
  std::vector<OpRef> inputs = {op.inputs.at(0)};
  for (OpRef const x : std::span(op.inputs).subspan(1)) {
    auto const& inner = r.opdef(x).inputs;
    if (continues(r, op, x))
      inputs.insert(inputs.end(), inner.begin() + 1, inner.end());
    else
      inputs.push_back(x);
  }
  return r.gen_node(op.name, inputs, op);
}

// ---- Windows

// A part of a join reads only the inputs that it needs.
static OpRef read_through_joins(Replacement& r, OpDef const& op) {
  OpRef const in = op.inputs[0];
  Extents before = r.outdef(op.inputs[1]).max_sizes, start = r.outdef(op.inputs[2]).max_sizes,
          size = r.outdef(op.inputs[3]).max_sizes;
  uint32_t const rank = r.outdef(op.inputs[3]).rank;
  Extents const& extents = r.outdef(in).max_sizes;
  if (rank > size.size()) return op.id;
  bool changed = false, inside = true;
  for (uint32_t d = 0; d < rank; ++d) {
    uint32_t const both = std::min(before[d], start[d]);  // padding that is cut off again
    changed |= both != 0;
    before[d] -= both, start[d] -= both;
    inside &= size[d] > before[d] && extents[d] > start[d];
    if (inside) size[d] = std::min(size[d] - before[d], extents[d] - start[d]);
  }
  if (!inside && concat_layout(r, in)) log_line("tarsine/src/concat_opt:702:slice shape outside of input\n");
  Window const window = inside ? narrowed(r, in, start, size) : Window{in, start};
  if (!changed && window.node == in) return op.id;
  auto const shape = [&](Extents const& e) { return r.gen_Shape(op, std::span(e).first(rank)); };
  return r.gen_node("SlicePad_shape_tmp",
                    {window.node, shape(before), shape(window.start), op.inputs[3], op.inputs[4]}, op);
}

// ---- Moves

// All inputs come out of VTCM by the same op, and the join takes no more than half of it.
static Cond comes_from_vtcm(Moves const& m) {
  Cond const possible = works({OpV("Concat", "Axis", "First"), {"First"}, "Concat", ALWAYS, m, m});
  return [=, move = pelk::make_opname(m.out_of)](Context c) {
    OpDef const& op = matched(c);
    for (OpRef const x : std::span(op.inputs).subspan(1))
      if (OpDef const* const in = c.graph.find(x); !in || in->name != move || in->inputs.empty()) return false;
    double bytes = element_size(op.output.dtype);
    for (uint32_t d = 0; d < op.output.rank; ++d) bytes *= op.output.max_sizes[d];
    return bytes <= c.config.vtcm_size / 2 && possible(c);
  };
}
static Tree joined_in_vtcm(Moves const& m) {
  return [move = m.out_of](Replacement& r, OpDef const& op) {
    std::vector<OpRef> inputs = op.inputs;
    for (size_t i = 1; i < inputs.size(); ++i) inputs[i] = r.input(inputs[i], 0);
    return r.gen_node(move, {r.gen_node(op.name, inputs, op)}, op);
  };
}

// ---- Sizes

// The bytes of x in tiles of this many rows and columns.
static double tiled_bytes(OutputDef const& d, uint32_t rows, uint32_t columns) {
  auto const up = [](uint32_t n, uint32_t multiple) { return std::ceil(double(n) / multiple) * multiple; };
  auto const& size = d.max_sizes;
  return double(element_size(d.dtype)) * size[0] * up(size[1], rows) * up(size[2], columns) * up(size[3], 32);
}
// Whether x, `times` over, takes more than VTCM has.
static Cond exceeds_vtcm(Ref x, int times) {
  return [=](Context c) {
    OutputDef const& d = c.outdef(x(c));
    uint32_t const columns = 8 / std::max<size_t>(element_size(d.dtype), 1);
    return times * tiled_bytes(d, c.config.tile_height, columns) > c.config.vtcm_size;
  };
}
static Cond const exceeds_vtcm_with_inputs = [](Context c) {
  OpDef const& op = matched(c);
  uint32_t const rows = c.config.tile_height;
  uint32_t const columns = std::max<uint32_t>(rows / std::max<size_t>(element_size(op.output.dtype), 1), 1);
  double bytes = tiled_bytes(op.output, rows, columns);
  for (size_t i = 1; i < op.inputs.size(); ++i) bytes += tiled_bytes(c.outdef(op.inputs[i]), rows, columns);
  return bytes >= c.config.vtcm_size;
};

void concat_rules() {
  rule(2011, OpV("Concat"), inputs_encoded_otherwise, requantized_inputs);
  rule(2020, OpV("Concat"), joins_of_joins, one_join);
  rule(2026, Op("Concat", "Axis", "In"), SAME_ENCODING("In", "*"), "In");

  // Conversions and moves happen to the inputs.
  Tree const join = LET("Join", OpV("Concat", "Axis", "First")), input = INPUT("Join", START("I"));
  auto const of_each = [&](Tree t) { return OP_ITER(Op("Concat", "Axis"), "I", 1, N_INPUTS("Join"), t); };
  rule(2022, Op("ForceFormat_Crouton", join), ALWAYS, of_each(like(input, Op("ForceFormat_Crouton", input))));
  rule(4010, Op(croutons.into, join), ALWAYS, of_each(like(input, Op(croutons.into, input))));
  rule(4010, OpV("Concat", "Axis", "First"), comes_from_vtcm(croutons), joined_in_vtcm(croutons));
  rule(4020, OpV("Concat", "Axis", "First"), comes_from_vtcm(flats), joined_in_vtcm(flats));

  // Windows: on padding only, on some of the inputs, on everything, on every input.
  Trees const window = list("Before", "Start", "Size", "Value");
  Tree const part = Op("SlicePad_shape", "In", window);
  for (int const d : {1, 2, 3}) {
    rule(2021, part, DIM("Before", d) >= DIM("Start", d) + DIM("Size", d), Op("GenPad", "Size", "Value"));
    rule(2021, part, DIM("Start", d) >= DIM("Before", d) + DIM("In", d), Op("GenPad", "Size", "Value"));
  }
  rule(2023, part, ALWAYS, read_through_joins, cleanup_after);
  rule(2024, Op("SlicePad_shape_tmp", "In", window), ALWAYS, part);
  Cond const from_the_start = same_shape("Start", "Before") && DIM("Start", 0) == 0 && DIM("Start", 1) == 0 &&
                              DIM("Start", 2) == 0 && DIM("Start", 3) == 0;
  rule(2026, part, same_shape("In", "Size") && from_the_start && SAME_ENCODING("In", "*"), "In");
  Cond const only_images_and_columns =
      DIM("Before", 1) == 0 && DIM("Before", 3) == 0 && CONST_INT("Axis", 0) == 1 && DIM("Start", 1) == 0 &&
      DIM("Size", 1) == DIM("Join", 1) && DIM("Start", 3) == 0 && DIM("Size", 3) == DIM("Join", 3);
  Tree const size = gen_Shape(DIM("*", 0), DIM(INPUT("Join", START("I")), 1), DIM("*", 2), DIM("*", 3));
  rule(4000, Op("SlicePad_shape", join, window), exceeds_vtcm("*", 1) && only_images_and_columns,
       of_each(shaped(size, typed(input, Op("SlicePad_shape", input, "Before", "Start", size, "Value")))));

  // Three products with one image: the constants are joined.
  auto const product = [](char const* constant) { return Op("Mul", "In", LET(constant, Op("$Const"))); };
  Cond const alike = DTYPE("In") == QUInt16 && DTYPE("*") == QUInt16 && DIM("In", 3) == 1 &&
                     same_shape("A", "In") && same_shape("B", "In") && same_shape("C", "In") &&
                     SAME_ENCODING("A", "B") && SAME_ENCODING("A", "C");
  rule(2000, Op("Concat", "Axis", product("A"), product("B"), product("C")),
       alike && CONST_INT("Axis", 0) == 3 && exceeds_vtcm_with_inputs,
       Op("ForceFormat_Flat", Op("Mul_flat", typed("A", Op("Concat", "Axis", "A", "B", "C")),
                                 typed("In", Op("Tile_depth_thrice", "In")))));

  // Joins of few channels, in bands of rows. Another name keeps a join apart until it is cut.
  Trees const two = list("First", "Second"), three = list("First", "Second", "Third");
  auto const few_channels = [](Ref join, auto... inputs) {
    return DIM(join, 3) <= 32 && (DIM(inputs, 3) + ...) == DIM(join, 3);
  };
  Tree const second = LET("Second", OpV("Concat", "Axis2"));
  Tree const graph_input = LET("First", Op("*Input", "insel", "orig", "eff"));
  Cond const two_add_up = few_channels("*", Ref("First"), Ref("Second"));
  split(2008, Op("Concat", "Axis", LET("First", OpV("Concat", "Axis1")), second), 1, TILE_HEIGHT,
        {"First", "Second"}, two_add_up);
  rule(2008, Op("Concat", "Axis", LET("First", Op("ResizeBilinear_slice", "In", "H", "W")), "Second"),
       DIM("First", 3) + DIM("Second", 3) == DIM("*", 3) && DIM("*", 1) > TILE_HEIGHT && exceeds_vtcm("*", 1),
       AUTOSPLIT(1, "I", TILE_HEIGHT,
                 Op("Concat.h", "Axis", CHANGEDIM_SLICE("First", "I"), CHANGEDIM_SLICE("Second", "I"))));
  split(2009, Op("Concat.h", "Axis", two), 2, 32, {"First", "Second"}, exceeds_vtcm("*", 3));
  split(2008, Op("Concat", "Axis", three), 1, TILE_HEIGHT, {"First", "Second", "Third"},
        few_channels("*", Ref("First"), Ref("Second"), Ref("Third")) && exceeds_vtcm("*", 1));
  split(2008, Op("Concat", "Axis", graph_input, second), 1, TILE_HEIGHT, {"First", "Second"}, two_add_up);

  Tree const inputs =
      LET("Join", Op("Concat", "Axis", graph_input, LET("Second", Op("*Input", "insel2", "orig2", "eff2"))));
  rule(2000, Op("SpaceToDepth", inputs, "Block"), few_channels("Join", Ref("First"), Ref("Second")),
       Op("SpaceToDepth", like("Join", Op("Concat_s2d", "Axis", two)), "Block"));
  split(2008, Op("Concat_s2d", "Axis", two), 1, TILE_HEIGHT, {"First", "Second"});

  rule(2006, Op("*Output", LET("Join", Op("Concat", "Axis", three)), "Sel"),
       few_channels("Join", Ref("First"), Ref("Second"), Ref("Third")) && DIM("Join", 1) > TILE_HEIGHT,
       Op("*Output", like("Join", Op("Concat_out", "Axis", three)), "Sel"));
  split(2007, Op("Concat_out", "Axis", three), 1, TILE_HEIGHT, {"First", "Second", "Third"});

  rule(2010, Op("Concat.h", "Axis", two), ALWAYS, Op("Concat", "Axis", two));
  rule(2009, Op("Concat_s2d", "Axis", two), ALWAYS, Op("Concat", "Axis", two));
  rule(2008, Op("Concat_out", "Axis", three), ALWAYS, Op("Concat", "Axis", three));
}

}  // namespace rules
