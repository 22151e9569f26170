// Activations that exist as tables only: each is a function, worked out for all codes while the graph is
// prepared.
#include "internal_includes/ewise_rules.h"
#include "internal_includes/lookup_table.h"

using cls::QuantUint8;

// At 0, and at -0 which compares equal, the quotient would be infinite, so the table holds 255
// there.
static float recip_or_255(float x) { return x == 0 ? 255 : 1 / x; }

// Works out x / 2 * (1 + tanh(sqrt_2_over_pi * (x + cubic * x^3))) in double and rounds to float
// once, at the end. For x = 1 the argument of tanh is about 0.8336 and the result about 0.841.
static float gelu_tanh_approx(float number) {
  constexpr double cubic = 0.044715, sqrt_2_over_pi = 0.7978845608;  // tables depend on just these digits
  double const x = number;
  return float((std::tanh((cubic * x * x + 1) * (sqrt_2_over_pi * x)) + 1) * (0.5 * x));
}

// Gives 0 up to -3 and x from 3 on. Between them it is x * (x + 3) / 6, so -1 gives about -0.333.
static float hardswish_value(float x) { return std::fmin(std::fmax(x + 3, 0.0f), 6.0f) * x / 6; }

static float leaky_relu_value(float x, float alpha) { return x >= 0 ? x : x * alpha; }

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
  // The slope is read once and captured by value, so this one number serves all entries.
  auto const leaky_relu = [slope = value(alpha)](float x) { return leaky_relu_value(x, slope); };
  return make_lut_from_function(out, stepsize, zero_offset, leaky_relu);
}

void table_activation_ops() {
  // The rules below build their nodes by these strings, so a name changed here must change there
  // too.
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
  // The table rules match only the names on the right, so a TKA_ node gets a table only after this
  // renaming.
  rule(1000, Op("TKA_ElementWiseFloor", "In"), ALWAYS, Op("Floor", "In"));
  rule(1000, Op("TKA_Gelu", "In"), ALWAYS, Op("gelu", "In"));
  rule(1000, Op("TKA_HardSwish", "In"), ALWAYS, Op("HardSwish", "In"));

  // A table is indexed by a byte and yields a byte, so input and result must both be QUint8.
  Cond const bytes = DTYPE("X") == QUint8 && DTYPE("*") == QUint8;
  rule(2000, Op("Floor", "X"), bytes, table_lookup("X", "Floor_TableGen"));
  rule(2000, Op("Ceiling", "X"), bytes, table_lookup("X", "Ceil_TableGen"));
  rule(2000, Op("Reciprocal", "X"), bytes, table_lookup("X", "Recip_TableGen"));
  rule(2000, Op("gelu", "X"), bytes, table_lookup("X", "gelu_TableGen"));
  rule(2000, Op("HardSwish", "X"), bytes, table_lookup("X", "HardSwish_TableGen"));

  // A table knows one slope, and repeats nothing. The last rule is tried first, and takes all else.
  Tree const leaky = Op("LeakyRelu", "X", "Alpha");
  // The LeakyRelu takes the place of the Quantize behind it. This has to come before the rules at
  // 2002 replace the LeakyRelu, or the pattern would no longer be found.
  rule(2001, Op("Quantize", leaky), ALWAYS, leaky);
  Cond const by_table = bytes && same_shape("X", "*");
  // by_table says nothing about Alpha: that it is a single slope rests on the rule below having
  // been tried before. In the other order, byte data with 32 slopes would get a table made from
  // one of them.
  rule(2002, leaky, by_table, table_lookup("X", "LeakyRelu_TableGen", "Alpha"));
  rule(2002, leaky, !is_single("Alpha") || !by_table, Op("PRelu", "X", "Alpha"));
}

}  // namespace rules
