// The definitions of a graph and the tables around them: who reads whom, what replaced what, which constants
// there are.
#include "include/graph.h"
#include "include/log.h"

using pelk::OpDef_ConstBase;

// Gives null for an unknown id and also for an entry that has consumers but no definition yet.
// Aliases are not followed here; real_id does that.
OpDef* Graph::find(OpRef x) const {
  auto const at = opdefs.find(x.id);
  return at == opdefs.end() ? nullptr : at->second.def.get();
}

// Walks from a replaced id to its survivor. remap_id leaves older aliases as they are, so chains
// form: with 5 to 7 and 7 to 9, two lookups hit, the third misses, and 9 is returned. The bound
// turns a cycle into an exception instead of an endless loop.
OpRef Graph::real_id(OpRef x) const {
  for (int lookups = 0; lookups < 200; ++lookups) {
    auto const at = aliases.find(x.id);
    if (at == aliases.end()) return x;
    x.id = at->second;
  }
  throw std::runtime_error("alias loop");
}

// Counts reading nodes, not inputs: a node that reads x twice is in the set once. An id without an
// entry makes at() throw.
size_t Graph::num_consumers_of(OpRef x) const { return opdefs.at(x.id).consumers.size(); }

// A duplicate changes nothing and returns 9. With a missing input the result is 255, but the node
// stays in the graph and is registered with the inputs that were found.
GraphStatus Graph::op_node_insert(std::unique_ptr<OpDef> def) {
  uint64_t const id = def->id.id;
  OpDefPtr& entry = opdefs[id];
  // An entry without a definition is no duplicate: an earlier reader made it, and its consumers
  // must survive the insertion.
  if (entry.def) {
    log_line("tarsine/src/graph:3953:id %llx already in graph", id + 0ull);
    return 9;
  }
  entry.def = std::move(def);
  bool hanging = false;
  for (OpRef const input : entry.def->inputs) {
    auto at = opdefs.find(input.id);
    // During construction a reader may be inserted before its source. The empty entry keeps the
    // reader's id until the source arrives; in other states such an input is an error.
    if (at == opdefs.end() && state_ == construction) at = opdefs.try_emplace(input.id).first;  // comes later
    if (at != opdefs.end()) {
      at->second.consumers.insert(id);
    } else {
      log_line("tarsine/src/graph:3979:tried to add hanging ref %llX to %llX", input.id + 0ull, id + 0ull);
      hanging = true;
    }
  }
  return hanging ? 255 : 0;
}

void Graph::make_op_node(pelk::string_tag_t name, OpRef id, std::vector<OpRef> inputs, OutputDef const* out) {
  // Id 0 must never reach the table, as the constant helpers return it to say that there is no
  // node.
  if (id.id == 0) log_line("tarsine/src/graph:3930:trying to use zero OpId");
  if (id.id == 0 || failed(op_node_insert(std::make_unique<OpDef>(*this, id, name, std::move(inputs), out))))
    throw std::runtime_error("make_op_node failed");
}

// ---- Constants

GraphStatus Graph::internal_const_node(OpRef id, OutputDef const& d, void const* data, size_t bytes) {
  if (id.id == 0) {
    log_line("tarsine/src/graph:4005:can't add node with zero id");
    return 9;
  }
  // Stricter than op_node_insert: an entry that has only consumers counts as taken too.
  if (opdefs.contains(id.id)) {
    log_line("tarsine/src/graph:4012:id %llx already in graph", id.id + 0ull);
    return 9;
  }
  opdefs[id.id].def = pelk::make_constant(*this, id, d, data, bytes);
  return 0;
}

namespace {

// Ids that follow from the content, so that equal constants are made once.
constexpr uint64_t float_scalar = 4097ull << 32, int_scalar = 4098ull << 32;
// The low 32 bits take the value or the hash, so the int scalar 7 gets the id int_scalar | 7.
// Different shapes may hash alike, hence three ids to try for them.
constexpr uint64_t shapes[] = {4099ull << 32, 4100ull << 32, 4101ull << 32};

// Matches only constants without a tensor, whose sizes are their whole content. Sizes beyond the
// rank are not compared.
bool same_shape(OpDef const& x, OutputDef const& d) {
  return x.has(opdef_flag_constbase) && !x.get_tensor() && x.output.rank == d.rank &&
         std::equal(d.max_sizes.begin(), d.max_sizes.begin() + std::min(d.rank, 8u),
                    x.output.max_sizes.begin());
}

// Compares bit patterns, not numbers: 0.0f and -0.0f stay two constants, while a NaN matches one
// with the same bits.
bool same_scalar(OpDef const& x, DType type, uint32_t bits) {
  Tensor const* const t = x.get_tensor();
  if (!t || x.output.rank != 0 || x.output.dtype != type || !t->raw_data()) return false;
  uint32_t stored;
  return std::memcpy(&stored, t->raw_data(), 4), stored == bits;
}

// Wraps modulo 2^32. Each step multiplies before it adds, so the order of the sizes counts: {2, 3}
// and {3, 2} differ.
uint32_t shape_hash(OutputDef const& d) {
  uint32_t h = 11111111;
  for (uint32_t i = 0; i < std::min(d.rank, 8u); ++i) h = h * 16789795 + d.max_sizes[i];
  return h;
}

}  // namespace

// Uses the node under `id` if it is `same`, or makes it there if the id is free; else id stays 0.
template <class Same>
static OpRef shared_constant(Graph& g, uint64_t id, OutputDef const& d, void const* data, size_t bytes,
                             Same same) {
  OpDef const* const there = g.find({id});
  // A queued node still occupies its id but is not handed out again. The caller then has to take
  // another id.
  if (there && (there->has(opdef_flag_queued) || !same(*there))) return {};
  if (!there && failed(g.internal_const_node({id}, d, data, bytes))) return {};
  return {id};
}

static OpRef unshared_constant(Graph& g, OpDef const& ref, OutputDef const& d, void const* data,
                               size_t bytes) {
  OpRef const id = g.new_id(ref.id);
  g.internal_const_node(id, d, data, bytes);
  return id;
}

// The id comes from the four bytes at data, so equal scalars meet without a search. If that id is
// held by something unusable, the scalar gets a fresh id and is not shared.
static OpRef scalar_constant(Graph& g, OpDef const& ref, uint64_t kind, OutputDef const& d,
                             void const* data) {
  uint32_t bits;
  std::memcpy(&bits, data, 4);
  auto const same = [&](OpDef const& x) { return same_scalar(x, d.dtype, bits); };
  OpRef const shared = shared_constant(g, kind | bits, d, data, 4, same);
  return shared.id ? shared : unshared_constant(g, ref, d, data, 4);
}

OpRef Graph::gen_Const_int32_common(OpDef const& ref, OutputDef const& d, void const* data, size_t bytes) {
  // Three ways: a scalar is shared by its bits, a constant without data by its shape, and
  // everything else gets a node of its own, even if an equal one exists.
  if (data && bytes == 4 && d.rank == 0) return scalar_constant(*this, ref, int_scalar, d, data);
  if (!data || bytes == 0)
    for (uint64_t const kind : ::shapes)
      if (OpRef const x = shared_constant(*this, kind | shape_hash(d), d, nullptr, 0,
                                          [&](OpDef const& x) { return same_shape(x, d); });
          x.id)
        return x;
  return unshared_constant(*this, ref, d, data, bytes);
}

OpRef Graph::gen_Const_float_common(OpDef const& ref, OutputDef const& d, void const* data, size_t bytes) {
  if (data && bytes == 4 && d.rank == 0) return scalar_constant(*this, ref, float_scalar, d, data);
  return unshared_constant(*this, ref, d, data, bytes);
}

// The dims travel as the sizes of the output and no data is passed, which leads to the shared
// shape constants.
OpRef Graph::gen_Shape(OpDef const& ref, std::span<uint32_t const> dims) {
  OutputDef d = {uint32_t(dims.size() > 8 ? 1 : dims.size()), DType::Int32};
  std::copy_n(dims.begin(), d.rank, d.max_sizes.begin());
  return gen_Const_int32_common(ref, d, nullptr, 0);
}

// Puts the elements in the last two sizes: n = 12 with 4 rows gives {1, 1, 4, 3}. The division
// drops a remainder, so n has to be a multiple of rows.
static OutputDef vector_def(DType type, size_t rows, size_t n, float step = 0) {
  return {4, type, {1, 1, uint32_t(rows), uint32_t(n / rows)}, 0, step};
}
// Rank 0 selects the shared scalars. One element passed to gen_Const_int32_vec has rank 4 and
// takes the unshared way.
OpRef Graph::gen_Const_scalar_int32(OpDef const& ref, int32_t v) {
  return gen_Const_int32_common(ref, {0, DType::Int32, {1, 1, 1, 1}}, &v, sizeof v);
}
OpRef Graph::gen_Const_scalar_float(OpDef const& ref, float v) {
  return gen_Const_float_common(ref, {0, DType::Float32, {1, 1, 1, 1}}, &v, sizeof v);
}
// An empty span has no bytes and so becomes a shape constant with the sizes {1, 1, 1, 0}.
OpRef Graph::gen_Const_int32_vec(OpDef const& ref, std::span<int32_t const> v) {
  return gen_Const_int32_common(ref, vector_def(DType::Int32, 1, v.size()), v.data(), v.size_bytes());
}
OpRef Graph::gen_Const_int32_vec4(OpDef const& ref, std::span<int32_t const> v) {
  return gen_Const_int32_common(ref, vector_def(DType::Int32, 4, v.size()), v.data(), v.size_bytes());
}
OpRef Graph::gen_Const_float_vec(OpDef const& ref, std::span<float const> v) {
  return gen_Const_float_common(ref, vector_def(DType::Float32, 1, v.size()), v.data(), v.size_bytes());
}
OpRef Graph::gen_Const_1D_array_int32(OpDef const& ref, int32_t value, uint32_t n) {
  std::vector<int32_t> const all(n, value);
  return gen_Const_int32_common(ref, vector_def(DType::Int32, 1, n, 1), all.data(), 4 * n);
}
OpRef Graph::gen_Const_1D_array_float(OpDef const& ref, float value, uint32_t n) {
  std::vector<float> const all(n, value);
  return gen_Const_float_common(ref, vector_def(DType::Float32, 1, n, 1), all.data(), 4 * n);
}

// Returns the id of a live constant with the same content, in which case def is destroyed, or else
// stores def and returns its own id. Callers must go on with the returned id.
OpRef Graph::try_reduce_const(std::unique_ptr<OpDef_ConstBase> def) {
  uint32_t const hash = def->content_hash();
  auto [at, end] = constants.equal_range(hash);
  for (; at != end; ++at) {
    // Different contents can share a hash, so each candidate is compared in full.
    if (OpDef_ConstBase::compare(*def, *at->second) != 0) continue;
    if (!at->second->has(opdef_flag_dead)) return at->second->id;
    // A dead equal constant can't be reused; its table entry makes room for the new one.
    constants.erase(at);
    break;
  }
  def->flags |= opdef_flag_in_const_table;
  // The table only borrows the pointer; opdefs owns the node. Moving the unique_ptr below leaves
  // the object where it is.
  constants.emplace(hash, def.get());
  OpRef const id = def->id;
  opdefs[id.id].def = std::move(def);
  return id;
}

// ---- Replacing

int Graph::remap_id(OpRef from, OpRef to, bool lower_survives) {
  auto source = opdefs.find(from.id);
  // Without readers there is nothing to redirect, and no alias is recorded either.
  if (from == to || source == opdefs.end() || source->second.consumers.empty()) return 0;
  auto target = opdefs.try_emplace(to.id).first;
  // For from = 3 and to = 8 with lower_survives, the readers of 8 move to 3 and the alias leads
  // from 8 to 3. The result 1 tells the caller that its from survived, even if 8 had no readers to
  // move.
  bool const swapped = lower_survives && from < to;
  if (swapped && target->second.consumers.empty()) return 1;
  if (swapped) std::swap(from, to), std::swap(source, target);

  aliases.insert_or_assign(aliases.end(), from.id, to.id);
  if (source->second.def) source->second.def->flags |= opdef_flag_replaced;
  std::set<uint64_t> redirected = std::exchange(source->second.consumers, {});
  int failures = 0;
  // Ids that lead to no node, or to one that doesn't read from, are dropped here and so never
  // reach the survivor's consumers.
  std::erase_if(redirected, [&](uint64_t id) {
    auto const consumer = opdefs.find(id);
    OpDef* const def = consumer == opdefs.end() ? nullptr : consumer->second.def.get();
    if (!def) log_line("tarsine/src/graph:4094:node %llx not found in remap_id", id + 0ull);
    if (!def || std::count(def->inputs.begin(), def->inputs.end(), from) == 0) return ++failures, true;
    std::replace(def->inputs.begin(), def->inputs.end(), from, to);
    // Each memo of the reader hears of the change; one that answers false is destroyed.
    std::erase_if(consumer->second.memos, [&](auto const& memo) { return !memo->on_remap(from, to); });
    return false;
  });
  auto& others = target->second.consumers;
  // Swapping first means that the smaller set is merged into the larger. A reader of both nodes
  // still counts once.
  if (others.size() < redirected.size()) others.swap(redirected);
  others.merge(redirected);
  if (failures)
    log_line("tarsine/src/graph:4135:failed to find %d refs in remap_id(%llx,%llx)", failures, from.id + 0ull,
             to.id + 0ull);
  return swapped;
}

// If the id has no entry, the memo is destroyed without a message.
void Graph::add_memo(OpRef id, std::unique_ptr<OpDefMemoBase> memo) {
  if (auto const at = opdefs.find(id.id); at != opdefs.end()) at->second.memos.push_back(std::move(memo));
}

// The list owns its memos, so the caller's pointer dangles after a match.
void Graph::remove_memo(OpRef id, OpDefMemoBase* memo) {
  if (auto const at = opdefs.find(id.id); at != opdefs.end())
    std::erase_if(at->second.memos, [&](auto const& m) { return m.get() == memo; });
}
