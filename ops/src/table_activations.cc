// Activations that exist as tables only: each is a function, worked out for all codes while the graph is
// prepared.
#include "include/rule_families.h"
#include "internal_includes/lookup_table.h"

using cls::QuantUint8;

static float recip_or_255(float x) { return x == 0 ? 255 : 1 / x; }

static float gelu_tanh_approx(float x) {
  double const xd = x, inner = (0.044715 * xd * xd + 1) * (0.7978845608 * xd);
  return float((std::tanh(inner) + 1) * (0.5 * xd));
}

static float hardswish_value(float x) { return std::fmin(std::fmax(x + 3, 0.0f), 6.0f) * x / 6; }

int floor_tablegen_impl(QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset, floorf);
}
int ceil_tablegen_impl(QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset, ceilf);
}
int recip_tablegen_impl(QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset, recip_or_255);
}
int exp_tablegen_impl(QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset, expf);
}
int gelu_tablegen_impl(QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset, gelu_tanh_approx);
}
int hardswish_tablegen_impl(QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset, hardswish_value);
}
int leaky_relu_tablegen_impl(QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset,
                             Tensor const& alpha) {
  float const slope = value(alpha);
  return make_lut_from_function(out, stepsize, zero_offset, [=](float x) { return x >= 0 ? x : x * slope; });
}

void table_activation_ops() {
  op<floor_tablegen_impl>("Floor_TableGen");
  op<ceil_tablegen_impl>("Ceil_TableGen");
  op<recip_tablegen_impl>("Recip_TableGen");
  op<exp_tablegen_impl>("exp.tablegen");
  op<gelu_tablegen_impl>("gelu_TableGen");
  op<hardswish_tablegen_impl>("HardSwish_TableGen");
  op<leaky_relu_tablegen_impl>("LeakyRelu_TableGen");
}

namespace rules {

void table_activation_rules() {
  rule(1000, Op("TKA_ElementWiseFloor", "In"), ALWAYS, Op("Floor", "In"));
  rule(1000, Op("TKA_Gelu", "In"), ALWAYS, Op("gelu", "In"));
  rule(1000, Op("TKA_HardSwish", "In"), ALWAYS, Op("HardSwish", "In"));
  struct {
    char const *op, *generator;
  } const tables[] = {{"Floor", "Floor_TableGen"},
                      {"Ceiling", "Ceil_TableGen"},
                      {"Reciprocal", "Recip_TableGen"},
                      {"gelu", "gelu_TableGen"},
                      {"HardSwish", "HardSwish_TableGen"}};
  for (auto const& [name, generator] : tables)
    rule(2000, Op(name, "X"), DTYPE("X") == QUint8 && DTYPE("*") == QUint8, table_lookup("X", generator));

  Tree const leaky = Op("LeakyRelu", "X", "Alpha");
  Cond const one_slope =
      DIM("Alpha", 0) == 1 && DIM("Alpha", 1) == 1 && DIM("Alpha", 2) == 1 && DIM("Alpha", 3) == 1;
  rule(2001, Op("Quantize", leaky), ALWAYS, leaky);
  rule(2002, leaky, DTYPE("X") == QUint8, table_lookup("X", "LeakyRelu_TableGen", "Alpha"));
  rule(2002, leaky, !one_slope || DTYPE("X") != QUint8, Op("PRelu", "X", "Alpha"));
}

}  // namespace rules
