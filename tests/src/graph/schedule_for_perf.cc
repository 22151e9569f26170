#include <gtest/gtest.h>

#include <random>

#include "include/graph.h"
#include "tests/support/bare_op.h"
#include "tests/support/ops.h"
#include "tests/support/toy_ops.h"

using test::BareOp;

namespace {

class PerfSchedule : public testing::Test {
 protected:
  PerfSchedule() {
    graph.options.sched_perf_range_limit = 96;
    graph.allocator->set_tcm_pool(nullptr, 8 << 20);
  }

  BareOp& op(uint64_t flags, std::vector<BareOp*> producers, uint32_t bytes = 0) {
    BareOp& o = test::add_bare_op(graph, graph.op_map.size() + 1, producers,
                                  std::vector(bytes ? 1 : 0, bytes), flags);
    graph.run_list.push_back(&o);
    return o;
  }
  std::vector<uint64_t> schedule() {
    EXPECT_EQ(graph.allocator->allocate_tcm_blocks(graph.run_list, false), 0);
    graph.schedule_for_perf();
    std::vector<uint64_t> ids;
    for (Op* const o : graph.run_list) ids.push_back(o->id());
    return ids;
  }
  fa::OpRanges ranges(Op const& o) { return graph.allocator->compute_ranges(o); }
  using Ids = std::vector<uint64_t>;

  Graph graph{1};
};

// Transfers go ahead of what doesn't need them, results leave as late as they may, the rest stays.
TEST_F(PerfSchedule, EarlyAndLate) {
  auto &a = op(0, {}), &b = op(0, {&a});
  op(pelk::move_late, {&a});
  auto& e = op(pelk::move_early | pelk::move_late, {});
  op(0, {&b, &e});
  EXPECT_EQ(schedule(), (Ids{4, 1, 2, 5, 3}));
}

// What is ready before a transfer starts runs between it and its reader.
TEST_F(PerfSchedule, WorkMovesIntoTheGap) {
  auto& source = op(0, {});
  for (int i = 0; i < 3; ++i) op(0, {&source});
  auto& transfer = op(pelk::move_early, {&source});
  op(pelk::move_late, {&transfer});
  EXPECT_EQ(schedule(), (Ids{1, 5, 2, 3, 4, 6}));
}

// Behind a chain of 20 early ops, one that is free. It is hoisted twice, by one place more than the limit (0
// counts as 1); each of the three sortings lets one of the chain, which cannot sink as far, go before it.
TEST_F(PerfSchedule, MovesAreBounded) {
  for (auto const& [limit, place] : {std::pair(0u, 19), {1u, 19}, {3u, 15}, {96u, 2}}) {
    graph.run_list.clear();
    graph.op_map.clear();
    graph.options.sched_perf_range_limit = limit;
    BareOp* last = &op(pelk::move_early, {});
    for (int i = 1; i < 20; ++i) last = &op(pelk::move_early, {last});
    op(pelk::move_early, {});
    Ids const order = schedule();
    EXPECT_EQ(std::ranges::find(order, 21u) - order.begin(), place) << limit;
  }
}

TEST_F(PerfSchedule, FewOps) {
  EXPECT_EQ(schedule(), Ids());
  op(pelk::move_late, {});
  EXPECT_EQ(schedule(), Ids{1});
}

// Whatever is moved: no op passes one that it needs, or one whose memory it shares.
TEST_F(PerfSchedule, KeepsWhatDepends) {
  std::mt19937 random(1);
  for (int round = 0; round < 100; ++round) {
    graph.run_list.clear();
    graph.op_map.clear();
    std::vector<BareOp*> ops;
    for (uint32_t n = 2 + random() % 60; ops.size() < n;) {
      std::vector<BareOp*> producers;
      for (size_t k = random() % 3; k-- && !ops.empty();)
        producers.push_back(ops[ops.size() - 1 - random() % std::min<size_t>(ops.size(), 9)]);
      uint64_t const flags[] = {0, 0, pelk::move_early, pelk::move_late};
      ops.push_back(&op(flags[random() % 4], producers, random() % 2 * 5000));
    }
    Ids const order = schedule();
    ASSERT_EQ(order.size(), ops.size());
    std::map<uint64_t, size_t> place;
    for (uint64_t const id : order) place.emplace(id, place.size());
    for (BareOp* const later : ops)
      for (BareOp* const o : ops) {
        bool const needed = std::count(later->producers.begin(), later->producers.end(), o);
        if (o->id() < later->id() && (needed || blocks_conflict(ranges(*o), ranges(*later)))) {
          ASSERT_LT(place[o->id()], place[later->id()]);
        }
      }
  }
}

// A reader waits for what an op without work would have read, not for the op itself, which becomes a dummy
// right before it; also where nothing else is left to order.
TEST(PerfScheduleOfNullOps, StandBeforeTheirReaders) {
  toy_ops();
  for (bool const more : {true, false}) {
    test::Ops t;
    auto const add = [&](std::string const& name, Tensor const& in) -> Tensor const& {
      OpPtr made = t.make_op(name, {&in}, {t.like(in)});
      Op* const op = t.graph.run_list.emplace_back(made.get());
      t.graph.op_map[op->id()] = std::move(made);
      return *op->get_input_output(0, false);
    };
    Tensor const &in = t.make<cls::PlainFloat>({1, 1, 2, 3}), &a = more ? add("ToyNegate", in) : in;
    if (more) add("ToyNegate", in);
    add("ToyNegate", add("ToySame", a));
    t.graph.allocator->allocate_tcm_blocks(t.graph.run_list, false);
    t.graph.schedule_for_perf();
    std::vector<uint64_t> order;
    for (Op* const op : t.graph.run_list) order.push_back(op->id());
    EXPECT_EQ(order, more ? (std::vector<uint64_t>{1, 3, 4, 2}) : (std::vector<uint64_t>{1, 2}));
  }
}

}  // namespace
