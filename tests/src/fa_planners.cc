// The planners are judged by what runs: every op writes into the places that were planned, and looks whether
// it finds there what was written for it.
#include <gtest/gtest.h>

#include <random>

#include "tests/support/block_graph.h"

namespace {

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
    expect_contents();
    ASSERT_EQ(run(), 0);
  }
};

// ---- Fast memory

struct Planner {
  char const* name;
  GraphStatus (*plan)(fa::FancyAllocator&, std::vector<Op*> const&);
};
void PrintTo(Planner const& p, std::ostream* out) { *out << p.name; }
Planner const simple = {"simple", [](auto& a, auto& ops) { return a.allocate_tcm_blocks(ops, false); }};
Planner const reserving = {"reserving", [](auto& a, auto& ops) { return a.allocate_tcm_blocks(ops, true); }};
Planner const bestfit = {
    "bestfit", [](auto& a, auto& ops) { return a.allocate_tcm_blocks_bestfit(ops, true, 3 << 20); }};
Planner const firstfit = {
    "firstfit", [](auto& a, auto& ops) { return a.allocate_tcm_blocks_bestfit(ops, false, 200000); }};

struct TcmPlanners : testing::TestWithParam<Planner> {
  static GraphStatus plan(Network& n, uint32_t units) {
    n.set_tcm_size(units * 2048);
    return GetParam().plan(n.allocator, n.run_list);
  }
};
INSTANTIATE_TEST_SUITE_P(, TcmPlanners, testing::Values(simple, reserving, bestfit, firstfit),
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
    for (size_t step = 0; step < n.run_list.size(); ++step)
      for (TensorPtr const& t : n.op(step).outputs)
        ASSERT_LE(n.record(t.get()).offset + n.record(t.get()).size, n.allocator.tcm_size());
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
      // Seven blocks that once made two of them share a place.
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
    EXPECT_EQ(n.allocator.blocks_conflict(a, b), conflict) << a << " " << b;
    EXPECT_EQ(n.allocator.blocks_conflict(b, a), conflict) << b << " " << a;
  }
  EXPECT_THROW(n.allocator.blocks_conflict(1, 99), std::out_of_range);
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
  struct {
    std::vector<Network::life> lives;
    std::vector<std::pair<uint32_t, uint32_t>> places;  // pool code and offset of each
  } const cases[] = {
      {{{0, 1, 256}, {0, 1, 768}, {0, 1, 1024}}, {{16, 0}, {16, 768}, {18, 0}}},
      {{{0, 1, 131072}, {0, 1, 131073}, {0, 1, 12000}}, {{19, 0}, {32, 0}, {17, 0}}},
      {{{0, 2, 200000}, {3, 5, 200000}}, {{32, 0}, {32, 0}}},
      {{{0, 2, 200000}, {2, 5, 200000}}, {{32, 0}, {32, 200192}}},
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
}

}  // namespace
