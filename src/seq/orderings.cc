/*
 * Sorts nodes by parts of their number, or greedily by the bytes they read of clusters that ops
 * already placed read too. For the latter a ranking keeps the waiting nodes in a set, and after
 * each pick the clusters that enter or leave the count move their readers forward or back.
 */
#include "src/seq/orderings.h"

#include <unordered_map>

namespace {

uint16_t group_of(DPOpNode const* n) { return uint16_t(n->number); }
// A number of 0x500000002 has offset 5 and group 2.
uint16_t offset_of(DPOpNode const* n) { return uint16_t(n->number >> 32); }

// How much each node that is left reads of some clusters, and which one is next.
class OverlapRanking {
 public:
  OverlapRanking(DPOrder const& nodes, bool by_group) {
    for (uint32_t i = 0; i < nodes.size(); ++i) {
      ranks_.push_back({by_group ? group_of(nodes[i]) : uint16_t(0), ~0ull, i});
      for (BlockCluster* const c : nodes[i]->in_clusters) readers_[c].push_back(i);
    }
    left_.insert(ranks_.begin(), ranks_.end());
  }
  uint32_t take_first() {
    uint32_t const place = left_.begin()->place;
    left_.erase(left_.begin());
    return place;
  }
  // Ranks are keys of the set, so one has to be taken out before it changes. Nodes already placed
  // don't go back in. Adding the negated size wraps round to a subtraction: entering clusters of
  // 256 and 64 bytes lower not_read by 320, which brings the node forward.
  void count(BlockCluster const& c, bool in) {
    for (uint32_t const i : readers_.at(&c)) {
      bool const waits = left_.erase(ranks_[i]);
      ranks_[i].not_read += in ? -uint64_t(c.bytes) : uint64_t(c.bytes);
      if (waits) left_.insert(ranks_[i]);
    }
  }

 private:
  // Compared field by field. The place differs for each node, so the set never takes two ranks for
  // the same.
  struct Rank {
    uint16_t group;
    uint64_t not_read;  // counts down from the highest number
    uint32_t place;
    auto operator<=>(Rank const&) const = default;
  };
  std::vector<Rank> ranks_;
  std::set<Rank> left_;
  std::unordered_map<BlockCluster const*, std::vector<uint32_t>> readers_;
};

void sort_nodes_by_overlap(DPOrder& nodes, bool with_all_before, bool by_group) {
  if (nodes.size() < 2) return;
  // Equal ranks are settled by place, so this makes the lower number win.
  sort_nodes_by_name_int(nodes);
  OverlapRanking ranking(nodes, by_group);
  DPOrder sorted;
  Clusters counted;
  while (sorted.size() < nodes.size()) {
    DPOpNode* const n = sorted.emplace_back(nodes[ranking.take_first()]);
    Clusters entering, leaving;
    // Both lists must be sorted by index. With {A, B} counted and {B, C} read, C enters and A
    // leaves, and B needs no change.
    std::ranges::set_difference(n->in_clusters, counted, std::back_inserter(entering), by_index());
    std::ranges::set_difference(counted, n->in_clusters, std::back_inserter(leaving), by_index());
    for (BlockCluster const* const c : entering) ranking.count(*c, true);
    if (with_all_before) {
      std::ranges::copy(entering, std::back_inserter(counted));
      std::ranges::sort(counted, by_index());
    } else {
      for (BlockCluster const* const c : leaving) ranking.count(*c, false);
      counted = n->in_clusters;
    }
  }
  nodes = std::move(sorted);
}

}  // namespace

void sort_nodes_by_name_int(DPOrder& nodes) { std::ranges::stable_sort(nodes, {}, &DPOpNode::number); }
void sort_nodes_offset_then_group(DPOrder& nodes) {
  std::ranges::stable_sort(nodes, {}, [](auto* n) { return std::pair(offset_of(n), group_of(n)); });
}
void sort_nodes_group_then_offset(DPOrder& nodes) {
  std::ranges::stable_sort(nodes, {}, [](auto* n) { return std::pair(group_of(n), offset_of(n)); });
}
void sort_nodes_overlap(DPOrder& nodes) { sort_nodes_by_overlap(nodes, false, false); }
void sort_nodes_overlap_all(DPOrder& nodes) { sort_nodes_by_overlap(nodes, true, false); }
void sort_nodes_group_then_overlap(DPOrder& nodes) { sort_nodes_by_overlap(nodes, false, true); }
