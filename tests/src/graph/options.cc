/*
 * Checks how option text is parsed, that names must match exactly, and how
 * resolve_level_defaults() fills options that were not set, going by the level O. Text goes in
 * through with(), which also expects set_option() to accept the name.
 */
#include <gtest/gtest.h>

#include "include/graph_options.h"

namespace {

GraphOptions with(char const* name, char const* value) {
  GraphOptions options;
  EXPECT_EQ(options.set_option(name, value), 0) << name;
  return options;
}

TEST(GraphOptions, ReadTextAsFarAsItGoes) {
  // Prefixes choose the base, so 010 is octal 8. Parsing stops at the first character that does
  // not fit, and the result is cut to 32 bits: 4294967297 is 2^32 + 1 and gives 1.
  std::pair<char const*, uint32_t> const numbers[] = {{"0x8", 8}, {"010", 8},  {" +12abc", 12},  {"abc", 0},
                                                      {"", 0},    {"-1", ~0u}, {"4294967297", 1}};
  for (auto const& [text, number] : numbers) EXPECT_EQ(with("vtcm_mb", text).vtcm_mb, number) << text;
  EXPECT_EQ(with("O", "-5").O, -5);
  EXPECT_FALSE(with("fold_relu_flag", "true").fold_relu_flag);
  // The low 32 bits are 0, so the number must be tested before it is narrowed.
  EXPECT_TRUE(with("op_debug", "0x100000000").op_debug);
  EXPECT_EQ(with("sched_threshold_ratio", "5e-1,").sched_threshold_ratio, 0.5);
  EXPECT_EQ(with("python_out", " a b ").python_out, " a b ");
}

TEST(GraphOptions, NamesAreExact) {
  for (char const* const name : {"o", "vtcm", "vtcm_mb ", "VTCM_MB", ""})
    EXPECT_EQ(GraphOptions().set_option(name, "1"), -1) << name;
}

TEST(GraphOptions, TheLevelFillsInWhatIsLeftOpen) {
  struct {
    char const *level, *subsequencer, *allocator;
    uint32_t combined;
  } const levels[] = {{"3", "por_dp", "reserving", 1},
                      {"2", "por_dp", "reserving", 1},
                      {"1", "por_maximal_perturbed", "reserving", 0},
                      {"0", "por_maximal_perturbed", "simple", 0},
                      {"-5", "por_maximal_perturbed", "simple", 0}};
  for (auto const& [level, subsequencer, allocator, combined] : levels) {
    GraphOptions o = with("O", level);
    o.resolve_level_defaults();
    EXPECT_EQ(std::tie(o.initial_sequencer, o.df_subsequencer, o.allocator_version, o.combined_df_stcut_flow,
                       o.sched_perf_range_limit),
              std::tuple("df", subsequencer, allocator, combined, 96u));
  }
  // An explicit 0 is not the same as unset: it stays 0 instead of becoming 96.
  GraphOptions given = with("sched_perf_range_limit", "0");
  given.set_option("allocator_version", "1");
  given.resolve_level_defaults();
  EXPECT_EQ(given.sched_perf_range_limit, 0u);
  EXPECT_EQ(given.allocator_version, "1");
}

}  // namespace
