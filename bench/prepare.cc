// All of prepare(), with the default options, on graphs of 1,000 to 50,000 nodes. The time for each node
// should at most double from the smallest to the largest.
#include <benchmark/benchmark.h>

#include "bench/timing.h"
#include "bench/warm_heap.h"
#include "include/graph.h"
#include "tests/support/silence.h"
#include "tests/support/toy_ops.h"

namespace {

// Appends nodes that all have the same extents. The first one is the input.
class Builder {
 public:
  explicit Builder(Graph& g) : graph_(g) { node("Input", {}); }

  uint32_t node(std::string const& op, std::vector<uint32_t> const& sources, float stepsize = 0.1f) {
    std::vector<InputDef> inputs;
    for (uint32_t const source : sources) inputs.push_back({source, 0});
    OutputDef const output = {4, DType::QUint8, {1, 8, 8, 32}, 100, stepsize};
    check(graph_.append_node(op, ++last_, inputs, {&output, op == "Output" ? 0u : 1u}));
    return last_;
  }
  // With an encoding of its own, so that it is not merged with others that read the same.
  uint32_t unique_node(std::string const& op, uint32_t source) {
    return node(op, {source}, 0.1f + 1e-6f * float(last_));
  }
  uint32_t size() const { return last_; }

 private:
  static void check(GraphStatus status) {
    if (failed(status)) throw std::runtime_error("no such network");
  }

  Graph& graph_;
  uint32_t last_ = 0;
};

constexpr uint32_t input = 1;

// Each node reads the one before it.
void chain(Builder& b, char const* op, uint32_t nodes) {
  uint32_t x = input;
  while (b.size() + 1 < nodes) x = b.node(op, {x});
  b.node("Output", {x});
}

// The same where each node encodes anew: rules make tables of them, and one table of all.
void recoding_chain(Builder& b, char const* op, uint32_t nodes) {
  uint32_t x = input;
  while (b.size() + 1 < nodes) x = b.unique_node(op, x);
  b.node("Output", {x});
}

// Half of the nodes read the input; the others add their results up in pairs.
void wide(Builder& b, char const* op, uint32_t nodes) {
  std::deque<uint32_t> open;
  while (open.size() < nodes / 2) open.push_back(b.unique_node(op, input));
  while (open.size() > 1) {
    open.push_back(b.node("ToyAdd", {open[0], open[1]}));
    open.erase(open.begin(), open.begin() + 2);
  }
  b.node("Output", {open[0]});
}

// All nodes read the input, and one reads them all: their results are all there at once.
void fan(Builder& b, char const* op, uint32_t nodes) {
  std::vector<uint32_t> all;
  while (b.size() + 2 < nodes) all.push_back(b.unique_node(op, input));
  b.node("Output", {b.node("ToySum", all)});
}

using Form = void (*)(Builder&, char const* op, uint32_t nodes);

void prepare(benchmark::State& state, Form form, char const* op) {
  keep_heap_warm();
  toy_ops();
  test::Silence const silence;
  uint32_t const nodes = uint32_t(state.range(0));
  std::unique_ptr<Graph> graph;
  auto const build = [&] {
    graph.reset();
    graph = std::make_unique<Graph>(1);
    Builder builder(*graph);
    form(builder, op, nodes);
  };
  build();
  if (graph->prepare() != 0) return state.SkipWithError("not prepared");  // also warms up
  for (auto _ : state) {
    state.PauseTiming();
    build();
    state.ResumeTiming();
    graph->prepare();
  }
  state.counters["steps"] = double(graph->executable.size());
  state.counters["per node"] = time_for_each_of(nodes);
}

void sizes(benchmark::internal::Benchmark* b) {
  b->Arg(1000)->Arg(10000)->Arg(50000)->Unit(benchmark::kMillisecond);
}

// Ops that stay as they are, in main memory; and ops that rules turn into several, in the fast memory and in
// the background.
BENCHMARK_CAPTURE(prepare, plain_chain, chain, "ToyNegate")->Apply(sizes);
BENCHMARK_CAPTURE(prepare, plain_wide, wide, "ToyNegate")->Apply(sizes);
BENCHMARK_CAPTURE(prepare, plain_fan, fan, "ToyNegate")->Apply(sizes);
BENCHMARK_CAPTURE(prepare, rewritten_chain, chain, "Relu6")->Apply(sizes);
BENCHMARK_CAPTURE(prepare, folded_chain, recoding_chain, "Relu6")->Apply(sizes);
BENCHMARK_CAPTURE(prepare, rewritten_wide, wide, "Relu6")->Apply(sizes);

}  // namespace
