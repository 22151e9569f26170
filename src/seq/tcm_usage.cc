#include "src/seq/tcm_usage.h"

#include <unordered_map>

std::vector<TcmLifetime> build_tcm_lifetimes(DPOrder const& order, bool) {
  std::vector<TcmLifetime> lifetimes;
  std::unordered_map<BlockCluster const*, size_t> known;
  for (uint32_t step = 0; step < order.size(); ++step) {
    for (BlockCluster* const c : order[step]->out_clusters)
      if (known.emplace(c, lifetimes.size()).second)
        lifetimes.push_back({.cluster = c,
                             .bytes = c->bytes,
                             .alloc_step = step,
                             .free_step = step,
                             .early_step = step,
                             .late_step = step});
    for (Clusters const* const used : {&order[step]->out_clusters, &order[step]->in_clusters})
      for (BlockCluster const* const c : *used)
        if (auto const l = known.find(c); l != known.end())
          lifetimes[l->second].free_step = lifetimes[l->second].late_step = step;
  }
  return lifetimes;
}

uint32_t peak_tcm(std::vector<TcmLifetime> const& lifetimes, size_t steps) {
  std::vector<int64_t> change(steps + 1);
  for (TcmLifetime const& l : lifetimes) {
    change[l.early_step] += l.early_bytes;
    change[l.alloc_step] += int64_t(l.bytes) - l.early_bytes;
    change[l.free_step + 1] -= int64_t(l.bytes) - l.late_bytes;
    change[l.late_step + 1] -= l.late_bytes;
  }
  int64_t in_use = 0, peak = 0;
  for (int64_t const c : change) peak = std::max(peak, in_use += c);
  return saturated(uint64_t(peak));
}
