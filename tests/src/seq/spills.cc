#include <gtest/gtest.h>

#include "src/seq/data_movement.h"
#include "src/seq/spill_policy.h"
#include "tests/src/seq/nodes.h"

namespace {

// However the blocks are chosen: no step needs more than the limit, unless its own op does.
TEST(SpillPolicy, KeepsToTheLimit) {
  Graph const first(2);  // which starts what all of them share
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    test::BlockGraph g;
    test::add_random_ops(g, random);
    SequencerOptions options;
    options.tcm_limit = g.most_live_bytes() / 10 * (2 + random() % 8);
    options.spill_mode = std::array{SequencerOptions::spill_lru, SequencerOptions::spill_mru,
                                    SequencerOptions::spill_furthest}[i % 3];
    DPOpGraph ops(g.graph);
    ops.account_op_memory(options.op_sort);
    DPOrder const order = topo_order(ops, options.op_sort);
    simulate_spills(ops, order, options);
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

}  // namespace
