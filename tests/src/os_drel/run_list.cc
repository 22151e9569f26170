#include "include/run_list.h"

#include <gtest/gtest.h>

#include <vector>

using pelk::OpTrace;
using pelk::RunItem;
using pelk::RunState;
using pelk::TraceRecord;

namespace {

// Eight steps that do nothing, but for those that a test exchanges.
struct RunList : testing::Test {
  RunList() {
    state.entries = steps.data();
    state.trace = &trace;
    trace.next = records.data();
    trace.end = records.data() + records.size();
    steps.back() = {finish, &state};
  }
  static int nothing(void const*, Graph*) { return 0; }
  static int finish(void const* state, Graph*) { return set(state, RunState::finished); }
  static int ask_for_yield(void const* state, Graph*) { return set(state, RunState::yield_requested); }
  static int fail(void const*, Graph*) { return 14; }
  static int set(void const* state, uint32_t flag) {
    static_cast<RunState*>(const_cast<void*>(state))->flags |= flag;
    return 0;
  }

  std::vector<RunItem> steps{8, RunItem{nothing, nullptr}};
  std::vector<TraceRecord> records{16};
  OpTrace trace;
  RunState state;
};

}  // namespace

TEST_F(RunList, StopsWhereAStepFailsAndGoesOnBehindIt) {
  steps[5] = {fail, nullptr};
  state.resume = 3;
  EXPECT_EQ(continue_execution_fast(state, nullptr), 14);
  EXPECT_EQ(state.resume, 6u);
  EXPECT_EQ(trace.next - records.data(), 3);
  EXPECT_EQ(records[0].entry, &steps[3]);
  EXPECT_EQ(continue_execution_fast(state, nullptr), 0);
  EXPECT_EQ(state.resume, 6u) << "left alone at the end";
}

TEST_F(RunList, StopsForAYield) {
  steps[1] = {ask_for_yield, &state};
  EXPECT_EQ(continue_execution_fast(state, nullptr), 0);
  EXPECT_EQ(state.resume, 2u);
  EXPECT_EQ(state.flags, RunState::yield_requested);
}

TEST_F(RunList, RecordsWhatFits) {
  trace.end = records.data() + 2;
  EXPECT_EQ(continue_execution_fast(state, nullptr), 0);
  EXPECT_EQ(trace.next, trace.end);
  EXPECT_EQ(records[1].start, records[0].end + 6);
  EXPECT_EQ(records[1].thread, records[0].thread);
  EXPECT_EQ(records[2].entry, nullptr);
}

TEST_F(RunList, OthersRecordTheirOwnEvents) {
  trace.end = records.data() + 1;
  trace.record(7, &state);
  trace.record(8, nullptr);
  EXPECT_EQ(records[0].start, 7u);
  EXPECT_EQ(records[0].entry, &state);
  EXPECT_EQ(records[1].start, 0u) << "no room";
}
