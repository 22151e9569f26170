// The planners are judged by what runs: a small model walks the run list, writes into the places that were
// planned, and looks whether every op finds what was written for it.
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "include/graph.h"
#include "tests/support/block_op.h"

namespace {

class Planners : public testing::Test {
 protected:
  BlockOp& add_op(MemoryClass c = MemoryClass::TCM, uint64_t flags = 0) {
    ops.push_back(std::make_unique<BlockOp>(graph, ops.size() + 1, c, flags));
    run_list.push_back(ops.back().get());
    return *ops.back();
  }
  fa::BlockRecord& record(BlockOp const& op, size_t i = 0) { return *allocator.block(op.writes[i]); }

  // A graph of blocks that live from one op to another.
  struct life {
    uint32_t first, last, bytes;
  };
  std::vector<void*> graph_of(std::vector<life> const& lives, MemoryClass = MemoryClass::TCM);
  void random_graph(std::mt19937&, MemoryClass);
  uint32_t most_live_bytes();
  void expect_sound();

  Graph graph{1};
  fa::FancyAllocator& allocator = *graph.allocator;
  std::vector<std::unique_ptr<BlockOp>> ops;
  std::vector<Op*> run_list;
};

std::vector<void*> Planners::graph_of(std::vector<life> const& lives, MemoryClass c) {
  std::vector<void*> blocks;
  ops.clear(), run_list.clear();
  for (life const& l : lives) {
    while (ops.size() <= l.last) add_op(c);
    blocks.push_back(allocator.new_block(l.bytes, 2048, c));
    ops[l.first]->writes.push_back(blocks.back());
    ops[l.last]->reads.push_back(blocks.back());
  }
  return blocks;
}

void Planners::random_graph(std::mt19937& random, MemoryClass c) {
  ops.clear(), run_list.clear();
  allocator.blocks().resize(1);
  uint64_t const kinds[] = {0, 0, 0, pelk::for_dma, pelk::for_zel};
  uint32_t const steps = 4 + random() % 40, reach = 1 + random() % 12;
  for (uint32_t step = 0; step < steps; ++step) {
    BlockOp& op = add_op(c, kinds[random() % 5]);
    for (uint32_t n = step ? random() % 3 : 0; n--;) {
      BlockOp const& from = *ops[step - 1 - random() % std::min(step, reach)];
      op.producers.push_back(&from);
      for (void* block : from.writes)
        if (random() % 4) op.reads.push_back(block);
    }
    // Croutons, and now and then some larger piece.
    uint32_t const bytes = random() % 5 ? 2048 : 2048 * (1 + random() % 100) - random() % 2000;
    for (uint32_t n = random() % 6; n--;) op.writes.push_back(allocator.new_block(bytes, 2048, c));
  }
}

uint32_t Planners::most_live_bytes() {
  std::map<void*, std::pair<uint32_t, uint32_t>> lives;
  for (uint32_t step = 0; step < ops.size(); ++step) {
    for (void* b : ops[step]->writes) lives[b] = {step, step};
    for (void* b : ops[step]->reads) lives[b].second = step;
  }
  std::vector<uint32_t> live(ops.size());
  for (auto const& [b, life] : lives)
    for (uint32_t step = life.first; step <= life.second; ++step)
      live[step] += (allocator.block_size(b) + 2047) / 2048 * 2048;
  return *std::max_element(live.begin(), live.end());
}

void Planners::expect_sound() {
  std::vector<void*> memory[34];  // what lies in each 256 bytes of each pool
  auto const each_place = [&](void* id, auto f) {
    fa::BlockRecord const& b = *allocator.block(id);
    std::vector<void*>& pool = memory[b.pool_code];
    uint32_t const end = (b.offset + b.size + 255) / 256;
    if (pool.size() < end) pool.resize(end);
    for (uint32_t at = b.offset / 256; at < end; ++at) f(pool[at]);
  };
  for (auto const& op : ops) {
    for (void* id : op->writes) each_place(id, [&](void*& place) { place = id; });
    for (auto const* blocks : {&op->reads, &op->writes})
      for (void* id : *blocks)
        each_place(id, [&](void* place) { ASSERT_EQ(place, id) << "op " << op->id(); });
  }
}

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

struct TcmPlanners : Planners, testing::WithParamInterface<Planner> {
  GraphStatus plan(uint32_t units) {
    allocator.set_tcm_pool(nullptr, units * 2048);
    return GetParam().plan(allocator, run_list);
  }
};
INSTANTIATE_TEST_SUITE_P(, TcmPlanners, testing::Values(simple, reserving, bestfit, firstfit),
                         [](auto const& info) { return info.param.name; });

TEST_P(TcmPlanners, NoBlockIsOverwrittenWhileItLives) {
  std::mt19937 random(1);
  int planned = 0;
  for (int i = 0; i < 3000; ++i) {
    random_graph(random, MemoryClass::TCM);
    GraphStatus const status = plan(most_live_bytes() / 2048 + random() % 8);
    ASSERT_TRUE(status == 0 || status == 14);
    if (status) continue;
    ++planned;
    for (auto const& op : ops)
      for (void* id : op->writes)
        ASSERT_LE(allocator.block(id)->offset + allocator.block_size(id), allocator.tcm_size());
    expect_sound();
    ASSERT_FALSE(HasFatalFailure()) << "graph " << i;
  }
  EXPECT_GT(planned, 2400) << "though there is just room for all";
}

TEST_P(TcmPlanners, TightSpots) {
  uint32_t const k = 1024;
  // Seven blocks that once made two of them share a place.
  graph_of({{0, 3, 8 * k},
            {2, 5, 34 * k},
            {2, 5, 50 * k},
            {3, 4, 2 * k},
            {5, 8, 4 * k},
            {5, 10, 2 * k},
            {5, 8, 2 * k}});
  ASSERT_EQ(plan(48), 0);
  expect_sound();

  // Between blocks that stay, only two gaps are left, into which the last pair must be divided.
  graph_of({{0, 9, 4 * k},
            {0, 1, 4 * k},
            {0, 9, 4 * k},
            {0, 1, 4 * k},
            {0, 9, 4 * k},
            {2, 3, 4 * k},
            {2, 3, 4 * k}});
  ASSERT_EQ(plan(10), 0);
  expect_sound();

  graph_of({{0, 1, 4 * k}, {2, 3, 4 * k}});
  ASSERT_EQ(plan(2), 0);

  EXPECT_EQ(plan(1), 14);
  EXPECT_EQ(plan(0), 14);
  graph_of({{0, 1, 4 * k}}, MemoryClass::Plain);
  EXPECT_EQ(plan(0), 0) << "nothing to place";
}

TEST_P(TcmPlanners, OpsThatShareMemoryKeepTheirOrder) {
  std::vector<void*> const blocks = graph_of({{0, 1, 4096}, {2, 3, 4096}, {4, 5, 2048}});
  ops[5]->reads.push_back(blocks[2]);
  BlockOp& another = add_op();
  another.reads.push_back(blocks[2]);
  add_op();
  ASSERT_EQ(plan(2), 0);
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
    EXPECT_EQ(allocator.blocks_conflict(a, b), conflict) << a << " " << b;
    EXPECT_EQ(allocator.blocks_conflict(b, a), conflict) << b << " " << a;
  }
  EXPECT_THROW(allocator.blocks_conflict(1, 99), std::out_of_range);
}

// An op that brings data in gets its memory early: behind the op that it reads from, and while the budget
// lasts.
TEST_F(Planners, MemoryIsReservedForWhatComesByDma) {
  std::vector<void*> const blocks = graph_of({{1, 2, 2048}, {5, 6, 2048}, {3, 4, 2048}});
  ops[5]->flags = pelk::for_dma;
  ops[5]->producers = {ops[0].get()};
  allocator.set_tcm_pool(nullptr, 4096);
  auto const offset = [&](int i) { return allocator.block(blocks[i])->offset; };

  ASSERT_EQ(allocator.allocate_tcm_blocks_bestfit(run_list, true, 0), 0);
  EXPECT_EQ(offset(0), offset(1)) << "no budget";
  ASSERT_EQ(allocator.allocate_tcm_blocks_bestfit(run_list, true, 4096), 0);
  EXPECT_NE(offset(0), offset(1));
  ops[5]->producers = {ops[4].get()};
  ASSERT_EQ(allocator.allocate_tcm_blocks_bestfit(run_list, true, 4096), 0);
  EXPECT_EQ(offset(0), offset(1)) << "the data is not there before";
}

// ---- Main memory

TEST_F(Planners, BlocksInMainMemoryShareOnlyWhatIsFree) {
  std::mt19937 random(2);
  for (int i = 0; i < 2000; ++i) {
    random_graph(random, i % 4 ? MemoryClass::Plain : MemoryClass::Uncached);
    ASSERT_EQ(allocator.allocate_physical(run_list), 0);
    expect_sound();
    ASSERT_FALSE(HasFatalFailure()) << "graph " << i;
  }
}

TEST_F(Planners, PoolsOfMainMemory) {
  struct {
    std::vector<life> lives;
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
    std::vector<void*> const blocks = graph_of(lives, MemoryClass::Plain);
    ASSERT_EQ(allocator.allocate_physical(run_list), 0);
    for (size_t i = 0; i < blocks.size(); ++i) {
      fa::BlockRecord const& b = *allocator.block(blocks[i]);
      EXPECT_EQ(std::pair(uint32_t(b.pool_code), b.offset), places[i]);
    }
  }
  EXPECT_EQ(allocator.get_aperture_size(), 0);
  graph_of({{0, 1, 69888}}, MemoryClass::Uncached);
  ASSERT_EQ(allocator.allocate_physical(run_list), 0);
  EXPECT_EQ(allocator.get_aperture_size(), 131072);
}

}  // namespace
