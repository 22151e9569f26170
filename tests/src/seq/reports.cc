#include <filesystem>
#include <fstream>

#include "tests/support/random_network.h"
#include "tests/support/silence.h"

namespace {

using Lines = std::vector<std::string>;

Lines lines_of(std::filesystem::path const& file) {
  Lines lines;
  std::ifstream text(file);
  for (std::string line; std::getline(text, line);) lines.push_back(line);
  return lines;
}

TEST(SequencerReports, TellOfEveryOp) {
  char name[] = "/tmp/reports.XXXXXX";
  std::filesystem::path const before = std::filesystem::current_path(), directory = mkdtemp(name);
  std::mt19937 random(3);
  test::RandomNetwork n(random, {{"vtcm_mb", "1"},
                                 {"df_debug", "1"},
                                 {"combined_df_stcut_flow", "0"},
                                 {"df_remove_inplace", "0"},
                                 {"df_subsequencer", "dp_use_heuristic"},
                                 {"df_max_tcm_ratio", "0.05"}});
  std::filesystem::current_path(directory);
  std::string const trace = test::printed_by([&] { EXPECT_EQ(n.client.prepare(), 0); });
  std::filesystem::current_path(before);

  Lines const info = lines_of(directory / "dp_subgraph_graph_info.csv");
  Lines const groups = lines_of(directory / "dp_group_graph_peak_tcm_allocation.csv");
  Lines const runs = lines_of(directory / "dp_subgraph_peak_tcm_allocation.csv");
  ASSERT_GT(runs.size(), 2u);
  EXPECT_EQ(info[0],
            "subgraph_id, group_id, op_id, op_type, input_memory, output_memory, input_to_subgraph_mem, "
            "output_to_subgraph_mem, tcm_allocation, spilled, spilled_blocks_size, ");
  EXPECT_EQ(groups[0], "group_id, peak_allocation, num_ops, ");
  auto const ops_in = [](Lines const& table) {
    size_t ops = 0;
    for (std::string const& line : std::span(table).subspan(1)) {
      size_t const last = line.rfind(", ", line.size() - 3) + 2;
      ops += std::stoul(line.substr(last));
    }
    return ops;
  };
  EXPECT_EQ(ops_in(groups), info.size() - 1);
  EXPECT_EQ(ops_in(runs), info.size() - 1);
  for (char const* const table : {"tcm_memory_allocation_pre_dma.csv", "tcm_memory_allocation_post_dma.csv"})
    EXPECT_GT(lines_of(directory / table).size(), 3 * (info.size() - 1)) << table;
  EXPECT_FALSE(lines_of(directory / "correlation_debug_dumps.csv").empty());
  for (char const* const drawing : {"dp_initial_op_graph.json", "dp_initial_allocation_graph.json",
                                    "dp_group_graph.json", "dp_subgraph_graph.json"}) {
    Lines const lines = lines_of(directory / drawing);
    EXPECT_EQ(std::ranges::count(lines, "\"nodes\": [") + std::ranges::count(lines, "\"edges\": ["), 2)
        << drawing;
  }
  EXPECT_PRED2(test::ends_with, trace, "\nNon zeroed ops\n");  // all data has left in the end
  std::filesystem::remove_all(directory);
}

}  // namespace
