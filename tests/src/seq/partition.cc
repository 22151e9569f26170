/*
 * Random graphs are cut into runs of groups that have to fit into fast memory, and the results are
 * held against an exhaustive search or against each other. Each test first accounts for the memory
 * of ops and collects the sources, and then builds groups or sequences the whole graph. Costs are
 * the bytes that cross the borders of runs. Fixed seeds keep the graphs the same each time.
 */
#include <gtest/gtest.h>

#include "src/seq/subgraphs.h"
#include "tests/src/seq/nodes.h"

namespace {

class PartitionTest : public testing::Test {
 protected:
  // The bytes that pass into a run and out of it.
  uint64_t cost(DPOpGraph const& ops, GroupRun const& run) const {
    // The binary search below needs the members sorted by index.
    DPOrder const members = ops_of(run);
    auto const is_in = [&](DPOpNode* n) { return std::ranges::binary_search(members, n, by_index()); };
    uint64_t sum = 0;
    // An output counts once per run, however many readers lie across the border. If one run makes
    // 100 bytes and two others read them, each of the three counts 100, which makes 300 in all.
    for (auto const& n : ops.nodes())
      if (std::ranges::any_of(n->successors,
                              [&](auto const& way) { return is_in(way.first) != is_in(n.get()); }))
        sum += n->out_bytes;
    return sum;
  }
  uint64_t cost(DPOpGraph const& ops, std::vector<GroupRun> const& runs) const {
    uint64_t sum = 0;
    for (GroupRun const& run : runs) sum += cost(ops, run);
    return sum;
  }

  // Tries every place at which a run may begin, and every length, until it is too long.
  uint64_t least_cost(DPOpGraph const& ops, GroupRun const& backward, OpSetOrder const& order_of,
                      uint32_t limit) const {
    // best[i] is the least cost of the first i groups. It is final when begin reaches i, since
    // runs only lead forward, and it is never still the greatest number then, because a run of one
    // group is allowed at any size.
    std::vector<uint64_t> best(backward.size() + 1, ~0ull);
    best[0] = 0;
    for (size_t begin = 0; begin < backward.size(); ++begin)
      for (size_t end = begin + 1; end <= backward.size(); ++end) {
        GroupRun const run(backward.begin() + begin, backward.begin() + end);
        uint64_t const all = best[begin] + cost(ops, run);
        // Asking for the need comes second, so it is spared for runs that would not improve
        // anything.
        if (all >= best[end]) continue;
        // The need doesn't have to grow with a run, as the test of greedy runs below shows. The
        // break is therefore part of what is compared here and no mere shortcut: going on to
        // longer runs could find costs that partition isn't held to.
        if (run.size() > 1 && order_of.need(ops_of(run)) > limit) break;
        best[end] = all;
      }
    return best.back();
  }
};

TEST_F(PartitionTest, MovesNoMoreThanItMust) {
  Graph const first(2);  // which starts what all of them share
  std::mt19937 random(1);
  int better_in_any_order = 0;
  for (int i = 0; i < 300; ++i) {
    test::BlockGraph g;
    test::add_random_ops(g, random, 18);
    SequencerOptions options;
    // Between three and ten tenths of the most that is live at once, so some graphs are cut into
    // many runs and others hardly at all.
    options.tcm_limit = g.most_live_bytes() / 10 * (3 + random() % 8);
    options.precompute = true;  // so that both plan with the same needs
    DPOpGraph ops(g.graph);
    ops.account_op_memory(options.op_sort);
    ops.collect_source_ops();
    uint64_t fixed = 0;
    // The heuristic has to come first, since its cost is the bound for the search over other
    // orders.
    for (auto const algorithm : {SequencerOptions::dp_use_heuristic, SequencerOptions::dp}) {
      options.algorithm = algorithm;
      OpSetOrder order_of(ops, options);
      DPGraph<DPGroupNode> const groups = build_groups(ops, options, order_of);
      std::vector<GroupRun> const runs = partition(groups, ops.end_index(), order_of, options);
      size_t placed = 0;
      for (GroupRun const& run : runs) {
        placed += run.size();
        // A single group can't be cut further here, so it may exceed the limit.
        ASSERT_TRUE(run.size() == 1 || order_of.need(ops_of(run)) <= options.tcm_limit) << "graph " << i;
      }
      ASSERT_EQ(placed, groups.nodes().size());
      uint64_t const all = cost(ops, runs);
      if (algorithm == SequencerOptions::dp) {
        ASSERT_LE(all, fixed) << "graph " << i;
        better_in_any_order += all < fixed;
        continue;
      }
      fixed = all;
      // Only the runs are reversed, since the groups within each already stand from last to first.
      // Together they give one backward list, in which the search can try other cuts.
      GroupRun backward;
      for (GroupRun const& run : std::views::reverse(runs))
        backward.insert(backward.end(), run.begin(), run.end());
      ASSERT_EQ(fixed, least_cost(ops, backward, order_of, options.tcm_limit)) << "graph " << i;
    }
  }
  // Without this, a search that never left the heuristic's order would pass too.
  EXPECT_GT(better_in_any_order, 10);
}

// Runs that are chosen with regard to what stays for the next one need less from main memory than those that
// are only used so.
TEST_F(PartitionTest, PinsWhatTheNextRunReads) {
  Graph const first(2);
  std::mt19937 random(1);
  uint64_t moved[2] = {};
  for (int i = 0; i < 300; ++i) {
    test::BlockGraph g;
    test::add_random_ops(g, random, 30);
    SequencerOptions options;
    options.tcm_limit = g.most_live_bytes() / 10 * (3 + random() % 6);
    options.opportunistic_pin = true;
    for (bool const with_regard : {false, true}) {
      options.algorithm = with_regard ? SequencerOptions::dp_pin : SequencerOptions::dp_use_heuristic;
      // Sequencing leaves its run numbers and spills in the nodes, so each way starts with a new
      // graph.
      DPOpGraph ops(g.graph);
      ops.account_op_memory(options.op_sort);
      ops.collect_source_ops();
      sequence_by_groups(ops, options);
      for (auto const& n : ops.nodes()) {
        std::set<uint32_t> runs;  // that need it from main memory
        for (auto const& [reader, edge] : n->successors)
          if (edge->spilled) runs.insert(reader->subgraph_index);
        // One transfer writes the output to main memory and one more brings it back for each run
        // that reads it: 2 KB for two runs make 6 KB. Sources are left out.
        if (!n->is_source && !runs.empty()) moved[with_regard] += (1 + runs.size()) * n->out_bytes;
      }
    }
  }
  // Only the sums over the 300 graphs are compared, so a single graph may do worse.
  EXPECT_LT(moved[true], moved[false]);
}

// Too many groups for all their orders.
TEST_F(PartitionTest, KeepsToOneOrderOfManyGroups) {
  test::BlockGraph g;
  std::vector<Tensor const*> read;
  // A chain in which each op reads the one before, with outputs of 1 to 7 croutons, so that the
  // runs differ in length.
  for (int i = 0; i < 100; ++i) read = {g.add_op(read).write_croutons(MemoryClass::TCM, 1 + i % 7)};
  SequencerOptions options;
  options.tcm_limit = 16 << 10;
  std::vector<uint32_t> runs[2];  // of each op
  for (bool const in_any_order : {false, true}) {
    options.algorithm = in_any_order ? SequencerOptions::dp : SequencerOptions::dp_use_heuristic;
    DPOpGraph ops(g.graph);
    ops.account_op_memory(options.op_sort);
    ops.collect_source_ops();
    for (DPOpNode const* const n : sequence_by_groups(ops, options).order)
      runs[in_any_order].push_back(n->subgraph_index);
  }
  // Makes sure that there are cuts to compare, as equal lists would prove nothing if there were
  // one run.
  EXPECT_GT(runs[0].back(), 1u);
  EXPECT_EQ(runs[0], runs[1]);
}

// Even where fewer of them wouldn't fit, since ops run in another order then.
TEST(GreedyRuns, TakeAllGroupsThatFitTogether) {
  Graph const first(2);
  std::mt19937 random(1);
  for (int i = 0; i < 300; ++i) {
    test::BlockGraph g;
    test::add_random_ops(g, random);
    SequencerOptions options;
    DPOpGraph ops(g.graph);
    ops.account_op_memory(options.op_sort);
    ops.collect_source_ops();
    for (auto const algorithm : {SequencerOptions::maximal_greedy, SequencerOptions::maximal_step1_greedy}) {
      options.algorithm = algorithm;
      OpSetOrder order_of(ops, options);
      DPGraph<DPGroupNode> const groups = build_groups(ops, options, order_of);
      // The limit is one byte more than all groups need together, so a single run has to do even
      // if some part of it would need more by itself.
      options.tcm_limit = order_of.need(ops_of(groups.members())) + 1;
      ASSERT_EQ(greedy_runs(groups, order_of, options).size(), 1u) << "graph " << i;
    }
  }
}

}  // namespace
