#include <unordered_map>

#include "src/seq/subgraphs.h"

namespace {

// Puts groups together as they follow each other.
class GreedyRuns {
 public:
  GreedyRuns(DPGraph<DPGroupNode> const& g, OpSetOrder const& order_of, SequencerOptions const& options)
      : groups_(topo_order<DPGroupNode>(g, sort_groups_by_identity)),
        order_of_(order_of),
        options_(options) {}

  std::vector<GroupRun> all() const {
    std::vector<GroupRun> runs;
    for (size_t begin = 0; begin < groups_.size(); begin += runs.back().size())
      runs.emplace_back(groups_.begin() + begin, groups_.begin() + end_of_run(begin));
    return runs;
  }

 private:
  using Options = SequencerOptions;

  int64_t need(size_t begin, size_t end) const {
    return order_of_.need(ops_of({groups_.begin() + begin, groups_.begin() + end}));
  }

  // Guesses from what groups have needed so far how many more will fit, and corrects itself: the last one
  // known to fit and the first known not to come closer until they meet.
  size_t end_of_run(size_t begin) const {
    constexpr int64_t least_step = 40960;
    constexpr size_t most_at_first = 64;  // and then twice as many at a time: else long graphs take too long
    bool const no_further = options_.algorithm == Options::greedy;  // than to the first that doesn't fit
    bool const one_by_one = options_.algorithm == Options::maximal_step1_greedy;
    bool const maximal = one_by_one || options_.algorithm == Options::maximal_greedy ||
                         options_.algorithm == Options::maximal_perturbed_greedy;
    int64_t const limit = options_.tcm_limit;
    int64_t known_need = need(begin, begin + 1);
    if (no_further ? known_need > limit : known_need >= limit) return begin + 1;
    int64_t step = maximal ? 0 : std::max(known_need, least_step);  // of a group; 0: as if all would fit
    size_t good = begin, bad = groups_.size();
    for (bool growing = true; good + 1 < bad;) {
      size_t last = growing ? good + 1 : bad;
      size_t const end = std::min(bad, begin + std::max(most_at_first, 2 * (good + 1 - begin)));
      if (!growing && one_by_one)
        --last;
      else if (!growing)
        for (int64_t guess = known_need; last > good && guess > limit; guess -= step) --last;
      else if (!no_further || last >= begin + most_at_first)
        for (int64_t guess = known_need + step; last + 1 < end && guess <= limit; guess += step) ++last;
      int64_t const groups = int64_t(growing ? last - good : bad - last);
      int64_t const now = need(begin, last + 1);
      growing = now <= limit;
      (growing ? good : bad) = last;
      step = std::max(std::abs(now - known_need) / groups, least_step);
      known_need = now;
    }
    // A few more may need less together than the next one alone.
    size_t const reach = maximal && !one_by_one ? options_.max_greedy_perturb : 0;
    for (size_t last = std::min(groups_.size() - 1, good + reach); last > good; --last)
      if (need(begin, last + 1) <= limit) return last + 1;
    return good + 1;
  }

  GroupRun const groups_;
  OpSetOrder const& order_of_;
  Options const& options_;
};

class PinnedGreedyRuns {
 public:
  PinnedGreedyRuns(DPOpGraph& g, OpSetOrder const& order_of, SequencerOptions const& options)
      : order_of_(order_of), limit_(options.tcm_limit) {
    for (auto const& n : g.nodes())
      for (auto const& [reader, edge] : n->successors) edge->spilled = true;
  }

  void add(DPGroupNode& g) {
    if (!runs.empty()) {
      GroupRun with_it = runs.back();
      with_it.push_back(&g);
      uint32_t const need = order_of_.need(ops_of(with_it), true);
      if (need <= limit_ && !can_pin(g, need)) {
        runs.back() = std::move(with_it);
        run_of_[&g] = runs.size() - 1;
        return;
      }
    }
    runs.push_back({&g});
    run_of_[&g] = runs.size() - 1;
  }

  std::vector<GroupRun> runs;

 private:
  // Whether the group needs less than that in a run of its own, with all that it reads left in fast memory.
  bool can_pin(DPGroupNode& g, uint32_t need) {
    std::set<size_t> from;
    for (auto const& [producer, edge] : g.predecessors) from.insert(run_of_.at(producer));
    for (size_t const r : from)
      for (DPGroupNode const* const producer : runs[r])
        for (auto const& [reader, edge] : producer->successors)
          if (auto const known = run_of_.find(reader);
              reader != &g && (known == run_of_.end() || known->second != r))
            return false;
    bool fits = true;
    for (size_t const r : from) {
      mark_leaving(r, false);
      fits = fits && order_of_.need(ops_of(runs[r]), true) <= limit_;
    }
    if (fits) {
      uint32_t const alone = order_of_.need(ops_of({&g}), true);
      fits = alone < need && alone <= limit_;
    }
    if (!fits)
      for (size_t const r : from) mark_leaving(r, true);
    return fits;
  }
  void mark_leaving(size_t run, bool spilled) {
    DPOrder const ops = ops_of(runs[run]);
    for (DPOpNode const* const n : ops)
      for (auto const& [reader, edge] : n->successors)
        if (!std::ranges::binary_search(ops, reader, by_index())) edge->spilled = spilled;
  }

  OpSetOrder const& order_of_;
  uint32_t const limit_;
  std::unordered_map<DPGroupNode const*, size_t> run_of_;
};

}  // namespace

std::vector<GroupRun> greedy_runs(DPGraph<DPGroupNode> const& g, OpSetOrder const& order_of,
                                  SequencerOptions const& options) {
  return GreedyRuns(g, order_of, options).all();
}

std::vector<GroupRun> pinned_greedy_runs(DPOpGraph& ops, DPGraph<DPGroupNode> const& g,
                                         OpSetOrder const& order_of, SequencerOptions const& options) {
  PinnedGreedyRuns all(ops, order_of, options);
  for (DPGroupNode* const group : topo_order<DPGroupNode>(g, sort_groups_by_identity)) all.add(*group);
  return std::move(all.runs);
}
