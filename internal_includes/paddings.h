// What padding by a constant and by mirroring have in common while they are lowered.
#pragma once
#include "include/rule.h"

namespace rules {

// A constant with pairs {before, after} for the last axes becomes one for all four, of shape [1, 1, 4, 2].
// Negative amounts count as 0. Throws std::range_error for anything else.
OpRef paddings_from_pad_amount(Replacement&, OpDef const& as, OpRef amounts);

}  // namespace rules
