// Tensors joined along an axis. As every op in pieces ends in such a join, most of the rules are about doing
// without it: what reads only a part reads that part's input, and moves and conversions happen before.
#include "include/concat_windows.h"
#include "include/lent_blocks.h"
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"

template <class T>
int concat_va_impl(T& out, Tensor const& axis, T const& first, Vector<T const*> const& rest) {
  float const wanted = value(axis);
  int const along = wanted == std::trunc(wanted) ? kernels::to_int(wanted) : 3;
  if (along < 0 || along > 3) return status::bad_shapes;
  coords const room = view_of(out).size;
  auto const input = [&](size_t i) -> T const& { return i == 0 ? first : rest[i - 1]; };
  uint64_t length = 0;
  for (size_t i = 0; i <= rest.size(); ++i) {
    coords const size = view_of(input(i)).size;
    for (int d = 0; d < 4; ++d)
      if (d != along && size[d] != room[d]) {
        log_line("tarsine/ops/src/concat:87:Oops, tensor %d has mismatched dim %d (indim=%zd outdim=%zd)\n",
                 int(i), d, ssize_t(size[d]), ssize_t(room[d]));
        return status::bad_shapes;
      }
    length += size[along];
  }
  if (length != room[along]) return status::bad_shapes;
  coords at{};
  for (size_t i = 0; i <= rest.size(); ++i) {
    coords const size = view_of(input(i)).size;
    if (int const status = assign_repeated(part(out, at, size), input(i)); failed(status)) return status;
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

namespace {

// The inputs of a join, without its axis.
std::span<OpRef const> data_of(OpDef const& join) {
  return std::span(join.inputs).subspan(join.inputs.empty() ? 0 : 1);
}

// ---- Encodings

bool concat_inputs_requant_differ(Context c, OpRef join) {
  OpDef const& op = c.opdef(join);
  if (op.output.dtype != QUint8 && op.output.dtype != QUInt16) return false;
  bool differs = false;
  for (OpRef const x : data_of(op)) {
    OpDef const& in = c.opdef(x);
    if (in.output.dtype != op.output.dtype || !op_not_in_special_output_list(in)) return false;
    differs |= !same_encoding(in.output, op.output);
  }
  return differs;
}

OpRef requant_concat_producers(Replacement& r, OpDef const& op) {
  std::vector<OpRef> inputs = {op.inputs.at(0)};
  for (OpRef const x : data_of(op)) inputs.push_back(requantized(r, x, op.output));
  return r.gen_node(op.name, std::move(inputs), op);
}

bool only_copies(Context c, OpRef join) {
  OpDef const& op = c.opdef(join);
  return std::ranges::all_of(data_of(op), [&](OpRef x) { return same_encoding(c.outdef(x), op.output); });
}

// ---- Joins of joins

// Whether x is a join along the same axis as op, and in the same encoding: that may stand for a clamp.
bool continues(Context c, OpDef const& op, OpRef x) {
  OpDef const& inner = c.opdef(x);
  if (inner.name != op.name || data_of(inner).empty()) return false;
  if (!same_encoding(inner.output, op.output)) return false;
  int32_t const axis = c.getconst_int(op.inputs[0], 0);
  return axis >= 0 && c.getconst_int(inner.inputs[0], 0) == axis;
}

// False also where the one join would have more inputs than a pattern matches.
bool has_nested_concat_same_axis(Context c, OpRef join) {
  OpDef const& op = c.opdef(join);
  bool nested = false;
  size_t inputs = op.inputs.size();
  for (OpRef const x : data_of(op)) {
    if (!continues(c, op, x)) continue;
    nested = true;
    inputs += data_of(c.opdef(x)).size() - 1;
  }
  return nested && inputs <= c.most_inputs;
}

OpRef flatten_nested_concat(Replacement& r, OpDef const& op) {
  std::vector<OpRef> inputs = {op.inputs.at(0)};
  for (OpRef const& x : data_of(op)) {
    std::span<OpRef const> const pieces = continues(r, op, x) ? data_of(r.opdef(x)) : std::span(&x, 1);
    inputs.insert(inputs.end(), pieces.begin(), pieces.end());
  }
  return r.gen_node(op.name, std::move(inputs), op);
}

// ---- Sizes

// Whether VTCM has room for a join beside its inputs, or needs none, as it consists of their blocks.
bool fits_beside_inputs(Context c, OpRef join) {
  constexpr std::array<uint32_t, 4> largest_blocks = {1, 8, 32, 32};
  OpDef const& op = c.opdef(join);
  std::span<OpRef const> const data = data_of(op);
  if (data.empty()) return false;
  uint32_t const axis = uint32_t(c.getconst_int(op.inputs[0], 0));
  bool in_place = axis < 4;
  double bytes = room_of(c, join).bytes(c.config);
  for (OpRef const& x : data) {
    Room const room = room_of(c, x);
    bytes += room.bytes(c.config);
    for (uint32_t i = 0; i < 4; ++i) {
      bool const others_follow = i == axis && &x != &data.back();
      uint32_t const end = others_follow ? room.def.max_sizes[i] : 0;
      in_place &= (room.first[i] | end) % largest_blocks[i] == 0;
    }
  }
  return in_place || bytes <= c.config.vtcm_size;
}

// ---- The rules

// The join inside a pattern, and a new one of a tree for each of its inputs.
Tree any_join() { return LET("Join", OpV("Concat", "Axis", "First")); }
Ref each_input() { return INPUT("Join", START("I")); }
Tree joined(Tree each) { return OP_ITER(Op("Concat", "Axis"), "I", 1, N_INPUTS("Join"), each); }

void fewer_joins() {
  // The inputs are made in the encoding of the output, so that codes can be copied.
  rule(2011, OpV("Concat"), PRED(concat_inputs_requant_differ, "*"), requant_concat_producers);
  rule(2020, OpV("Concat"), PRED(has_nested_concat_same_axis, "*"), flatten_nested_concat);
  rule(2026, Op("Concat", "Axis", "In"), DTYPE("In") == DTYPE("*"), "In");

  // Three products with one channel: the constants are joined. "Tile_depth_thrice" copies codes of 16 bits.
  auto const product = [](Tag factor) { return Op("Mul", "In", constant(factor)); };
  Cond const alike = DTYPE("In") == QUInt16 && DTYPE("*") == QUInt16 && DIM("In", 3) == 1 &&
                     same_shape("A", "In") && same_shape("B", "In") && same_shape("C", "In") &&
                     SAME_ENCODING("A", "B") && SAME_ENCODING("A", "C");
  rule(2000, Op("Concat", "Axis", product("A"), product("B"), product("C")),
       alike && CONST_INT("Axis", 0) == 3 && !fits_vtcm({{"*"}}, 2),
       Op("ForceFormat_Flat", Op("Mul_flat", typed("A", Op("Concat", "Axis", "A", "B", "C")),
                                 typed("In", Op("Tile_depth_thrice", "In")))));
}

// Where all inputs come out of VTCM and the join takes no more than half of it, they are joined there. A flat
// one, which lies in one piece, takes no more than a third: what lives before and behind it has other sizes.
void hoist_move_over_concat(int priority, Moves const& moves) {
  auto const from_vtcm = [move = pelk::make_opname(moves.out_of)](Context c, OpRef join) {
    OpDef const& op = c.opdef(join);
    auto const moved = [&](OpRef x) { return c.opdef(x).name == move && !c.opdef(x).inputs.empty(); };
    return std::ranges::all_of(data_of(op), moved);
  };
  Tree const join = OpV("Concat", "Axis", "First");
  Tree const in_vtcm = OP_ITER(Op("Concat", "Axis"), "I", 1, N_INPUTS("*"), INPUT(INPUT("*", START("I")), 0));
  Cond const fits =
      moves.blocked ? fits_vtcm({{"*"}}, 2) && PRED(fits_beside_inputs, "*") : fits_vtcm({{"*", flats}}, 3);
  rule(priority, join,
       PRED(from_vtcm, "*") && fits && works({.op = join, .data = {"First"}, .operands = moves}),
       Op(moves.out_of, in_vtcm));
}

// Conversions and moves happen to the inputs.
void moves_through_joins() {
  auto const of_each = [](char const* op) { return joined(through(op, each_input())); };
  rule(2022, Op("ForceFormat_Crouton", any_join()), ALWAYS, of_each("ForceFormat_Crouton"));
  rule(4010, Op(croutons.into, any_join()),
       PRED(fits_beside_inputs, "Join") && works({.op = any_join(), .data = {"First"}}),
       of_each(croutons.into));
  hoist_move_over_concat(4010, croutons);
  hoist_move_over_concat(4020, flats);
}

void windows() {
  Trees const window = list("Before", "Start", "Size", "Value");
  Tree const part = Op("SlicePad_shape", "In", window);

  // On padding only, in the types that have a form of "GenPad" in croutons.
  auto const misses = [](int axis) {
    return DIM("Before", axis) >= DIM("Start", axis) + DIM("Size", axis) ||
           DIM("Start", axis) >= DIM("Before", axis) + DIM("In", axis);
  };
  Ex<DType> const type = DTYPE("*");
  Cond const generated =
      type == QUint8 || type == QUInt16 || type == QInt32 || type == Int32 || type == Float16;
  rule(2021, part, (misses(1) || misses(2) || misses(3)) && generated, Op("GenPad", "Size", "Value"));

  // On some inputs of a join.
  rule(2023, part, ALWAYS, slicepad_over_concat, cleanup_after);

  // On everything.
  Cond const from_the_start =
      on_every_axis([](int axis) { return DIM("Start", axis) == 0 && DIM("Before", axis) == 0; });
  rule(2026, part,
       same_shape("In", "Size") && same_shape("In", "*") && from_the_start && DTYPE("In") == DTYPE("*"),
       "In");

  // On every band of rows, where it is too large for VTCM.
  auto const all_of = [](int axis) {
    return DIM("Before", axis) == 0 && DIM("Start", axis) == 0 && DIM("Size", axis) == DIM("Join", axis);
  };
  Tree const band = gen_Shape(DIM("*", 0), DIM(each_input(), 1), DIM("*", 2), DIM("*", 3));
  Tree const part_of_band = Op("SlicePad_shape", each_input(), "Before", "Start", band, "Value");
  rule(
      4000, Op("SlicePad_shape", any_join(), window),
      !fits_vtcm({{"*"}}) && CONST_INT("Axis", 0) == 1 && all_of(1) && all_of(3) && PRED(only_copies, "Join"),
      joined(shaped(band, typed(each_input(), part_of_band))));
}

// Joins of channels, in bands of rows. Another name keeps a join apart until it is cut.
void bands() {
  Trees const two = list("First", "Second"), three = list("First", "Second", "Third");
  // Without channels the sums would also hold for the join of the bands, which would be cut again for ever.
  auto const adds_up = [](Ref join, Size channels) {
    return channels == DIM(join, 3) && DIM("First", 1) == DIM(join, 1);
  };
  auto const of_two = [&](Ref join) { return adds_up(join, DIM("First", 3) + DIM("Second", 3)); };
  auto const few_of_two = [&](Ref join) { return DIM(join, 3) <= 32 && of_two(join); };
  auto const few_of_three = [&](Ref join) {
    return DIM(join, 3) <= 32 && adds_up(join, DIM("First", 3) + DIM("Second", 3) + DIM("Third", 3));
  };
  Tree const first_join = LET("First", OpV("Concat", "Axis1"));
  Tree const second_join = LET("Second", OpV("Concat", "Axis2"));
  Tree const first_input = LET("First", Op("*Input", "insel", "orig", "eff"));
  Tree const second_input = LET("Second", Op("*Input", "insel2", "orig2", "eff2"));

  split(2008, Op("Concat", "Axis", first_join, second_join), 1, TILE_HEIGHT, {"First", "Second"},
        few_of_two("*"));

  // Of a resized image; in columns too, where a band is still large.
  split(2008, Op("Concat", "Axis", LET("First", Op("ResizeBilinear_slice", "In", "H", "W")), "Second"), 1,
        TILE_HEIGHT, {"First", "Second"}, of_two("*") && !fits_vtcm({{"*"}}), "Concat.h");
  split(2009, Op("Concat.h", "Axis", two), 2, 32, {"First", "Second"}, of_two("*") && !fits_vtcm({{"*"}}, 3),
        "Concat");
  rule(2010, Op("Concat.h", "Axis", two), ALWAYS, Op("Concat", "Axis", two));

  split(2008, Op("Concat", "Axis", three), 1, TILE_HEIGHT, {"First", "Second", "Third"},
        few_of_three("*") && !fits_vtcm({{.x = "*", .type = QUint8}}));
  split(2008, Op("Concat", "Axis", first_input, second_join), 1, TILE_HEIGHT, {"First", "Second"},
        few_of_two("*"));

  // Of two graph inputs, on their way into the depth.
  rule(2000, Op("SpaceToDepth", LET("Join", Op("Concat", "Axis", first_input, second_input)), "Block"),
       few_of_two("Join"), Op("SpaceToDepth", like("Join", Op("Concat_s2d", "Axis", two)), "Block"));
  split(2008, Op("Concat_s2d", "Axis", two), 1, TILE_HEIGHT, {"First", "Second"});
  rule(2009, Op("Concat_s2d", "Axis", two), ALWAYS, Op("Concat", "Axis", two));

  // Of three, into a graph output.
  rule(2006, Op("*Output", LET("Join", Op("Concat", "Axis", three)), "Sel"),
       few_of_three("Join") && DIM("Join", 1) > TILE_HEIGHT,
       Op("*Output", like("Join", Op("Concat_out", "Axis", three)), "Sel"));
  split(2007, Op("Concat_out", "Axis", three), 1, TILE_HEIGHT, {"First", "Second", "Third"});
  rule(2008, Op("Concat_out", "Axis", three), ALWAYS, Op("Concat", "Axis", three));
}

}  // namespace

void concat_rules() {
  moves_numbers({"Concat"});
  lends_blocks({"Concat"});
  fewer_joins();
  moves_through_joins();
  windows();
  bands();
}

}  // namespace rules
