// The scheduler on convolutions in slices, which never fit: 256 slices to a layer, each of which reads three
// of the layer before. Every fifth layer also reads the one five layers before it. The time for each op
// should stay nearly the same.
#include <benchmark/benchmark.h>

#include "bench/timing.h"
#include "include/graph.h"
#include "tests/support/bare_op.h"

using test::BareOp;

namespace {

constexpr uint32_t slices = 256, blocks_of_slice = 8;

void add_layer(Graph& g, std::vector<std::vector<BareOp*>>& layers) {
  uint64_t const layer = layers.size();
  layers.emplace_back();
  for (uint32_t i = 0; i < slices; ++i) {
    uint64_t const id = (layer * slices + i + 1) << 32 | (layer + 1);  // slices stem from the same node
    std::vector<BareOp*> producers;
    if (layer)
      for (uint32_t k = i ? i - 1 : 0; k <= i + 1 && k < slices; ++k)
        producers.push_back(layers[layer - 1][k]);
    if (layer >= 5 && layer % 5 == 0) producers.push_back(layers[layer - 5][i]);
    layers.back().push_back(&test::add_bare_op(g, id, producers, std::vector(blocks_of_slice, 2048u)));
  }
}

void sliced(benchmark::State& state) {
  Graph graph(1);
  graph.vtcm.size = 1 << 20;
  graph.options.sched_debug = 0;
  std::vector<std::vector<BareOp*>> layers;
  while (graph.op_map.size() < uint64_t(state.range(0))) add_layer(graph, layers);
  for (auto _ : state) {
    std::vector<uint64_t> order;
    uint64_t next_id = 0;
    if (graph.schedule_for_alloc(graph.op_map, order, next_id)) return state.SkipWithError("no order");
  }
  state.counters["time/op"] = time_for_each_of(state.range(0));
}
BENCHMARK(sliced)
    ->Arg(6400)
    ->Arg(12800)
    ->Arg(25600)
    ->Arg(51200)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1);

}  // namespace
