/*
 * Checks nodes with several outputs, which the graph holds as one Multi node and an $Out node per
 * output. An $Out reads the Multi node first and then a marker, a shape that ends in the number of
 * outputs and its own index. The truegraph functions hide these helpers, and
 * collect_multi_outputdef() refuses a set of readers that does not add up.
 */
#include "tests/support/definitions.h"

namespace {

class SeveralOutputs : public test::Definitions {
 protected:
  SeveralOutputs() {
    add("In", 1, {});
    add("Split", 2, {{1, 0}}, {row, row, other});
    sink(3, {{2, 2}});
  }
  static constexpr OutputDef other = {4, DType::Float32, {1, 1, 1, 5}};
};

}  // namespace

TEST_F(SeveralOutputs, AreHiddenFromTheTrueGraph) {
  EXPECT_EQ(graph.truegraph_source_opdef({out(2, 2)}), &def(multi(2)));
  EXPECT_EQ(graph.truegraph_source_id({out(2, 2)}).output, 2);
  EXPECT_EQ(graph.truegraph_source_opdef({1}), &def(1));
  EXPECT_EQ(graph.truegraph_source_opdef({9}), nullptr);
  EXPECT_EQ(graph.truegraph_outputdefs(def(multi(2))),
            (std::vector<OutputDef const*>{&def(2).output, &def(out(1, 2)).output, &def(out(2, 2)).output}));
  EXPECT_EQ(graph.truegraph_outputdefs(def(1)).size(), 1);
  EXPECT_EQ(graph.truegraph_outputdefs(def(3)).size(), 0);

  OpDef const& marker = def(inputs_of(2)[1]);
  EXPECT_TRUE(graph.truegraph_is_needed(def(multi(2))));
  EXPECT_FALSE(graph.truegraph_is_needed(def(2)));
  EXPECT_FALSE(graph.truegraph_is_needed(marker));
  // A marker read by its $Out alone is not needed; an ordinary reader such as this one makes it
  // so.
  forge("Reshape", 4, {{1}, marker.id});
  EXPECT_TRUE(graph.truegraph_is_needed(marker));
}

TEST_F(SeveralOutputs, AreFoundFromAnyOfThem) {
  for (uint64_t const from : {multi(2), out(0, 2), out(1, 2)})
    EXPECT_EQ(graph.implement_OUTPUT_OF({from}, 1, true), &def(out(1, 2)));
  EXPECT_EQ(graph.implement_OUTPUT_OF({1}, 0, true), &def(1));

  // The $Out node itself stays. It is just no longer listed as a reader of the Multi node, which
  // is enough for output 1 not to be found.
  forge_consumers(multi(2)).erase(out(1, 2));
  struct {
    uint64_t from;
    int index;
    std::vector<std::string> lines;
  } const cases[] = {
      {9, 0, {"5267:OUTPUT_OF( 0x9 [??], 0) failed"}},
      {1, 1, {"5242:OUTPUT_OF(<single-output node>,1)", "5267:OUTPUT_OF( 0x1 [k::In], 1) failed"}},
      {2, -1, {"5246:OUTPUT_OF(<3-output node>, -1)", "5267:OUTPUT_OF( 0x2 [k::Split], -1) failed"}},
      {2, 1, {"5259:missing $Out", "5267:OUTPUT_OF( 0x2 [k::Split], 1) failed"}},
  };
  for (auto const& c : cases) {
    // With false a failure is a null result without a message; with true it is told and thrown.
    expect_refusal([&] { return graph.implement_OUTPUT_OF({c.from}, c.index, false) != nullptr; }, 0, {});
    auto const hard = [&] {
      EXPECT_THROW(graph.implement_OUTPUT_OF({c.from}, c.index, true), std::runtime_error);
      return 0;
    };
    expect_refusal(hard, 0, c.lines);
  }
}

// As a damaged list of definitions may have them.
TEST_F(SeveralOutputs, AreRefusedWhereTheyDontAddUp) {
  auto const marker = [&](uint32_t n, uint32_t j) {
    return graph.gen_Shape(def(1), std::array{0u, 0u, n, j});
  };
  OpRef const no_out = {0};
  struct {
    int32_t outputs;
    std::vector<OpRef> markers;  // of its readers
    // The markers of n outputs must carry the indices 0 to n - 1, once each: 0, 0 and 0, 2 fail
    // for two outputs, as does a marker that speaks of three.
    char const* line;
  } const cases[] = {
      {3, {marker(3, 0), marker(3, 1)}, "5061:mult-out op 10 has 2 ref(s) for 3 outputs"},
      {1, {marker(1, 0)}, "5061:mult-out op 20 has 1 ref(s) for 1 outputs"},
      {-1, {}, "5061:mult-out op 30 has 0 ref(s) for -1 outputs"},
      {2, {marker(2, 0), no_out}, "5076:bad or missing $Out node"},
      {2, {marker(2, 0), {999}}, "5076:bad or missing $Out node"},
      {2, {marker(2, 0), marker(2, 0)}, "5084:bad $Out shape node for 60 with 2 outputs"},
      {2, {marker(2, 0), marker(2, 2)}, "5084:bad $Out shape node for 70 with 2 outputs"},
      {2, {marker(2, 0), marker(3, 1)}, "5084:bad $Out shape node for 80 with 2 outputs"},
  };
  uint64_t id = 0;
  for (auto const& [outputs, markers, line] : cases) {
    // Steps of 0x10 leave room for the readers and give the ids 10 to 80 that the lines show in
    // hexadecimal.
    id += 0x10;
    forge("Split", id, {{1}}, {0, DType::Multi, {}, outputs});
    uint64_t reader = id;
    // no_out makes the reader an Add instead of an $Out, and 999 names no node; both end in the
    // same line.
    for (OpRef const m : markers) forge(m == no_out ? "Add" : "$Out", ++reader, {{id}, m});
    std::vector<Graph::OutNode> found;
    expect_refusal([&] { return graph.collect_multi_outputdef(def(id), found); }, 255, {line});
  }
  EXPECT_THROW(graph.truegraph_outputdefs(def(id)), std::runtime_error);
}

TEST_F(SeveralOutputs, DontComeFromANodeWithOne) {
  // The marker is borrowed from a real output, so what is wrong is node 1, which is not a Multi
  // node.
  forge("$Out", 4, {{1}, {inputs_of(out(2, 2))[1]}});
  sink(5, {{4, 0}});
  expect_refusal([&] { return graph.remove_dead_code(true); }, 9, {"1670:$Out has bad predecessor"});
}
