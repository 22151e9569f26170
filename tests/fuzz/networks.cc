// Networks as they are stored: prepared, or as their definitions.
#include <set>

#include "include/op_unit.h"
#include "tests/fuzz/sound_ops.h"
#include "tests/fuzz/targets.h"
#include "tests/support/client.h"

template <class T> int first_of_impl(T& out, T const& first, T const&) { return assign_repeated(out, first); }

namespace fuzz {
namespace {

using test::Client;
using enum DType;

constexpr kernels::encoding coarse = {1 / 16.0f, 100}, fine = {1 / 32.0f, 7};

uint32_t shape(Client& n, coords size) { return n.constant<int32_t>(n.def(size, Int32), {}); }
uint32_t integer(Client& n, int32_t x) { return n.constant<int32_t>({0, Int32, {1, 1, 1, 1}}, {x}); }

void clamp_floats(Client& n) {
  coords const size = {1, 3, 5, 7};
  n.output({n.node("Relu6", {n.input(size, Float32)}, size, Float32)});
}

template <DType type> void clamp_croutons(Client& n) {
  coords const size = {1, 12, 5, 33};
  uint32_t x = n.input(size, Float32);
  for (char const* const op : {"Quantize", "ForceFormat_Crouton", "Relu6", "ForceFormat_Flat"})
    x = n.node(op, {x}, size, type, coarse);
  n.output({n.node("Dequantize", {x}, size, Float32)});
}

void look_up_and_requantize(Client& n) {
  coords const size = {2, 3, 9, 5};
  uint32_t const x = n.node("HardSwish", {n.input(size, QUint8, coarse)}, size, QUint8, fine);
  uint32_t const slope = n.constant<float>(n.def({1, 1, 1, 1}, Float32), {0.25f});
  uint32_t const leaky = n.node("LeakyRelu", {x, slope}, size, QUint8, coarse);
  n.output({n.node("Requantize", {x}, size, QUInt16, fine), leaky});
}

void slice_pad_and_join(Client& n) {
  coords const size = {1, 6, 4, 8}, rows = {1, 2, 4, 8};
  uint32_t const x = n.input(size, QUint8, coarse);
  uint32_t const slice =
      n.node("Slice_shape", {x, shape(n, {0, 3, 0, 0}), shape(n, rows)}, rows, QUint8, coarse);
  uint32_t const paddings = n.constant<int32_t>(n.def({1, 1, 4, 2}, Int32), {0, 0, 1, 2, 0, 0, 0, 0});
  uint32_t const padded = n.node("Pad_value", {x, paddings, integer(n, 9)}, {1, 9, 4, 8}, QUint8, coarse);
  uint32_t const weights = n.constant(n.def(rows, QUint8, coarse), std::vector<uint8_t>(64, 3));
  n.output({n.node("Concat", {integer(n, 1), slice, padded, weights}, {1, 13, 4, 8}, QUint8, coarse)});
}

// Each level comes of the one before, and all are needed again on the way back: they don't fit into 1 MB.
void spill(Client& n, char const* into_vtcm, char const* out_of_vtcm) {
  coords const size = {1, 64, 64, 64};
  auto const node = [&](char const* op, std::vector<uint32_t> const& in) {
    return n.node(op, in, size, QUint8, fine);
  };
  n.graph().options.vtcm_mb = 1;
  std::vector<uint32_t> levels = {node(into_vtcm, {n.input(size, QUint8, fine)})};
  while (levels.size() < 5) levels.push_back(node("FirstOf", {levels.back(), levels.back()}));
  uint32_t last = levels.back();
  for (size_t i = levels.size() - 1; i > 0; --i) last = node("FirstOf", {last, levels[i - 1]});
  n.output({node(out_of_vtcm, {last})});
}
void spill_flat(Client& n) { spill(n, "flat_to_vtcm", "flat_from_vtcm"); }
void spill_croutons(Client& n) {
  spill(n, "ConvLayer.opt.activations_to_vtcm", "ConvLayer.opt.activations_from_vtcm");
}

constexpr void (*networks[])(Client&) = {clamp_floats, clamp_croutons<QUint8>, clamp_croutons<QUInt16>,
                                         look_up_and_requantize, slice_pad_and_join};

// On its data as they come, and in croutons.
void run_op(Client& n, SoundOp const& op) {
  std::vector<OutputDef> data;
  for (SoundOp::Operand const& x : op.operands)
    if (!x.constant) data.push_back(x.def);
  std::vector<uint32_t> const inputs = n.nodes("Input", {}, data);
  std::vector<uint32_t> results;
  for (bool const in_croutons : {false, true}) {
    std::vector<uint32_t> operands;
    auto input = inputs.begin();
    for (SoundOp::Operand const& x : op.operands) {
      bool const moves = in_croutons && (x.def.dtype == QUint8 || x.def.dtype == QUInt16);
      if (x.constant)
        operands.push_back(n.constant(x.def, *x.constant));
      else
        operands.push_back(moves ? n.nodes("ForceFormat_Crouton", {*input++}, {x.def})[0] : *input++);
    }
    for (uint32_t const result : n.nodes(op.name, operands, op.outputs)) results.push_back(result);
  }
  n.output(results);
}

// Calls f(client) for each network, once it is built.
void each_network(auto f) {
  for (auto const build : networks) {
    Client n;
    build(n);
    f(n);
  }
  for (SoundOp const& op : sound_ops()) {
    SCOPED_TRACE(op.name);
    Client n;
    run_op(n, op);
    f(n);
  }
}

Bytes prepared(Client& n) {
  EXPECT_EQ(n.prepare(), 0);
  return n.graph().stored();
}

std::vector<Bytes> prepared_networks() {
  std::vector<Bytes> all;
  each_network([&](Client& n) { all.push_back(prepared(n)); });
  op<first_of_impl<cls::QuantUint8_TCM>>("FirstOf");
  op<first_of_impl<cls::QUint8Crouton_TCM>>("FirstOf");
  for (auto const build : {spill_flat, spill_croutons}) {
    Client n;
    build(n);
    all.push_back(prepared(n));
  }
  return all;
}

std::vector<Bytes> definitions() {
  std::vector<Bytes> all;
  each_network([&](Client& n) {
    Bytes& stored = all.emplace_back(1 << 16);
    pelk::Serializer s(stored.data(), stored.size());
    n.graph().serialize_opdefs(s);
    stored.resize(s.total_bytes());
  });
  return all;
}

// With buffers as the graph asks for them, which are full of `old` bytes before. Returns the results, if
// there are any. Of a large tensor the buffers only hold a part: that must be refused.
std::optional<std::vector<Bytes>> run(Graph& g, std::byte old) {
  constexpr size_t most = 1 << 20;
  auto const buffers_for = [&](std::vector<TensorPtr> const& tensors, std::byte content) {
    std::vector<Bytes> all;
    for (TensorPtr const& t : tensors)
      all.emplace_back(t ? std::min(most, t->total_storage_bytes()) : 0, content);
    return all;
  };
  auto const describe = [](std::vector<Bytes>& buffers) {
    std::vector<tarsine_nn_tensordef> all;
    for (Bytes& b : buffers) all.push_back({0, 0, 0, 0, b.data(), uint32_t(b.size()), uint32_t(b.size()), 0});
    return all;
  };
  std::vector<Bytes> in = buffers_for(g.input_tensors, std::byte(0x41)),
                     out = buffers_for(g.output_tensors, old);
  std::vector inputs = describe(in), outputs = describe(out);
  if (failed(g.execute(inputs, outputs))) return std::nullopt;
  return out;
}

// Null where it can't be read. Nobody else knows the graph.
std::shared_ptr<Graph> read(Input stored, bool is_prepared) {
  uint32_t const id = graph_registry_deserialize(stored.data(), stored.size(), is_prepared);
  std::shared_ptr<Graph> const g = graph_registry_find_graph(id);
  graph_registry_remove(id);
  return g && g->get_status() == 0 ? g : nullptr;
}

// Fills all that ops write to, as others may have left it.
void fill_memory(Graph const& g, std::byte old) {
  auto const each_block = [](Tensor const* t, auto f) {
    Tensor::tensor_blockinfo info;
    if (dynamic_cast<LayoutTensor const*>(t)) t->clone_util(nullptr, nullptr, &info);
    for (void* const block : std::span(info.src_blocks, info.nblocks))
      if (block && block != pelk::absent_block) f(block, info.blocksize);
  };
  std::set<void const*> constants;  // an op may hand one on where it lies
  for (auto const& [id, op] : g.op_map)
    if (op->is_const())
      each_block(op->get_input_output(0, false), [&](void* block, size_t) { constants.insert(block); });
  for (Op const* const op : g.run_list)
    for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i)
      each_block(op->get_input_output(i, false), [&](void* block, size_t bytes) {
        if (!constants.contains(block)) std::memset(block, int(old), bytes);
      });
}

// Each run has buffers of its own: the second one may not touch those of the first.
bool take_network(Input stored) {
  std::shared_ptr<Graph> const g = read(stored, true);
  if (g && run(*g, std::byte(0))) run(*g, std::byte(0));
  return g != nullptr;
}

bool take_definitions(Input stored) {
  std::shared_ptr<Graph> const g = read(stored, false);
  return g && prepare_and_run(*g);
}

// A few bytes may well describe a large image, which takes its time. One that no memory holds is of interest
// again: it has to be refused at once.
bool has_large_tensor(Graph const& g) {
  return std::any_of(g.opdefs.begin(), g.opdefs.end(), [](auto const& entry) {
    OpDef const* const def = entry.second.def.get();
    if (!def) return false;
    double elements = 1;
    for (int i = 0; i < 4; ++i) elements *= std::max(def->output.max_sizes[i], 1u);
    bool const many_pieces = def->output.max_sizes[0] > 64 || def->output.max_sizes[1] > 512;
    return (elements > 0x1p15 || many_pieces) && elements < 0x1p32;
  });
}

}  // namespace

bool prepare_and_run(Graph& g) {
  if (has_large_tensor(g) || failed(g.prepare())) return false;
  if (leaves_old_bytes(g)) std::abort();
  Bytes stored;
  try {
    stored = g.stored();
  } catch (std::runtime_error const&) { return true; }  // too large, or with an input that has no tensor
  if (!read(stored, true)) std::abort();
  return true;
}

bool leaves_old_bytes(Graph& g) {
  auto const run_on = [&](std::byte old) {
    fill_memory(g, old);
    return run(g, old);
  };
  auto const results = run_on(std::byte(0));
  return results && run_on(std::byte(0xBE)) != results;
}

Target const stored_networks = {"stored_networks", prepared_networks, take_network};
Target const stored_definitions = {"stored_definitions", definitions, take_definitions};

}  // namespace fuzz
