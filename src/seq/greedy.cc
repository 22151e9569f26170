// Runs of as many groups as fit into the fast memory, one after the other. To know what groups need takes
// long, so each try tells how far the next one goes.
#include <unordered_map>

#include "src/seq/subgraphs.h"

namespace {

// What a search tries next, where the last try fitted and where it didn't.
struct Steps {
  enum Size { one_group, by_guess };
  Size ahead = by_guess, back = by_guess;
  bool all_at_first = false;  // begins as if all groups would fit
  bool beyond_full = false;   // goes on where the first group takes exactly what there is
  size_t reach = 0;           // so many more may need less together than the next one alone
};

Steps steps_of(SequencerOptions const& options) {
  switch (options.algorithm) {
    case SequencerOptions::greedy:
      return {.ahead = Steps::one_group, .beyond_full = true};
    case SequencerOptions::maximal_step1_greedy:
      return {.back = Steps::one_group, .all_at_first = true};
    case SequencerOptions::maximal_greedy:
    case SequencerOptions::maximal_perturbed_greedy:
      return {.all_at_first = true, .reach = options.max_greedy_perturb};
    default:
      return {};
  }
}

// Puts groups together as they follow each other.
class GreedyRuns {
 public:
  GreedyRuns(DPGraph<DPGroupNode> const& g, OpSetOrder const& order_of, SequencerOptions const& options)
      : groups_(topo_order<DPGroupNode>(g, sort_groups_by_identity)),
        order_of_(order_of),
        limit_(options.tcm_limit),
        steps_(steps_of(options)) {}

  std::vector<GroupRun> all() const {
    std::vector<GroupRun> runs;
    for (size_t begin = 0; begin < groups_.size(); begin += runs.back().size())
      runs.push_back(first_groups(begin, Search(*this, begin).length()));
    return runs;
  }

 private:
  // How many groups a run takes: so many are known to fit, and so many not to, and both come closer until
  // they meet. What the groups have needed so far tells how far to go.
  class Search {
   public:
    Search(GreedyRuns const& runs, size_t begin)
        : runs_(runs),
          begin_(begin),
          bad_(runs.groups_.size() - begin + 1),
          need_(need_of(1)),
          of_a_group_(runs.steps_.all_at_first ? 0 : std::max(need_, least_guess)) {}

    size_t length() {
      if (runs_.steps_.beyond_full ? !fits() : need_ >= runs_.limit_) return 1;
      while (good_ + 1 < bad_) fits() ? grow() : shrink();
      size_t const all = runs_.groups_.size() - begin_;
      for (size_t n = std::min(all, good_ + runs_.steps_.reach); n > good_; --n)
        if (need_of(n) <= runs_.limit_) return n;
      return good_;
    }

   private:
    static constexpr int64_t least_guess = 40960;

    int64_t need_of(size_t n) const { return runs_.order_of_.need(ops_of(runs_.first_groups(begin_, n))); }
    bool fits() const { return need_ <= runs_.limit_; }

    void grow() {
      constexpr size_t few = 64;  // and then twice as many at a time: else long graphs take too long
      size_t const most = std::min(bad_ - 1, std::max(few, 2 * good_));
      size_t n = good_ + 1;
      if (runs_.steps_.ahead == Steps::by_guess || n > few)
        for (int64_t guess = need_ + of_a_group_; n < most && guess <= runs_.limit_; guess += of_a_group_)
          ++n;
      look_at(n);
    }
    void shrink() {
      size_t n = bad_ - 1;
      if (runs_.steps_.back == Steps::by_guess)
        for (int64_t guess = need_ - of_a_group_; n > good_ && guess > runs_.limit_; guess -= of_a_group_)
          --n;
      look_at(n);
    }
    void look_at(size_t n) {
      int64_t const now = need_of(n), more = int64_t(n) - int64_t(last_);
      of_a_group_ = std::max(std::abs((now - need_) / more), least_guess);
      need_ = now;
      last_ = (fits() ? good_ : bad_) = n;
    }

    GreedyRuns const& runs_;
    size_t const begin_;
    size_t good_ = 1, bad_, last_ = 1;  // the last one that was looked at,
    int64_t need_, of_a_group_;         // what it needs, and by how much each group seems to change that
  };

  GroupRun first_groups(size_t begin, size_t n) const {
    return {groups_.begin() + begin, groups_.begin() + begin + n};
  }

  GroupRun const groups_;
  OpSetOrder const& order_of_;
  int64_t const limit_;
  Steps const steps_;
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
