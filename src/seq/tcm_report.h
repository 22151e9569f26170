// What ops need of the fast memory, for messages and files.
#pragma once
#include "src/seq/op_graph.h"

struct LargestOp {
  DPOpNode const* node;  // null for a graph without ops
  uint64_t bytes;        // of the blocks that it reads or writes, each once
};
LargestOp check_single_op_tcm(DPOpGraph const&);

// Writes what is in use before, during and after each step of an order, and returns the most. Without a path,
// or where the file can't be written, it only returns that.
uint32_t write_tcm_usage_csv(DPOrder const&, char const* path);

// Prints what comes into the fast memory and what leaves it at each step, as the edges say, and returns the
// most that is in use. A row has the step, what happens, the step that has written the data, its bytes, what
// is in use then, and the most so far. Last come the steps whose data doesn't add up to nothing.
uint32_t print_tcm_phase_rows(DPOpGraph const&, DPOrder const&);

// The most that is in use at a step, block by block, with the ops that run in between.
uint32_t block_peak_tcm(DPOpGraph const&, DPOrder const&);
