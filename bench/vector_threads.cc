// Whole networks with and without the vector threads, whose number is the last argument.
#include "tests/support/vector_threads.h"

#include <benchmark/benchmark.h>

#include "examples/silence.h"
#include "tests/support/client.h"
#include "tests/support/toy_ops.h"

// Set by independent_ops before its network runs, and only read while the ops are working.
static uint64_t cycles_of_work = 0;
int some_work_impl(cls::Int32& out, cls::Int32 const& in, cls::Int32 const& which) {
  // Spins instead of sleeping, so the op really occupies its thread. The unsigned difference stays
  // right even if the counter wraps around.
  for (uint64_t const start = drel_cycle_counter(); drel_cycle_counter() - start < cycles_of_work;) {}
  return pointwise(out, std::plus<float>(), in, which);
}

namespace {

// Code 128 stands for 0, and the codes 0 to 255 for -4 to about 3.97.
constexpr kernels::encoding codes = {1 / 32.0f, 128};

// A chain: each op takes the output of the one before and keeps its size.
struct Layers {
  char const* name;
  coords size;
  DType input;
  std::vector<char const*> ops;
};
// The first benchmark argument is an index into this list, so a new entry anywhere but at the end
// renumbers the cases after it.
Layers const networks[] = {
    {"the example", {1, 224, 224, 3}, DType::Float32, {"Quantize", "HardSwish"}},
    {"one look-up", {1, 224, 224, 3}, DType::QUint8, {"HardSwish"}},
    {"ten look-ups and clamps",
     {1, 224, 224, 3},
     DType::QUint8,
     {"HardSwish", "Relu", "HardSwish", "Relu", "HardSwish", "Relu", "HardSwish", "Relu", "HardSwish",
      "Relu"}},
    {"the same, 56 x 56 x 64",
     {1, 56, 56, 64},
     DType::QUint8,
     {"HardSwish", "Relu", "HardSwish", "Relu", "HardSwish", "Relu", "HardSwish", "Relu", "HardSwish",
      "Relu"}},
    {"the same, 512 x 512 x 32",
     {1, 512, 512, 32},
     DType::QUint8,
     {"HardSwish", "Relu", "HardSwish", "Relu", "HardSwish", "Relu", "HardSwish", "Relu", "HardSwish",
      "Relu"}},
};

// Runs it with any data.
void run(benchmark::State& state, test::Client& n) {
  {
    // Only preparation is silenced: the block ends before the timed loop.
    Silence const quiet;
    if (n.prepare() != 0) return state.SkipWithError("no such network");
  }
  Graph& g = n.graph();
  // Sized by what the tensors store, and zeroed by the vector.
  Bytes in(g.input_tensors[0]->total_storage_bytes()), out(g.output_tensors[0]->total_storage_bytes());
  tarsine_nn_tensordef const from = {0, 0, 0, 0, in.data(), uint32_t(in.size()), uint32_t(in.size()), 0};
  tarsine_nn_tensordef to = {0, 0, 0, 0, out.data(), uint32_t(out.size()), 0, 0};
  for (auto _ : state)
    if (g.execute({&from, 1}, {&to, 1}) != 0) return state.SkipWithError("the run failed");
  state.counters["spawned"] = g.spawn_count;
}

// Light ops, which wait for their data rather than compute.
void light_ops(benchmark::State& state) {
  Layers const& layers = networks[state.range(0)];
  // Declared before the client, so the pool is destroyed after it.
  test::pool_of const pool(uint32_t(state.range(1)));
  test::Client n;
  uint32_t last =
      n.input(layers.size, layers.input, layers.input == DType::Float32 ? kernels::encoding{} : codes);
  for (char const* const op : layers.ops) last = n.node(op, {last}, layers.size, DType::QUint8, codes);
  // The ops leave codes of 8 bits, so a network that starts from real numbers needs this step to
  // end with them.
  if (layers.input == DType::Float32) last = n.node("Dequantize", {last}, layers.size, DType::Float32);
  n.output({last});
  run(state, n);
  state.SetLabel(layers.name);
}
// The range includes its end, hence the - 1: five networks, each with 0 and 4 threads. Real time
// is needed because the main thread's processor time would miss what other threads do.
BENCHMARK(light_ops)
    ->ArgsProduct({benchmark::CreateDenseRange(0, std::size(networks) - 1, 1), {0, 4}})
    ->UseRealTime();

void working_ops() { op<some_work_impl>("SomeWork", DEFAULT, uses_zel); }

// 32 ops that don't need each other. The argument is the cycles that each takes.
void independent_ops(benchmark::State& state) {
  toy_ops();
  // The library calls this function repeatedly, for each pair of arguments and while it looks for
  // a number of rounds, but the op must be registered only once.
  test::register_once<working_ops>();
  cycles_of_work = state.range(0);
  test::pool_of const pool(uint32_t(state.range(1)));
  constexpr coords size = {1, 1, 1, 4};
  test::Client n;
  uint32_t const in = n.input(size, DType::Int32);
  std::vector<uint32_t> results;
  // Each node adds a different constant, so no two of them compute the same thing.
  for (int32_t i = 0; i < 32; ++i)
    results.push_back(n.node("SomeWork", {in, n.constant<int32_t>(n.def(size, DType::Int32), {i, i, i, i})},
                             size, DType::Int32));
  // The sum needs all 32 results, so none of the ops is superfluous, and the network has a single
  // output as run expects.
  n.output({n.node("ToySum", results, size, DType::Int32)});
  run(state, n);
}
// One after another, the ops spin for at least 32 x 2,000 = 64,000 cycles in the smallest case and
// 16 million in the largest. This shows from what size of op the threads pay off.
BENCHMARK(independent_ops)->ArgsProduct({{2'000, 20'000, 50'000, 500'000}, {0, 4}})->UseRealTime();

}  // namespace
