// Ops in groups, and groups in runs that fit into the fast memory together.
#pragma once
#include "src/seq/batches.h"
#include "src/seq/op_graph.h"

// Orders all ops but the sources with one of the algorithms from `layer` to `dp_pin`, and marks the edges
// whose data has to go through main memory in between.
BatchedOrder sequence_by_groups(DPOpGraph&, SequencerOptions const&);
