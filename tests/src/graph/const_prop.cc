/*
 * Runs constant folding over small graphs of toy ops and checks which values and nodes are left. A
 * test adds its nodes, ends them in a sink, folds, and then looks at what the sink reads: a folded
 * input shows up as a constant with data, an unfolded one as an empty list. Ordering has to come
 * before folding, so one helper does both and also checks that no op made for the folding stays
 * behind in the graph.
 */
#include <thread>

#include "include/op_unit.h"
#include "tests/support/definitions.h"
#include "tests/support/toy_ops.h"
#include "tests/support/vector_threads.h"

using cls::Int32;

// Ops on two numbers. The template argument only gives a row its own flags.
template <int> int folding_next(Int32& out, Int32 const& in) {
  return pointwise(
      out, [](float x) { return x + 1; }, in);
}
template <int> int folding_fails(Int32&, Int32 const&) { return 7; }
int folding_around(Int32& below, Int32& above, Int32 const& in) {
  return pointwise(
             below, [](float x) { return x - 1; }, in) |
         folding_next<0>(above, in);
}
int folding_to_vtcm(cls::Int32_TCM& out, Int32 const& in) { return assign_repeated(out, in); }
int folding_from_vtcm(Int32& out, cls::Int32_TCM const& in) { return assign_repeated(out, in); }
// The status is 0 whatever becomes of the copy, so a test has to look at the values to know that
// it was done.
int folding_by_dma(Int32& out, Int32 const& in, Graph& g) {
  g.dma.do_memcpy(out.raw_data(), in.raw_data(), in.total_storage_bytes());
  return 0;
}

// Written by the op on the thread that runs it and read by the test once folding has returned.
static std::thread::id ran_on;
int folding_on_worker(Int32& out, Int32 const& in) {
  ran_on = std::this_thread::get_id();
  return folding_next<0>(out, in);
}

namespace {

void folding_ops() {
  op<folding_next<0>>("FoldNext");
  op<folding_next<1>>("FoldNever", DEFAULT, no_fold);
  op<folding_fails<0>>("FoldFails");
  op<folding_fails<1>>("FoldFailsOnWorker", DEFAULT, uses_zel);
  op<folding_around>("FoldAround");
  op<folding_to_vtcm>("FoldToVtcm");
  op<folding_from_vtcm>("FoldFromVtcm");
  op<folding_by_dma>("FoldByDma", DEFAULT, uses_dma);
  op<folding_on_worker>("FoldOnWorker", DEFAULT, uses_zel);
}

class Folding : public test::Definitions {
 protected:
  using Values = std::vector<std::vector<int32_t>>;

  Folding() {
    test::register_once<folding_ops>();
    // With {10, 20} in node 1, one FoldNext gives {11, 21} and two give {12, 22}.
    constant(1, {10, 20});
  }
  // Of each input of a node; none where that is no constant.
  Values read_by(uint64_t id) {
    Values all;
    for (uint64_t const input : inputs_of(id)) {
      auto const* const data = static_cast<int32_t const*>(def(input).const_data_ptr());
      // The length is in bytes, four to a number; a length of 0 gives an empty list.
      all.emplace_back(data, data + def(input).const_data_len() / 4);
    }
    return all;
  }
  int fold(bool tolerant = false) {
    // EXPECT rather than ASSERT, since ASSERT returns without a value and this function has to
    // return one.
    EXPECT_EQ(graph.order_nodes(true), 0);
    int const result = graph.const_prop(tolerant);
    EXPECT_TRUE(graph.op_map.empty());
    return result;
  }
};
using FoldingThreaded = Folding;

}  // namespace

TEST_F(Folding, RunsChainsInOnePassAndSharesEqualResults) {
  // Node 3 is added before node 2, which it reads, so a single pass only succeeds if it follows
  // the ordering and not the order of creation.
  add("FoldNext", 3, {{2, 0}});
  add("FoldNext", 2, {{1, 0}});
  constant(4, {12, 22});
  add("FoldByDma", 5, {{2, 0}});
  add("In", 6, {});
  add("FoldNext", 7, {{6, 0}});
  sink(8, {{3, 0}, {4, 0}, {5, 0}, {7, 0}});
  ASSERT_EQ(fold(), 0x100);
  EXPECT_FALSE(graph.ordering.valid);
  EXPECT_EQ(read_by(8), (Values{{12, 22}, {12, 22}, {11, 21}, {}}));

  ASSERT_EQ(graph.remove_dead_code(false), 0);
  // Node 4 now serves for the result of node 3 too, and one new constant holds {11, 21} for both 2
  // and 5. Node 7 hangs on an input that is no constant, so it stays.
  EXPECT_EQ(nodes(), (Ids{4, 6, 7, 8, out(4112, 2)}));
  EXPECT_EQ(fold(), 0);
  EXPECT_TRUE(graph.ordering.valid);
}

TEST_F(Folding, TakesOnlyTheOutputsThatAreRead) {
  add("FoldAround", 2, {{1, 0}}, 2);
  add("FoldNext", 3, {{2, 1}});
  sink(4, {{3, 0}, {2, 1}});
  ASSERT_EQ(fold(), 0x100);
  EXPECT_EQ(read_by(4), (Values{{12, 22}, {11, 21}}));
  // The three are {10, 20}, {11, 21} and {12, 22}. The lower output of node 2, {9, 19}, has no
  // reader and gets no constant.
  EXPECT_EQ(graph.constants.size(), 3);

  ASSERT_EQ(graph.collect_deletable_nodes(), 0);
  ASSERT_TRUE(graph.dead_code_scan);
  ASSERT_EQ(graph.remove_dead_code(false), 0);
  EXPECT_EQ(graph.opdefs.size(), 3);
}

// Else they would compute with memory that nobody has written.
TEST_F(Folding, LeavesAllThatReadsAnOpWhichHasNotRun) {
  add("FoldNever", 2, {{1, 0}});
  add("FoldFails", 3, {{1, 0}});
  add("FoldToVtcm", 4, {{1, 0}});
  add("FoldFromVtcm", 5, {{4, 0}});
  // Each unfoldable source gets a chain of two readers: 12 reads 2, and 22 reads the second output
  // of 12. Both would fold if their input were constant, so they show that the refusal is passed
  // on.
  for (uint32_t const id : {2, 3, 5}) {
    add("FoldAround", 10 + id, {{id, 0}}, 2);
    add("FoldNext", 20 + id, {{10 + id, 1}});
  }
  sink(30, {{22, 0}, {23, 0}, {25, 0}});
  Ids const before = nodes();
  for (bool const tolerant : {false, true}) expect_refusal([&] { return fold(tolerant); }, 0, {});
  EXPECT_EQ(nodes(), before);
}

// A few bytes of a client could ask for gigabytes.
TEST_F(Folding, LeavesWhatWouldSwell) {
  // The output would have 8192 * 4096 numbers of 4 bytes, 128 MiB, made from a constant of 8
  // bytes.
  add("FoldNext", 2, {{1, 0}}, {{4, DType::Int32, {1, 1, 1 << 13, 1 << 12}, 0, 1}});
  sink(3, {{2, 0}});
  EXPECT_EQ(fold(), 0);
  EXPECT_EQ(nodes(), (Ids{1, 2, 3}));
}

TEST_F(Folding, EndsAtAnUnknownOpUnlessItIsTolerant) {
  add("FoldNext", 2, {{1, 0}});
  add("Unknown", 3, {{1, 0}});
  add("FoldNext", 4, {{3, 0}});
  add("FoldNext", 5, {{2, 0}});
  sink(6, {{2, 0}, {4, 0}, {5, 0}});
  char const* const no_op = "295:couldn't create op: k::Unknown";
  // Node 2 is folded before the pass stops at node 3, and that result is kept. The status
  // therefore still has the 0x100 of a pass that has changed something.
  expect_refusal([&] { return fold(); }, 0x1FF, {no_op, "1806:Oops: Could not prepare op with id 3"});
  EXPECT_EQ(read_by(6), (Values{{11, 21}, {}, {}}));

  ASSERT_EQ(graph.collect_deletable_nodes(), 0);
  expect_refusal([&] { return graph.const_prop_and_cse(true); }, 0, {no_op});
  // The tolerant pass steps over node 3. Node 4 reads it and stays as it is, while node 5 depends
  // on node 2 alone and becomes {12, 22}.
  EXPECT_EQ(read_by(6), (Values{{11, 21}, {}, {12, 22}}));
  EXPECT_FALSE(graph.find({5}));
  EXPECT_TRUE(graph.ordering.valid);
}

TEST_F(FoldingThreaded, RunsVectorOpsOnAWorker) {
  test::pool_of const workers(2);
  add("FoldOnWorker", 2, {{1, 0}});
  add("FoldFailsOnWorker", 3, {{1, 0}});
  sink(4, {{2, 0}, {3, 0}});
  // The op that returns 7 on a worker costs only its own folding; the pass still reports the
  // change made for node 2.
  ASSERT_EQ(fold(), 0x100);
  EXPECT_EQ(read_by(4), (Values{{11, 21}, {}}));
  EXPECT_NE(ran_on, std::this_thread::get_id());
}
