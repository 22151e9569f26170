// The sequencer on convolutions in slices: 16 to a layer, each of which reads three of the layer before.
// Those of the first half need twice the fast memory that there is, so that data has to leave it. Twice as
// many ops should take at most 2.6 times as long, and 51,200 of them 5 s.
#include <benchmark/benchmark.h>

#include "bench/timing.h"
#include "bench/warm_heap.h"
#include "src/seq/initial_sequencer.h"
#include "tests/support/block_graph.h"

namespace {

constexpr uint32_t slices = 16, tcm_size = 8 << 20;

struct SlicedNetwork {
  explicit SlicedNetwork(uint64_t ops) {
    std::vector<Tensor const*> before;
    for (uint64_t layer = 0; graph.op_map.size() < ops; ++layer) {
      std::vector<Tensor const*> made;
      for (uint64_t i = 0; i < slices; ++i) {
        uint64_t const id = (layer * slices + i + 1) << 32 | (layer + 1);  // slices stem from the same node
        std::vector<Tensor const*> inputs;
        if (layer)
          for (uint64_t k = i ? i - 1 : 0; k <= i + 1 && k < slices; ++k) inputs.push_back(before[k]);
        auto op = std::make_unique<test::BlockOp>(graph, id, std::move(inputs), pelk::uses_kro);
        made.push_back(op->write(MemoryClass::TCM, 2 * layer * slices < ops ? 512 << 10 : 16 << 10));
        graph.op_map[id] = std::move(op);
      }
      before = std::move(made);
    }
    graph.vtcm.size = tcm_size;
    graph.allocator->set_tcm_pool(nullptr, tcm_size);
    graph.options.resolve_level_defaults();
    graph.next_id = uint32_t(ops) + slices + 1;  // for spills
  }
  Graph graph{1};
};

bool sequence(SlicedNetwork& network, char const* subsequencer) {
  Graph& g = network.graph;
  if (*subsequencer) g.options.df_subsequencer = subsequencer;
  bool on_trial = false;
  InitialSequencer sequencer(g, g.op_map.size(), on_trial);
  sequencer.options.apply_graph_options(g.options, tcm_size);
  sequencer.options.combined_flow = 0;  // the cut scheduler isn't asked
  return sequencer.run() == 0 && sequencer.has_order;
}

void sliced(benchmark::State& state, char const* subsequencer) {
  keep_heap_warm();
  uint64_t const ops = uint64_t(state.range(0));
  sequence(*std::make_unique<SlicedNetwork>(ops), subsequencer);
  for (auto _ : state) {
    state.PauseTiming();
    auto network = std::make_unique<SlicedNetwork>(ops);
    state.ResumeTiming();
    if (!sequence(*network, subsequencer)) state.SkipWithError("no order");
    state.PauseTiming();
    network.reset();
    state.ResumeTiming();
  }
  state.counters["time/op"] = time_for_each_of(ops);
}
void sizes(benchmark::internal::Benchmark* b) {
  for (int const ops : {6400, 12800, 25600, 51200}) b->Arg(ops);
  b->Unit(benchmark::kMillisecond)->Iterations(1);
}
BENCHMARK_CAPTURE(sliced, default, "")->Apply(sizes);
BENCHMARK_CAPTURE(sliced, df_topo, "df_topo")->Apply(sizes);
BENCHMARK_CAPTURE(sliced, greedy, "maximal_perturbed_greedy")->Apply(sizes);

}  // namespace
