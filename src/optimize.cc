/*
 * Gives rewrite rules their view of a matched graph and the means to build what replaces the
 * match. Constraint resolves tags to nodes, reads constants and finds the current piece of a
 * split; Replacement adds nodes and runs the makers that build one piece after another. Both work
 * with the stack splits_: a loop pushes an entry, updates it before each call of its maker and
 * pops it at the end. Limits on nodes and constant bytes turn endless rewriting into an exception.
 */
#include "include/optimize.h"

#include "include/log.h"

using pelk::string_tag_t;

// A tile_height of 0 in the options counts as not set and becomes 8.
optim_config::optim_config(Graph const& g)
    : vtcm_size(g.vtcm.size),
      tile_height(g.options.tile_height ? g.options.tile_height : 8),
      disable_wide_croutons(g.options.disable_wide_croutons),
      disable_tall_croutons(g.options.disable_tall_croutons),
      fold_relu_flag(g.options.fold_relu_flag),
      kro_short_conv_flag(g.options.kro_short_conv_flag),
      relaxed_precision_flag(g.options.relaxed_precision_flag) {}

// ---- What a rule sees

namespace constraint_lib {

OpRef Constraint::lookup(string_tag_t tag) const {
  for (binding const& b : std::span(bound_).first(n_bound_))
    if (b.tag == tag) return b.node;
  log_line("tarsine/include/optimize:873:Parameter %s not found", tag.c_str());
  throw std::runtime_error("match parm not found");
}

OpDef const& Constraint::opdef(OpRef x) const {
  OpDef const* const def = graph.find(x);
  return def ? *def : throw std::out_of_range("no definition");
}

OpRef Constraint::input(OpRef x, int i) const {
  auto const& inputs = opdef(x).inputs;
  // The cast turns a negative index into a huge one, so a single comparison refuses both ends.
  return uint32_t(i) < inputs.size() ? inputs[i] : throw std::range_error("bad INPUT_OF index");
}

Split_Context const& Constraint::split(string_tag_t tag) const {
  // Searches from the innermost split outwards, so a nested split hides an outer one of the same
  // tag.
  for (auto at = splits_.rbegin(); at != splits_.rend(); ++at)
    if (at->first == tag) return at->second;
  throw std::out_of_range("no such split");
}

// Reads element [0, 0, row, i] of a constant of rank 4, or the single number of rank 0 at i = 0
// and row = 0. Other ranks, places outside and nodes without a tensor give nothing.
std::optional<double> Constraint::const_element(OpRef x, int i, int row) const {
  OpDef const* const def = graph.find(x);
  Tensor const* const t = def ? def->get_tensor() : nullptr;
  if (!t || i < 0 || row < 0) return {};
  bool const there = t->rank() == 0 ? i == 0 && row == 0
                                    : t->rank() == 4 && uint32_t(row) < t->dim(2) && uint32_t(i) < t->dim(3);
  if (!there || (t->rank() == 4 && (t->dim(0) == 0 || t->dim(1) == 0))) return {};
  uint32_t const at[] = {0, 0, uint32_t(row), uint32_t(i)};
  void const* const element = t->element_addr(at);
  if (!element) return {};
  // Int32 is copied out exactly, because a float would turn 16777217 into 16777216.
  if (t->get_dtype_intfc().dtype != DType::Int32) return t->interface()->read_float(element);
  int32_t exact;
  return std::memcpy(&exact, element, 4), exact;
}

// INT32_MIN stands for "no whole number here": 7.0 gives 7, but 2.5, NaN or a missing element
// gives INT32_MIN. A constant that really holds INT32_MIN looks the same.
int32_t Constraint::getconst_int(OpRef x, int i) const {
  double const value = const_element(x, i).value_or(NAN);
  bool const whole = value >= INT32_MIN && value <= INT32_MAX && value == std::trunc(value);
  return whole ? int32_t(value) : INT32_MIN;
}

float Constraint::getconst_float(OpRef x, int i) const { return float(const_element(x, i).value_or(NAN)); }

}  // namespace constraint_lib

// ---- What it makes

void Replacement::charge(uint64_t bytes) {
  charged_ += bytes;
  if (charged_ > 1 << 30) throw std::length_error("constants without measure");
}

OpRef Replacement::gen_node(string_tag_t name, std::vector<OpRef> inputs, OpDef const& as) {
  // Rules that keep matching each other's results end here.
  if (graph.opdefs.size() > most_nodes_) throw std::length_error("rewriting does not end");
  OpRef const id = graph.new_id(as.id);
  graph.make_op_node(name, id, std::move(inputs), as.has_output() ? &as.output : nullptr);
  return id;
}

// Bit 1 of the mask takes the sizes from x, bit 2 its dtype and encoding; what is not taken stays
// as in `as`.
OpDef Replacement::immed_modifier(OpRef x, OpDef const& as, int mask) const {
  OutputDef const& d = outdef(x);
  return as.make_output_exemplar(mask & 1 ? &d : nullptr, mask & 2 ? &d : nullptr);
}

OpDef Replacement::immed_WITH_MULTI_OUT(OpDef const& as, uint32_t outputs) const {
  // The number of outputs travels in zero_offset, so order() tells nodes with different counts
  // apart.
  OutputDef const d = {0, DType::Multi, {}, int32_t(outputs), 1};
  return as.make_output_exemplar(&d, &d);
}

OpRef Replacement::do_AUTOSPLIT(OpDef const& as, int axis, string_tag_t split, uint32_t most,
                                Make const& make) {
  if (most == 0) throw std::range_error("split into pieces of 0");
  uint32_t const total = as.output.max_sizes.at(axis);
  if (total / most > most_nodes_) throw std::length_error("split into pieces without end");
  OpDef piece = as.make_output_exemplar(nullptr, nullptr);
  std::vector<OpRef> pieces = {graph.gen_Const_scalar_int32(as, axis)};
  splits_.emplace_back(split, Split_Context());
  // A total of 10 with at most 4 gives pieces at 0, 4 and 8 of sizes 4, 4 and 2.
  for (uint32_t at = 0, n; at < total; at += n) {
    piece.output.max_sizes[axis] = n = std::min(most, total - at);
    // The entry is fetched anew each time, as make may push splits of its own and move the stack's
    // storage.
    splits_.back().second = {int32_t(at), int32_t(n), axis};
    pieces.push_back(make(piece));
  }
  splits_.pop_back();
  return gen_node("Concat", std::move(pieces), as);
}

OpRef Replacement::do_AUTOSPLIT_SLICE(OpDef const& as, OpRef x, OpRef start, OpRef size) {
  static string_tag_t const slice = pelk::make_opname("Slice_shape");
  return gen_node(slice, {x, start, size}, as.make_output_exemplar(&outdef(size), &outdef(x)));
}

OpRef Replacement::do_TYPICAL_SLICE(OpDef const& as, OpRef x, string_tag_t split, int axis) {
  Split_Context const& piece = this->split(split);
  uint32_t const i = uint32_t(axis < 0 ? piece.dim : axis), rank = std::min(outdef(x).rank, 8u);
  std::array<uint32_t, 8> start = {}, size = outdef(x).max_sizes;
  if (i < rank) {
    // Clamping start first keeps the subtraction below from wrapping. With 10 elements, a piece at
    // 8 of size 4 becomes 8 and 2, and one at 12 becomes 10 and 0.
    start[i] = std::min(uint32_t(piece.start), size[i]);
    size[i] = std::min(uint32_t(piece.size), size[i] - start[i]);
  }
  OpRef const from = gen_Shape(as, std::span(start).first(rank));
  return do_AUTOSPLIT_SLICE(as, x, from, gen_Shape(as, std::span(size).first(rank)));
}

OpRef Replacement::do_OP_ITER(OpDef const& as, OpRef subject, string_tag_t split, int from, int to,
                              Make const& make) {
  if (from < 0) throw std::range_error("bad start index in OP_ITER");
  OpDef const& op = opdef(subject);
  std::vector<OpRef> inputs = op.inputs;
  splits_.emplace_back(split, Split_Context());
  for (int i = from; i < to; ++i) {
    splits_.back().second = {i, 1, 0};
    inputs.push_back(make(as));
  }
  splits_.pop_back();
  OpRef const all = gen_node(op.name, std::move(inputs), as);
  bool const is_new = subject.id >> 32 >= first_new_;  // made only for this
  // An older sink stays, since having no readers is normal for it. op may be gone after this, so
  // its name is used before.
  if (is_new || !op.has(opdef_flag_sink)) graph.delete_opdef_if_no_refs(subject);
  return all;
}
