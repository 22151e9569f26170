// What an op's output, a graph input or a constant looks like.
#pragma once
#include <array>

#include "include/dtype.h"

struct OutputDef {
  uint32_t rank = 0;  // 0: a scalar
  DType dtype = DType::UNKNOWN;
  std::array<uint32_t, 8> max_sizes = {};  // the first `rank` count
  int32_t zero_offset = 0;                 // the code of 0.0; of DType::Multi, the number of outputs
  float stepsize = 0;
};
