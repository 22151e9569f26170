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
