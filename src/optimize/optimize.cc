/*
 * Gives rewrite rules what they read and what they build with, inside a bound on memory. A match
 * has already filled bound_; conditions and replacements then look nodes up by tag and read
 * constants through Constraint. Replacement makes the new ops: its larger helpers go through
 * gen_node, which charges MemoryLimit before it adds a node. The two splitting helpers push a
 * range on splits_, call the rule's own maker, which finds that range by tag, and pop it again.
 * Failures are thrown, which ends the preparation of the graph.
 */
#include "include/optimize.h"

#include <unistd.h>

#include <atomic>
#include <cmath>

#include "include/concat_windows.h"
#include "include/log.h"
#include "include/rule_families.h"

using pelk::string_tag_t;

static std::atomic<unsigned> backend_features;
void set_backend_features(unsigned features) { backend_features = features; }
unsigned get_backend_features() { return backend_features; }

// A tile height of 0 in the options means unset, and the default of a fresh GraphOptions is taken
// instead.
optim_config::optim_config(Graph const& g)
    : vtcm_size(g.vtcm.size),
      tile_height(g.options.tile_height != 0 ? g.options.tile_height : GraphOptions().tile_height),
      disable_wide_croutons(pelk::tensor_wide_crouton_disabled(g)),
      disable_tall_croutons(pelk::tensor_tall_crouton_disabled(g)),
      fold_relu_flag(g.options.fold_relu_flag),
      kro_short_conv_flag(g.options.kro_short_conv_flag),
      relaxed_precision_flag(g.options.relaxed_precision_flag) {}

// ---- What rewriting may take

uint64_t MemoryLimit::usual_bytes() {
  // Asked once per process, at the first call. A machine with 16 GiB of memory allows a rewriting
  // 2 GiB.
  static uint64_t const all = uint64_t(sysconf(_SC_PHYS_PAGES)) * uint64_t(sysconf(_SC_PAGESIZE));
  return all / 8;
}

// The upper half of an id is a running number, so nodes that count from next_id upwards were made
// after this point.
MemoryLimit::MemoryLimit(Graph const& g, uint64_t bytes)
    : graph_(g), first_made_(g.next_id), most_(bytes), left_(bytes) {}

// Walks back from the highest id and stops at the first node that was there before, so the cost
// depends on what was made and not on the size of the graph. Nodes that have been removed
// meanwhile no longer count.
uint64_t MemoryLimit::bytes_in_use() const {
  uint64_t bytes = 0;
  for (auto at = graph_.opdefs.rbegin(); at != graph_.opdefs.rend() && at->first >> 32 >= first_made_; ++at) {
    OpDef const& def = *at->second.def;
    bytes += bytes_per_node + def.inputs.size() * bytes_per_input + def.const_data_len();
  }
  return bytes;
}

// left_ sinks with each request and ignores removals, so a real count is due only when it runs
// short. With a limit of 800 and 50 left, a request for 60 leads to a count: 300 in use leave 500,
// then 440. If 720 were in use, the 80 left would be under an eighth of the limit, and it throws
// although 60 would fit.
void MemoryLimit::take(uint64_t bytes) {
  if (bytes > left_) {
    // Without the min, use beyond the limit would wrap round to a huge remainder.
    left_ = most_ - std::min(bytes_in_use(), most_);
    bool const full = left_ < most_ / 8;  // else there would be a count for every few nodes
    if (full || bytes > left_) throw std::length_error("rewriting takes too much memory");
  }
  left_ -= bytes;
}

// ---- What a rule sees

namespace constraint_lib {

// Entries from n_bound_ on are left over from earlier matches and must not be read.
Constraint::Binding const* Constraint::find_binding(string_tag_t tag) const {
  for (Binding const& b : std::span(bound_).first(n_bound_))
    if (b.tag == tag) return &b;
  return nullptr;
}

OpRef Constraint::lookup(string_tag_t tag) const {
  if (Binding const* const b = find_binding(tag)) return b->node;
  log_line("tarsine/include/optimize:873:Parameter %s not found", tag.c_str());
  throw std::runtime_error("match parm not found");
}

OpDef const& Constraint::opdef(OpRef x) const {
  OpDef const* const def = graph.find(x);
  return def ? *def : throw std::out_of_range("no definition");
}

// The cast turns a negative index into a huge one, so a single comparison refuses both ends.
OpRef Constraint::input(OpRef x, int i) const {
  auto const& inputs = opdef(x).inputs;
  return uint32_t(i) < inputs.size() ? inputs[i] : throw std::range_error("bad INPUT_OF index");
}

// Searched from the back, so that of nested splits with the same tag the innermost counts. A range
// can be found only while the maker it was pushed for is running.
Split_Context Constraint::split(string_tag_t tag) const {
  for (auto at = splits_.rbegin(); at != splits_.rend(); ++at)
    if (at->first == tag) return at->second;
  throw std::out_of_range("map::at:  key not found");
}

// A scalar has just element 0 of row 0. Otherwise the two outer indices are fixed at 0, so those
// extents must not be empty either; ranks other than 0 and 4 count as unreadable.
static bool has_element(Tensor const& t, uint32_t row, uint32_t i) {
  if (t.rank() == 0) return row == 0 && i == 0;
  return t.rank() == 4 && t.dim(0) != 0 && t.dim(1) != 0 && row < t.dim(2) && i < t.dim(3);
}

std::optional<double> Constraint::const_element(OpRef x, int i, int row) const {
  OpDef const* const def = graph.find(x);
  Tensor const* const t = def ? def->get_tensor() : nullptr;
  if (!t || i < 0 || row < 0 || !has_element(*t, row, i)) return {};
  uint32_t const at[] = {0, 0, uint32_t(row), uint32_t(i)};
  void const* const element = t->element_addr(at);
  if (!element) return {};
  // From 2^24 on, floats skip integers: 16777217 would come back as 16777216. The double that is
  // returned holds any int32 exactly.
  if (t->get_dtype_intfc().dtype != DType::Int32) return t->interface()->read_float(element);
  int32_t exact;  // a float would round it
  std::memcpy(&exact, element, sizeof exact);
  return exact;
}

double Constraint::known_element(OpRef x, int i, int row) const {
  std::optional<double> const element = const_element(x, i, row);
  return element ? *element : throw std::range_error("operand is no constant of this size");
}

// NAN stands for a missing element and fails the comparisons, so it yields `otherwise`, as 2.5 or
// 3e9 do, while 3.0 gives 3. The range is checked before the cast, which would be undefined
// outside it.
int32_t Constraint::getconst_int(OpRef x, int i, int32_t otherwise) const {
  double const value = const_element(x, i).value_or(NAN);
  bool const whole = value >= INT32_MIN && value <= INT32_MAX && value == std::trunc(value);
  return whole ? int32_t(value) : otherwise;
}

// A missing element gives NAN, so ordered comparisons with the result are false.
float Constraint::getconst_float(OpRef x, int i) const { return float(const_element(x, i).value_or(NAN)); }

}  // namespace constraint_lib

// ---- What it makes

static bool moves_into_vtcm(string_tag_t op) {
  static string_tag_t const croutons = pelk::make_opname(rules::croutons.into),
                            flats = pelk::make_opname(rules::flats.into);
  return op == croutons || op == flats;
}
static bool moves_out_of_vtcm(string_tag_t op) {
  static string_tag_t const croutons = pelk::make_opname(rules::croutons.out_of),
                            flats = pelk::make_opname(rules::flats.out_of);
  return op == croutons || op == flats;
}

// Whether one is another form of the other, as "FloatConvLayer_relu" is of "FloatConvLayer".
static bool are_forms_of_one(string_tag_t a, string_tag_t b) {
  // Without the suffix gone, neither of "FloatConvLayer.tcm" and "FloatConvLayer_relu" would
  // contain the other.
  auto const stem = [](string_tag_t op) {
    std::string_view const name = pelk::without_package(op);
    return name.substr(0, name.size() - (name.ends_with(".tcm") ? 4 : 0));
  };
  return stem(a).find(stem(b)) != std::string_view::npos || stem(b).find(stem(a)) != std::string_view::npos;
}

// Which of the ops that a pattern has matched a new one stands for. So an op that changes places with the
// clamp or the slice behind it stays that of its client's node, and one that does a clamp as well is no
// clamp. What is new belongs to the root. So does a move out of VTCM: it moves the result.
static OpRef stands_for(Graph const& g, string_tag_t made, auto const& bound) {
  for (auto const& [tag, node] : bound) {
    // Matching binds inner ops under an empty tag, besides their own if they have one. An entry
    // with a tag may be a mere operand, which the new op doesn't stand for.
    bool const is_op = tag.empty() || node == bound[0].node;
    OpDef const* const op = is_op && !moves_out_of_vtcm(made) ? g.find(node) : nullptr;
    if (op && are_forms_of_one(op->name, made)) return node;
  }
  return bound[0].node;
}

// Rules of an earlier pass may have found that it need not move. That says nothing about new readers.
bool Replacement::still_moves(OpDef const& x, string_tag_t move) const {
  // The root is about to give way to the replacement; if that read the root, it could end up
  // reading itself.
  bool const is_replaced_now = x.id == bound_[0].node;
  return !x.has(opdef_flag_dead) && !is_replaced_now && (x.name == move || x.id.id >> 32 >= first_of_pass_);
}

// Moves into VTCM are shared: moves_ remembers the last one for each input and op name, with id 0
// for none yet. It is reused if it still moves and its output is the same; otherwise a new node
// takes its place in the table.
OpRef Replacement::gen_node(string_tag_t name, std::vector<OpRef> inputs, OpDef const& as) {
  OpRef* const move = moves_into_vtcm(name) ? &moves_[{inputs.at(0), name}] : nullptr;
  if (move && move->id != 0) {
    *move = graph.real_id(*move);
    OpDef const* const x = graph.find(*move);
    if (x && still_moves(*x, name) && pelk::compare_eq(x->output, as.output)) return *move;
  }
  // Charged first, so that nothing has been added to the graph when the limit throws. The inputs
  // are also moved away further down.
  memory.take_node(inputs.size());
  bool const is_for_match = as.id == bound_[0].node;  // else `as` tells whom it is for
  OpRef const id =
      graph.new_id(is_for_match ? stands_for(graph, name, std::span(bound_).first(n_bound_)) : as.id);
  graph.make_op_node(name, id, std::move(inputs), as.has_output() ? &as.output : nullptr);
  if (move) *move = id;
  return id;
}

// The key holds only the input and the encoding, the step size by its bits; compare_eq checks the
// rest of the output. `copy` stays a reference into copies_ while `make` runs and perhaps adds
// entries, so that container must not move its elements.
OpRef Replacement::copy_of(OpRef x, OpDef const& as, Make const& make) {
  OutputDef const& d = as.output;
  OpRef& copy = copies_[{x, d.zero_offset, std::bit_cast<uint32_t>(d.stepsize)}];
  if (copy.id != 0) copy = graph.real_id(copy);
  OpDef const* const known = graph.find(copy);
  bool const is_there = known && !known->has(opdef_flag_dead) && copy != bound_[0].node;
  return is_there && pelk::compare_eq(known->output, d) ? copy : copy = make(as);
}

OpRef Replacement::gen_Shape(OpDef const& as, QuickShape const& s) {
  return graph.gen_Shape(as, std::span(s.dims).first(std::min<size_t>(s.rank, s.dims.size())));
}

OpDef Replacement::immed_modifier(OpRef x, OpDef const& as, Like what) const {
  OutputDef const& d = outdef(x);
  return as.make_output_exemplar(what & like_shape ? &d : nullptr, what & like_type ? &d : nullptr);
}

OpDef Replacement::immed_WITH_MULTI_OUT(OpDef const& as, uint32_t outputs) const {
  // The number of outputs travels in zero_offset, which is therefore no encoding here.
  OutputDef const d = {.dtype = DType::Multi, .zero_offset = int32_t(outputs), .stepsize = 1};
  return as.make_output_exemplar(&d, &d);
}

// Makes the result in pieces along one axis and joins them. An extent of 10 with `most` 4 gives
// the ranges 0 to 3, 4 to 7 and 8 to 9; `make` gets an exemplar of the piece's size and finds its
// start through split().
OpRef Replacement::do_AUTOSPLIT(OpDef const& as, int axis, string_tag_t split, int32_t most,
                                Make const& make) {
  static string_tag_t const concat = pelk::make_opname("Concat");
  if (most < 1) throw std::range_error("split into empty pieces");
  if (size_t(axis) >= as.output.max_sizes.size()) throw std::range_error("split along no axis");
  uint32_t const total = as.output.max_sizes[axis];
  // A split into far too many pieces is refused here, before the first one is made.
  memory.take_nodes(total / most);
  // Counted as a double, since the product of four 32-bit extents can exceed 64 bits. Empty
  // extents count as 1.
  double elements = 1;
  for (int i = 0; i < 4; ++i) elements *= std::max(as.output.max_sizes[i], 1u);
  if (elements >= 0x1p32) throw std::length_error("split of a tensor that no memory holds");

  OpDef piece = as.make_output_exemplar(nullptr, nullptr);
  // Joins have their axis as input 0, and other code relies on that place.
  std::vector<OpRef> inputs = {graph.gen_Const_scalar_int32(as, axis)};
  for (uint32_t start = 0; start < total;) {
    uint32_t const size = std::min<uint32_t>(most, total - start);
    piece.output.max_sizes[axis] = size;
    splits_.push_back({split, {int32_t(start), int32_t(size), axis}});
    inputs.push_back(make(piece));
    splits_.pop_back();
    start += size;
  }
  return gen_node(concat, std::move(inputs), as);
}

OpRef Replacement::do_AUTOSPLIT_SLICE(OpDef const& as, OpRef x, OpRef start, OpRef size) {
  static string_tag_t const slice = pelk::make_opname("Slice_shape"),
                            padded_slice = pelk::make_opname("SlicePad_shape");
  QuickShape const from = QuickShape::of(outdef(start)), extents = QuickShape::of(outdef(size));
  // Where an op that already stands for this window is found, it is read directly and no slice is
  // made.
  if (std::optional<OpRef> const input = rules::input_that_is(*this, x, from, extents)) return *input;
  OutputDef const& image = outdef(x);
  OpDef const piece = as.make_output_exemplar(&outdef(size), &image);
  bool inside = true;
  // Added in 64 bits: a start near 2^32 would otherwise wrap round and seem to lie inside.
  for (uint32_t i = 0; i < from.rank; ++i)
    inside &= uint64_t(from.dims[i]) + extents.dims[i] <= image.max_sizes[i];
  if (inside) return gen_node(slice, {x, start, size}, piece);
  // A window may reach beyond the image, where all is 0.
  OpRef const zero = graph.gen_Const_scalar_int32(as, is_quantized(image.dtype) ? image.zero_offset : 0);
  return gen_node(padded_slice, {x, gen_Shape(as, {4}), start, size, zero}, piece);
}

// Cuts an operand to the current piece; a negative axis means that of the split. The range is held
// within the operand: of an extent of 10, a piece from 8 of size 4 takes 2, and one from 12 takes
// none. An axis beyond its rank leaves the operand whole.
OpRef Replacement::do_TYPICAL_SLICE(OpDef const& as, OpRef x, string_tag_t tag, int axis) {
  Split_Context const piece = split(tag);
  uint32_t const along = uint32_t(axis < 0 ? piece.dim : axis);
  QuickShape size = QuickShape::of(outdef(x));
  QuickShape start = {size.rank};
  if (along < size.rank) {
    uint32_t const extent = size.dims[along];
    start.dims[along] = std::min(uint32_t(piece.start), extent);
    size.dims[along] = std::min(uint32_t(piece.size), extent - start.dims[along]);
  }
  // A statement of its own, as C++ leaves the order of arguments open and the ids would depend on
  // it.
  OpRef const from = gen_Shape(as, start);
  return do_AUTOSPLIT_SLICE(as, x, from, gen_Shape(as, size));
}

// Makes another op like the subject, with its inputs and one more for each i from `from` up to but
// not including `to`. From 2 to 5 appends three, made with the starts 2, 3 and 4.
OpRef Replacement::do_OP_ITER(OpDef const& as, OpRef subject, string_tag_t split, int from, int to,
                              Make const& make) {
  if (from < 0) throw std::range_error("bad start index in OP_ITER");
  if (to > from) memory.take_nodes(to - from);
  OpDef const& op = opdef(subject);
  std::vector<OpRef> inputs = op.inputs;
  for (int i = from; i < to; ++i) {
    splits_.push_back({split, {i, 1, 0}});
    inputs.push_back(make(as));
    splits_.pop_back();
  }
  OpRef const all = gen_node(op.name, std::move(inputs), as);
  // A subject that this same replacement made was just a template and may go. An older sink is
  // kept: having no readers is normal for it. This comes last, because `op` refers to the subject.
  bool const made_for_this = subject.id >> 32 >= first_new_;
  if (made_for_this || !op.has(opdef_flag_sink)) graph.delete_opdef_if_no_refs(subject);
  return all;
}
