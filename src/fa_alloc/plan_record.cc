// The memory plan as it stands in stored graphs: the pools, with the bytes of all constants. Persisted, don't
// change.
//
//   magic, mode, bytes of fast memory, number of pools
//   of each pool:           size, alignment, memory class
//   of each constant pool:  marker, length, bytes
//   end marker
#include <algorithm>
#include <bit>

#include "include/fa_alloc.h"
#include "include/log.h"

namespace fa {
namespace {

constexpr uint32_t magic = 0xFA0000FA;
constexpr uint32_t most_pools = 0x4000000, largest_alignment = 65536;
constexpr size_t own_pool_bytes = 2 << 20;     // constants from this size on are pools themselves
constexpr size_t shared_pool_bytes = 8 << 20;  // at most, of the others together

constexpr uint32_t marker(size_t pool) { return uint32_t((0xFFFE0000 - pool * 0x10000) ^ (pool + 1)); }

bool has_contents(PoolRecord const& pool) { return pool.mem_class == MemoryClass::Pickled && pool.size > 0; }

// Says why a plan is not taken.
template <class... Values> bool refuse(char const* message, Values... values) {
  log_line(message, values...);
  return false;
}

}  // namespace

// ---- Writing

void FancyAllocator::serialize(pelk::Serializer& s) {
  set_mode(AllocComplete);
  if (!pools_[0].size) pools_[0].size = tcm_size_;
  pools_[0].base = tcm_base_;
  if (!pools_final_) make_constant_pools();

  uint64_t total = 0;
  s.serialize_uint32(magic, mode_, tcm_size_, pools_.size());
  for (PoolRecord const& pool : pools_) {
    s.serialize_uint32(pool.size, pool.alignment, pool.mem_class);
    total += pool.size;
  }
  if (total >= address_space) s.fail("memory plan of 4 GB or more");
  for (uint32_t i = 0; i < pools_.size(); ++i) {
    if (!has_contents(pools_[i])) continue;
    s.simple_serialize(marker(i));
    s.serialize_buf_withlen(pools_[i].base, pools_[i].size);
  }
  s.simple_serialize(marker(pools_.size()));

  address_index_.clear();
  for (uint32_t i = 0; i < pools_.size(); ++i)
    if (pools_[i].base && pools_[i].size) address_index_.push_back({pools_[i].base, i + 1});
  std::ranges::sort(address_index_);
}

// Large constants are pools themselves; the others are copied together, in the order in which they were made.
void FancyAllocator::make_constant_pools() {
  std::vector<Constant> constants;
  persistent_.each([&](void* data, PersistentBlock const& block) {
    if (block.refs_b) constants.push_back({static_cast<char*>(data), find_persistent(data)});
  });
  std::ranges::sort(constants, {}, [](Constant const& c) { return c.block->ordinal; });

  std::vector<Constant> group;
  size_t group_bytes = 0;
  for (Constant const& constant : constants) {
    PersistentBlock& block = *constant.block;
    size_t const size = round_up(block.size, least_alignment);
    if (block.size >= own_pool_bytes) {
      pools_.push_back({constant.data, 0, size, least_alignment, MemoryClass::Pickled});
      block.pool = uint32_t(pools_.size());
      block.offset = 0;
      continue;
    }
    if (group_bytes + size > shared_pool_bytes) {
      make_shared_pool(group);
      group.clear();
      group_bytes = 0;
    }
    block.offset = uint32_t(group_bytes);
    group.push_back(constant);
    group_bytes += size;
  }
  if (!group.empty()) make_shared_pool(group);
  pools_final_ = true;
}

// For constants that have their offsets.
void FancyAllocator::make_shared_pool(std::span<Constant const> constants) {
  PersistentBlock const& last = *constants.back().block;
  uint32_t const number = add_pool(least_alignment, last.offset + last.size, MemoryClass::Pickled);
  PoolRecord const& pool = pools_.back();
  char* filled = pool.base;
  for (auto const& [data, block] : constants) {
    block->pool = number;
    std::fill(filled, pool.base + block->offset, 0);
    filled = std::copy_n(data, block->size, pool.base + block->offset);
  }
  std::fill(filled, pool.base + pool.size, 0);
}

// ---- Reading

void FancyAllocator::deserialize(pelk::Deserializer& d) {
  persistent_.clear();
  persistent_seq_ = 0;
  d.skip(2 * sizeof(uint32_t), false);  // the magic word and the mode
  set_mode(AllocComplete);
  size_t const planned_for = d.simple_deserialize();
  if (planned_for > tcm_size_)
    log_line(
        "tarsine/src/fa_alloc:482:TCM size used during allocation (%zu) it greater than the current TCM size "
        "(%zu)\n",
        planned_for, size_t(tcm_size_));
  if (read_pools(d)) return;
  d.fail("failed to deserialize pools");
  log_line("tarsine/src/fa_alloc:489:failed to deserialize pools");
}

bool FancyAllocator::read_pools(pelk::Deserializer& d) {
  constexpr size_t bytes_per_pool = 3 * sizeof(uint32_t);
  uint32_t const n = d.simple_deserialize();
  if (n == 0 || n > most_pools || n > d.remaining() / bytes_per_pool)
    return refuse("tarsine/src/fa_alloc:543:pool count not sane");
  clear_pools();
  pools_.reserve(n);
  if (!read_pool_list(d, n)) return false;
  for (uint32_t i = 1; i < n; ++i) {
    PoolRecord const& pool = pools_[i];
    if (!has_contents(pool)) continue;
    bool const marked = d.simple_deserialize() == marker(i);
    uint32_t const length = marked ? d.simple_deserialize() : 0;
    if (!marked || length > pool.size) return refuse("tarsine/src/fa_alloc:584:bad deserialize");
    d.deserialize_fread(pool.base, length, true);
    std::fill(pool.base + length, pool.base + pool.size, 0);
  }
  if (d.simple_deserialize() != marker(n)) return refuse("tarsine/src/fa_alloc:592:bad deserialize");
  pools_final_ = true;
  return true;
}

// Makes the pools. Those of constants are together no larger than the data that is left, and the others are
// pages that nobody touches before the graph runs.
bool FancyAllocator::read_pool_list(pelk::Deserializer& d, uint32_t n) {
  uint64_t total = 0, constant_bytes = 0;
  for (uint32_t i = 0; i < n; ++i) {
    uint32_t const size = d.simple_deserialize(), alignment = d.simple_deserialize();
    auto const mem_class = MemoryClass(d.simple_deserialize());
    if (!std::has_single_bit(alignment) || alignment > largest_alignment)
      return refuse("tarsine/src/fa_alloc:553:bad align code %u in pool %d\n", alignment, i + 1);
    if (i == 0) {
      if (mem_class != MemoryClass::TCM) return refuse("tarsine/src/fa_alloc:557:first is not TCM");
      if (size > tcm_size_)
        return refuse("tarsine/src/fa_alloc:559:pickled tcm size %u is larger than available %u\n", size,
                      tcm_size_);
      pools_[0].size = size;
      pools_[0].base = tcm_base_;
      continue;
    }
    if (mem_class == MemoryClass::Pickled)
      constant_bytes += size;
    else if (mem_class != MemoryClass::Plain && mem_class != MemoryClass::Uncached)
      return refuse("tarsine/src/fa_alloc:565:bad mem class %u in pool %d\n", uint32_t(mem_class), i + 1);
    total += uint64_t(size) + alignment;
    if (total >= address_space) return refuse("tarsine/src/fa_alloc:543:pool count not sane");
    if (constant_bytes > d.remaining()) return refuse("tarsine/src/fa_alloc:584:bad deserialize");
    add_pool(alignment, size, mem_class);
    if (mem_class == MemoryClass::Uncached) set_aperture(pools_.back());
  }
  return true;
}

}  // namespace fa
