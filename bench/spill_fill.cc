// Spilling: the ops beside a plain copy of their blocks, and the pass on long run lists.
#include <benchmark/benchmark.h>

#include <cstring>
#include <random>

#include "tests/support/block_graph.h"

namespace {

// Ops read what others have just written, and now and then something older.
struct Network : test::BlockGraph {
  explicit Network(size_t steps) {
    std::mt19937 random(1);
    while (run_list.size() < steps) {
      std::vector<Tensor const*> inputs;
      for (uint32_t n = 1 + random() % 2; n-- && !run_list.empty();) {
        size_t const reach = std::min<size_t>(run_list.size(), random() % 4 ? 5 : 60);
        inputs.push_back(op(run_list.size() - 1 - random() % reach).outputs[0].get());
      }
      add_op(inputs).write_croutons(MemoryClass::TCM, 1 + random() % 16);
    }
    allocator.set_tcm_pool(nullptr, 5 << 16);
  }
};

void insert(benchmark::State& state) {
  size_t made = 0;
  for (auto _ : state) {
    state.PauseTiming();
    auto network = std::make_unique<Network>(state.range(0));
    state.ResumeTiming();
    if (network->graph.insert_spill_fill()) return state.SkipWithError("no room");
    state.PauseTiming();
    made = network->graph.run_list.size() - state.range(0);
    network.reset();
    state.ResumeTiming();
  }
  state.counters["inserted"] = made;
}
BENCHMARK(insert)->Arg(1000)->Arg(10000)->Arg(50000)->Unit(benchmark::kMillisecond);

}  // namespace
