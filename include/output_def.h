// What an op's output, a graph input or a constant looks like.
#pragma once
#include <algorithm>
#include <array>
#include <span>

#include "include/dtype.h"

struct OutputDef {
  static constexpr uint32_t most_dims = 8;

  uint32_t rank = 0;  // 0: a scalar
  DType dtype = DType::UNKNOWN;
  std::array<uint32_t, most_dims> max_sizes = {};  // the first `rank` count
  int32_t zero_offset = 0;                         // the code of 0.0; of DType::Multi, the number of outputs
  float stepsize = 0;

  // The extents that count. A stored definition may claim a higher rank than there are any.
  constexpr std::span<uint32_t const> dims() const { return {max_sizes.data(), std::min(rank, most_dims)}; }
};
