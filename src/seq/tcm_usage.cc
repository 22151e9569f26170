#include "src/seq/tcm_usage.h"

namespace {

bool keeps(DPEdge const& e, BlockCluster* c) {
  return !e.spilled || (!e.spilled_clusters.empty() && !e.spilled_clusters.contains(c));
}

class LifetimeBuilder {
 public:
  LifetimeBuilder(DPOrder const& order, bool honour_spills) : order_(order), honour_spills_(honour_spills) {
    for (DPOpNode const* const n : order) inside_.insert(n);
    for (uint32_t step = 0; step < order.size(); ++step) add(*order[step], step);
  }
  std::vector<TcmLifetime> all;

 private:
  static constexpr uint32_t none = ~0u;

  void add(DPOpNode& n, uint32_t step) {
    for (auto const& [producer, edge] : n.predecessors)
      if (!inside_.count(producer) && fetched_.insert(producer)) fetch(*producer, *edge, step);
    for (BlockCluster* const c : n.out_clusters) {
      uint32_t l = find(n, c);
      if (l == none) l = add_lifetime(main_, c, step);
      all[l].free_step = step;
      if (honour_spills_ && is_held_outside(n, c)) all[l].held_by.push_back(&n);
    }
    for (BlockCluster* const c : n.in_clusters)
      if (uint32_t const l = find(n, c); l != none) all[l].free_step = step;
  }

  uint32_t add_lifetime(auto& by_cluster, BlockCluster* c, uint32_t step) {
    by_cluster[c] = uint32_t(all.size());
    all.push_back({c, step, step});
    return uint32_t(all.size() - 1);
  }

  // All that an op outside has written comes with its first reader. Where another one outside has written the
  // same memory, it is there twice, and each reader has its own.
  void fetch(DPOpNode& producer, DPEdge const& edge, uint32_t step) {
    Instances further;
    for (BlockCluster* const c : producer.out_clusters) {
      uint32_t const l = main_.count(c) ? add_lifetime(further, c, step) : add_lifetime(main_, c, step);
      if (honour_spills_ && keeps(edge, c)) all[l].held_for = &producer;
    }
    if (further.empty()) return;
    DPOrder readers = {&producer};
    pelk::minObj::hashset<DPOpNode const*, false> seen;
    while (!readers.empty()) {
      DPOpNode* const from = readers.back();
      readers.pop_back();
      for (auto const& [reader, way] : from->successors) {
        if (!inside_.count(reader) || !seen.insert(reader)) continue;
        bool concerned = false;
        for (auto const& [c, l] : further)
          if (std::ranges::binary_search(reader->in_clusters, c, by_index())) {
            instances_[reader][c] = l;
            concerned = true;
          }
        if (concerned) readers.push_back(reader);
      }
    }
  }

  bool is_held_outside(DPOpNode const& n, BlockCluster* c) const {
    return std::ranges::any_of(
        n.successors, [&](auto const& way) { return !inside_.count(way.first) && keeps(*way.second, c); });
  }

  uint32_t find(DPOpNode const& n, BlockCluster* c) const {
    if (!instances_.empty())
      if (auto const own = instances_.find(&n); own != instances_.end())
        if (auto const l = own->second.find(c); l != own->second.end()) return l->second;
    auto const* const known = main_.find(c);
    return known ? known->value : none;
  }

  using Instances = std::map<BlockCluster*, uint32_t, by_index>;
  DPOrder const& order_;
  bool const honour_spills_;
  pelk::minObj::hashset<DPOpNode const*, false> inside_, fetched_;
  pelk::minObj::hashmap<BlockCluster const*, uint32_t, false> main_;  // the lifetimes of most
  std::map<DPOpNode const*, Instances> instances_;                    // and of those that are there twice
};

}  // namespace

std::vector<TcmLifetime> build_tcm_lifetimes(DPOrder const& order, bool honour_spills) {
  return std::move(LifetimeBuilder(order, honour_spills).all);
}

uint32_t peak_tcm(std::vector<TcmLifetime> const& lifetimes, size_t steps) {
  std::vector<int64_t> change(steps + 1);
  for (TcmLifetime const& l : lifetimes) {
    change[l.held_for ? 0 : l.alloc_step] += l.cluster->bytes;
    change[l.held_by.empty() ? l.free_step + 1 : steps] -= l.cluster->bytes;
  }
  int64_t in_use = 0, peak = 0;
  for (int64_t const c : change) peak = std::max(peak, in_use += c);
  return saturated(uint64_t(peak));
}

TcmFit fit_into_tcm(std::vector<TcmLifetime> const& lifetimes, size_t steps, uint32_t limit,
                    bool may_end_early) {
  using Held = std::vector<TcmLifetime const*>;
  std::vector<int64_t> change(steps + 1);
  std::map<uint32_t, Held> used_last;  // held until the end, by their last use
  Held waiting;                        // there from the start, and not used yet
  for (TcmLifetime const& l : lifetimes) {
    change[l.held_for ? 0 : l.alloc_step] += l.cluster->bytes;
    change[l.held_by.empty() ? l.free_step + 1 : steps] -= l.cluster->bytes;
    if (l.held_for) waiting.push_back(&l);
    if (!l.held_by.empty()) used_last[l.free_step].push_back(&l);
  }
  bool const holds_any = !waiting.empty() || !used_last.empty();
  auto const larger = [](TcmLifetime const* a, TcmLifetime const* b) {
    return a->cluster->bytes > b->cluster->bytes;
  };
  std::ranges::stable_sort(waiting, larger);
  std::ranges::stable_sort(waiting, {}, &TcmLifetime::alloc_step);

  auto const account = [](DPOpNode const& writer, TcmLifetime const& l) {
    for (auto const& [reader, edge] : writer.successors) edge->account_spill(*l.cluster);
  };
  int64_t in_use = 0, peak = 0;
  Held done;
  size_t next_done = 0, next_waiting = 0;
  for (uint32_t step = 0; step < steps; ++step) {
    in_use += change[step];
    while (next_waiting < waiting.size() && waiting[next_waiting]->alloc_step <= step) ++next_waiting;
    for (; in_use > limit && may_end_early && next_done < done.size(); ++next_done) {
      for (DPOpNode const* const writer : done[next_done]->held_by) account(*writer, *done[next_done]);
      in_use -= done[next_done]->cluster->bytes;
    }
    for (; in_use > limit && next_waiting < waiting.size(); ++next_waiting) {
      TcmLifetime const& l = *waiting[next_waiting];
      account(*l.held_for, l);
      in_use -= l.cluster->bytes;
      change[l.alloc_step] += l.cluster->bytes;
    }
    peak = std::max(peak, in_use);
    if (auto const now = used_last.find(step); now != used_last.end()) {
      std::ranges::stable_sort(now->second, larger);
      done.insert(done.end(), now->second.begin(), now->second.end());
    }
  }
  return {saturated(uint64_t(peak)), holds_any};
}
