#include <gtest/gtest.h>

#include "src/transfers/background_ops.h"
#include "tests/support/random_network.h"
#include "tests/support/silence.h"

namespace {

struct Way {
  char const *sequencer, *spills;
  friend void PrintTo(Way const& w, std::ostream* out) { *out << w.sequencer << ", " << w.spills; }
};

class Sequencer : public testing::TestWithParam<Way> {};

TEST_P(Sequencer, EveryOpReadsWhatItsProducerWrote) {
  std::mt19937 random(1);
  int spilled = 0;
  for (int i = 0; i < 200; ++i) {
    char const* const ratio = std::array{"0.05", "0.1", "0.2", "0.9"}[random() % 4];
    test::RandomNetwork n(random, {{"vtcm_mb", "1"},
                                   {"sched_debug", "0"},
                                   {"combined_df_stcut_flow", "0"},
                                   {"df_sv_max_tcm_ratio", ratio},
                                   {"df_max_tcm_ratio", ratio},
                                   {"df_subsequencer", GetParam().sequencer},
                                   {"df_spill_mode", GetParam().spills}});
    ASSERT_EQ(n.client.prepare(), 0) << "graph " << i;
    ASSERT_EQ(n.run(), n.expected()) << "graph " << i;
    spilled += std::ranges::any_of(n.client.graph().run_list, [](Op const* op) {
      auto const* const start = dynamic_cast<pelk::StartOp const*>(op);
      return start && start->bundle().worker().get_flag_word() & pelk::is_spill;
    });
  }
  EXPECT_EQ(spilled > 20, GetParam().spills != std::string("spill_stcut")) << spilled;
}

INSTANTIATE_TEST_SUITE_P(Topological, Sequencer,
                         testing::Values(Way{"df_topo", "spill_stcut"}, Way{"topo", "spill_all"},
                                         Way{"df_topo", "spill_lru"}, Way{"topo", "spill_mru"},
                                         Way{"df_topo", "spill_furthest"}));
INSTANTIATE_TEST_SUITE_P(ByGroups, Sequencer,
                         testing::Values(Way{"layer", ""}, Way{"fast_greedy", ""}, Way{"maximal_greedy", ""},
                                         Way{"maximal_step1_greedy", ""}, Way{"maximal_perturbed_greedy", ""},
                                         Way{"greedy", ""}, Way{"pinned_greedy", ""}, Way{"dp", ""},
                                         Way{"dp_use_heuristic", ""}, Way{"dp_pin", ""}, Way{"por_dp", ""},
                                         Way{"por_dp_low_bw", ""}, Way{"por_dp", "spill_stcut"}));

}  // namespace
