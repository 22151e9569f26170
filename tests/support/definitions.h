// A graph under construction, for tests of its definitions. Nodes have any names: no op is made of them
// unless a test asks for it.
//
//   add("In", 1, {});
//   add("Split", 2, {{1, 0}}, 3);
//   sink(3, {{2, 1}});
//   EXPECT_EQ(inputs_of(3), Ids{out(1, 2)});
#pragma once
#include <gtest/gtest.h>

#include "include/graph.h"
#include "tests/support/silence.h"

namespace test {

class Definitions : public testing::Test {
 protected:
  using Ids = std::vector<uint64_t>;
  using Inputs = std::vector<InputDef>;

  static constexpr OutputDef row = {4, DType::Int32, {1, 1, 1, 2}, 0, 1};
  // The ids of a node with several outputs, and of the "$Out" node of one.
  static uint64_t multi(uint32_t node) { return OpRef::output(OpRef::multi_output, node).id; }
  static uint64_t out(uint32_t index, uint32_t node) { return OpRef::output(index, node).id; }

  void add(std::string const& op, uint32_t node, Inputs const& inputs,
           std::vector<OutputDef> const& outputs) {
    ASSERT_EQ(graph.append_node(op, node, inputs, outputs), 0) << op << " " << node;
  }
  void add(std::string const& op, uint32_t node, Inputs const& inputs, size_t outputs = 1) {
    add(op, node, inputs, std::vector(outputs, row));
  }
  void sink(uint32_t node, Inputs const& inputs) { add("Sink", node, inputs, 0); }
  void constant(uint32_t node, std::array<int32_t, 2> const& values) {
    ASSERT_EQ(graph.append_const_node(node, row, values.data(), sizeof values), 0);
  }
  // A node that no client could append, but a stored list of definitions may hold.
  void forge(char const* name, uint64_t id, std::vector<OpRef> inputs, OutputDef const& output = row) {
    graph.make_op_node(pelk::make_opname(name), {id}, std::move(inputs), &output);
  }

  // To make what no call can.
  IdSet& forge_consumers(uint64_t id) { return const_cast<IdSet&>(graph.opdefs.at(id).consumers); }

  OpDef& def(uint64_t id) { return *graph.opdefs.at(id).def; }
  Ids inputs_of(uint64_t id) {
    Ids all;
    for (OpRef const input : def(id).inputs) all.push_back(input.id);
    return all;
  }
  Ids consumers_of(uint64_t id) {
    IdSet const& all = graph.opdefs.at(id).consumers;
    return {all.begin(), all.end()};
  }
  // All nodes but the shapes.
  Ids nodes() {
    Ids all;
    for (auto const& [id, entry] : graph.opdefs)
      if (!entry.def || entry.def->name != "$Shape") all.push_back(id);
    return all;
  }

  // Expects a call to return the status and to print these lines, each behind "tarsine/src/graph:".
  static void expect_refusal(auto call, GraphStatus status, std::vector<std::string> const& lines) {
    std::string expected;
    for (std::string const& line : lines) expected += "tarsine/src/graph:" + line + "\n";
    GraphStatus result = 0;
    EXPECT_EQ(printed_by([&] { result = call(); }), expected);
    EXPECT_EQ(result, status) << expected;
  }

  Graph graph{1};
};

}  // namespace test
