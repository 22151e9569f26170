/*
 * Tests ops within a graph and on their own: how they share tensors with other nodes, what is
 * returned for an output that does not exist, when a clone as another type can be made, and how an
 * op that holds a shape is written and read back.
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
  ASSERT_EQ(graph.prepare_op({4}, true), 0);
  Op const &sort = *graph.op_map.at(OpRef::output(OpRef::multi_output, 3).id), &sum = *graph.op_map.at(4);
  EXPECT_EQ(sum.get_input_output(0, true), sort.get_input_output(1, false));
  EXPECT_EQ(sum.get_input_output(1, true), sort.get_input_output(0, false));
  ASSERT_EQ(run(sort), 0);
  ASSERT_EQ(run(sum), 0);
  // The sums are 1 + 3 + 1 = 5 and 5 + 4 + 5 = 14. They would be the same with the sort's outputs
  // swapped, so only the pointers compared above show that the right ones were taken.
  test::expect_values(*sum.get_input_output(0, false), [&](coords c) { return a[c[3]] + b[c[3]] + a[c[3]]; });

  void* const block = sum.get_input_output(0, false)->raw_data();
  EXPECT_TRUE(sum.input_output_blocks(false, int(MemoryClass::Plain)).count(block));
  EXPECT_EQ(sum.input_output_blocks(false, int(MemoryClass::TCM)).size(), 0);
  EXPECT_EQ(sum.input_output_blocks(true, -1).size(), 3);
}

TEST_F(OpsOfGraph, HaveNoOutputBeyondTheirLast) {
  float const a[] = {1, 5};
  ASSERT_EQ(graph.append_const_node(1, image, a, sizeof a), 0);
  ASSERT_EQ(graph.prepare_op({1}, true), 0);
  EXPECT_EQ(value(*graph.get_tensor({1}, 0), {0, 0, 0, 1}), 5);
  EXPECT_EQ(graph.get_tensor({1}, 1), nullptr);
  EXPECT_EQ(graph.get_tensor({2}, 0), nullptr);
}

TEST_F(OpsOfGraph, AreClonedAsAnotherTypeOnlyWithItsOperands) {
  Tensor const& a = make<PlainFloat>({1, 1, 1, 2});
  OpPtr const sum = make_op("ToySum", {&a, &a}, {image});
  OpPtr const add = sum->clone(9, Op::automatic, &typeid(pelk::OpOf<toy_add_impl<PlainFloat>>));
  ASSERT_TRUE(add);
  ASSERT_EQ(run(*add), 0);
  test::expect_values(*add->get_input_output(0, false), [&](coords c) { return 2 * value(a, c); });
  // A clone that cannot be made is null, not an exception: the operands are floats, not Int32, and
  // int is no op at all.
  EXPECT_FALSE(sum->clone(10, Op::automatic, &typeid(pelk::OpOf<toy_add_impl<cls::Int32>>)));
  EXPECT_FALSE(sum->clone(11, Op::automatic, &typeid(int)));
}

TEST_F(OpsOfGraph, HoldShapesOfOneToFourExtents) {
  for (uint32_t const rank : {0, 5})
    EXPECT_THROW(pelk::ShapeWrapperOp(graph, 7, {rank, DType::Int32}), std::runtime_error);

  std::vector<uint32_t> words(100);
  pelk::Serializer s(words.data(), words.size() * 4);
  pelk::ShapeWrapperOp(graph, 7, {1, DType::Int32, {30}}).serialize(s);
  size_t const second = s.total_bytes() / 4;
  // This op takes six words: type 0, the id 8 as two words with the low one first, type 0, the
  // info word 0 and the extent 31.
  pelk::ShapeWrapperOp(graph, 8, {1, DType::Int32, {31}}).serialize(s);
  words.resize(s.total_bytes() / 4);
  // Both types by their numbers, with the id between them; the tensor-info word, the extent.
  EXPECT_EQ(std::vector(words.begin() + second, words.end()), (std::vector<uint32_t>{0, 8, 0, 0, 0, 31}));
  pelk::Deserializer d(words.data(), words.size() * 4, &graph);
  EXPECT_EQ(d.deserialize_op(graph)->get_input_output(0, false)->dim(0), 30);
  EXPECT_EQ(d.deserialize_op(graph)->id(), 8);

  pelk::Serializer forged(words.data(), words.size() * 4);
  forged.serialize_type(pelk::Serializer::op, typeid(pelk::ShapeWrapperOp), "Shape");
  forged.serialize_uint64(9);
  TensorSclrDT<DType::Int32>(3).serialize(forged);
  // Makes sure that the exception below comes from what was written, a scalar where the op expects
  // a shape, and not from a buffer that was too short.
  ASSERT_FALSE(forged.overflowed());
  EXPECT_THROW(pelk::Deserializer(words.data(), words.size() * 4, &graph).deserialize_op(graph),
               std::runtime_error);
}
