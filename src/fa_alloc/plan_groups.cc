// Two planners that put whole groups of blocks into the fast memory, those that are needed last first, and
// change the order where that does not work out.
#include <numeric>
#include <optional>
#include <set>
#include <tuple>

#include "include/log.h"
#include "src/fa_alloc/plan.h"

namespace fa {
namespace {

// Groups are named by their numbers.
class GroupPlanner {
 public:
  GroupPlanner(TcmDemand& demand, uint32_t tcm_units)
      : groups_(demand.groups), limit_(tcm_units), order_(groups_.size()) {
    std::iota(order_.begin(), order_.end(), 0);
  }

 protected:
  // Beside what is occupied: into the first gap that holds all, or else piece by piece into the largest ones
  // below `cap`. Blocks that fit nowhere there go above it, and the answer is false.
  bool place_group(BlockGroup& g, UnitSet const& occupied, uint32_t cap) {
    g.clear_places();
    uint32_t const at = occupied.first_fit(g.total_units);
    if (at + g.total_units <= cap) {
      g.place_rest(at);
      return true;
    }
    with_pieces_ = occupied;
    while (!g.unplaced.empty()) {
      Interval const gap = with_pieces_.largest_gap_below(cap);
      size_t const n = g.count_fitting(gap.size());
      if (n == 0) {
        g.place_rest(with_pieces_.first_fit(g.unplaced_units));
        return false;
      }
      with_pieces_.add(g.place(gap.start, n));
    }
    return true;
  }

  // Lets those groups behind the front join it that are `difficult`.
  template <class F> void move_to_front(F difficult) {
    auto const rest = std::stable_partition(order_.begin() + front_, order_.end(),
                                            [&](uint32_t i) { return difficult(groups_[i]); });
    front_ = rest - order_.begin();
  }

  std::vector<BlockGroup>& groups_;
  uint32_t const limit_;         // the units that there are
  std::vector<uint32_t> order_;  // in which the groups get a place
  size_t front_ = 0;             // so many of them come first, since they are hard to place

 private:
  UnitSet with_pieces_;  // a member only to keep its memory
};

// Places every group where no group is that lives at the same time.
class SimplePlanner : GroupPlanner {
 public:
  SimplePlanner(TcmDemand& demand, uint32_t tcm_units)
      : GroupPlanner(demand, tcm_units), times_(demand.empty_tree()) {}

  bool plan() {
    constexpr int attempts = 6;
    auto const too_high = [&](BlockGroup const& g) { return g.end() > limit_; };
    for (int attempt = 0; attempt < attempts; ++attempt) {
      times_.clear();
      for (uint32_t i : order_) place(i);
      if (std::ranges::none_of(groups_, too_high)) return true;
      move_to_front(too_high);
    }
    return false;
  }

 private:
  void place(uint32_t i) {
    BlockGroup& g = groups_[i];
    occupied_.clear();
    times_.query(g.first, g.last, [&](uint32_t other) { occupied_.add(groups_[other].intervals); });
    place_group(g, occupied_, limit_);
    times_.insert(i, g.first);
  }

  IntervalTree times_;  // in which the groups that have a place live
  UnitSet occupied_;    // for the group that is being placed
};

// Who holds its place from when on: those in front while they live, all others perhaps also before.
class Reservations {
 public:
  explicit Reservations(TcmDemand const& demand) : groups_(demand.groups), times_(demand.empty_tree()) {
    for (BlockGroup const& g : groups_) start_.push_back(g.first);
  }

  // Nobody holds a place.
  void clear() {
    times_.clear();
    front_by_end_.clear();
    from_start_.clear();
    held_from_start_.clear();
  }

  void hold_in_front(uint32_t i) {
    BlockGroup const& g = groups_[i];
    front_by_end_.insert(front_ending_before(g.last + 1), i);
    times_.insert(i, g.first);
  }
  // Behind all in front, and by falling last uses. Where the group is not to hold its place as early as it
  // can, it does so from the step that it had last.
  void hold(uint32_t i, bool early) {
    if (early) start_[i] = free_from(groups_[i]);
    if (start_[i] > 0) return times_.insert(i, start_[i]);
    from_start_.insert(from_start_.end(), i);
    held_from_start_.add(groups_[i].intervals);
    times_.insert(i, groups_[i].first);
  }
  // The group doesn't hold its place before this step.
  void postpone(uint32_t i, uint32_t step) {
    if (from_start_.erase(i)) held_from_start_.remove(groups_[i].intervals);
    start_[i] = step;
    times_.insert(i, step);
  }

  // What others hold while a group lives.
  struct Neighbours {
    UnitSet occupied;
    UnitSet live;                   // by those that live then
    std::vector<uint32_t> waiting;  // the others, but for those that wait from step 0 on
  };
  void find_around(BlockGroup const& g, Neighbours& n) const {
    n.occupied = held_from_start_;
    n.live.clear();
    n.waiting.clear();
    times_.query(g.first, g.last, [&](uint32_t i) {
      BlockGroup const& other = groups_[i];
      n.occupied.add(other.intervals);
      if (other.first <= g.last)
        n.live.add(other.intervals);
      else
        n.waiting.push_back(i);
    });
  }
  // The first group from number `from` on that holds a place but doesn't live yet while `g` does.
  std::optional<uint32_t> next_waiting(BlockGroup const& g, Neighbours const& n, uint32_t from) const {
    auto const early = std::find_if(from_start_.lower_bound(from), from_start_.end(),
                                    [&](uint32_t i) { return groups_[i].first > g.last; });
    auto const other = std::ranges::lower_bound(n.waiting, from);
    if (other != n.waiting.end()) return early != from_start_.end() ? std::min(*early, *other) : *other;
    return early != from_start_.end() ? std::optional(*early) : std::nullopt;
  }

 private:
  // The first one of the groups in front that ends before a step.
  std::vector<uint32_t>::const_iterator front_ending_before(uint32_t step) const {
    return std::partition_point(front_by_end_.begin(), front_by_end_.end(),
                                [&](uint32_t i) { return groups_[i].last >= step; });
  }

  // The step behind the last use of the group's place by a group in front.
  uint32_t free_from(BlockGroup const& g) const {
    for (auto i = front_ending_before(g.first); i != front_by_end_.end(); ++i)
      if (interval_list_intersects(groups_[*i].intervals, g.intervals)) return groups_[*i].last + 1;
    return 0;
  }

  std::vector<BlockGroup> const& groups_;
  std::vector<uint32_t> start_;         // of each group behind the front
  std::vector<uint32_t> front_by_end_;  // those in front, by falling last use
  // In a long graph, as many groups as the memory has room for hold their places from step 0 on. They are in
  // the way of all that come after them, which end earlier, and so need not be looked up for each of those:
  // `times_` has only their lives. Their places don't overlap.
  IntervalTree times_;
  std::set<uint32_t> from_start_;
  UnitSet held_from_start_;
};

// Lets groups hold their places also before they live, as long as nobody else needs them: then the ops that
// fill them can run early. Only groups below a cap do that, and none of those in front.
class ReservingPlanner : GroupPlanner {
 public:
  ReservingPlanner(TcmDemand& demand, uint32_t tcm_units)
      : GroupPlanner(demand, tcm_units), steps_(demand.live_units.size()), held_(demand) {}

  // After each failure the order changes or the cap falls, by turns. An attempt after which the cap falls
  // need not find all groups that are too high.
  bool plan() {
    uint32_t const quarter = std::max(limit_ / 4, 1u);
    uint32_t cap = uint32_t(uint64_t(limit_) * 15 / 16);
    if (attempt(cap, stop_at_first_failure)) return true;
    choose_front(
        [&](BlockGroup const& g) { return g.lifetime() >= steps_ / 8 || g.largest_block() >= limit_ / 16; });
    for (;; cap -= quarter) {
      if (attempt(cap, place_all)) return true;
      choose_front([&](BlockGroup const& g) { return g.end() > limit_; });
      if (attempt(cap, stop_at_first_failure)) return true;
      if (cap < quarter) break;
    }
    return attempt_from_both_ends();
  }

 private:
  enum Effort { place_all, stop_at_first_failure };

  // Large blocks that follow each other, each made of the one before, may leave no room between the two. So
  // they go to the lower and to the upper end of the memory by turns, as they come.
  bool attempt_from_both_ends() {
    std::iota(order_.begin(), order_.end(), 0);
    front_ = 0;
    move_to_front([&](BlockGroup const& g) { return g.largest_block() >= limit_ / 8; });
    std::ranges::stable_sort(std::span(order_).first(front_), {},
                             [&](uint32_t i) { return groups_[i].first; });
    from_both_ends_ = true;
    return attempt(limit_, stop_at_first_failure);
  }
  bool place_at_an_end(BlockGroup& g, UnitSet const& occupied) {
    uint32_t at = occupied.first_fit(g.total_units);
    if (at + g.total_units > limit_) return place_group(g, occupied, limit_);
    if (at > 0)
      occupied.each_gap_below(limit_, [&](Interval gap) {
        if (gap.size() >= g.total_units) at = gap.end - g.total_units;
      });
    g.clear_places();
    g.place_rest(at);
    return true;
  }

  bool attempt(uint32_t cap, Effort effort) {
    held_.clear();
    bool fits = true;
    for (size_t position = 0; position < order_.size() && (fits || effort == place_all); ++position) {
      uint32_t const i = order_[position];
      BlockGroup& g = groups_[i];
      bool const in_front = position < front_;
      held_.find_around(g, around_);
      bool const placed = in_front && from_both_ends_
                              ? place_at_an_end(g, around_.occupied)
                              : place_group(g, around_.occupied, in_front ? limit_ : cap);
      if (!placed) make_room(g, cap);
      if (in_front)
        held_.hold_in_front(i);
      else
        held_.hold(i, g.end() <= cap);
      fits &= g.end() <= limit_;
    }
    return fits;
  }

  // Takes places from those that don't live yet, one after the other, until the group fits.
  void make_room(BlockGroup& g, uint32_t cap) {
    UnitSet& occupied = around_.occupied;
    std::vector<uint32_t> asked;
    bool placed = false;
    while (!placed) {
      std::optional<uint32_t> const next =
          held_.next_waiting(g, around_, asked.empty() ? 0 : asked.back() + 1);
      if (!next) break;
      asked.push_back(*next);
      occupied.remove(groups_[*next].intervals);
      occupied.add(around_.live);  // who waits may have a place that another group uses until then
      placed = occupied.free_below(cap) >= g.total_units && place_group(g, occupied, cap);
    }
    if (!placed) place_group(g, occupied, limit_);
    for (uint32_t i : asked)
      if (interval_list_intersects(groups_[i].intervals, g.intervals)) held_.postpone(i, g.last + 1);
  }

  // In front, the groups that live longest come first, then the largest, then the latest.
  template <class F> void choose_front(F difficult) {
    move_to_front(difficult);
    std::ranges::sort(std::span(order_).first(front_), std::greater(), [&](uint32_t i) {
      BlockGroup const& g = groups_[i];
      return std::tuple(g.lifetime(), g.total_units, g.last, -int64_t(i));
    });
  }

  size_t const steps_;
  Reservations held_;
  bool from_both_ends_ = false;
  Reservations::Neighbours around_;  // the group that is being placed
};

}  // namespace

GraphStatus FancyAllocator::allocate_tcm_blocks(std::span<Op* const> run_list, bool reserving) {
  TcmDemand demand(*this, run_list);
  uint32_t const units = tcm_size_ / unit_bytes;
  // Where more blocks live at once than there is room for, no order helps.
  bool const possible = std::ranges::all_of(demand.live_units, [&](uint64_t live) { return live <= units; });
  if (possible &&
      (reserving ? ReservingPlanner(demand, units).plan() : SimplePlanner(demand, units).plan())) {
    adopt_tcm_plan(demand.blocks);
    return 0;
  }
  log_line(reserving
               ? "tarsine/src/fa_alloc:2133:Failure to allocate within the VTCM size of 0x%llx bytes!\n"
               : "tarsine/src/fa_alloc:1836:Failure to allocate within the VTCM size of 0x%llx bytes!\n",
           tcm_size_ + 0ull);
  return status::out_of_vtcm;
}

}  // namespace fa
