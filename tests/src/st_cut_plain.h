// The scheduler in its plain form, which the fast one must equal: a flow network that really changes with
// every cut, one search after the other, and nothing kept that can be found again.
#pragma once
#include <algorithm>
#include <cstdlib>
#include <map>
#include <set>
#include <vector>

#include "include/fa_alloc.h"
#include "include/graph.h"

class PlainScheduler {
 public:
  explicit PlainScheduler(Graph& g) : graph_(g) {}

  // The order that preparation would get, when the fast schedule does not fit.
  std::vector<uint64_t> run() {
    read();
    Nodes const best = iterate(presort());
    std::vector<uint64_t> ids;
    for (uint32_t x : best)
      if (!(flags_[x] & (source_bit | sink_bit | tensor_bit))) ids.push_back(keys_[x]);
    return ids;
  }
  std::vector<int64_t> peaks;  // of the first order, then of each iteration

 private:
  using Nodes = std::vector<uint32_t>;
  static constexpr int64_t uncuttable = 99999999;
  static constexpr uint8_t source_bit = 1, sink_bit = 2, terminal = 3, tensor_bit = 4;
  struct Edge {
    uint32_t head, reverse;
    int64_t capacity;
    bool back;
  };
  struct Region {
    uint32_t next, prev, end, start, count;
    bool flat;
    uint32_t hint, first, id;
  };
  struct Network {
    std::vector<Edge> edges{1};
    std::vector<Nodes> out{1}, in{1};
  };

  // ---- The network

  uint32_t add_node(uint64_t key, uint8_t flags) {
    keys_.push_back(key), flags_.push_back(flags), net_.out.emplace_back(), net_.in.emplace_back();
    return uint32_t(keys_.size() - 1);
  }
  uint32_t add_edge(uint32_t tail, uint32_t head, int64_t capacity) {
    for (uint32_t e : net_.out[tail])
      if (net_.edges[e].head == head) {
        net_.edges[e].capacity = std::min(net_.edges[e].capacity + capacity, uncuttable);
        return e;
      }
    uint32_t const e = uint32_t(net_.edges.size());
    net_.edges.push_back({head, e + 1, capacity, false});
    net_.edges.push_back({tail, e, uncuttable, true});
    relink(e);
    return e;
  }
  uint32_t tail(uint32_t e) const { return net_.edges[net_.edges[e].reverse].head; }
  static void remove(Nodes& list, uint32_t value) {
    auto const at = std::find(list.begin(), list.end(), value);
    if (at == list.end()) return;
    *at = list.back();
    list.pop_back();
  }
  void relink(uint32_t e) {
    uint32_t const r = net_.edges[e].reverse, from = tail(e), to = net_.edges[e].head;
    net_.out[from].push_back(e), net_.out[to].push_back(r);
    net_.in[from].push_back(r), net_.in[to].push_back(e);
  }
  void unlink(uint32_t e) {
    uint32_t const r = net_.edges[e].reverse, from = tail(e), to = net_.edges[e].head;
    remove(net_.out[from], e), remove(net_.out[to], r);
    remove(net_.in[from], r), remove(net_.in[to], e);
  }
  void move_head(uint32_t e, uint32_t to) { unlink(e), net_.edges[e].head = to, relink(e); }
  void move_tail(uint32_t e, uint32_t to) {
    unlink(e), net_.edges[net_.edges[e].reverse].head = to, relink(e);
  }

  // Longest distances, plus 2; 0 for what isn't reached.
  Nodes levels(uint32_t start, bool backward) const {
    Nodes level(keys_.size()), waiting{start};
    for (uint32_t l = 2; !waiting.empty(); ++l) {
      Nodes ready, rest;
      for (size_t i = 0; i < waiting.size(); ++i) {
        uint32_t const x = waiting[i];
        bool is_ready = true;
        for (uint32_t e : net_.in[x])
          if (net_.edges[e].back == backward && level[tail(e)] < 2) is_ready = false;
        (is_ready ? ready : rest).push_back(x);
      }
      if (ready.empty()) break;
      for (uint32_t x : ready)
        for (uint32_t e : net_.out[x])
          if (uint32_t const y = net_.edges[e].head; net_.edges[e].back == backward && !level[y])
            rest.push_back(y), level[y] = 1;
      for (uint32_t x : ready) level[x] = l;
      waiting = rest;
    }
    return level;
  }

  // ---- Ops, memory, siblings

  void read();
  void relate_blocks(Nodes const& early, std::map<uint32_t, std::vector<Tensor*>> const& outputs,
                     std::map<Tensor const*, std::set<uint32_t>>& readers);
  void arrange_siblings();
  Nodes early_sort() const;
  Nodes presort() const;

  // ---- Cuts

  Nodes iterate(Nodes start);
  bool valid(Nodes const& order, Network const&) const;
  int64_t peak(Nodes const& order) const {
    int64_t live = 0, most = 0;
    for (uint32_t x : order) live += delta_[x], most = std::max(most, live);
    return most;
  }
  void cut_schedule(uint32_t steps);
  uint32_t choose(Region const&, Nodes& entries, Nodes& exits);
  int64_t max_flow(uint32_t s, uint32_t t);
  bool search(uint32_t s, uint32_t t);
  int64_t augment(uint32_t u, uint32_t t, int64_t limit);
  int64_t region_min_cut(uint32_t s, uint32_t t, uint32_t c, Nodes const& entries, Nodes const& exits);
  Nodes find_region_cut(uint32_t s, uint32_t t, uint32_t c, Nodes const& entries, Nodes const& exits,
                        uint32_t label, Nodes& cut_edges);
  bool is_flat(uint32_t start, Nodes const& cut_edges) const;
  void split(uint32_t r, Nodes const& cut_edges, uint32_t count, bool flat, uint32_t c, uint32_t id);
  void merge(uint32_t r);
  void afterburn();

  Graph& graph_;
  std::vector<uint64_t> keys_{0};
  std::vector<uint8_t> flags_{terminal};
  Network net_, snapshot_;
  uint32_t source_ = 0, sink_ = 0;
  std::vector<Nodes> successors_, predecessors_;
  std::map<uint32_t, Nodes> siblings_;  // by group key
  std::vector<uint32_t> group_key_, key_sum_;
  std::map<uint32_t, Nodes const*> group_;  // of a node
  std::map<uint32_t, int64_t> produced_;
  mutable std::map<uint32_t, int64_t> delta_;

  GraphOptions options_;
  Nodes order_, label_, level_;
  std::vector<int64_t> flow_;
  std::vector<bool> admissible_;
  std::vector<Region> regions_;
  std::set<uint32_t> excluded_;
  uint32_t next_region_ = 0;
};

inline void PlainScheduler::read() {
  source_ = add_node(0, source_bit), sink_ = add_node(0, sink_bit);
  std::map<uint32_t, std::vector<Tensor*>> outputs;
  std::map<Tensor const*, std::set<uint32_t>> readers;
  group_key_.resize(3);
  for (auto const& [id, op] : graph_.op_map) {
    if (op->is_const()) continue;
    uint32_t const x = add_node(id, 0);
    auto const n = op->num_inputs_outputs();
    for (uint32_t i = 0; i < n.outputs; ++i)
      outputs[x].push_back(const_cast<Tensor*>(op->get_input_output(i, false)));
    for (uint32_t i = 0; i < n.inputs; ++i) readers[op->get_input_output(i, true)].insert(x);
    uint32_t h = 5381;
    for (char const* c = typeid(*op).name(); *c; ++c) h = h * 33 ^ uint8_t(*c);
    group_key_.push_back(h + uint32_t(id & 0xFFFF) * 0x4C957F2D + 0xF767814F);
    siblings_[group_key_.back()].push_back(x);
  }
  uint32_t const n = uint32_t(keys_.size());
  successors_.resize(n), predecessors_.resize(n), key_sum_.resize(n);
  for (uint32_t x = 3; x < n; ++x)
    for (Tensor* t : outputs[x])
      for (uint32_t y : readers[t]) successors_[x].push_back(y), predecessors_[y].push_back(x);
  for (uint32_t x = 3; x < n; ++x) {
    for (uint32_t y : predecessors_[x]) key_sum_[x] += group_key_[y];
    for (uint32_t y : successors_[x]) key_sum_[x] += group_key_[y];
  }
  for (uint32_t x = 3; x < n; ++x)
    if (predecessors_[x].empty()) add_edge(source_, x, 0);
  for (uint32_t x = 3; x < n; ++x)
    if (successors_[x].empty()) add_edge(x, sink_, 0);
  relate_blocks(early_sort(), outputs, readers);
  for (uint32_t x = 3; x < n; ++x)
    for (uint32_t y : successors_[x]) add_edge(x, y, 0);
  for (uint32_t x = 0; x < keys_.size(); ++x)
    for (uint32_t e : net_.out[x])
      if (!net_.edges[e].back)
        delta_[x] += net_.edges[e].capacity, delta_[net_.edges[e].head] -= net_.edges[e].capacity;
  arrange_siblings();
  if (graph_.options.sched_hint_depthwise)
    for (auto const& [key, group] : siblings_)
      if (group.size() > 10) {
        add_edge(group.back(), sink_, produced_[group.back()]);
        add_edge(source_, group.front(), produced_[group.front()]);
      }
}

inline PlainScheduler::Nodes PlainScheduler::early_sort() const {
  Nodes order, frontier, next;
  std::set<uint32_t> queued, done;
  for (uint32_t x = 3; x < predecessors_.size(); ++x)
    if (predecessors_[x].empty()) frontier.push_back(x), queued.insert(x);
  for (; !frontier.empty(); frontier.swap(next), next.clear())
    for (uint32_t x : frontier) {
      if (!std::all_of(predecessors_[x].begin(), predecessors_[x].end(),
                       [&](uint32_t p) { return done.count(p); })) {
        queued.erase(x);
        continue;
      }
      order.push_back(x), done.insert(x);
      for (uint32_t y : successors_[x])
        if (queued.insert(y).second) next.push_back(y);
    }
  return order;
}

inline void PlainScheduler::relate_blocks(Nodes const& early,
                                          std::map<uint32_t, std::vector<Tensor*>> const& outputs,
                                          std::map<Tensor const*, std::set<uint32_t>>& readers) {
  struct Recorder : pelk::FakeAllocator {
    using FakeAllocator::FakeAllocator;
    struct Record {
      void* block;
      uint64_t units;
    };
    std::vector<Record> records;
    void allocate_n(void** blocks, uint32_t n, size_t size, uint32_t, MemoryClass c, uint32_t) override {
      for (uint32_t i = 0; i < n; ++i)
        if (c != MemoryClass::Plain) records.push_back({blocks[i], (size + 2047) >> 11});
    }
  } recorder(graph_);
  struct Block {
    uint64_t units;
    uint32_t first;
    std::set<uint32_t> users;
  };
  std::map<void*, Block> blocks;
  for (uint32_t x : early)
    for (Tensor* t : outputs.at(x)) {
      recorder.records.clear();
      t->allocate_func(recorder, 0);
      for (auto const& r : recorder.records) {
        auto const [at, is_new] = blocks.try_emplace(r.block, Block{r.units, x, readers[t]});
        if (is_new) continue;
        if (x != at->second.first) at->second.users.insert(x);
        at->second.users.insert(readers[t].begin(), readers[t].end());
      }
    }
  auto const lcg = [](uint64_t x) { return x * 6364136223846793005 + 1442695040888963407; };
  std::map<uint64_t, Block> table;
  for (auto const& [address, b] : blocks) {
    uint64_t hash = lcg(lcg(b.first));
    for (uint32_t u : b.users) hash += lcg(u);
    produced_[b.first] += int64_t(b.units);
    auto const [at, is_new] = table.try_emplace(hash, b);
    if (!is_new) at->second.units += b.units;
  }
  for (auto const& [hash, b] : table) {
    if (b.users.size() == 1) {
      add_edge(b.first, *b.users.begin(), int64_t(b.units));
      continue;
    }
    uint32_t const t = add_node(0, 12);
    add_edge(b.first, t, int64_t(b.units));
    add_edge(t, sink_, 0);
    for (uint32_t u : b.users) add_edge(b.first, u, 0), add_edge(u, t, 0);
  }
}

inline void PlainScheduler::arrange_siblings() {
  Nodes const level = levels(source_, false);
  std::map<uint32_t, int64_t> rank;
  std::map<uint32_t, Nodes> by_level;
  for (auto const& [key, group] : siblings_) by_level[level[group[0]]].push_back(key);
  for (auto const& [l, keys] : by_level)
    for (uint32_t key : keys) {
      Nodes group = siblings_[key];
      int64_t const n = int64_t(group.size());
      std::map<uint32_t, int64_t> with_sum;
      for (uint32_t x : group) ++with_sum[key_sum_[x]];
      std::vector<std::pair<int64_t, uint32_t>> sorted;
      for (uint32_t x : group) {
        int64_t score = 0;
        for (uint32_t p : predecessors_[x]) score = std::max(score, rank[p]);
        if (with_sum[key_sum_[x]] < n / 4) score += n / 2 > score ? -1 : 1;
        sorted.push_back({score, x});
      }
      std::stable_sort(sorted.begin(), sorted.end(),
                       [](auto const& a, auto const& b) { return a.first < b.first; });
      std::set<uint32_t> pending(group.begin(), group.end()), used;
      auto const hits = [&](uint32_t x) {
        return std::count_if(predecessors_[x].begin(), predecessors_[x].end(),
                             [&](uint32_t p) { return used.count(p); });
      };
      auto const misses = [&](uint32_t x) { return int64_t(predecessors_[x].size()) - hits(x); };
      for (uint32_t position = 0; !pending.empty();) {
        int64_t most = 0, m = uncuttable;
        for (uint32_t x : pending) most = std::max<int64_t>(most, hits(x));
        std::set<uint32_t> best;
        for (uint32_t x : pending)
          if (hits(x) == most) best.insert(x), m = std::min(m, misses(x));
        for (auto const& [score, x] : sorted)
          if (best.count(x) && misses(x) <= m) {
            m = misses(x);
            rank[x] = position, group[position++] = x;
            pending.erase(x);
            used.insert(predecessors_[x].begin(), predecessors_[x].end());
          }
      }
      std::map<uint32_t, Nodes> split;
      for (uint32_t x : group) split[level[x]].push_back(x);
      if (split.size() == 1) {
        siblings_[key] = group;
        continue;
      }
      for (auto const& [at, members] : split) {
        siblings_[key + at] = members;
        for (uint32_t i = 0; i < members.size(); ++i) rank[members[i]] = i;
      }
      siblings_.erase(key);
    }
  for (auto const& [key, group] : siblings_)
    for (uint32_t x : group) group_[x] = &group;
}

inline PlainScheduler::Nodes PlainScheduler::presort() const {
  Nodes const level = levels(source_, false);
  std::vector<uint8_t> state(keys_.size());
  Nodes order, frontier;
  for (uint32_t e : net_.out[source_]) frontier.push_back(net_.edges[e].head);
  auto const place = [&](uint32_t x) {
    if (!(flags_[x] & terminal) && state[x] != 2) order.push_back(x);
    state[x] = 2;
    for (uint32_t e : net_.out[x])
      if (uint32_t const y = net_.edges[e].head; !state[y]) frontier.push_back(y), state[y] = 1;
  };
  auto const take = [&](size_t i) { frontier[i] = frontier.back(), frontier.pop_back(); };
  while (!frontier.empty()) {
    std::vector<size_t> marked;
    size_t best = ~size_t(0);
    for (size_t i = 0, n = frontier.size(); i < n; ++i) {
      uint32_t const x = frontier[i];
      bool const ready = std::all_of(net_.in[x].begin(), net_.in[x].end(), [&](uint32_t e) {
        return net_.edges[e].back || state[tail(e)] == 2 || flags_[tail(e)] & source_bit;
      });
      if (ready && delta_[x] > 0) {
        if (best == ~size_t(0) || level[x] > level[frontier[best]]) best = i;
        continue;
      }
      marked.push_back(i);
      if (ready)
        place(x);
      else
        state[x] = 0;
    }
    auto const place_best = [&] {
      place(frontier[best]), take(best);
      best = ~size_t(0);
    };
    for (size_t k = marked.size(); k--;) {
      if (best != ~size_t(0) && marked[k] < best) place_best();
      take(marked[k]);
    }
    if (best != ~size_t(0)) place_best();
  }
  return order;
}

// ---- Cuts

inline PlainScheduler::Nodes PlainScheduler::iterate(Nodes start) {
  uint32_t const tcm = graph_.vtcm.size;
  Nodes best = start;
  int64_t best_peak = peak(start);
  peaks = {best_peak};
  options_ = graph_.options;
  if (start.empty() || best_peak * 2048 <= int64_t(tcm * options_.sched_lower_threshold_ratio)) return best;
  snapshot_ = net_;
  auto const keys = keys_;
  auto const flags = flags_;
  for (uint32_t k = 0; k < options_.sched_full_retries; ++k) {
    srand(k + 1);
    order_ = start;
    cut_schedule(options_.sched_regions);
    if (!valid(order_, snapshot_)) order_ = start, std::abort();
    peaks.push_back(peak(order_));
    if (peaks.back() < best_peak) best = order_, best_peak = peaks.back();
    net_ = snapshot_, keys_ = keys, flags_ = flags;
    if (options_.sched_early_out && peaks.back() * 2048 <= int64_t(tcm * options_.sched_threshold_ratio))
      break;
  }
  return best;
}

inline bool PlainScheduler::valid(Nodes const& order, Network const& net) const {
  std::set<uint32_t> visited;
  for (size_t i = order.size(); i--;) {
    if (!visited.insert(order[i]).second) return false;
    Nodes list{order[i]};
    for (size_t k = 0; k < list.size(); ++k)
      for (uint32_t e : net.out[list[k]])
        if (uint32_t const y = net.edges[e].head;
            !net.edges[e].back && !(flags_[y] & sink_bit) && visited.insert(y).second)
          list.push_back(y);
  }
  return true;
}

inline void PlainScheduler::cut_schedule(uint32_t steps) {
  uint32_t const n = uint32_t(order_.size()), id = next_region_;
  regions_ = {{0, 0, 0, 0, 0, false, 0, 0, id},
              {2, 0, 0, source_, n, false, 0, 0, id + 1},
              {0, 1, sink_, 0, 0, false, 0, n, id + 2}};
  next_region_ += 3;
  label_.assign(keys_.size(), id + 1);
  excluded_.clear();
  Nodes checkpoint = order_;
  int64_t best_peak = uncuttable;
  std::vector<int64_t> sums(n);
  auto const add_up = [&](uint32_t first, uint32_t count) {
    for (uint32_t i = first; i < first + count; ++i) sums[i] = (i ? sums[i - 1] : 0) + delta_[order_[i]];
  };
  add_up(0, n);
  int64_t const limit = int64_t(graph_.vtcm.size * options_.sched_threshold_ratio) / 2048;
  for (uint32_t step = 0; step < steps; ++step) {
    uint32_t r = 0;
    int64_t most = 0;
    for (uint32_t k = 0; k < regions_.size(); ++k) {
      Region const& region = regions_[k];
      if (!region.next) continue;
      int64_t cost = 0;
      for (uint32_t i = region.first; i < region.first + region.count; ++i)
        cost += sums[i] > limit ? 4 * sums[i] : sums[i];
      if (!r || cost > most) r = k, most = cost;
    }
    uint32_t const first = regions_[r].first, count = regions_[r].count;
    Nodes entries, exits, cut_edges;
    uint32_t const c = choose(regions_[r], entries, exits);
    Nodes const sink_side = find_region_cut(regions_[r].start, regions_[regions_[r].next].end, c, entries,
                                            exits, next_region_, cut_edges);
    auto const forget = [&] {
      for (uint32_t x : sink_side) label_[x] = regions_[r].id;
    };
    if (sink_side.empty()) continue;
    if (sink_side.size() == count) {
      forget();
      continue;
    }
    std::stable_partition(order_.begin() + first, order_.begin() + first + count,
                          [&](uint32_t x) { return label_[x] != next_region_; });
    add_up(first, count);
    int64_t pending_peak = best_peak;
    if (options_.sched_discard_bad_scoring_cuts) {
      pending_peak = *std::max_element(sums.begin() + first, sums.begin() + first + count);
      if (pending_peak > best_peak) {
        order_ = checkpoint;
        forget();
        continue;
      }
      checkpoint = order_;
    }
    bool const flat = is_flat(regions_[r].start, cut_edges);
    split(r, cut_edges, uint32_t(sink_side.size()), flat, c, next_region_++);
    if (uint32_t const p = options_.sched_random_cut_removal; p > 1 && uint32_t(rand()) % p == 0) {
      uint32_t const start = regions_[1].next;
      uint32_t j = start;
      for (uint32_t k = uint32_t(rand()) % uint32_t(regions_.size()); k--;)
        j = regions_[regions_[j].next].next ? regions_[j].next : start;
      if (regions_[j].next) merge(j);
    }
    best_peak = pending_peak;
  }
  if (options_.sched_afterburner) afterburn();
}

inline uint32_t PlainScheduler::choose(Region const& r, Nodes& entries, Nodes& exits) {
  Region const& next = regions_[r.next];
  Region const& h = next.id > r.id ? next : r;
  auto const group_of = [&](uint32_t x) {
    auto const at = group_.find(x);
    return at == group_.end() ? nullptr : at->second;
  };
  auto const within = [&](Nodes const& group) {
    Nodes list;
    for (uint32_t x : group)
      if (label_[x] == r.id) list.push_back(x);
    return list;
  };
  uint32_t c = 0;
  if (Nodes const* g = group_of(h.hint); h.flat && g && g->size() <= 59)
    if (Nodes const list = within(*g); !list.empty()) c = list[list.size() / 2];
  if (!c) {
    Nodes const forward = levels(r.start, false), backward = levels(next.end, true);
    int64_t best = 0;
    for (uint32_t i = r.first; i < r.first + r.count; ++i) {
      uint32_t const x = order_[i];
      if (flags_[x] & tensor_bit) continue;
      int64_t score = forward[x] && backward[x] ? (forward[x] - 1) * (backward[x] - 1) : 0;
      if (Nodes const* g = group_of(x)) score = g->size() > 60 ? 0 : score * int64_t(g->size());
      if (uint32_t const q = options_.sched_random_pick_ratio64)
        score += score * (rand() % (int64_t(q) + 1)) >> 6;
      if (score > best && !excluded_.count(x)) best = score, c = x;
    }
    if (!c) c = order_[r.first + uint32_t(rand()) % r.count];
  }
  if (Nodes const* g = group_of(c); g && g->size() <= 59) {
    Nodes const list = within(*g);
    if (h.flat) {
      int64_t far = -1, last = int64_t(g->size()) - 1;
      for (int64_t k = 0; k <= last; ++k)
        if (uint32_t const x = (*g)[k];
            label_[x] == r.id && std::min(k, last - k) > far && !excluded_.count(x))
          far = std::min(k, last - k), c = x;
    } else if (!list.empty()) {
      c = list[list.size() / 2];
    }
    if (auto const at = std::find(list.begin(), list.end(), c); at != list.end())
      entries.assign(list.begin(), at), exits.assign(at + 1, list.end());
  }
  if (!c || excluded_.count(c)) c = order_[r.first + uint32_t(rand()) % r.count];
  excluded_.insert(c);
  return c;
}

inline bool PlainScheduler::search(uint32_t s, uint32_t t) {
  level_.assign(keys_.size(), 0);
  admissible_.assign(net_.edges.size(), false);
  Nodes frontier{s}, next;
  level_[s] = 1;
  for (uint32_t l = 2; !frontier.empty(); ++l, frontier.swap(next), next.clear()) {
    bool const reached = level_[t];
    for (uint32_t u : frontier) {
      level_[u] = l;
      for (uint32_t e : net_.out[u]) {
        uint32_t const v = net_.edges[e].head;
        if (level_[v] || flow_[e] >= net_.edges[e].capacity || (v != t && flags_[v] & sink_bit)) continue;
        next.push_back(v), level_[v] = 1, admissible_[e] = true;
      }
    }
    if (reached) return true;
  }
  return false;
}

inline int64_t PlainScheduler::augment(uint32_t u, uint32_t t, int64_t limit) {
  if (u == t) return limit;
  int64_t total = 0;
  for (uint32_t e : net_.out[u]) {
    if (!admissible_[e]) continue;
    int64_t const d = std::min(net_.edges[e].capacity - flow_[e], limit);
    if (int64_t const pushed = augment(net_.edges[e].head, t, d)) {
      total += pushed, flow_[e] += pushed, flow_[net_.edges[e].reverse] -= pushed;
      if (d < 10000) return total;
      limit -= pushed;
    }
    admissible_[e] = false;
  }
  return total;
}

inline int64_t PlainScheduler::max_flow(uint32_t s, uint32_t t) {
  flow_.assign(net_.edges.size(), 0);
  int64_t total = 0;
  if (!search(s, t)) return 0;
  for (;;) {
    int64_t const pushed = augment(s, t, uncuttable);
    total += pushed;
    if (!pushed && !search(s, t)) return total;
  }
}

inline int64_t PlainScheduler::region_min_cut(uint32_t s, uint32_t t, uint32_t c, Nodes const& entries,
                                              Nodes const& exits) {
  add_edge(s, c, uncuttable);
  Nodes heads;
  for (uint32_t e : net_.out[c])
    if (!net_.edges[e].back && net_.edges[e].head != t) heads.push_back(net_.edges[e].head);
  for (uint32_t h : heads) add_edge(h, t, uncuttable);
  for (uint32_t x : entries) add_edge(s, x, uncuttable);
  for (uint32_t x : exits) add_edge(x, t, uncuttable);
  return max_flow(s, t);
}

inline PlainScheduler::Nodes PlainScheduler::find_region_cut(uint32_t s, uint32_t t, uint32_t c,
                                                             Nodes const& entries, Nodes const& exits,
                                                             uint32_t label, Nodes& cut_edges) {
  Network const saved = net_;
  if (region_min_cut(s, t, c, entries, exits) >= uncuttable) {
    net_ = saved;
    region_min_cut(s, t, c, {}, {});
  }
  Nodes sink_side, list{t};
  std::set<uint32_t> seen;
  for (size_t i = 0; i < list.size(); ++i) {
    uint32_t const x = list[i];
    if (x != t) label_[x] = label, sink_side.push_back(x);
    for (uint32_t e : net_.out[x]) {
      Edge const& edge = net_.edges[e];
      if (edge.back && net_.edges[edge.reverse].capacity <= flow_[edge.reverse]) continue;
      if (!(flags_[edge.head] & terminal) && seen.insert(edge.head).second) list.push_back(edge.head);
    }
  }
  net_ = saved;
  Nodes inside = sink_side;
  inside.insert(inside.begin(), t);
  for (uint32_t x : inside)
    for (uint32_t e : net_.out[x])
      if (uint32_t const y = net_.edges[e].head;
          net_.edges[e].back && (y >= label_.size() || label_[y] != label))
        cut_edges.push_back(net_.edges[e].reverse);
  return sink_side;
}

inline bool PlainScheduler::is_flat(uint32_t start, Nodes const& cut_edges) const {
  Nodes const level = levels(start, false);
  std::vector<int> count;
  for (uint32_t e : cut_edges) {
    if (net_.edges[e].back) continue;
    uint32_t const l = level[tail(e)];
    count.resize(std::max<size_t>(count.size(), l + 1));
    ++count[l];
  }
  if (count.size() <= 7) return false;
  std::fill_n(count.begin(), 5, 0);
  float most = 0, total = 0;
  for (int i = 0; i < int(count.size()); ++i) {
    int window = 0;
    for (int k = std::max(0, i - 6); k <= i; ++k) window += count[k];
    most = std::max(most, float(window / 6));
    total += float(count[i]);
  }
  return most * float(count.size()) / total < 3.25f;
}

inline void PlainScheduler::split(uint32_t r, Nodes const& cut_edges, uint32_t count, bool flat, uint32_t c,
                                  uint32_t id) {
  uint32_t const t = add_node(0, sink_bit), s = add_node(0, source_bit), n = regions_[r].next;
  regions_[r].count -= count;
  uint32_t const made = uint32_t(regions_.size());
  regions_.push_back({n, r, t, s, count, flat, c, regions_[r].first + regions_[r].count, id});
  regions_[r].next = regions_[n].prev = made;
  for (uint32_t e : cut_edges) {
    int64_t const capacity = net_.edges[e].capacity;
    add_edge(tail(e), t, capacity), add_edge(s, net_.edges[e].head, capacity);
    unlink(e);
  }
}

inline void PlainScheduler::merge(uint32_t r) {
  Region& gone = regions_[r];
  Region &p = regions_[gone.prev], &n = regions_[gone.next];
  uint32_t const t = gone.end, s = gone.start;
  p.next = gone.next, n.prev = gone.prev;
  gone.next = gone.prev = 0;
  Nodes a = net_.in[t], b = net_.out[s];
  std::map<uint32_t, uint32_t> m;
  for (uint32_t e : a)
    if (!net_.edges[e].back) m[tail(e)] = e;
  uint32_t const g0 = m.count(p.start) ? m[p.start] : 0;
  uint32_t e0 = 0;
  for (uint32_t e : b)
    if (net_.edges[e].head == n.end) e0 = e;
  remove(a, g0), remove(b, e0);
  auto const forward = [](Network const& net, Nodes const& list) {
    return std::count_if(list.begin(), list.end(), [&](uint32_t e) { return !net.edges[e].back; });
  };
  std::set<uint32_t> freed;
  auto const free = [&](uint32_t e) { unlink(e), freed.insert(e); };
  for (uint32_t e : b) {
    uint32_t const v = net_.edges[e].head;
    if (net_.edges[e].back || v == n.end) continue;
    for (uint32_t f : snapshot_.in[v]) {
      if (snapshot_.edges[f].back) continue;
      uint32_t const u = snapshot_.edges[snapshot_.edges[f].reverse].head;
      if (!m.count(u)) continue;
      uint32_t const g = m[u];
      net_.edges[g].capacity -= net_.edges[f].capacity;
      net_.edges[e].capacity -= net_.edges[f].capacity;
      relink(f);
      if (forward(net_, net_.out[u]) > forward(snapshot_, snapshot_.out[u])) free(g), remove(a, g);
    }
    if (g0) net_.edges[g0].capacity -= net_.edges[e].capacity;
    if (forward(net_, net_.in[v]) > forward(snapshot_, snapshot_.in[v]))
      free(e);
    else
      move_tail(e, p.start);
  }
  for (uint32_t g : a) {
    if (net_.edges[g].back) continue;
    if (e0) net_.edges[e0].capacity -= net_.edges[g].capacity;
    move_head(g, n.end);
  }
  if (g0 && !freed.count(g0)) move_head(g0, n.end);
  if (e0) free(e0);
  for (uint32_t i = gone.first; i < gone.first + gone.count; ++i) label_[order_[i]] = p.id;
  p.count += gone.count, gone.count = 0;
  for (uint32_t e : Nodes(net_.out[s]))
    if (!net_.edges[e].back) unlink(e);
  for (uint32_t e : Nodes(net_.in[t]))
    if (!net_.edges[e].back) unlink(e);
  gone.hint = gone.start = gone.end = 0;
}

inline void PlainScheduler::afterburn() {
  for (Region const& r : regions_) {
    std::vector<std::pair<int64_t, uint32_t>> sorted;
    std::set<uint32_t> rest;
    for (uint32_t i = r.first; i < r.first + r.count; ++i)
      sorted.push_back({delta_[order_[i]], order_[i]}), rest.insert(order_[i]);
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](auto const& a, auto const& b) { return a.first < b.first; });
    for (uint32_t i = r.first; !rest.empty();)
      for (auto const& [delta, x] : sorted)
        if (rest.count(x) && std::none_of(net_.out[x].begin(), net_.out[x].end(), [&](uint32_t e) {
              return net_.edges[e].back && rest.count(net_.edges[e].head);
            }))
          rest.erase(x), order_[i++] = x;
  }
}
