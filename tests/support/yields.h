#pragma once
#include <gtest/gtest.h>

#include "include/graph.h"
#include "platform/testing.h"

namespace test {

// How often a graph gave its fast memory away in its last run.
inline uint32_t yields_of(Graph& g) {
  ProfileStat::op_record op;
  ProfileStat::yield_record first;
  ProfileStat stat{};
  stat.ops = &op;
  stat.yields = &first;
  stat.yield_capacity = 1;
  EXPECT_EQ(g.get_profiles(&stat, 0, false), 0);
  return stat.n_yields;
}

// Takes a graph's fast memory in the middle of its runs, and overwrites it.
class Taker {
 public:
  explicit Taker(Graph& g) : graph_(g), steps_(g.executable) {}
  size_t steps() const { return steps_.size(); }

  // From now on just before this entry of the executable list. The first is the run's beginning, where the
  // graph has no fast memory yet; the last two are its end.
  void come_before(size_t entry) {
    graph_.executable[entry] = {[](void const* argument, Graph* g) {
                                  platform::request_release();
                                  auto const& step = *static_cast<pelk::RunItem const*>(argument);
                                  return step.run(step.argument, g);
                                },
                                &steps_[entry]};
  }

 private:
  Graph& graph_;
  std::vector<pelk::RunItem> const steps_;
};

}  // namespace test
