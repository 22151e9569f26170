// Where tensors get their storage: tables of equal blocks.
//
// While a graph is prepared, nothing has a place yet: a block is then a number, an odd value in the table
// where later its address stands. Once all places are known, the same calls turn numbers into addresses.
#pragma once
#include <cstddef>
#include <cstdint>

class Graph;

enum class MemoryClass : uint32_t {
  Plain = 0,     // main memory
  TCM = 1,       // the fast memory (VTCM)
  Uncached = 2,  // main memory that the compute engine maps
  Pickled = 15   // constants, stored with the graph
};

namespace pelk {

class Serializer;
class Deserializer;

// What stands in a block table for a block without storage: one that is spilled, say.
inline void* const absent_block = reinterpret_cast<void*>(2);

class Allocator {
 public:
  enum Mode : uint8_t {
    Plan,          // requests get block numbers
    Resolve,       // numbers turn into addresses
    DirectDDR,     // each block gets main memory at once
    Reset,         // only asked for: back to Plan, the memory of DirectDDR is freed
    AllocComplete  // the plan is final
  };

  Allocator(Mode mode, Graph& graph) : owner(graph), mode_(mode) {}
  virtual ~Allocator() = default;
  Allocator(Allocator const&) = delete;

  enum request : uint32_t { uncached = 1 };  // MemoryClass::Uncached, whatever class is named

  // Gives a block to each of the n entries that is null, and turns numbers into addresses where the mode says
  // so. Other entries are left alone. `flags`: of `request`.
  virtual void allocate_n(void** blocks, uint32_t n, size_t size, uint32_t alignment, MemoryClass,
                          uint32_t flags) = 0;

  enum persistent : uint32_t {
    make = 1,          // a new block, also for an entry that holds one
    second_count = 2,  // the count in question; blocks that have it are stored with the graph
    share = 4,         // one more reference
    release = 8,       // one less; the block is freed when both counts are 0
    keep_forever = 16  // a new block starts with more references than are ever released
  };
  // Zeroed blocks for constants, with two reference counts each. `flags`: of `persistent`; without any, null
  // entries get a new block and the others one more reference.
  virtual void allocate_persistent_blocks(void** blocks, uint32_t n, size_t size, uint32_t alignment,
                                          uint32_t flags) = 0;

  // Asks for another mode. AllocComplete is never left; this class follows no request but Reset.
  virtual void set_mode(Mode);
  // The fast memory that the graph holds. Comes before planning, and before a plan is read.
  virtual void set_tcm_pool(void* base, uint32_t size) = 0;
  virtual void set_largest_memory_alloc_size(uint32_t) = 0;

  // The memory plan, with the bytes of all constants; the mode is AllocComplete afterwards. Problems are left
  // in the error text.
  virtual void serialize(Serializer&) = 0;
  virtual void deserialize(Deserializer&) = 0;
  // References to blocks of `size` bytes each, behind the plan.
  virtual void serialize_blocks(Serializer&, void const* const* blocks, size_t size, uint32_t n) = 0;
  // Every entry then is null, absent_block, or `size` bytes inside the memory of the plan; otherwise the
  // error text is set and the entry is null.
  virtual void deserialize_blocks(Deserializer&, void** blocks, size_t size, uint32_t n) = 0;

  // Memory, aligned to 256 at least, that the graph frees at its end unless tracked_free did before. Throws
  // std::bad_alloc.
  void* tracked_aligned_alloc(uint32_t alignment, size_t size, bool zeroed = true);
  void tracked_free(void*);  // only prints a message for memory that did not come from there

  Mode mode() const { return mode_; }

  Graph& owner;

 protected:
  Mode mode_;
};

// Plans nothing. Base of those that only look at requests: they override `allocate_n`.
class FakeAllocator : public Allocator {
 public:
  explicit FakeAllocator(Graph& g) : Allocator(Plan, g) {}
  void allocate_n(void**, uint32_t, size_t, uint32_t, MemoryClass, uint32_t) override {}
  void allocate_persistent_blocks(void**, uint32_t, size_t, uint32_t, uint32_t) override {}
  void set_tcm_pool(void*, uint32_t) override {}
  void set_largest_memory_alloc_size(uint32_t) override {}
  void serialize(Serializer&) override {}
  void deserialize(Deserializer&) override {}
  void serialize_blocks(Serializer&, void const* const*, size_t, uint32_t) override {}
  void deserialize_blocks(Deserializer&, void** blocks, size_t, uint32_t n) override {
    for (uint32_t i = 0; i < n; ++i) blocks[i] = nullptr;
  }
};

}  // namespace pelk
