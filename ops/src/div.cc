// Quotients of bytes: through a table where the divisor is one number, else in fixed point.
#include "internal_includes/ewise_rows.h"
#include "internal_includes/ewise_rules.h"
#include "internal_includes/lookup_table.h"
#include "internal_includes/real_op.h"
#include "kernels/elementwise.h"

// The real quotient is (sa * (a - oa)) / (sb * (b - ob)), and dividing it by the output's scale
// gives steps, so all three scales fold into one ratio. With scales 0.5, 0.25 and 0.1 the ratio is
// 20: codes 10 and 4 above their offsets give 10 / 4 * 20 = 50 steps, which is 5.0.
static int divide(LayoutTensor& out, LayoutTensor const& a, LayoutTensor const& b) {
  float const ratio = a.interface_scale() * b.interface_scale_recip() * out.interface_scale_recip();
  kernels::q_div_b const quotient(ratio, a.interface_offset(), b.interface_offset(), out.interface_offset());
  return each_element(view_of(out), quotient, view_of(a), view_of(b));
}

// The constants are for other readers of stored graphs: here the tensors themselves tell.
template <class Out, class A, class B>
int q_div_opt(Out& out, A const& a, B const& b, cls::Int32 const& /*broadcast*/,
              cls::Int32 const& /*ratio*/) {
  return divide(out, a, b);
}

int div_tablegen_impl(cls::QuantUint8& out, Tensor const& divisor, Tensor const& stepsize,
                      Tensor const& offset) {
  // The divisor is read once, when the lambda is made, and each entry of the table then divides by
  // that copy.
  return make_lut_from_function(out, stepsize, offset, [by = value(divisor)](float x) { return x / by; });
}

template <class Out, class A, class B> static void quotient() {
  op<q_div_opt<Out, A, B>>("Div.exe", SNAIL, uses_zel);
}

template <class Blocks> static void quotients_of_blocks() {
  using Flat = cls::QuantUint8;
  // Each row has blocks in at least one place; flat throughout is registered by div_ops itself, as
  // it would otherwise come again with each kind of block.
  quotient<Flat, Blocks, Flat>();
  quotient<Flat, Flat, Blocks>();
  quotient<Blocks, Blocks, Blocks>();
  quotient<Blocks, Flat, Flat>();
  quotient<Blocks, Blocks, Flat>();
  quotient<Blocks, Flat, Blocks>();
}

void div_ops() {
  using namespace cls;
  // Of rows that take the same operands, the first counts.
  quotient<QuantUint8, QuantUint8, QuantUint8>();
  quotients_of_blocks<QUint8Crouton>();
  quotient<QUint8Crouton_TCM, QUint8Crouton_TCM, QUint8Crouton_TCM>();
  quotient<QUint8Crouton_TCM, QUint8Crouton_TCM, QUint8Crouton>();
  quotients_of_blocks<QUint8WideCrouton>();
  quotient<QUint8WideCrouton_TCM, QUint8WideCrouton_TCM, QUint8WideCrouton_TCM>();
  quotient<QuantUint8, QuantUint8_TCM, QuantUint8>();
  quotient<QuantUint8, QuantUint8, QuantUint8_TCM>();
  quotient<QuantUint8_TCM, QuantUint8_TCM, QuantUint8_TCM>();
  quotient<QuantUint8_TCM, QuantUint8_TCM, QuantUint8>();
  quotient<QuantUint8_TCM, QuantUint8, QuantUint8_TCM>();

  // Unpacks the three classes of a T for quotient; these rows come last, so that those written out
  // above take precedence.
  auto const row = []<class T>() { quotient<typename T::Out, typename T::A, typename T::B>(); };
  ewise::other_pairs<ewise::Bytes>("Div.exe", row);
  ewise::other_pairs<ewise::Wide>("Div.exe", row);
  op<div_tablegen_impl>("Div_TableGen");
}

namespace rules {

// Persisted, don't change: {whether the dividend is repeated, whether the divisor is}.
static OpRef div_broadcast_flags(Replacement& r, OpDef const& as, OpRef dividend, OpRef divisor) {
  auto const &a = r.outdef(dividend).max_sizes, &b = r.outdef(divisor).max_sizes;
  std::array<int32_t, 2> flags = {};
  // The flags gather over all four axes, and both can be set: sizes {1, 1, 8, 32} over {1, 8, 1,
  // 32} give {1, 1}, while {1, 8, 8, 32} over {1, 1, 1, 32} give {0, 1}.
  for (int i = 0; i < 4; ++i) {
    flags[0] |= b[i] > a[i];
    flags[1] |= a[i] > b[i];
  }
  return r.graph.gen_Const_int32_vec(as, flags);
}

// Persisted, don't change: {exponent, mantissa} of the steps of the output in a quotient of 1, as
// mantissa * 2^(exponent - 31).
static OpRef div_scale_ratio(Replacement& r, OpDef const& as, OpRef dividend, OpRef divisor) {
  // The same ratio as in divide, but from the stepsizes in the graph. For 20, exponent 5 goes with
  // mantissa 1342177280, since 1342177280 * 2^-26 = 20.
  auto const [exponent, mantissa] =
      kernels::long_fixed_of(r.outdef(dividend).stepsize / r.outdef(divisor).stepsize / as.output.stepsize);
  return r.graph.gen_Const_int32_vec(as, std::array<int32_t, 2>{exponent, mantissa});
}

void div_rules() {
  Tree const div = Op("Div", "A", "B");
  Cond const bytes = DTYPE("A") == QUint8 && DTYPE("B") == QUint8 && DTYPE("*") == QUint8;
  Cond const by_one_number = is_single("B") && same_shape("A", "*");
  // A table indexed by the dividend's code suffices only if the divisor is the same for every
  // element and the output has the dividend's shape. The divisor and the encoding of A arrive in
  // the order in which div_tablegen_impl takes them.
  rule(2000, div, bytes && by_one_number, through_table("A", Op("Div_TableGen", "B", encoding_of("A"))));

  VtcmForm const form = {
      .op = div, .data = {"A", "B"}, .by = {RunBy("Div.exe", 2)}, .when = on_codes(Ewise::div, "A", "B")};
  runs_in_vtcm(form);
  push_out_beside_constants(4010, form);

  // The two constants fill the last operands of q_div_opt, flags before ratio; the order has to
  // stay the same on both sides.
  rule(4102, div, on_codes(Ewise::div, "A", "B"),
       Op("Div.exe", "A", "B", CALL(div_broadcast_flags, "A", "B"), CALL(div_scale_ratio, "A", "B")));
}

}  // namespace rules
