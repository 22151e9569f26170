/*
 * Checks the orders in which the sequencer takes ops, from sorting a list of ready ones to
 * grouping them into batches. Graphs are built by hand with Nodes, whose numbers serve both as
 * names and as expected results. The last test goes on to the run list itself, where a map from
 * ops to the ends of their batches decides how starts and waits are interleaved.
 */
#include <gtest/gtest.h>

#include "src/seq/initial_sequencer.h"
#include "tests/src/seq/nodes.h"

using test::Nodes;

namespace {

using Ids = std::vector<uint64_t>;

// The offset fills the upper 32 bits and the group stands in the lower ones, so sorting by plain
// number would equal offset_then_group.
constexpr uint64_t id(uint64_t offset, uint64_t group) { return offset << 32 | group; }

// "name" compares text, so 10 comes before 9, and "name_int" compares numbers. "overlap" looks for
// clusters shared with the op placed last: after 2 with cluster 0, op 4 with cluster 1 has no
// advantage over 3. "overlap_all" looks at those placed before as well, so 4 goes first because it
// shares cluster 1 with op 1.
TEST(Orderings, OfReadyOps) {
  struct {
    char const* word;
    std::vector<std::pair<uint64_t, std::vector<uint32_t>>> ops;  // with the clusters that they read
    Ids expected;
  } const cases[] = {
      {"no_sort", {{9, {}}, {10, {}}}, {9, 10}},
      {"name", {{9, {}}, {10, {}}, {1, {}}}, {1, 10, 9}},
      {"name_int", {{10, {}}, {9, {}}}, {9, 10}},
      {"offset_then_group", {{id(1, 2), {}}, {id(0, 3), {}}, {id(1, 1), {}}}, {id(0, 3), id(1, 1), id(1, 2)}},
      {"group_then_offset", {{id(1, 2), {}}, {id(0, 3), {}}, {id(1, 1), {}}}, {id(1, 1), id(1, 2), id(0, 3)}},
      {"group_then_offset", {{7 << 16, {}}, {5 << 16, {}}}, {7 << 16, 5 << 16}},  // other bits don't count
      {"overlap", {{9, {0}}, {7, {1}}, {5, {0}}}, {5, 9, 7}},
      {"overlap", {{1, {0, 1}}, {2, {0}}, {3, {}}, {4, {1}}}, {1, 2, 3, 4}},
      {"overlap_all", {{1, {0, 1}}, {2, {0}}, {3, {}}, {4, {1}}}, {1, 2, 4, 3}},
      {"group_then_overlap",
       {{id(0, 2), {0}}, {id(1, 1), {1}}, {id(2, 1), {0}}, {id(3, 1), {1}}},
       {id(1, 1), id(3, 1), id(2, 1), id(0, 2)}},
  };
  for (auto const& c : cases) {
    Nodes n;
    DPOrder ops;
    for (auto const& [op, clusters] : c.ops) ops.push_back(&n.add(op, {}, clusters));
    GraphOptions words;
    // The word goes through the graph's options, so the test also covers its translation into a
    // sort.
    words.df_op_sort_mode = c.word;
    SequencerOptions options;
    options.apply_graph_options(words, 0);
    options.op_sort(ops);
    EXPECT_EQ(Nodes::ids(ops), c.expected) << c.word;
  }
}

// sequence_topo works like a queue: 1 makes 4 ready, then 2 makes 3 and 6 ready, so 4 runs before
// 3. topo_order instead takes the lowest name among the ready ops each time, so 3 overtakes 4.
TEST(Orderings, OfGraphs) {
  Nodes n;
  n.add(1), n.add(2), n.add(3, {1, 2}), n.add(4, {1}), n.add(5, {4, 3}), n.add(6, {2});
  OpSort const by_name = sort_nodes_by_name;
  EXPECT_EQ(Nodes::ids(sequence_topo(n.graph, by_name)), (Ids{1, 2, 4, 3, 6, 5}));
  EXPECT_EQ(Nodes::ids(topo_order(n.graph, by_name)), (Ids{1, 2, 3, 4, 5, 6}));
  EXPECT_EQ(Nodes::ids(topo_order_of_set(n.graph.members(), by_name, true)), (Ids{2, 6, 1, 3, 4, 5}));
  DPOrder part = n.graph.members();
  // Takes away 1 and 2, which 3, 4 and 6 read.
  part.erase(part.begin(), part.begin() + 2);
  EXPECT_EQ(Nodes::ids(topo_order_of_set(part, by_name)), (Ids{3, 4, 5, 6})) << "the others delay nothing";
}

struct OpOfBatch {
  uint64_t id;
  Ids reads;
  uint64_t flags = 0;
};

// With limits of 1, the first batch takes one vector op (3), one kro op (2) and one other (4). Op
// 5 counts as both of the first two kinds and has to wait for the next batch, which it shares with
// 6. Limits of 0 give the same batches as 1, so there is always progress.
TEST(Batches, TakeReadyOpsUpToTheirLimits) {
  constexpr uint64_t zel = pelk::uses_zel, kro = pelk::uses_kro;
  std::vector<OpOfBatch> const mixed = {
      {1, {}}, {2, {1}, kro}, {3, {1}, zel}, {4, {1}}, {5, {1}, zel | kro}, {6, {2, 3}}, {7, {6}}};
  // Op 5 reads nothing but has no readers either, so it belongs to a batch itself. With
  // consecutive set, the given order stays and 3 closes the batch before it, since it reads 2.
  std::vector<OpOfBatch> const chain = {{1, {}}, {2, {1}}, {3, {2}}, {4, {1}}, {5, {}}};
  struct {
    std::vector<OpOfBatch> const& ops;
    uint32_t num_kro, num_zel, num_other;
    bool consecutive;
    Ids order, ends;  // of the batch of each, and 0 for sources that come with their readers
  } const cases[] = {
      {mixed, 4, 8, 8, false, {1, 3, 5, 2, 4, 6, 7}, {0, 4, 4, 4, 4, 6, 7}},
      {mixed, 1, 1, 1, false, {1, 3, 2, 4, 5, 6, 7}, {0, 4, 4, 4, 6, 6, 7}},
      {mixed, 0, 0, 0, false, {1, 3, 2, 4, 5, 6, 7}, {0, 4, 4, 4, 6, 6, 7}},
      {chain, 8, 8, 8, false, {1, 2, 4, 5, 3}, {0, 5, 5, 5, 3}},
      {chain, 8, 8, 8, true, {1, 2, 3, 4, 5}, {0, 2, 5, 5, 5}},
  };
  for (auto const& c : cases) {
    Nodes n;
    for (OpOfBatch const& op : c.ops) n.add(op.id, op.reads, {}, op.flags);
    BatchedOrder const b = schedule_parallel_batches(
        n.graph.members(), {.limits = {true, c.num_kro, c.num_zel, c.num_other, true},
                            .sort = sort_nodes_by_name,
                            .consecutive = c.consecutive,
                            .with_lifetimes = true});
    Ids ends;
    for (DPOpNode* const op : b.order)
      ends.push_back(b.batch_ends.contains(op) ? b.batch_ends.at(op)->number : 0);
    EXPECT_EQ(Nodes::ids(b.order), c.order);
    EXPECT_EQ(ends, c.ends);
  }
}

// Ops of a batch wait only once all of them have been started.
TEST(Batches, WaitTogether) {
  test::BlockGraph g;
  for (int i = 0; i < 4; ++i) g.add_op({}, pelk::uses_zel);
  std::vector<Op*> const ops = g.run_list;
  g.graph.make_validate_pairs();
  // Each op is now followed by its partner, so op i is at 2 * i and the partner at 2 * i + 1. An
  // empty map must leave this as it is.
  std::vector<Op*> const pairs = g.run_list;
  apply_sequencer_op_map({}, g.run_list);
  EXPECT_EQ(g.run_list, pairs);
  // Each op is mapped to the last one of its batch, and null means that it has none. The first
  // three start at places 0, 2 and 4 and their partners follow from 1, 3 and 5, while the last
  // pair stays together.
  apply_sequencer_op_map({{ops[0], ops[2]}, {ops[1], ops[2]}, {ops[2], ops[2]}, {ops[3], nullptr}},
                         g.run_list);
  std::vector<Op*> expected;
  for (size_t const i : {0, 2, 4, 1, 3, 5, 6, 7}) expected.push_back(pairs[i]);
  EXPECT_EQ(g.run_list, expected);
}

}  // namespace
