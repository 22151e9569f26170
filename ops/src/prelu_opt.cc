// Codes of 8 or 16 bits with a slope for each element, in fixed point: the factors are worked out while the
// graph is prepared.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/ewise_rules.h"
#include "kernels/activations.h"

using kernels::long_fixed_of, kernels::prelu_u8, kernels::prelu_u16_each;

namespace {

// `Lane` is how its factors are stored.
template <class Lane>
int by_factors(Tensor& out, Tensor const& in, Tensor const& alpha, Tensor const& params) {
  // Checks everything before the first write: `out` and `in` must agree in size, the slopes must
  // have 1 or the full size on each axis, and `params` must fill a Lane. Otherwise the result is
  // an error and `out` stays untouched.
  kernels::view const to = view_of(out), slopes = view_of(alpha);
  Lane lane;
  if (to.size != view_of(in).size || !record(params, lane)) return status::error;
  for (int i = 0; i < 4; ++i)
    if (slopes.size[i] != 1 && slopes.size[i] != to.size[i]) return status::error;
  each(to, lane, view_of(in), slopes);
  return 0;
}

}  // namespace

template <class T, class Alpha>
int prelu_opt_impl(T& out, T const& in, Alpha const& alpha, cls::Int32 const& params) {
  return by_factors<prelu_u8>(out, in, alpha, params);
}
template <class T, class Alpha>
int prelu_16b_opt_impl(T& out, T const& in, Alpha const& alpha, cls::Int32 const& params) {
  return by_factors<prelu_u16_each>(out, in, alpha, params);
}

void prelu_opt_ops() {
  using namespace cls;
  char const* const name = "prelu.opt";
  // The first class of a pair is that of the data, in and out, and the second that of the slopes.
  // These may therefore stay in main memory or in a flat layout while the data is elsewhere.
  each_pair<OutIn<QuantUint8, QuantUint8>, OutIn<QuantUint8_TCM, QuantUint8>,
            OutIn<QuantUint8_TCM, QuantUint8_TCM>, OutIn<QuantUint8, QuantUint8_TCM>,
            OutIn<QUint8Crouton, QUint8Crouton>, OutIn<QUint8Crouton_TCM, QUint8Crouton>,
            OutIn<QUint8Crouton, QUint8Crouton_TCM>, OutIn<QUint8Crouton_TCM, QUint8Crouton_TCM>,
            OutIn<QUint8Crouton_TCM, QuantUint8>, OutIn<QUint8Crouton, QuantUint8>,
            OutIn<QUint8WideCrouton, QUint8WideCrouton>, OutIn<QUint8WideCrouton_TCM, QUint8WideCrouton>,
            OutIn<QUint8WideCrouton, QUint8WideCrouton_TCM>,
            OutIn<QUint8WideCrouton_TCM, QUint8WideCrouton_TCM>, OutIn<QUint8WideCrouton_TCM, QuantUint8>,
            OutIn<QUint8WideCrouton, QuantUint8>>(
      [=]<class T, class Alpha>() { op<prelu_opt_impl<T, Alpha>>(name, DEFAULT, uses_zel); });

  constexpr float alike = 0x1p22f;  // data and slopes
  op<prelu_16b_opt_impl<QuantUint16, QuantUint16>>(name, alike, uses_zel);
  op<prelu_16b_opt_impl<QUint16Crouton, QUint16Crouton>>(name, alike, uses_zel);
  op<prelu_16b_opt_impl<QUint16Crouton, QUint16Crouton_TCM>>(name, DEFAULT, uses_zel);
  op<prelu_16b_opt_impl<QUint16Crouton_TCM, QUint16Crouton>>(name, DEFAULT, uses_zel);
  op<prelu_16b_opt_impl<QUint16Crouton_TCM, QUint16Crouton_TCM>>(name, alike, uses_zel);
  op<prelu_16b_opt_impl<QUint16Crouton, QuantUint16>>(name, DEFAULT, uses_zel);
  op<prelu_16b_opt_impl<QUint16Crouton_TCM, QuantUint16>>(name, DEFAULT, uses_zel);
}

namespace rules {

namespace {

OpRef factors_of_bytes(Replacement& r, OpDef const& as, OpRef in, OpRef alpha) {
  OutputDef const &x = r.outdef(in), &slope = r.outdef(alpha), &out = as.output;
  float const ratio = x.stepsize / out.stepsize;
  auto const [above_shift, above] = long_fixed_of(ratio);
  // Slopes are codes too, so their step size joins the factor. With steps of 0.5 for the input,
  // 0.25 for the result and 0.01 for the slopes, the factors are 2 and 0.02: an input 10 codes
  // below zero with a slope code 50 above its zero gives -10 * 50 * 0.02 = -10 codes.
  auto const [below_shift, below] = long_fixed_of(slope.stepsize * ratio);
  prelu_u8 const lane = {.above = above,
                         .below = below,
                         .above_shift = above_shift,
                         .below_shift = below_shift,
                         .zero_in = x.zero_offset,
                         .zero_out = out.zero_offset,
                         .zero_slope = slope.zero_offset};
  // The struct travels as seven plain integers, and by_factors reads them back into the same type.
  // A field more or less changes the count here, or bit_cast won't compile.
  return r.graph.gen_Const_int32_vec(as, std::bit_cast<std::array<int32_t, 7>>(lane));
}

OpRef factors_of_words(Replacement& r, OpDef const& as, OpRef in, OpRef alpha) {
  OutputDef const &x = r.outdef(in), &slope = r.outdef(alpha), &out = as.output;
  auto const [shift, above] = long_fixed_of(x.stepsize / out.stepsize);
  // Eighths of a code of the result have to be below 1 for each step of the product.
  constexpr float most = 1 - 0x1p-12f;
  // With equal steps for input and result and 2^-14 for the slopes, this is 2^-11 of the result's
  // step, and the factor becomes 2^20. A slope step of 0.125 would already give 1, which is over
  // the limit.
  float const eighths = float(8.0 * x.stepsize * slope.stepsize);
  // The largest factor allowed, 2^31 - 2^19. It remains in place when the scaling is infeasible:
  // that is logged, and the rewrite still goes ahead with this cap.
  uint32_t below = uint32_t(most * 0x1p31f);
  if (eighths > out.stepsize * most)
    log_line("tarsine/ops/src/prelu_opt_16b:57:Prelu scaling is infeasible");
  else
    below = std::min(kernels::to_uint(eighths / out.stepsize * 0x1p31f), uint32_t(INT32_MAX));
  // Unlike the lane for bytes, this one has a single shift for both factors, and it takes nine
  // integers. by_factors must read it back as prelu_u16_each, which the registered 16-bit classes
  // see to.
  prelu_u16_each const lane(above, int32_t(below), shift, x.zero_offset, out.zero_offset, slope.zero_offset);
  return r.graph.gen_Const_int32_vec(as, std::bit_cast<std::array<int32_t, 9>>(lane));
}

}  // namespace

void prelu_opt_rules() {
  // All three tensors need the same type, because the kernels are registered for slopes as wide as
  // the data. The factors apply to distances from the zero offsets, so 0 has to have a code in
  // each encoding.
  auto const all = [](DType type) {
    return DTYPE("In") == type && DTYPE("Alpha") == type && DTYPE("*") == type && same_shape("In", "*") &&
           has_zero("In") && has_zero("Alpha") && has_zero("*") &&
           on_every_axis([](int axis) { return reaches("Alpha", axis); });
  };
  Tree const prelu = Op("PRelu", "In", "Alpha");
  rule(2012, prelu, all(QUint8), Op("prelu.opt", "In", "Alpha", CALL(factors_of_bytes, "In", "Alpha")));
  // Slopes that differ at most by channel are left for FastPRelu, whose rule comes later: an Alpha
  // of 1x1x1x64 stays a PRelu here, while one of 1x8x1x64 is taken.
  rule(2012, prelu, all(QUInt16) && (DIM("Alpha", 1) > 1 || DIM("Alpha", 2) > 1),
       Op("prelu.opt", "In", "Alpha", CALL(factors_of_words, "In", "Alpha")));
  // The parameters hold step sizes and offsets of the data, the slopes and the result, so none of
  // these encodings may change afterwards.
  fixed_encoding({"prelu.opt"});

  // Just In is named as data. Kernels with the data in VTCM and the slopes outside it are
  // registered above, so Alpha needn't follow.
  runs_on_croutons_in_vtcm({.op = Op("prelu.opt", "In", "Alpha", "params"), .data = {"In"}});
}

}  // namespace rules
