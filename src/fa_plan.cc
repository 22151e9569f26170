/*
 * Finds out at which steps blocks are in use, and sorts those of the fast memory into groups with
 * equal times. find_lifetimes stores the steps in the records themselves, and TcmDemand reads them
 * from there to order the blocks, form the groups and add up the units in use at each step. A
 * later call for the same blocks overwrites these times.
 */
#include "src/fa_plan.h"

namespace fa {

std::vector<BlockRecord*> find_lifetimes(FancyAllocator& allocator, std::span<Op* const> run_list,
                                         MemoryClass mem_class) {
  std::vector<BlockRecord*> written;
  std::vector<bool> seen(allocator.blocks().size());
  for (uint32_t step = 0; step < run_list.size(); ++step) {
    Op const& op = *run_list[step];
    if (mem_class != MemoryClass::TCM && op.get_flag_word() & pelk::null_exec) continue;
    for (bool const inputs : {false, true})
      each_block(allocator, op, inputs, [&](BlockRecord& b) {
        if (b.mem_class != mem_class) return;
        b.last_use = step;
        // A proxy into the bit vector, not a copy: setting `known` below marks the block as seen.
        auto known = seen[&b - allocator.blocks().data()];
        if (inputs || known) return;
        known = true;
        b.first_use = step;
        written.push_back(&b);
      });
  }
  return written;
}

TcmDemand::TcmDemand(FancyAllocator& allocator, std::span<Op* const> run_list) : live_units(run_list.size()) {
  // They come in the order of their first use, so they only have to be told apart by the last one.
  std::vector<BlockRecord*> const written = find_lifetimes(allocator, run_list, MemoryClass::TCM);
  std::vector<uint32_t> living_longer(run_list.size() + 1);
  for (BlockRecord* b : written) {
    b->tcm_size_units = (uint64_t(b->size) + unit_bytes - 1) / unit_bytes;
    ++living_longer[b->last_use];
  }
  // Now entry s counts the blocks used at step s or later, so entry last_use + 1 is the first
  // index for a block. Last uses 5, 3, 5 give the indices 0, 2, 1; equal ones keep the order of
  // their first use.
  for (size_t step = run_list.size(); step--;) living_longer[step] += living_longer[step + 1];
  blocks.resize(written.size());
  for (BlockRecord* b : written) blocks[living_longer[b->last_use + 1]++] = b;

  for (auto from = blocks.begin(); from != blocks.end();) {
    uint32_t const first = (*from)->first_use, last = (*from)->last_use;
    uint64_t units = 0;
    auto to = from;
    for (; to != blocks.end() && (*to)->first_use == first && (*to)->last_use == last; ++to)
      units += (*to)->tcm_size_units;
    groups.push_back({first, last, {from, to}, uint32_t(std::min<uint64_t>(units, ~0u))});
    live_units[first] += units;
    // Only changes are noted here, and the loop at the end sums them up. 3 units in steps 2 to 4
    // are +3 at 2 and -3 at 5. Wrapping below zero cancels out in the sum.
    if (last + 1 < live_units.size()) live_units[last + 1] -= units;
    from = to;
  }
  for (size_t step = 1; step < live_units.size(); ++step) live_units[step] += live_units[step - 1];
}

std::vector<uint32_t> TcmDemand::ends() const {
  std::vector<uint32_t> ends;
  for (BlockGroup const& g : groups) ends.push_back(g.last);
  return ends;
}

}  // namespace fa
