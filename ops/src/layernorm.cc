// What a layer normalisation needs to know of its input: the mean of each channel and the reciprocal of its
// standard deviation, from sums of codes and of their squares.
#include "include/op_unit.h"

namespace {

constexpr uint32_t lanes = 32;

// A float of the vector unit: 24 bits of mantissa with their sign above 8 bits of exponent. Of a positive
// number, the mantissa lacks the last bit of a float's.
int32_t as_unit_float(double x) {
  uint32_t const bits = std::bit_cast<uint32_t>(float(x)), exponent = bits >> 23 & 255;
  uint32_t const mantissa = exponent ? (0x800000 | (bits & 0x7FFFFF)) >> 1 : 0;
  return int32_t(mantissa << 8 | (mantissa ? exponent : 0));
}

struct Measure {
  double codes;    // so many were added up
  double epsilon;  // in squared steps

  struct Result {
    int32_t mean, factor;
  };
  Result operator()(uint32_t sum, uint32_t squares) const {
    double const mean = sum / codes, variance = std::max(squares - mean * sum, 0.0) / codes;
    return {as_unit_float(mean), as_unit_float(1 / std::sqrt(variance + epsilon))};
  }
};

// Writes `copies` words of each result, those of the means into the first column. Sums that are too large
// count as the largest.
template <class T>
int measure(T& out, Measure const& results, T const& sums, Vector<T const*> const& more, uint32_t copies) {
  uint32_t const depth = view_of(sums).size[3], room = (depth + lanes - 1) / lanes * lanes;
  if (uint64_t(room) * copies > view_of(out).size[3] || !contains(out, {}, {1, 1, 2, 0}))
    return status::error;
  auto const has_sums = [&](T const& t) { return contains(t, {}, {1, 1, 2, depth}); };
  if (!has_sums(sums)) return status::error;
  for (size_t i = 0; i < more.size(); ++i)
    if (!has_sums(more[i])) return status::error;

  kernels::view const to = view_of(out);
  for (uint32_t c = 0; c < room; ++c) {
    Measure::Result result = {};
    if (c < depth) {
      auto const total = [&](uint32_t row) {
        uint64_t all = *view_of(sums).template at<uint32_t>({0, 0, row, c});
        for (size_t i = 0; i < more.size(); ++i)
          all += *view_of(more[i]).template at<uint32_t>({0, 0, row, c});
        return uint32_t(std::min<uint64_t>(all, UINT32_MAX));
      };
      result = results(total(0), total(1));
    }
    for (uint32_t i = 0; i < copies; ++i) {
      *to.at<int32_t>({0, 0, 0, c * copies + i}) = result.mean;
      *to.at<int32_t>({0, 0, 1, c * copies + i}) = result.factor;
    }
  }
  return 0;
}

Measure measure_of(Tensor const& epsilon, Number<DType::Int32> const& count,
                   Number<DType::Float32> const& step) {
  return {double(count.value), value(epsilon) / (step.value * step.value)};
}

}  // namespace

// The scalar without a name belongs to the ops that read the results.
template <class T>
int layernorm_2d_quant_va_normvals(T& out, Tensor const& epsilon, Number<DType::Int32> const& count,
                                   Number<DType::Float32> const& step, Number<DType::Float32> const&,
                                   T const& sums, Vector<T const*> const& more) {
  return measure(out, measure_of(epsilon, count, step), sums, more, lanes);
}
template <class T>
int layernorm_2d_quant_va_normvals_reshaped(T& out, Tensor const& epsilon, Number<DType::Int32> const& count,
                                            Number<DType::Float32> const& step, Number<DType::Float32> const&,
                                            T const& sums, Vector<T const*> const& more) {
  return measure(out, measure_of(epsilon, count, step), sums, more, 1);
}

void layernorm_ops() {
  using cls::Int32, cls::Int32_TCM;
  op<layernorm_2d_quant_va_normvals<Int32>>("layernorm_2d_quant_va_normvals", DEFAULT, uses_zel);
  op<layernorm_2d_quant_va_normvals<Int32_TCM>>("layernorm_2d_quant_va_normvals.tcm", DEFAULT, uses_zel);
  op<layernorm_2d_quant_va_normvals_reshaped<Int32>>("layernorm_2d_quant_va_normvals_reshaped", DEFAULT,
                                                     uses_zel);
  op<layernorm_2d_quant_va_normvals_reshaped<Int32_TCM>>("layernorm_2d_quant_va_normvals_reshaped.tcm",
                                                         DEFAULT, uses_zel);
}
