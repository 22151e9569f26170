// The definitions of a graph and the tables around them: who reads whom, what replaced what, which constants
// there are.
#include <algorithm>

#include "include/graph.h"
#include "include/log.h"

using pelk::OpDef_ConstBase;

// Null also for an id that has an entry only because others read it, its node not being there yet.
OpDef* Definitions::find(OpRef id) const {
  auto const at = opdefs_.find(id.id);
  return at == opdefs_.end() ? nullptr : at->second.def.get();
}

// Follows aliases to their end: with 5 -> 7 and 7 -> 9, 5 gives 9. The last lookup has to find
// nothing, so a chain of up to 199 aliases works; a longer one counts as a loop.
OpRef Definitions::real_id(OpRef id) const {
  constexpr int most_lookups = 200;
  for (int i = 0; i < most_lookups; ++i) {
    auto const alias = aliases_.find(id.id);
    if (alias == aliases_.end()) return id;
    id = {alias->second};
  }
  throw std::runtime_error("alias loop");
}

size_t Definitions::num_consumers_of(OpRef id) const { return opdefs_.at(id.id).consumers.size(); }

// Takes the node over and enters it as a consumer of its inputs. The entry may be there already,
// made by an earlier node that reads this id; only one with a definition is a duplicate.
GraphStatus Definitions::op_node_insert(std::unique_ptr<OpDef> def) {
  uint64_t const id = def->id.id;
  OpDefPtr& entry = opdefs_[id];
  if (entry.def) {
    log_line("tarsine/src/graph:3953:id %llx already in graph", id + 0ull);
    return status::bad_id;
  }
  ordering_.clear();
  entry.def = std::move(def);
  bool hanging = false;
  for (OpRef const input : entry.def->inputs) {
    auto at = opdefs_.find(input.id);
    if (at == opdefs_.end() && graph_.state() == Graph::construction)
      at = opdefs_.try_emplace(input.id);  // comes later
    if (at != opdefs_.end()) {
      at->second.consumers.insert(id);
    } else {
      log_line("tarsine/src/graph:3979:tried to add hanging ref %llX to %llX", input.id + 0ull, id + 0ull);
      // The loop goes on, so that each hanging input gets its line in the log and the others still
      // learn of their consumer. The node stays in the table although an error is returned.
      hanging = true;
    }
  }
  return hanging ? status::error : 0;
}

void Definitions::make_op_node(pelk::string_tag_t name, OpRef id, std::vector<OpRef> inputs,
                               OutputDef const* out) {
  if (id.id == 0) log_line("tarsine/src/graph:3930:trying to use zero OpId");
  if (id.id == 0 || failed(op_node_insert(std::make_unique<OpDef>(graph_, id, name, std::move(inputs), out))))
    throw std::runtime_error("make_op_node failed");
}

// ---- Constants

GraphStatus Definitions::internal_const_node(OpRef id, OutputDef const& d, void const* data, size_t bytes) {
  if (id.id == 0) {
    log_line("tarsine/src/graph:4005:can't add node with zero id");
    return status::bad_id;
  }
  if (opdefs_.contains(id.id)) {
    log_line("tarsine/src/graph:4012:id %llx already in graph", id.id + 0ull);
    return status::bad_id;
  }
  return op_node_insert(pelk::make_constant(graph_, id, d, data, bytes));
}

namespace {

// The high words of ids that follow from the content, so that equal constants are made once. The low word is
// a scalar's bits or a shape's hash.
constexpr uint64_t float_scalar_kind = 4097, int_scalar_kind = 4098, shape_kinds[] = {4099, 4100, 4101};

// A constant that somebody asks for.
struct Wanted {
  OutputDef const& output;
  void const* data;
  size_t bytes;

  bool is_shape() const { return !data || bytes == 0; }
  bool is_scalar() const { return data && bytes == 4 && output.rank == 0; }

  uint32_t shape_hash() const {
    uint32_t hash = 11111111;
    // Wraps at 32 bits, so different shapes can meet in one hash; is() tells them apart.
    for (uint32_t const dim : output.dims()) hash = hash * 16789795 + dim;
    return hash;
  }
  uint32_t scalar_bits() const {
    uint32_t bits;
    // Copied because data need not be aligned. The bits decide, not the value, so 0.0 and -0.0 get
    // different ids.
    std::memcpy(&bits, data, sizeof bits);
    return bits;
  }
  // Of a shape or a scalar: whether a node will do.
  bool is(OpDef const& node) const {
    if (!node.has(opdef_flag_constbase) || node.output.rank != output.rank) return false;
    if (is_shape()) return !node.get_tensor() && std::ranges::equal(node.output.dims(), output.dims());
    return node.get_tensor() && node.output.dtype == output.dtype &&
           std::memcmp(node.const_data_ptr(), data, bytes) == 0;
  }
};

// Whether the constant is under this id now: it was there before, or the id was free.
bool share(Definitions& g, OpRef id, Wanted const& c) {
  // A queued node is not shared again, even when its content fits; the caller then has to use
  // another id.
  if (OpDef const* const there = g.find(id)) return !there->has(opdef_flag_queued) && c.is(*there);
  return !failed(g.internal_const_node(id, c.output, c.data, c.bytes));
}

OpRef make_unshared(Definitions& g, OpDef const& ref, Wanted const& c) {
  OpRef const id = g.new_id(ref.id);
  if (failed(g.internal_const_node(id, c.output, c.data, c.bytes))) throw std::runtime_error("id is not new");
  return id;
}

OpRef make_scalar(Definitions& g, OpDef const& ref, uint64_t kind, Wanted const& c) {
  // The kind fills the high word and the bits the low one: int32 7 gets 4098 << 32 | 7. An
  // unshared node is made only where that id cannot be used.
  OpRef const id = {kind << 32 | c.scalar_bits()};
  return share(g, id, c) ? id : make_unshared(g, ref, c);
}

OpRef make_shape(Definitions& g, OpDef const& ref, Wanted const& c) {
  // Shapes with the same hash spread over three ids: the second one fails is() under 4099 and goes
  // to 4100. A fourth gets an id from new_id().
  for (uint64_t const kind : shape_kinds)
    if (OpRef const id = {kind << 32 | c.shape_hash()}; share(g, id, c)) return id;
  return make_unshared(g, ref, c);
}

OutputDef vector_def(DType type, size_t rows, size_t n, float step = 0) {
  // 12 elements in 4 rows give {1, 1, 4, 3}. n has to be a multiple of rows, as the division drops
  // a remainder.
  return {4, type, {1, 1, uint32_t(rows), uint32_t(n / rows)}, 0, step};
}

}  // namespace

OpRef Definitions::gen_Const_int32_common(OpDef const& ref, OutputDef const& d, void const* data,
                                          size_t bytes) {
  Wanted const c = {d, data, bytes};
  // Zero bytes are enough to count as a shape, so an empty gen_Const_int32_vec() ends up as the
  // shape {1, 1, 1, 0}.
  if (c.is_shape()) return make_shape(*this, ref, c);
  return c.is_scalar() ? make_scalar(*this, ref, int_scalar_kind, c) : make_unshared(*this, ref, c);
}

OpRef Definitions::gen_Const_float_common(OpDef const& ref, OutputDef const& d, void const* data,
                                          size_t bytes) {
  Wanted const c = {d, data, bytes};
  return c.is_scalar() ? make_scalar(*this, ref, float_scalar_kind, c) : make_unshared(*this, ref, c);
}

OpRef Definitions::gen_Shape(OpDef const& ref, std::span<uint32_t const> dims) {
  OutputDef d = {uint32_t(dims.size() > OutputDef::most_dims ? 1 : dims.size()), DType::Int32};
  std::copy_n(dims.begin(), d.rank, d.max_sizes.begin());
  return gen_Const_int32_common(ref, d, nullptr, 0);
}

OpRef Definitions::gen_Const_scalar_int32(OpDef const& ref, int32_t v) {
  return gen_Const_int32_common(ref, {0, DType::Int32, {1, 1, 1, 1}}, &v, sizeof v);
}
OpRef Definitions::gen_Const_scalar_float(OpDef const& ref, float v) {
  return gen_Const_float_common(ref, {0, DType::Float32, {1, 1, 1, 1}}, &v, sizeof v);
}
OpRef Definitions::gen_Const_int32_vec(OpDef const& ref, std::span<int32_t const> v) {
  return gen_Const_int32_common(ref, vector_def(DType::Int32, 1, v.size()), v.data(), v.size_bytes());
}
OpRef Definitions::gen_Const_int32_vec4(OpDef const& ref, std::span<int32_t const> v) {
  return gen_Const_int32_common(ref, vector_def(DType::Int32, 4, v.size()), v.data(), v.size_bytes());
}
OpRef Definitions::gen_Const_float_vec(OpDef const& ref, std::span<float const> v) {
  return gen_Const_float_common(ref, vector_def(DType::Float32, 1, v.size()), v.data(), v.size_bytes());
}
// How often comes from a client's extents, and costs it nothing.
template <class T> static std::vector<T> repeated(T value, uint32_t n) {
  constexpr uint32_t most = 1 << 22;
  if (n > most) throw std::length_error("a constant has too many equal elements");
  return std::vector<T>(n, value);
}
OpRef Definitions::gen_Const_1D_array_int32(OpDef const& ref, int32_t value, uint32_t n) {
  std::vector const all = repeated(value, n);
  return gen_Const_int32_common(ref, vector_def(DType::Int32, 1, n, 1), all.data(), n * sizeof value);
}
OpRef Definitions::gen_Const_1D_array_float(OpDef const& ref, float value, uint32_t n) {
  std::vector const all = repeated(value, n);
  return gen_Const_float_common(ref, vector_def(DType::Float32, 1, n, 1), all.data(), n * sizeof value);
}

// Looks for an equal constant by hash and then by content. If a live one is found, its id is
// returned and the new node is destroyed with def; else the new one enters both the graph and the
// table. Callers must go by the returned id, not by that of the node they passed.
OpRef Definitions::try_reduce_const(std::unique_ptr<OpDef_ConstBase> def) {
  OpDef_ConstBase& constant = *def;
  uint32_t const hash = constant.content_hash();
  auto const equal = [&](OpDef_ConstBase const& other) {
    return OpDef_ConstBase::compare(constant, other) == 0;
  };
  if (OpDef_ConstBase const* const known = constants_.find(hash, equal)) {
    if (!known->has(opdef_flag_dead)) return known->id;
    // The dead one has to leave the table first, or the new constant would stand beside an equal
    // one.
    constants_.erase(hash, *known);
  }
  if (failed(op_node_insert(std::move(def)))) throw std::runtime_error("id is not new");
  constant.flags |= opdef_flag_in_const_table;
  constants_.insert(hash, constant);
  return constant.id;
}

// ---- Replacing

namespace {

// Puts `to` wherever `from` stands among the inputs of a node; false where it stands nowhere. A node with
// thousands of inputs may have each replaced in turn, so it gets an index of them.
bool replace_input(OpDefPtr& node, OpRef from, OpRef to) {
  constexpr size_t most_to_search = 256;
  std::vector<OpRef>& inputs = node.def->inputs;
  if (inputs.size() <= most_to_search) {
    auto const first = std::find(inputs.begin(), inputs.end(), from);
    std::replace(first, inputs.end(), from, to);
    return first != inputs.end();
  }
  // Made at the first replacement in a long list and kept after that, so inputs and index have to
  // change together. A multimap, because one node may be read at several places.
  if (!node.input_places) {
    node.input_places = std::make_unique<std::multimap<OpRef, uint32_t>>();
    for (uint32_t i = 0; i < inputs.size(); ++i)
      node.input_places->emplace_hint(node.input_places->end(), inputs[i], i);
  }
  bool found = false;
  // Takes one place of `from` at a time and files it under `to`. The loop ends only because the
  // two differ, which remap_id() sees to.
  while (auto place = node.input_places->extract(from)) {
    inputs[place.mapped()] = to;
    place.key() = to;
    node.input_places->insert(node.input_places->end(), std::move(place));
    found = true;
  }
  return found;
}

// Lets one consumer read another node; false where it did not read `from`.
bool redirect(IdMap<OpDefPtr>& opdefs, uint64_t consumer, OpRef from, OpRef to) {
  auto const at = opdefs.find(consumer);
  if (at == opdefs.end() || !at->second.def) {
    log_line("tarsine/src/graph:4094:node %llx not found in remap_id", consumer + 0ull);
    return false;
  }
  if (!replace_input(at->second, from, to)) return false;
  // A memo says through on_remap() whether it may stay after the change; one that says no is
  // destroyed.
  std::erase_if(at->second.memos, [&](auto const& memo) { return !memo->on_remap(from, to); });
  return true;
}

}  // namespace

// Moves the readers of one node to the other and leaves an alias from the old id to the survivor.
// Normally `to` survives; with lower_survives the smaller one does, so for 3 and 8 the readers of
// 8 move to 3 and the result is 1. The result is 0 when `to` survives or nothing was done. Where
// nobody reads `from`, not even an alias is left.
int Definitions::remap_id(OpRef from, OpRef to, bool lower_survives) {
  auto const is_read = [this](OpRef id) { return opdefs_.contains(id.id) && num_consumers_of(id) > 0; };
  if (from == to || !is_read(from)) return 0;
  bool const turned = lower_survives && from < to;
  if (turned && !is_read(to)) return 1;
  OpRef const old = turned ? to : from, survivor = turned ? from : to;

  ordering_.clear();
  aliases_.insert_or_assign(aliases_.end(), old.id, survivor.id);
  OpDefPtr& entry = opdefs_.at(old.id);
  if (entry.def) entry.def->flags |= opdef_flag_replaced;
  IdSet& consumers = opdefs_[survivor.id].consumers;
  int failures = 0;
  // The old set is emptied before the loop, so even readers that fail below are gone from it.
  for (uint64_t const id : std::exchange(entry.consumers, {})) {
    if (redirect(opdefs_, id, old, survivor))
      consumers.insert(id);
    else
      ++failures;
  }
  if (failures) {
    log_line("tarsine/src/graph:4135:failed to find %d refs in remap_id(%llx,%llx)", failures, from.id + 0ull,
             survivor.id + 0ull);
  }
  return turned;
}

// The entry goes only after remap_id() has used it to find the readers, and the node and its memos
// go with it. The alias is set here too because remap_id() sets none for an id that nobody reads.
void Definitions::add_alias(OpRef id, OpRef node) {
  remap_id(id, node);
  ordering_.clear();
  opdefs_.erase(id.id);
  aliases_[id.id] = node.id;
}

// What takes the place of an op without output is another one, or a node "$" that only holds several
// together.
void Definitions::supersede_outputless_op(OpDef& old, OpRef replacement) {
  ordering_.clear();
  // A stack of nodes still to look at: for a "$" that holds two ops both are pushed, and a "$"
  // among them is opened in its turn.
  std::vector<OpRef> made = {replacement};
  while (!made.empty()) {
    OpDef* const def = find(made.back());
    made.pop_back();
    if (!def) continue;
    if (def->has_output())
      log_line("tarsine/src/optimize:138:Replacement for outputless OpDef 0x%llx has outputs",
               def->id.id + 0ull);
    if (def->name != "$") continue;
    auto const is_other_reader = [&](uint64_t id) {
      return id != def->id.id && !find({id})->has(opdef_flag_queued);
    };
    for (OpRef const input : std::exchange(def->inputs, {})) {
      auto& consumers = opdefs_.at(input.id).consumers;
      if (std::ranges::any_of(consumers, is_other_reader))
        log_line("tarsine/src/optimize:155:bad Op(\"$\") input, replacing 0x%llx", def->id.id + 0ull);
      // The "$" that read this node is about to go, so it must not be left among the consumers.
      consumers = {};
      made.push_back(input);
    }
    queue_deletion(*def);
  }
  queue_deletion(old);
}

// ---- Memos

OpDefMemoBase* Definitions::find_memo_by_type(OpRef id, std::type_info const& type) const {
  auto const at = opdefs_.find(id.id);
  if (at == opdefs_.end()) return nullptr;
  // Compares the exact type, so a class derived from the wanted one does not match. The newest of
  // a type is found first, as add_memo() puts it in front.
  for (auto const& owner : at->second.memos)
    if (OpDefMemoBase& memo = *owner; typeid(memo) == type) return &memo;
  return nullptr;
}

void Definitions::add_memo(OpRef id, std::unique_ptr<OpDefMemoBase> memo) {
  if (auto const at = opdefs_.find(id.id); at != opdefs_.end()) at->second.memos.push_front(std::move(memo));
}

void Definitions::remove_memo(OpRef id, OpDefMemoBase* memo) {
  // Destroys the memo, so the caller's pointer is dead afterwards.
  if (auto const at = opdefs_.find(id.id); at != opdefs_.end())
    std::erase_if(at->second.memos, [&](auto const& m) { return m.get() == memo; });
}
