/*
 * Finds the cheapest split of groups into runs by dynamic programming over sets of groups, from
 * the last run back to the first. The constructor turns the graph into masks of readers and byte
 * counts; runs_below() takes the reached sets by size, and grow() tries the runs that can go in
 * front of each. best_ links each set to the one before it, and the result is read off these
 * links. An object serves a single call, as best_ and runs_ are not reset.
 */
#include "src/seq/set_partition.h"

#include <bit>
#include <unordered_map>

namespace {

// Sets of groups are bits.
class SetPartition {
 public:
  SetPartition(std::vector<DPGroupNode*> groups, OpSetOrder const& order_of, SequencerOptions const& options)
      : groups_(std::move(groups)), order_of_(order_of), limit_(options.tcm_limit) {
    // grow() takes the groups of a run by rising number and needs their readers first, so readers
    // must get lower numbers than what they read.
    std::ranges::sort(groups_, {}, [](DPGroupNode const* g) { return std::tuple(g->height, g->identity()); });
    std::unordered_map<DPOpNode const*, uint64_t> home;
    for (size_t i = 0; i < groups_.size(); ++i)
      for (DPOpNode const* const n : groups_[i]->members) home[n] = bit(i);
    std::map<std::pair<uint64_t, uint64_t>, int64_t> data;  // by where it is written and read
    std::set<DPOpNode const*> seen;
    auto const note = [&](DPOpNode const* n) {
      if (!seen.insert(n).second) return;
      uint64_t readers = 0;
      for (auto const& [reader, edge] : n->successors) readers |= home.at(reader);
      // A source belongs to no group and gets 0 as its writer, so cost_of() charges it to each run
      // that reads it.
      data[{home.contains(n) ? home.at(n) : 0, readers}] += n->out_bytes;
    };
    for (DPGroupNode const* const g : groups_) {
      readers_.push_back(0);
      for (DPOpNode const* const n : g->members) {
        note(n);
        for (auto const& [producer, edge] : n->predecessors) note(producer);
        for (auto const& [reader, edge] : n->successors) readers_.back() |= home.at(reader);
      }
    }
    for (auto const& [places, bytes] : data) data_.push_back({places.first, places.second, bytes});
  }

  std::optional<std::vector<GroupRun>> runs_below(int64_t cost) {
    if (groups_.empty()) return {};
    std::vector<std::vector<uint64_t>> found(groups_.size() + 1);  // by their number of groups
    found_ = &found;
    best_[0] = {0, 0};
    found[0] = {0};
    // grow() adds only to the lists of larger sets, so the cost of a set is final when its turn
    // comes.
    for (auto const& sets : found)
      for (size_t i = 0; i < sets.size(); ++i)
        if (!grow(sets[i], 0, 0)) return {};
    uint64_t covered = found.back().at(0);
    if (best_.at(covered).cost >= cost) return {};
    std::vector<GroupRun> runs;
    // The run added last is the first to execute, so walking back to the empty set gives the runs
    // in order of execution.
    for (; covered; covered = best_.at(covered).before)
      runs.push_back(run_of(covered & ~best_.at(covered).before));
    return runs;
  }

 private:
  static constexpr size_t most_runs = 100'000;
  static uint64_t bit(size_t i) { return uint64_t(1) << i; }

  struct Way {
    int64_t cost;
    uint64_t before;  // what the last run has been added to
  };
  struct Data {
    uint64_t written, read;  // by these groups
    int64_t bytes;
  };

  // Adds groups to a run, each after those that read it, from number `next` on: so each set comes up once.
  bool grow(uint64_t before, uint64_t run, size_t next) {
    for (size_t i = next; i < groups_.size(); ++i) {
      if (before & bit(i) || readers_[i] & ~(before | run | bit(i))) continue;
      if (++runs_ > most_runs) return false;
      uint64_t const longer = run | bit(i), covered = before | longer;
      int64_t const cost = best_.at(before).cost + cost_of(longer);
      auto const known = best_.find(covered);
      // Cost is compared first because fits() may have to order the ops. A dearer run is still
      // extended, as more groups can make it cheaper; one found not to fit is dropped. A lone
      // group skips that check, since it can't be divided.
      if (known == best_.end() || cost < known->second.cost) {
        if (run && !fits(longer)) continue;
        if (known == best_.end()) (*found_)[size_t(std::popcount(covered))].push_back(covered);
        best_[covered] = {cost, before};
      }
      if (!grow(before, longer, i + 1)) return false;
    }
    return true;
  }
  // Data written in the run costs its bytes once if it is read outside; other data costs them once
  // if it is read inside. So 100 bytes written in one run and read in two others add up to 300.
  int64_t cost_of(uint64_t run) const {
    int64_t sum = 0;
    for (Data const& d : data_)
      if (d.read & (d.written & run ? ~run : run)) sum += d.bytes;
    return sum;
  }
  GroupRun run_of(uint64_t set) const {
    GroupRun run;
    for (size_t i = 0; i < groups_.size(); ++i)
      if (set & bit(i)) run.push_back(groups_[i]);
    return run;
  }
  bool fits(uint64_t run) {
    auto const [known, is_new] = fits_.try_emplace(run);
    if (is_new) known->second = order_of_.need(ops_of(run_of(run))) <= limit_;
    return known->second;
  }

  std::vector<DPGroupNode*> groups_;
  OpSetOrder const& order_of_;
  int64_t const limit_;
  std::vector<uint64_t> readers_;  // of each group
  std::vector<Data> data_;
  std::unordered_map<uint64_t, Way> best_;
  std::unordered_map<uint64_t, bool> fits_;
  std::vector<std::vector<uint64_t>>* found_ = nullptr;
  size_t runs_ = 0;
};

}  // namespace

std::optional<std::vector<GroupRun>> set_partition(std::vector<DPGroupNode*> const& groups,
                                                   OpSetOrder const& order_of,
                                                   SequencerOptions const& options, int64_t cost) {
  return SetPartition(groups, order_of, options).runs_below(cost);
}
