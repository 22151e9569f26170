/*
 * Checks how a graph's nodes are sorted by level and how unread nodes are removed. The tests add
 * nodes by id, let order_nodes() or remove_dead_code() run, and look at graph.ordering or at the
 * nodes that remain. An ordering holds just until the graph changes and has to be made anew after
 * that.
 */
#include <numeric>
#include <random>

#include "tests/support/definitions.h"

namespace {

class Ordering : public test::Definitions {
 protected:
  Ids sorted() {
    Ids all;
    for (auto const* r : graph.ordering.sorted) all.push_back(r->id);
    return all;
  }
};
using DeadCode = test::Definitions;

}  // namespace

// The ids tell nothing of the order.
TEST_F(Ordering, GivesEveryNodeItsLevel) {
  struct Node {
    uint32_t id, level;
    bool constant;
  };
  std::mt19937 random(1);
  std::vector<uint32_t> ids(2000);
  std::iota(ids.begin(), ids.end(), 1);
  std::shuffle(ids.begin() + 500, ids.end(), random);
  // A model that grows along with the graph and gives the expected levels.
  std::vector<Node> made;
  for (uint32_t const id : ids) {
    if (made.empty() || random() % 4 == 0) {
      bool const is_constant = random() % 8;
      is_constant ? constant(id, {int32_t(id), 0}) : add("In", id, {});
      made.push_back({id, 0, is_constant});
      continue;
    }
    // One node in sixteen is a *Op, which does not count as derived from constants even if its
    // inputs do; an Op counts as long as each of its inputs does.
    Node node = {id, 0, random() % 16 != 0};
    char const* const name = node.constant ? "Op" : "*Op";
    Inputs inputs;
    for (int n = 1 + random() % 3; n > 0; --n) {
      // Inputs come from the latest 12 nodes, or from fewer at the start, which makes the graph
      // deep. They were made earlier, so no loop can arise.
      Node const& input = made[made.size() - 1 - random() % std::min<size_t>(made.size(), 12)];
      inputs.push_back({input.id, 0});
      node.level = std::max(node.level, input.level + 1);
      node.constant &= input.constant;
    }
    add(name, id, inputs);
    made.push_back(node);
  }

  ASSERT_EQ(graph.order_nodes(true), 0);
  std::ranges::sort(made, {}, [](Node const& n) { return std::pair(n.level, n.id); });
  ASSERT_EQ(graph.ordering.sorted.size(), made.size());
  for (size_t i = 0; i < made.size(); ++i) {
    auto const& r = *graph.ordering.sorted[i];
    ASSERT_EQ(std::tuple(r.id, r.level, r.const_derived),
              std::tuple(made[i].id, made[i].level, made[i].constant));
  }
  EXPECT_EQ(graph.ordering.levels, made.back().level + 1);
}

TEST_F(Ordering, NeedsSourcesAndSinksAndNoLoopBetween) {
  auto const order = [&] { return graph.order_nodes(true); };
  char const* const no_ends = "4510:Cannot order graph - must have sources and sinks";
  expect_refusal(order, 255, {no_ends});
  add("In", 1, {});
  add("In", 2, {});
  ASSERT_EQ(order(), 0);
  EXPECT_EQ(graph.ordering.levels, 1);

  // Nodes 3 and 4 read each other. Without a sink this is told as missing ends, with sink 5 on
  // node 2 it is accepted, and once sink 6 reads node 4 it is a loop.
  add("A", 3, {{1, 0}, {4, 0}});
  add("B", 4, {{3, 0}});
  expect_refusal(order, 255, {no_ends});
  sink(5, {{2, 0}});
  ASSERT_EQ(order(), 0);  // no sink reads the loop
  EXPECT_EQ(sorted(), (Ids{1, 2, 3, 4, 5}));
  sink(6, {{4, 0}});
  expect_refusal(order, 255, {"4557:Cannot order graph - loop detected"});
  EXPECT_FALSE(graph.ordering.valid);
  EXPECT_EQ(sorted(), Ids{});
}

TEST_F(Ordering, EndsWithAnyChange) {
  add("In", 1, {});
  add("Other", 2, {});
  sink(3, {{1, 0}});
  // The steps share one graph and their order counts: after the remap sink 3 reads node 2, which
  // therefore survives remove_dead_code() and is there for the steps that follow.
  std::function<void()> const changes[] = {
      [&] { graph.remap_id({1}, {2}); },
      [&] { graph.remove_dead_code(false); },
      [&] { graph.gen_Const_scalar_int32(def(2), 7); },
      [&] {
        sink(4, {{2, 0}});
      },
  };
  for (auto const& change : changes) {
    ASSERT_EQ(graph.order_nodes(true), 0);
    change();
    EXPECT_FALSE(graph.ordering.valid);
    EXPECT_EQ(sorted(), Ids{});
  }
}

TEST_F(Ordering, TakesAGraphThatIsDeeperThanAnyStack) {
  constexpr uint32_t length = 200000;
  add("In", 1, {});
  for (uint32_t id = 2; id <= length; ++id) add("Op", id, {{id - 1, 0}});
  // With false the levels are counted, but the ordering is not left valid.
  ASSERT_EQ(graph.order_nodes(false), 0);
  EXPECT_EQ(graph.ordering.levels, length);
  EXPECT_FALSE(graph.ordering.valid);
  ASSERT_EQ(graph.remove_dead_code(true), 0);
  EXPECT_EQ(nodes(), Ids{});
}

TEST_F(DeadCode, GoesBackToWhatIsStillRead) {
  add("In", 1, {});
  add("A", 2, {{1, 0}});
  constant(3, {1, 2});
  add("B", 4, {{2, 0}, {3, 0}, {2, 0}});
  add("C", 5, {{1, 0}});
  add("D", 6, {{1, 0}});
  sink(7, {{5, 0}});
  graph.remap_id({5}, {6});
  graph.dead_code_scan = true;

  ASSERT_EQ(graph.remove_dead_code(true), 0);
  EXPECT_EQ(nodes(), (Ids{1, 6, 7}));
  EXPECT_EQ(consumers_of(1), Ids{6});
  EXPECT_EQ(graph.deleted.size(), 2);  // neither the constant nor what has an alias
  EXPECT_TRUE(graph.deleted.contains(2) && graph.deleted.contains(4));
  // The flag stays set after a pass that removed something; the next pass finds nothing and clears
  // it.
  EXPECT_TRUE(graph.dead_code_scan);
  ASSERT_EQ(graph.remove_dead_code(true), 0);
  EXPECT_FALSE(graph.dead_code_scan);
}

TEST_F(DeadCode, TakesSeveralOutputsAllOrNone) {
  add("In", 1, {});
  add("Unread", 2, {{1, 0}}, 3);
  add("Read", 3, {{1, 0}}, 2);
  // One output that is read keeps node 3 with both of its outputs, while node 2 goes with all
  // three.
  sink(4, {{3, 1}});
  ASSERT_EQ(graph.remove_dead_code(true), 0);
  EXPECT_EQ(nodes(), (Ids{1, 3, 4, out(1, 3), multi(3)}));
  EXPECT_EQ(graph.opdefs.size(), 5 + 2);  // markers
}

TEST_F(DeadCode, SparesASinkThatPosesAsAnOutput) {
  forge("In", 1, {}, {0, DType::Multi, {}, 1});
  sink(2, {{1, 0}});
  ASSERT_EQ(graph.remove_dead_code(true), 0);
  EXPECT_EQ(nodes(), (Ids{1, 2}));
}

TEST_F(DeadCode, TellsEveryReferenceToNothing) {
  add("In", 1, {});
  sink(2, {{1, 0}, {10, 0}});
  // Node 10 is missing for both sinks but told once, in hexadecimal as a. {1, 1} is output 1 of a
  // node that has one output, and its id is 1 << 32 | 1.
  sink(3, {{1, 1}, {2, 0}, {10, 0}});
  std::vector<std::string> const lines = {"2002:Node 2 with 0 outputs referred to by node 3",
                                          "1991:no node a defined! Referred to by node 2",
                                          "1991:no node 100000001 defined! Referred to by node 3"};
  expect_refusal([&] { return graph.remove_dead_code(true); }, 9, lines);
  expect_refusal([&] { return graph.remove_dead_code(false); }, 255, lines);
}
