/*
 * Prepares networks with debug output turned on and checks the tables, drawings and printed trace
 * that the sequencer leaves behind. Reports collects them in a temporary directory, and the tests
 * read them back as lines. The tables are checked against each other, so that an op missing from
 * one of them shows up as a wrong count. Use of fast memory has to stay within its 1 MB and return
 * to zero. A last test looks at the ids of runs when one group is cut into pieces.
 */
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>

#include "tests/support/random_network.h"
#include "tests/support/silence.h"

namespace {

using Lines = std::vector<std::string>;

// What the sequencer writes into the current directory, and prints, while a network is prepared.
class Reports {
 public:
  // The files are written relative to the current directory, which belongs to the whole process,
  // so nothing else may depend on it meanwhile. A failed preparation is only noted, and the old
  // directory is still restored.
  explicit Reports(test::Client& network) {
    std::filesystem::path const before = std::filesystem::current_path();
    std::filesystem::current_path(directory_);
    trace = test::printed_by([&] { EXPECT_EQ(network.prepare(), 0); });
    std::filesystem::current_path(before);
  }
  ~Reports() { std::filesystem::remove_all(directory_); }

  // A file that doesn't exist gives no lines, so callers have to check the size before they rely
  // on a header.
  Lines operator[](char const* file) const {
    Lines lines;
    std::ifstream text(directory_ / file);
    for (std::string line; std::getline(text, line);) lines.push_back(line);
    return lines;
  }
  std::string trace;

 private:
  // Has to stand before directory_, since members are initialised in this order and mkdtemp writes
  // the final name into this array. The 19 characters and the closing zero fill its 20 bytes.
  char name_[20] = "/tmp/reports.XXXXXX";
  std::filesystem::path const directory_ = mkdtemp(name_);
};

// In a column of bytes, counted from 1. Below zero it would be very much.
uint64_t most_in_use(Lines const& table, int column) {
  uint64_t most = 0;
  for (std::string const& line : table) {
    size_t at = 0;
    // Passes column - 1 commas, so column 3 begins after the second one. Headers don't begin with
    // a digit there and count as 0.
    for (int i = 1; i < column; ++i) at = line.find(',', at) + 1;
    most = std::max<uint64_t>(most, std::strtoull(&line[at], nullptr, 10));
  }
  return most;
}

class RandomReports : public testing::TestWithParam<uint32_t> {};  // of random networks

TEST_P(RandomReports, TellOfEveryOp) {
  std::mt19937 random(GetParam());
  test::RandomNetwork n(random, {{"vtcm_mb", "1"},
                                 {"df_debug", "1"},
                                 {"combined_df_stcut_flow", "0"},
                                 {"df_remove_inplace", "0"},
                                 {"df_subsequencer", "dp_use_heuristic"},
                                 {"df_max_tcm_ratio", "0.05"}});
  Reports const reports(n.client);
  Lines const info = reports["dp_subgraph_graph_info.csv"];
  Lines const groups = reports["dp_group_graph_peak_tcm_allocation.csv"];
  Lines const runs = reports["dp_subgraph_peak_tcm_allocation.csv"];
  // The header and at least two runs, so that the tables below describe a network that was really
  // cut.
  ASSERT_GT(runs.size(), 2u);
  EXPECT_EQ(info[0],
            "subgraph_id, group_id, op_id, op_type, input_memory, output_memory, input_to_subgraph_mem, "
            "output_to_subgraph_mem, tcm_allocation, spilled, spilled_blocks_size, ");
  EXPECT_EQ(groups[0], "group_id, peak_allocation, num_ops, ");
  auto const ops_in = [](Lines const& table) {
    size_t ops = 0;
    for (std::string const& line : std::span(table).subspan(1)) {
      // Lines end in ", ", and the search begins before that. In "3, 4096, 12, " with its 13
      // characters it starts at 10, finds the separator at 7 and reads 12 from place 9.
      size_t const last = line.rfind(", ", line.size() - 3) + 2;
      ops += std::stoul(line.substr(last));
    }
    return ops;
  };
  // The first line of info is its header and the others are one op each. Equal sums mean that no
  // op is lost or counted twice among groups or runs.
  EXPECT_EQ(ops_in(groups), info.size() - 1);
  EXPECT_EQ(ops_in(runs), info.size() - 1);
  for (char const* const table :
       {"tcm_memory_allocation_pre_dma.csv", "tcm_memory_allocation_post_dma.csv"}) {
    Lines const usage = reports[table];
    EXPECT_GT(usage.size(), 3 * (info.size() - 1)) << table;
    EXPECT_TRUE(std::ranges::none_of(usage, [](std::string const& line) { return line[0] == ','; }))
        << "steps without a name in " << table;
    EXPECT_LE(most_in_use(usage, 3), 1u << 20) << table;
    // The last step leaves nothing allocated.
    EXPECT_PRED2(test::ends_with, usage.back(), ",0");
  }
  EXPECT_FALSE(reports["correlation_debug_dumps.csv"].empty());
  for (char const* const drawing : {"dp_initial_op_graph.json", "dp_initial_allocation_graph.json",
                                    "dp_group_graph.json", "dp_subgraph_graph.json"}) {
    Lines const lines = reports[drawing];
    EXPECT_EQ(std::ranges::count(lines, "\"nodes\": [") + std::ranges::count(lines, "\"edges\": ["), 2)
        << drawing;
  }
  EXPECT_PRED2(test::ends_with, reports.trace, "\nNon zeroed ops\n");  // all data has left in the end
  std::istringstream printed(reports.trace);
  Lines rows;
  for (std::string line; std::getline(printed, line);)
    if (line.find("_alloc,") + 1 || line.find("_dealloc,") + 1) rows.push_back(line);
  EXPECT_GT(rows.size(), info.size());
  EXPECT_LE(most_in_use(rows, 5), 1u << 20);
}
INSTANTIATE_TEST_SUITE_P(, RandomReports, testing::Range(1u, 33u));

// All ops that come of a node are one group, until it is cut into pieces.
TEST(SequencerReports, CallEachRunByANumberOfItsOwn) {
  // As one-byte codes this takes 160 * 64 * 32 = 327,680 bytes, almost a third of the 1 MB, for
  // each of the large tensors.
  constexpr coords size = {1, 160, 64, 32};
  test::Client n({{"vtcm_mb", "1"},
                  {"df_debug", "1"},
                  {"combined_df_stcut_flow", "0"},
                  {"df_subsequencer", "dp_use_heuristic"},
                  {"df_max_tcm_ratio", "0.1"}});
  constexpr kernels::encoding e = {0.1f, 9};
  uint32_t const codes = n.node("Quantize", {n.input(size, DType::Float32)}, size, DType::QUint8, e),
                 clamped = n.node("Relu6", {codes}, size, DType::QUint8, e),
                 axes = n.constant<int32_t>(n.def({1, 1, 1, 2}, DType::Int32), {1, 2}),
                 mean =
                     n.node("TKA_ReduceMean", {clamped, axes, n.integer(1)}, {1, 1, 1, 32}, DType::QUint8, e);
  n.output({n.node("TKA_ElementWiseMultiply", {clamped, mean}, size, DType::QUint8, e)});
  // The temporary Reports removes its directory at the end of this statement, but the lines have
  // been copied out by then.
  Lines const runs = Reports(n)["dp_subgraph_peak_tcm_allocation.csv"];
  ASSERT_GT(runs.size(), 3u);
  std::set<std::string> ids;
  for (std::string const& run : runs) ids.insert(run.substr(0, run.find(',')));
  // The header's first field is in the set too and counts on both sides, so equal sizes mean that
  // no id occurs twice.
  EXPECT_EQ(ids.size(), runs.size());
}

}  // namespace
