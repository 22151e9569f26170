// A planner that looks for the best gap for each group of blocks, those first for which there is least room.
//
// Ops that bring data in (by DMA or on the vector threads) get their memory some steps before they are due,
// as far as a budget allows, so that they can run early.
#include <numeric>
#include <tuple>

#include "include/log.h"
#include "src/fa_plan.h"

namespace fa {
namespace {

struct AllocRequest {
  BlockGroup* blocks;
  uint32_t reserve_start;          // from this step on the memory is theirs
  uint8_t prefetch_class = 2;      // 0 comes by DMA, 1 from the vector threads
  int64_t deficit = 0, slack = 0;  // how much is missing or left over when everything falls badly
};

class RequestPlanner {
 public:
  RequestPlanner(TcmDemand& demand, uint32_t tcm_units, bool bestfit)
      : demand_(demand), limit_(tcm_units), bestfit_(bestfit), times_(demand.ends()) {
    for (BlockGroup& g : demand.groups) requests_.push_back({&g, g.first});
  }

  void extend_lifetimes(std::span<Op* const> run_list, uint32_t budget_bytes);
  GraphStatus place_all(uint32_t tcm_bytes);

 private:
  void find_tightness();
  std::vector<uint32_t> by_tightness() const;
  bool place(uint32_t request);
  bool place_request(BlockGroup&);

  TcmDemand& demand_;
  uint32_t const limit_;
  bool const bestfit_;
  std::vector<AllocRequest> requests_;  // in the order of the groups
  IntervalTree times_;                  // in which memory is reserved
  UnitSet occupied_;
  std::vector<uint32_t> neighbours_;
  size_t pieces_ = 0;  // that requests were cut into, besides the last one
};

// Moves the starts of what an op makes towards the ops that it reads from, step by step while the budget
// lasts.
void RequestPlanner::extend_lifetimes(std::span<Op* const> run_list, uint32_t budget_bytes) {
  std::vector<std::vector<AllocRequest*>> made_by(run_list.size());
  for (AllocRequest& r : requests_) made_by[r.blocks->first].push_back(&r);
  pelk::minObj::hashmap<Tensor const*, uint32_t, false> producer;
  std::vector<uint32_t> produced(run_list.size());  // the step from which on an op counts as run
  for (uint32_t step = 0; step < run_list.size(); ++step) {
    Op const& op = *run_list[step];
    auto const [inputs, outputs] = op.num_inputs_outputs();
    uint64_t const flags = op.get_flag_word();
    uint32_t start = step;
    if (flags & (pelk::for_dma | pelk::for_zel) && !made_by[step].empty()) {
      uint64_t units = 0;
      for (AllocRequest* r : made_by[step]) {
        r->prefetch_class = flags & pelk::for_dma ? 0 : 1;
        units += r->blocks->units;
      }
      uint32_t earliest = 0;
      for (uint32_t i = 0; i < inputs; ++i)
        if (auto const* const p = producer.find(op.get_input_output(i, true)))
          earliest = std::max(earliest, produced[p->value] + 1);
      while (start > earliest && (demand_.live_units[start - 1] + units) * unit_bytes <= budget_bytes)
        demand_.live_units[--start] += units;
      for (AllocRequest* r : made_by[step]) r->reserve_start = start;
    }
    produced[step] = start;
    for (uint32_t i = 0; i < outputs; ++i) producer[op.get_input_output(i, false)] = step;
  }
}

void RequestPlanner::find_tightness() {
  // Of all groups that begin, or end, up to a step.
  struct sums {
    int64_t units = 0, count = 0;
  };
  std::vector<sums> begun(demand_.live_units.size() + 1), ended(begun);  // before that step
  for (BlockGroup const& g : demand_.groups) {
    begun[g.first + 1].units += g.units, ++begun[g.first + 1].count;
    ended[g.last + 1].units += g.units, ++ended[g.last + 1].count;
  }
  for (auto* list : {&begun, &ended})
    for (size_t i = 1; i < list->size(); ++i)
      (*list)[i].units += (*list)[i - 1].units, (*list)[i].count += (*list)[i - 1].count;

  for (AllocRequest& r : requests_) {
    BlockGroup const& g = *r.blocks;
    int64_t const units = begun[g.last + 1].units - ended[g.first].units;
    int64_t const count = begun[g.last + 1].count - ended[g.first].count;
    int64_t largest = 0;
    for (BlockRecord const* b : g.blocks) largest = std::max<int64_t>(largest, b->tcm_size_units);
    int64_t const room = int64_t(limit_) - g.units - units;
    r.deficit = std::min<int64_t>(0, room - (largest - 1) * count);
    r.slack = room - (int64_t(g.units) - 1) * count;
  }
}

std::vector<uint32_t> RequestPlanner::by_tightness() const {
  std::vector<uint32_t> order(requests_.size());
  std::iota(order.begin(), order.end(), 0);
  auto const key = [&](AllocRequest const& r) {
    return r.deficit ? std::tuple(r.deficit, -int64_t(r.blocks->last), int64_t(0))
                     : std::tuple(int64_t(0), int64_t(r.prefetch_class), r.slack);
  };
  std::stable_sort(order.begin(), order.end(),
                   [&](uint32_t a, uint32_t b) { return key(requests_[a]) < key(requests_[b]); });
  return order;
}

GraphStatus RequestPlanner::place_all(uint32_t tcm_bytes) {
  find_tightness();
  for (uint32_t i = 0; i < requests_.size(); ++i) {
    requests_[i].blocks->take_away();
    times_.insert(i, requests_[i].reserve_start);
  }
  size_t placed = 0;
  for (uint32_t i : by_tightness()) {
    if (!place(i)) {
      log_line("Cannot allocate size: %zu, index %zu of %zu\n",
               size_t(requests_[i].blocks->units_left) * unit_bytes, placed, requests_.size() + pieces_);
      log_line("tarsine/src/fa_alloc:3132:Failure to allocate within the VTCM size of 0x%llx bytes!\n",
               tcm_bytes + 0ull);
      return 14;
    }
    ++placed;
  }
  return 0;
}

bool RequestPlanner::place(uint32_t i) {
  AllocRequest& r = requests_[i];
  BlockGroup& g = *r.blocks;
  neighbours_.clear(), occupied_.clear();
  times_.query(r.reserve_start, g.last, [&](uint32_t other) {
    neighbours_.push_back(other);
    occupied_.add(requests_[other].blocks->intervals);
  });
  if (place_request(g)) return true;

  // Not so early: behind those that end before the op is due.
  if (r.reserve_start < g.first) {
    uint32_t highest = 0;
    occupied_.clear();
    for (uint32_t other : neighbours_) {
      BlockGroup const& o = *requests_[other].blocks;
      if (o.last < g.first)
        highest = std::max(highest, o.last);
      else
        occupied_.add(o.intervals);
    }
    if (highest > 0) {
      times_.insert(i, r.reserve_start = highest + 1);
      if (place_request(g)) return true;
    }
  }

  // Nobody here gets memory early.
  occupied_.clear();
  times_.insert(i, r.reserve_start = g.first);
  for (uint32_t other : neighbours_) {
    AllocRequest& o = requests_[other];
    if (o.blocks->intervals.empty()) continue;
    times_.insert(other, o.reserve_start = o.blocks->first);
    if (o.blocks->first <= g.last && o.blocks->last >= g.first) occupied_.add(o.blocks->intervals);
  }
  return place_request(g);
}

// Into one gap or, where none is large enough, block by block into the largest ones. What found a place keeps
// it, even when others find none.
bool RequestPlanner::place_request(BlockGroup& g) {
  std::vector<Interval> gaps;
  auto const collect = [&](Interval gap) { return gaps.push_back(gap), false; };
  if (uint32_t const end = occupied_.each_gap(collect); end < limit_) collect({end, limit_});

  auto const size = [](Interval gap) { return gap.end - gap.start; };
  Interval const* best = nullptr;
  uint32_t free = 0;
  for (Interval const& gap : gaps) {
    free += size(gap);
    if (size(gap) >= g.units_left && (!best || (bestfit_ && size(gap) < size(*best)))) best = &gap;
  }
  if (best) return g.place(best->start, g.left.size()), true;
  if (free <= g.units_left || g.left.size() <= 1) return false;

  std::stable_sort(gaps.begin(), gaps.end(), [&](Interval a, Interval b) { return size(a) > size(b); });
  std::stable_sort(g.left.begin(), g.left.end(), [](BlockRecord const* a, BlockRecord const* b) {
    return a->tcm_size_units > b->tcm_size_units;
  });
  for (Interval const& gap : gaps) {
    size_t const n = g.count_fitting(size(gap));
    if (n == 0) return false;
    g.place(gap.start, n);
    if (g.left.empty()) return true;
    ++pieces_;
  }
  return false;
}

}  // namespace

GraphStatus FancyAllocator::allocate_tcm_blocks_bestfit(std::span<Op* const> run_list, bool bestfit,
                                                        uint32_t extension_bytes) {
  TcmDemand demand(*this, run_list);
  RequestPlanner planner(demand, tcm_size_ / unit_bytes, bestfit);
  planner.extend_lifetimes(run_list, extension_bytes);
  if (GraphStatus const s = planner.place_all(tcm_size_)) return s;
  for (BlockRecord* b : demand.blocks) b->offset = b->tcm_offset_units * unit_bytes;
  remember_ops(run_list);
  return 0;
}

}  // namespace fa
