// The allocator of a graph: records what is asked for, lets the planners find a place for it, and keeps the
// plan, which is stored with the graph.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "include/allocator.h"
#include "include/minihash.h"
#include "include/op.h"

namespace fa {

using kernels::round_up;

constexpr uint32_t unit_bytes = 2048;           // in which the fast memory is given out
constexpr uint32_t least_alignment = 256;       // of every block and pool in main memory
constexpr uint32_t aperture_alignment = 65536;  // of the uncached pool, and of its size
constexpr uint64_t address_space = 1ull << 32;  // of whoever reads a plan: all pools together are smaller

// Which pool of main memory a block is in.
enum PoolCode : uint16_t { no_pool = 0, first_slab_pool = 16, plain_pool = 32, uncached_pool = 33 };

// One block that an op asked for. Its number, 8 * index + 1, stands in tensors until it has an address.
struct BlockRecord {
  uint32_t size, alignment;
  MemoryClass mem_class;
  void* direct_address = nullptr;  // in DirectDDR mode
  uint32_t offset = 0;             // in its pool
  uint16_t pool_code = no_pool;
  // For the planners: the place in VTCM and the size, in units, and the first and the last op of the run list
  // that touch the block.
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

// The storage of a constant.
struct PersistentBlock {
  uint32_t size = 0;
  uint32_t ordinal = 0;             // in the order in which they were made
  uint32_t refs_a = 0, refs_b = 0;  // blocks with a second count are stored with the graph,
  uint32_t pool = 0, offset = 0;    // at this place
};

// For people who debug a plan.
char const* mem_class_name(MemoryClass);
std::string block_info_string(BlockRecord const&);
std::string block_id_string(void const* id);

// Ranges in the fast memory, in units and without their ends.
struct Interval {
  uint32_t start, end;
  uint32_t size() const { return end - start; }
};
using IntervalList = std::vector<Interval>;  // in order, none of which touch

// What an op reads and writes of the fast memory.
struct OpRanges {
  struct Units {
    // Their numbers by the last two digits to the base 64, a bit for each value that occurs. Most ops that
    // share no unit show it here.
    uint64_t low_digits = 0, high_digits = 0;
    IntervalList list;
  };
  Units reads, writes;
};

// Whether two ops may not change places, since one writes where the other reads or writes.
bool blocks_conflict(OpRanges const&, OpRanges const&);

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
    tcm_base_ = static_cast<char*>(base);
    tcm_size_ = size;
  }
  void set_largest_memory_alloc_size(uint32_t n) override { largest_alloc_ = n; }
  void serialize(pelk::Serializer&) override;
  void deserialize(pelk::Deserializer&) override;
  void serialize_blocks(pelk::Serializer&, void const* const* blocks, size_t size, uint32_t n) override;
  void deserialize_blocks(pelk::Deserializer&, void** blocks, size_t size, uint32_t n) override;

  // ---- Planning: places for the blocks that the ops of a run list write. Those that live at the same time,
  // from the op that writes them to the last one that uses them, never share one.

  // In the fast memory, group by group. A `reserving` plan keeps places free for as long before their use as
  // it can, so that ops may move ahead later. Prints a message and returns status::out_of_vtcm where it finds
  // none.
  GraphStatus allocate_tcm_blocks(std::span<Op* const> run_list, bool reserving);
  // The same, the tightest first, each into the best gap or the first one. Ops that work in the background
  // get their places early, as long as no more than `extension_bytes` are in use then.
  GraphStatus allocate_tcm_blocks_bestfit(std::span<Op* const> run_list, bool bestfit,
                                          uint32_t extension_bytes);
  // In main memory, whose pools it makes. Fails only where one class of memory would take 4 GB.
  GraphStatus allocate_physical(std::span<Op* const> run_list);

  // Of an op of the last plan. Throws std::out_of_range where the fast memory has no plan.
  OpRanges compute_ranges(Op const&);

  // ---- Blocks by the value that stands for them; null or 0 for one that is no block's number.

  static bool is_block_id(void const* p) { return reinterpret_cast<uintptr_t>(p) & 1; }
  BlockRecord* block(void const* id);  // valid until the next block is made
  uint32_t block_size(void const* id) { return block(id) ? block(id)->size : 0; }
  uint32_t block_alignment(void const* id) { return block(id) ? block(id)->alignment : 0; }
  bool block_is_tcm(void const* id) { return block(id) && block(id)->mem_class == MemoryClass::TCM; }

  void* new_block(uint32_t size, uint32_t alignment, MemoryClass);  // returns its number
  std::vector<BlockRecord>& blocks() { return blocks_; }
  size_t index_of(BlockRecord const& b) const { return &b - blocks_.data(); }
  void* id_of(BlockRecord const& b) const { return reinterpret_cast<void*>(8 * index_of(b) + 1); }

  uint32_t tcm_size() const { return tcm_size_; }
  // The uncached pool; null and 0 where there is none.
  void* get_aperture_base() const { return aperture_base_; }
  size_t get_aperture_size() const { return aperture_size_; }

 private:
  static constexpr size_t chunk_bytes = 8 << 20;
  struct Place {
    uint32_t pool = 0, offset = 0;  // pools are counted from 1
  };
  struct Constant {
    char* data;
    PersistentBlock* block;
  };

  void* block_address(BlockRecord const&) const;  // in main memory, by the plan
  void* direct_address(BlockRecord&);
  void* chunk_alloc(size_t);
  void free_chunks();

  PersistentBlock* find_persistent(void const*);  // null for any other address
  void* new_persistent(size_t size, uint32_t flags);

  // The number of the new pool, counted from 1. One for constants is not filled yet.
  uint32_t add_pool(uint32_t alignment, size_t size, MemoryClass);
  void clear_pools();
  void set_aperture(PoolRecord const&);

  void make_constant_pools();
  void make_shared_pool(std::span<Constant const>);
  Place locate(void const*);
  bool read_pools(pelk::Deserializer&);
  bool read_pool_list(pelk::Deserializer&, uint32_t n);

  GraphStatus allocate_physical(std::span<BlockRecord* const>, MemoryClass);
  void adopt_tcm_plan(std::span<BlockRecord* const> placed);

  std::vector<BlockRecord> blocks_;                        // the first one is no block
  std::vector<PoolRecord> pools_;                          // the first one is the fast memory
  bool pools_final_ = false;                               // written, or read
  std::vector<std::pair<char*, uint32_t>> address_index_;  // the pools that were written, by their bases
  uint32_t pool_of_code_[uncached_pool + 1] = {};          // counted from 1; 0 none
  bool tcm_planned_ = false;
  char* tcm_base_ = nullptr;
  uint32_t tcm_size_ = 0, largest_alloc_ = 0;
  char* aperture_base_ = nullptr;
  size_t aperture_size_ = 0;
  std::vector<char*> chunks_;  // of DirectDDR mode; the last one is being filled
  size_t chunk_used_ = chunk_bytes;
  uint32_t persistent_seq_ = 0;
  pelk::minObj::hashmap<void*, PersistentBlock, true> persistent_;
};

}  // namespace fa
