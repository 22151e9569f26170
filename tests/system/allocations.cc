// A run takes no memory from the heap, on any of its threads; and what happens where the heap has none left.
#include <atomic>
#include <cerrno>

#include "include/c_interface.h"
#include "include/kavro_domains.h"
#include "platform/testing.h"
#include "tests/fuzz/targets.h"
#include "tests/support/client.h"
#include "tests/support/silence.h"
#include "tests/support/yields.h"

static std::atomic<size_t> allocations;
static std::atomic<size_t> possible = SIZE_MAX;  // of them, where no sanitizer sees to the heap

// Every way to the heap is counted, in the whole test program: a sanitizer tells of each allocation; without
// one, these functions stand before those of the C library.
extern "C" {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
[[gnu::visibility("default")]] void __sanitizer_malloc_hook(void const volatile*, size_t) { ++allocations; }
#else
#pragma GCC visibility push(default)
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* __libc_memalign(size_t, size_t);

static bool count() { return allocations.fetch_add(1, std::memory_order_relaxed) < possible; }
void* malloc(size_t bytes) noexcept { return count() ? __libc_malloc(bytes) : nullptr; }
void* calloc(size_t n, size_t bytes) noexcept { return count() ? __libc_calloc(n, bytes) : nullptr; }
void* realloc(void* old, size_t bytes) noexcept { return count() ? __libc_realloc(old, bytes) : nullptr; }
void* aligned_alloc(size_t unit, size_t bytes) noexcept {
  return count() ? __libc_memalign(unit, bytes) : nullptr;
}
int posix_memalign(void** memory, size_t unit, size_t bytes) noexcept {
  *memory = aligned_alloc(unit, bytes);
  return *memory ? 0 : ENOMEM;
}
#pragma GCC visibility pop
#endif
}

namespace {

// While it lives, the heap has room for so many allocations more.
struct LastMemory {
  explicit LastMemory(size_t left) { possible = allocations + left; }
  ~LastMemory() { possible = SIZE_MAX; }
};

bool has_op(Graph const& g, uint64_t flags) {
  return std::ranges::any_of(g.run_list,
                             [&](Op const* op) { return (op->get_flag_word() & flags) == flags; });
}

// From its first run on, as it was prepared and as it was read.
TEST(AllocationsThreaded, ARunMakesNone) {
  constexpr coords size = {1, 64, 64, 32};
  kernels::encoding const fine = {1 / 16.0f, 100}, coarse = {1 / 8.0f, 20};
  test::Client n;
  uint32_t x = n.input(size, DType::Float32);
  x = n.node("Quantize", {x}, size, DType::QUint8, fine);
  x = n.node("Relu6", {x}, size, DType::QUint8, fine);
  x = n.node("Floor", {x}, size, DType::QUint8, coarse);
  n.output({x, n.node("Dequantize", {x}, size, DType::Float32)});
  size_t const at_start = allocations;
  ASSERT_EQ(n.prepare(), 0);
  ASSERT_GT(allocations, at_start) << "nothing is counted";
  ASSERT_TRUE(has_op(n.graph(), pelk::for_dma | pelk::move_early));
  ASSERT_TRUE(has_op(n.graph(), pelk::for_zel | pelk::move_early));
  Bytes const stored = n.graph().stored();
  pelk::Deserializer d(stored.data(), stored.size());
  Graph read(7, d, true);

  constexpr uint32_t elements = size[1] * size[2] * size[3];
  std::vector<float> image(elements, 2.5f), floats(elements);
  std::vector<uint8_t> codes(elements);
  tarsine_nn_tensordef const in = {1, 64, 64, 32, image.data(), 4 * elements, 4 * elements, 0};
  tarsine_nn_tensordef out[] = {{1, 64, 64, 32, codes.data(), elements, 0, 0},
                                {1, 64, 64, 32, floats.data(), 4 * elements, 0, 0}};
  for (int run = 0; run < 600; ++run) {  // a list that grows with the runs would need more room by then
    Graph& graph = run % 2 ? read : n.graph();
    floats.back() = 0;
    size_t const before = allocations;
    GraphStatus const status = graph.execute({&in, 1}, out);
    ASSERT_EQ(allocations - before, 0u) << "in run " << run;
    ASSERT_EQ(status, 0);
    ASSERT_EQ(floats.back(), 2.0f);
  }
}

// Ops that choose how much they keep find their room in the first run.
TEST(AllocationsThreaded, NorDoesAnyOp) {
  test::Silence const quiet;
  std::vector<Bytes> const networks = fuzz::stored_networks.seeds();
  for (Bytes const& stored : networks) {
    pelk::Deserializer d(stored.data(), stored.size());
    Graph g(7, d, true);
    std::vector<Bytes> memory;
    auto const buffers_for = [&](std::vector<TensorPtr> const& tensors) {
      std::vector<tarsine_nn_tensordef> all;
      for (TensorPtr const& t : tensors) {
        uint32_t const bytes = uint32_t(t->total_storage_bytes());
        all.push_back({0, 0, 0, 0, memory.emplace_back(bytes, std::byte(0x41)).data(), bytes, bytes, 0});
      }
      return all;
    };
    std::vector const in = buffers_for(g.input_tensors);
    std::vector out = buffers_for(g.output_tensors);
    if (g.execute(in, out) != 0) continue;  // some numbers mean nothing to their op
    size_t const before = allocations;
    ASSERT_EQ(g.execute(in, out), 0);
    ASSERT_EQ(allocations - before, 0u) << "of network " << &stored - networks.data();
  }
}

TEST(AllocationsThreaded, NorDoesAYield) {
  test::Client n;
  n.output({n.input({1, 1, 1, 1}, DType::Float32)});
  ASSERT_EQ(n.prepare(), 0);
  Graph& g = n.graph();
  g.executable[1].run = [](void const*, Graph*) { return 101; };
  VtcmCacheInstance const held(g.vtcm);  // so that somebody can wait for it before the run begins
  {
    LastMemory const none(0);
    platform::request_release();
  }

  float x = 0, y = 0;
  tarsine_nn_tensordef const in = {1, 1, 1, 1, &x, sizeof x, sizeof x, 0};
  tarsine_nn_tensordef out = {1, 1, 1, 1, &y, sizeof y, 0, 0};
  size_t const before = allocations;
  EXPECT_EQ(g.execute({&in, 1}, {&out, 1}), 0);
  EXPECT_EQ(allocations - before, 0u);
  EXPECT_EQ(test::yields_of(g), 1u);
}

Bytes clamping_network() {
  constexpr coords size = {1, 8, 8, 32};
  test::Client n;
  n.output({n.node("Relu6", {n.input(size, DType::Float32)}, size, DType::Float32)});
  EXPECT_EQ(n.prepare(), 0);
  return n.graph().stored();
}

// A client whose network finds no memory is refused, and all others go on.
TEST(Allocations, WithoutMemoryANetworkIsRefusedOrTornDown) {
  Bytes const stored = clamping_network(), image(8 * 8 * 32 * 4);
  uint32_t id = 0;
  size_t refused = 0;
  for (; id == 0 && refused < 100'000; ++refused) {
    test::Silence const quiet;
    LastMemory const some(refused);
    try {
      graph_create_from_buffer(&id, stored);
    } catch (std::bad_alloc const&) {}
  }
  ASSERT_NE(id, 0u);
  if (refused == 1) GTEST_SKIP() << "a sanitizer always finds some";
  EXPECT_EQ(test::Client::execute(*graph_registry_find_graph(id), {image})[0], image);
  LastMemory const none(0);
  int const removed = graph_registry_remove(id);
  EXPECT_EQ(removed, 0);
}

// However many networks there are, they run and end without memory, and the next one is refused.
TEST(Allocations, NoNumberOfNetworksNeedsAnyToRun) {
  Bytes const stored = clamping_network();
  std::vector<float> image(8 * 8 * 32, 7), result(image.size());
  uint32_t const bytes = uint32_t(image.size() * sizeof(float));
  tarsine_nn_tensordef const in = {1, 8, 8, 32, image.data(), bytes, bytes, 0};
  tarsine_nn_tensordef out = {1, 8, 8, 32, result.data(), bytes, 0, 0};
  test::Silence const quiet;
  constexpr size_t plenty = 1'000'000;
  constexpr uint32_t networks = 300, first_id = 1000;
  domains::DeserializeOut ids;
  auto const load = [&](uint32_t network, size_t memory) {
    LastMemory const some(memory);
    try {
      return kavro_vul_v2_domains_deserialize({network, uint32_t(stored.size()), 0, {}}, stored, &ids);
    } catch (std::bad_alloc const&) { return -1; }
  };
  std::vector<domains::TeardownIn> loaded;
  size_t needed = 0;  // by each
  for (uint32_t network = first_id; network < first_id + networks; ++network) {
    if (load(network, needed / 2) == 0)  // a sanitizer always finds some
      kavro_vul_v2_domains_teardown({ids.id, network, ids.power_id, 0});
    size_t const before = allocations;
    ASSERT_EQ(load(network, plenty), 0);
    needed = allocations - before;
    loaded.push_back({ids.id, network, ids.power_id, 0});
    LastMemory const none(0);
    result.back() = 0;
    domains::ExecuteIn const run = {ids.id, 1, 1, network, ids.power_id, 0, {1, 1, {}}, {4, 4, 4}, 192};
    ASSERT_EQ(kavro_vul_v2_domains_execute(run, {&in, 1}, {&out, 1}), 0) << loaded.size() << " networks";
    ASSERT_EQ(result.back(), 6);
  }
  LastMemory const none(0);
  for (domains::TeardownIn const& network : loaded) ASSERT_EQ(kavro_vul_v2_domains_teardown(network), 0);
}

TEST(AllocationsThreaded, AThreadFindsMemoryBeforeItStartsOrDoesNotStart) {
  std::vector<drel_thread_t> threads(40);
  drel_thread_attr_t const attr{};
  auto const start = [&](drel_thread_t& id) {
    return drel_thread_create(
        &id, &attr, [](void*) {}, nullptr);
  };
  for (drel_thread_t& id : threads) ASSERT_EQ(start(id), 0);
  LastMemory const none(0);
  drel_thread_t one_more = 0;
  bool const started = start(one_more) == 0;  // a sanitizer always finds some
  for (drel_thread_t const id : threads) {
    int status;
    ASSERT_EQ(drel_thread_join(id, &status), 0);
  }
  int status;
  EXPECT_EQ(drel_thread_join(one_more, &status) == 0, started);
}

}  // namespace
