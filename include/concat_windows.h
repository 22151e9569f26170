// What a window on a "Concat" needs of it: often a few of its inputs only, or a part of one.
#pragma once
#include "include/optimize.h"

namespace rules {

// The replacement for a "SlicePad_shape": a "SlicePad_shape_tmp" with the same result, which adds no padding
// only to cut it off again, and reads no more of a "Concat" than it needs. The op itself where it is so
// already.
OpRef slicepad_over_concat(Replacement&, OpDef const&);

}  // namespace rules
