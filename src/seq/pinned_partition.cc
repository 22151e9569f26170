#include "src/seq/pinned_partition.h"

namespace {

// What a run costs depends on the one behind it. For each place, that is the last run of the best way there.
class PinnedPartition {
 public:
  PinnedPartition(std::vector<DPGroupNode*> const& groups, OpSetOrder const& order_of,
                  SequencerOptions const& options)
      : groups_(groups), order_of_(order_of), limit_(options.tcm_limit), best_(groups.size() + 1) {}

  std::optional<std::vector<GroupRun>> runs() {
    each_edge([](DPEdge& e) { e.spilled = true; });
    bool const found = find_ways();
    each_edge(reset);
    if (!found) return {};
    std::vector<GroupRun> all;
    for (size_t end = groups_.size(); end > 0; end = best_[end].begin)
      all.push_back(run(best_[end].begin, end));
    return all;
  }

 private:
  struct Way {
    int64_t cost = std::numeric_limits<int64_t>::max();  // in bytes that pass through main memory
    size_t begin = 0;                                    // of its last run
  };

  GroupRun run(size_t begin, size_t end) const { return {groups_.begin() + begin, groups_.begin() + end}; }
  template <class F> void each_edge(F f) const {
    for (DPGroupNode const* const g : groups_)
      for (DPOpNode const* const n : g->members) {
        for (auto const& [reader, edge] : n->successors) f(*edge);
        for (auto const& [producer, edge] : n->predecessors) f(*edge);
      }
  }
  static void reset(DPEdge& e) {
    e.keep();
    e.deferred.reset();
  }

  bool find_ways() {
    constexpr size_t most_work = 5'000'000;  // ops of all runs that are tried
    size_t work = 0;
    best_[0].cost = 0;
    for (size_t begin = 0; begin < groups_.size(); ++begin) {
      next_ = ops_of(run(best_[begin].begin, begin));
      next_in_order_ = order_of_(next_).order;
      for (size_t end = begin + 1; end <= groups_.size(); ++end) {
        DPOrder const ops = ops_of(run(begin, end));
        if ((work += ops.size() + next_.size()) > most_work) return false;
        std::optional<int64_t> const cost = cost_of(ops, end == begin + 1);
        if (!cost) break;
        if (best_[begin].cost + *cost < best_[end].cost) best_[end] = {best_[begin].cost + *cost, begin};
      }
    }
    return true;
  }

  // Of running these ops right before the next run. Nothing where they don't fit, though they may have to.
  std::optional<int64_t> cost_of(DPOrder const& ops, bool must_fit) const {
    each_edge_to_next(ops, [](DPOpNode const& n, DPEdge& e) {
      e.spilled = false;
      e.deferred = n.out_bytes;
    });
    std::vector<TcmLifetime> const lifetimes = order_of_(ops, true, true).lifetimes;
    std::vector<TcmLifetime> alone = lifetimes;
    for (TcmLifetime& l : alone) l.there_behind = false;
    std::optional<int64_t> cost;
    if (must_fit || peak_tcm(alone, ops.size()) <= limit_) {
      if (fit_into_tcm(lifetimes, ops.size(), limit_))
        fit_into_tcm(build_tcm_lifetimes(next_in_order_, true), next_.size(), limit_);
      cost = bytes_moved(ops);
    }
    each_edge_to_next(ops, [](DPOpNode const&, DPEdge& e) {
      reset(e);
      e.spilled = true;
    });
    return cost;
  }
  template <class F> void each_edge_to_next(DPOrder const& ops, F f) const {
    for (DPOpNode const* const n : ops)
      for (auto const& [reader, edge] : n->successors)
        if (contains(next_, reader)) f(*n, *edge);
  }
  static bool contains(DPOrder const& ops, DPOpNode* n) {
    return std::ranges::binary_search(ops, n, by_index());
  }

  // What the ops write for others and read from others; less what the next run finds in fast memory, since it
  // has been priced as if it found nothing.
  int64_t bytes_moved(DPOrder const& ops) const {
    int64_t bytes = 0;
    std::set<DPOpNode const*> read;
    for (DPOpNode const* const n : ops) {
      int64_t leaves = 0, missing_next = 0;
      bool read_next = false;
      for (auto const& [reader, edge] : n->successors) {
        if (contains(ops, reader)) continue;
        leaves = std::max(leaves, spilled_bytes(*n, *edge));
        if (!contains(next_, reader)) continue;
        read_next = true;
        missing_next = std::max(missing_next, spilled_bytes(*n, *edge));
      }
      bytes += leaves - (read_next ? n->out_bytes - missing_next : 0);
      for (auto const& [producer, edge] : n->predecessors)
        if (!contains(ops, producer) && read.insert(producer).second) bytes += producer->out_bytes;
    }
    return bytes;
  }
  static int64_t spilled_bytes(DPOpNode const& n, DPEdge const& e) {
    if (!e.spilled) return 0;
    int64_t bytes = e.spilled_clusters.empty() ? n.out_bytes : 0;
    for (BlockCluster const* const c : e.spilled_clusters) bytes += c->bytes;
    return bytes;
  }

  std::vector<DPGroupNode*> const& groups_;
  OpSetOrder const& order_of_;
  uint32_t const limit_;
  std::vector<Way> best_;         // by the number of groups
  DPOrder next_, next_in_order_;  // the ops of the run behind the one that is tried
};

}  // namespace

std::optional<std::vector<GroupRun>> pinned_partition(std::vector<DPGroupNode*> const& groups,
                                                      OpSetOrder const& order_of,
                                                      SequencerOptions const& options) {
  return PinnedPartition(groups, order_of, options).runs();
}
