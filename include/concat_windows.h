// What a window on a "Concat" needs of it: often a few of its inputs only, or a part of one.
#pragma once
#include "include/rule_function.h"

namespace rules {

// The replacement for a "SlicePad_shape": one with the same result, which adds no padding only to cut it off
// again, and reads no more of a "Concat" than it needs; or an input of that, where it is all there is to
// read. The op itself where it is so already.
OpRef slicepad_over_concat(Replacement&, OpDef const&);

// The input of a "Concat" that is just this part of it, in the same encoding. Nothing where there is none, or
// x is something else.
std::optional<OpRef> input_that_is(Context, OpRef x, QuickShape const& start, QuickShape const& size);

}  // namespace rules
