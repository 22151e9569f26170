/*
 * Tests the preparation of a graph. The tests on the fixture call prepare() on small graphs and
 * compare the status, the state left behind, the printed text or the recorded phases, and often
 * the numbers of a run afterwards. Many failures and retries are brought about through the global
 * script, which the op "Awkward" consults while it is prepared, enumerated and allocated. The
 * fixture empties script first, so a test sets its functions after that and before prepare(). The
 * last test leaves prepare() aside and checks the estimated cost of an order of ops.
 */
#include "include/fa_alloc.h"
#include "src/seq/sequence_totals.h"
#include "tests/support/bare_op.h"
#include "tests/support/scripted_graph.h"

using test::BareOp;
using test::ends_with;
using test::mentions;
using test::on_step;
using test::printed_by;

namespace {

using Names = std::vector<std::string>;

// What the op "Awkward" does to a preparation.
struct {
  std::function<GraphStatus(bool to_keep)> prepare;
  std::function<GraphStatus()> allocate;
  std::function<bool()> greedy;  // then it writes to more fast memory than there is
} script;

// With an empty script this behaves as the plain step op does, so a chain of one "Awkward" still
// turns {1, 2, 3, 4} into {2, 3, 4, 5}.
class AwkwardOp : public pelk::TypicalOp<test::step_impl<0>> {
 public:
  using TypicalOp::TypicalOp;
  GraphStatus prepare(pelk::OpIoPtrs const& io, bool to_keep) override {
    // The script goes first: a failed status, or an exception, ends the matter before the base
    // class has prepared anything, while 0 lets the ordinary preparation follow.
    GraphStatus const status = script.prepare ? script.prepare(to_keep) : 0;
    return failed(status) ? status : TypicalOp::prepare(io, to_keep);
  }
  GraphStatus allocate() override {
    // The script takes the place of the ordinary allocation, and only in Resolve mode. In the
    // other modes the op allocates as usual, so a scripted failure shows up in the last allocation
    // and not in an earlier one.
    bool const last_time = graph().allocator->mode() == pelk::Allocator::Resolve;
    return last_time && script.allocate ? script.allocate() : TypicalOp::allocate();
  }
  void enumerate_blocks(pelk::MemBlockEnumerator& e, bool inputs) const override {
    TypicalOp::enumerate_blocks(e, inputs);
    // Asked anew at each enumeration of the outputs, so the op can fit in one phase or attempt and
    // be too large in the next.
    if (!inputs && script.greedy && script.greedy())
      e.supply_blocks_func(output(0), MemoryClass::TCM, &large_, 1);
  }

 private:
  // Made once with the op, whether or not it is ever supplied. Its 16 MB are twice the 8 MB that
  // the tests find in the machine, so no order of ops can make room for it.
  void* const large_ = graph().allocator->new_block(16 << 20, 2048, MemoryClass::TCM);
};

// Reads no other tensors than those it was made with.
struct StubbornOp : pelk::TypicalOp<toy_add_impl<cls::Int32>> {
  using TypicalOp::TypicalOp;
  // Refusing leaves the op with its old tensor, so a step that has to redirect a reader to another
  // tensor fails here.
  bool set_input(uint32_t, Tensor const*) override { return false; }
};

void awkward_ops() {
  pelk::row<AwkwardOp>("Awkward", DEFAULT, 0);
  pelk::row<StubbornOp>("Stubborn", DEFAULT, 0);
}

class Preparation : public test::ScriptedGraph {
 protected:
  Preparation() {
    test::register_once<awkward_ops>();
    // script outlives a test, and its functions often hold references to locals of the test that
    // set them; left in place, they would be called by the next one.
    script = {};
    g->options.collect_timing = true;
  }

  // The message is the last one.
  void expect_failure(GraphStatus status, Graph::State state, std::string const& message) {
    // The text has to end with the message, so earlier output does not matter. Where two lines are
    // expected, the message itself carries the prefix of the second.
    EXPECT_PRED2(ends_with, printed_by([&] { EXPECT_EQ(g->prepare(), status); }),
                 "tarsine/src/graph:" + message + "\n");
    EXPECT_EQ(g->state(), state);
  }
  // Input 1 plus what the ops, from node 3 on, make of a constant.
  void constant_chain(std::vector<char const*> const& ops) {
    // For {"Step", "Step", "ToyNegate"} the constant is node 2, the ops are 3, 4 and 5, the sum is
    // 6 and the output 7. The ops depend on the constant alone, so they can be computed during
    // preparation; the sum needs the input and cannot.
    g.add("Input", 1, {});
    uint32_t last = 2;
    g.add_const(last, {0, 10, 20, 30});
    for (char const* const name : ops) {
      g.add(name, last + 1, {{last, 0}});
      ++last;
    }
    g.add("ToyAdd", last + 1, {{1, 0}, {last, 0}});
    g.add("Output", last + 2, {{last + 1, 0}}, 0);
  }
  Names phases() const {
    Names names;
    for (Graph::PhaseRecord const& phase : g->phases) names.push_back(phase.name);
    return names;
  }
  // Each attempt prepares the ops again and so adds one such record.
  long attempts() const { return std::ranges::count(phases(), "prepare_prepare_op"); }
  // Meant for calls from within prepare(), when there is a last record; back() must not be used on
  // an empty list.
  bool just_after(std::string_view phase) const { return g->phases.back().name == phase; }
};

TEST_F(Preparation, NotesAPhaseThatIsSkipped) {
  chain(g, {"Step"});
  g->options.skip_optimize = true;
  g->prepare();
  EXPECT_EQ(std::ranges::count(phases(), "prepare_def_optimization"), 1);
}

TEST_F(Preparation, GoesThroughItsPhasesOnce) {
  chain(g, {"Step"});
  ASSERT_EQ(g->prepare(), 0);
  EXPECT_EQ(
      phases(),
      (Names{"prepare_start", "prepare_pre_def_optimization", "prepare_def_optimization",
             "prepare_dead_code_removal_and_cse", "prepare_const_prop_and_cse_1", "prepare_fuse_copies",
             "prepare_remove_dead_code", "prepare_common_subexpr_eliminate", "prepare_const_prop_and_cse_2",
             "prepare_prepare_op", "prepare_schedule", "prepare_insert_dma", "prepare_allocate_VTCM",
             "prepare_schedule_for_perf", "prepare_allocate_physical"}));
  // A second call is refused with 8 and does no harm: the state stays prepared and the graph still
  // runs.
  expect_failure(8, Graph::prepared, "371:prepare() when not in CONSTRUCTION state. state = 3");
  EXPECT_EQ(g.run({{1, 2, 3, 4}}), (Numbers{{2, 3, 4, 5}}));
}

TEST_F(Preparation, TakesTheFastMemoryThatIsAskedForAndThere) {
  // In megabytes: 0 asks for all there is, 2 and 8 are granted as they are, and 64 is cut down to
  // 8 with a message. The stored graph has to name the size that was granted, not the one asked
  // for.
  for (auto const& [asked, got] : {std::pair(0u, 8u), {2, 2}, {8, 8}, {64, 8}}) {
    test::SmallGraph graph;
    chain(graph, {"Step"});
    graph->options.vtcm_mb = asked;
    std::string const text = printed_by([&] { EXPECT_EQ(graph->prepare(), 0); });
    EXPECT_EQ(text.starts_with("tarsine/src/graph:386:required TCM size 64 too big for hardware (only 8 MB"),
              asked == 64);
    EXPECT_EQ(graph->allocator->tcm_size(), got << 20);
    std::vector<std::byte> const pickle = graph->stored();
    EXPECT_EQ(pickle_header_info(pickle.data(), pickle.size()), std::pair(got, std::string("9da4298")));
  }
}

TEST_F(Preparation, WorksWithAllSequencersAndPlanners) {
  for (char const* const sequencer : {"df", "stcut"})
    for (char const* const planner : {"simple", "reserving", "1"}) {
      test::SmallGraph graph;
      graph->options.initial_sequencer = sequencer;
      graph->options.allocator_version = planner;
      graph->options.tile_height = 0;  // counts as 8
      chain(graph, {"Step", "ToySame", "BackgroundStep"});
      graph->options.collect_timing = true;
      ASSERT_EQ(graph->prepare(), 0);
      // Step and BackgroundStep add one each and ToySame nothing, so 1 becomes 3.
      EXPECT_EQ(graph.run({{1, 2, 3, 4}}), (Numbers{{3, 4, 5, 6}})) << sequencer << ", " << planner;
      // The comparison with a bool makes this one record for "stcut" and none for "df".
      EXPECT_EQ(std::ranges::count(graph->phases, std::string_view("prepare_insert_spill_fill"),
                                   &Graph::PhaseRecord::name),
                sequencer == std::string_view("stcut"));
    }
}

// No tensor would have a place of its own.
TEST_F(Preparation, RefusesAPlannerThatItHasNot) {
  chain(g, {"Step"});
  g->options.allocator_version = "2";
  expect_failure(20, Graph::preparing, "812:Cannot allocate for reschedule with graph status: -1");
}

// ---- Failures of the first half

TEST_F(Preparation, NoFastMemory) {
  chain(g, {"Step"});
  // This failure leaves the graph in construction, which is what allows the second prepare() on
  // the same graph. The cached acquisition fails later, when the state has already moved on to
  // preparing.
  platform::fail_once("compute_resource_acquire", 0);
  expect_failure(24, Graph::construction, "404:failed to vtcm acquire, cannot prepare");
  platform::fail_once("compute_resource_acquire_cached", -1);
  expect_failure(24, Graph::preparing, "442:failed to vtcm cached acquire, cannot prepare");
}

TEST_F(Preparation, MachineWithoutFastMemory) {
  chain(g, {"Step"});
  platform::configure({.vtcm_bytes = 0});
  EXPECT_PRED2(mentions, printed_by([&] { EXPECT_EQ(g->prepare(), 11); }),
               "graph:447:vtcm pointer and sizes were not set for this graphid ");
}

TEST_F(Preparation, NoNodes) {
  expect_failure(15, Graph::unprepared, "435:Graph prepare failed during preprocess with err:-1:");
}

TEST_F(Preparation, MissingNode) {
  g.add("Output", 2, {{1, 0}}, 0);
  expect_failure(15, Graph::unprepared, "435:Graph prepare failed during preprocess with err:9:");
  // Unlike a failed acquisition of memory, a failed preprocessing cannot be repeated: the state is
  // now unprepared, and the next call is turned away before it looks at the nodes.
  expect_failure(8, Graph::unprepared, "371:prepare() when not in CONSTRUCTION state. state = 0");
}

// The slice of a join brings about a clean-up between the passes.
TEST_F(Preparation, EqualNodesWithOtherOutputs) {
  OutputDef const twice = {4, DType::Int32, {1, 1, 1, 8}}, zeros = {4, DType::Int32};
  int32_t const axis = 3;
  g.add("Input", 1, {});
  g.add("ToySort", 2, {{1, 0}, {1, 0}}, 2);
  // Node 3 has the name and the inputs of node 2 and differs only in its second output, which is
  // eight wide. Output 9 reads just that one, so the two nodes cannot simply stand in for each
  // other.
  g->append_node("ToySort", 3, {{{1, 0}, {1, 0}}}, {{g.image, twice}});
  g->append_const_node(4, {0, DType::Int32}, &axis, sizeof axis);
  g->append_const_node(5, zeros, nullptr, 0);
  g->append_const_node(6, g.image, nullptr, 0);
  g->append_node("Concat", 7, {{{4, 0}, {2, 0}, {2, 1}}}, {{twice}});
  g.add("Slice_shape", 8, {{7, 0}, {5, 0}, {6, 0}});
  g.add("Output", 9, {{8, 0}, {3, 1}}, 0);
  expect_failure(17, Graph::unprepared, "1007:Prepare failed during optimization with err:-1");
}

TEST_F(Preparation, NoOpForConstants) {
  // The unknown op reads only a constant, so it is already missed when constants are folded, with
  // status 18. Behind the graph's input, as in NoSuchOp, it is missed when the ops are prepared,
  // with status 12.
  constant_chain({"Unheard of"});
  expect_failure(18, Graph::unprepared, "490:Graph prepare failed with err:-1");
}

TEST_F(Preparation, ExceptionWhileFolding) {
  constant_chain({"Awkward"});
  // The return type has to be written out: a lambda that only throws would return void, which does
  // not convert to the type of script.prepare.
  script.prepare = [](bool) -> GraphStatus { throw std::runtime_error("bad luck"); };
  expect_failure(99, Graph::broken, "2970:Exception during graph prepare with bad luck");
}

// What it would have read was never computed.
TEST_F(Preparation, ReadersOfAnOpThatFailedAreNotFolded) {
  constant_chain({"Step", "Step", "ToyNegate"});
  // The constant begins with 0, so the first Step fails while folding. That does not fail the
  // preparation; the op stays in the graph and fails again in the run, which then reports the 7.
  on_step = [](int32_t x) { return x == 0 ? 7 : 0; };
  ASSERT_EQ(g->prepare(), 0);
  g.run({{0, 0, 0, 0}});
  EXPECT_EQ(g.status, 7);
  // on_step is not part of script, so the fixture does not clear it. Without it the constant 0,
  // 10, 20, 30 gains 2 and is negated, which gives the numbers below.
  on_step = nullptr;
  EXPECT_EQ(g.run({{0, 0, 0, 0}}), (Numbers{{-2, -12, -22, -32}}));
}

// ---- Failures of the second half

TEST_F(Preparation, NoSuchOp) {
  chain(g, {"Step", "Unheard of"});
  expect_failure(12, Graph::unprepared,
                 "295:couldn't create op: k::Unheard of\n"
                 "tarsine/src/graph:566:Op 3 preparation failed with err:-1");
}

TEST_F(Preparation, OpRefuses) {
  chain(g, {"Awkward"});
  // The op's own status appears only in the text; prepare() returns 12 whatever the 7 was.
  script.prepare = [](bool) { return 7; };
  expect_failure(12, Graph::unprepared, "566:Op 2 preparation failed with err:7");
}

// The ordering starts from the sinks, and so never meets it. No stack would hold a call for each of its
// nodes.
TEST_F(Preparation, LongLoopThatNobodyReads) {
  chain(g, {"Step"});
  constexpr uint32_t first = 10, last = 100'000;
  // Each node reads the next and the last one reads the first. The message names node 10 as "a",
  // since ids are printed in hexadecimal.
  for (uint32_t id = first; id <= last; ++id) g.add("Step", id, {{id < last ? id + 1 : first, 0}});
  expect_failure(12, Graph::unprepared, "566:Op a preparation failed with err:-1");
}

TEST_F(Preparation, RulesDoNotGoRoundALoopThatNobodyReads) {
  chain(g, {"Step"});
  OutputDef const codes = {4, DType::QUint8, {1, 1, 1, 256}, 0, 1};
  for (uint32_t const id : {10, 11}) {  // two look-ups in turn become one, again and again
    // The lowest bit is flipped, so 10 reads 11 and 11 reads 10. The test passes only if the
    // rewriting comes to an end.
    InputDef const other = {id ^ 1, 0};
    ASSERT_EQ(g->append_node("TableLookup", id, std::array{other, other}, {&codes, 1}), 0);
  }
  expect_failure(12, Graph::unprepared, "566:Op a preparation failed with err:-1");
}

TEST_F(Preparation, OpLargerThanTheFastMemory) {
  chain(g, {"Awkward"});
  // Greedy from the start, the op is already too large for the scheduling, which gives 13. The
  // tests of further attempts make it greedy only after a certain phase, so that an order is found
  // first.
  script.greedy = [] { return true; };
  expect_failure(13, Graph::preparing,
                 "597:Cannot schedule this graph as tcm required exceed available limit");
}

// No lack of memory, so no further attempt.
TEST_F(Preparation, OpRefusesWhatIsFilled) {
  g.add("Input", 1, {});
  g.add("Step", 2, {{1, 0}});
  g.add("flat_to_vtcm", 3, {{2, 0}});
  g.add("ToyAdd", 4, {{3, 0}, {3, 0}});
  g.add("Step", 5, {{4, 0}});  // meanwhile the result of 3 is spilled
  g.add("Stubborn", 6, {{3, 0}, {5, 0}});
  g.add("Output", 7, {{6, 0}}, 0);
  g->options.initial_sequencer = "stcut";
  g->options.sched_threshold_ratio = 1e-6;
  // One reduction is on offer, and 1e-6 less 1e-7 still leaves something, so the single attempt
  // counted below is not due to an exhausted list.
  g->options.sched_threshold_reduction_list = "1e-7";
  expect_failure(19, Graph::preparing, "737:insert_spill_fill failure with graph status: -1");
  EXPECT_EQ(attempts(), 1);
}

TEST_F(Preparation, ListOfReductionsWithoutNumbers) {
  chain(g, {"Step"});
  // The word is what fails: std::stod throws for it, and the message ends with the exception's
  // text. An empty entry does no harm, as a later test shows.
  g->options.df_tcm_reduction_list = "0.1,,some";
  expect_failure(99, Graph::broken, "340:Exception during graph prepare with stod");
}

TEST_F(Preparation, OpGetsNoMemory) {
  chain(g, {"Awkward"});
  script.allocate = [] { return 7; };
  expect_failure(255, Graph::preparing,
                 "3237:could not allocate memory for op 2\n"
                 "tarsine/src/graph:833:alloc_physical_failed with graph status: 7");
  // The graph never got as far as prepared, so a run is refused with 8.
  g.run({{1, 2, 3, 4}});
  EXPECT_EQ(g.status, 8);
}

// ---- Further attempts

TEST_F(Preparation, TriesAgainWithALowerThresholdUntilItFits) {
  chain(g, {"Step", "Awkward"});
  g->options.initial_sequencer = "stcut";
  // The ratio is read at each call, while prepare() lowers it between attempts. Two attempts find
  // it above 0.5 and fail; the third has 0.45, and the op is no longer greedy.
  script.greedy = [&] { return just_after("prepare_insert_dma") && g->options.sched_threshold_ratio > 0.5; };
  EXPECT_PRED2(mentions, printed_by([&] { EXPECT_EQ(g->prepare(), 0); }),
               "graph:805:Cannot allocate for schedule due to vtcm limits, possible retry\n");
  EXPECT_EQ(attempts(), 3);
  EXPECT_DOUBLE_EQ(g->options.sched_threshold_ratio, 0.45);
  EXPECT_DOUBLE_EQ(g->options.df_max_tcm_ratio, 0.85);
  EXPECT_EQ(g.run({{1, 2, 3, 4}}), (Numbers{{3, 4, 5, 6}}));
}

TEST_F(Preparation, GivesUpAtTheEndOfTheList) {
  chain(g, {"Awkward"});
  g->options.initial_sequencer = "stcut";
  g->options.sched_threshold_reduction_list = "0.15";
  script.greedy = [&] {
    // Under "stcut" the op grows right after the scheduling, so the insertion of spills and fills
    // fails. The other sequencer has no such phase, so there it grows before the fast memory is
    // allocated.
    return just_after(g->options.initial_sequencer == "stcut" ? "prepare_schedule" : "prepare_insert_dma");
  };
  EXPECT_PRED2(
      mentions, printed_by([&] { EXPECT_EQ(g->prepare(), 14); }),
      "731:insert_spill_fill failure with fatal TCM request. Possible retry with parameter tuning\n");
  EXPECT_EQ(g->state(), Graph::preparing);
  // One entry in the list makes two attempts by cuts, the first with the threshold as it was and
  // one with 0.15 less.
  EXPECT_EQ(attempts(), 2 + 6) << "the last ones by the sequencer";
}

TEST_F(Preparation, GivesUpBeforeNothingIsLeftOfTheThreshold) {
  chain(g, {"Awkward"});
  g->options.initial_sequencer = "stcut";
  // The three attempts by cuts are the first one and two reductions by 0.25. A third would use up
  // the threshold, so it is not made; the empty entry costs no attempt.
  g->options.sched_threshold_reduction_list = "0.25,,0.25,0.25,0.01";
  script.greedy = [&] { return just_after("prepare_insert_dma"); };
  EXPECT_EQ(g->prepare(), 14);
  EXPECT_EQ(attempts(), 3 + 6);
}

// An order that nothing has to leave comes first, and lowers nothing.
TEST_F(Preparation, GivesUpWhenTheSequencerHasLoweredItsLimitsToo) {
  chain(g, {"Awkward"});
  double lowest = 1;
  script.greedy = [&] {
    // Noted during the attempts, since the options after prepare() need not show the lowest value
    // that was tried.
    lowest = std::min(lowest, g->options.df_max_tcm_ratio);
    return just_after("prepare_insert_dma");
  };
  EXPECT_EQ(g->prepare(), 14);
  EXPECT_EQ(attempts(), 6 + 5) << "the last ones by cuts";
  EXPECT_DOUBLE_EQ(lowest, 0.6);
}

TEST_F(Preparation, TriesTheOtherSchedulerWhereOneFindsNoPlace) {
  for (std::string const first : {"df", "stcut"}) {
    test::SmallGraph graph;
    chain(graph, {"Awkward"});
    // The fixture turned this on only for its own graph, and the function below reads the phases
    // of this one. It refers to the graph of the current round, so it is set again in each round
    // before prepare().
    graph->options.collect_timing = true;
    graph->options.initial_sequencer = first;
    script.greedy = [&] {
      return graph->phases.back().name == std::string_view("prepare_insert_dma") &&
             graph->options.initial_sequencer == first;
    };
    EXPECT_EQ(graph->prepare(), 0) << first;
    EXPECT_EQ(graph.run({{1, 2, 3, 4}}), (Numbers{{2, 3, 4, 5}}));
  }
}

TEST_F(Preparation, NeedsNoTrialWhereEverythingFits) {
  chain(g, {"BackgroundStep"});
  g->options.seq_select_confidence_threshold = 50;
  ASSERT_EQ(g->prepare(), 0);
  // A trial would add attempts of its own, so a count of one shows that the first order was simply
  // kept.
  EXPECT_EQ(attempts(), 1);
  EXPECT_EQ(g.run({{1, 2, 3, 4}}), (Numbers{{2, 3, 4, 5}}));
}

// Each trial, and the final attempt, starts from the options as they were.
TEST_F(Preparation, ComparesTheSequencersOnTrial) {
  chain(g, {"BackgroundStep", "Awkward"});
  g->options.df_subsequencer = "df_topo";
  g->options.seq_select_confidence_threshold = 95;  // surer than it can be
  script.greedy = [&] { return just_after("prepare_insert_dma") && g->options.sched_threshold_ratio > 0.7; };
  Names names;
  script.prepare = [&](bool) {
    names.push_back(g->options.initial_sequencer);
    return 0;
  };
  ASSERT_EQ(g->prepare(), 0);
  // The chain has one "Awkward", so there is one name per attempt. Each pair is an attempt with
  // the ratio above 0.7, which fails, and one with it lowered: first the trial of "df", then that
  // of "stcut", then the final round with "df".
  EXPECT_EQ(names, (Names{"df", "df", "stcut", "stcut", "df", "df"}));
  // The trials stop short of this phase; only the final round gets to it.
  EXPECT_EQ(std::ranges::count(phases(), "prepare_allocate_physical"), 1);
  EXPECT_EQ(g->options.combined_df_stcut_flow, 0u);
  EXPECT_EQ(g.run({{1, 2, 3, 4}}), (Numbers{{3, 4, 5, 6}}));
}

TEST(SequenceTotals, WaitingCostsWhatWorkInBetweenDoesNot) {
  Graph graph(1);
  BareOp spawn(graph, 1, MemoryClass::Plain, for_zel | move_early);
  BareOp validate(graph, 2, MemoryClass::Plain, for_zel | move_late), plain(graph, 3, MemoryClass::Plain);
  validate.producers = {&spawn};
  auto const totals = [](std::vector<Op*> const& ops) {
    auto const [stall, span] = estimate_sequence_totals(ops);
    return std::pair(stall, span);
  };
  EXPECT_EQ(totals({}), std::pair(0u, 0u));
  // Nothing here waits for a producer, so there is no stall, though the two ops still take time.
  EXPECT_EQ(totals({&spawn, &spawn}), std::pair(0u, 1300u));
  EXPECT_EQ(totals({&spawn, &validate, &plain}), std::pair(1000u, 1550u));
  // With the plain op between the two, the wait shrinks from 1000 to 750 and the whole from 1550
  // to 1300: the same 250 come off both, as its work is done while waiting.
  EXPECT_EQ(totals({&spawn, &plain, &validate}), std::pair(750u, 1300u));
}

}  // namespace
