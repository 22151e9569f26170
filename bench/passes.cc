// Building a graph and the passes over its definitions, on long chains and on wide graphs. The time per node
// at 50,000 should be at most twice that at 1,000.
#include <benchmark/benchmark.h>

#include "bench/timing.h"
#include "bench/warm_heap.h"
#include "include/graph.h"
#include "include/op_unit.h"

int passes_next(cls::Int32& out, cls::Int32 const& in) {
  *static_cast<int32_t*>(out.raw_data()) = *static_cast<int32_t const*>(in.raw_data()) + 1;
  return 0;
}

namespace {

constexpr OutputDef number[] = {{4, DType::Int32, {1, 1, 1, 1}}};

void add(Graph& g, uint32_t node, uint32_t input) {
  g.append_node("Next", node, std::array<InputDef, 1>{{{input, 0}}}, number);
}
void add_constant(Graph& g, uint32_t node) {
  uint32_t const value = 2 * node;
  g.append_const_node(node, number[0], &value, sizeof value);
}

// Two equal chains, which become one.
void chains(Graph& g, uint32_t n) {
  g.append_node("In", 1, {}, number);
  for (uint32_t id = 2; id < n; ++id) add(g, id, id < 4 ? 1 : id - 2);
  g.append_node("Out", n, std::array<InputDef, 2>{{{n - 1, 0}, {n - 2, 0}}}, {});
}

// Equal nodes side by side, all read by one.
void wide(Graph& g, uint32_t n) {
  g.append_node("In", 1, {}, number);
  std::vector<InputDef> all;
  for (uint32_t id = 2; id < n; ++id) {
    add(g, id, 1);
    all.push_back({id, 0});
  }
  g.append_node("Out", n, all, {});
}

// A chain that becomes one constant.
void folded_chain(Graph& g, uint32_t n) {
  add_constant(g, 1);
  for (uint32_t id = 2; id < n; ++id) add(g, id, id - 1);
  g.append_node("Out", n, std::array<InputDef, 1>{{{n - 1, 0}}}, {});
}

// Nodes side by side that each become a constant, all read by one.
void folded_wide(Graph& g, uint32_t n) {
  std::vector<InputDef> all;
  for (uint32_t id = 1; id + 1 < n; id += 2) {
    add_constant(g, id);
    add(g, id + 1, id);
    all.push_back({id + 1, 0});
  }
  g.append_node("Out", n, all, {});
}

void passes(benchmark::State& state, void (*build)(Graph&, uint32_t)) {
  if (pelk::registered_ops(pelk::make_opname("Next")).empty()) op<passes_next>("Next");
  uint32_t const n = state.range(0);
  auto const round = [&] {
    Graph g(1);
    build(g, n);
    return !failed(g.dead_code_removal_and_cse()) && !failed(g.const_prop_and_cse(false));
  };
  keep_heap_warm();
  if (!round()) return state.SkipWithError("a pass failed");  // also warms up
  for (auto _ : state) round();
  state.counters["per node"] = time_for_each_of(n);
}

void sizes(benchmark::internal::Benchmark* b) {
  b->Arg(1000)->Arg(10000)->Arg(50000)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(passes, chains, chains)->Apply(sizes);
BENCHMARK_CAPTURE(passes, wide, wide)->Apply(sizes);
BENCHMARK_CAPTURE(passes, folded_chain, folded_chain)->Apply(sizes);
BENCHMARK_CAPTURE(passes, folded_wide, folded_wide)->Apply(sizes);

}  // namespace
