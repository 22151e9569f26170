// What rules make of a small graph, as text:
//
//   test::Rewriting r(rules::my_table);
//   r.leaf("x", {4, DType::QUint8, {1, 20, 8, 32}, 0, 1});
//   EXPECT_EQ(r(Op("Add", "x", gen_ConstScalar_i32(3)), image), "BiasAdd(x, 3)");
#pragma once
#include <gtest/gtest.h>

#include "src/optimize/passes.h"
#include "tests/support/silence.h"

namespace test {

// Makes the nodes of a tree; tags are bound by hand.
struct NodeMaker : Replacement {
  using Replacement::Replacement;
  void bind(rules::Tag tag, OpRef x) { bound_[n_bound_++] = {tag, x}; }
};

// A node with all that it reads: "Op(operand, ...)"; a shape as its extents, a constant as its numbers.
inline std::string text(Graph& g, OpRef x) {
  OpDef const* const def = g.find(x);
  if (!def) return "?";
  std::string s, separator;
  auto const add = [&](std::string const& part) { s += std::exchange(separator, ", ") + part; };
  auto const& dims = def->output.max_sizes;
  if (Tensor const* const t = def->get_tensor()) {
    Replacement const r(g);
    uint32_t const rows = t->rank() == 4 ? dims[2] : 1, n = t->rank() == 4 ? dims[3] : 1;
    for (uint32_t i = 0; i < rows * n; ++i) {
      char number[32];
      std::snprintf(number, sizeof number, "%g", *r.const_element(x, i % n, i / n));
      add(number);
    }
    return t->rank() == 0 ? s : "{" + s + "}";
  }
  if (def->has(opdef_flag_constbase)) {
    for (uint32_t i = 0; i < def->output.rank; ++i) add(std::to_string(dims[i]));
    return "[" + s + "]";
  }
  for (OpRef const input : def->inputs) add(text(g, input));
  std::string_view name = def->name.view();
  if (name.starts_with("k::")) name.remove_prefix(3);
  return std::string(name) + (s.empty() ? "" : "(" + s + ")");
}

inline rules::Tree shape(kernels::coords c) { return rules::gen_Shape(c[0], c[1], c[2], c[3]); }

class Rewriting {
 public:
  explicit Rewriting(std::vector<void (*)()> const& tables = {}) : passes(tables) {}
  explicit Rewriting(void (*table)()) : Rewriting(std::vector{table}) {}

  // Rules of other priorities are left out.
  Rewriting& only(int priority) {
    std::erase_if(passes.by_priority, [&](auto const& pass) { return pass.first != priority; });
    return *this;
  }
  // An operand for the trees that follow: a node without inputs, or a constant.
  void leaf(std::string const& name, OutputDef const& d) { leaves_.push_back({name, d, {}}); }
  void constant(std::string const& name, OutputDef const& d, std::vector<std::byte> const& data) {
    leaves_.push_back({name, d, data});
  }
  template <class T> void constant(std::string const& name, OutputDef const& d, std::vector<T> const& data) {
    auto const bytes = std::as_bytes(std::span(data));
    constant(name, d, {bytes.begin(), bytes.end()});
  }

  // What becomes of a tree whose root has this output.
  std::string operator()(rules::Tree const& tree, OutputDef const& output) {
    graph = std::make_unique<Graph>(1);
    graph->vtcm.size = vtcm_size;
    graph->options = options;
    NodeMaker maker(*graph);
    uint32_t id = 0;
    for (auto const& [name, d, data] : leaves_) {
      OpRef const x = {++id};
      if (data.empty())
        graph->make_op_node(pelk::make_opname(name), x, {}, &d);
      else
        graph->internal_const_node(x, d, data.data(), data.size());
      maker.bind(name, x);
    }
    OpDef const as(*graph, {++id}, {}, {}, &output);
    OpRef const root = rules::Recipe(tree).build(maker, as);
    OpRef const sink = {++id};
    graph->make_op_node(pelk::make_opname("$Sink"), sink, {root}, nullptr);
    status = pelk::rewrite(*graph, passes, most_bytes);
    result = graph->find(sink)->inputs[0];
    return text(*graph, result);
  }

  pelk::OptimizationPasses passes;
  GraphOptions options;
  uint32_t vtcm_size = 8 << 20;
  uint64_t most_bytes = 1 << 28;  // that rewriting may take
  std::unique_ptr<Graph> graph;   // of the last tree
  OpRef result;                   // what became of its root
  GraphStatus status = 0;

 private:
  struct Leaf {
    std::string name;
    OutputDef output;
    std::vector<std::byte> data;
  };
  std::vector<Leaf> leaves_;
};

}  // namespace test
