// Building rewrite rules, and rewriting graphs with them. The goals: at most 60 microseconds to build a rule;
// a time per node at 50,000 nodes of at most twice that at 1,000; no allocation for a rule that does not
// apply.
#include <benchmark/benchmark.h>

#include <cstdlib>

#include "bench/timing.h"
#include "bench/warm_heap.h"
#include "include/op_units.h"
#include "include/rule_families.h"
#include "src/optimize/passes.h"

static size_t allocations = 0;

[[gnu::noinline]] void* operator new(size_t bytes) {
  ++allocations;
  void* const memory = std::malloc(bytes);
  return memory ? memory : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace rules {
namespace {

using Tables = std::vector<void (*)()>;

constexpr int n_families = 100;
constexpr OutputDef image = {4, QUint8, {1, 8, 8, 32}, 0, 1};

// ---- Rules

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
    pull_in(4010, {.op = add, .data = {"A", "B"}});
    push_out(4010, {.op = add, .data = {"A", "B"}});
  }
}

Tables const core = {core_rules, slice_and_pad_rules, concat_rules}, many = {families};

Tables all_units() {
  Tables all;
  for (OpUnit const& unit : op_units)
    if (unit.rules) all.push_back(unit.rules);
  return all;
}

void build(benchmark::State& state, Tables const& tables) {
  size_t n = 0;
  for (auto _ : state) n = pelk::OptimizationPasses(tables).rules.size();
  state.counters["rules"] = double(n);
  state.counters["per rule"] = time_for_each_of(n);
}
// Rules are never freed, so only a few times.
BENCHMARK_CAPTURE(build, all_units, all_units())->Iterations(20)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(build, families, many)->Iterations(20)->Unit(benchmark::kMillisecond);

// ---- Graphs

// Nodes are numbered as they come, or the other way round.
class Builder {
 public:
  Builder(Graph& g, uint32_t nodes, bool backwards) : graph_(g), nodes_(nodes), backwards_(backwards) {}

  bool full() const { return made_ >= nodes_; }
  OpRef node(std::string const& op, std::vector<OpRef> inputs, uint32_t rows = 8) {
    OutputDef d = image;
    d.max_sizes[1] = rows;
    ++made_;
    OpRef const id = {backwards_ ? nodes_ + 100 - made_ : made_};
    graph_.make_op_node(pelk::make_opname(op), id, std::move(inputs), op == "Output" ? nullptr : &d);
    return id;
  }
  OpRef rows(uint32_t n) { return graph_.gen_Shape(any_, std::array{0u, n, 0u, 0u}); }
  OpRef size(uint32_t rows) { return graph_.gen_Shape(any_, std::array{1u, rows, 8u, 32u}); }
  OpRef number(int32_t x) { return graph_.gen_Const_scalar_int32(any_, x); }

 private:
  Graph& graph_;
  uint32_t const nodes_;
  bool const backwards_;
  OpDef const any_{graph_, {1}, {}, {}, &image};
  uint32_t made_ = 0;
};

// The next piece of a chain, behind x.
using Link = OpRef (*)(Builder&, OpRef x);

// Slices of a padded join of joins: work for most passes of the core.
OpRef slices_and_joins(Builder& b, OpRef x) {
  OpRef const two = b.node("Concat", {b.number(1), x, b.node("Relu", {x})}, 16);
  OpRef const three = b.node("Concat", {b.number(1), two, b.node("Floor", {x})}, 24);
  OpRef const padded = b.node("Pad_shape", {three, b.rows(1), b.size(26)}, 26);
  OpRef const most = b.node("Slice_shape", {padded, b.rows(2), b.size(20)}, 20);
  return b.node("Relu", {b.node("Slice_shape", {most, b.rows(10), b.size(8)})});
}

// One rewrite makes the next possible: the move out of VTCM goes down the whole chain.
OpRef moves(Builder& b, OpRef x) {
  OpRef const nothing = b.node("flat_from_vtcm", {b.node("Empty", {}, 0)}, 0);
  return b.node("Concat", {b.number(1), x, nothing});
}

// Sums and activations, each of some family.
OpRef of_all_families(Builder& b, OpRef x) {
  int const family = int(x.id * 7919 % n_families);
  return b.node(name("TKA_Add", family), {b.node(name("TKA_Relu", (family + 1) % n_families), {x}), x});
}

std::unique_ptr<Graph> chain(Link link, uint32_t nodes, bool backwards) {
  auto g = std::make_unique<Graph>(1);
  g->vtcm.size = 8 << 20;
  Builder b(*g, nodes, backwards);
  OpRef x = b.node("flat_from_vtcm", {b.node("Source", {})});
  while (!b.full()) x = link(b, x);
  b.node("Output", {x});
  return g;
}

void rewrite(benchmark::State& state, pelk::OptimizationPasses const& passes, Link link, bool backwards) {
  keep_heap_warm();
  uint32_t const nodes = uint32_t(state.range(0));
  pelk::rewrite(*chain(link, nodes, backwards), passes);  // warms up
  size_t made = 0;
  for (auto _ : state) {
    state.PauseTiming();
    std::unique_ptr<Graph> g = chain(link, nodes, backwards);
    state.ResumeTiming();
    if (pelk::rewrite(*g, passes) != 0) state.SkipWithError("rewriting failed");
    state.PauseTiming();
    made = g->next_id - OpRef::first_generated;
    g.reset();
    state.ResumeTiming();
  }
  state.counters["nodes made"] = double(made);
  state.counters["per node"] = time_for_each_of(nodes);
}

void sizes(benchmark::internal::Benchmark* b) {
  b->Arg(1000)->Arg(10000)->Arg(50000)->Unit(benchmark::kMillisecond);
}

pelk::OptimizationPasses only_moves() {
  pelk::OptimizationPasses passes(core);
  passes.by_priority.erase(2020);  // which would make one join of them all
  return passes;
}

BENCHMARK_CAPTURE(rewrite, core, pelk::OptimizationPasses(core), slices_and_joins, false)->Apply(sizes);
BENCHMARK_CAPTURE(rewrite, core_backwards, only_moves(), moves, true)->Apply(sizes);
BENCHMARK_CAPTURE(rewrite, families, pelk::OptimizationPasses(many), of_all_families, false)->Apply(sizes);

// Every rule of every unit on every node of a graph, but where it would apply.
void rejections(benchmark::State& state) {
  std::unique_ptr<Graph> const g = chain(slices_and_joins, 100, false);
  pelk::GraphOptContext context(*g);
  std::vector<std::pair<Rule const*, OpDef*>> attempts;
  for (Rule const& rule : pelk::get_optimization_passes().rules)
    for (auto const& [id, entry] : g->opdefs) {
      OpDef& op = *entry.def;
      if (op.name == rule.pattern.op && !(context.match(rule.pattern, op) && rule.when(context)))
        attempts.emplace_back(&rule, &op);
    }
  size_t allocated = 0;
  for (auto _ : state) {
    size_t const before = allocations;
    for (auto const& [rule, op] : attempts) benchmark::DoNotOptimize(context.attempt(*rule, *op));
    allocated += allocations - before;
  }
  if (allocated != 0) state.SkipWithError("a rule that does not apply has allocated");
  state.counters["allocations"] = double(allocated);
  state.counters["per attempt"] = time_for_each_of(attempts.size());
}
BENCHMARK(rejections);

}  // namespace
}  // namespace rules
