#pragma once
#include <gtest/gtest.h>

#include "include/graph.h"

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

}  // namespace test
