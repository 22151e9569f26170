// Encodings in rules: when one may stand for another, and who makes a tensor in which.
#include <bit>
#include <set>

#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "src/optimize/passes.h"

using pelk::string_tag_t;

namespace rules {

// The list is copied into the condition, so callers may pass a temporary one.
Cond has_type(Ref x, std::vector<DType> const& one_of) {
  return [=](Context c) { return std::ranges::count(one_of, c.outdef(x(c)).dtype) != 0; };
}
Cond has_codes(Ref x) {
  return [=](Context c) { return is_quantized(c.outdef(x(c)).dtype); };
}

// Without codes the stored zero_offset is not looked at and 0 is used instead.
Int zero_in(Ref x) {
  return [coded = has_codes(x), zero = ZERO_OFFSET(x)](Context c) { return coded(c) ? zero(c) : 0; };
}

static bool has_unsigned_codes(OutputDef const& d) { return d.dtype == QUint8 || d.dtype == QUInt16; }

static bool same_numbers(OutputDef const& a, OutputDef const& b) {
  // Equal bits let a NaN step match itself; equal values let 0.0 match -0.0.
  bool const same_bits = std::bit_cast<uint32_t>(a.stepsize) == std::bit_cast<uint32_t>(b.stepsize);
  return (same_bits || a.stepsize == b.stepsize) && a.zero_offset == b.zero_offset;
}

// `to` has unsigned codes.
static bool nearly_same_numbers(OutputDef const& from, OutputDef const& to) {
  // Steps of 0.1004 and 0.1 have a ratio of 1.004, near enough for QUint8 but not for QUInt16. The
  // zero offsets must agree exactly in either case.
  auto const [least, most] = to.dtype == QUint8 ? std::pair(0.995f, 1.005f) : std::pair(0.99995f, 1.00005f);
  float const ratio = from.stepsize / to.stepsize;
  return same_numbers(from, to) || (from.zero_offset == to.zero_offset && ratio > least && ratio < most);
}

// The numbers from the first code to the last.
static std::pair<double, double> range_of(OutputDef const& d) {
  // For QUint8 with zero 128 and step 0.1 this gives -12.8 to 12.7.
  auto const [first, last] = codes_of(d.dtype);
  auto const number = [&](int64_t code) { return double(code - d.zero_offset) * d.stepsize; };
  return {number(first), number(last)};
}

// The number 0 has the code zero_offset, so it can be expressed only if that is one of the codes.
bool has_zero(OutputDef const& d) {
  auto const [first, last] = codes_of(d.dtype);
  return !is_quantized(d.dtype) || (d.zero_offset >= first && d.zero_offset <= last);
}

// Widens the range of x just until it includes 0, keeping the far end. With zero -45, step 0.1 and
// last 255, the numbers 4.5 to 30 become 0 to 30: zero 0 and step 0.1 * 300 / 255. A zero of 300
// mirrors this, with the new zero at 255. The result passes has_zero(), so the rule does not
// repeat on it.
void needs_zero(int priority, Tree op, Tag x, Cond when) {
  Int const zero = ZERO_OFFSET(x), last = INT(IF(DTYPE(x) == QUint8, UINT8_MAX, UINT16_MAX));
  Real const step = STEPSIZE(x) * FLOAT(IF(zero < 0, last - zero, zero)) / FLOAT(last);
  Tree const with_zero = shaped(x, encoded(DTYPE(x), INT(IF(zero < 0, 0, last)), step, Op("Requantize", x)));
  rule(priority, op, has_unsigned_codes(x) && !has_zero(x) && when, with(op, x, with_zero));
}

Cond has_room_in_sums(Ref bias, Real more, Real step) {
  return [=](Context c) {
    OpDef const& b = c.opdef(bias(c));
    auto const* const codes = static_cast<std::byte const*>(b.const_data_ptr());
    // Bias and `more` together may take up 2^30 steps, half of what a signed 32-bit sum can hold
    // on either side.
    double const room = 0x1p30 * double(step(c)) - std::abs(double(more(c)));
    for (size_t i = 0; i < b.const_data_len(); i += element_size(b.output.dtype))
      if (std::abs(b.get_tensor()->interface()->read_float(codes + i)) > room) return false;
    // Still needed after the loop: an empty bias never enters it, and a NaN room fails no
    // comparison there.
    return room >= 0;
  };
}

// Types without codes are compared by dtype alone; their step and zero offset don't matter.
bool same_encoding(OutputDef const& a, OutputDef const& b) {
  return a.dtype == b.dtype && (!is_quantized(a.dtype) || same_numbers(a, b));
}

Cond requantize_needed(Ref x) {
  return [=](Context c) {
    OpDef const& op = c.opdef(x(c));
    return has_unsigned_codes(op.output) && !op.inputs.empty() &&
           !nearly_same_numbers(c.outdef(op.inputs[0]), op.output);
  };
}

// Tells whether the codes already end where the clamp would cut, give or take half a step. QUint8
// with zero 0 and step 0.1 ends at 25.5, so a max of 25.45 or more and a min of 0.05 or less
// change nothing. The test of the step also turns away NaN.
static bool clamps_to(OutputDef const& d, double min, double max) {
  if (!is_quantized(d.dtype) || !(d.stepsize > 0)) return false;
  auto const [least, most] = range_of(d);
  double const rounding = d.stepsize / 2;
  return min <= least + rounding && max >= most - rounding;
}

Cond clamped_by_encoding(Ref x, Real min, Real max) {
  return [=](Context c) { return clamps_to(c.outdef(x(c)), min(c), max(c)); };
}

Tree clamped_in_encoding(Real min, Real max, Recipe t) {
  return [=](Replacement& r, OpDef const& as) {
    // The clamp op disappears, so its limits are noted under the encoding. requantized() asks for
    // them before it changes that encoding.
    r.clamps.add(as.output, min(r), max(r));
    return t.build(r, as);
  };
}
void drop_clamp(int priority, Tree clamp, Real min, Real max, Cond when, Recipe instead, uint32_t flags) {
  Tree const& clamped = clamp.operands()[0];
  // An op matched under the clamp must have no other reader; a plain operand needs no such test.
  Cond const alone = clamped.kind == Tree::Kind::op ? has_single_consumer(clamped.tag) : ALWAYS;
  rule(priority, clamp, when && alone && clamped_by_encoding("*", min, max),
       clamped_in_encoding(min, max, instead), flags);
}

bool can_stand_for(OutputDef const& a, OutputDef const& b) {
  return a.dtype == b.dtype && has_unsigned_codes(b) ? nearly_same_numbers(a, b) : same_encoding(a, b);
}
Cond can_stand_for(Ref x, Ref y) {
  return [=](Context c) { return can_stand_for(c.outdef(x(c)), c.outdef(y(c))); };
}

// True gives callers leave to have the op built again with another output encoding. Constants, ops
// flagged no_fold, outputs and the names listed here are excluded.
bool op_not_in_special_output_list(OpDef const& op) {
  static std::set<std::string_view> const special = {"TKA_Argmax",
                                                     "TKA_Argmin",
                                                     "TKA_Cast",
                                                     "TKA_ElementWiseEqual",
                                                     "TKA_ElementWiseNotEqual",
                                                     "TKA_ElementWiseGreater",
                                                     "TKA_ElementWiseGreaterEqual",
                                                     "TKA_ElementWiseLess",
                                                     "TKA_ElementWiseLessEqual",
                                                     "TKA_ResizeNearestNeighbor",
                                                     "TKA_ResizeBilinear",
                                                     "TKA_Split",
                                                     "TKA_TopK"};
  constexpr uint16_t constant_or_output = opdef_flag_const | opdef_flag_no_fold | opdef_flag_out;
  return !(op.flags & constant_or_output) && !special.contains(without_package(op.name));
}

// What the families have entered.
using Names = std::set<string_tag_t>;
// Created on first use and never destroyed, so it can be filled and asked at any time, even during
// static initialization or at exit.
static Names& ops_with_fixed_encoding() {
  static auto& names = *new Names;
  return names;
}
static Names& ops_that_move_numbers() {
  static auto& names = *new Names;
  return names;
}
static void enter(Names& names, std::initializer_list<std::string_view> ops) {
  for (std::string_view const op : ops) names.insert(pelk::make_opname(op));
}
void fixed_encoding(std::initializer_list<std::string_view> ops) { enter(ops_with_fixed_encoding(), ops); }
bool has_fixed_encoding(string_tag_t op) { return ops_with_fixed_encoding().contains(op); }
// A list enters names, while the overload below, with a single tag, asks for one.
void moves_numbers(std::initializer_list<std::string_view> ops) { enter(ops_that_move_numbers(), ops); }
bool moves_numbers(string_tag_t op) { return ops_that_move_numbers().contains(op); }

void requantize_behind(Tree const& op) {
  Tag const in = op.operands()[0].tag;
  // Differences within the tolerance of can_stand_for() are left alone.
  rule(2015, op, has_codes(in) && has_codes("*") && !can_stand_for(in, "*"), typed(in, op));
}

// Whether anything comes of a node. What only replaced ops have read is still there until the next clean-up.
static bool is_needed(Graph const& g, OpDef const& op, int depth = 3) {
  if (op.has(opdef_flag_dead)) return false;
  // When the depth is used up, the node counts as needed, which errs on the side of keeping the
  // encoding its readers expect.
  if (!op.has_output() || depth == 0) return true;
  return std::ranges::any_of(g.opdefs.at(op.id.id).consumers, [&](uint64_t id) {
    OpDef const* const reader = g.find({id});
    return reader && is_needed(g, *reader, depth - 1);
  });
}

// Whether somebody reads x who does not want it in the encoding of `like`.
static bool serves_others(Replacement const& r, OpRef x, OutputDef const& like) {
  return std::ranges::any_of(r.graph.opdefs.at(x.id).consumers, [&](uint64_t id) {
    OpDef const* const reader = r.graph.find({id});
    // A reader that only moves numbers and already has the wanted encoding is no obstacle; usually
    // it is the node that asks.
    return reader && !(moves_numbers(reader->name) && same_numbers(reader->output, like)) &&
           is_needed(r.graph, *reader);
  });
}

// Gives x with the step and zero offset of `like`, keeping its own dtype. The producer is built
// again in the new encoding if possible, which saves a conversion; otherwise a "Requantize"
// follows x.
OpRef requantized(Replacement& r, OpRef x, OutputDef const& like) {
  OpDef const& op = r.opdef(x);
  OutputDef d = op.output;
  if (same_numbers(d, like)) return x;
  d.zero_offset = like.zero_offset;
  d.stepsize = like.stepsize;
  return r.copy_of(x, op.make_output_exemplar(nullptr, &d), [&](OpDef const& as) {
    bool const can_change = op_not_in_special_output_list(op) && !has_fixed_encoding(op.name);
    // A clamp to 0..6 dropped for QUint8 with step 6/255 would be lost at step 0.1, which reaches
    // 25.5. Then x must keep its encoding and be converted afterwards.
    if (!can_change || serves_others(r, x, d) || !r.clamps.outlasts(op.output, d))
      return r.gen_node("Requantize", {x}, as);
    // The limits now also hold for the new encoding, so a later change is checked against them as
    // well.
    r.clamps.pass_on(op.output, d);
    return r.gen_node(op.name, op.inputs, as);
  });
}

Cond producer_requant_differs(Ref x) {
  return [=](Context c) {
    OpDef const& op = c.opdef(x(c));
    if (!has_unsigned_codes(op.output) || op.inputs.empty()) return false;
    OpDef const& in = c.opdef(op.inputs[0]);
    // Compares exactly, without the tolerance of can_stand_for(), so small differences are folded
    // too.
    return in.output.dtype == op.output.dtype && op_not_in_special_output_list(in) &&
           !same_encoding(in.output, op.output);
  };
}

OpRef fold_requant_into_producer(Replacement& r, OpDef const& op) {
  std::vector<OpRef> inputs = op.inputs;
  // Afterwards input and output agree in encoding, so producer_requant_differs() no longer holds
  // for the new node.
  inputs.at(0) = requantized(r, inputs.at(0), op.output);
  return r.gen_node(op.name, inputs, op);
}

}  // namespace rules

// ---- Clamps that encodings stand for

EncodedClamps::Key EncodedClamps::key(OutputDef const& d) {
  // The step goes in as bits, which keeps the key well ordered even for NaN. Limits belong to an
  // encoding, not a node, so all nodes with the same encoding share them.
  return {d.dtype, d.zero_offset, std::bit_cast<uint32_t>(d.stepsize)};
}

EncodedClamps::Limits const* EncodedClamps::find(OutputDef const& d) const {
  if (clamps_.empty() || !is_quantized(d.dtype)) return nullptr;
  auto const at = clamps_.find(key(d));
  return at == clamps_.end() ? nullptr : &at->second;
}

void EncodedClamps::add(OutputDef const& encoding, float min, float max) {
  auto const [at, is_new] = clamps_.try_emplace(key(encoding), Limits{min, max});
  // A second clamp narrows the first: 0..6 and then -1..4 leaves 0..4, so that a new encoding has
  // to satisfy both.
  if (!is_new) at->second = {std::max(at->second.min, min), std::min(at->second.max, max)};
}

bool EncodedClamps::outlasts(OutputDef const& from, OutputDef const& to) const {
  Limits const* const limits = find(from);
  // Without a noted clamp any encoding will do, and so will the same one.
  return !limits || key(from) == key(to) || rules::clamps_to(to, limits->min, limits->max);
}

void EncodedClamps::pass_on(OutputDef const& from, OutputDef const& to) {
  // The limits are passed by value, so an insertion by add() can't disturb them.
  if (Limits const* const limits = find(from)) add(to, limits->min, limits->max);
}
