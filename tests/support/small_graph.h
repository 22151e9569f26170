// A graph for tests of the graph itself, built and run as by a client. Its tensors are small and hold whole
// numbers, which any op takes that is registered for cls::Int32, like those of toy_ops.h:
//
//   test::SmallGraph g;
//   g.add("Input", 1, {});
//   g.add("ToyNegate", 2, {{1, 0}});
//   g.add("Output", 3, {{2, 0}}, 0);
//   ASSERT_EQ(g->prepare(), 0);
//   EXPECT_EQ(g.run({{1, 2, 3, 4}}), (test::SmallGraph::Numbers{{-1, -2, -3, -4}}));
#pragma once
#include <gtest/gtest.h>

#include "include/graph.h"
#include "include/graph_registry.h"
#include "tests/support/toy_ops.h"

namespace test {

class SmallGraph {
 public:
  using Numbers = std::vector<std::vector<int32_t>>;  // of each tensor

  SmallGraph() : SmallGraph(graph_registry_create()) {}
  explicit SmallGraph(uint32_t id) : id(id), graph_(graph_registry_find_graph(id)) { toy_ops(); }
  ~SmallGraph() { graph_registry_remove(id); }
  SmallGraph(SmallGraph const&) = delete;

  Graph* operator->() const { return graph_.get(); }
  Graph& operator*() const { return *graph_; }

  GraphStatus add(std::string const& name, uint32_t node, std::vector<InputDef> const& inputs,
                  uint32_t outputs = 1) {
    return graph_->append_node(name, node, inputs, std::vector(outputs, image));
  }
  GraphStatus add_const(uint32_t node, std::vector<int32_t> const& data) {
    return graph_->append_const_node(node, image, data.data(), 4 * data.size());
  }

  // The outputs; none where the run fails, and `status` tells why.
  Numbers run(Numbers inputs) {
    Numbers outputs(graph_->get_num_outputs(), std::vector<int32_t>(4));
    auto const buffers = [](Numbers& all) {
      std::vector<tarsine_nn_tensordef> defs;
      for (auto& n : all) {
        uint32_t const bytes = 4 * uint32_t(n.size());
        defs.push_back({1, 1, 1, 4, n.data(), bytes, bytes, uint32_t(DType::Int32)});
      }
      return defs;
    };
    std::vector<tarsine_nn_tensordef> const in = buffers(inputs);
    std::vector<tarsine_nn_tensordef> out = buffers(outputs);
    status = graph_->execute(in, out);
    return failed(status) ? Numbers() : outputs;
  }

  uint32_t const id;
  OutputDef const image = {4, DType::Int32, {1, 1, 1, 4}};
  GraphStatus status = 0;  // of the last run

 private:
  std::shared_ptr<Graph> const graph_;
};

}  // namespace test
