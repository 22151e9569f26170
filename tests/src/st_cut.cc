/*
 * Builds graphs of ops that do nothing but write and read blocks, and checks the orders found for
 * them. Small graphs made by hand fix what try_stupid_fast returns and when it gives up. Random
 * layered ones go through schedule_for_alloc and the plain scheduler under random options, and
 * both orders have to be the same. The graph belongs to the fixture, so random_graph empties it
 * before it builds the next.
 */
#include "src/st_cut.h"

#include <gtest/gtest.h>

#include <random>

#include "include/graph.h"
#include "tests/src/st_cut_plain.h"
#include "tests/support/block_op.h"

namespace {

// Ops that each write blocks of the fast memory and read those of others.
class Schedules : public testing::Test {
 protected:
  Schedules() { graph.vtcm.size = 1 << 20; }

  // Ids count up from 1 in the order of creation. The map owns the op, so the returned reference
  // holds until the map is cleared. A size of 0 makes an op that writes nothing.
  BlockOp& op(std::vector<BlockOp*> producers, uint32_t size = 2048) {
    uint64_t const id = graph.op_map.size() + 1;
    auto made = std::make_unique<BlockOp>(graph, id, MemoryClass::TCM);
    BlockOp& o = *made;
    o.producers.assign(producers.begin(), producers.end());
    for (BlockOp* p : producers) o.reads.insert(o.reads.end(), p->writes.begin(), p->writes.end());
    if (size) o.writes.push_back(graph.allocator->new_block(size, 2048, MemoryClass::TCM));
    graph.op_map[id] = std::move(made);
    return o;
  }

  void random_graph(std::mt19937&);

  std::vector<uint64_t> order;
  Graph graph{1};
};

// Every op runs as late as its readers allow.
TEST_F(Schedules, FastOrder) {
  // Counted back from the last op, d is one step away, a and c are two and b is three, which gives
  // 2, 1, 3, 4, 5. That d reads a twice makes no difference.
  auto &a = op({}), &b = op({}), &c = op({&b}), &d = op({&c, &a, &a});
  op({&d, &b});
  EXPECT_TRUE(st_cut::try_stupid_fast(graph, st_cut::Ops(graph.op_map), order));
  EXPECT_EQ(order, (std::vector<uint64_t>{2, 1, 3, 4, 5}));
}

// The peak of a chain is the sum of two neighbours, in whole units. It has to stay below the limit.
TEST_F(Schedules, FastScheduleFits) {
  auto &a = op({}, 1), &b = op({&a}, 4097);
  op({&b}, 1 << 19);  // which nobody reads
  for (auto const& [ratio, fits] :
       {std::pair(8191.0, false), {8192.0, false}, {8193.0, true}, {0.0, false}}) {
    // Divided by the size of the memory, so that the limit is this many bytes. One byte takes 2048
    // and 4097 bytes take 6144, together 8192, which only 8193 exceeds. The half megabyte of the
    // last op doesn't count.
    graph.options.sched_fast_threshold_ratio = ratio / (1 << 20);
    EXPECT_EQ(st_cut::try_stupid_fast(graph, st_cut::Ops(graph.op_map), order), fits) << ratio;
  }
}

// A network of layers: each op reads some neighbours in the layer before, or further back. Some write where
// their inputs lie.
void Schedules::random_graph(std::mt19937& random) {
  graph.op_map.clear();
  graph.allocator->blocks().resize(1);
  uint32_t const layers = 2 + random() % 12, width = 1 + random() % 14;
  std::vector<std::vector<BlockOp*>> made;
  uint64_t next = 1;
  for (uint32_t l = 0; l < layers; ++l) {
    made.emplace_back();
    uint32_t const kind = random() % 3, reach = 1 + random() % 3, size = 2048 * (1 + random() % 8);
    for (uint32_t i = 0, n = random() % 4 ? width : 1; i < n; ++i) {
      // The upper half makes the id unique and rising. The lower half mostly follows the layer,
      // but one op in eight gets a smaller number that fits an earlier one.
      uint64_t const id = next++ << 32 | (random() % 8 ? l + 1 : l / 2);
      auto op = std::make_unique<BlockOp>(graph, id, MemoryClass::TCM);
      for (uint32_t k = 0; l && k < reach; ++k) {
        auto const& from = made[random() % 6 ? l - 1 : random() % l];
        // Scales the place in this layer to the one read from, so neighbours read neighbours. The
        // bound lets the last ops read the same producer more than once.
        op->producers.push_back(from[std::min<size_t>(i * from.size() / n + k, from.size() - 1)]);
      }
      for (BlockOp const* p : op->producers)
        op->reads.insert(op->reads.end(), p->writes.begin(), p->writes.end());
      if (kind == 0 && !op->reads.empty() && random() % 2)
        op->writes = op->reads;
      else
        for (uint32_t k = random() % 3; k--;)
          op->writes.push_back(graph.allocator->new_block(size >> k, 2048, MemoryClass::TCM));
      made[l].push_back(op.get());
      graph.op_map[id] = std::move(op);
    }
  }
}

TEST_F(Schedules, EqualsThePlainOne) {
  std::mt19937 random(1);
  // With both thresholds at zero the shortcuts for graphs that fit don't end the search, and the
  // cuts themselves are compared.
  graph.options.sched_fast_threshold_ratio = 0;
  graph.options.sched_lower_threshold_ratio = 0;
  graph.options.sched_debug = 0;
  graph.options.sched_regions_list = "";
  for (int i = 0; i < 500; ++i) {
    random_graph(random);
    GraphOptions& o = graph.options;
    o.sched_regions = random() % 30;
    o.sched_threshold_ratio = random() % 4 * 0.2;
    o.sched_hint_depthwise = random() % 4 == 0;
    o.sched_discard_bad_scoring_cuts = random() % 4 == 0;
    o.sched_afterburner = random() % 4;
    o.sched_random_pick_ratio64 = random() % 4 ? 0 : random() % 100;
    o.sched_random_cut_removal = random() % 4 ? 0 : random() % 4;
    graph.vtcm.size = 2048 << random() % 8;
    order.clear();
    uint64_t next_id = 3ull << 32;
    ASSERT_EQ(graph.schedule_for_alloc(graph.op_map, order, next_id), 0);
    PlainScheduler plain(graph);
    ASSERT_EQ(order, plain.run()) << i;
  }
}

}  // namespace
