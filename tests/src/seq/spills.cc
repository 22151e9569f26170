#include <gtest/gtest.h>

#include <random>

#include "src/seq/data_movement.h"
#include "src/seq/spill_policy.h"
#include "tests/support/block_graph.h"

namespace {

// However the blocks are chosen: no step needs more than the limit, unless its own op does.
TEST(SpillPolicy, KeepsToTheLimit) {
  Graph const first(2);  // which starts what all of them share
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    test::BlockGraph g;
    std::vector<Tensor const*> tensors;
    for (uint32_t steps = 5 + random() % 40, n = 0; n < steps; ++n) {
      std::vector<Tensor const*> inputs;
      for (uint32_t k = n ? 1 + random() % 3 : 0; k--;) inputs.push_back(tensors[random() % tensors.size()]);
      test::BlockOp& op = g.add_op(inputs);
      for (uint32_t k = 1 + random() % 2; k--;)
        tensors.push_back(op.write_croutons(MemoryClass::TCM, 1 + random() % 8));
    }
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
