// Whether two ops may change places once their blocks have places in the fast memory.
#include "include/fa_alloc.h"
#include "src/fa_alloc/plan.h"

namespace fa {

void FancyAllocator::adopt_tcm_plan(std::span<BlockRecord* const> placed) {
  for (BlockRecord* b : placed) b->offset = b->tcm_offset_units * unit_bytes;
  tcm_planned_ = true;
}

// A bit for each number from `first` to `last`, modulo 64.
static uint64_t digits(uint32_t first, uint32_t last) {
  return std::rotl(~0ull >> (63 - std::min(last - first, 63u)), first % 64);
}

OpRanges FancyAllocator::compute_ranges(Op const& op) {
  if (!tcm_planned_) throw std::out_of_range("minimap::at");  // as clients see it in the log
  auto const units = [&](bool inputs) {
    OpRanges::Units all;
    each_block(*this, op, inputs, MemoryClass::TCM, [&](BlockRecord const& b) {
      interval_list_add(all.list, {b.tcm_offset_units, b.tcm_offset_units + b.tcm_size_units});
    });
    for (auto const [start, end] : all.list) {
      all.low_digits |= digits(start, end - 1);
      all.high_digits |= digits(start / 64, (end - 1) / 64);
    }
    return all;
  };
  return {units(true), units(false)};
}

static bool meet(OpRanges::Units const& a, OpRanges::Units const& b) {
  return a.low_digits & b.low_digits && a.high_digits & b.high_digits &&
         interval_list_intersects(a.list, b.list);
}

bool blocks_conflict(OpRanges const& a, OpRanges const& b) {
  return meet(a.reads, b.writes) || meet(b.reads, a.writes) || meet(a.writes, b.writes);
}

}  // namespace fa
