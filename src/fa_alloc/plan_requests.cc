// A planner that looks for the best gap for each group of blocks, those first for which there is least room.
//
// Ops that bring data in (by DMA or on the vector threads) get their memory some steps before they are due,
// as far as a budget allows, so that they can run early.
#include <numeric>
#include <tuple>

#include "include/log.h"
#include "src/fa_alloc/plan.h"

namespace fa {
namespace {

enum PrefetchClass : uint8_t { by_dma, by_vector_threads, not_prefetched };

struct AllocRequest {
  BlockGroup& group;
  uint32_t reserve_start;  // from this step on the memory is the group's
  PrefetchClass prefetch_class = not_prefetched;
  // In units, where each group that lives beside this one leaves a gap that is just too small:
  int64_t deficit = 0;  // for its largest block: what is missing then, below 0
  int64_t slack = 0;    // for all of it: what is left then
};

// Requests have the numbers of their groups.
class RequestPlanner {
 public:
  RequestPlanner(TcmDemand& demand, uint32_t tcm_bytes, bool bestfit)
      : demand_(demand), tcm_bytes_(tcm_bytes), bestfit_(bestfit), times_(demand.empty_tree()) {
    for (BlockGroup& g : demand.groups) requests_.push_back({g, g.first});
  }

  void extend_lifetimes(std::span<Op* const> run_list, uint32_t budget_bytes);
  bool place_all();

 private:
  uint32_t limit() const { return tcm_bytes_ / unit_bytes; }
  void reserve_from(uint32_t request, uint32_t step);
  void find_tightness();
  std::vector<uint32_t> by_tightness() const;
  bool place(uint32_t request);
  // Those with these numbers reserve memory while the request does: it itself too, whose pieces keep their
  // places.
  using Neighbours = std::vector<uint32_t>;
  bool place_early(BlockGroup&, Neighbours const&);
  bool place_less_early(uint32_t request, Neighbours const&);
  bool place_when_due(uint32_t request, Neighbours const&);
  bool place_group(BlockGroup&, UnitSet const& occupied);
  bool place_in_pieces(BlockGroup&, std::vector<Interval> gaps);

  TcmDemand& demand_;
  uint32_t const tcm_bytes_;
  bool const bestfit_;
  std::vector<AllocRequest> requests_;
  IntervalTree times_;  // in which memory is reserved
  size_t pieces_ = 0;   // that requests were cut into, besides the last one of each
};

// Moves the starts of what an op makes towards the ops that it reads from, step by step while the budget
// lasts.
void RequestPlanner::extend_lifetimes(std::span<Op* const> run_list, uint32_t budget_bytes) {
  std::vector<std::vector<AllocRequest*>> made_by(run_list.size());
  for (AllocRequest& r : requests_) made_by[r.group.first].push_back(&r);
  pelk::minObj::hashmap<Tensor const*, uint32_t, false>
      produced;  // the step at which a tensor counts as made
  for (uint32_t step = 0; step < run_list.size(); ++step) {
    Op const& op = *run_list[step];
    auto const [inputs, outputs] = op.num_inputs_outputs();
    uint64_t const flags = op.get_flag_word();
    uint32_t start = step;
    if (flags & (pelk::for_dma | pelk::for_zel) && !made_by[step].empty()) {
      uint64_t units = 0;
      for (AllocRequest* r : made_by[step]) {
        r->prefetch_class = flags & pelk::for_dma ? by_dma : by_vector_threads;
        units += r->group.total_units;
      }
      uint32_t earliest = 0;
      for (uint32_t i = 0; i < inputs; ++i)
        if (auto const* const input = produced.find(op.get_input_output(i, true)))
          earliest = std::max(earliest, input->value + 1);
      while (start > earliest && (demand_.live_units[start - 1] + units) * unit_bytes <= budget_bytes)
        demand_.live_units[--start] += units;
      for (AllocRequest* r : made_by[step]) r->reserve_start = start;
    }
    for (uint32_t i = 0; i < outputs; ++i) produced[op.get_input_output(i, false)] = start;
  }
}

void RequestPlanner::find_tightness() {
  struct Sum {
    int64_t units = 0, groups = 0;
    Sum operator+(Sum const& other) const { return {units + other.units, groups + other.groups}; }
  };
  // For each step, of the groups whose first or last use comes before it.
  auto const sums_before = [&](uint32_t BlockGroup::*use) {
    std::vector<Sum> sums(demand_.live_units.size() + 1);
    for (BlockGroup const& g : demand_.groups) sums[g.*use + 1] = sums[g.*use + 1] + Sum{g.total_units, 1};
    std::partial_sum(sums.begin(), sums.end(), sums.begin());
    return sums;
  };
  std::vector<Sum> const begun = sums_before(&BlockGroup::first), ended = sums_before(&BlockGroup::last);

  for (AllocRequest& r : requests_) {
    BlockGroup const& g = r.group;
    int64_t const overlap_units = begun[g.last + 1].units - ended[g.first].units;
    int64_t const overlap_count = begun[g.last + 1].groups - ended[g.first].groups;
    int64_t const room = int64_t(limit()) - g.total_units - overlap_units;
    r.deficit = std::min<int64_t>(0, room - (int64_t(g.largest_block()) - 1) * overlap_count);
    r.slack = room - (int64_t(g.total_units) - 1) * overlap_count;
  }
}

// Those with a deficit first, the largest first, then the latest. The others by class, then by slack.
std::vector<uint32_t> RequestPlanner::by_tightness() const {
  using Key = std::tuple<int64_t, int64_t, int64_t>;
  std::vector<uint32_t> order(requests_.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](uint32_t i) {
    AllocRequest const& r = requests_[i];
    return r.deficit ? Key(r.deficit, -int64_t(r.group.last), 0) : Key(0, r.prefetch_class, r.slack);
  });
  return order;
}

bool RequestPlanner::place_all() {
  find_tightness();
  for (uint32_t i = 0; i < requests_.size(); ++i) {
    requests_[i].group.clear_places();
    times_.insert(i, requests_[i].reserve_start);
  }
  size_t placed = 0;
  for (uint32_t i : by_tightness()) {
    if (!place(i)) {
      log_line("Cannot allocate size: %zu, index %zu of %zu\n",
               size_t(requests_[i].group.unplaced_units) * unit_bytes, placed, requests_.size() + pieces_);
      log_line("tarsine/src/fa_alloc:3132:Failure to allocate within the VTCM size of 0x%llx bytes!\n",
               tcm_bytes_ + 0ull);
      return false;
    }
    ++placed;
  }
  return true;
}

void RequestPlanner::reserve_from(uint32_t request, uint32_t step) {
  requests_[request].reserve_start = step;
  times_.insert(request, step);
}

bool RequestPlanner::place(uint32_t request) {
  AllocRequest const& r = requests_[request];
  Neighbours neighbours;
  times_.query(r.reserve_start, r.group.last, [&](uint32_t other) { neighbours.push_back(other); });
  return place_early(r.group, neighbours) || place_less_early(request, neighbours) ||
         place_when_due(request, neighbours);
}

// With all reservations as they are.
bool RequestPlanner::place_early(BlockGroup& g, Neighbours const& neighbours) {
  UnitSet occupied;
  for (uint32_t const i : neighbours) occupied.add(requests_[i].group.intervals);
  return place_group(g, occupied);
}

// Behind the neighbours that end before the group is due.
bool RequestPlanner::place_less_early(uint32_t request, Neighbours const& neighbours) {
  BlockGroup& g = requests_[request].group;
  uint32_t latest_end = 0;
  UnitSet occupied;
  for (uint32_t i : neighbours) {
    BlockGroup const& other = requests_[i].group;
    if (other.last < g.first)
      latest_end = std::max(latest_end, other.last);
    else
      occupied.add(other.intervals);
  }
  if (latest_end == 0) return false;
  reserve_from(request, latest_end + 1);
  return place_group(g, occupied);
}

// Neither the group nor a neighbour with a place gets memory early any more.
bool RequestPlanner::place_when_due(uint32_t request, Neighbours const& neighbours) {
  BlockGroup& g = requests_[request].group;
  reserve_from(request, g.first);
  UnitSet occupied;
  for (uint32_t i : neighbours) {
    BlockGroup const& other = requests_[i].group;
    if (other.intervals.empty()) continue;
    reserve_from(i, other.first);
    if (other.first <= g.last && other.last >= g.first) occupied.add(other.intervals);
  }
  return place_group(g, occupied);
}

// Beside what is occupied, in one gap if one is large enough.
bool RequestPlanner::place_group(BlockGroup& g, UnitSet const& occupied) {
  std::vector<Interval> gaps;
  occupied.each_gap_below(limit(), [&](Interval gap) { gaps.push_back(gap); });
  Interval const* best = nullptr;
  uint32_t free = 0;
  for (Interval const& gap : gaps) {
    free += gap.size();
    if (gap.size() >= g.unplaced_units && (!best || (bestfit_ && gap.size() < best->size()))) best = &gap;
  }
  if (!best) return free > g.unplaced_units && g.unplaced.size() > 1 && place_in_pieces(g, std::move(gaps));
  g.place_rest(best->start);
  return true;
}

// The largest blocks into the largest gaps. What found a place keeps it, even when others find none.
bool RequestPlanner::place_in_pieces(BlockGroup& g, std::vector<Interval> gaps) {
  std::ranges::stable_sort(gaps, std::greater(), &Interval::size);
  std::ranges::stable_sort(g.unplaced, std::greater(), &BlockRecord::tcm_size_units);
  for (Interval const& gap : gaps) {
    size_t const n = g.count_fitting(gap.size());
    if (n == 0) return false;
    g.place(gap.start, n);
    if (g.unplaced.empty()) return true;
    ++pieces_;
  }
  return false;
}

}  // namespace

GraphStatus FancyAllocator::allocate_tcm_blocks_bestfit(std::span<Op* const> run_list, bool bestfit,
                                                        uint32_t extension_bytes) {
  TcmDemand demand(*this, run_list);
  RequestPlanner planner(demand, tcm_size_, bestfit);
  planner.extend_lifetimes(run_list, extension_bytes);
  if (!planner.place_all()) return status::out_of_vtcm;
  adopt_tcm_plan(demand.blocks);
  return 0;
}

}  // namespace fa
