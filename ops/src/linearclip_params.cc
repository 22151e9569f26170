// The fixed-point numbers of "linearclip", and the rules that make such ops.
#include "include/log.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/linearclip.h"

using kernels::exponent_of, kernels::saturate, kernels::to_int;

namespace {

// What a code is multiplied by and what is added, in codes of the result; and the input's code of 0.
struct Line {
  float gain, offset;
  int32_t zero;

  // The exponent, once the gain is rounded to 15 bits and a sign.
  int exponent() const { return exponent_of(gain * (gain > 0 ? 1 - 63 * 0x1p-22f : 1 + 131 * 0x1p-23f)); }
};

constexpr float most_gain_of_words = 8192 - 5 * 0x1p-9f, most_gain_to_words = 2097120;

// (zero - x) * 2^t * mult + offset, with s further bits.
void bytes_to_bytes(LinearClipParams& p, Line line) {
  int e = line.exponent();
  if (e >= 8) {
    log_line("tarsine/ops/src/linearclip:133:scale too large for requant qu8->qu8: %.6f\n",
             double(line.gain));
    line.gain = line.gain > 0 ? 128.0f : -(128 - 131 * 0x1p-15f);
    e = 7;
  }
  int const s = e > 4 ? 0 : e > 1 ? 7 - e : 6;
  int const t = e > 1 ? 7 : std::max(e, -6) + 6;
  p.mult = to_int(std::ldexp(-line.gain, 15 + s - t));
  p.addend = int32_t(uint32_t(line.zero) << t);
  int32_t const offset = to_int(std::ldexp(line.offset, s));
  p.out_offset = saturate<int16_t>(offset);
  if (p.out_offset != offset) log_line("tarsine/ops/src/linearclip:155:can't represent output range");
  p.in_weight = int16_t(-1 * (1 << t));
  p.shift = s;
}

// (32767 - x) * mult + addend, with s further bits.
void words_to_bytes(LinearClipParams& p, Line line) {
  int e = line.exponent();
  if (e >= 1) {
    log_line("tarsine/ops/src/linearclip:514:can't do u16->u8 scaling with overall gain of %f\n",
             double(line.gain));
    line.gain = std::copysign(1.0f, line.gain);
    e = 0;
  }
  int const s = e <= -4 ? std::min(7, -1 - e) : 0;
  p.mult = saturate<int16_t>(to_int(std::ldexp(-line.gain, 15 + s)));
  int64_t const middle = (16384 + (32767 - int64_t(line.zero)) * p.mult) >> 15;
  p.addend = saturate<int32_t>(to_int(std::ldexp(line.offset, s)) - middle);
  p.shift = s;
}

// (x - 32768) * mult + addend + mult, with 3 further bits.
void words_to_words(LinearClipParams& p, Line line) {
  auto const report = [&](char const* text) { log_line(text, double(line.gain)); };
  if (std::abs(line.gain) >= most_gain_of_words)
    report("tarsine/ops/src/linearclip:230:scale too large for requant qu16->qu16: %.6f\n");
  p.mult = to_int(line.gain * 0x1p18f);
  p.addend = to_int(8 * line.offset + float(p.mult) * -0x1p-15f * float(line.zero));
  int32_t const sum = int32_t(uint32_t(p.mult) + uint32_t(p.addend));
  if ((p.mult < 0) == (p.addend < 0) && (sum < 0) != (p.mult < 0))
    report("tarsine/ops/src/linearclip:237:scale too large for requant qu16->qu16: %.6f\n");
}

// x * in_weight * mult + addend, with s + 1 further bits.
void bytes_to_words(LinearClipParams& p, Line line) {
  int e = std::max(0, exponent_of(line.gain * (1 + 65 * 0x1p-23f)));
  if (e >= 22) {
    log_line("tarsine/ops/src/linearclip:352:qu8->qu16 gain must be <= 2097120; %f too large\n",
             double(line.gain));
    line.gain = std::copysign(most_gain_to_words, line.gain);
    e = 21;
  }
  int const t = std::max(e - 15, 0);
  int s = std::max(15 - e, 0), r = e - 15;
  float offset = std::ldexp(line.offset, s + 1);
  if (std::abs(offset) > 0x1p30f - 64 && std::signbit(offset) != std::signbit(line.gain)) {
    ++r;
    --s;
    offset /= 2;
  }
  p.shift = s;
  p.mult = std::clamp(to_int(std::ldexp(std::abs(line.gain), 1 - r)), 0, 65535);
  p.in_weight = int16_t((line.gain >= 0 ? 1 : -1) * (1 << t));
  p.addend =
      int32_t(uint32_t(to_int(offset)) - uint32_t(p.mult) * uint32_t(p.in_weight) * uint32_t(line.zero));
}

}  // namespace

LinearClipParams linearclip_params(OutputDef const& out, OutputDef const& in, LinearClip const& wanted) {
  auto const [gain, bias, min, max] = wanted;
  LinearClipParams p = {};
  p.kind = uint16_t(uint32_t(out.dtype) + 256 * uint32_t(in.dtype));
  p.gain = gain;
  p.bias = bias;
  p.min = min;
  p.max = max;
  Line line = {in.stepsize * gain / out.stepsize, float(out.zero_offset), in.zero_offset};
  if (bias != 0) line.offset += bias / out.stepsize;

  bool const from_bytes = in.dtype == DType::QUint8, to_bytes = out.dtype == DType::QUint8;
  if ((!from_bytes && in.dtype != DType::QUInt16) || (!to_bytes && out.dtype != DType::QUInt16)) return p;
  if (from_bytes)
    (to_bytes ? bytes_to_bytes : bytes_to_words)(p, line);
  else
    (to_bytes ? words_to_bytes : words_to_words)(p, line);

  int32_t const most = to_bytes ? UINT8_MAX : UINT16_MAX;
  auto const code_of = [&](float x) {
    return std::clamp(to_int(x / out.stepsize + float(out.zero_offset)), 0, most);
  };
  p.clamp_lo = uint16_t(min > -INFINITY ? code_of(min) : 0);
  p.clamp_hi = uint16_t(max < INFINITY ? code_of(max) : most);
  if (p.clamp_lo > p.clamp_hi)
    log_line("tarsine/ops/src/linearclip:1429:unsupported situation for requant: %d->%d\n", int(in.dtype),
             int(out.dtype));
  return p;
}

bool has_linearclip(OutputDef const& out, OutputDef const& in, float gain) {
  bool const from_bytes = in.dtype == DType::QUint8, to_bytes = out.dtype == DType::QUint8;
  if ((!from_bytes && in.dtype != DType::QUInt16) || (!to_bytes && out.dtype != DType::QUInt16)) return false;
  Line const line = {in.stepsize * gain / out.stepsize, float(out.zero_offset), in.zero_offset};
  if (std::isnan(line.gain)) return true;  // as good as anything
  if (from_bytes && to_bytes) return line.exponent() < 8 && rules::has_zero(in) && rules::has_zero(out);
  if (from_bytes) {  // the largest result has 16 bits behind the point, where the gain is below 2
    float const ends[] = {0, -line.gain * float(line.zero), line.gain * float(UINT8_MAX - line.zero)};
    float const largest = line.offset + *std::ranges::max_element(ends);
    return std::abs(line.gain) <= most_gain_to_words && (largest < 32767 || std::abs(line.gain) > 2);
  }
  if (to_bytes) return line.exponent() < 1 && line.gain < 1 - 0x1p-16f;  // the last code times 1 saturates
  // What is added, for codes of which the middle or the first is 0, has 3 bits behind the point.
  constexpr double most = 0x1p28;
  double const of_first = line.offset - double(line.gain) * line.zero;
  return std::abs(line.gain) < most_gain_of_words && std::abs(of_first) < most &&
         std::abs(of_first + 32768.0 * line.gain) < most;
}

namespace rules {

void linearclip_rules() {
  auto const clip = [](Real gain, Real min, Real max) {
    auto const constant = [](Replacement& r, OpDef const& as, OpRef in, float gain, float min, float max) {
      LinearClipParams const p = linearclip_params(as.output, r.outdef(in), {gain, 0, min, max});
      return r.graph.gen_Const_int32_vec(as, std::bit_cast<std::array<int32_t, 10>>(p));
    };
    return Op("linearclip", "In", CALL(constant, "In", gain, min, max));
  };
  rule(4102, Op("Requantize", "In"), becomes_linearclip("In"), clip(1, -INFINITY, INFINITY));
  rule(4101, Op("ReluMinMax", "In", "Min", "Max"), clamp_becomes_linearclip("In"),
       clip(1, CONST_FLOAT("Min", 0), CONST_FLOAT("Max", 0)));

  // Nothing else negates codes: where the steps lie too far apart, they are changed afterwards. Codes of
  // which none is 0.0 become a power of 1.
  Tree const negative = Op("Neg", "In");
  rule(1000, negative, !has_zero("In"),
       Op("Power", "In", gen_ConstArr_f32(1.0f, 1), gen_ConstArr_f32(-1.0f, 1), gen_ConstArr_f32(0.0f, 1)));
  Cond const both_unsigned = has_unsigned_codes("In") && has_unsigned_codes("*");
  Int const last = INT(IF(DTYPE("In") == QUint8, UINT8_MAX, UINT16_MAX));
  rule(4100, negative, both_unsigned && !becomes_linearclip("In", -1),
       Op("Requantize", encoded(DTYPE("In"), last - ZERO_OFFSET("In"), STEPSIZE("In"), negative)));
  rule(4101, negative, both_unsigned, clip(-1, -INFINITY, INFINITY));
}

}  // namespace rules
