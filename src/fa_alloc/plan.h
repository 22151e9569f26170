// What the planners share: which blocks live when. They count time in steps of the run list.
#pragma once
#include <span>
#include <vector>

#include "include/fa_alloc.h"
#include "src/fa_alloc/intervals.h"

namespace fa {

// Calls f with the record of each block of one memory class that an op reads, or writes.
template <class F>
void each_block(FancyAllocator& allocator, Op const& op, bool inputs, MemoryClass mem_class, F f) {
  pelk::MemBlockEnumWrapper enumerator([&](Tensor const*, MemoryClass, std::span<void* const> table) {
    for (void* id : table)
      if (BlockRecord* const b = allocator.block(id); b && b->mem_class == mem_class) f(*b);
  });
  op.enumerate_blocks(enumerator, inputs);
}

// The blocks of a memory class that the ops of a run list write, in that order. Sets the steps that use them.
std::vector<BlockRecord*> find_lifetimes(FancyAllocator&, std::span<Op* const> run_list, MemoryClass);

// Blocks that come and go together, and so find their places in the fast memory together.
struct BlockGroup {
  uint32_t first, last;  // steps that use them
  std::span<BlockRecord*> members;
  uint32_t total_units;
  // While it is placed:
  IntervalList intervals{};  // of the members that have a place
  std::span<BlockRecord*> unplaced{};
  uint32_t unplaced_units = 0;

  uint32_t lifetime() const { return last - first + 1; }
  uint32_t largest_block() const;  // in units
  uint32_t end() const { return intervals.empty() ? 0 : intervals.back().end; }

  // Takes all places away. Comes before the first one is given, too.
  void clear_places();
  // Puts the next n unplaced blocks behind each other, and returns the range that they take.
  Interval place(uint32_t at, size_t n);
  Interval place_rest(uint32_t at) { return place(at, unplaced.size()); }
  // How many of the unplaced blocks, in their order, fit into so many units.
  size_t count_fitting(uint32_t room) const;
};

// The blocks in fast memory that the ops of a run list write.
struct TcmDemand {
  TcmDemand(FancyAllocator&, std::span<Op* const> run_list);
  IntervalTree empty_tree() const;  // for times that end as the groups do, by their numbers

  std::vector<BlockRecord*> blocks;  // by falling last use, then by first use
  std::vector<BlockGroup> groups;    // in the same order
  std::vector<uint64_t> live_units;  // at each step
};

}  // namespace fa
