// The order from which the searches for cuts start.
#include <set>

#include "include/log.h"
#include "src/st_cut/st_cut.h"

namespace st_cut {

namespace {

// The frontier holds neighbours of what has been placed, in an order that is part of the result. Each pass
// places all new ones that are ready and don't allocate, and then one that does: the one farthest from the
// source. Those that wait for their turn stay; those that aren't ready come again.
class Presort {
 public:
  explicit Presort(Network const& n)
      : network_(n),
        successors_(n.size(), n.edges, &Edge::from, &Edge::to),
        missing_(n.size()),
        state_(n.size()) {
    Edges both_ways;
    both_ways.reserve(2 * n.edges.size());
    for (Edge const& e : n.edges) {
      missing_[e.to] += e.from != n.source;
      both_ways.push_back(e);
      both_ways.push_back({e.to, e.from});
    }
    neighbours_ = Neighbours(n.size(), both_ways, &Edge::from, &Edge::to);
    for (uint32_t const x : neighbours_[n.source]) push(x);
  }

  Nodes run() {
    for (int left = most; !frontier_.empty(); pass())
      if (--left < 0 || frontier_.size() > most) {
        log_line("tarsine/src/st_cut:2144:failed topological_presort. %d %zu\n\n", left, frontier_.size());
        return {};
      }
    return std::move(order_);
  }

 private:
  static constexpr int most = 1000000;
  enum State : uint8_t { unseen, in_frontier, placed };
  struct Waiting {  // ready, and allocates
    uint32_t level, place;
    bool operator<(Waiting const& o) const { return level != o.level ? level > o.level : place < o.place; }
  };

  void push(uint32_t x) {
    fresh_.push_back(uint32_t(frontier_.size()));
    frontier_.push_back(x);
  }
  Waiting waiting(uint32_t place) const { return {network_.levels[frontier_[place]], place}; }

  void place(uint32_t x) {
    if (state_[x] != placed) {
      if (!network_.is_terminal(x)) order_.push_back(x);
      if (x != network_.source)
        for (uint32_t const y : successors_[x]) --missing_[y];
    }
    state_[x] = placed;
    for (uint32_t const y : neighbours_[x])
      if (state_[y] == unseen) {
        push(y);
        state_[y] = in_frontier;
      }
  }

  // The last entry takes the place of the one that leaves.
  void take(uint32_t place) {
    uint32_t const last = uint32_t(frontier_.size() - 1);
    if (place != last) {
      if (waiting_.erase(waiting(last)))
        waiting_.insert({network_.levels[frontier_[last]], place});
      else
        fresh_.push_back(place);
    }
    frontier_[place] = frontier_[last];
    frontier_.pop_back();
  }

  void pass();

  Network const& network_;
  Neighbours successors_, neighbours_;
  Numbers missing_;  // predecessors that aren't placed
  std::vector<uint8_t> state_;
  Nodes frontier_;
  Numbers fresh_;  // places of entries that no pass has seen
  std::set<Waiting> waiting_;
  Nodes order_;
};

void Presort::pass() {
  Numbers seen;
  seen.swap(fresh_);
  std::sort(seen.begin(), seen.end());
  seen.erase(std::unique(seen.begin(), seen.end()), seen.end());
  while (!seen.empty() && seen.back() >= frontier_.size()) seen.pop_back();
  Numbers leaving;
  for (uint32_t const i : seen) {
    uint32_t const x = frontier_[i];
    if (missing_[x]) {
      state_[x] = unseen;
    } else if (network_.deltas[x] > 0) {
      waiting_.insert(waiting(i));
      continue;
    } else {
      place(x);
    }
    leaving.push_back(i);
  }
  uint32_t chosen = ~0u;
  if (!waiting_.empty()) {
    chosen = waiting_.extract(waiting_.begin()).value().place;
    leaving.insert(std::upper_bound(leaving.begin(), leaving.end(), chosen), chosen);
  }
  for (size_t k = leaving.size(); k--;) {
    if (leaving[k] == chosen) place(frontier_[chosen]);
    take(leaving[k]);
  }
}

}  // namespace

Nodes topological_presort(Network const& n) { return Presort(n).run(); }

}  // namespace st_cut
