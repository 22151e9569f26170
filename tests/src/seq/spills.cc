/*
 * Turns random block graphs into op graphs, orders them and checks what the spill simulation and
 * the memory counts say about them. The first test writes the order back as a run list and
 * measures its peak against the limit. The second has a source that can't be cloned, and the last
 * compares two ways to count the peak of one order.
 */
#include <gtest/gtest.h>

#include "src/seq/data_movement.h"
#include "src/seq/spill_policy.h"
#include "src/seq/tcm_report.h"
#include "src/seq/tcm_usage.h"
#include "tests/src/seq/nodes.h"
#include "tests/support/silence.h"

namespace {

// However the blocks are chosen: no step needs more than the limit, unless its own op does.
TEST(SpillPolicy, KeepsToTheLimit) {
  Graph const first(2);  // which starts what all of them share
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    test::BlockGraph g;
    test::add_random_ops(g, random);
    SequencerOptions options;
    // Between 20 and 90 percent of the peak without spills, so that the limit is always below what
    // the graph would use by itself.
    options.tcm_limit = g.most_live_bytes() / 10 * (2 + random() % 8);
    options.spill_mode = std::array{SequencerOptions::spill_lru, SequencerOptions::spill_mru,
                                    SequencerOptions::spill_furthest}[i % 3];
    DPOpGraph ops(g.graph);
    ops.account_op_memory(options.op_sort);
    DPOrder const order = topo_order(ops, options.op_sort);
    simulate_spills(ops, order, options);
    // The ops of the random graph are still listed here. They have to go before the order is
    // written, or the peak below would count them too.
    g.run_list.clear();
    g.set_tcm_size(8 << 20);
    ASSERT_EQ(write_run_list(ops, order, options.tcm_limit), 0);
    uint64_t most = options.tcm_limit;
    for (DPOpNode const* const n : order) {
      uint64_t need = 0;
      for (Clusters const* const all : {&n->in_clusters, &n->out_clusters})
        for (BlockCluster const* const c : *all) need += c->bytes;
      most = std::max(most, need);
    }
    ASSERT_LE(g.most_live_bytes(), most) << "graph " << i;
  }
}

// What a source writes leaves the fast memory where it can't run again.
TEST(Sources, ThatCantBeCopiedAreSpilled) {
  test::BlockGraph g;
  Tensor const* const t = g.add_op().write_croutons(MemoryClass::TCM, 1);
  g.add_op({t});
  DPOpGraph ops(g.graph);
  ops.collect_source_ops();
  DPOrder order = ops.members();
  DPEdge& edge = *ops.nodes()[0]->successors.at(order[1]);
  edge.spill(1);
  // The failed clone is reported, and both the order and the spilled mark on the edge stay as they
  // were.
  EXPECT_EQ(test::printed_by([&] { rerun_sources(ops, order); }),
            "tarsine/src/seq/dma_handler:787:Failed to clone Op!!\n");
  EXPECT_EQ(order, ops.members());
  EXPECT_TRUE(edge.spilled);
}

TEST(TcmReport, NeedsTheSameByBlocksAsByClusters) {
  std::mt19937 random(1);
  for (int i = 0; i < 100; ++i) {
    test::BlockGraph g;
    test::add_random_ops(g, random);
    DPOpGraph ops(g.graph);
    ops.account_op_memory(sort_nodes_by_name);
    DPOrder const order = topo_order<DPOpNode>(ops, sort_nodes_by_name);
    ASSERT_EQ(block_peak_tcm(ops, order), peak_tcm_of_order(order)) << "graph " << i;
  }
}

}  // namespace
