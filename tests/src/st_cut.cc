#include "src/st_cut.h"

#include <gtest/gtest.h>

#include "include/graph.h"
#include "tests/support/block_op.h"

namespace {

// Ops that each write blocks of the fast memory and read those of others.
class Schedules : public testing::Test {
 protected:
  Schedules() { graph.vtcm.size = 1 << 20; }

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

  std::vector<uint64_t> order;
  Graph graph{1};
};

// Every op runs as late as its readers allow.
TEST_F(Schedules, FastOrder) {
  auto &a = op({}), &b = op({}), &c = op({&b}), &d = op({&c, &a, &a});
  op({&d, &b});
  EXPECT_TRUE(st_cut::try_stupid_fast(graph, graph.op_map, order));
  EXPECT_EQ(order, (std::vector<uint64_t>{2, 1, 3, 4, 5}));
}

// The peak of a chain is the sum of two neighbours, in whole units. It has to stay below the limit.
TEST_F(Schedules, FastScheduleFits) {
  auto &a = op({}, 1), &b = op({&a}, 4097);
  op({&b}, 1 << 19);  // which nobody reads
  for (auto const& [ratio, fits] :
       {std::pair(8191.0, false), {8192.0, false}, {8193.0, true}, {0.0, false}}) {
    graph.options.sched_fast_threshold_ratio = ratio / (1 << 20);
    EXPECT_EQ(st_cut::try_stupid_fast(graph, graph.op_map, order), fits) << ratio;
  }
}

}  // namespace
