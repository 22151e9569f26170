// Whether two ops may change places once their blocks have places in the fast memory.
#include "include/fa_alloc.h"
#include "src/fa_plan.h"

namespace fa {

void FancyAllocator::adopt_tcm_plan(std::span<BlockRecord* const> placed, std::span<Op* const> run_list) {
  for (BlockRecord* b : placed) b->offset = b->tcm_offset_units * unit_bytes;
  op_ranges_.clear();
  for (Op const* op : run_list) op_ranges_[op->id()].op = op;
}

// Worked out when they are first asked for.
FancyAllocator::OpRanges const& FancyAllocator::compute_ranges(uint64_t op) {
  OpRanges& ranges = op_ranges_.at(op);
  if (ranges.known) return ranges;
  for (bool const inputs : {true, false})
    each_block(*this, *ranges.op, inputs, MemoryClass::TCM, [&](BlockRecord const& b) {
      interval_list_add(inputs ? ranges.reads : ranges.writes,
                        {b.tcm_offset_units, b.tcm_offset_units + b.tcm_size_units});
    });
  ranges.known = true;
  return ranges;
}

bool FancyAllocator::blocks_conflict(uint64_t op_a, uint64_t op_b) {
  OpRanges const &a = compute_ranges(op_a), &b = compute_ranges(op_b);
  return interval_list_intersects(a.reads, b.writes) || interval_list_intersects(b.reads, a.writes) ||
         interval_list_intersects(a.writes, b.writes);
}

}  // namespace fa
