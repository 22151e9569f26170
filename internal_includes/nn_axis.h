// An axis as clients name it: from the front, or with -1 for the last one.
#pragma once
#include <optional>

#include "include/log.h"
#include "kernels/lanes.h"

// One of 0 to 3; nothing, and a message, for anything else.
inline std::optional<int> nn_axis(float named) {
  constexpr int rank = 4;
  if (named >= -rank && named < rank) return int(named) < 0 ? int(named) + rank : int(named);
  log_line(
      "tarsine/include/nn_axis:13:Axis value %d is out of range. Must be in the range -%d < axis < %d\n\n",
      int(kernels::to_int(named)), rank, rank);
  return {};
}
