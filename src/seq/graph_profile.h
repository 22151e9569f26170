// Tells from a few figures of a graph whether the cut scheduler suits it better.
#pragma once
#include "src/seq/op_graph.h"

// `op_def_count`: of the graph, before anything was removed. While `on_trial` is set, an answer counts only
// if it is as sure as the options ask, and then ends the trial; otherwise it is no.
bool select_by_graph_profile(DPOpGraph const&, uint32_t tcm_size, size_t op_def_count, bool& on_trial);
