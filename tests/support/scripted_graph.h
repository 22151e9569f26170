// For tests of how a graph ends, well or badly: ops that do what the test says, and a fixture that sees to it
// that nothing stays locked, powered or held.
#pragma once
#include <functional>
#include <mutex>

#include "platform/testing.h"
#include "tests/support/silence.h"
#include "tests/support/small_graph.h"

namespace test {

// Called by the ops "Step" and "BackgroundStep" with the first number of their input. Returns their status.
inline std::function<int(int32_t)> on_step;

// Adds 1, so that each op of a chain sees another number.
template <uint64_t flags> int step_impl(cls::Int32& out, cls::Int32 const& in) {
  int const status = on_step ? on_step(int32_t(value(in))) : 0;
  pointwise(
      out, [](float x) { return x + 1; }, in);
  return status;
}

inline void step_ops() {
  op<step_impl<0>>("Step");
  op<step_impl<uses_zel>>("BackgroundStep", DEFAULT, uses_zel);
}

class ScriptedGraph : public testing::Test {
 protected:
  using Numbers = SmallGraph::Numbers;

  ScriptedGraph() {
    register_once<step_ops>();
    g->options.sched_debug = 0;
  }

  // The input is node 1, the ops follow from 2 on, and then the output.
  static void chain(SmallGraph& graph, std::vector<char const*> const& ops) {
    uint32_t last = 1;
    ASSERT_EQ(graph.add("Input", last, {}), 0);
    for (char const* const name : ops) {
      ASSERT_EQ(graph.add(name, last + 1, {{last, 0}}), 0);
      ++last;
    }
    ASSERT_EQ(graph.add("Output", last + 1, {{last, 0}}, 0), 0);
  }

  void TearDown() override {
    on_step = nullptr;
    platform::configure(machine_);
    for (nn_mutex* const lock : {&g->busy, &pelk::execution_mutex()})
      ASSERT_TRUE(std::unique_lock(*lock, std::try_to_lock));
    {
      SmallGraph other;  // needs the fast memory and the matrix unit
      other->options.sched_debug = 0;
      chain(other, {"Step"});
      ASSERT_EQ(other->prepare(), 0);
      EXPECT_EQ(other.run({{1, 2, 3, 4}}), (Numbers{{2, 3, 4, 5}}));
    }
    graph_.reset();
    EXPECT_FALSE(platform::matrix_unit_powered());
  }

 private:
  platform::machine const machine_ = platform::configuration();
  std::unique_ptr<SmallGraph> graph_ = std::make_unique<SmallGraph>();

 protected:
  SmallGraph& g = *graph_;
};

}  // namespace test
