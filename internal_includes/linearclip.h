// Codes of 8 or 16 bits, scaled, shifted and clamped in fixed point: what becomes of most changes of
// encoding.
#pragma once
#include <cmath>

#include "include/rule.h"

// How, as integers that are worked out once. Persisted, don't change: it is a constant [1, 1, 1, 10] of
// Int32.
struct LinearClipParams {
  uint16_t kind, unused;  // the type of the result, and 256 times that of the input
  int32_t mult, addend;
  int16_t out_offset, in_weight;
  int32_t shift;
  uint16_t clamp_lo, clamp_hi;
  float gain, bias, min, max;  // what they were made from
};

struct LinearClip {
  float gain = 1, bias = 0;
  float min = -INFINITY, max = INFINITY;  // a NaN does not limit
};

// For out = clamp(in * gain + bias) in real numbers. What no record can describe is reported, and comes as
// near as it can.
LinearClipParams linearclip_params(OutputDef const& out, OutputDef const& in, LinearClip const&);

// Whether a record can describe it for unsigned codes: else they are changed one by one, as real numbers.
bool has_linearclip(OutputDef const& out, OutputDef const& in, float gain = 1);

namespace rules {
// Whether a "Requantize", or one behind another gain, will be one.
inline Cond becomes_linearclip(Ref in, float gain = 1) {
  return [=, out = Ref("*")](Context c) { return has_linearclip(c.outdef(out(c)), c.outdef(in(c)), gain); };
}
// The same of a "ReluMinMax".
inline Cond clamp_becomes_linearclip(Ref in) {
  Cond const limits_are_known = CONST_FLOAT("Min", 0) < CONST_FLOAT("Max", 0);
  return becomes_linearclip(in) && DTYPE(in) == QUInt16 && DTYPE("*") == QUInt16 && limits_are_known;
}
}  // namespace rules
