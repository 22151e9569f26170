#include <gtest/gtest.h>

#include <random>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "src/fa_plan.h"
#include "tests/support/stamp_op.h"

using test::StampOp;

namespace {

struct SpillFill : testing::Test {
  static constexpr uint32_t block = 2048;
  static inline char* const memory = static_cast<char*>(std::aligned_alloc(2048, 64 << 20));

  static StampOp& add_op(Graph& g, std::vector<Tensor const*> inputs, uint64_t flags = 0) {
    uint64_t const id = g.run_list.size() + 1;
    auto op = std::make_unique<StampOp>(g, id, flags);
    op->inputs = std::move(inputs);
    StampOp& made = *op;
    g.op_map[id] = std::move(op);
    g.run_list.push_back(&made);
    return made;
  }
  // A tensor whose first blocks are given; the others are new.
  static Tensor const* add_output(Graph& g, StampOp& op, uint32_t blocks, std::vector<void*> shared = {}) {
    OutputDef const d{4, DType::QUint8, {1, 8, 8, 32 * blocks}, 0, 1};
    auto t = std::make_unique<cls::QUint8Crouton_TCM>(&op, d, g);
    std::copy(shared.begin(), shared.end(), t->blocktab_ptr());
    t->allocate_func(*g.allocator);
    op.outputs.push_back(std::move(t));
    return op.outputs.back().get();
  }
  static uint32_t most_live_bytes(Graph& g) {
    auto const live = fa::TcmDemand(*g.allocator, g.run_list).live_units;
    return uint32_t(*std::max_element(live.begin(), live.end()) * fa::unit_bytes);
  }
  static void random_graph(Graph&, std::mt19937&);
};

void SpillFill::random_graph(Graph& g, std::mt19937& random) {
  std::vector<Tensor const*> tensors;
  uint32_t const steps = 5 + random() % 40, reach = 2 + random() % 20;
  auto const pick = [&] {
    return tensors[tensors.size() - 1 -
                   random() % std::min<size_t>(tensors.size(), random() % 3 ? reach : 100)];
  };
  for (uint32_t step = 0; step < steps; ++step) {
    std::vector<Tensor const*> inputs;
    for (uint32_t n = tensors.empty() ? 0 : random() % 4; n--;) inputs.push_back(pick());
    std::vector<void*> shared;  // blocks of the inputs
    for (Tensor const* t : inputs)
      for (void* b : pelk::block_table(*t).blocks)
        if (random() % 3) shared.push_back(b);
    uint32_t const kind = random() % 8;
    if (kind < 2 && !shared.empty()) {
      StampOp& view = add_op(g, inputs, pelk::null_exec);
      tensors.push_back(add_output(g, view, shared.size(), shared));
      continue;
    }
    StampOp& op = add_op(g, inputs, random() % 10 ? 0 : uint64_t(pelk::for_dma));
    if (kind == 2) {  // in place
      tensors.push_back(add_output(g, op, shared.size() + 1 + random() % 3, shared));
      continue;
    }
    for (uint32_t n = 1 + random() % 2; n--;) tensors.push_back(add_output(g, op, 1 + random() % 8));
  }
}

TEST_F(SpillFill, EveryOpFindsItsInputs) {
  std::mt19937 random(1);
  int spilled = 0, failed = 0;
  for (int i = 0; i < 2000; ++i) {
    Graph g(1);
    random_graph(g, random);
    test::expect_contents(g.run_list);
    uint32_t const before = most_live_bytes(g), steps = g.run_list.size();
    uint32_t const size = before * (0.3 + random() % 8 * 0.1);
    g.allocator->set_tcm_pool(memory, size);
    GraphStatus const status = g.insert_spill_fill();
    if (status) {
      ASSERT_EQ(status, 14);
      ++failed;
      continue;
    }
    spilled += g.run_list.size() > steps;
    ASSERT_LE(most_live_bytes(g), size) << "graph " << i;
    g.allocator->set_tcm_pool(memory, 64 << 20);
    ASSERT_EQ(g.allocator->allocate_tcm_blocks(g.run_list, i % 2), 0);
    ASSERT_EQ(g.allocator->allocate_physical(g.run_list), 0);
    ASSERT_EQ(test::run(g), 0) << "graph " << i;
  }
  EXPECT_GT(spilled, 700) << failed;
}

}  // namespace
