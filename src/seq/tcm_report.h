// What ops need of the fast memory, for messages and files.
#pragma once
#include "src/seq/op_graph.h"

struct LargestOp {
  DPOpNode const* node;  // null for a graph without ops
  uint64_t bytes;        // of the blocks that it reads or writes, each once
};
LargestOp check_single_op_tcm(DPOpGraph const&);

// The ops that run at a step, and what a table calls them.
struct TcmStep {
  pelk::string_tag_t name;
  std::vector<Op const*> ops;
};
// Writes what is in use before, during and after each step. Nothing where the file can't be written.
void write_tcm_usage_csv(fa::FancyAllocator&, std::vector<TcmStep> const&, char const* path);
// The same for an order, whose ops without a node run right before their readers.
void write_tcm_usage_csv(DPOpGraph const&, DPOrder const&, char const* path);
uint32_t block_peak_tcm(DPOpGraph const&, DPOrder const&);  // the most that is in use then

// Prints what comes into the fast memory and what leaves it at each step, as the edges say. A row has the
// step, what happens, the first step that has written the data, its bytes, what is in use then, and the most
// so far.
void print_tcm_phase_rows(DPOpGraph const&, DPOrder const&);
