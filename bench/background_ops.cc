// What it costs to have a vector thread run an op, and what is won: 16 ops of a graph, run in place, each
// waited for at once, and all started before the first is waited for. The argument is the number of floats
// that each of them takes.
#include <benchmark/benchmark.h>

#include <mutex>

#include "include/op_unit.h"
#include "tests/support/network.h"

template <uint64_t flags> int negate_impl(cls::PlainFloat& out, cls::PlainFloat const& in) {
  return pointwise(out, std::negate<float>(), in);
}

namespace {

void run(benchmark::State& bench, char const* op_name, bool early) {
  static std::once_flag registered;
  std::call_once(registered, [] {
    op<negate_impl<0>>("BenchNegate");
    op<negate_impl<uses_zel>>("BenchSpawnedNegate", DEFAULT, uses_zel);
  });
  constexpr int ops = 16;
  test::Network n;
  uint32_t const x = n.constant(std::vector<float>(bench.range(), 1));
  for (int i = 0; i < ops; ++i) n.node(op_name, {x});
  if (n.finish(early) != 0) return bench.SkipWithError("no memory");
  for (auto _ : bench) {
    n.graph.run.flags = 0;
    if (pelk::continue_execution_fast(n.graph.run, &n.graph) != 0) return bench.SkipWithError("failed");
  }
  bench.SetItemsProcessed(bench.iterations() * ops);
}

void in_place(benchmark::State& bench) { run(bench, "BenchNegate", false); }
void each_waited_for(benchmark::State& bench) { run(bench, "BenchSpawnedNegate", false); }
void all_started_first(benchmark::State& bench) { run(bench, "BenchSpawnedNegate", true); }
BENCHMARK(in_place)->Arg(32)->Arg(1 << 16)->UseRealTime();
BENCHMARK(each_waited_for)->Arg(32)->Arg(1 << 16)->UseRealTime();
BENCHMARK(all_started_first)->Arg(32)->Arg(1 << 16)->UseRealTime();

}  // namespace
