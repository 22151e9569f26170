// Whatever comes from outside ends in a status: no crash, no hang, no memory beyond what the input is worth.
#include "tests/support/hostile.h"
#include "tests/support/silence.h"

using test::Client;

extern "C" int kavro_vul_v2_domains_skel_handle_invoke(uint32_t, uint32_t, uint32_t, remote_arg*);

namespace {

Bytes stored_network(coords size, DType type, bool croutons,
                     std::vector<std::pair<char const*, char const*>> const& options = {}) {
  test::Encoding const e = {1 / 16.0f, type == DType::Float32 ? 0 : 100};
  Client n(options);
  uint32_t x = n.input(size, DType::Float32);
  if (type != DType::Float32) x = n.node("Quantize", {x}, size, type, e);
  if (croutons) x = n.node("ForceFormat_Crouton", {x}, size, type, e);
  x = n.node("Relu6", {x}, size, type, e);
  if (croutons) x = n.node("ForceFormat_Flat", {x}, size, type, e);
  if (type != DType::Float32) x = n.node("Dequantize", {x}, size, DType::Float32);
  n.output({x});
  EXPECT_EQ(n.prepare(), 0);
  return n.graph().stored();
}

std::vector<Bytes> const& stored_networks() {
  static std::vector<Bytes> const all = {stored_network({1, 3, 5, 7}, DType::Float32, false),
                                         stored_network({1, 7, 13, 37}, DType::QUint8, false),
                                         stored_network({1, 8, 8, 32}, DType::QUint8, true),
                                         stored_network({1, 40, 9, 40}, DType::QUInt16, true)};
  return all;
}

// The whole input follows from its number, so that one that fails can be tried again alone.
Bytes damaged_network(uint64_t number) {
  test::Random r(number);
  Bytes const& network = r.of(stored_networks());
  return test::damaged(network, r.of(stored_networks()), r);
}

bool try_stored(uint64_t number) { return test::try_network(damaged_network(number)); }

// The definitions of a network that is still to be prepared.
bool try_definitions(uint64_t number) {
  static Bytes const sound = [] {
    coords const size = {1, 8, 8, 32};
    Client n;
    uint32_t const x = n.node("Quantize", {n.input(size, DType::Float32)}, size, DType::QUint8, {0.5f, 9});
    n.output({n.node("Relu", {x, n.scalar(1)}, size, DType::QUint8, {0.5f, 9})});
    Bytes all(1 << 16);
    pelk::Serializer s(all.data(), all.size());
    n.graph().serialize_opdefs(s);
    all.resize(s.total_bytes());
    return all;
  }();
  test::Random r(number);
  Bytes const network = test::damaged(sound, sound, r);
  uint32_t const id = graph_registry_deserialize(network.data(), network.size(), 0);
  std::shared_ptr<Graph> const g = graph_registry_find_graph(id);
  if (g && g->prepare() == 0) test::run_once(*g);
  graph_registry_remove(id);
  return g != nullptr;
}

// ---- Networks put together by a client that makes mistakes

std::string random_text(test::Random& r) {
  static constexpr char const* known[] = {"",   "1",      "0", "-1", "4294967296", "1e309", "nan", "simple",
                                          "df", "1,2,,x", ",", "0x", "reserving",  "por_dp"};
  return r.of(known);
}

bool try_api(uint64_t number) {
  static constexpr char const* ops[] = {"Input",
                                        "Input",
                                        "Output",
                                        "Output",
                                        "Relu6",
                                        "Relu",
                                        "Quantize",
                                        "Dequantize",
                                        "Nop",
                                        "Add",
                                        "Concat",
                                        "Slice",
                                        "$Out",
                                        "",
                                        "ForceFormat_Crouton",
                                        "Const",
                                        "a::b",
                                        "::",
                                        "Cast",
                                        "Split",
                                        "Transpose",
                                        "Conv2d",
                                        "ForceFormat_Flat",
                                        "GenPad"};
  static constexpr char const* options[] = {"O",
                                            "tile_height",
                                            "initial_sequencer",
                                            "df_subsequencer",
                                            "allocator_version",
                                            "sched_threshold_ratio",
                                            "sched_threshold_reduction_list",
                                            "df_tcm_reduction_list",
                                            "vtcm_mb",
                                            "largest_memory_alloc_size",
                                            "allocator_lifetime_extension_tcm_threshold",
                                            "no such option"};
  test::Random r(number);
  uint32_t const id = graph_registry_create();
  std::shared_ptr<Graph> const g = graph_registry_find_graph(id);
  auto const small = [&] { return uint32_t(r.one_in(20) ? r.word() : 1 + r.below(9)); };
  auto const def = [&] {
    return OutputDef{r.one_in(20) ? r.word() : 4,
                     DType(r.one_in(20) ? r.word() : 1 + r.below(8)),
                     {small(), small(), small(), small()},
                     int32_t(r.below(200)),
                     r.one_in(20) ? 0.0f : 0.5f};
  };
  for (size_t n = r.below(3); n > 0; --n) g->options.set_option(r.of(options), random_text(r).c_str());
  uint32_t const nodes = 2 + r.below(10);
  for (uint32_t node = 1; node <= nodes; ++node) {
    std::vector<InputDef> inputs;
    std::vector<OutputDef> outputs;
    bool const first = node == 1, last = node == nodes;
    for (size_t n = first ? 0 : r.one_in(3) ? r.below(5) : 1; n > 0; --n)
      inputs.push_back({r.one_in(20) ? r.word() : node - 1 - uint32_t(r.below(std::min(node - 1, 2u))),
                        r.one_in(20) ? r.word() : 0});
    for (size_t n = last ? 0 : r.one_in(8) ? r.below(4) : 1; n > 0; --n) outputs.push_back(def());
    if (!first && r.one_in(6)) {
      std::vector<float> const data(r.below(64));
      g->append_const_node(node, def(), data.data(), data.size() * sizeof(float));
    } else {
      g->append_node(first  ? "Input"
                     : last ? "Output"
                            : r.of(ops),
                     r.one_in(30) ? r.word() : node, inputs, outputs);
    }
  }
  bool const sound = g->prepare() == 0;
  if (sound) test::run_once(*g);
  graph_registry_remove(id);
  return sound;
}

// ---- Remote calls, whose buffers are as long as they like

bool try_remote_call(uint64_t number) {
  test::Random r(number);
  uint32_t const counts[] = {uint32_t(r.below(6)), uint32_t(r.below(4)), uint32_t(r.one_in(4)),
                             uint32_t(r.one_in(4))};
  std::vector<Bytes> buffers;
  std::vector<remote_arg> slots;
  for (uint32_t i = 0; i < counts[0] + counts[1]; ++i) {
    Bytes& b = buffers.emplace_back(r.one_in(3) ? r.below(70) : 4 * r.below(16));
    for (size_t at = 0; at + 4 <= b.size(); at += 4) {
      uint32_t const word = r.one_in(2) ? r.below(4) : r.one_in(4) ? domains::image_network : r.word();
      std::memcpy(&b[at], &word, 4);
    }
  }
  for (Bytes& b : buffers) slots.push_back({.buffer = {b.data(), b.size()}});
  slots.resize(slots.size() + counts[2] + counts[3]);
  uint32_t const method = r.one_in(10) ? r.below(32) : r.below(5);
  uint32_t const word = remote_method(method, counts[0], counts[1], counts[2], counts[3]);
  return kavro_vul_v2_domains_skel_handle_invoke(0, 0, word, slots.data()) == 0;
}

// Inputs by their numbers, each of which can be tried again alone. Some are sound, or little was tried.
class BadInput : public testing::Test {
 protected:
  void try_all(bool (*one)(uint64_t number)) {
    auto const end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
    uint64_t tried = 0, sound = 0;
    {
      test::Silence const quiet;
      for (; std::chrono::steady_clock::now() < end; ++tried) sound += one(tried);
    }
    RecordProperty("tried", int(tried));
    EXPECT_GT(sound, 0);
    EXPECT_LT(sound, tried);
  }
};
TEST_F(BadInput, StoredNetworks) { try_all(try_stored); }
TEST_F(BadInput, StoredDefinitions) { try_all(try_definitions); }
TEST_F(BadInput, NetworksOfConfusedClients) { try_all(try_api); }
TEST_F(BadInput, RemoteCalls) { try_all(try_remote_call); }

}  // namespace
