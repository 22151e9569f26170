// The planners on networks of 1,000 to 50,000 blocks. The time for each block at 50,000 is to be at most
// three times that at 1,000.
#include <benchmark/benchmark.h>

#include <random>

#include "bench/timing.h"
#include "tests/support/block_graph.h"

namespace {

// Ops that write a tensor of some croutons each, and read what one to three of the last ten wrote.
struct Network : test::BlockGraph {
  Network(size_t blocks, MemoryClass c) {
    std::mt19937 random(1);
    allocator.set_tcm_pool(nullptr, 1 << 20);  // which 1,000 blocks more than fill
    for (uint32_t made = 0, n; made < blocks; made += n) {
      std::vector<Tensor const*> inputs;
      for (size_t i = 1 + random() % 3; i-- && !run_list.empty();)
        inputs.push_back(
            op(run_list.size() - 1 - random() % std::min<size_t>(run_list.size(), 10)).outputs[0].get());
      n = 1 + random() % 16;
      add_op(inputs, random() % 4 ? 0 : uint64_t(pelk::for_dma)).write_croutons(c, n);
    }
  }
};

void count_blocks(benchmark::State& state) {
  state.counters["time/block"] = time_for_each_of(state.range(0));
}

void tcm(benchmark::State& state, test::Planner planner) {
  Network network(state.range(0), MemoryClass::TCM);
  for (auto _ : state)
    if (planner.plan(network.allocator, network.run_list)) return state.SkipWithError("no plan");
  count_blocks(state);
}

void physical(benchmark::State& state) {
  std::unique_ptr<Network> network;
  for (auto _ : state) {
    state.PauseTiming();  // the pools are made for good
    network = std::make_unique<Network>(state.range(0), MemoryClass::Plain);
    state.ResumeTiming();
    if (network->allocator.allocate_physical(network->run_list)) return state.SkipWithError("no plan");
  }
  count_blocks(state);
}

// The question that rescheduling asks for each op about the 96 behind it.
void conflicts(benchmark::State& state) {
  Network network(50000, MemoryClass::TCM);
  if (network.allocator.allocate_tcm_blocks(network.run_list, true)) return state.SkipWithError("no plan");
  size_t const ops = network.run_list.size();
  for (auto _ : state) {
    std::vector<fa::OpRanges> ranges;
    for (Op const* const op : network.run_list) ranges.push_back(network.allocator.compute_ranges(*op));
    for (size_t a = 0; a < ops; ++a)
      for (size_t b = a + 1; b <= std::min(a + 96, ops - 1); ++b)
        benchmark::DoNotOptimize(blocks_conflict(ranges[a], ranges[b]));
  }
  state.SetItemsProcessed(state.iterations() * ops * 96);
}

void sizes(benchmark::internal::Benchmark* b) { b->Arg(1000)->Arg(10000)->Arg(50000); }
BENCHMARK_CAPTURE(tcm, simple, test::simple)->Apply(sizes);
BENCHMARK_CAPTURE(tcm, reserving, test::reserving)->Apply(sizes);
BENCHMARK_CAPTURE(tcm, bestfit, test::bestfit)->Apply(sizes);
BENCHMARK_CAPTURE(tcm, firstfit, test::firstfit)->Apply(sizes);
BENCHMARK(physical)->Apply(sizes);
BENCHMARK(conflicts);

}  // namespace
