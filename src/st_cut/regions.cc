// An order is divided into regions by cuts, and each region again, where the most memory is live. Between two
// cuts, nodes keep their order.
#include "src/st_cut/regions.h"

namespace st_cut {

CutGraph::CutGraph(Network const& n, Nodes const& order)
    : deltas(order.size() + 2), is_op(size()), siblings(n.siblings), group(size(), ~0u) {
  Numbers number(n.size());
  number[n.sink] = size() - 1;
  for (uint32_t i = 0; i < order.size(); ++i) {
    number[order[i]] = i + 1;
    deltas[i + 1] = n.deltas[order[i]];
    is_op[i + 1] = n.is_op(order[i]);
  }
  for (uint32_t g = 0; g < siblings.size(); ++g)
    for (uint32_t& x : siblings[g]) {
      x = number[x];
      group[x] = g;
    }

  Edges edges = n.edges;
  for (Edge& e : edges) {
    e.from = number[e.from];
    e.to = number[e.to];
  }
  edges = ByNode<Edge>(size(), edges, &Edge::from, std::identity()).all();
  auto const arc_to = [&](uint32_t Edge::*other) {
    return [&, other](Edge const& e) { return Arc{e.*other, uint32_t(&e - edges.data())}; };
  };
  out = {size(), edges, &Edge::from, arc_to(&Edge::to)};
  in = {size(), edges, &Edge::to, arc_to(&Edge::from)};
  for (Edge const& e : edges) capacities.push_back(e.capacity);
}

namespace {

// Larger groups are no help: their ops are chosen last, and no cut goes through their middle on purpose.
constexpr size_t most_siblings = 60;

class Search {
 public:
  Search(CutGraph const& g, SearchOptions const& o, Effort& e)
      : graph_(g),
        options_(o),
        effort_(e),
        random_(o.seed),
        min_cut_(g, e),
        order_(g.size()),
        place_(g.size()),
        sums_(g.size()),
        depth_(g.size()),
        height_(g.size()),
        excluded_(g.size()) {
    std::iota(order_.begin(), order_.end(), 0);
    std::iota(place_.begin(), place_.end(), 0);
    uint32_t const nodes = g.size() - 2;
    regions_ = {{}, {.next = end, .first = 1, .count = nodes}, {.prev = start, .first = nodes + 1}};
    add_up(regions_[start]);
  }

  bool step();  // false when no further step can change anything
  void afterburn();
  Nodes order() const { return {order_.begin() + 1, order_.end() - 1}; }

 private:
  // A stretch of the order that no cut has divided yet. They form a list in a vector, from `start` to `end`,
  // which is empty. A later index is a later cut.
  enum : uint32_t { none, start, end };
  struct Region {
    uint32_t next = none, prev = none;  // next is none: the end, or merged into another one
    uint32_t first = 0, count = 0;
    bool flat = false;  // the cut in front of it
    uint32_t hint = 0;  // the node at which that was made
    int64_t cost = 0;
  };

  std::span<uint32_t> nodes(Region const& r) { return std::span(order_).subspan(r.first, r.count); }
  bool in(Region const& r, uint32_t x) const { return place_[x] - r.first < r.count; }
  void add_up(Region&);
  uint32_t pick() const;
  void measure_depth(Region const&);
  CutPoint choose(uint32_t region);
  uint32_t best_node(Region const&);
  uint32_t random_node(Region const& r) { return order_[r.first + random_() % r.count]; }
  bool is_flat(Region const&);
  void split(uint32_t region, uint32_t count, uint32_t node, bool flat);
  void remove_some_cut();

  CutGraph const& graph_;
  SearchOptions const& options_;
  Effort& effort_;
  Random random_;
  MinCut min_cut_;
  Nodes order_;
  Numbers place_;               // of each node in the order
  std::vector<int64_t> sums_;   // live memory behind each place
  Numbers depth_, height_;      // longest ways from the start and to the end of a region, plus 2
  std::vector<bool> excluded_;  // nodes at which a cut was tried
  std::vector<Region> regions_;
  int64_t best_peak_ = uncuttable;
};

void Search::add_up(Region& r) {
  r.cost = 0;
  for (uint32_t i = r.first; i < r.first + r.count; ++i) {
    sums_[i] = sums_[i - 1] + graph_.deltas[order_[i]];
    r.cost += sums_[i] > options_.limit ? 4 * sums_[i] : sums_[i];
  }
}

uint32_t Search::pick() const {
  uint32_t best = start;
  for (uint32_t i = end; i < regions_.size(); ++i)
    if (regions_[i].next && regions_[i].cost > regions_[best].cost) best = i;
  return best;
}

bool Search::step() {
  uint32_t const picked = pick();
  Region& r = regions_[picked];
  effort_.work += regions_.size() + r.count;
  if (r.count == 1) return false;  // it would be picked again and again
  CutPoint const point = choose(picked);
  uint32_t const last = min_cut_.run(nodes(r), point);
  if (last == 0 || last == r.count) return true;

  Nodes const before(nodes(r).begin(), nodes(r).end());
  std::stable_partition(nodes(r).begin(), nodes(r).end(), [&](uint32_t x) { return !min_cut_.runs_last(x); });
  add_up(r);
  if (options_.discard_bad_scoring_cuts) {
    int64_t const peak = *std::max_element(&sums_[r.first], &sums_[r.first] + r.count);
    if (peak > best_peak_) {  // the sums stay, and with them the cost
      std::copy(before.begin(), before.end(), nodes(r).begin());
      return true;
    }
    best_peak_ = peak;
  }
  split(picked, last, point.node, is_flat(r));
  remove_some_cut();
  return true;
}

void Search::split(uint32_t region, uint32_t count, uint32_t node, bool flat) {
  Region r = regions_[region];
  uint32_t const made = uint32_t(regions_.size());
  for (uint32_t i = r.first; i < r.first + r.count; ++i) place_[order_[i]] = i;
  r.count -= count;
  regions_.push_back({r.next, region, r.first + r.count, count, flat, node});
  regions_[r.next].prev = made;
  r.next = made;
  add_up(r);
  add_up(regions_[made]);
  regions_[region] = r;
  ++effort_.cuts;
}

void Search::remove_some_cut() {
  uint32_t const p = options_.random_cut_removal;
  if (p <= 1 || random_() % p) return;
  uint32_t const first_cut = regions_[start].next;
  uint32_t chosen = first_cut;
  for (uint32_t steps = random_() % uint32_t(regions_.size()); steps--;) {
    chosen = regions_[chosen].next;
    if (chosen == end) chosen = first_cut;
  }
  Region& r = regions_[chosen];
  Region& before = regions_[r.prev];
  before.next = r.next;
  regions_[r.next].prev = r.prev;
  before.count += r.count;
  before.cost += r.cost;
  r = {};
}

// ---- Where to cut

void Search::measure_depth(Region const& r) {
  for (uint32_t const x : nodes(r)) {
    depth_[x] = 3;
    for (CutGraph::Arc const a : graph_.in[x])
      if (in(r, a.node)) depth_[x] = std::max(depth_[x], depth_[a.node] + 1);
  }
}

// The deepest one inside the region, among the most siblings.
uint32_t Search::best_node(Region const& r) {
  uint32_t best = 0;
  int64_t best_score = 0;
  std::span const all = nodes(r);
  for (size_t i = all.size(); i--;) {
    uint32_t const x = all[i];
    height_[x] = 3;
    for (CutGraph::Arc const a : graph_.out[x])
      if (in(r, a.node)) height_[x] = std::max(height_[x], height_[a.node] + 1);
  }
  for (uint32_t const x : all) {
    if (!graph_.is_op[x]) continue;
    uint32_t const group = graph_.group[x];
    size_t const siblings = group == ~0u ? 1 : graph_.siblings[group].size();
    uint64_t score = siblings > most_siblings ? 0 : (height_[x] - 1) * (depth_[x] - 1) * uint64_t(siblings);
    if (uint64_t const q = options_.random_pick_ratio64)
      score += uint64_t(int64_t(score * (random_() % (q + 1))) >> 6);
    if (int64_t(score) > best_score && !excluded_[x]) {
      best_score = int64_t(score);
      best = x;
    }
  }
  return best ? best : random_node(r);
}

// Siblings are divided with the region: those in front of the chosen one are entries, the others exits.
CutPoint Search::choose(uint32_t region) {
  Region const& r = regions_[region];
  Region const& newer = regions_[std::max(region, r.next)];
  auto const group_of = [&](uint32_t x) -> std::span<uint32_t const> {
    uint32_t const g = graph_.group[x];
    if (g == ~0u || graph_.siblings[g].size() >= most_siblings) return {};
    return graph_.siblings[g];
  };
  auto const here = [&](std::span<uint32_t const> group) {
    Nodes list;
    std::copy_if(group.begin(), group.end(), std::back_inserter(list), [&](uint32_t x) { return in(r, x); });
    return list;
  };
  measure_depth(r);
  Nodes list;
  if (newer.flat) list = here(group_of(newer.hint));
  uint32_t node = list.empty() ? best_node(r) : list[list.size() / 2];

  std::span const group = group_of(node);
  list = here(group);
  if (newer.flat) {  // as far from both ends of the group as possible
    int64_t farthest = -1;
    for (int64_t i = 0, last = int64_t(group.size()) - 1; i <= last; ++i)
      if (std::min(i, last - i) > farthest && in(r, group[i]) && !excluded_[group[i]]) {
        farthest = std::min(i, last - i);
        node = group[i];
      }
  } else if (!list.empty()) {
    node = list[list.size() / 2];
  }
  CutPoint point;
  if (auto const at = std::find(list.begin(), list.end(), node); at != list.end()) {
    point.entries.assign(list.begin(), at);
    point.exits.assign(at + 1, list.end());
  }
  point.node = excluded_[node] ? random_node(r) : node;
  excluded_[point.node] = true;
  return point;
}

// Whether the cut crosses the region evenly, from its start to its end, rather than at one depth: no stretch
// of `window` depths has several times its share of the edges.
bool Search::is_flat(Region const& r) {
  constexpr int window = 7, window_share = 6, first_depths = 5;  // which count nothing
  constexpr float several = 3.25f;
  std::vector<int> edges;  // that are cut, by the depth of their nodes
  for (uint32_t const x : nodes(r)) {
    if (min_cut_.runs_last(x)) continue;
    bool leaves = false;
    int cut = 0;
    for (CutGraph::Arc const a : graph_.out[x])
      if (!in(r, a.node))
        leaves = true;
      else
        cut += min_cut_.runs_last(a.node);
    if (!cut && !leaves) continue;
    if (edges.size() <= depth_[x]) edges.resize(depth_[x] + 1);
    edges[depth_[x]] += cut + leaves;
  }
  if (edges.size() <= window) return false;
  std::fill_n(edges.begin(), first_depths, 0);
  int most = 0, total = 0;
  for (int i = 0, sum = 0; i < int(edges.size()); ++i) {
    sum += edges[i] - (i < window ? 0 : edges[i - window]);
    most = std::max(most, sum / window_share);
    total += edges[i];
  }
  return float(most) * float(edges.size()) / float(total) < several;
}

// ---- After the last cut

// Within each region, what frees memory runs as early as it can: the nodes by what they allocate, again and
// again, each as soon as those before it have run.
void Search::afterburn() {
  Numbers scan(graph_.size()), rank(graph_.size());
  for (Region const& r : regions_) {
    Nodes sorted(nodes(r).begin(), nodes(r).end());
    std::stable_sort(sorted.begin(), sorted.end(),
                     [&](uint32_t a, uint32_t b) { return graph_.deltas[a] < graph_.deltas[b]; });
    for (uint32_t i = 0; i < sorted.size(); ++i) rank[sorted[i]] = i;
    for (uint32_t const x : nodes(r)) {
      scan[x] = 0;
      for (CutGraph::Arc const a : graph_.in[x])
        if (in(r, a.node)) scan[x] = std::max(scan[x], scan[a.node] + (rank[a.node] > rank[x]));
    }
    std::stable_sort(sorted.begin(), sorted.end(), [&](uint32_t a, uint32_t b) { return scan[a] < scan[b]; });
    std::copy(sorted.begin(), sorted.end(), nodes(r).begin());
  }
}

}  // namespace

Nodes cut_schedule(CutGraph const& g, SearchOptions const& o, Effort& effort) {
  Search search(g, o, effort);
  uint64_t const end = effort.work + o.budget;
  for (uint32_t i = 0; i < o.cuts && effort.work < end; ++i)
    if (!search.step()) break;
  if (o.afterburner) search.afterburn();
  return search.order();
}

}  // namespace st_cut
