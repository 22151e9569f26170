// The stored forms of a graph: prepared, with its ops in run order and everything they need; and as the list
// of its definitions. Persisted, don't change.
//
//   bytes of fast memory (two words), version text, memory plan
//   number of inputs, their tensors; the same for the outputs
//   number of ops, of those that run, of those that start background work
//   of each op:  marker, record. Those that run are the last ones, in their order
//   end of the references between them, end word
//
//   ids of the input and the output node, number of definitions
//   of each definition:  kind, record
#include <mutex>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "src/transfers/background_ops.h"

namespace {

constexpr char version[] = "9da4298";
constexpr uint32_t end_word = 0xBEEFF00D;
constexpr uint32_t op_marker(uint32_t k) { return k ^ 0x1303EE71; }
constexpr size_t least_op_record = 16;  // bytes: its marker, type and id

enum DefinitionKind : uint32_t { plain = 0, constant = 1, shape = 2 };

// Brings a piece of the graph's memory into the cache, right before the ops that lie there run. Never stored.
class ChunkPreloadOp final : public pelk::MetaOpBase {
 public:
  ChunkPreloadOp(Graph& g, uint64_t id, std::span<std::byte const> chunk)
      : MetaOpBase(g, id), chunk_(chunk) {}
  GraphStatus execute() const override {
    constexpr size_t stride = 512;
    for (size_t at = 0; at < chunk_.size(); at += stride) __builtin_prefetch(&chunk_[at]);
    return 0;
  }

 private:
  std::span<std::byte const> chunk_;
};
bool is_preload(Op const* op) { return typeid(*op) == typeid(ChunkPreloadOp); }

// Constants and the like. A graph that was read has a list of them; one that was prepared has all its ops in
// a map.
std::vector<Op const*> ops_that_do_not_run(Graph const& g) {
  std::vector<Op const*> ops(g.first_list.begin(), g.first_list.end());
  std::vector<Op*> running = g.run_list;
  std::ranges::sort(running);
  for (auto const& [id, op] : g.op_map)
    if (!std::ranges::binary_search(running, op.get())) ops.push_back(op.get());
  return ops;
}

// Graph inputs and outputs, which live in their callers' buffers.
void write_tensors(pelk::Serializer& s, std::vector<TensorPtr> const& tensors) {
  s.simple_serialize(uint32_t(tensors.size()));
  for (TensorPtr const& t : tensors) {
    if (!t) return s.fail("graph input or output without a tensor");
    t->set_raw_data_despite_danger(nullptr);
    t->serialize(s);
  }
}

// So they come without storage, and no op has one as its operand: it would find the buffers of an earlier run
// there, or lend them to others.
void read_tensors(pelk::Deserializer& d, Graph& g, std::vector<TensorPtr>& tensors) {
  for (uint32_t n = d.simple_deserialize(); n > 0; --n) {
    tensors.push_back(d.deserialize_tensor(g));
    if (!view_of(*tensors.back()).order.flat()) return d.fail("graph input or output in blocks");
    if (tensors.back()->raw_data()) return d.fail("graph input or output with storage");
  }
}

// Whether all operands have storage that can hold their elements. Only ops that leave the elements to others
// may have absent blocks.
bool has_storage(Op const& op) {
  using enum pelk::OpFlags;
  if (auto const* const start = dynamic_cast<pelk::StartOp const*>(&op))
    return has_storage(start->bundle().worker());
  if (op.get_flag_word() & (for_zel | for_dma)) return true;  // it waits for one that was asked
  bool const may_be_absent = op.get_flag_word() & (is_spill | is_fill | null_exec);
  bool complete = true;
  pelk::MemBlockEnumWrapper look([&](Tensor const* t, MemoryClass, std::span<void* const> blocks) {
    size_t const unit = std::max(t->interface()->element_size(), 1u);
    for (void* const block : blocks)
      complete &= block == pelk::absent_block ? may_be_absent
                                              : block && reinterpret_cast<uintptr_t>(block) % unit == 0;
  });
  for (bool const inputs : {true, false}) op.Op::enumerate_blocks(look, inputs);
  return complete;
}

}  // namespace

size_t Graph::serialize(pelk::Serializer& s) {
  size_t const start = s.total_bytes();
  s.serialize_uint64(uint64_t(options.vtcm_mb) << 20);
  s.serialize_buf_withlen(version, sizeof version - 1);
  allocator->serialize(s);
  if (s.error_text) return 0;
  write_tensors(s, input_tensors);
  write_tensors(s, output_tensors);
  if (s.error_text) return 0;

  std::vector<Op const*> ops = ops_that_do_not_run(*this);
  size_t const not_running = ops.size();
  std::ranges::remove_copy_if(run_list, std::back_inserter(ops), is_preload);
  s.serialize_uint32(ops.size(), ops.size() - not_running, spawn_count);
  for (uint32_t k = 0; k < ops.size(); ++k) {
    s.simple_serialize(op_marker(k));
    ops[k]->serialize(s);
    if (s.error_text) return 0;
  }
  s.finish_refs();
  s.simple_serialize(end_word);
  return s.error_text ? 0 : s.total_bytes() - start;
}

std::vector<std::byte> Graph::stored() {
  std::lock_guard const one_user(busy);
  if (state_ != prepared) throw std::runtime_error("graph is not prepared");
  pelk::NullSerializer measure(allocator.get());
  std::vector<std::byte> all(serialize(measure));
  if (measure.error_text) throw std::runtime_error(measure.error_text);
  pelk::Serializer s(all.data(), all.size(), allocator.get());
  serialize(s);
  return all;
}

Graph::Graph(uint32_t id, pelk::Deserializer& d, bool is_prepared) : Graph(id) {
  d.graph = this;
  if (!is_prepared) {
    VtcmCacheInstance const held(vtcm);
    create_from_opdefs(d);
    return;
  }
  try {
    create_optimized_graph(d);
  } catch (std::exception const& e) {
    log_line("tarsine/src/graph:5647:Exception during Deserialize Graph with %s\n", e.what());
    if (d.error_text) d.error_text = "exception";
    state_ = broken;
  }
}

// Tells what is wrong with a file as a whole, as far as its two ends show. What is found inside says little
// to somebody who has passed the wrong one.
static void check_ends(pelk::Deserializer d) {
  std::span const all(static_cast<std::byte const*>(d.skip(0, false)), d.remaining());
  constexpr size_t least_bytes = 12, most_of_version = 64, megabyte = 1 << 20;
  uint64_t const need = all.size() < least_bytes ? 0 : d.deserialize_uint64();
  if (need == 0 || need % megabyte != 0 || d.simple_deserialize() > most_of_version)
    return log_line("not a stored network");
  uint32_t word = 0;  // behind the last one, a buffer may be larger
  for (size_t at = all.size() / 4 * 4; at > 0 && word != end_word; at -= 4)
    std::memcpy(&word, &all[at - 4], 4);
  if (word != end_word) log_line("a stored network that was cut short");
}

void Graph::create_optimized_graph(pelk::Deserializer& d) {
  check_ends(d);
  uint64_t const hardware = nn_os_vtcm_get_hardware_size(), need = d.deserialize_uint64();
  if (need > hardware) {
    log_line("tarsine/src/graph:5512:Deserialize VTCM check failed. Hardware size %zd, pickle needs %zd\n",
             size_t(hardware), size_t(need));
    state_ = vtcm_too_small;
    return;
  }
  options.vtcm_mb = need >> 20;
  if (vtcm_acquire_with_ddr_cache(vtcm, need, request_yield_callback, this) != 0) {
    log_line("tarsine/src/graph:5518:failed to vtcm acquire, cannot prepare");
    state_ = broken;
    return;
  }
  d.deserialize_str();  // any version will do
  allocator->set_tcm_pool(vtcm.address, vtcm.size);
  allocator->set_largest_memory_alloc_size(options.largest_memory_alloc_size);
  allocator->deserialize(d);
  d.allocator = allocator.get();
  if (!d.error_text) {
    read_tensors(d, *this, input_tensors);
    read_tensors(d, *this, output_tensors);
    read_ops(d);
  }
  if (d.error_text) {
    log_line("tarsine/src/graph:5608:deserialize failed: %s\n", d.error_text);
    state_ = unreadable;
    return;
  }
  compile();
  os_cleang();
  state_ = prepared;
}

void Graph::read_ops(pelk::Deserializer& d) {
  uint32_t const total = d.simple_deserialize(), running = d.simple_deserialize();
  spawn_count = d.simple_deserialize();
  if (running > total || total > d.remaining() / least_op_record)
    throw std::length_error("deserialize underflow");
  first_list.reserve(total - running);
  run_list.reserve(running + 1 + total / 16);  // with the preloads
  size_t chunks = 0;
  for (uint32_t k = 0; k < total && !d.error_text; ++k) {
    d.simple_deserialize();  // the marker
    OpPtr op = d.deserialize_op(*this);
    if (crate.chunk_count() > chunks) {
      chunks = crate.chunk_count();
      run_list.push_back(crate.emplace<ChunkPreloadOp>(*this, new_id({}).id, crate.chunks().back()));
    }
    (k < total - running ? first_list : run_list).push_back(op.release());  // the crate owns it
  }
  if (d.error_text) return;
  d.finish_refs();
  d.simple_deserialize();  // the end word
  for (auto const* const list : {&first_list, &run_list})
    for (Op const* const op : *list) {
      if (!op->operands_fit()) return d.fail("op with operands of another class");
      if (!has_storage(*op)) return d.fail("op with operands without storage");
    }
}

std::pair<uint32_t, std::string> pickle_header_info(void const* buffer, size_t bytes) {
  pelk::Deserializer d(buffer, bytes);
  uint64_t const need = d.deserialize_uint64();
  return {uint32_t(need >> 20), std::string(d.deserialize_str())};
}

// ---- Definitions

static DefinitionKind kind_of(OpDef const& def) {
  if (!def.has(opdef_flag_constbase)) return plain;
  return def.get_tensor() ? constant : shape;
}

static std::unique_ptr<OpDef> read_definition(Graph& g, pelk::Deserializer& d) {
  uint32_t const kind = d.simple_deserialize();
  if (kind == constant) return std::make_unique<pelk::OpDef_Const>(g, d);
  if (kind == shape) return std::make_unique<pelk::OpDef_Shape>(g, d);
  return std::make_unique<OpDef>(g, d);
}

void Graph::serialize_opdefs(pelk::Serializer& s) const {
  s.serialize_uint64(input_node.id);
  s.serialize_uint64(output_node.id);
  s.simple_serialize(uint32_t(opdefs.size()));
  for (auto const& [id, entry] : opdefs) {
    if (!entry.def) return s.fail("node without definition");
    s.serialize_uint32(kind_of(*entry.def));
    entry.def->serialize(s);
    if (s.error_text) return;
  }
}

void Graph::create_from_opdefs(pelk::Deserializer& d) {
  input_node.id = d.deserialize_uint64();
  output_node.id = d.deserialize_uint64();
  for (uint32_t n = d.simple_deserialize(); n > 0 && !d.error_text; --n)
    op_node_insert(read_definition(*this, d));
  if (opdefs.empty()) return;
  // The ids that the graph makes lie above all others, and must not wrap around.
  uint32_t const highest = uint32_t(opdefs.rbegin()->first >> 32);
  if (highest > INT32_MAX) return d.fail("node id out of range");
  next_id = std::max(next_id, highest + 1);
}
