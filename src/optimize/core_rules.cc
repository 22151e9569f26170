// Rules that belong to no family of ops.
#include <sstream>

#include "include/rule.h"
#include "src/graph/client_ops.h"

namespace rules {

namespace {

// Clients may give single numbers without extents, but implementations want them with four.
bool is_bare_number(Context c, OpRef x) { return c.outdef(x).rank == 0 && c.const_element(x, 0); }

bool has_bare_numbers(Context c, OpRef op) {
  return std::ranges::any_of(c.opdef(op).inputs, [&](OpRef x) { return is_bare_number(c, x); });
}
// Replaces each bare number by a constant with extents and keeps the other inputs. The new
// constants must have a rank above 0, or the rule would match its own result again.
OpRef give_extents(Replacement& r, OpDef const& op) {
  std::vector<OpRef> inputs = op.inputs;
  for (OpRef& x : inputs) {
    if (!is_bare_number(r, x)) continue;
    if (r.outdef(x).dtype == DType::Int32)
      x = r.graph.gen_Const_int32_vec(op, std::array{r.known_int(x, 0)});
    else
      x = r.graph.gen_Const_float_vec(op, std::array{r.getconst_float(x, 0)});
  }
  return r.gen_node(op.name, std::move(inputs), op);
}

void complete_numbers() {
  for (pelk::ClientOp const& op : pelk::client_ops()) {
    // One entry may hold several names separated by blanks, and each gets its own rule.
    std::istringstream names{std::string(op.names)};
    for (std::string name; names >> name;) rule(0, OpV(name), PRED(has_bare_numbers, "*"), give_extents);
  }
}

}  // namespace

void core_rules() {
  complete_numbers();

  // Holds for X of {1, 8, 8, 32} with B of {1, 1, 1, 32}: one number for each index of the last
  // axis.
  Cond const per_channel = RANK("B") == 4 && DIM("X", 3) == DIM("B", 3) && DIM("B", 2) == 1 &&
                           DIM("B", 1) == 1 && DIM("B", 0) == 1;
  rule(2000, Op("Add", "X", "B"), per_channel, Op("BiasAdd", "X", "B"));
  // Operands match by position, so the swapped order needs its own rule; both put X first.
  rule(2000, Op("Add", "B", "X"), per_channel, Op("BiasAdd", "X", "B"));

  // What a tensor looks like, as constants.
  rule(2100, Op("#ConstZeroOffsetOf", "X"), ALWAYS, gen_ConstScalar_i32(ZERO_OFFSET("X")));
  // These answers come from the output definition of X alone, so X need not be a constant.
  rule(2100, Op("#ConstZeroRankOf", "X"), ALWAYS, gen_ConstScalar_i32(INT(RANK("X"))));
  rule(2100, Op("#ConstStepsizeOf", "X"), ALWAYS, gen_ConstScalar_f32(STEPSIZE("X")));
  rule(2100, Op("#ConstDTypeOf", "X"), ALWAYS, gen_ConstScalar_i32(INT(DTYPE("X"))));
}

}  // namespace rules
