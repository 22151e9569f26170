// What a window on a "Concat" needs of it: often a few of its inputs only, or a part of one.
#pragma once
#include "include/optimize.h"

namespace rules {

// Where a node begins to be read, or how much of it.
using Extents = std::array<uint32_t, 8>;

struct ConcatLayout {
  uint32_t axis;
  std::vector<uint32_t> offsets;  // where each data input begins along the axis; at last, where all end
};
// Null where x is no "Concat", or its inputs don't add up. Worked out once.
ConcatLayout const* concat_layout(constraint_lib::Constraint const&, OpRef x);

// The smallest node that has all that is read of x, `size` elements from `start` on, and where it begins
// there.
struct Window {
  OpRef node;
  Extents start;
};
Window narrowed(Replacement&, OpRef x, Extents const& start, Extents const& size);

}  // namespace rules
