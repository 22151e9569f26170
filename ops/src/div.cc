// Quotients of bytes: through a table where the divisor is one number, else in fixed point.
#include "internal_includes/ewise_rows.h"
#include "internal_includes/ewise_rules.h"
#include "internal_includes/lookup_table.h"
#include "internal_includes/real_op.h"
#include "kernels/elementwise.h"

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
  return make_lut_from_function(out, stepsize, offset, [by = value(divisor)](float x) { return x / by; });
}

// Of rows that take the same operands, the first counts.
static void rows_of_bytes() {
  using namespace cls;
  auto const row = []<class Out, class A, class B>(Out*, A*, B*) {
    op<q_div_opt<Out, A, B>>("Div.exe", SNAIL, uses_zel);
  };
  QuantUint8* const flat = nullptr;
  QuantUint8_TCM* const flat_tcm = nullptr;
  QUint8Crouton_TCM* const blocks_tcm = nullptr;
  auto const in_main_memory = [&]<class Blocks>(Blocks* blocks) {
    row(flat, blocks, flat);
    row(flat, flat, blocks);
    row(blocks, blocks, blocks);
    row(blocks, flat, flat);
    row(blocks, blocks, flat);
    row(blocks, flat, blocks);
  };
  QUint8Crouton* const blocks = nullptr;
  row(flat, flat, flat);
  in_main_memory(blocks);
  row(blocks_tcm, blocks_tcm, blocks_tcm);
  row(blocks_tcm, blocks_tcm, blocks);
  in_main_memory(static_cast<QUint8WideCrouton*>(nullptr));
  QUint8WideCrouton_TCM* const wide_tcm = nullptr;
  row(wide_tcm, wide_tcm, wide_tcm);
  row(flat, flat_tcm, flat);
  row(flat, flat, flat_tcm);
  row(flat_tcm, flat_tcm, flat_tcm);
  row(flat_tcm, flat_tcm, flat);
  row(flat_tcm, flat, flat_tcm);
}

void div_ops() {
  rows_of_bytes();
  auto const row = []<class T>() {
    op<q_div_opt<typename T::Out, typename T::A, typename T::B>>("Div.exe", SNAIL, uses_zel);
  };
  ewise::other_pairs<ewise::Bytes>("Div.exe", row);
  ewise::other_pairs<ewise::Wide>("Div.exe", row);
  op<div_tablegen_impl>("Div_TableGen");
}

namespace rules {

// Persisted, don't change: {whether the dividend is repeated, whether the divisor is}.
static OpRef div_broadcast_flags(Replacement& r, OpDef const& as, OpRef dividend, OpRef divisor) {
  auto const &a = r.outdef(dividend).max_sizes, &b = r.outdef(divisor).max_sizes;
  std::array<int32_t, 2> flags = {};
  for (int i = 0; i < 4; ++i) {
    flags[0] |= b[i] > a[i];
    flags[1] |= a[i] > b[i];
  }
  return r.graph.gen_Const_int32_vec(as, flags);
}

// Persisted, don't change: {exponent, mantissa} of the steps of the output in a quotient of 1, as
// mantissa * 2^(exponent - 31).
static OpRef div_scale_ratio(Replacement& r, OpDef const& as, OpRef dividend, OpRef divisor) {
  float const ratio = r.outdef(dividend).stepsize / r.outdef(divisor).stepsize / as.output.stepsize;
  int const exponent =
      ratio <= 1 || ratio != ratio ? 0 : int(std::bit_cast<uint32_t>(ratio) >> 23 & 255) - 126;
  double const mantissa = std::round(std::ldexp(double(ratio), 31 - exponent));
  int32_t const stored = mantissa >= 0x1p31 ? INT32_MAX : mantissa > 0 ? int32_t(mantissa) : 0;
  return r.graph.gen_Const_int32_vec(as, std::array<int32_t, 2>{exponent, stored});
}

void div_rules() {
  Tree const div = Op("Div", "A", "B");
  Cond const bytes = DTYPE("A") == QUint8 && DTYPE("B") == QUint8 && DTYPE("*") == QUint8;
  Cond const by_one_number = is_single("B") && same_shape("A", "*");
  rule(2000, div, bytes && by_one_number,
       Op("TableLookup", "A",
          shaped(gen_Shape(1, 1, 1, 256), Op("Div_TableGen", "B", gen_ConstScalar_f32(STEPSIZE("A")),
                                             gen_ConstScalar_i32(ZERO_OFFSET("A"))))));

  VtcmForm form = {
      .op = div, .data = {"A", "B"}, .by = {RunBy("Div.exe", 2)}, .when = on_codes(Ewise::div, "A", "B")};
  pull_in(4010, form);
  push_out(4010, form);
  push_out_beside_constants(4010, form);
  form.operands = form.result = flats;
  push_out(4020, form);

  rule(4102, div, on_codes(Ewise::div, "A", "B"),
       Op("Div.exe", "A", "B", CALL(div_broadcast_flags, "A", "B"), CALL(div_scale_ratio, "A", "B")));
}

}  // namespace rules
