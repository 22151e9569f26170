// Whole networks, put together, prepared, stored, read back and run as clients do it:
//
//   test::Client n;
//   auto const in = n.input({1, 8, 8, 32}, DType::Float32);
//   auto const out = n.node("Nop", {in}, {1, 8, 8, 32}, DType::Float32);
//   n.output({out});
//   Bytes const result = n.run({image})[0];
#pragma once
#include <gtest/gtest.h>

#include <map>

#include "examples/remote_client.h"
#include "include/graph_registry.h"
#include "tests/support/descriptions.h"

namespace test {

class Client : public Descriptions {
 public:
  explicit Client(std::vector<std::pair<char const*, char const*>> const& options = {})
      : id_(graph_registry_create()), graph_(graph_registry_find_graph(id_)) {
    for (auto const& [name, value] : options) EXPECT_EQ(graph_->options.set_option(name, value), 0) << name;
  }
  ~Client() { graph_registry_remove(id_); }

  uint32_t input(coords size, DType type, kernels::encoding e = {}) {
    return node("Input", {}, size, type, e);
  }
  // A node with several outputs, each with an id that stands for it. All inputs of a graph are one "Input".
  std::vector<uint32_t> nodes(std::string const& op, std::vector<uint32_t> const& inputs,
                              std::vector<OutputDef> const& defs) {
    EXPECT_EQ(append(op, inputs, defs), 0) << op;
    std::vector<uint32_t> all = {last_};
    for (uint32_t i = 1; i < defs.size(); ++i) {
      all.push_back(++last_);
      further_outputs_[last_] = {all[0], i};
    }
    return all;
  }
  uint32_t node(std::string const& op, std::vector<uint32_t> const& inputs, coords size, DType type,
                kernels::encoding e = {}) {
    OutputDef const d = def(size, type, e);
    EXPECT_EQ(append(op, inputs, {&d, 1}), 0) << op;
    return last_;
  }
  void output(std::vector<uint32_t> const& results) { EXPECT_EQ(append("Output", results, {}), 0); }
  template <class T> uint32_t constant(OutputDef const& d, std::vector<T> const& data) {
    EXPECT_EQ(graph_->append_const_node(++last_, d, data.data(), data.size() * sizeof(T)), 0);
    return last_;
  }
  uint32_t scalar(float x) { return constant<float>({0, DType::Float32, {1, 1, 1, 1}}, {x}); }
  uint32_t integer(int32_t x) { return constant<int32_t>({0, DType::Int32, {1, 1, 1, 1}}, {x}); }
  uint32_t shape(coords extents) { return constant<int32_t>(def(extents, DType::Int32), {}); }

  GraphStatus prepare() { return graph_->prepare(); }
  Graph& graph() { return *graph_; }

  // Prepares what is not prepared yet, and runs it.
  std::vector<Bytes> run(std::vector<Bytes> const& inputs) {
    if (graph_->state() == Graph::construction) { EXPECT_EQ(prepare(), 0); }
    return execute(*graph_, inputs);
  }

  static std::vector<Bytes> execute(Graph& g, std::vector<Bytes> inputs) {
    std::vector<tarsine_nn_tensordef> in, out;
    std::vector<Bytes> results;
    for (Bytes& b : inputs) in.push_back({0, 0, 0, 0, b.data(), uint32_t(b.size()), uint32_t(b.size()), 0});
    for (auto const& t : g.output_tensors) results.emplace_back(t->total_storage_bytes());
    for (Bytes& b : results) out.push_back({0, 0, 0, 0, b.data(), uint32_t(b.size()), 0, 0});
    EXPECT_EQ(g.execute(in, out), 0);
    return results;
  }

 private:
  GraphStatus append(std::string const& op, std::vector<uint32_t> const& inputs,
                     std::span<OutputDef const> outputs) {
    std::vector<InputDef> in;
    for (uint32_t const i : inputs)
      in.push_back(further_outputs_.contains(i) ? further_outputs_[i] : InputDef{i, 0});
    return graph_->append_node(op, ++last_, in, outputs);
  }

  uint32_t const id_;
  std::shared_ptr<Graph> const graph_;
  std::map<uint32_t, InputDef> further_outputs_;  // of a node with several, by the ids that stand for them
  uint32_t last_ = 0;
};

}  // namespace test
