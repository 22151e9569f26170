// Two planners that put whole groups of blocks into the fast memory, those that live longest first, and
// change the order where that does not work out.
#include <numeric>
#include <tuple>

#include "include/log.h"
#include "src/fa_plan.h"

namespace fa {
namespace {

// Into the first gap that holds all, or else piece by piece into the largest ones below `cap`. Blocks that
// fit nowhere go behind everything else, and the answer is false.
bool place_group(BlockGroup& g, UnitSet const& occupied, uint32_t cap, UnitSet& scratch) {
  g.take_away();
  uint32_t const at = occupied.first_fit(g.units);
  if (at + g.units <= cap) return g.place(at, g.left.size()), true;
  scratch = occupied;
  while (!g.left.empty()) {
    Interval const gap = scratch.largest_gap_below(cap);
    size_t const n = g.count_fitting(gap.end - gap.start);
    if (n == 0) return g.place(scratch.first_fit(g.units_left), g.left.size()), false;
    scratch.add(g.place(gap.start, n));
  }
  return true;
}

class GroupPlanner {
 public:
  GroupPlanner(TcmDemand& demand, uint32_t tcm_units)
      : groups_(demand.groups), limit_(tcm_units), times_(demand.ends()), order_(groups_.size()) {
    std::iota(order_.begin(), order_.end(), 0);
  }

 protected:
  std::vector<BlockGroup>& groups_;
  uint32_t const limit_;
  IntervalTree times_;           // of the groups that have a place
  std::vector<uint32_t> order_;  // in which they get one
  size_t front_ = 0;             // so many of them come first, since they found none before
  UnitSet occupied_, scratch_;
};

// Places every group where no group is that lives at the same time.
class SimplePlanner : GroupPlanner {
 public:
  using GroupPlanner::GroupPlanner;

  bool plan() {
    for (int attempt = 0; attempt < 6; ++attempt) {
      times_.clear();
      for (uint32_t i : order_) place(i);
      auto const too_high = [&](uint32_t i) { return groups_[i].end() > limit_; };
      if (std::none_of(order_.begin(), order_.end(), too_high)) return true;
      front_ = std::stable_partition(order_.begin() + front_, order_.end(), too_high) - order_.begin();
    }
    return false;
  }

 private:
  void place(uint32_t i) {
    BlockGroup& g = groups_[i];
    occupied_.clear();
    times_.query(g.first, g.last, [&](uint32_t other) { occupied_.add(groups_[other].intervals); });
    place_group(g, occupied_, limit_, scratch_);
    times_.insert(i, g.first);
  }
};

// Lets groups hold their places also before they live, as long as nobody else needs them: then the ops that
// fill them can run early.
class ReservingPlanner : GroupPlanner {
 public:
  ReservingPlanner(TcmDemand& demand, uint32_t tcm_units)
      : GroupPlanner(demand, tcm_units), steps_(demand.live_units.size()), holds_(groups_.size()) {
    for (size_t i = 0; i < groups_.size(); ++i) holds_[i].from = groups_[i].first;
  }

  // After each failure the order changes or the cap falls, by turns.
  bool plan() {
    int64_t const quarter = std::max(limit_ / 4, 1u);
    bool first_round = true, hurry = false;
    for (int64_t cap = uint64_t(limit_) * 15 / 16;;) {
      if (attempt(uint32_t(cap), first_round || hurry)) return true;
      if (first_round || (hurry = !hurry))
        choose_front(first_round);
      else if ((cap -= quarter) < 0)
        return false;
      first_round = false;
    }
  }

 private:
  struct Hold {
    uint32_t from;  // the step from which on the group holds its place
    bool front = false;
  };

  // Groups that are not in front stay below `cap` while they can.
  bool attempt(uint32_t cap, bool stop_early) {
    times_.clear();
    front_by_end_.clear();
    uint32_t peak = 0;
    for (uint32_t i : order_) {
      BlockGroup& g = groups_[i];
      find_occupied(g);
      if (!place_group(g, occupied_, holds_[i].front ? limit_ : cap, scratch_)) make_room(g, cap);
      if (holds_[i].front)
        front_by_end_.insert(front_ending_before(g.last + 1), i);
      else if (g.end() <= cap)
        holds_[i].from = free_from(g);
      times_.insert(i, holds_[i].from);
      peak = std::max(peak, g.end());
      if (stop_early && peak > limit_) break;
    }
    return peak <= limit_;
  }

  void find_occupied(BlockGroup const& g) {
    occupied_.clear(), live_.clear(), waiting_.clear();
    times_.query(g.first, g.last, [&](uint32_t i) {
      BlockGroup const& other = groups_[i];
      occupied_.add(other.intervals);
      if (other.first <= g.last)
        live_.add(other.intervals);
      else
        waiting_.push_back(i);
    });
  }

  // Takes places from those that don't live yet, one after the other, until the group fits.
  void make_room(BlockGroup& g, uint32_t cap) {
    size_t asked = 0;
    bool placed = false;
    while (!placed && asked < waiting_.size()) {
      occupied_.remove(groups_[waiting_[asked++]].intervals);
      occupied_.add(live_);
      placed = occupied_.free_below(cap) >= g.units && place_group(g, occupied_, cap, scratch_);
    }
    if (!placed) place_group(g, occupied_, limit_, scratch_);
    for (uint32_t i : std::span(waiting_).first(asked))
      if (interval_list_intersects(groups_[i].intervals, g.intervals))
        times_.insert(i, holds_[i].from = g.last + 1);
  }

  // The first one of the groups in front that ends before a step.
  std::vector<uint32_t>::iterator front_ending_before(uint32_t step) {
    return std::partition_point(front_by_end_.begin(), front_by_end_.end(),
                                [&](uint32_t i) { return groups_[i].last >= step; });
  }

  // The step behind the last use of the place by a group in front.
  uint32_t free_from(BlockGroup const& g) {
    for (auto i = front_ending_before(g.first); i != front_by_end_.end(); ++i)
      if (interval_list_intersects(groups_[*i].intervals, g.intervals)) return groups_[*i].last + 1;
    return 0;
  }

  // In front come first those that live long or have large blocks, later those that went over the limit.
  void choose_front(bool first_round) {
    auto const lifetime = [&](uint32_t i) { return groups_[i].last - groups_[i].first + 1; };
    auto const difficult = [&](uint32_t i) {
      if (!first_round) return groups_[i].end() > limit_;
      return lifetime(i) >= steps_ / 8 ||
             std::any_of(groups_[i].blocks.begin(), groups_[i].blocks.end(),
                         [&](BlockRecord const* b) { return b->tcm_size_units >= limit_ / 16; });
    };
    auto const moved = order_.begin() + front_;
    auto const rest = std::stable_partition(moved, order_.end(), difficult);
    for (auto i = moved; i != rest; ++i) holds_[*i] = {groups_[*i].first, true};
    std::sort(order_.begin(), rest, [&](uint32_t a, uint32_t b) {
      return std::tuple(lifetime(b), groups_[b].units, groups_[b].last, a) <
             std::tuple(lifetime(a), groups_[a].units, groups_[a].last, b);
    });
    front_ = rest - order_.begin();
  }

  size_t const steps_;
  std::vector<Hold> holds_;
  UnitSet live_;
  std::vector<uint32_t> waiting_, front_by_end_;
};

}  // namespace

GraphStatus FancyAllocator::allocate_tcm_blocks(std::span<Op* const> run_list, bool reserving) {
  TcmDemand demand(*this, run_list);
  uint32_t const units = tcm_size_ / unit_bytes;
  // Where more blocks live at once than there is room for, no order helps.
  bool const possible = std::none_of(demand.live_units.begin(), demand.live_units.end(),
                                     [&](uint64_t live) { return live > units; });
  if (!possible ||
      !(reserving ? ReservingPlanner(demand, units).plan() : SimplePlanner(demand, units).plan())) {
    log_line(reserving
                 ? "tarsine/src/fa_alloc:2133:Failure to allocate within the VTCM size of 0x%llx bytes!\n"
                 : "tarsine/src/fa_alloc:1836:Failure to allocate within the VTCM size of 0x%llx bytes!\n",
             tcm_size_ + 0ull);
    return 14;
  }
  for (BlockRecord* b : demand.blocks) b->offset = b->tcm_offset_units * unit_bytes;
  remember_ops(run_list);
  return 0;
}

}  // namespace fa
