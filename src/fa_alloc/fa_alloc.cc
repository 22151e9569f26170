/*
 * Hands out memory for a graph's blocks, first as ids and later as addresses. In Plan mode
 * allocate_n only records what is wanted; once blocks have pools and offsets, the same call turns
 * their ids into addresses. DirectDDR does without a plan and cuts main memory from chunks on
 * request. Constants stay apart from this, each in a reference-counted allocation of its own.
 */
#include "include/fa_alloc.h"

#include <cstdio>
#include <limits>
#include <stdexcept>

#include "include/graph.h"
#include "include/log.h"
#include "include/os_drel.h"

namespace fa {

// Records hold 32-bit sizes: 4294967295 bytes still pass, one more throws instead of being cut
// short.
static uint32_t checked_size(size_t size) {
  if (size > std::numeric_limits<uint32_t>::max()) throw std::length_error("block of 4 GB or more");
  return uint32_t(size);
}

FancyAllocator::FancyAllocator(Mode mode, Graph& graph) : Allocator(mode, graph) {
  blocks_.reserve(4096);
  // Takes index 0, which block() refuses, so that a null id never names a block.
  blocks_.emplace_back();
  // Stands for the fast memory and owns nothing here. clear_pools keeps this entry, so pools added
  // later are numbered from 2.
  pools_.push_back({.alignment = 1024, .mem_class = MemoryClass::TCM});
}

FancyAllocator::~FancyAllocator() {
  clear_pools();
  persistent_.each([&](void* block, PersistentBlock const&) { tracked_free(block); });
  free_chunks();
}

// AllocComplete is final. DirectDDR is entered only from Plan, and Reset leads only from DirectDDR
// back to Plan; in other modes before AllocComplete both are ignored without a log line.
void FancyAllocator::set_mode(Mode m) {
  if (mode_ == AllocComplete) {
    if (m != AllocComplete) log_line("tarsine/src/fa_alloc:180:Can't change from AllocComplete mode");
  } else if (mode_ > AllocComplete) {
    log_line("tarsine/src/fa_alloc:186:Bad mode");
  } else if (m == DirectDDR) {
    if (mode_ == Plan) mode_ = DirectDDR;
  } else if (m == Reset) {
    if (mode_ != DirectDDR) return;
    // Ids and records outlive a Reset; only the direct addresses go.
    free_chunks();
    mode_ = Plan;
  } else {
    mode_ = m;
  }
}

// ---- Blocks

void* FancyAllocator::new_block(uint32_t size, uint32_t alignment, MemoryClass mem_class) {
  blocks_.push_back({size, alignment, mem_class});
  return id_of(blocks_.back());
}

// The index lies above the lowest three bits of an id. Null tells allocate_n to leave a slot as it
// is.
BlockRecord* FancyAllocator::block(void const* id) {
  size_t const index = reinterpret_cast<uintptr_t>(id) >> 3;
  return is_block_id(id) && index > 0 && index < blocks_.size() ? &blocks_[index] : nullptr;
}

// Called with empty slots it makes ids, called again with those ids after planning it replaces
// them by addresses. In modes after DirectDDR the slots stay untouched.
void FancyAllocator::allocate_n(void** blocks, uint32_t n, size_t size, uint32_t alignment,
                                MemoryClass mem_class, uint32_t flags) {
  if (mode_ > DirectDDR) return;
  if (flags & uncached) mem_class = MemoryClass::Uncached;
  uint32_t const bytes = checked_size(n * size);  // refused before each of its blocks has a record
  // What is larger than all fast memory will be refused for that, with its size. One record says so as well
  // as a million.
  bool const hopeless =
      mode_ == Plan && mem_class == MemoryClass::TCM && owner.vtcm.size > 0 && bytes > owner.vtcm.size;
  // With 8 MB of fast memory, 1000 blocks of 64 KB come to 65536000 bytes, so all empty slots
  // share one id.
  void* const whole = hopeless ? new_block(bytes, alignment, mem_class) : nullptr;
  for (void*& slot : std::span(blocks, n)) {
    if (!slot) slot = whole ? whole : new_block(checked_size(size), alignment, mem_class);
    // Plan mode stops at the id.
    BlockRecord* const record = mode_ == Plan ? nullptr : block(slot);
    if (!record) continue;
    // Below, mem_class is the caller's and not the record's, so it must be the class that the
    // block was planned with.
    if (mode_ == DirectDDR)
      slot = direct_address(*record);
    else if (mem_class == MemoryClass::TCM)
      slot = tcm_base_ + record->offset;
    else
      slot = block_address(*record);
  }
}

void* FancyAllocator::block_address(BlockRecord const& block) const {
  // Pool numbers count from 1, which leaves 0 for a code that has no pool.
  uint32_t const pool = pool_of_code_[block.pool_code];
  if (pool) return pools_.at(pool - 1).base + block.offset;
  log_line("tarsine/src/fa_alloc:3619:block id %d not allocated! mpc = %X", int(index_of(block)),
           block.pool_code);
  return nullptr;
}

// ---- Main memory at once

void* FancyAllocator::direct_address(BlockRecord& block) {
  // Remembered in the record, so that a block asked for twice keeps one address.
  if (!block.direct_address) block.direct_address = chunk_alloc(block.size);
  return block.direct_address;
}

// Large blocks that don't fit into the chunk in use get one of their own, so that no chunk is left half
// empty.
void* FancyAllocator::chunk_alloc(size_t size) {
  size = round_up(std::max<size_t>(size, 1), least_alignment);  // an empty block needs a chunk to point into
  if (chunk_used_ + size > chunk_bytes) {
    bool const shared = size < chunk_bytes / 4 * 3;
    char* const chunk =
        static_cast<char*>(tracked_aligned_alloc(least_alignment, shared ? chunk_bytes : size));
    if (!shared) {
      // The shared chunk must stay last, because small blocks are cut from chunks_.back(). If
      // there is none yet, the large one becomes last, but a chunk_used_ of chunk_bytes, as
      // free_chunks leaves it, keeps others out of it.
      chunks_.insert(chunks_.empty() ? chunks_.end() : chunks_.end() - 1, chunk);
      return chunk;
    }
    chunks_.push_back(chunk);
    chunk_used_ = 0;
  }
  char* const block = chunks_.back() + chunk_used_;
  chunk_used_ += size;
  return block;
}

void FancyAllocator::free_chunks() {
  for (char* chunk : chunks_) tracked_free(chunk);
  chunks_.clear();
  // Counts as full, so that the next request opens a chunk before anything looks at
  // chunks_.back().
  chunk_used_ = chunk_bytes;
  for (BlockRecord& b : blocks_) b.direct_address = nullptr;
}

// ---- Constants

static uint32_t& reference_count(PersistentBlock& block, uint32_t flags) {
  // The two counts are independent; a constant is freed only when both are zero.
  return flags & pelk::Allocator::second_count ? block.refs_b : block.refs_a;
}

PersistentBlock* FancyAllocator::find_persistent(void const* address) {
  auto* const known = persistent_.find(const_cast<void*>(address));
  return known ? &known->value : nullptr;
}

void* FancyAllocator::new_persistent(size_t size, uint32_t flags) {
  size = std::max<size_t>(size, 1);  // an empty constant needs a place in its pool, too
  PersistentBlock block{.size = checked_size(size), .ordinal = ++persistent_seq_};
  // Starting at 2147483648, the count stays far from zero through ordinary releases.
  reference_count(block, flags) = flags & keep_forever ? 0x80000000 : 1;
  void* const address = tracked_aligned_alloc(least_alignment, round_up(size, least_alignment));
  persistent_[address] = block;
  return address;
}

// With release, gives up one reference per slot. Otherwise make forces a new constant even into a
// filled slot, an empty slot gets one too, and a filled slot gains a reference. With share nothing
// is created, so an unknown address is only logged.
void FancyAllocator::allocate_persistent_blocks(void** blocks, uint32_t n, size_t size, uint32_t,
                                                uint32_t flags) {
  for (void*& slot : std::span(blocks, n)) {
    if (flags & release) {
      PersistentBlock* const block = find_persistent(slot);
      if (!block) {
        log_line("tarsine/src/fa_alloc:365:block %p not found in persistent blocks", slot);
        continue;
      }
      --reference_count(*block, flags);
      if (block->refs_a != 0 || block->refs_b != 0) continue;
      tracked_free(slot);
      persistent_.erase(slot);
    } else if (!(flags & share) && (flags & make || !slot)) {
      slot = new_persistent(size, flags);
    } else if (PersistentBlock* const block = find_persistent(slot)) {
      ++reference_count(*block, flags);
    } else {
      log_line("tarsine/src/fa_alloc:412:block %p not found in persistent blocks", slot);
    }
  }
}

// ---- Pools

uint32_t FancyAllocator::add_pool(uint32_t alignment, size_t size, MemoryClass mem_class) {
  constexpr size_t worth_large_pages = 4 << 20;
  alignment = std::max(alignment, least_alignment);
  size = round_up(size, alignment);
  bool const zeroed = mem_class != MemoryClass::Pickled;
  // An empty pool has a null base but still gets an entry and a number.
  char* const base = size ? static_cast<char*>(tracked_aligned_alloc(alignment, size, zeroed)) : nullptr;
  if (size >= worth_large_pages) drel_mem_large_pages(base, size);
  pools_.push_back({base, size, size, alignment, mem_class});
  return uint32_t(pools_.size());
}

void FancyAllocator::clear_pools() {
  for (PoolRecord const& pool : pools_)
    if (pool.owned_size) tracked_free(pool.base);
  pools_.resize(1);
  pools_final_ = false;
  // Otherwise the aperture would go on pointing into a freed pool.
  set_aperture({});
}

void FancyAllocator::set_aperture(PoolRecord const& pool) {
  aperture_base_ = pool.base;
  aperture_size_ = round_up(pool.size, aperture_alignment);
}

// ---- Text

char const* mem_class_name(MemoryClass mem_class) {
  // Indexed by the value of the enum, so the order must match it; values past the end have no
  // name.
  constexpr char const* names[] = {"Plain", "TCM", "Uncached"};
  return size_t(mem_class) < std::size(names) ? names[size_t(mem_class)] : "<unknown>";
}

std::string block_info_string(BlockRecord const& block) {
  return "block_size:" + std::to_string(block.size) + ", alignment:" + std::to_string(block.alignment) +
         ", mem_class:" + mem_class_name(block.mem_class);
}

std::string block_id_string(void const* id) {
  // Keeps the low 32 bits: 0x2a8 becomes i02a8, 0x12345 becomes i00012345.
  auto const number = uint32_t(reinterpret_cast<uintptr_t>(id));
  char text[16];
  std::snprintf(text, sizeof text, number <= 0xFFFF ? "i%04x" : "i%08x", number);
  return text;
}

}  // namespace fa
