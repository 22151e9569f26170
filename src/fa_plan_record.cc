// The memory plan as it stands in stored graphs: the pools, with the bytes of all constants, and references
// to blocks in them. Persisted, don't change.
//
//   magic, mode, bytes of fast memory, number of pools
//   of each pool:           size, alignment, memory class
//   of each constant pool:  marker, length, bytes
//   end marker
//
// References come in tables. A word tells by its low bits what it is, and mostly counts on the pool that the
// reference before it was in:
//
//   ...0                an offset in the same pool
//   pool:10 n:20 01     offset 256 n in another pool; in pool 0 an empty reference, or n > 0 absent blocks
//   pool:29 011         the same for any offset, which follows
//   0:29 011            n:16 step:16 follow: n more blocks, each a step behind the one before it
#include <algorithm>
#include <cstring>

#include "include/fa_alloc.h"
#include "include/log.h"

namespace fa {

constexpr uint32_t magic = 0xFA0000FA;
// A run costs two words, so it saves space only from three blocks on. The reader refuses counts
// outside these bounds.
constexpr uint32_t longest_run = 255, shortest_run = 3;
constexpr size_t own_pool_bytes = 2 << 20, shared_pool_bytes = 8 << 20;
constexpr uint64_t address_space = uint64_t(1) << 32;  // of whoever reads the plan

// Takes the index from 0, while references number the pools from 1. Index 1 gives 0xFFFD0000 ^ 2 =
// 0xFFFD0002.
constexpr uint32_t marker(uint32_t pool) { return (0xFFFE0000 - pool * 0x10000) ^ (pool + 1); }

// ---- Writing

void FancyAllocator::serialize(pelk::Serializer& s) {
  set_mode(AllocComplete);
  if (!pools_[0].size) pools_[0].size = tcm_size_;
  pools_[0].base = tcm_base_;
  // Pools that were read, or made by an earlier call, already hold the constants; making them
  // again would add them twice.
  if (!pools_final_) make_constant_pools();

  uint64_t total = 0;
  s.serialize_uint32(magic, mode_, tcm_size_, pools_.size());
  for (PoolRecord const& pool : pools_) {
    s.serialize_uint32(pool.size, pool.alignment, pool.mem_class);
    total += pool.size;
  }
  if (total >= address_space) s.fail("memory plan of 4 GB or more");
  for (uint32_t i = 0; i < pools_.size(); ++i) {
    if (pools_[i].mem_class != MemoryClass::Pickled || !pools_[i].size) continue;
    s.simple_serialize(marker(i));
    s.serialize_buf_withlen(pools_[i].base, pools_[i].size);
  }
  // The index behind the last pool, so the end can't be taken for the marker of a listed one.
  s.simple_serialize(marker(pools_.size()));

  // locate searches this table, so it has to be built after the pools of constants and before
  // serialize_blocks runs. It holds numbers from 1 on, which leaves 0 for an address in no pool.
  by_address_.clear();
  for (uint32_t i = 0; i < pools_.size(); ++i)
    if (pools_[i].base && pools_[i].size) by_address_.push_back({pools_[i].base, i + 1});
  std::sort(by_address_.begin(), by_address_.end());
}

// Large constants are pools themselves; the others are copied together, in the order in which they were made.
void FancyAllocator::make_constant_pools() {
  struct constant {
    char* data;
    PersistentBlock* block;
  };
  std::vector<constant> constants;
  persistent_.each([&](void* p, PersistentBlock const& b) {
    if (b.refs_b) constants.push_back({static_cast<char*>(p), &persistent_.at(p)});
  });
  std::sort(constants.begin(), constants.end(),
            [](constant a, constant b) { return a.block->ordinal < b.block->ordinal; });

  std::vector<constant> group;
  size_t group_bytes = 0;
  // Members got their offsets when they joined the group, but their pool has a number only now.
  // Each is copied to its offset and filled up with zeros to the next multiple of 256: 300 bytes
  // are followed by 212 zeros.
  auto const close_group = [&] {
    if (group.empty()) return;
    uint32_t const pool = add_pool(256, group_bytes, MemoryClass::Pickled);
    for (auto [data, block] : group) {
      block->pool = pool;
      char* const end = std::copy_n(data, block->size, pools_.back().base + block->offset);
      std::fill(end, end + (-block->size & 255), 0);
    }
    group.clear(), group_bytes = 0;
  };
  for (constant const& c : constants) {
    size_t const size = (size_t(c.block->size) + 255) & ~size_t(255);
    if (c.block->size >= own_pool_bytes) {
      // Nothing is copied here: the pool begins at the constant's own data, which has to stay in
      // place as long as the pool is used.
      pools_.push_back({c.data, 0, size, 256, MemoryClass::Pickled});
      c.block->pool = pools_.size(), c.block->offset = 0;
      continue;
    }
    // Closed before the limit is crossed, not after. A large constant in between leaves the group
    // open, so its neighbours can still share a pool.
    if (group_bytes + size > shared_pool_bytes) close_group();
    c.block->offset = group_bytes;
    group.push_back(c), group_bytes += size;
  }
  close_group();
  pools_final_ = true;
}

FancyAllocator::Place FancyAllocator::locate(void const* p) const {
  auto const above = std::upper_bound(by_address_.begin(), by_address_.end(), p,
                                      [](void const* p, auto const& entry) { return p < entry.first; });
  // The entry before `above` has the highest base that isn't behind p, so no other pool needs a
  // look unless pools overlap. The size check then turns away addresses in the space between two
  // pools.
  if (above != by_address_.begin()) {
    auto const [base, pool] = above[-1];
    size_t const offset = static_cast<char const*>(p) - base;
    if (offset < pools_[pool - 1].size) return {pool, uint32_t(offset)};
  }
  // Clients still hold the address from which a small constant was copied. That lies in no pool,
  // so its record tells where the copy went.
  auto const* const constant = persistent_.find(const_cast<void*>(p));
  return constant ? Place{constant->value.pool, constant->value.offset} : Place{};
}

// How many blocks at the front of the table are each `step` behind the one before, the first one behind
// `previous`, without leaving the pool.
static uint32_t run_length(std::span<void const* const> blocks, char const* previous, ptrdiff_t step,
                           PoolRecord const& pool) {
  uint32_t n = 0;
  for (void const* block : blocks.first(std::min<size_t>(blocks.size(), longest_run))) {
    previous += step;
    // Below the base the difference turns into a huge unsigned number, so one comparison guards
    // both ends of the pool.
    if (block != previous || size_t(previous - pool.base) >= pool.size) break;
    ++n;
  }
  return n;
}

void FancyAllocator::serialize_blocks(pelk::Serializer& s, void const* const* table, size_t, uint32_t n) {
  std::span<void const* const> const blocks(table, n);
  // Must change exactly as `pool` does in deserialize_blocks: a word with a bare offset means
  // whatever pool the reader has at that point. Absent and empty references reset it on both
  // sides.
  uint32_t current = 0;
  for (uint32_t i = 0; i < n; ++i) {
    void const* const block = blocks[i];
    if (block == pelk::absent_block) {
      uint32_t k = 1;
      while (k < longest_run && i + k < n && blocks[i + k] == block) ++k;
      // Five absent blocks give 5 << 2 | 1 = 21. The upper ten bits stay 0, which tells this from
      // a reference to a pool.
      s.simple_serialize(k << 2 | 1);
      i += k - 1, current = 0;
      continue;
    }
    if (!block) {
      s.simple_serialize(1u), current = 0;
      continue;
    }
    auto const [pool, offset] = locate(block);
    if (!pool) {
      log_line("tarsine/src/fa_alloc:721:<<<Unrecognized ptr= %p. Deserialization will FAIL>>>>\n", block);
      s.fail("Unrecognized pointer");
      s.simple_serialize(1u);
    } else if (pool != current || offset & 1) {
      // The number of the pool has 10 bits and n has 20, hence the limits 1023 and 256 << 20 = 1
      // << 28. Offset 512 in pool 2 gives 2 << 22 | 8 | 1. An odd offset takes the long form even
      // in the same pool, since its lowest bit would be read as a tag.
      if (pool <= 1023 && offset % 256 == 0 && offset < 1 << 28)
        s.simple_serialize(pool << 22 | offset >> 6 | 1);
      else
        s.serialize_uint32(pool << 3 | 3, offset);
      current = pool;
    } else {
      // `current` isn't 0 here, so there is an entry before this one.
      auto const* const previous = static_cast<char const*>(blocks[i - 1]);
      ptrdiff_t const step = static_cast<char const*>(block) - previous;
      // The step has to survive in 16 bits, and the reader refuses one that is no multiple of 64.
      // With just three entries left no run is tried, and they go out as offsets.
      uint32_t const run = n - i > shortest_run && step == int16_t(step) && step % 64 == 0
                               ? run_length(blocks.subspan(i), previous, step, pools_[pool - 1])
                               : 0;
      if (run >= shortest_run) {
        // The cast keeps the sign of a negative step out of the count: four blocks, each 256 below
        // the one before, give 0x0004FF00.
        s.serialize_uint32(3, run << 16 | uint16_t(step));
        i += run - 1;
      } else {
        s.simple_serialize(offset);
      }
    }
  }
}

// ---- Reading

void FancyAllocator::deserialize(pelk::Deserializer& d) {
  persistent_.clear();
  persistent_seq_ = 0;
  // Magic and mode are passed over without a check; the size of the fast memory comes next.
  d.skip(8, false);
  set_mode(AllocComplete);
  size_t const planned_for = d.simple_deserialize();
  // This is only logged. What stops the reading is a first pool larger than the fast memory, in
  // read_pool_list.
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
  uint32_t const n = d.simple_deserialize();
  // Each pool takes three words in the list, so the data left bounds the count before memory is
  // reserved for it.
  if (n == 0 || n > d.remaining() / 12)
    return log_line("tarsine/src/fa_alloc:543:pool count not sane"), false;
  clear_pools();
  pools_.reserve(n);
  if (!read_pool_list(d, n)) return false;
  for (uint32_t i = 1; i < n; ++i) {
    PoolRecord const& pool = pools_[i];
    if (pool.mem_class != MemoryClass::Pickled || !pool.size) continue;
    bool const marked = d.simple_deserialize() == marker(i);
    uint32_t const length = d.simple_deserialize();
    // Has to come before the read, which writes `length` bytes into the pool. A shorter length is
    // accepted, and the rest becomes zeros.
    if (!marked || length > pool.size) return log_line("tarsine/src/fa_alloc:584:bad deserialize"), false;
    d.deserialize_fread(pool.base, length, true);
    std::fill(pool.base + length, pool.base + pool.size, 0);
  }
  if (d.simple_deserialize() != marker(n)) return log_line("tarsine/src/fa_alloc:592:bad deserialize"), false;
  pools_final_ = true;
  return true;
}

// Makes the pools. Those of constants are no larger than the data that is left, and the others are pages that
// nobody touches before the graph runs.
bool FancyAllocator::read_pool_list(pelk::Deserializer& d, uint32_t n) {
  uint64_t total = 0;
  for (uint32_t i = 0; i < n; ++i) {
    uint32_t const size = d.simple_deserialize(), alignment = d.simple_deserialize();
    auto const mem_class = MemoryClass(d.simple_deserialize());
    // Zero has no single bit and is refused as well.
    if (!std::has_single_bit(alignment) || alignment > 65536)
      return log_line("tarsine/src/fa_alloc:553:bad align code %u in pool %d\n", alignment, i + 1), false;
    if (i == 0) {
      if (mem_class != MemoryClass::TCM) return log_line("tarsine/src/fa_alloc:557:first is not TCM"), false;
      if (size > tcm_size_) {
        log_line("tarsine/src/fa_alloc:559:pickled tcm size %u is larger than available %u\n", size,
                 tcm_size_);
        return false;
      }
      pools_[0].size = size, pools_[0].base = tcm_base_;
      continue;
    }
    bool const constant = mem_class == MemoryClass::Pickled;
    if (!constant && mem_class != MemoryClass::Plain && mem_class != MemoryClass::Uncached) {
      log_line("tarsine/src/fa_alloc:565:bad mem class %u in pool %d\n", uint32_t(mem_class), i + 1);
      return false;
    }
    // Summed in 64 bits, with room for aligning each pool, and checked before the pool is made.
    total += uint64_t(size) + alignment;
    if (total >= address_space) return log_line("tarsine/src/fa_alloc:543:pool count not sane"), false;
    if (constant && size > d.remaining()) return log_line("tarsine/src/fa_alloc:584:bad deserialize"), false;
    add_pool(alignment, size, mem_class);
    if (mem_class == MemoryClass::Uncached) set_aperture(pools_.back());
  }
  return true;
}

void FancyAllocator::deserialize_blocks(pelk::Deserializer& d, void** table, size_t size, uint32_t n) {
  std::span<void*> left(table, n);
  PoolRecord const* pool = nullptr;  // of the last block
  char* last = nullptr;
  // The first test keeps the subtraction from wrapping, and the second wants the whole block
  // inside, not just its start. A negative offset arrives as a huge number and fails.
  auto const inside = [&](uint64_t offset) { return offset < pool->size && size <= pool->size - offset; };
  // The log gets the whole message, the deserializer only what follows the colon. Entries already
  // decoded stay, and the others become null, so that none is left unset.
  auto const refuse = [&](char const* message) {
    log_line("tarsine/src/fa_alloc:%s", message);
    d.fail(std::strchr(message, ':') + 1);
    std::fill(left.begin(), left.end(), nullptr);
  };
  auto const put = [&](void* block, size_t count = 1) {
    std::fill_n(left.begin(), count, block);
    left = left.subspan(count);
  };

  while (!left.empty()) {
    uint32_t const word = d.simple_deserialize(), longest = std::min<size_t>(left.size(), longest_run);
    bool const two_words = (word & 7) == 3;
    uint32_t const second = two_words ? d.simple_deserialize() : 0;
    if (!(word & 1)) {
      // There is no pool at the start of a table or after an empty or absent reference, so a bare
      // offset is refused there.
      if (!pool || !inside(word)) return refuse("778:bad encoding");
      put(last = pool->base + word);
    } else if (!(word & 2) && word >> 22 == 0) {
      uint32_t const absent = word >> 2;
      if (absent > longest) return refuse("799:bad encoding");
      absent ? put(pelk::absent_block, absent) : put(nullptr);
      pool = nullptr;
    } else if ((word & 7) == 7) {
      return refuse("813:bad encoding");
    } else if (word == 3) {
      uint32_t const count = second >> 16;
      int16_t const step = second;
      if (!pool || count < shortest_run || count > longest || step % 64) return refuse("824:bad encoding");
      // Checking the last block is enough: the one before the run was inside, and the others lie
      // between the two. From offset 512, three steps of -256 end at -256 and are refused.
      if (!inside(last - pool->base + int64_t(count) * step)) return refuse("835:bad format-4");
      for (uint32_t i = 0; i < count; ++i) put(last += step);
    } else {
      // A number beyond the list makes at() throw instead of going through refuse. Number 0
      // doesn't get here, as both of its forms are handled above.
      pool = &pools_.at((two_words ? word >> 3 : word >> 22) - 1);
      // The mask drops the pool's number and the tag: a low part of 9 becomes 576, and of that 512
      // remains.
      uint32_t const offset = two_words ? second : word << 6 & 0x0FFFFF00;
      if (!inside(offset)) return refuse("851:bad offset");
      put(last = pool->base + offset);
    }
  }
}

}  // namespace fa
