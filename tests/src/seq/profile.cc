#include <gtest/gtest.h>

#include "src/seq/graph_profile.h"
#include "tests/support/block_graph.h"

namespace {

// 64 ops with 4 MB each, as the figures of a graph have them that tell nothing.
TEST(GraphProfile, AnswersOnlyWhenSureEnough) {
  constexpr uint32_t mb = 1 << 20;
  struct {
    uint32_t tcm_mb, ops, bytes;
    size_t op_defs;
    uint64_t flags;
    bool prefers_cuts;
    int confidence;
  } const cases[] = {
      {4, 1, 0, 100, 0, true, 90},                      // nothing is in fast memory
      {4, 64, 4 * mb, 1, 0, false, 90},                 // large layers
      {4, 24, 4 * mb, 100, 0, true, 70},                // little in all
      {4, 64, 4 * mb, 100, 0, false, 50},               // no vector ops
      {4, 64, 4 * mb, 100, pelk::uses_zel, true, 50},   // nobody reads what they write
      {2, 64, 4 * mb, 100, pelk::uses_zel, false, 90},  // bounds are lower for less memory,
      {8, 64, 4 * mb, 100, pelk::uses_zel, true, 90},   // and higher for more
  };
  for (auto const& c : cases)
    for (int const threshold : {0, c.confidence, c.confidence + 1}) {
      test::BlockGraph g;
      for (uint32_t i = 0; i < c.ops; ++i) {
        test::BlockOp& op = g.add_op({}, c.flags);
        if (c.bytes) op.write(MemoryClass::TCM, c.bytes);
      }
      g.graph.options.seq_select_confidence_threshold = uint32_t(threshold);
      DPOpGraph ops(g.graph);
      ops.account_op_memory(sort_nodes_by_name);
      ops.collect_source_ops();
      for (bool on_trial : {false, true}) {
        bool const held_back = on_trial && threshold > c.confidence;
        EXPECT_EQ(select_by_graph_profile(ops, c.tcm_mb * mb, c.op_defs, on_trial),
                  c.prefers_cuts && !held_back)
            << c.tcm_mb << " " << c.ops << " " << threshold;
        EXPECT_EQ(on_trial, held_back);
      }
    }
}

}  // namespace
