/*
 * Turns an order of ops into the span of steps for which each cluster occupies fast memory, and
 * sums those spans into the use at each step. The lifetimes come first; the peak and the fitting
 * both run over the same per-step differences made from them. While lifetimes are being built, a
 * field of the cluster itself holds its index in the list, so two builds over shared clusters must
 * not overlap.
 */
#include "src/seq/tcm_usage.h"

namespace {

// Whether data stays that ops outside the order have written, or read.
class HeldData {
 public:
  explicit HeldData(DPOrder const& order) {
    for (DPOpNode const* const n : order) inside_.insert(n);
  }
  bool comes_to(DPOpNode const& n, BlockCluster* c) const {
    return std::ranges::any_of(n.predecessors, [&](auto const& way) {
      return !inside_.count(way.first) &&
             std::ranges::binary_search(way.first->out_clusters, c, by_index()) && stays(*way.second, c);
    });
  }
  bool leaves(DPOpNode const& n, BlockCluster* c) const {
    return std::ranges::any_of(
        n.successors, [&](auto const& way) { return !inside_.count(way.first) && stays(*way.second, c); });
  }

 private:
  // An edge that isn't spilled keeps all its clusters. A spilled one with an empty set keeps none,
  // and one that names clusters keeps those it doesn't name.
  static bool stays(DPEdge const& e, BlockCluster* c) {
    return !e.spilled || (!e.spilled_clusters.empty() && !e.spilled_clusters.contains(c));
  }
  pelk::minObj::hashset<DPOpNode const*, false> inside_;
};

}  // namespace

std::vector<TcmLifetime> build_tcm_lifetimes(DPOrder const& order, bool honour_spills) {
  std::vector<TcmLifetime> all;
  for (uint32_t step = 0; step < order.size(); ++step)
    for (Clusters const* const used : {&order[step]->out_clusters, &order[step]->in_clusters})
      for (BlockCluster* const c : *used) {
        // ~0u means not met yet. Clusters have to come in with that value, and the loop before the
        // return restores it.
        if (c->lifetime == ~0u) {
          c->lifetime = uint32_t(all.size());
          all.push_back({c, step, step});
        }
        all[c->lifetime].free_step = step;
      }
  if (honour_spills) {
    HeldData const held(order);
    for (uint32_t step = 0; step < order.size(); ++step) {
      for (BlockCluster* const c : order[step]->in_clusters)
        all[c->lifetime].there_before |=
            all[c->lifetime].alloc_step == step && held.comes_to(*order[step], c);
      for (BlockCluster* const c : order[step]->out_clusters)
        all[c->lifetime].there_behind |= held.leaves(*order[step], c);
    }
  }
  for (TcmLifetime const& l : all) l.cluster->lifetime = ~0u;
  return all;
}

// By step, and once more behind the last one.
static std::vector<int64_t> changes(std::vector<TcmLifetime> const& lifetimes, size_t steps) {
  // A cluster of 100 bytes used in steps 1 to 2 adds 100 at entry 1 and takes it away at entry 3,
  // because its last step still needs it.
  std::vector<int64_t> change(steps + 1);
  for (TcmLifetime const& l : lifetimes) {
    change[l.there_before ? 0 : l.alloc_step] += l.cluster->bytes;
    change[l.there_behind ? steps : l.free_step + 1] -= l.cluster->bytes;
  }
  return change;
}

uint32_t peak_tcm(std::vector<TcmLifetime> const& lifetimes, size_t steps) {
  int64_t in_use = 0, peak = 0;
  for (int64_t const c : changes(lifetimes, steps)) peak = std::max(peak, in_use += c);
  return saturated(uint64_t(peak));
}

bool fit_into_tcm(std::vector<TcmLifetime> const& lifetimes, size_t steps, uint32_t limit) {
  std::vector<TcmLifetime> waiting, done;  // held before their first use, and after their last one
  for (TcmLifetime const& l : lifetimes) {
    if (l.there_before) waiting.push_back(l);
    if (l.there_behind) done.push_back(l);
  }
  if (waiting.empty() && done.empty()) return false;
  auto const by = [](uint32_t TcmLifetime::*step) {  // then the largest
    return [step](TcmLifetime const& l) { return std::pair(l.*step, ~l.cluster->bytes); };
  };
  std::ranges::stable_sort(waiting, {}, by(&TcmLifetime::alloc_step));
  std::ranges::stable_sort(done, {}, by(&TcmLifetime::free_step));

  std::vector<int64_t> change = changes(lifetimes, steps);
  int64_t in_use = 0;
  auto const give_up = [&](BlockCluster& c) {
    for (DPOpNode const* const writer : c.writers)
      for (auto const& [reader, edge] : writer->successors) edge->account_spill(c);
    in_use -= c.bytes;
  };
  auto first_done = done.begin();
  auto first_waiting = waiting.begin();
  for (uint32_t step = 0; step < steps; ++step) {
    in_use += change[step];
    while (first_waiting != waiting.end() && first_waiting->alloc_step <= step) ++first_waiting;
    // Sorted by last use, so the first entry that isn't over yet ends the loop. The release of
    // this data stands at entry `steps`, which is not reached here, so `change` needs no
    // correction.
    for (; in_use > limit && first_done != done.end() && first_done->free_step < step; ++first_done)
      give_up(*first_done->cluster);
    for (; in_use > limit && first_waiting != waiting.end(); ++first_waiting) {
      give_up(*first_waiting->cluster);
      // Its first use needs the memory again. Data given up at step 2 and first used at step 5
      // leaves `in_use` now and returns with entry 5, which is still ahead because `alloc_step` is
      // greater than `step`.
      change[first_waiting->alloc_step] += first_waiting->cluster->bytes;
    }
  }
  // Also where the use stays above the limit after everything possible was given up.
  return true;
}
