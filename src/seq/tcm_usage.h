// How much fast memory ops need that run in some order. Steps are places in it.
#pragma once
#include "src/seq/dp_graph.h"

// When the memory of a cluster is taken and given back. Part of it may be held for longer: from before the
// order begins, where an op outside has left it, or until it ends, where one outside still reads it.
struct TcmLifetime {
  BlockCluster* cluster;
  uint32_t bytes;
  uint32_t alloc_step, free_step;  // the first that needs it, and the last
  uint32_t early_step, late_step;
  uint32_t early_bytes = 0, late_bytes = 0;  // held from early_step, and until late_step
  DPOpNode* producer = nullptr;              // outside, of the early part
  DPOrder late_writers = {};                 // whose readers outside the late part is held for
};

// One for each cluster that the ops of the order write, or read from others. Where `honour_spills` is set,
// what the edges across its ends don't spill is held beyond them.
std::vector<TcmLifetime> build_tcm_lifetimes(DPOrder const&, bool honour_spills);

// The most that is in use at a step, as far as 32 bits go.
uint32_t peak_tcm(std::vector<TcmLifetime> const&, size_t steps);
inline uint32_t peak_tcm_of_order(DPOrder const& order) {
  return peak_tcm(build_tcm_lifetimes(order, false), order.size());
}
