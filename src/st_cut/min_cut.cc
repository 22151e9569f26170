// Minimum cuts.
//
// What must run first and what must run last is marked along the order, and only the open nodes between them
// need a flow. Memory flows from the first ones to the last ones along the edges, and without limit against
// them. Flow is pushed towards where it can leave, and need not all get there: once no more can leave, the
// nodes from which a way still leads there run last.
//
// The flow is kept from cut to cut. Where it no longer adds up, nodes have something to supply or to take in,
// which is all that there is to do for the next cut.
#include "src/st_cut/regions.h"

namespace st_cut {

// False where a node would have to run both first and last.
bool MinCut::mark(std::span<uint32_t const> region, CutPoint const& point) {
  for (uint32_t const x : region) side_[x] = open;
  side_[point.node] = first;
  for (uint32_t const x : point.entries) side_[x] = first;
  for (size_t i = region.size(); i--;)
    if (side_[region[i]] == first)
      for (CutGraph::Arc const a : graph_.in[region[i]])
        if (side_[a.node]) side_[a.node] = first;
  bool possible = true;
  auto const mark_last = [&](uint32_t x) {
    possible &= side_[x] != first;
    if (side_[x]) side_[x] = last;
  };
  for (uint32_t const x : point.exits) mark_last(x);
  for (CutGraph::Arc const a : graph_.out[point.node]) mark_last(a.node);
  for (uint32_t const x : region)
    if (side_[x] == last)
      for (CutGraph::Arc const a : graph_.out[x]) mark_last(a.node);
  return possible;
}

void MinCut::prepare(std::span<uint32_t const> region) {
  open_.clear();
  for (uint32_t const x : region) {
    if (side_[x] != open) continue;
    open_.push_back(x);
    auto const flow = [&](CutGraph::Arc a) {
      if (side_[a.node] != open) residual_[a.edge] = 0;
      return graph_.capacities[a.edge] - residual_[a.edge];
    };
    int64_t balance = 0;
    for (CutGraph::Arc const a : graph_.in[x]) balance += flow(a);
    for (CutGraph::Arc const a : graph_.out[x]) balance -= flow(a);
    supply_[x] = std::max<int64_t>(balance, 0);
    demand_[x] = std::max<int64_t>(-balance, 0);
  }
}

// Finds how far every open node is from where flow can leave. Those that can't get there run first and are
// open no more. Whether any that is left has a supply.
bool MinCut::relabel() {
  Stopwatch const time(effort_.relevel_cycles);
  reached_.clear();
  active_.clear();
  for (uint32_t const x : open_) {
    distance_[x] = demand_[x] ? nearest : unreached;
    if (demand_[x]) reached_.push_back(x);
  }
  for (size_t i = 0; i < reached_.size(); ++i) {
    uint32_t const x = reached_[i];
    if (supply_[x]) active_.push_back(x);
    auto const reach = [&](uint32_t y) {
      distance_[y] = distance_[x] + 1;
      reached_.push_back(y);
    };
    for (CutGraph::Arc const a : graph_.out[x])
      if (distance_[a.node] == unreached) reach(a.node);
    for (CutGraph::Arc const a : graph_.in[x])
      if (distance_[a.node] == unreached && residual_[a.edge] > 0) reach(a.node);
    effort_.work += graph_.out[x].size() + graph_.in[x].size();
  }
  for (uint32_t const x : open_)
    if (distance_[x] == unreached) distance_[x] = closed;
  open_.swap(reached_);
  return !active_.empty();
}

// Pushes each supply closer, the farthest first, and then what that brought to others, for about as long as
// another search would take.
void MinCut::push() {
  Stopwatch const time(effort_.flow_cycles);
  std::reverse(active_.begin(), active_.end());
  size_t const supplies = active_.size();
  uint64_t const enough = effort_.work + 4 * open_.size();
  uint32_t const farthest = distance_[open_.back()];
  for (size_t i = 0; i < active_.size() && (i < supplies || effort_.work < enough); ++i) {
    uint32_t const x = active_[i];
    int64_t const leaves = std::min(supply_[x], demand_[x]);
    supply_[x] -= leaves;
    demand_[x] -= leaves;
    while (supply_[x] && distance_[x] <= farthest) push_from(x);
  }
}

// Where something stays, the node has no way left at its distance, and moves away.
void MinCut::push_from(uint32_t x) {
  int64_t left = supply_[x];
  uint32_t next = closed;
  auto const push = [&](CutGraph::Arc a, int64_t amount, int64_t direction) {
    if (amount <= 0) return;
    if (distance_[a.node] + 1 != distance_[x]) {
      next = std::min(next, distance_[a.node] + 1);
      return;
    }
    if (!supply_[a.node]) active_.push_back(a.node);
    left -= amount;
    supply_[a.node] += amount;
    residual_[a.edge] -= direction * amount;
  };
  for (CutGraph::Arc const a : graph_.out[x]) push(a, std::min(left, residual_[a.edge]), 1);
  for (CutGraph::Arc const a : graph_.in[x]) push(a, left, -1);
  supply_[x] = left;
  if (left) distance_[x] = next;
  effort_.work += graph_.out[x].size() + graph_.in[x].size();
}

uint32_t MinCut::run(std::span<uint32_t const> region, CutPoint const& point) {
  Stopwatch const time(effort_.cut_cycles);
  for (uint32_t const x : region_) side_[x] = outside;
  region_.assign(region.begin(), region.end());
  if (!mark(region, point)) mark(region, {point.node, {}, {}});
  prepare(region);
  while (relabel()) push();
  for (uint32_t const x : open_) {
    side_[x] = last;
    distance_[x] = closed;
  }
  return uint32_t(std::count_if(region_.begin(), region_.end(), [&](uint32_t x) { return runs_last(x); }));
}

}  // namespace st_cut
