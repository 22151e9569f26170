// What a run costs besides its ops: binding the buffers, the locks, the fast memory, the matrix unit, and the
// graph's own steps. The argument is the number of ops, which do nothing.
#include <benchmark/benchmark.h>

#include "include/graph.h"
#include "include/op_unit.h"
#include "tests/support/silence.h"
#include "tests/support/toy_ops.h"

int idle_impl(cls::Int32&, cls::Int32 const&) { return 0; }

namespace {

void idle_ops() { op<idle_impl>("Idle"); }

void execute(benchmark::State& state) {
  test::register_once<idle_ops>();
  Graph graph(1);
  {
    test::Silence const silence;
    OutputDef const number = {4, DType::Int32, {1, 1, 1, 1}};
    uint32_t last = 1;
    graph.append_node("Input", last, {}, {{number}});
    for (; last <= state.range(0); ++last) graph.append_node("Idle", last + 1, {{{last, 0}}}, {{number}});
    graph.append_node("Output", last + 1, {{{last, 0}}}, {});
    graph.prepare();
  }
  int32_t x = 0, y = 0;
  tarsine_nn_tensordef const in = {1, 1, 1, 1, &x, sizeof x, sizeof x, 0};
  tarsine_nn_tensordef out = {1, 1, 1, 1, &y, sizeof y, 0, 0};
  for (auto _ : state)
    if (graph.execute({&in, 1}, {&out, 1}) != 0) return state.SkipWithError("the run failed");
  state.counters["steps"] = double(graph.executable.size() - 1);
}
BENCHMARK(execute)->Arg(0)->Arg(1000)->UseRealTime();

}  // namespace
