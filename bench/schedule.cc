// The scheduler on convolutions in slices, which never fit: 256 slices to a layer, each of which reads three
// of the layer before. Every fifth layer also reads the one five layers before it. The time for each op
// should stay nearly the same.
#include <benchmark/benchmark.h>

#include "include/graph.h"
#include "tests/support/block_op.h"

namespace {

constexpr uint32_t slices = 256, blocks_of_slice = 8;

void add_layer(Graph& g, std::vector<std::vector<BlockOp*>>& layers) {
  uint64_t const layer = layers.size();
  layers.emplace_back();
  for (uint32_t i = 0; i < slices; ++i) {
    uint64_t const id = (layer * slices + i + 1) << 32 | (layer + 1);  // slices stem from the same node
    auto op = std::make_unique<BlockOp>(g, id, MemoryClass::TCM);
    if (layer)
      for (uint32_t k = i ? i - 1 : 0; k <= i + 1 && k < slices; ++k)
        op->producers.push_back(layers[layer - 1][k]);
    if (layer >= 5 && layer % 5 == 0) op->producers.push_back(layers[layer - 5][i]);
    for (BlockOp const* p : op->producers)
      op->reads.insert(op->reads.end(), p->writes.begin(), p->writes.end());
    for (uint32_t k = 0; k < blocks_of_slice; ++k)
      op->writes.push_back(g.allocator->new_block(2048, 2048, MemoryClass::TCM));
    layers.back().push_back(op.get());
    g.op_map[id] = std::move(op);
  }
}

void sliced(benchmark::State& state) {
  Graph graph(1);
  graph.vtcm.size = 1 << 20;
  graph.options.sched_debug = 0;
  std::vector<std::vector<BlockOp*>> layers;
  while (graph.op_map.size() < uint64_t(state.range(0))) add_layer(graph, layers);
  for (auto _ : state) {
    std::vector<uint64_t> order;
    uint64_t next_id = 0;
    if (graph.schedule_for_alloc(graph.op_map, order, next_id)) return state.SkipWithError("no order");
  }
  state.counters["time/op"] = benchmark::Counter(
      state.range(0), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(sliced)
    ->Arg(6400)
    ->Arg(12800)
    ->Arg(25600)
    ->Arg(51200)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(1);

}  // namespace
