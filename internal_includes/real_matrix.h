// Products of matrices in real numbers, by the loop of the convolutions.
#pragma once
#include "include/tensor_access.h"

struct RealMatrix {
  values weights;  // [1, 1, inputs, outputs], or the last two change places
  std::optional<values> bias = {};
  bool outputs_first = false;
};

// out = rows * weights + bias, for [1, 1, n, outputs] = [1, 1, n, inputs]. The operands must fit each other.
void multiply_real(values const& out, values const& rows, RealMatrix const&);
