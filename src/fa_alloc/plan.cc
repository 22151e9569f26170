/*
 * Finds out when blocks live and gathers those that live alike, so that they can be placed
 * together. find_lifetimes stamps first and last uses into the records; TcmDemand sorts its
 * result, cuts it into groups and sums the units needed at each step. A group then places its
 * blocks from the front of its unplaced ones.
 */
#include "src/fa_alloc/plan.h"

#include <numeric>

namespace fa {

// Returns only blocks that some op writes, by rising first use. One written at steps 2 and 5 and
// read at 7 is listed once, living from 2 to 7.
std::vector<BlockRecord*> find_lifetimes(FancyAllocator& allocator, std::span<Op* const> run_list,
                                         MemoryClass mem_class) {
  std::vector<BlockRecord*> written;
  std::vector<bool> seen(allocator.blocks().size());
  for (uint32_t step = 0; step < run_list.size(); ++step) {
    Op const& op = *run_list[step];
    if (mem_class != MemoryClass::TCM && op.get_flag_word() & pelk::null_exec) continue;
    each_block(allocator, op, true, mem_class, [&](BlockRecord& b) { b.last_use = step; });
    each_block(allocator, op, false, mem_class, [&](BlockRecord& b) {
      b.last_use = step;
      if (seen[allocator.index_of(b)]) return;
      seen[allocator.index_of(b)] = true;
      b.first_use = step;
      written.push_back(&b);
    });
  }
  return written;
}

// ---- Groups

uint32_t BlockGroup::largest_block() const {
  // Needs a member; TcmDemand makes no empty groups.
  return std::ranges::max(members, {}, &BlockRecord::tcm_size_units)->tcm_size_units;
}

void BlockGroup::clear_places() {
  intervals.clear();
  unplaced = members;
  unplaced_units = total_units;
}

// Sizes 3 and 2 placed at 10 get offsets 10 and 13, and 10 to 15 is returned. The caller must have
// checked the room.
Interval BlockGroup::place(uint32_t at, size_t n) {
  Interval taken{at, at};
  for (BlockRecord* b : unplaced.first(n)) {
    b->tcm_offset_units = taken.end;
    taken.end += b->tcm_size_units;
  }
  interval_list_add(intervals, taken);
  unplaced = unplaced.subspan(n);
  unplaced_units -= taken.size();
  return taken;
}

// Stops at the first block that is too long, since place takes them in order: sizes 3, 2, 4, 1 in
// a room of 6 give 2.
size_t BlockGroup::count_fitting(uint32_t room) const {
  size_t n = 0;
  for (; n < unplaced.size() && unplaced[n]->tcm_size_units <= room; ++n) room -= unplaced[n]->tcm_size_units;
  return n;
}

// ---- All of them

// A stable counting sort.
static std::vector<BlockRecord*> by_falling_last_use(std::vector<BlockRecord*> const& blocks, size_t steps) {
  std::vector<uint32_t> next_place(steps);  // for each last use
  for (BlockRecord const* b : blocks) ++next_place[b->last_use];
  // Summed from the back, each entry becomes the number of blocks with a later last use.
  std::exclusive_scan(next_place.rbegin(), next_place.rend(), next_place.rbegin(), 0u);
  std::vector<BlockRecord*> sorted(blocks.size());
  for (BlockRecord* b : blocks) sorted[next_place[b->last_use]++] = b;
  return sorted;
}

TcmDemand::TcmDemand(FancyAllocator& allocator, std::span<Op* const> run_list)
    : blocks(by_falling_last_use(find_lifetimes(allocator, run_list, MemoryClass::TCM), run_list.size())),
      live_units(run_list.size()) {
  // Equal lifetimes are neighbours here, because the stable sort kept the order of first uses. The
  // groups point into blocks, whose storage must therefore stay put.
  for (auto from = blocks.begin(); from != blocks.end();) {
    uint32_t const first = (*from)->first_use, last = (*from)->last_use;
    uint64_t units = 0;
    auto to = from;
    for (; to != blocks.end() && (*to)->first_use == first && (*to)->last_use == last; ++to) {
      (*to)->tcm_size_units = uint32_t(round_up((*to)->size, unit_bytes) / unit_bytes);
      units += (*to)->tcm_size_units;
    }
    groups.push_back({first, last, {from, to}, uint32_t(std::min<uint64_t>(units, UINT32_MAX))});
    // Only the changes for now.
    live_units[first] += units;
    // 5 units living from 2 to 4 add 5 at step 2 and take it away at 5.
    if (last + 1 < live_units.size()) live_units[last + 1] -= units;
    from = to;
  }
  std::partial_sum(live_units.begin(), live_units.end(), live_units.begin());
}

// Number i in the tree is groups[i]; their falling ends are the order it needs.
IntervalTree TcmDemand::empty_tree() const {
  std::vector<uint32_t> ends;
  for (BlockGroup const& g : groups) ends.push_back(g.last);
  return IntervalTree(std::move(ends));
}

}  // namespace fa
