// Makes a plan real: what has to run so that data can leave the fast memory where the edges say so.
#pragma once
#include "src/seq/op_graph.h"

// Moves ops that bring data into the fast memory, and those that only start transfers, to right before their
// first reader. What that one reads hasn't to be spilled then.
void sink_to_first_consumers(DPOpGraph const&, DPOrder&);

// Lets sources run again instead of spilling what they write, wherever that can be.
void rerun_sources(DPOpGraph&, DPOrder&);

// Appends the ops of the order to the graph's run list, with those that have no node. Where more bytes of
// fast memory are in use than the budget, it inserts spills and fills of what the edges say; without a
// budget, none. Each op then reads what its producer wrote.
GraphStatus write_run_list(DPOpGraph const&, DPOrder const&, std::optional<uint32_t> budget);
