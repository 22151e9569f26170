// Clamps: every element into a range.
#include "include/log.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/lookup_table.h"

using cls::QuantUint8;

namespace {

struct Limits {
  float low, high;
  Limits(Tensor const& min, Tensor const& max) : low(value(min)), high(value(max)) {}
  float operator()(float x) const {  // a NaN becomes the lower one
    float const above = x > low ? x : low;
    return above < high ? above : high;
  }
};

}  // namespace

template <class T> int relu_impl(T& out, T const& in) {
  return pointwise(
      out, [](float x) { return x > 0 ? x : 0.0f; }, in);
}

template <class T, class L> int relu_minmax_impl(T& out, T const& in, L const& min, L const& max) {
  Limits const limits(min, max);
  if (!(limits.high > limits.low)) {
    log_line("tarsine/ops/src/relu:64:reluXY limit %f not > %f\n", limits.high, limits.low);
    return -1;
  }
  Interface const& codes = *out.interface();
  if (codes.element_size() != 1 || !codes.compare_equal(*in.interface())) return pointwise(out, limits, in);
  // Of one encoding: codes are clamped to the codes of the limits.
  auto const code = [&](float limit, float otherwise) -> uint8_t {
    float const q = std::isfinite(limit) ? limit / codes.get_scale() + float(codes.get_offset()) : otherwise;
    return kernels::saturate<uint8_t>(kernels::to_int(q));
  };
  uint8_t const low = code(limits.low, 0), high = code(limits.high, 255);
  auto const clamp = [=](uint8_t q) -> uint8_t { return std::min(std::max(q, low), high); };
  return each(view_of(out), clamp, view_of(in)), 0;
}

int relu_tablegen_impl(QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset, Tensor const& min,
                       Tensor const& max) {
  return make_lut_from_function(out, stepsize, zero_offset, Limits(min, max));
}

void relu_ops() {
  using namespace cls;
  op<relu_impl<Tensor>>("Relu");
  op<relu_impl<PlainFloat>>("Relu", SNAIL);
  op<relu_minmax_impl<Tensor, Tensor>>("ReluMinMax");
  each_class<PlainFloat, QUint8Crouton, QUint8Crouton_TCM, QuantUint8, QuantUint8_TCM, QUint16Crouton,
             QUint16Crouton_TCM>(
      []<class T>() { op<relu_minmax_impl<T, Tensor>>("ReluMinMax", SNAIL, uses_zel); });
  op<relu_tablegen_impl>("Relu_TableGen");
}

namespace rules {

void relu_rules() {
  Tree const clamp = Op("ReluMinMax", "X", "Min", "Max");
  for (std::string const name : {"Relu", "Relu1", "Relu6"})
    rule(1000, Op("TKA_" + name, "In"), ALWAYS, Op(name, "In"));
  rule(1000, Op("TKA_ReluMinMax", "X", "Min", "Max"), ALWAYS, clamp);

  auto const clamped = [](Real min, Real max) {
    return Op("ReluMinMax", "X", gen_ConstScalar_f32(min), gen_ConstScalar_f32(max));
  };
  rule(2000, Op("Relu", "X"), has_codes("X"), clamped(0.0f, INFINITY));
  rule(2000, Op("Relu6", "X"), ALWAYS, clamped(0.0f, 6.0f));
  rule(2000, Op("Relu1", "X"), ALWAYS, clamped(-1.0f, 1.0f));
  rule(2000, Op("ReluX", "X", "Max"), ALWAYS, clamped(0.0f, CONST_FLOAT("Max", 0)));

  Cond const bytes = DTYPE("X") == QUint8 && DTYPE("*") == QUint8;
  Cond const all_inside = codes_within("X", CONST_FLOAT("Min", 0), CONST_FLOAT("Max", 0));
  rule(2000, clamp, bytes && SAME_ENCODING("X", "*") && all_inside, "X");
  rule(2001, clamp, bytes && !SAME_ENCODING("X", "*"), table_lookup("X", "Relu_TableGen", "Min", "Max"));

  split(2002, clamp, 0, 1, {"X"});
  split(2003, clamp, 3, 256, {"X"});
  split(2003, Op("Relu", "X"), 3, 256, {"X"});
  split(2004, clamp, 1, TILE_HEIGHT, {"X"});
  split(2004, Op("Relu", "X"), 1, TILE_HEIGHT, {"X"});

  pull_in(4010, {clamp, {"X"}, "ReluMinMax"});
  push_out(4010, {clamp, {"X"}, "ReluMinMax"});
  push_out(4020, {clamp, {"X"}, "ReluMinMax", ALWAYS, flats, flats});
}

}  // namespace rules
