// A run takes no memory from the heap, on any of its threads; and what happens where the heap has none left.
#include <atomic>
#include <cerrno>

#include "include/c_interface.h"
#include "platform/testing.h"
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

TEST(AllocationsThreaded, NorDoesAYield) {
  test::Client n;
  n.output({n.input({1, 1, 1, 1}, DType::Float32)});
  ASSERT_EQ(n.prepare(), 0);
  Graph& g = n.graph();
  g.executable[1].run = [](void const*, Graph*) { return 101; };
  VtcmCacheInstance const held(g.vtcm);  // so that somebody can wait for it before the run begins
  platform::request_release();

  float x = 0, y = 0;
  tarsine_nn_tensordef const in = {1, 1, 1, 1, &x, sizeof x, sizeof x, 0};
  tarsine_nn_tensordef out = {1, 1, 1, 1, &y, sizeof y, 0, 0};
  size_t const before = allocations;
  EXPECT_EQ(g.execute({&in, 1}, {&out, 1}), 0);
  EXPECT_EQ(allocations - before, 0u);
  EXPECT_EQ(test::yields_of(g), 1u);
}

// A client whose network finds no memory is refused, and all others go on.
TEST(Allocations, WithoutMemoryANetworkIsRefusedOrTornDown) {
  constexpr coords size = {1, 8, 8, 32};
  test::Client n;
  n.output({n.node("Relu6", {n.input(size, DType::Float32)}, size, DType::Float32)});
  ASSERT_EQ(n.prepare(), 0);
  Bytes const stored = n.graph().stored(), image(8 * 8 * 32 * 4);
  uint32_t id = 0;
  size_t refused = 0;
  for (; id == 0 && refused < 100'000; ++refused) {
    test::Silence const quiet;
    possible = allocations + refused;
    try {
      graph_create_from_buffer(&id, stored);
    } catch (std::bad_alloc const&) {}
    possible = SIZE_MAX;
  }
  ASSERT_NE(id, 0u);
  if (refused == 1) GTEST_SKIP() << "a sanitizer always finds some";
  EXPECT_EQ(test::Client::execute(*graph_registry_find_graph(id), {image})[0], image);
  possible = allocations.load();
  int const removed = graph_registry_remove(id);
  possible = SIZE_MAX;
  EXPECT_EQ(removed, 0);
}

}  // namespace
