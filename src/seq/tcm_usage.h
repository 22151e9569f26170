// How much fast memory ops need that run in some order. Steps are places in it.
#pragma once
#include "src/seq/dp_graph.h"

// The first step that needs the memory of a cluster, and the last.
struct TcmLifetime {
  BlockCluster* cluster;
  uint32_t alloc_step, free_step;
  bool there_before = false;  // an op outside the order has left it there, so that it is held from the start
  bool there_behind = false;  // or one outside still reads it, and it is held until the end
};

// One for each cluster that the ops of the order write or read. What the edges across its ends don't spill is
// held beyond them only where `honour_spills` is set.
std::vector<TcmLifetime> build_tcm_lifetimes(DPOrder const&, bool honour_spills);

// The most that is in use at a step, as far as 32 bits go.
uint32_t peak_tcm(std::vector<TcmLifetime> const&, size_t steps);
inline uint32_t peak_tcm_of_order(DPOrder const& order, bool honour_spills = false) {
  return peak_tcm(build_tcm_lifetimes(order, honour_spills), order.size());
}

// Gives up data that is held once a step needs more than the limit: first what is held until the end, and
// then what is there from the start. Accounts it on the edges whose spill has been deferred. Returns whether
// any was held.
bool fit_into_tcm(std::vector<TcmLifetime> const&, size_t steps, uint32_t limit);
