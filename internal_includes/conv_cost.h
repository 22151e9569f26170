// What convolutions cost.
#pragma once
#include "include/op_unit.h"

// Grows with the products that a convolution takes: {by_products, cost of one}.
inline float by_products(Cost const& cost, Op const* op) {
  auto const [b, h, w, d] = view_of(output_of(op)).size;
  auto const [rows, columns, depth, outputs] = view_of(input_of(op, 1)).size;
  return cost.value * float(b * h * w * d * rows * columns * depth);
}
