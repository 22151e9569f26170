// How much fast memory ops need that run in some order. Steps are places in it.
#pragma once
#include "src/seq/dp_graph.h"

// When the memory of a cluster is taken and given back. All of it may be held for longer: from before the
// order begins, where an op outside has left it, or until it ends, where one outside still reads it.
struct TcmLifetime {
  BlockCluster* cluster;
  uint32_t alloc_step, free_step;  // the first that needs it, and the last
  DPOpNode* held_for = nullptr;    // outside, whose data is there from the start
  DPOrder held_by = {};            // those whose data is there until the end
};

// One for each cluster that the ops of the order write, or read from others. Where `honour_spills` is set,
// what the edges across its ends don't spill is held beyond them.
std::vector<TcmLifetime> build_tcm_lifetimes(DPOrder const&, bool honour_spills);

// The most that is in use at a step, as far as 32 bits go.
uint32_t peak_tcm(std::vector<TcmLifetime> const&, size_t steps);
inline uint32_t peak_tcm_of_order(DPOrder const& order, bool honour_spills = false) {
  return peak_tcm(build_tcm_lifetimes(order, honour_spills), order.size());
}

// The same where data that is held may go once a step needs more than the limit: first, if `may_end_early`,
// what is held until the end, and then what is there from the start. Accounts it on the edges whose spill has
// been deferred.
struct TcmFit {
  uint32_t peak;
  bool holds_any;  // counted before anything went
};
TcmFit fit_into_tcm(std::vector<TcmLifetime> const&, size_t steps, uint32_t limit, bool may_end_early);
