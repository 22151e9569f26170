// Rules that belong to no family of ops.
#include "include/rule.h"

namespace rules {

void core_rules() {
  Cond const per_channel = RANK("B") == 4 && DIM("X", 3) == DIM("B", 3) && DIM("B", 2) == 1 &&
                           DIM("B", 1) == 1 && DIM("B", 0) == 1;
  rule(2000, Op("Add", "X", "B"), per_channel, Op("BiasAdd", "X", "B"));
  rule(2000, Op("Add", "B", "X"), per_channel, Op("BiasAdd", "X", "B"));

  // What a tensor looks like, as constants.
  rule(2100, Op("#ConstZeroOffsetOf", "X"), ALWAYS, gen_ConstScalar_i32(ZERO_OFFSET("X")));
  rule(2100, Op("#ConstZeroRankOf", "X"), ALWAYS, gen_ConstScalar_i32(INT(RANK("X"))));
  rule(2100, Op("#ConstStepsizeOf", "X"), ALWAYS, gen_ConstScalar_f32(STEPSIZE("X")));
  rule(2100, Op("#ConstDTypeOf", "X"), ALWAYS, gen_ConstScalar_i32(INT(DTYPE("X"))));
}

}  // namespace rules
