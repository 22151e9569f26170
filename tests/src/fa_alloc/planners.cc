// The planners are judged by what runs: every op writes into the places that were planned, and looks whether
// it finds there what was written for it.
#include <gtest/gtest.h>

#include <random>

#include "tests/support/block_graph.h"
#include "tests/support/silence.h"

namespace {

using test::Planner;

struct Network : test::BlockGraph {
  // Blocks that live from one op to another, each in a tensor of its own.
  struct life {
    uint32_t first, last, bytes;
  };
  std::vector<Tensor const*> add_blocks(std::vector<life> const& lives, MemoryClass c = MemoryClass::TCM) {
    std::vector<Tensor const*> blocks;
    for (life const& l : lives) {
      while (run_list.size() <= l.last) add_op();
      blocks.push_back(op(l.first).write(c, l.bytes));
      op(l.last).inputs.push_back(blocks.back());
    }
    return blocks;
  }

  void add_random_ops(std::mt19937& random, MemoryClass c) {
    uint64_t const kinds[] = {0, 0, 0, pelk::for_dma, pelk::for_zel};
    uint32_t const steps = 4 + random() % 40, reach = 1 + random() % 12;
    for (uint32_t step = 0; step < steps; ++step) {
      test::BlockOp& o = add_op({}, kinds[random() % 5]);
      for (uint32_t n = step ? random() % 3 : 0; n--;)
        for (TensorPtr const& t : op(step - 1 - random() % std::min(step, reach)).outputs)
          if (random() % 4) o.inputs.push_back(t.get());
      // Croutons, and now and then some larger piece.
      uint32_t const bytes = random() % 5 ? 2048 : 2048 * (1 + random() % 100) - random() % 2000;
      for (uint32_t n = random() % 6; n--;) o.write(c, bytes);
    }
  }

  void expect_sound() {
    ASSERT_TRUE(places_are_sound());
    expect_contents();
    ASSERT_EQ(run(), 0);
  }
};

// ---- Fast memory

struct TcmPlanners : testing::TestWithParam<Planner> {
  static GraphStatus plan(Network& n, uint32_t units) {
    n.set_tcm_size(units * 2048);
    return GetParam().plan(n.allocator, n.run_list);
  }
};
INSTANTIATE_TEST_SUITE_P(, TcmPlanners, testing::ValuesIn(test::planners),
                         [](auto const& info) { return info.param.name; });

TEST_P(TcmPlanners, NoBlockIsOverwrittenWhileItLives) {
  Graph const first(2);  // which starts what all of them share
  std::mt19937 random(1);
  int planned = 0;
  for (int i = 0; i < 3000; ++i) {
    Network n;
    n.add_random_ops(random, MemoryClass::TCM);
    GraphStatus const status = plan(n, n.most_live_bytes() / 2048 + random() % 8);
    ASSERT_TRUE(status == 0 || status == 14);
    if (status) continue;
    ++planned;
    n.expect_sound();
    ASSERT_FALSE(HasFatalFailure()) << "graph " << i;
  }
  EXPECT_GT(planned, 2400) << "though there is just room for all";
}

TEST_P(TcmPlanners, TightSpots) {
  uint32_t const k = 1024;
  struct {
    std::vector<Network::life> lives;
    uint32_t units;
  } const cases[] = {
      // The place that one group gives up, since it does not live yet, is in use by another one.
      {{{0, 3, 8 * k},
        {2, 5, 34 * k},
        {2, 5, 50 * k},
        {3, 4, 2 * k},
        {5, 8, 4 * k},
        {5, 10, 2 * k},
        {5, 8, 2 * k}},
       48},
      // Between blocks that stay, only two gaps are left, into which the last pair must be divided.
      {{{0, 9, 4 * k},
        {0, 1, 4 * k},
        {0, 9, 4 * k},
        {0, 1, 4 * k},
        {0, 9, 4 * k},
        {2, 3, 4 * k},
        {2, 3, 4 * k}},
       10},
      {{{0, 1, 4 * k}, {2, 3, 4 * k}}, 2},
  };
  for (auto const& [lives, units] : cases) {
    Network n;
    n.add_blocks(lives);
    while (n.run_list.size() < 64) n.add_op();  // so that none of them counts as one that lives long
    ASSERT_EQ(plan(n, units), 0);
    n.expect_sound();
  }

  Network n, elsewhere;
  n.add_blocks({{0, 1, 4 * k}});
  EXPECT_EQ(plan(n, 1), 14);
  EXPECT_EQ(plan(n, 0), 14);
  elsewhere.add_blocks({{0, 1, 4 * k}}, MemoryClass::Plain);
  EXPECT_EQ(plan(elsewhere, 0), 0) << "nothing to place";
}

TEST_P(TcmPlanners, OpsThatShareMemoryKeepTheirOrder) {
  Network n;
  auto const blocks = n.add_blocks({{0, 1, 4096}, {2, 3, 4096}, {4, 5, 2048}});
  n.add_op({blocks[2]});
  n.add_op();
  auto const ranges = [&](uint64_t id) { return n.allocator.compute_ranges(*n.run_list[id - 1]); };
  EXPECT_THROW(ranges(1), std::out_of_range) << "no plan yet";
  ASSERT_EQ(plan(n, 2), 0);
  struct {
    uint64_t a, b;
    bool conflict;
  } const cases[] = {
      {1, 2, true},   // writes what the other reads
      {1, 3, true},   // write into the same place, one after the other
      {2, 5, true},   // reads what the other overwrites
      {6, 7, false},  // both read
      {8, 1, false},  // has no blocks
  };
  for (auto const& [a, b, conflict] : cases) {
    EXPECT_EQ(blocks_conflict(ranges(a), ranges(b)), conflict) << a << " " << b;
    EXPECT_EQ(blocks_conflict(ranges(b), ranges(a)), conflict) << b << " " << a;
  }
}

// Also where ranges are 64 units apart, or lie across a multiple of that.
TEST(Planners, OpsConflictExactlyWhereTheirRangesOverlap) {
  Network n;
  auto const blocks = n.add_blocks({{0, 0, 2048}, {1, 1, 2048}});
  n.allocator.set_tcm_pool(nullptr, 8 << 20);
  ASSERT_EQ(test::simple.plan(n.allocator, n.run_list), 0);
  std::mt19937 random(1);
  auto const somewhere = [&](size_t op) {
    fa::BlockRecord& block = n.record(blocks[op]);
    block.tcm_offset_units = random() % 200;
    block.tcm_size_units = 1 + random() % (random() % 2 ? 4 : 70);
    return n.allocator.compute_ranges(*n.run_list[op]);
  };
  for (int i = 0; i < 5000; ++i) {
    fa::OpRanges const a = somewhere(0), b = somewhere(1);
    fa::Interval const x = a.writes.list.at(0), y = b.writes.list.at(0);
    ASSERT_EQ(blocks_conflict(a, b), x.start < y.end && y.start < x.end) << x.start << " " << y.start;
  }
}

// Worked out by hand. All sizes and places are in units.
TEST(Planners, Places) {
  std::vector<Network::life> const one_after_the_other = {{0, 1, 2}, {2, 3, 2}};
  // In each of these the blocks that live from step 1 to 2 come last, and find two gaps between the others.
  std::vector<Network::life> const group_for_two_gaps = {{0, 9, 1}, {5, 8, 2}, {0, 7, 1}, {5, 6, 3},
                                                         {0, 5, 1}, {1, 2, 2}, {1, 2, 1}, {1, 2, 2}};
  std::vector<Network::life> const block_for_either_gap = {{0, 9, 10}, {5, 8, 8}, {0, 7, 6},
                                                           {5, 6, 4},  {0, 5, 3}, {1, 2, 2}};
  std::vector<Network::life> const request_for_two_gaps = {{5, 20, 5},  {0, 7, 4},   {5, 19, 3}, {0, 6, 3},
                                                           {1, 2, 1},   {1, 2, 4},   {1, 2, 2},  {10, 11, 1},
                                                           {12, 13, 1}, {14, 15, 1}, {16, 17, 1}};
  struct {
    Planner planner;
    uint32_t units;
    std::vector<Network::life> lives;
    std::vector<uint32_t> places;
  } const cases[] = {
      {test::simple, 16, one_after_the_other, {0, 0}},
      {test::bestfit, 16, one_after_the_other, {0, 0}},
      {test::reserving, 16, one_after_the_other, {2, 0}},  // the later one holds its place from the start,
      {test::reserving, 3, one_after_the_other, {0, 0}},   // unless it is needed
      {test::simple, 8, group_for_two_gaps, {0, 1, 3, 4, 7, 4, 6, 1}},
      {test::simple, 13, group_for_two_gaps, {0, 1, 3, 4, 7, 8, 10, 11}},
      {test::bestfit, 128, block_for_either_gap, {0, 10, 18, 24, 28, 24}},
      {test::firstfit, 128, block_for_either_gap, {0, 10, 18, 24, 28, 10}},
      {test::bestfit, 15, request_for_two_gaps, {0, 5, 9, 12, 11, 0, 9, 12, 12, 12, 12}},
  };
  for (auto [planner, units, lives, places] : cases) {
    Network n;
    for (Network::life& life : lives) life.bytes *= 2048;
    auto const blocks = n.add_blocks(lives);
    n.set_tcm_size(units * 2048);
    ASSERT_EQ(planner.plan(n.allocator, n.run_list), 0);
    std::vector<uint32_t> found;
    for (Tensor const* const block : blocks) found.push_back(n.record(block).offset / 2048);
    EXPECT_EQ(found, places) << planner.name << " in " << units;
  }
}

// Each is made of the one before, with something small beside them, and any two of them nearly fill the
// memory.
TEST(Planners, LargeBlocksFollowEachOther) {
  Graph const first(2);  // which starts what all of them share
  std::mt19937 random(1);
  constexpr uint32_t units = 512, small = 8;
  for (int i = 0; i < 300; ++i) {
    Network n;
    std::vector<Network::life> lives;
    uint32_t size = units / 4 + random() % (units / 2);
    for (uint32_t step = 0; step < 20; ++step) {
      lives.push_back({step, step + 1, size * 2048});
      lives.push_back({step, step + 1, small / 2 * 2048});
      size = units - small - size - random() % 4;
    }
    n.add_blocks(lives);
    n.set_tcm_size(units * 2048);
    ASSERT_EQ(test::reserving.plan(n.allocator, n.run_list), 0) << "graph " << i;
    n.expect_sound();
  }
}

TEST(Planners, SayWhenThereIsNoRoom) {
  Network n;
  n.add_blocks({{0, 2, 4096}, {1, 3, 2048}});
  n.set_tcm_size(4096);
  std::string const said = test::printed_by([&] {
    for (Planner const& planner : {test::simple, test::reserving, test::bestfit})
      EXPECT_EQ(planner.plan(n.allocator, n.run_list), 14);
  });
  EXPECT_EQ(said,
            "tarsine/src/fa_alloc:1836:Failure to allocate within the VTCM size of 0x1000 bytes!\n"
            "tarsine/src/fa_alloc:2133:Failure to allocate within the VTCM size of 0x1000 bytes!\n"
            "Cannot allocate size: 2048, index 1 of 2\n"
            "tarsine/src/fa_alloc:3132:Failure to allocate within the VTCM size of 0x1000 bytes!\n");
}

// An op that brings data in gets its memory early: behind the op that it reads from, and while the budget
// lasts.
TEST(Planners, MemoryIsReservedForWhatComesByDma) {
  Network n;
  auto const blocks = n.add_blocks({{1, 2, 2048}, {5, 6, 2048}, {3, 4, 2048}});
  auto const share_a_place = [&](size_t source, uint32_t budget) {
    n.op(5).inputs = {n.op(source).write(MemoryClass::Plain, 256)};
    EXPECT_EQ(n.allocator.allocate_tcm_blocks_bestfit(n.run_list, true, budget), 0);
    return n.record(blocks[0]).offset == n.record(blocks[1]).offset;
  };
  n.op(5).flags = pelk::for_dma;
  n.set_tcm_size(4096);
  EXPECT_TRUE(share_a_place(0, 0)) << "no budget";
  EXPECT_FALSE(share_a_place(0, 4096));
  EXPECT_TRUE(share_a_place(4, 4096)) << "the data is not there before";
}

// ---- Main memory

TEST(Planners, BlocksInMainMemoryShareOnlyWhatIsFree) {
  Graph const first(2);  // which starts what all of them share
  std::mt19937 random(2);
  for (int i = 0; i < 3000; ++i) {
    Network n;
    n.add_random_ops(random, i % 4 ? MemoryClass::Plain : MemoryClass::Uncached);
    ASSERT_EQ(n.allocator.allocate_physical(n.run_list), 0);
    n.expect_sound();
    ASSERT_FALSE(testing::Test::HasFatalFailure()) << "graph " << i;
  }
}

TEST(Planners, PoolsOfMainMemory) {
  uint32_t const m = 1 << 18;
  struct {
    std::vector<Network::life> lives;
    std::vector<std::pair<uint32_t, uint32_t>> places;  // pool code and offset of each
  } const cases[] = {
      {{{0, 1, 256}, {0, 1, 768}, {0, 1, 1024}}, {{16, 0}, {16, 768}, {18, 0}}},
      {{{0, 1, 131072}, {0, 1, 131073}, {0, 1, 12000}}, {{19, 0}, {32, 0}, {17, 0}}},
      {{{0, 2, 200000}, {3, 5, 200000}}, {{32, 0}, {32, 0}}},
      {{{0, 2, 200000}, {2, 5, 200000}}, {{32, 0}, {32, 200192}}},
      // Of two ranges that have just become free, the shorter one.
      {{{0, 1, 2 * m}, {0, 3, m}, {0, 1, m}, {0, 3, m}, {2, 3, m}},
       {{32, 0}, {32, 2 * m}, {32, 3 * m}, {32, 4 * m}, {32, 3 * m}}},
      // The search goes on at the longest range, though another one has come in before it.
      {{{0, 9, m}, {0, 3, m}, {0, 9, m}, {0, 1, 2 * m}, {0, 9, m}, {2, 9, 3 * m}, {4, 9, 3 * m}, {5, 9, m}},
       {{32, 0}, {32, m}, {32, 2 * m}, {32, 3 * m}, {32, 5 * m}, {32, 6 * m}, {32, 9 * m}, {32, 3 * m}}},
      // Slots begin at multiples of their size.
      {{{0, 1, 768}, {0, 1, 3072}, {0, 1, 768}}, {{16, 0}, {16, 3072}, {16, 768}}},
  };
  for (auto const& [lives, places] : cases) {
    Network n;
    auto const blocks = n.add_blocks(lives, MemoryClass::Plain);
    ASSERT_EQ(n.allocator.allocate_physical(n.run_list), 0);
    EXPECT_EQ(n.allocator.get_aperture_size(), 0);
    for (size_t i = 0; i < blocks.size(); ++i) {
      fa::BlockRecord const& b = n.record(blocks[i]);
      EXPECT_EQ(std::pair(uint32_t(b.pool_code), b.offset), places[i]);
    }
  }
  Network n;
  n.add_blocks({{0, 1, 69888}}, MemoryClass::Uncached);
  ASSERT_EQ(n.allocator.allocate_physical(n.run_list), 0);
  EXPECT_EQ(n.allocator.get_aperture_size(), 131072);

  Network huge;
  huge.add_blocks({{0, 1, 3u << 30}, {0, 1, 3u << 30}}, MemoryClass::Plain);
  EXPECT_EQ(huge.allocator.allocate_physical(huge.run_list), 255) << "offsets have 32 bits";
}

}  // namespace
