// Whether two ops may change places once their blocks have places in the fast memory.
#include "include/fa_alloc.h"
#include "src/fa_plan.h"

namespace fa {

// The records must already hold their places in units; here they become byte offsets. Setting the
// flag lets compute_ranges run, which throws until then.
void FancyAllocator::adopt_tcm_plan(std::span<BlockRecord* const> placed) {
  for (BlockRecord* b : placed) b->offset = b->tcm_offset_units * unit_bytes;
  tcm_planned_ = true;
}

static uint64_t bits_of(IntervalList const& list) {
  uint64_t bits = 0;
  // Unit u falls on bit u % 64, so ranges that overlap share a bit. Units 62 to 65 give four ones
  // turned by 62: bits 62, 63, 0 and 1.
  for (Interval const& i : list)
    bits |= i.size() < 64 ? std::rotl((1ull << i.size()) - 1, i.start % 64) : ~0ull;
  return bits;
}

OpRanges FancyAllocator::compute_ranges(Op const& op) {
  if (!tcm_planned_) throw std::out_of_range("minimap::at");  // as clients see it in the log
  OpRanges ranges;
  for (bool const inputs : {true, false})
    each_block(*this, op, inputs, MemoryClass::TCM, [&](BlockRecord const& b) {
      interval_list_add(inputs ? ranges.reads : ranges.writes,
                        {b.tcm_offset_units, b.tcm_offset_units + b.tcm_size_units});
    });
  ranges.read_bits = bits_of(ranges.reads);
  ranges.write_bits = bits_of(ranges.writes);
  return ranges;
}

// Disjoint bits rule out an overlap cheaply. Shared bits prove nothing, as units 0 and 64 both use
// bit 0, so the lists decide. Two reads of one place don't conflict.
bool blocks_conflict(OpRanges const& a, OpRanges const& b) {
  return (a.read_bits & b.write_bits && interval_list_intersects(a.reads, b.writes)) ||
         (b.read_bits & a.write_bits && interval_list_intersects(b.reads, a.writes)) ||
         (a.write_bits & b.write_bits && interval_list_intersects(a.writes, b.writes));
}

}  // namespace fa
