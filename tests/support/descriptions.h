// How the fixtures describe tensors.
#pragma once
#include "include/output_def.h"
#include "kernels/blocks.h"
#include "kernels/lanes.h"

namespace test {

struct Descriptions {
  static OutputDef def(kernels::coords size, DType type, kernels::encoding e = {}) {
    return {4, type, {size[0], size[1], size[2], size[3]}, e.offset, e.scale};
  }
};

}  // namespace test
