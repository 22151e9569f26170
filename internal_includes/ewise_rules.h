// Conditions that the rules of two-operand ops share.
#pragma once
#include "include/rule_families.h"
#include "internal_includes/ewise_param.h"

namespace rules {

// Whether the matched op can do without real numbers.
inline Cond on_codes(Ewise op, Ref a, Ref b) {
  return [=, out = Ref("*")](Context c) {
    return runs_on_codes(op, c.outdef(out(c)), c.outdef(a(c)), c.outdef(b(c)));
  };
}

// Whether an operand spans the output along an axis, or is repeated along it.
inline Cond reaches(Ref x, int axis) { return DIM(x, axis) == DIM("*", axis) || DIM(x, axis) == 1; }

}  // namespace rules
