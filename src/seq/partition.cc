// The order of the groups is fixed first, from the last to run to the first. What is left is where runs begin
// and end. The fewest bytes then pass from run to run if, for each place, the best way to get there is known:
// with a run that begins at some earlier place, and the best way to that one.
#include <numeric>
#include <unordered_map>

#include "src/seq/group_report.h"
#include "src/seq/pinned_partition.h"
#include "src/seq/set_partition.h"
#include "src/seq/subgraphs.h"

namespace {

using Groups = std::vector<DPGroupNode*>;

struct Plan {
  int64_t cost;
  std::vector<GroupRun> runs;
};

void find_heights(DPGraph<DPGroupNode> const& groups) {
  for (DPGroupNode* const g : std::views::reverse(topo_order<DPGroupNode>(groups, no_sort)))
    for (auto const& [reader, edge] : g->successors) g->height = std::max(g->height, reader->height + 1);
}

// ---- Which of the groups that may run last does so

// By their height.
Groups preferred_by_height(DPGraph<DPGroupNode> const& groups) {
  auto const sort = [](Groups& some) {
    std::ranges::stable_sort(some, std::ranges::greater(), [](DPGroupNode const* g) {
      return std::tuple(g->height, !g->predecessors.empty(), g->identity());
    });
  };
  Groups order = topo_order_of_set(groups.members(), sort, true);
  std::ranges::reverse(order);
  return order;
}

// Those of the branch that writes most, then those of the next one. A branch ends where data comes together
// or goes apart.
Groups preferred_by_branch(DPGraph<DPGroupNode> const& groups) {
  struct Branch {
    Groups groups;
    uint64_t bytes = 0;
  };
  std::vector<Branch> branches(1);
  Groups sources = groups.members();
  std::erase_if(sources, [](DPGroupNode const* g) { return !g->predecessors.empty(); });
  sort_groups_by_identity(sources);
  std::set<DPGroupNode const*> seen;
  struct Step {
    DPGroupNode* group;
    bool begins;
  };
  std::vector<Step> stack;
  if (!sources.empty()) stack.push_back({sources[0], false});
  while (!stack.empty()) {
    auto const [g, begins] = stack.back();
    stack.pop_back();
    if (!seen.insert(g).second) continue;
    if (begins || g->predecessors.size() > 1 || g->successors.size() > 1) branches.emplace_back();
    branches.back().groups.push_back(g);
    for (DPOpNode const* const n : g->members)
      if (n->new_out_bytes) branches.back().bytes += n->out_bytes;
    Groups next;
    for (auto const& [reader, edge] : g->successors) next.push_back(reader);
    sort_groups_by_identity(next);
    for (DPGroupNode* const reader : std::views::reverse(next)) stack.push_back({reader, next.size() > 1});
  }
  std::ranges::stable_sort(branches, std::ranges::greater(), &Branch::bytes);
  Groups order;
  for (Branch const& b : branches) order.insert(order.end(), b.groups.begin(), b.groups.end());
  for (auto const& g : groups.nodes())
    if (!seen.contains(g.get())) order.push_back(g.get());
  return order;
}

// All groups, each after those that read it: the preferred one of those that may come next.
Groups backward_order(Groups const& preferred) {
  std::unordered_map<DPGroupNode const*, std::pair<size_t, size_t>> state;  // rank, and readers to come
  std::set<std::pair<size_t, DPGroupNode*>> ready;
  for (size_t i = 0; i < preferred.size(); ++i) {
    state[preferred[i]] = {i, preferred[i]->successors.size()};
    if (preferred[i]->successors.empty()) ready.insert({i, preferred[i]});
  }
  Groups order;
  while (!ready.empty()) {
    DPGroupNode* const g = ready.begin()->second;
    ready.erase(ready.begin());
    order.push_back(g);
    for (auto const& [from, edge] : g->predecessors)
      if (auto& [rank, readers] = state.at(from); --readers == 0) ready.insert({rank, from});
  }
  return order;
}

// ---- Where runs begin and end

class Partition {
 public:
  Partition(Groups groups, uint32_t end_index, OpSetOrder const& order_of, SequencerOptions const& options)
      : groups_(std::move(groups)),
        order_of_(order_of),
        limit_(options.tcm_limit),
        ops_keep_their_order_(!options.parallelism.enable &&
                              (options.precompute_sort() || options.global_sort)),
        place_(end_index, none),
        last_reader_(end_index, none) {
    for (size_t i = 0; i < groups_.size(); ++i)
      for (DPOpNode const* const n : groups_[i]->members) place_[n->index] = int64_t(i);
    best_.push_back({0, 0});
    for (size_t i = 0; i < groups_.size(); ++i) add(int64_t(i));
  }

  Plan plan() const {
    Plan p = {best_.back().cost, {}};
    for (int64_t end = int64_t(groups_.size()); end > 0; end = best_[end].begin)
      p.runs.emplace_back(groups_.begin() + best_[end].begin, groups_.begin() + end);
    return p;
  }

 private:
  static constexpr int64_t none = -1;

  // The best way to a place: its last run begins there.
  struct Way {
    int64_t cost, begin;
  };
  // A run that begins at some place and has reached the present one.
  struct OpenRun {
    int64_t begin, fits_to, too_long_at;  // as far as that is known
  };

  void add(int64_t i) {
    open_.push_back({i, i, int64_t(groups_.size())});
    costs_.push_back(best_[i].cost);
    for (DPOpNode* const n : groups_[i]->members) add(*n, i);
    best_.push_back({std::numeric_limits<int64_t>::max(), i});
    size_t kept = 0;
    for (size_t k = 0; k < open_.size(); ++k) {
      if (costs_[k] < best_.back().cost) {
        if (!fits(open_[k], i)) {
          k = last_too_long(k, i);  // they end here for good
          continue;
        }
        best_.back() = {costs_[k], open_[k].begin};
      }
      open_[kept] = open_[k];
      costs_[kept++] = costs_[k];
    }
    open_.resize(kept);
    costs_.resize(kept);
  }

  // What the op adds to the cost of the runs, by where they begin.
  void add(DPOpNode& n, int64_t i) {
    if (!n.successors.empty()) {
      int64_t first = i, last = 0;  // places of its readers
      for (auto const& [reader, edge] : n.successors) {
        first = std::min(first, place_[reader->index]);
        last = std::max(last, place_[reader->index]);
      }
      change_costs(first + 1, i, n.out_bytes);       // leaves the run
      change_costs(0, last, -int64_t(n.out_bytes));  // no longer comes in
    }
    for (auto const& [producer, edge] : n.predecessors) {  // comes in, unless it did before
      change_costs(last_reader_[producer->index] + 1, i, producer->out_bytes);
      last_reader_[producer->index] = i;
    }
  }
  // Of the runs that begin at one of these places.
  void change_costs(int64_t first, int64_t last, int64_t bytes) {
    auto const begin = std::ranges::lower_bound(open_, first, {}, &OpenRun::begin) - open_.begin();
    auto const end = std::ranges::upper_bound(open_, last, {}, &OpenRun::begin) - open_.begin();
    for (auto k = begin; k < end; ++k) costs_[k] += bytes;
  }

  // A group that joins a run only adds ops between those that are there, so that the need only grows. Each
  // look goes far enough ahead to serve for a while.
  bool fits(OpenRun& run, int64_t last) {
    if (!ops_keep_their_order_) return run.begin == last || look_at(run.begin, last) <= limit_;
    while (run.fits_to < last && last < run.too_long_at) {
      int64_t const tried = last + std::min(last - run.begin, (run.too_long_at - last) / 2);
      (look_at(run.begin, tried) <= limit_ ? run.fits_to : run.too_long_at) = tried;
    }
    return last <= run.fits_to;
  }
  int64_t look_at(int64_t begin, int64_t last) {
    BatchedOrder all = order_of_(ops_of({groups_.begin() + begin, groups_.begin() + last + 1}), false, true);
    looked_at_ = {begin, last, std::move(all.order)};
    return peak_tcm(all.lifetimes, looked_at_.order.size());
  }

  // Shorter runs mostly keep the order of a longer one. Where that has many ops and is too long, it tells
  // which others are too: the need only falls as its last ops go.
  size_t last_too_long(size_t run, int64_t last) {
    constexpr size_t many_ops = 250;
    if (looked_at_.begin != open_[run].begin || looked_at_.last < last) look_at(open_[run].begin, last);
    if (looked_at_.order.size() <= many_ops) return run;
    auto const too_long = [&](OpenRun const& shorter) {
      DPOrder ops;
      std::ranges::copy_if(looked_at_.order, std::back_inserter(ops), [&](DPOpNode const* n) {
        return place_[n->index] >= shorter.begin && place_[n->index] <= last;
      });
      return peak_tcm_of_order(ops) > limit_;
    };
    return size_t(std::partition_point(open_.begin() + run + 1, open_.end() - 1, too_long) - open_.begin()) -
           1;
  }

  Groups const groups_;
  OpSetOrder const& order_of_;
  int64_t const limit_;
  bool const ops_keep_their_order_;
  std::vector<int64_t> place_, last_reader_;  // by the op's index
  std::vector<Way> best_;                     // by the number of groups
  std::vector<OpenRun> open_;                 // by where they begin
  std::vector<int64_t> costs_;                // of each, with the best way to where it begins
  struct {
    int64_t begin = none, last = none;
    DPOrder order = {};
  } looked_at_;  // the last run that was
};

}  // namespace

std::vector<GroupRun> partition(DPGraph<DPGroupNode> const& groups, uint32_t end_index,
                                OpSetOrder const& order_of, SequencerOptions const& options) {
  find_heights(groups);
  Groups const preferred =
      options.dp_largest_branch_first ? preferred_by_branch(groups) : preferred_by_height(groups);
  if (options.debug && options.algorithm != SequencerOptions::dp)
    write_correlation_dump({preferred.rbegin(), preferred.rend()});
  Groups const backward = backward_order(preferred);
  Plan const in_order = Partition(backward, end_index, order_of, options).plan();
  if (options.algorithm == SequencerOptions::dp_pin && in_order.runs.size() > 1)
    return pinned_partition(backward, order_of, options).value_or(in_order.runs);
  if (options.algorithm == SequencerOptions::dp)
    return set_partition(groups.members(), order_of, options, in_order.cost).value_or(in_order.runs);
  return in_order.runs;
}
