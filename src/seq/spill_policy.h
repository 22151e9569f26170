// Which data leaves the fast memory while ops run in a given order.
#pragma once
#include "src/seq/op_graph.h"
#include "src/seq/options.h"

// Marks the edges over which it goes, as options.spill_mode says: whatever can be spilled, or only what has
// to be so that no step needs more than options.tcm_limit; with spill_stcut nothing. A step whose own op
// needs more keeps it.
void simulate_spills(DPOpGraph&, DPOrder const&, SequencerOptions const&);

// Whether what an op writes in fast memory may be spilled as a whole.
bool tcm_outputs_spillable(DPOpNode const&, fa::FancyAllocator&);
