// Building rewrite rules, and rewriting graphs with them. The time per node should hardly grow with the
// graph.
#include <benchmark/benchmark.h>

#include "include/rule_families.h"
#include "src/optimize_passes.h"

namespace rules {
namespace {

constexpr int n_families = 100;
constexpr OutputDef image = {4, QUint8, {1, 8, 8, 32}, 0, 1};

std::string name(char const* stem, int family) { return stem + std::to_string(family); }

// Fifteen rules for each of a hundred families, spread over the priorities as those of real ones are.
void families() {
  for (int i = 0; i < n_families; ++i) {
    auto const op = [&](char const* stem) { return name(stem, i); };
    Tree const add = Op(op("Add"), "A", "B"), moved = Op(op("Relu"), "In");
    rule(1000, Op(op("TKA_Add"), "A", "B"), ALWAYS, add);
    rule(1000, Op(op("TKA_Relu"), "In"), DTYPE("In") == DTYPE("*"), moved);
    rule(2000 + i % 20, add, DIM("B", 0) * DIM("B", 1) * DIM("B", 2) == 1 && DIM("A", 3) > 1024,
         Op(op("BiasAdd"), "A", "B"));
    rule(2000 + i % 20, Op(op("Relu"), Op(op("Add"), LET("Bias", Op("$Const")), "X")), ALWAYS,
         Op(op("AddRelu"), "X", "Bias"));
    rule(2020 + i % 20, moved, SAME_ENCODING("In", "*") && DIM("*", 1) > 4 * TILE_HEIGHT,
         encoded(QUint8, 0, STEPSIZE("In") * 2, moved));
    for (int axis : {0, 1, 2}) {
      split(2100 + 2 * axis, add, axis, axis == 1 ? TILE_HEIGHT : 32, {"A", "B"});
      split(2100 + 2 * axis, moved, axis, axis == 1 ? TILE_HEIGHT : 32, {"In"});
    }
    rule(3000 + i, moved, DTYPE("In") == QUint8, Op(op("Table"), "In", gen_ConstScalar_f32(STEPSIZE("In"))));
    rule(3000 + i, Op(op("Table"), Op(op("Table"), "In", "A"), "B"), STEPSIZE("In") > 2, "In");
    pull_in(4010, {add, {"A", "B"}, op("Add")});
    push_out(4010, {add, {"A", "B"}, op("Add")});
  }
}

void build(benchmark::State& state) {
  size_t n = 0;
  void (*const tables[])() = {families};
  for (auto _ : state) n = pelk::OptimizationPasses(tables).rules.size();
  state.counters["rules"] = double(n);
  state.counters["per rule"] = benchmark::Counter(
      double(n), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(build)->Unit(benchmark::kMillisecond);

// A chain of sums and activations, each of some family.
void rewrite(benchmark::State& state) {
  void (*const tables[])() = {families};
  static pelk::OptimizationPasses const passes(tables);
  uint32_t const n = uint32_t(state.range(0));
  for (auto _ : state) {
    state.PauseTiming();
    auto g = std::make_unique<Graph>(1);
    g->make_op_node(pelk::make_opname("Input"), {1}, {}, &image);
    for (uint32_t i = 2; i <= n; ++i) {
      int const family = int(i * 7919 % n_families);
      if (i % 2)
        g->make_op_node(pelk::make_opname(name("TKA_Add", family)), {i}, {{i - 1}, {i / 2}}, &image);
      else
        g->make_op_node(pelk::make_opname(name("TKA_Relu", family)), {i}, {{i - 1}}, &image);
    }
    g->make_op_node(pelk::make_opname("Output"), {n + 1}, {{n}}, nullptr);
    state.ResumeTiming();
    if (pelk::rewrite(*g, passes) != 0) state.SkipWithError("rewriting failed");
    state.PauseTiming();
    g.reset();
    state.ResumeTiming();
  }
  state.counters["per node"] =
      benchmark::Counter(n, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(rewrite)->Arg(1000)->Arg(10000)->Arg(50000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace rules
