// What the rules of two-operand ops share. Their operands are called "A" and "B".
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

// Whether an operand spans the output along an axis, or is repeated along it. One that does neither is read
// at its first element.
inline Cond reaches(Ref x, int axis) { return DIM(x, axis) == DIM("*", axis) || DIM(x, axis) <= 1; }

// `split` for an op on elements, unless an operand does neither: pieces could not tell.
inline void split_elements(int priority, Tree const& op, int axis, Size size,
                           std::vector<char const*> const& operands, Cond when = ALWAYS) {
  std::vector<Cut> cuts;
  for (char const* const x : operands) {
    when = when && reaches(x, axis);
    cuts.push_back({x, SELECT(DIM(x, axis) <= 1, x, TYPICAL_SLICE(x, "I"))});
  }
  split(priority, op, axis, size, cuts, when);
}

// push_out for an op beside an operand that stays where it is, and is called "A" or "B" too.
inline void push_out_beside(int priority, VtcmForm form, Tree const& still) {
  bool const is_first = still.tag == Tag("A");
  form.op = with(form.op, still.tag, still);
  form.data = {is_first ? "B" : "A"};
  push_out(priority, form);
}
inline void push_out_beside_constants(int priority, VtcmForm const& form) {
  push_out_beside(priority, form, constant("A"));
  push_out_beside(priority, form, constant("B"));
}

}  // namespace rules
