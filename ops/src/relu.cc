// Clamps: every element into a range.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/linearclip.h"
#include "internal_includes/lookup_table.h"
#include "internal_includes/real_op.h"
#include "kernels/elementwise.h"

using cls::QuantUint8;

namespace {

// The clamp of real numbers. A NaN becomes the lower limit.
struct Limits {
  float low, high;

  float operator()(float x) const {
    float const raised = kernels::is_below(low, x) ? x : low;
    return kernels::is_below(raised, high) ? raised : high;
  }
};

// Between tensors of one encoding nothing is converted: codes are clamped to the codes of the limits.
int clamp_codes(LayoutTensor& out, Limits const& limits, LayoutTensor const& in) {
  auto const code_of = [&](float limit) {
    float const code = limit / out.interface_scale() + float(out.interface_offset());
    return kernels::saturate<uint8_t>(kernels::to_int(code));
  };
  uint8_t const low = limits.low > -INFINITY ? code_of(limits.low) : 0;
  uint8_t const high = limits.high < INFINITY ? code_of(limits.high) : UINT8_MAX;
  auto const clamp = [=](uint8_t code) -> uint8_t { return std::min(std::max(code, low), high); };
  return same_extents(out, in) ? each_element(view_of(out), clamp, view_of(in)) : status::error;
}

// Else each element is a real number on its way.
template <class F> int clamp_numbers(Tensor& out, F clamp, Tensor const& in) {
  return same_extents(out, in) ? in_real_numbers(out, clamp, in) : status::error;
}

}  // namespace

template <class T> int relu_impl(T& out, T const& in) {
  auto const rectify = [](float x) { return x > 0 ? x : 0.0f; };
  return clamp_numbers(out, rectify, in);
}

template <class T, class Limit>
int relu_minmax_impl(T& out, T const& in, Limit const& min, Limit const& max) {
  Limits const limits = {value(min), value(max)};
  if (!(limits.high > limits.low)) {  // a NaN, too
    log_line("tarsine/ops/src/relu:64:reluXY limit %f not > %f\n", limits.high, limits.low);
    return status::refused;
  }
  if constexpr (pelk::tensor_kind<T>.dtype == DType::QUint8)
    if (out.interface()->compare_equal(*in.interface())) return clamp_codes(out, limits, in);
  return clamp_numbers(out, limits, in);
}

// The limits are not checked: one that is a NaN does not limit, and of crossed ones the lower holds.
int relu_tablegen_impl(QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset, Tensor const& min,
                       Tensor const& max) {
  float const low = value(min), high = value(max);
  auto const clamp = [=](float x) { return std::fmax(low, std::fmin(x, high)); };
  return make_lut_from_function(out, stepsize, zero_offset, clamp);
}

void relu_ops() {
  using namespace cls;
  op<relu_impl<Tensor>>("Relu");
  op<relu_impl<PlainFloat>>("Relu", SNAIL);
  op<relu_minmax_impl<Tensor, Tensor>>("ReluMinMax");
  each_class<PlainFloat, QUint8Crouton, QUint8Crouton_TCM, QuantUint8, QuantUint8_TCM, QUint16Crouton,
             QUint16Crouton_TCM, QUint8WideCrouton, QUint8WideCrouton_TCM>(
      []<class T>() { op<relu_minmax_impl<T, Tensor>>("ReluMinMax", SNAIL, uses_zel); });
  op<relu_tablegen_impl>("Relu_TableGen");
}

namespace rules {

void relu_rules() {
  Tree const relu = Op("Relu", "X"), clamp = Op("ReluMinMax", "X", "Min", "Max");
  moves_numbers({"TKA_Relu", "TKA_ReluMinMax"});
  rule(1000, Op("TKA_Relu", "X"), ALWAYS, relu);
  rule(1000, Op("TKA_Relu1", "X"), ALWAYS, Op("Relu1", "X"));
  rule(1000, Op("TKA_Relu6", "X"), ALWAYS, Op("Relu6", "X"));
  rule(1000, Op("TKA_ReluMinMax", "X", "Min", "Max"), ALWAYS, clamp);

  auto const clamped = [](Real min, Real max) {
    return Op("ReluMinMax", "X", gen_ConstScalar_f32(min), gen_ConstScalar_f32(max));
  };
  rule(2000, relu, has_codes("X"), clamped(0.0f, INFINITY));
  rule(2000, Op("Relu6", "X"), ALWAYS, clamped(0.0f, 6.0f));
  rule(2000, Op("Relu1", "X"), ALWAYS, clamped(-1.0f, 1.0f));
  rule(2000, Op("ReluX", "X", "Max"), ALWAYS, Op("ReluMinMax", "X", gen_ConstScalar_f32(0.0f), "Max"));

  // A clamp that no code reaches is left out, and one of bytes that changes their encoding is a table.
  Cond const codes = has_unsigned_codes("X") && DTYPE("X") == DTYPE("*");
  drop_clamp(2000, clamp, CONST_FLOAT("Min", 0), CONST_FLOAT("Max", 0), codes && SAME_ENCODING("X", "*"),
             "X");
  Cond const bytes = DTYPE("X") == QUint8 && DTYPE("*") == QUint8;
  rule(2001, clamp, bytes && !SAME_ENCODING("X", "*"), table_lookup("X", "Relu_TableGen", "Min", "Max"));

  split(2002, clamp, 0, 1, {"X"});
  split(2003, clamp, 3, 256, {"X"});
  split(2003, relu, 3, 256, {"X"});
  split(2004, clamp, 1, TILE_HEIGHT, {"X"});
  split(2004, relu, 1, TILE_HEIGHT, {"X"});

  runs_in_vtcm({.op = clamp, .data = {"X"}, .when = DTYPE("X") == DTYPE("*")});
  runs_in_vtcm(
      {.op = clamp, .data = {"X"}, .by = {{"linearclip", 1}}, .when = clamp_becomes_linearclip("X")});
}

}  // namespace rules
