// Every element between two limits that are operands.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule.h"
#include "internal_includes/real_op.h"

using cls::PlainFloat;

// A NaN stays one.
template <class T> struct clamp_operation {
  T low, high;
  // Both comparisons are false for a NaN, so it falls through to x. Writing this with minimum and
  // maximum could lose it.
  T operator()(T x) const { return low > x ? low : x > high ? high : x; }
};

template <class T, class Operation>
int clamp_impl(T& out, T const& in, T const& clip_min, T const& clip_max) {
  Operation const clamp = {value(clip_min), value(clip_max)};
  // Equal limits are refused as well. The negated form matters: `high <= low` would be false for a
  // NaN and let it pass.
  if (!(clamp.high > clamp.low)) {  // a NaN, too
    log_line("tarsine/ops/src/clamp:30:clamp: lo %f not < hi %f\n", clamp.low, clamp.high);
    return status::refused;
  }
  return same_extents(out, in) ? in_real_numbers(out, clamp, in) : status::error;
}

// The codes of the limits, in an encoding like that of what is clamped.
template <class T>
GraphStatus quantized_clamp_compute_minmax(T& out, PlainFloat const& clip_min, PlainFloat const& clip_max) {
  // The result is a pair along the depth, low before high, the order in which
  // quantized_clamp_qi16_impl reads it.
  auto const [b, h, w, d] = view_of(out).size;
  if (b != 1 || h != 1 || w != 1 || d != 2) {
    log_line(
        "tarsine/ops/src/q_clamp_opt:84:Error in quantized_clamp_compute_minmax got bad output dims "
        "[%zu,%zu,%zu,%zu]\n",
        size_t(b), size_t(h), size_t(w), size_t(d));
    return status::bad_shapes;
  }
  // Scale and zero are those of `out`, so the rule has to give it the encoding of the clamped
  // tensor. With a step of 0.5 and a zero of 3, the limit 1.5 becomes 1.5 * 2 + 3 = 6.
  auto const code = [&](float limit) {
    return kernels::to_int(limit * out.interface_scale_recip() + float(out.interface_offset()));
  };
  *view_of(out).template at<int32_t>({}) = code(value(clip_min));
  *view_of(out).template at<int32_t>({0, 0, 0, 1}) = code(value(clip_max));
  return 0;
}

template <class T, class Bounds>
GraphStatus quantized_clamp_qi16_impl(T& out, T const& in, Bounds const& bounds) {
  if (GraphStatus const s = pelk::check_dims(out, in)) {
    log_line(
        "tarsine/ops/src/q_clamp_opt:58:Error in quantized_clamp_qi16_impl input and output dims don't "
        "match!\n");
    return s;
  }
  std::array<int32_t, 2> limits;
  if (!record(bounds, limits)) return status::error;
  // The limits have 32 bits and may lie outside the codes: 40000 becomes 32767, which then limits
  // nothing.
  int16_t const low = kernels::saturate<int16_t>(limits[0]), high = kernels::saturate<int16_t>(limits[1]);
  // The lower limit is applied last and wins if it is above the upper one. Unlike in clamp_impl,
  // the order of the limits is not tested.
  return assign_codes(
      out, [=](int16_t x) { return std::max(std::min(x, high), low); }, in);
}

void clamp_ops() {
  using namespace cls;
  op<clamp_impl<Tensor, clamp_operation<float>>>("Clamp");
  op<clamp_impl<PlainFloat, clamp_operation<float>>>("Clamp", SNAIL);
  op<quantized_clamp_qi16_impl<QuantInt16, QuantInt32>>("Quantized_Clamp_qi16_impl", DEFAULT, uses_zel);
  op<quantized_clamp_qi16_impl<QuantInt16_TCM, QuantInt32_TCM>>("Quantized_Clamp_qi16_impl", DEFAULT,
                                                                uses_zel);
  op<quantized_clamp_compute_minmax<QuantInt32>>("Quantized_Clamp_qi16_compute");
  op<quantized_clamp_compute_minmax<QuantInt32_TCM>>("Quantized_Clamp_qi16_compute");
}

namespace rules {

void clamp_rules() {
  // Between tensors of one encoding the codes are clamped.
  Tree const bounds =
      shaped(gen_Shape(1, 1, 1, 2), encoded(QInt32, ZERO_OFFSET("Input"), STEPSIZE("Input"),
                                            Op("Quantized_Clamp_qi16_compute", "Min", "Max")));
  auto const is_flat_number = [](Ref x) { return DTYPE(x) == Float32 && RANK(x) == 4; };
  // One encoding for input and output is needed because the op compares and passes on bare codes.
  // The limits must be Float32, as the op that computes their codes takes them as PlainFloat.
  // Whatever does not match stays with "Clamp", which works in real numbers.
  rule(2000, Op("Clamp", "Input", "Min", "Max"),
       DTYPE("Input") == QInt16 && SAME_ENCODING("Input", "*") && is_flat_number("Min") &&
           is_flat_number("Max"),
       Op("Quantized_Clamp_qi16_impl", "Input", bounds));
}

}  // namespace rules
