// (In * Scale + Shift) ^ Exponent.
#include "kernels/power.h"

#include "internal_includes/ewise_rules.h"
#include "internal_includes/lookup_table.h"
#include "internal_includes/real_op.h"

namespace {

// A parameter counts as one number if its size is 1 in all four axes. For a larger shape the
// result is empty, which keeps power() off the shortcuts that need a plain number.
std::optional<float> only_number(Tensor const& t) {
  if (view_of(t).size != coords{1, 1, 1, 1}) return std::nullopt;
  return value(t);
}

// Works for one number and for a whole array. run() first writes x * scale + shift to `out` and
// then raises `out` in place, so it needs no second buffer. Both forms have to keep to the same
// formula.
struct ScaledPower {
  kernels::to_the_power power;
  float scale, shift;
  float operator()(float x) const { return power(x * scale + shift); }
  friend void run(ScaledPower const& f, size_t n, float* out, float const* in) {
    kernels::run([s = f.scale, t = f.shift](float x) { return x * s + t; }, n, out, in);
    run(f.power, n, out, out);
  }
};

}  // namespace

// Parameters are repeated, and so is the base where they are larger.
static int power(Tensor& out, Tensor const& in, Tensor const& exponent, Tensor const& scale,
                 Tensor const& shift) {
  // An empty optional equals no number, so an Exponent with several elements fails the test for 1
  // below.
  auto const e = only_number(exponent), factor = only_number(scale), summand = only_number(shift);
  // Normalisations come as powers of 1.
  if (e == 1.0f)
    return in_real_numbers(
        out, [](float x, float scale, float shift) { return x * scale + shift; }, in, scale, shift);
  if (factor && summand) {
    // An exponent of 0, infinity or NaN is left to std::pow at the end, which defines results for
    // them, such as 1 for any number to the power of 0.
    if (e && std::isfinite(*e) && *e != 0)
      return in_real_numbers(out, ScaledPower{kernels::to_the_power(*e), *factor, *summand}, in);
    // One base, many exponents: In = 3, Scale = 2 and Shift = 1 give the base 7, and Exponent
    // takes the place of the input. For a larger In the 0 has no meaning, and the next test
    // rejects it. A base that is negative, 0, 1, infinite or NaN goes on to std::pow.
    float const base = only_number(in).value_or(0) * *factor + *summand;
    if (only_number(in) && base > 0 && base < INFINITY && base != 1)
      return in_real_numbers(out, kernels::powers_of(base), exponent);
  }
  auto const f = [](float x, float exponent, float scale, float shift) {
    return std::pow(x * scale + shift, exponent);
  };
  return in_real_numbers(out, f, in, exponent, scale, shift);
}
template <class Out, class P>
int power_impl(Out& out, Out const& in, P const& exponent, P const& scale, P const& shift) {
  return power(out, in, exponent, scale, shift);
}

int power_tablegen_impl(cls::QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset,
                        Tensor const& exponent, Tensor const& scale, Tensor const& shift) {
  // value() takes one number from each parameter, so the rule that asks for this table has to
  // require single ones.
  auto const f = [e = value(exponent), s = value(scale), t = value(shift)](float x) {
    return std::pow(x * s + t, e);
  };
  return make_lut_from_function(out, stepsize, zero_offset, f);
}

void power_ops() {
  using namespace cls;
  each_class<QuantUint8, QuantUint8_TCM, QUint8Crouton, QUint8WideCrouton, QUint8Crouton_TCM,
             QUint8WideCrouton_TCM, QuantUint16, QuantUint16_TCM, QUint16Crouton, QUint16Crouton_TCM>(
      []<class T>() { op<power_impl<T, PlainFloat>>("Power", SNAIL); });
  op<power_impl<QUint16Crouton_TCM, Tensor>>("Power", SNAIL);
  op<power_impl<Tensor, Tensor>>("Power");
  op<power_tablegen_impl>("Power_TableGen");
}

namespace rules {

void power_rules() {
  Trees const parameters = list("Exponent", "Scale", "Shift");
  Tree const power = Op("Power", "In", parameters);
  rule(1000, Op("TKA_ElementWisePower", "In", "Exponent"), ALWAYS, Op("Power", "In", "Exponent"));
  rule(1000, Op("TKA_ElementWisePower", "In", "Exponent", "Scale"), ALWAYS,
       Op("Power", "In", "Exponent", "Scale", gen_ConstArr_f32(0.0f, 1)));
  rule(1000, Op("TKA_ElementWisePower", "In", parameters), ALWAYS, power);
  // This completes the form with four operands, x being (x * 1 + 0), so the rules below need just
  // one pattern.
  rule(2000, Op("Power", "In", "Exponent"), ALWAYS,
       Op("Power", "In", "Exponent", gen_ConstArr_f32(1.0f, 1), gen_ConstArr_f32(0.0f, 1)));

  Tree const of_constants = Op("Power", "In", constant("Exponent"), constant("Scale"), constant("Shift"));
  Cond const single = is_single("Exponent") && is_single("Scale") && is_single("Shift");
  rule(2000, of_constants, DTYPE("In") == QUint8 && DTYPE("*") == QUint8 && single && same_shape("In", "*"),
       table_lookup("In", "Power_TableGen", parameters));
  // CONST_FLOAT looks at element 0 alone, so `single` must hold before the three numbers speak for
  // their whole tensors.
  rule(2001, of_constants,
       single && CONST_FLOAT("Exponent", 0) == 2.0f && CONST_FLOAT("Scale", 0) == 1.0f &&
           CONST_FLOAT("Shift", 0) == 0.0f,
       Op("Mul", "In", "In"));

  // A node that was pulled in no longer matches the pattern "Power". The next rule gives the name
  // back, since power_ops registers the kernels under "Power".
  pull_in(4010, {.op = power, .data = {"In"}, .name = "Power.tcm", .by = {"Power"}});
  rule(4011, Op("Power.tcm", "In", parameters), ALWAYS, power);
}

}  // namespace rules
