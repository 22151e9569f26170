// Whether two ops may change places once their blocks have places in the fast memory.
#include "include/fa_alloc.h"
#include "src/fa_plan.h"

namespace fa {

void FancyAllocator::remember_ops(std::span<Op* const> run_list) {
  op_ranges_.clear();
  for (Op const* op : run_list) op_ranges_[op->id()].op = op;
}

// Worked out when they are first asked for.
FancyAllocator::OpRanges const& FancyAllocator::ranges(uint64_t op) {
  OpRanges& r = op_ranges_.at(op);
  if (r.known) return r;
  for (bool const inputs : {true, false})
    each_block(*this, *r.op, inputs, [&](BlockRecord const& b) {
      if (b.mem_class != MemoryClass::TCM) return;
      interval_list_add(inputs ? r.reads : r.writes,
                        {b.tcm_offset_units, b.tcm_offset_units + b.tcm_size_units});
    });
  r.known = true;
  return r;
}

bool FancyAllocator::blocks_conflict(uint64_t op_a, uint64_t op_b) {
  OpRanges const &a = ranges(op_a), &b = ranges(op_b);
  return interval_list_intersects(a.reads, b.writes) || interval_list_intersects(b.reads, a.writes) ||
         interval_list_intersects(a.writes, b.writes);
}

}  // namespace fa
