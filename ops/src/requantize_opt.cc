// Signed codes of 16 bits into bytes, in fixed point.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_shapes.h"

using kernels::saturate;

namespace {

// x * factor / 2^15 and the offset, in 16 bits of which the last `shift` are a fraction.
struct Narrow {
  int32_t factor, offset, shift;

  uint8_t operator()(int16_t x) const {
    int32_t const product = std::min((x * factor + (1 << 14)) >> 15, INT16_MAX + 0);
    return saturate<uint8_t>(saturate<int16_t>(product + offset) >> shift);
  }
};

// As many bits for the fraction as the ratio of the step sizes leaves room for.
Narrow narrow(float ratio, int32_t offset) {
  int const shift = std::clamp(-1 - kernels::exponent_of(ratio * (1 - 0x1p-14f)), 0, 7);
  int32_t const half = (1 << shift) >> 1;
  return {saturate<int16_t>(int32_t(std::ldexp(ratio, 15 + shift) + 0.5f)),
          saturate<int16_t>((offset << shift) + half), shift};
}

}  // namespace

template <class Out, class In> int requantize_qi16_qu8(Out& out, In const& in) {
  float const from = in.interface_scale(), to = out.interface_scale(), ratio = from / to;
  if (!(2 * from <= to && ratio >= 0x1p-11f)) {
    log_line("tarsine/ops/src/requantize_opt:30:Requantize_qi16_to_qu8 got infeasible scaling parameters!");
    return status::bad_description;
  }
  if (view_of(out).size != view_of(in).size) return status::error;
  each(view_of(out), narrow(ratio, std::clamp(out.interface_offset(), 0, 255)), view_of(in));
  return 0;
}

void requantize_opt_ops() {
  using namespace cls;
  each_pair<OutIn<QuantUint8, QuantInt16>, OutIn<QuantUint8_TCM, QuantInt16_TCM>>([]<class Out, class In>() {
    op<requantize_qi16_qu8<Out, In>>("Requantize_qi16_to_qu8", DEFAULT, uses_zel);
  });
}

namespace rules {

void requantize_opt_rules() {
  Cond const in_range = STEPSIZE("In") * 2 <= STEPSIZE("*") && STEPSIZE("In") / STEPSIZE("*") >= 0x1p-11f;
  rule(4100, Op("Requantize", "In"),
       DTYPE("In") == QInt16 && DTYPE("*") == QUint8 && ZERO_OFFSET("In") == 0 && has_zero("*") && in_range,
       Op("Requantize_qi16_to_qu8", "In"));
}

}  // namespace rules
