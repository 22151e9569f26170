// Spilling: the ops beside a plain copy of their blocks, and the pass on long run lists.
#include <benchmark/benchmark.h>

#include <cstring>
#include <random>

#include "include/spillfill_types.h"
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

// All blocks of a tensor, one by one or in pieces of several.
struct Spilled : test::BlockGraph {
  static constexpr uint32_t blocks = 512;
  explicit Spilled(uint32_t together) {
    std::vector<void*> places;
    for (uint32_t i = 0; i < blocks; ++i) places.push_back(memory + 2048 * (i + i / together));
    auto const* const t = add_op().write_croutons(MemoryClass::TCM, blocks);
    pelk::SpillFillRequest request{1, {{t}}, {}};
    t->get_memory_blocks(request.blocks);
    spill = graph.make_spill_fill_pair(request).spill;
    run_list.push_back(spill);
    allocator.allocate_physical(run_list);
    allocator.set_mode(pelk::Allocator::Resolve);
    spill->allocate();
    std::ranges::copy(places, static_cast<LayoutTensor const*>(t)->blocktab_ptr());
    buffer = static_cast<char*>(spill->get_input_output(0, false)->raw_data());
  }
  std::unique_ptr<char[]> const owned{new char[2 * blocks * 2048]};
  char* const memory = owned.get();
  Op* spill;
  char* buffer;
};

void spill(benchmark::State& state) {
  Spilled s(state.range(0));
  for (auto _ : state) {
    s.spill->execute();
    s.graph.dma.wait_all();
  }
  state.SetBytesProcessed(state.iterations() * s.blocks * 2048);
}
void copy(benchmark::State& state) {
  Spilled s(1);
  for (auto _ : state)
    for (uint32_t i = 0; i < s.blocks; ++i) {
      std::memcpy(s.buffer + 2048 * i, s.memory + 4096 * i, 2048);
      benchmark::ClobberMemory();
    }
  state.SetBytesProcessed(state.iterations() * s.blocks * 2048);
}
BENCHMARK(copy);
BENCHMARK(spill)->Arg(1)->Arg(8);

}  // namespace
