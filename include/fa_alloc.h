// The allocator of a graph: records what is asked for, lets the planners find a place for it, and keeps the
// plan, which is stored with the graph.
#pragma once
#include <span>
#include <vector>

#include "include/allocator.h"
#include "include/minihash.h"
#include "include/op.h"

namespace fa {

// One block that an op asked for. Its number, 8 * index + 1, stands in tensors until it has an address.
struct BlockRecord {
  uint32_t size, alignment;
  MemoryClass mem_class;
  void* direct_address = nullptr;  // in DirectDDR mode
  uint32_t offset = 0;             // in its pool
  uint16_t pool_code = 0;          // 16 to 19 slab groups, 32 main memory, 33 uncached; 0 no place yet
  // For the planners: the place in VTCM and the size in units of 2048 bytes, and the first and the last op of
  // the run list that touch the block.
  uint32_t tcm_offset_units = 0, tcm_size_units = 0;
  uint32_t first_use = ~0u, last_use = 0;
};

struct PoolRecord {
  char* base = nullptr;
  size_t owned_size = 0;  // 0: borrowed memory
  size_t size = 0;
  uint32_t alignment = 0;
  MemoryClass mem_class = MemoryClass::Plain;
};

struct PersistentBlock {
  uint32_t size = 0, ordinal = 0;
  uint32_t refs_a = 0, refs_b = 0;  // blocks with a second count are stored with the graph
  uint32_t pool = 0, offset = 0;    // where
};

// Ranges in the fast memory, in units of 2048 bytes and without their ends: in order, none of which touch.
struct Interval {
  uint32_t start, end;
};
using IntervalList = std::vector<Interval>;

class FancyAllocator final : public pelk::Allocator {
 public:
  FancyAllocator(Mode, Graph&);
  ~FancyAllocator() override;

  void allocate_n(void** blocks, uint32_t n, size_t size, uint32_t alignment, MemoryClass,
                  uint32_t flags) override;
  void allocate_persistent_blocks(void** blocks, uint32_t n, size_t size, uint32_t alignment,
                                  uint32_t flags) override;
  void set_mode(Mode) override;
  void set_tcm_pool(void* base, uint32_t size) override {
    tcm_base_ = static_cast<char*>(base), tcm_size_ = size;
  }
  void set_largest_memory_alloc_size(uint32_t n) override { largest_alloc_ = n; }
  void serialize(pelk::Serializer&) override;
  void deserialize(pelk::Deserializer&) override;
  void serialize_blocks(pelk::Serializer&, void const* const* blocks, size_t size, uint32_t n) override;
  void deserialize_blocks(pelk::Deserializer&, void** blocks, size_t size, uint32_t n) override;

  // ---- Planning, for the ops of a run list. 14: the fast memory is too small.

  GraphStatus allocate_tcm_blocks(std::span<Op* const> run_list, bool reserving);
  GraphStatus allocate_tcm_blocks_bestfit(std::span<Op* const> run_list, bool bestfit,
                                          uint32_t extension_bytes);
  GraphStatus allocate_physical(std::span<Op* const> run_list);

  // Whether two ops may not change places, since one writes where the other reads or writes.
  bool blocks_conflict(uint64_t op_a, uint64_t op_b);

  // ---- Blocks by the value that stands for them; nothing for one that is no block's number.

  static bool is_block_id(void const* p) { return reinterpret_cast<uintptr_t>(p) & 1; }
  BlockRecord* block(void const* id);
  void* id_of(BlockRecord const& b) const {
    return reinterpret_cast<void*>(8 * size_t(&b - blocks_.data()) + 1);
  }
  uint32_t block_size(void const* id) { return block(id) ? block(id)->size : 0; }
  uint32_t block_alignment(void const* id) { return block(id) ? block(id)->alignment : 0; }
  bool block_is_tcm(void const* id) { return block(id) && block(id)->mem_class == MemoryClass::TCM; }
  std::vector<BlockRecord>& blocks() { return blocks_; }
  void* new_block(uint32_t size, uint32_t alignment, MemoryClass);

  uint32_t tcm_size() const { return tcm_size_; }
  void* get_aperture_base() const { return aperture_base_; }
  size_t get_aperture_size() const { return aperture_size_; }

 private:
  static constexpr size_t chunk_bytes = 8 << 20;
  struct Place {
    uint32_t pool = 0, offset = 0;  // pools are counted from 1
  };
  struct OpRanges {
    Op const* op = nullptr;
    bool known = false;  // whether the rest is filled in
    IntervalList reads{}, writes{};
  };

  void* resolve(BlockRecord const&) const;
  void* direct_address(BlockRecord&);
  void* chunk_alloc(size_t);
  void free_chunks();

  // The number of the new pool, counted from 1. One for constants is not filled yet.
  uint32_t add_pool(uint32_t alignment, size_t size, MemoryClass);
  void clear_pools();
  void set_aperture(PoolRecord const&);

  void make_constant_pools();
  Place locate(void const*) const;
  bool read_pools(pelk::Deserializer&);
  bool read_pool_list(pelk::Deserializer&, uint32_t n);

  GraphStatus allocate_physical(std::vector<BlockRecord*> const&, MemoryClass);
  void remember_ops(std::span<Op* const> run_list);  // of a new plan
  OpRanges const& ranges(uint64_t op);

  std::vector<BlockRecord> blocks_;                     // the first one is no block
  std::vector<PoolRecord> pools_;                       // the first one is the fast memory
  bool pools_final_ = false;                            // written, or read
  std::vector<std::pair<char*, uint32_t>> by_address_;  // pools that were written
  uint32_t pool_of_code_[34] = {};                      // counted from 1; 0 none
  char* tcm_base_ = nullptr;
  uint32_t tcm_size_ = 0, largest_alloc_ = 0;
  char* aperture_base_ = nullptr;
  size_t aperture_size_ = 0;
  std::vector<char*> chunks_;  // of DirectDDR mode; the last one is being filled
  size_t chunk_used_ = chunk_bytes;
  uint32_t persistent_seq_ = 0;
  pelk::minObj::hashmap<void*, PersistentBlock, true> persistent_;
  pelk::minObj::hashmap<uint64_t, OpRanges, false> op_ranges_;  // of the ops of the last plan
};

}  // namespace fa
