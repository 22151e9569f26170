/*
 * Prepares random networks under many option texts and compares what they compute with the
 * expected values. The parameterized test goes through pairs of sequencer and spill mode, prepares
 * some networks twice to see that the outcome repeats, and counts the graphs that got spills. The
 * other test puts odd texts into one option at a time and lets preparation fail, but not compute
 * something wrong. Both draw from a generator with a fixed seed, so the graph number in a failure
 * leads back to the same network.
 */
#include <gtest/gtest.h>

#include "src/transfers/background_ops.h"
#include "tests/support/random_network.h"
#include "tests/support/silence.h"

namespace {

// A parameter of the test, as the texts given to the options. googletest finds PrintTo by its
// argument and shows both texts for a failing case, where it would otherwise print pointers or
// bytes.
struct Way {
  char const *sequencer, *spills;
  friend void PrintTo(Way const& w, std::ostream* out) { *out << w.sequencer << ", " << w.spills; }
};

class Sequencer : public testing::TestWithParam<Way> {};

TEST_P(Sequencer, EveryOpReadsWhatItsProducerWrote) {
  std::mt19937 random(1);
  int spilled = 0;
  for (int i = 0; i < 100; ++i) {
    char const* const ratio = std::array{"0.05", "0.1", "0.2", "0.9"}[random() % 4];
    // Copied before the network below draws from the generator, so that a second network can be
    // built from the same state.
    std::mt19937 same = random;
    std::vector<std::pair<char const*, char const*>> const options = {
        {"vtcm_mb", "1"},
        {"sched_debug", "0"},
        {"combined_df_stcut_flow", "0"},
        {"df_sv_max_tcm_ratio", ratio},
        {"df_max_tcm_ratio", ratio},
        {"df_subsequencer", GetParam().sequencer},
        {"df_spill_mode", GetParam().spills}};
    test::RandomNetwork n(random, options);
    ASSERT_EQ(n.client.prepare(), 0) << "graph " << i;
    // One graph in ten is prepared again from the copied state. Equal stored bytes mean that
    // preparation depends on nothing but the network and its options.
    if (i % 10 == 0) {
      test::RandomNetwork again(same, options);
      ASSERT_EQ(again.client.prepare(), 0);
      ASSERT_EQ(again.client.graph().stored(), n.client.graph().stored()) << "graph " << i;
    }
    ASSERT_EQ(n.run(), n.expected()) << "graph " << i;
    // Adds one for a graph with at least one spill, however many it has. The cast gives null for
    // other kinds of op, which is tested before the flags of the worker are read.
    spilled += std::ranges::any_of(n.client.graph().run_list, [](Op const* op) {
      auto const* const start = dynamic_cast<pelk::StartOp const*>(op);
      return start && start->bundle().worker().get_flag_word() & pelk::is_spill;
    });
  }
  // Both sides are booleans: with spill_stcut at most 20 of the 100 graphs may have spills, with
  // another text at least 21 must. The comparison is by content, as one side is a std::string.
  EXPECT_EQ(spilled > 20, GetParam().spills != std::string("spill_stcut")) << spilled;
}

INSTANTIATE_TEST_SUITE_P(Topological, Sequencer,
                         testing::Values(Way{"df_topo", "spill_stcut"}, Way{"topo", "spill_all"},
                                         Way{"df_topo", "spill_lru"}, Way{"topo", "spill_mru"},
                                         Way{"df_topo", "spill_furthest"}));
// The sequencer por_dp comes twice, the second time with spill_stcut, for which the count at the
// end of the test has to stay low.
INSTANTIATE_TEST_SUITE_P(ByGroups, Sequencer,
                         testing::Values(Way{"layer", ""}, Way{"fast_greedy", ""}, Way{"maximal_greedy", ""},
                                         Way{"maximal_step1_greedy", ""}, Way{"maximal_perturbed_greedy", ""},
                                         Way{"greedy", ""}, Way{"pinned_greedy", ""}, Way{"dp", ""},
                                         Way{"dp_use_heuristic", ""}, Way{"dp_pin", ""}, Way{"por_dp", ""},
                                         Way{"por_dp_low_bw", ""}, Way{"por_dp", "spill_stcut"}));

// Whatever it says, the graph is prepared and right, or isn't prepared.
TEST(SequencerOptions, NoTextHangsOrBreaksAGraph) {
  char const* const names[] = {"df_subsequencer",
                               "df_spill_mode",
                               "df_group_break_mode",
                               "df_ddr_group_break",
                               "df_pin_mode",
                               "df_op_sort_mode",
                               "df_dp_op_sort_mode",
                               "df_generic_sort_mode",
                               "df_parallelism_enable",
                               "df_parallelism_num_kro",
                               "df_parallelism_num_zel",
                               "df_parallelism_num_other",
                               "df_parallelism_update_lifetimes",
                               "df_sv_parallelism_enable",
                               "df_sv_parallelism_num_kro",
                               "df_sv_parallelism_num_zel",
                               "df_sv_parallelism_num_other",
                               "df_sv_parallelism_update_lifetimes",
                               "df_sv_max_tcm_ratio",
                               "df_max_tcm_ratio",
                               "df_tcm_reduction_list",
                               "df_max_ddr_ratio",
                               "df_remove_inplace",
                               "df_inplace_termination_ratio",
                               "df_global_sort",
                               "df_precompute_sort",
                               "df_dp_largest_branch_first",
                               "df_dp_early_exit",
                               "df_max_greedy_perturb"};
  // Numbers at the edge of what fits, such as 2^32 - 1 and a value too large for a float, next to
  // words that aren't numbers. With 29 names and two sequencers this makes 580 networks.
  char const* const texts[] = {"", "0", "1", "abc", "-1", "4294967295", "nan", "1e300", "no_sort", "overlap"};
  std::mt19937 random(1);
  test::Silence const quiet;
  for (char const* const name : names)
    for (char const* const text : texts)
      for (char const* const sequencer : {"por_dp", "maximal_perturbed_greedy"}) {
        char const* const limit = std::array{"0.05", "0.9"}[random() % 2];
        // The pair under test stands last, behind the fixed ones, four of which have names that
        // are also tried.
        test::RandomNetwork n(random, {{"vtcm_mb", "1"},
                                       {"sched_debug", "0"},
                                       {"combined_df_stcut_flow", "0"},
                                       {"df_subsequencer", sequencer},
                                       {"df_sv_max_tcm_ratio", limit},
                                       {"df_max_tcm_ratio", limit},
                                       {"df_parallelism_enable", std::array{"0", "1"}[random() % 2]},
                                       {name, text}});
        // A refusal is fine with any status. Only a graph that claims to be prepared is run and
        // compared.
        if (n.client.prepare() == 0) { ASSERT_EQ(n.run(), n.expected()) << name << " " << text; }
      }
}

}  // namespace
