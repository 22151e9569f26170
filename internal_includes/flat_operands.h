// Ops that are done best, or only, on flat tensors.
#pragma once
#include "include/rule.h"
#include "include/rule_families.h"

namespace rules {

// Makes these operands flat, at this priority. Until the next one the op has another name, which keeps the
// rule from matching its own result.
inline void reads_flat(int priority, Tree const& op, std::vector<Tag> const& operands, Cond when = ALWAYS) {
  Tree renamed = op;
  renamed.op = pelk::make_opname(std::string(op.op.view()) + ".flat");
  Tree flat = renamed;
  for (Tag const x : operands) flat = with(flat, x, through("ForceFormat_Flat", x));
  rule(priority, op, when, flat);
  rule(priority + 1, renamed, ALWAYS, op);
}

}  // namespace rules
