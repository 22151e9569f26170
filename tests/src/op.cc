/*
 * Tests how an op finds its inputs among the outputs of other nodes: constants and nodes go into a
 * graph, prepare_op() makes the ops, and their tensors, results and memory blocks are compared.
 */
#include "include/op.h"

#include "tests/support/ops.h"
#include "tests/support/toy_ops.h"

using cls::PlainFloat;

namespace {

class OpsOfGraph : public test::Ops, public testing::Test {
 protected:
  OpsOfGraph() { toy_ops(); }
  OutputDef const image = {4, DType::Float32, {1, 1, 1, 2}};
};

}  // namespace

TEST_F(OpsOfGraph, ReadTheOutputsOfOtherNodes) {
  float const a[] = {1, 5}, b[] = {3, 4};
  ASSERT_EQ(graph.append_const_node(1, image, a, sizeof a), 0);
  ASSERT_EQ(graph.append_const_node(2, image, b, sizeof b), 0);
  ASSERT_EQ(
      graph.append_node("ToySort", 3, std::array<InputDef, 2>{{{1, 0}, {2, 0}}}, std::array{image, image}),
      0);
  ASSERT_EQ(
      graph.append_node("ToySum", 4, std::array<InputDef, 3>{{{3, 1}, {3, 0}, {1, 0}}}, std::array{image}),
      0);
  EXPECT_TRUE(failed(pelk::OpIoPtrs(graph, *graph.find({4})).status));  // there are no ops yet
  // Asking for node 4 makes the sort as well; otherwise the first at() below would throw. An op
  // with several outputs is kept under a multi_output key, one with a single output under the
  // plain id of its node.
  ASSERT_EQ(graph.prepare_op({4}, true), 0);
  Op const &sort = *graph.op_map.at(OpRef::output(OpRef::multi_output, 3).id), &sum = *graph.op_map.at(4);
  EXPECT_EQ(sum.get_input_output(0, true), sort.get_input_output(1, false));
  EXPECT_EQ(sum.get_input_output(1, true), sort.get_input_output(0, false));
  ASSERT_EQ(run(sort), 0);
  ASSERT_EQ(run(sum), 0);
  test::expect_values(*sum.get_input_output(0, false), [&](coords c) { return a[c[3]] + b[c[3]] + a[c[3]]; });

  void* const block = sum.get_input_output(0, false)->raw_data();
  EXPECT_TRUE(sum.input_output_blocks(false, int(MemoryClass::Plain)).count(block));
  EXPECT_EQ(sum.input_output_blocks(false, int(MemoryClass::TCM)).size(), 0);
  EXPECT_EQ(sum.input_output_blocks(true, -1).size(), 3);
}
