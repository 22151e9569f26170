/*
 * Small hand-made op lists are turned into block graphs, and the lane model then judges the given
 * order and makes two better ones from it. Each case gives the estimated makespan, the order after
 * hoisting and the order that the scheduler returns. Orders are compared as places in the original
 * list.
 */
#include <gtest/gtest.h>

#include "src/seq/lane_model.h"
#include "src/seq/op_graph.h"
#include "tests/support/block_graph.h"

namespace {

constexpr uint64_t zel = pelk::uses_zel, dma = pelk::uses_dma;

struct Step {
  uint64_t flags;
  std::vector<size_t> reads;  // by their places
};

TEST(LaneModel, JudgesAndMakesOrders) {
  using Places = std::vector<uint64_t>;
  // The spans fit plain ops of 1 unit and vector ops of 2, of which four run at once: a fifth
  // raises 2 to 4. In the last case they add up to 1 + 2 + 2 + 1 = 6.
  struct {
    std::vector<Step> ops;
    uint32_t makespan;
    Places hoisted, scheduled;
  } const cases[] = {
      {{}, 0, {}, {}},
      {{{zel, {}}, {zel, {}}, {zel, {}}, {zel, {}}}, 2, {0, 1, 2, 3}, {0, 1, 2, 3}},
      {{{zel, {}}, {zel, {}}, {zel, {}}, {zel, {}}, {zel, {}}}, 4, {0, 1, 2, 3, 4}, {0, 1, 2, 3, 4}},
      {{{dma, {}}, {dma, {}}, {0, {1}}}, 3, {0, 1, 2}, {0, 1, 2}},
      // The vector op runs beside the plain ones that don't need it.
      {{{0, {}}, {0, {}}, {zel, {0}}, {0, {2}}}, 5, {0, 2, 1, 3}, {0, 2, 1, 3}},
      {{{0, {}}, {zel, {}}, {zel, {1}}, {0, {2}}}, 6, {1, 2, 0, 3}, {1, 0, 2, 3}},
  };
  for (auto const& c : cases) {
    test::BlockGraph g;
    for (Step const& step : c.ops) {
      std::vector<Tensor const*> inputs;
      for (size_t const from : step.reads) inputs.push_back(g.op(from).outputs[0].get());
      g.add_op(inputs, step.flags).write_croutons(MemoryClass::TCM, 1);
    }
    DPOpGraph ops(g.graph);
    DPOrder const order = ops.members();
    auto const places = [](DPOrder const& some) {
      Places all;
      for (DPOpNode const* const n : some) all.push_back(n->index);
      return all;
    };
    EXPECT_EQ(estimate_lane_makespan(order), c.makespan);
    // Hoisting changes the order in place, so it gets a copy and the scheduler below still starts
    // from the original.
    DPOrder hoisted = order;
    hoist_zel_ops(hoisted);
    EXPECT_EQ(places(hoisted), c.hoisted);
    EXPECT_EQ(places(schedule_by_lane_model(order)), c.scheduled);
  }
}

}  // namespace
