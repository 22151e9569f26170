// A model of the processor, to judge an order of ops: one thread issues them, and hands those for vectors and
// those that start transfers to the lane of their unit that is free first. It knows no memory.
#pragma once
#include "src/seq/dp_graph.h"

// When the last op of an order is done.
uint32_t estimate_lane_makespan(DPOrder const&);

// An order in which lanes wait as little as possible, chosen op by op.
DPOrder schedule_by_lane_model(DPOrder const&);

// Starts vector ops as soon as everything they read has been started. The others keep their order.
void hoist_zel_ops(DPOrder&);
