/*
 * Merges equal nodes of small graphs and checks which ids survive and who reads them afterwards.
 * The graphs hang on one shared input node, and a helper runs the merge, then orders the graph
 * again to compare the ordering that was kept up along the way with a fresh one. The tests for
 * failures and for postponed deletion call the graph directly, because the helper demands success
 * and a valid ordering.
 */
#include <cmath>

#include "tests/support/definitions.h"

namespace {

class Merging : public test::Definitions {
 protected:
  Merging() { add("In", 1, {}); }

  // The ordering that is left must be the one that would be made anew.
  void merge() {
    ASSERT_EQ(graph.dead_code_removal_and_cse(), 0);
    ASSERT_TRUE(graph.ordering.valid);
    // Has to be copied before the next call, which replaces the ordering.
    auto const kept = order();
    ASSERT_EQ(graph.order_nodes(true), 0);
    EXPECT_EQ(kept, order());
  }
  std::vector<std::pair<OpDef*, uint32_t>> order() {
    std::vector<std::pair<OpDef*, uint32_t>> all;
    for (auto const* r : graph.ordering.sorted) all.emplace_back(r->def, r->level);
    return all;
  }
  // Gives nodes of the same name and inputs a difference that lies in the output definition alone.
  static std::vector<OutputDef> with_step(float step) { return {{4, DType::QUint8, {1, 1, 1, 2}, 0, step}}; }
};

}  // namespace

TEST_F(Merging, KeepsTheLowestIdLevelByLevel) {
  add("A", 12, {{1, 0}});
  // Nodes 3 and 13 are equal only once 12 has been merged into 2, so inputs must be merged before
  // their readers. Node 14 has the same inputs in another order, 15 has another name, and 16 and
  // 17 differ in step size; these four stay apart.
  add("B", 3, {{12, 0}, {1, 0}});
  add("A", 2, {{1, 0}});
  add("B", 13, {{2, 0}, {1, 0}});
  add("B", 14, {{1, 0}, {2, 0}});
  add("C", 15, {{2, 0}, {1, 0}});
  add("A", 16, {{1, 0}}, with_step(1));
  add("A", 17, {{1, 0}}, with_step(2));
  sink(20, {{13, 0}, {3, 0}, {14, 0}, {15, 0}, {16, 0}, {17, 0}});
  merge();
  EXPECT_EQ(nodes(), (Ids{1, 2, 3, 14, 15, 16, 17, 20}));
  EXPECT_EQ(inputs_of(20), (Ids{3, 3, 14, 15, 16, 17}));
  EXPECT_EQ(consumers_of(2), (Ids{3, 14, 15}));
}

TEST_F(Merging, FindsEqualConstants) {
  // Both have the same length and differ in the last number only, so the comparison has to reach
  // the end of the data.
  int32_t const a[] = {1, 2}, b[] = {1, 3};
  std::vector<OpRef> const made = {graph.gen_Const_int32_vec(def(1), a), graph.gen_Const_int32_vec(def(1), b),
                                   graph.gen_Const_int32_vec(def(1), a)};
  graph.make_op_node(pelk::make_opname("Sink"), {2}, made, nullptr);
  merge();
  EXPECT_EQ(inputs_of(2), (Ids{made[0].id, made[1].id, made[0].id}));
}

// Enough of them for a sort to leave its bounds, if it trusted the order.
TEST_F(Merging, KeepsNodesWithoutAStepSizeApart) {
  Inputs all;
  for (uint32_t id = 2; id < 500; ++id) {
    // NaN is neither less than, equal to nor greater than any number, itself included, so
    // comparing steps with < alone gives no valid order for a sort. Each third id has a step of
    // its own, such as 997 for id 3, to mix ordinary values in.
    add("A", id, {{1, 0}}, with_step(id % 3 ? NAN : float(1000 - id)));
    all.push_back({id, 0});
  }
  sink(500, all);
  merge();
  // Ids 2 to 499 make 498 nodes; with the input and the sink that is 500, so none was merged.
  EXPECT_EQ(nodes().size(), 500);
}

TEST_F(Merging, PairsTheOutputsOfEqualNodes) {
  for (uint32_t const id : {2, 3, 4}) add("Split", id, {{1, 0}}, 2);
  add("A", 5, {{2, 1}});
  // Equal to node 5 only after output 1 of node 4 has been replaced by output 1 of node 2.
  add("A", 6, {{4, 1}});
  sink(7, {{3, 0}, {3, 1}, {5, 0}, {6, 0}});
  merge();
  EXPECT_EQ(nodes(), (Ids{1, 2, 5, 7, out(1, 2), multi(2)}));
  EXPECT_EQ(inputs_of(7), (Ids{2, out(1, 2), 5, 5}));
}

TEST_F(Merging, ForgetsAMarkerThatOnlyAMergedOutputHad) {
  add("Split", 2, {{1, 0}}, 2);
  OpRef const odd_marker = graph.gen_Shape(def(1), std::array{7u, 7u, 2u, 0u});
  // Stands for the same output as node 2 itself, so the sink ends up reading 2. Nobody reads the
  // odd shape then, and it has to go along with this node.
  forge("$Out", 3, {{multi(2)}, odd_marker});
  sink(4, {{3, 0}});
  merge();
  EXPECT_EQ(inputs_of(4), Ids{2});
  EXPECT_FALSE(graph.find(odd_marker));
}

TEST_F(Merging, FailsForOutputsThatDontPair) {
  auto const cse = [&] { return graph.dead_code_removal_and_cse(); };
  add("Split", 2, {{1, 0}}, {row, row});
  // The first outputs agree and the second ones do not, which is why the message names output 1.
  add("Split", 3, {{1, 0}}, {row, with_step(1)[0]});
  sink(4, {{2, 0}, {3, 0}});
  expect_refusal(cse, 255, {"1711:Bad Multi-output merge: OutputDef mismatch, output 1 of 100000000002"});
  EXPECT_FALSE(graph.ordering.valid);

  forge("$Out", 5, {{multi(2)}, graph.gen_Shape(def(1), std::array{0u, 0u, 2u, 2u})});
  expect_refusal(cse, 255, {"1701:Bad multi-out structure at 100000000002"});
  // A reader of the multi-output node that is no $Out is refused as well.
  graph.make_op_node(pelk::make_opname("Sink"), {6}, {{multi(2)}}, nullptr);
  expect_refusal(cse, 255, {"1680:Bad multi-out structure at 100000000002"});
}

TEST_F(Merging, LeavesTheDeletionToLaterWithoutTheOrdering) {
  add("A", 2, {{1, 0}});
  add("A", 3, {{1, 0}});
  sink(4, {{2, 0}, {3, 0}});
  ASSERT_EQ(graph.order_nodes(true), 0);
  // The readers are redirected at once, but node 3 is only queued for deletion and the ordering is
  // given up.
  ASSERT_EQ(graph.common_subexpr_eliminate(false), 0);
  EXPECT_FALSE(graph.ordering.valid);
  EXPECT_EQ(inputs_of(4), (Ids{2, 2}));
  EXPECT_EQ(graph.pending_deletions, Ids{3});
}
