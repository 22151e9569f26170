// Tells from a few figures of a graph whether the cut scheduler suits it better.
#pragma once
#include "src/seq/op_graph.h"

struct GraphProfile {
  // In bytes of fast memory.
  uint64_t avg_layer_size;    // what the ops of a definition write, on average
  uint64_t total_block_size;  // what all ops write
  uint64_t peak_tcm_usage;    // what is in use at a time, in a plain order
  // What vector ops write.
  double zel_output_share;
  uint64_t zel_read_bytes_per_op;  // anywhere, counted for each reader
};
// `op_def_count`: of the graph, before anything was removed.
GraphProfile measure_profile(DPOpGraph const&, size_t op_def_count);

// The order of the profile: by name, each source right before its first reader.
DPOrder plain_order(DPOpGraph const&);

// While `on_trial` is set, an answer counts only if it is as sure as the options ask, and then ends the
// trial; otherwise it is no.
bool select_by_graph_profile(DPOpGraph const&, uint32_t tcm_size, size_t op_def_count, bool& on_trial);
