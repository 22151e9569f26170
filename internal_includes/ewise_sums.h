// Sums of codes of 8 and 16 bits, in fixed point.
#pragma once
#include <optional>

#include "include/tensor_classes.h"

// How many steps of the output one step of each operand is, and the codes of 0. `b` is negative in
// a difference.
struct SumRatios {
  float a, b;
  int32_t zero_out, zero_a, zero_b;
};
// What the lanes elementwise_add_u8 and elementwise_add_u16 take.
struct SumFactors {
  int32_t a = 0, b = 0, offset = 0;
  int shift = 0;
  uint16_t flip = 0;
};
// Nothing where the ratios are too large.
std::optional<SumFactors> sum_of_bytes(SumRatios const&);
std::optional<SumFactors> sum_of_words(SumRatios const&);

// out = weight_a * a + weight_b * b, for tensors of one type, QUint8 or QUInt16.
std::optional<SumFactors> sum_factors(LayoutTensor const& out, LayoutTensor const& a, LayoutTensor const& b,
                                      float weight_a, float weight_b);
int add_codes(kernels::view const& out, SumFactors const&, kernels::view const& a, kernels::view const& b);
int weighted_sum(LayoutTensor& out, LayoutTensor const& a, LayoutTensor const& b, float weight_a,
                 float weight_b);

// Persisted, don't change: the name of the operation, which stored weighted sums have, too.
template <class T> struct add_operation {
  T operator()(T a, T b) const { return a + b; }
};
