// The search for cuts in its plain form, which the fast one must equal: every question is answered anew, by
// looking at everything.
#pragma once
#include <algorithm>
#include <cstdlib>
#include <map>
#include <numeric>
#include <set>
#include <vector>

#include "include/fa_alloc.h"
#include "include/graph_options.h"
#include "src/st_cut/st_cut.h"

namespace st_cut {

// Divides the nodes into regions that run one after the other, cutting the most expensive one
// again and again. Regions form a list from 1, the first, to 2, an empty end; later ones are
// numbered as they are made. The network and the options are only referred to and must outlive the
// search.
class PlainSearch {
 public:
  // All nodes start in region 1, so presort can ask for levels before there are any regions.
  // Source and sink are in region 0, which keeps them out of every question about a region.
  PlainSearch(Network const& n, GraphOptions const& o, uint32_t tcm_size)
      : network_(n), edges_(n.edges), options_(o), tcm_size_(tcm_size), region_of_(n.size(), 1) {
    region_of_[n.source] = region_of_[n.sink] = 0;
  }
  // The best order of all, or the first one where that fits.
  Nodes run();

 private:
  using Set = std::set<uint32_t>;
  static constexpr uint32_t none = ~0u;
  struct Region {
    // Zero in the end region and in those merged away, which is how they are told from regions
    // that can be cut.
    uint32_t next, prev;
    Nodes nodes;
    std::vector<int64_t> sums;  // live memory behind each of them
    bool flat;                  // the cut in front
    uint32_t hint;              // the node at which it was made
  };

  bool in(uint32_t region, uint32_t x) const { return region_of_[x] == region; }
  // The longest ways inside a region, from its start or, backward, to its end.
  Nodes levels(uint32_t region, bool backward = false) const {
    // Levels start at 3, so a chain of three nodes gets 3, 4 and 5, and nodes outside the region
    // keep 3. Edges are gone through until nothing changes, which ends only because there are no
    // cycles.
    Nodes level(network_.size(), 3);
    for (bool changed = true; std::exchange(changed, false);)
      for (Edge const& e : edges_) {
        uint32_t const from = level[backward ? e.to : e.from];
        uint32_t& to = level[backward ? e.from : e.to];
        if (in(region, e.from) && in(region, e.to) && to <= from) {
          to = from + 1;
          changed = true;
        }
      }
    return level;
  }
  Nodes group_of(uint32_t x) const {
    for (Nodes const& group : network_.siblings)
      if (std::count(group.begin(), group.end(), x)) return group;
    return {};
  }
  // The highest sum of the deltas after any node. It starts at zero, so it is never negative.
  int64_t peak(Nodes const& order) const {
    int64_t live = 0, most = 0;
    for (uint32_t const x : order) most = std::max(most, live += network_.deltas[x]);
    return most;
  }

  Nodes presort() const;
  Nodes cut_schedule(Nodes const& start);
  uint32_t most_live() const;
  std::vector<int64_t> add_up(uint32_t region, Nodes const& order) const;
  uint32_t choose(uint32_t region, Nodes& entries, Nodes& exits);
  uint32_t deepest(uint32_t region) const;
  uint32_t any(uint32_t region) const {
    Nodes const& nodes = regions_[region].nodes;
    return nodes[rand() % nodes.size()];
  }
  bool min_cut(uint32_t region, uint32_t c, Nodes const& entries, Nodes const& exits, Set& last) const;
  bool is_flat(uint32_t region, Set const& last) const;
  void split(uint32_t region, size_t count, bool flat, uint32_t c);
  void merge_some_region();
  Nodes afterburn(uint32_t region) const;

  Network const& network_;
  Edges const& edges_;
  GraphOptions const& options_;
  uint32_t const tcm_size_;
  Nodes region_of_;
  std::vector<Region> regions_;
  Set excluded_;
};

// Puts nodes in order from a frontier of neighbours. Ready nodes that free memory or need none are
// placed at once. Of those that need more, one is placed in a round, the farthest from the start.
// Nodes that aren't ready leave the frontier and return when a neighbour is placed.
inline Nodes PlainSearch::presort() const {
  Nodes const level = levels(1);
  Nodes order, frontier;
  std::map<uint32_t, int> state;  // 1 in the frontier, 2 placed
  for (Edge const& e : edges_)
    if (e.from == network_.source) frontier.push_back(e.to);
  auto const is_ready = [&](uint32_t x) {
    return std::all_of(edges_.begin(), edges_.end(), [&](Edge const& e) {
      return e.to != x || e.from == network_.source || state[e.from] == 2;
    });
  };
  auto const place = [&](uint32_t x) {
    // The frontier may hold a node twice, for example if two edges lead to it from the source.
    // Only the first time adds it to the order.
    if (!network_.is_terminal(x) && state[x] != 2) order.push_back(x);
    state[x] = 2;
    for (Edge const& e : edges_)
      if (uint32_t const y = e.from == x ? e.to : e.from; (e.from == x || e.to == x) && !state[y]) {
        frontier.push_back(y);
        state[y] = 1;
      }
  };
  auto const take = [&](int i) {
    frontier[i] = frontier.back();
    frontier.pop_back();
  };
  while (!frontier.empty()) {
    std::vector<int> leaving;
    int best = -1;
    for (int i = 0, n = int(frontier.size()); i < n; ++i) {
      uint32_t const x = frontier[i];
      bool const ready = is_ready(x);
      if (ready && network_.deltas[x] > 0) {
        if (best < 0 || level[x] > level[frontier[best]]) best = i;
        continue;
      }
      leaving.push_back(i);
      if (ready)
        place(x);
      else
        state[x] = 0;
    }
    if (best >= 0) leaving.insert(std::upper_bound(leaving.begin(), leaving.end(), best), best);
    // From back to front, since take fills the gap with the last entry. Going forward would move
    // entries whose indices are still to come. The best one is put in by its index for the same
    // reason.
    for (size_t k = leaving.size(); k--;) {
      if (leaving[k] == best) place(frontier[best]);
      take(leaving[k]);
    }
  }
  return order;
}

// ---- Cuts

inline Nodes PlainSearch::run() {
  Nodes const start = presort();
  Nodes best = start;
  // The peak is in units and the limit in bytes, hence the factor. Where the first order is small
  // enough, no cut is tried.
  if (peak(start) * fa::unit_bytes <= int64_t(tcm_size_ * options_.sched_lower_threshold_ratio)) return best;
  for (uint32_t k = 0; k < options_.sched_full_retries; ++k) {
    // Seeds each try by its number, so the random choices repeat. How many numbers are drawn, and
    // in which order, is therefore part of the result that the fast search has to equal.
    srand(k + 1);
    Nodes const found = cut_schedule(start);
    // Only a lower peak replaces the best, so the earlier of two equal orders stays, and the first
    // order of all wins if no try improves on it.
    if (peak(found) < peak(best)) best = found;
    if (options_.sched_early_out &&
        peak(found) * fa::unit_bytes <= int64_t(tcm_size_ * options_.sched_threshold_ratio))
      break;
  }
  return best;
}

inline Nodes PlainSearch::cut_schedule(Nodes const& start) {
  // Region 0 is never used, so 0 can mean no region in the links. Region 1 takes all nodes and
  // region 2 stays empty.
  regions_ = {{}, {2, 0, start, {}, false, none}, {0, 1, {}, {}, false, none}};
  regions_[1].sums = add_up(1, start);
  // An earlier try has spread the nodes over its own regions, so they are brought back to the
  // first.
  for (uint32_t const x : start) region_of_[x] = 1;
  excluded_.clear();
  int64_t best_peak = uncuttable;
  for (uint32_t step = 0; step < options_.sched_regions; ++step) {
    uint32_t const r = most_live();
    Nodes entries, exits, order = regions_[r].nodes;
    uint32_t const c = choose(r, entries, exits);
    Set last;
    // Siblings on fixed sides can make a cut impossible. Then it is tried once more with only the
    // chosen node fixed. If all nodes end up on one side the step is used up, but that node is
    // excluded now and another one gets its turn.
    if (!min_cut(r, c, entries, exits, last)) min_cut(r, c, {}, {}, last);
    if (last.empty() || last.size() == order.size()) continue;
    // Moves the nodes behind the cut to the end and keeps the order within both parts: 5, 6, 7, 8
    // with 6 and 8 behind becomes 5, 7, 6, 8. Splitting relies on this.
    std::stable_partition(order.begin(), order.end(), [&](uint32_t x) { return !last.count(x); });
    regions_[r].sums = add_up(r, order);
    // A cut is dropped if the peak in its region is above that of the last one accepted, so the
    // bound can only fall.
    if (options_.sched_discard_bad_scoring_cuts) {
      int64_t const peak = *std::max_element(regions_[r].sums.begin(), regions_[r].sums.end());
      if (peak > best_peak) continue;
      best_peak = peak;
    }
    regions_[r].nodes = order;
    // The shape of the cut is judged while the region is still whole, as the levels it needs are
    // those of the undivided region.
    split(r, last.size(), is_flat(r, last), c);
    uint32_t const p = options_.sched_random_cut_removal;
    // With 0 or 1 nothing is merged and no random number is drawn. With 3, one cut in three is
    // followed by a merge.
    if (p > 1 && rand() % p == 0) merge_some_region();
  }
  Nodes order;
  // Follows the links and not the numbers, which tell only when a region was made.
  for (uint32_t r = 1; r != 2; r = regions_[r].next) {
    Nodes const nodes = options_.sched_afterburner ? afterburn(r) : regions_[r].nodes;
    order.insert(order.end(), nodes.begin(), nodes.end());
  }
  return order;
}

// The cost of a region is the sum of its live memory, counted four times where it is above the
// limit. With a limit of 10, sums of 8 and 12 cost 8 + 48 = 56. The lower number wins a tie.
inline uint32_t PlainSearch::most_live() const {
  int64_t const limit = int64_t(tcm_size_ * options_.sched_threshold_ratio) / fa::unit_bytes;
  uint32_t best = 0;
  int64_t most = 0;
  for (uint32_t r = 1; r < regions_.size(); ++r) {
    int64_t cost = 0;
    for (int64_t const live : regions_[r].sums) cost += live > limit ? 4 * live : live;
    if (regions_[r].next && (!best || cost > most)) {
      best = r;
      most = cost;
    }
  }
  return best;
}

// Starts from what all regions in front leave live, so the sums are those of the whole schedule.
// The order may be one that is only being tried. If 3 units are live, deltas of 2 and -1 give 5
// and 4.
inline std::vector<int64_t> PlainSearch::add_up(uint32_t region, Nodes const& order) const {
  int64_t live = 0;
  for (uint32_t r = regions_[region].prev; r; r = regions_[r].prev)
    for (uint32_t const x : regions_[r].nodes) live += network_.deltas[x];
  std::vector<int64_t> sums;
  for (uint32_t const x : order) sums.push_back(live += network_.deltas[x]);
  return sums;
}

// Picks the node to cut behind, and the siblings that must go before or after it. The siblings'
// places in their group decide on which side they go.
inline uint32_t PlainSearch::choose(uint32_t region, Nodes& entries, Nodes& exits) {
  // Of the cuts at the two ends of the region, the later one has the higher number. It decides
  // whether the choice goes on near the last one or starts from the deepest node.
  Region const& newer = regions_[std::max(region, regions_[region].next)];
  auto const small_group = [&](uint32_t x) {
    Nodes const g = group_of(x);
    return g.size() <= 59 ? g : Nodes();
  };
  auto const here = [&](Nodes group) {
    std::erase_if(group, [&](uint32_t x) { return !in(region, x); });
    return group;
  };
  // After a flat cut the search stays with the group in which that cut was made, if some of it is
  // in this region.
  Nodes list = newer.flat ? here(small_group(newer.hint)) : Nodes();
  uint32_t c = list.empty() ? deepest(region) : list[list.size() / 2];
  Nodes const group = small_group(c);
  list = here(group);
  // Behind a flat cut, takes the sibling farthest from both ends of the whole group that is here
  // and not yet tried. In a group of five the distances are 0, 1, 2, 1, 0, so the middle one comes
  // first.
  int64_t farthest = -1, end = int64_t(group.size()) - 1;
  for (int64_t k = 0; newer.flat && k <= end; ++k)
    if (in(region, group[k]) && !excluded_.count(group[k]) && std::min(k, end - k) > farthest) {
      farthest = std::min(k, end - k);
      c = group[k];
    }
  if (!newer.flat && !list.empty()) c = list[list.size() / 2];
  if (auto const at = std::find(list.begin(), list.end(), c); at != list.end()) {
    entries.assign(list.begin(), at);
    exits.assign(at + 1, list.end());
  }
  // Anything in the region will do when the choice has been tried before. It may again be a node
  // that is excluded, and inserting that twice does no harm.
  if (excluded_.count(c)) c = any(region);
  excluded_.insert(c);
  return c;
}

inline uint32_t PlainSearch::deepest(uint32_t region) const {
  Nodes const forward = levels(region), backward = levels(region, true);
  uint32_t best = none;
  int64_t most = 0, q = options_.sched_random_pick_ratio64;
  for (uint32_t const x : regions_[region].nodes) {
    if (!network_.is_op(x)) continue;
    int64_t const siblings = int64_t(group_of(x).size());
    // Highest for nodes far from both ends and with many siblings. For three in a chain, each
    // alone in its group, it is 2 * 4, 3 * 3 and 4 * 2, so the middle one wins. A node in no group
    // scores 0 and is never taken here.
    int64_t score = siblings > 60 ? 0 : (forward[x] - 1) * (backward[x] - 1) * siblings;
    // The ratio counts in parts of 64: with 32 a score grows by up to a half. A number is drawn
    // for excluded ops too, which keeps the sequence independent of what was tried.
    if (q) score += score * (rand() % (q + 1)) >> 6;
    if (score > most && !excluded_.count(x)) {
      most = score;
      best = x;
    }
  }
  return best == none ? any(region) : best;
}

// One shortest path after the other. False where all cuts go through something uncuttable.
inline bool PlainSearch::min_cut(uint32_t region, uint32_t c, Nodes const& entries, Nodes const& exits,
                                 Set& last) const {
  // The source stands for all that must come before the cut, the sink for all that must come
  // behind. What fills up first along the paths is the cheapest place to cut.
  uint32_t const s = network_.source, t = network_.sink;
  Edges ways;  // each beside the one back
  auto const add = [&](uint32_t from, uint32_t to, int64_t capacity) {
    ways.push_back({from, to, capacity});
    // The way back can't be cut. If a node is before the cut, its producers are too, so no op ends
    // up in front of what it reads. The two ways lie side by side, and flipping the lowest bit of
    // an index goes from one to the other.
    ways.push_back({to, from, uncuttable});
  };
  // Ties the chosen node to the front, and the edges to its readers below tie those to the back,
  // so the cut runs right behind it.
  add(s, c, uncuttable);
  for (uint32_t const x : entries) add(s, x, uncuttable);
  for (uint32_t const x : exits) add(x, t, uncuttable);
  for (Edge const& e : edges_) {
    // An edge that crosses the border of the region counts as one from the source or to the sink.
    // Edges wholly outside have no part in it.
    bool const starts = in(region, e.from), ends = in(region, e.to);
    if (starts || ends) add(starts ? e.from : s, ends ? e.to : t, e.capacity);
    if (ends && e.from == c) add(e.to, t, uncuttable);
  }
  for (int64_t total = 0;;) {
    // Searches breadth first and remembers for each node the way by which it was first reached.
    // Going back along these from the sink gives a shortest path.
    std::map<uint32_t, size_t> by{{s, 0}};
    Nodes reached{s};
    for (size_t i = 0; i < reached.size(); ++i)
      for (size_t w = 0; w < ways.size(); ++w)
        if (ways[w].from == reached[i] && ways[w].capacity > 0 && by.try_emplace(ways[w].to, w).second)
          reached.push_back(ways[w].to);
    if (!by.count(t)) {
      // With no path left, gathers the nodes that can still reach the sink, until the set stops
      // growing. Of equally cheap cuts this takes the one with the fewest nodes behind it.
      last = {t};
      for (size_t size = 0; std::exchange(size, last.size()) != last.size();)
        for (Edge const& w : ways)
          if (w.capacity > 0 && last.count(w.to)) last.insert(w.from);
      last.erase(t);
      return total < uncuttable;
    }
    int64_t amount = uncuttable;
    // The narrowest way on the path sets the amount. Taking it from each way and adding it to the
    // one back lets a later path undo the choice.
    for (uint32_t x = t; x != s; x = ways[by[x]].from) amount = std::min(amount, ways[by[x]].capacity);
    for (uint32_t x = t; x != s; x = ways[by[x]].from) {
      ways[by[x]].capacity -= amount;
      ways[by[x] ^ 1].capacity += amount;
    }
    total += amount;
  }
}

// Tells whether the cut edges start at many different levels. Edges that leave the region from one
// node count once, as they all get the sink for their end.
inline bool PlainSearch::is_flat(uint32_t region, Set const& last) const {
  Nodes const level = levels(region);
  std::set<std::pair<uint32_t, uint32_t>> cut;
  for (Edge const& e : edges_)
    if (in(region, e.from) && !last.count(e.from) && (!in(region, e.to) || last.count(e.to)))
      cut.insert({e.from, in(region, e.to) ? e.to : network_.sink});
  std::vector<int> count;
  for (auto const& [from, to] : cut) {
    count.resize(std::max<size_t>(count.size(), level[from] + 1));
    ++count[level[from]];
  }
  // Levels below 7 say too little. Past this point the highest entry is at least one and isn't
  // cleared by the next step, so the division at the end never has a zero below it.
  if (count.size() <= 7) return false;
  std::fill_n(count.begin(), 5, 0);
  float most = 0;
  // Sums up to seven levels in a row and divides by 6 in whole numbers. Twelve edges at level 20
  // give 2 * 21 / 12 = 3.5, which is too crowded for a flat cut. One edge at each level from 3 to
  // 12 gives 1 * 13 / 8, which is flat.
  for (size_t i = 0; i < count.size(); ++i)
    most = std::max(most, float(std::accumulate(&count[i < 6 ? 0 : i - 6], &count[i] + 1, 0) / 6));
  return most * float(count.size()) / float(std::accumulate(count.begin(), count.end(), 0)) < 3.25f;
}

// The last nodes of the region become a new one right behind it. Their sums stay valid, since they
// already count everything in front.
inline void PlainSearch::split(uint32_t region, size_t count, bool flat, uint32_t c) {
  uint32_t const made = uint32_t(regions_.size()), next = regions_[region].next;
  regions_.push_back({next, region, {}, {}, flat, c});
  // Taken only after the new region is added, because growing the vector may move the others.
  Region &r = regions_[region], &behind = regions_[made];
  behind.nodes.assign(r.nodes.end() - count, r.nodes.end());
  behind.sums.assign(r.sums.end() - count, r.sums.end());
  r.nodes.resize(r.nodes.size() - count);
  r.sums.resize(r.nodes.size());
  r.next = regions_[next].prev = made;
  for (uint32_t const x : behind.nodes) region_of_[x] = made;
}

// Called just after a split, so there is a region behind the first. The walk starts there and
// turns round before the end, so neither the first region nor the end is ever merged away.
inline void PlainSearch::merge_some_region() {
  uint32_t const start = regions_[1].next;
  uint32_t gone = start;
  for (size_t k = rand() % regions_.size(); k--;)
    gone = regions_[gone].next == 2 ? start : regions_[gone].next;
  Region& r = regions_[gone];
  Region& before = regions_[r.prev];
  // The nodes stay in the same order in the schedule, so the sums can simply be appended.
  before.nodes.insert(before.nodes.end(), r.nodes.begin(), r.nodes.end());
  before.sums.insert(before.sums.end(), r.sums.begin(), r.sums.end());
  for (uint32_t const x : r.nodes) region_of_[x] = r.prev;
  before.next = r.next;
  regions_[r.next].prev = r.prev;
  r = {};
}

// Sorts the region by delta, lowest first, then places in each round whatever no longer waits for
// a producer in it. For 1 with +4, its reader 2 with -1 and 3 with +2, the first round gives 3 and
// 1, the second 2. Producers in other regions don't matter, as their place is settled. It ends
// because there are no cycles.
inline Nodes PlainSearch::afterburn(uint32_t region) const {
  Nodes sorted = regions_[region].nodes, order;
  std::stable_sort(sorted.begin(), sorted.end(),
                   [&](uint32_t a, uint32_t b) { return network_.deltas[a] < network_.deltas[b]; });
  Set rest(sorted.begin(), sorted.end());
  while (!rest.empty())
    for (uint32_t const x : sorted)
      if (rest.count(x) && std::none_of(edges_.begin(), edges_.end(),
                                        [&](Edge const& e) { return e.to == x && rest.count(e.from); })) {
        order.push_back(x);
        rest.erase(x);
      }
  return order;
}

}  // namespace st_cut
