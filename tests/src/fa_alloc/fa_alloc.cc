/*
 * Checks what the allocator puts into a caller's slots in its different modes. While planning,
 * allocate_n fills empty slots with numeric ids; after a switch to Resolve the same call turns an
 * id into the address its record stands for, and in DirectDDR it gives real memory at once.
 * Chunks, constants and tracked memory are followed through the graph's tracked_allocations, which
 * shows what is still held.
 */
#include "include/fa_alloc.h"

#include <gtest/gtest.h>

#include "include/graph.h"

namespace {

using pelk::Allocator;

struct FancyAllocator : testing::Test {
  // id is a copy, so the caller keeps its number while allocate_n replaces the copy by an address,
  // or by null if the block has no place yet.
  void* address(void* id, MemoryClass c = MemoryClass::Plain) {
    allocator.allocate_n(&id, 1, 1, 1, c, 0);
    return id;
  }
  void* constant(uint32_t flags) {
    void* p = nullptr;
    allocator.allocate_persistent_blocks(&p, 1, 100, 1, flags);
    return p;
  }
  // Looks the address up without reading through it, so it can be asked about memory that is
  // already freed.
  bool lives(void* p) { return graph.tracked_allocations.count(p); }

  Graph graph{1};
  fa::FancyAllocator& allocator = *graph.allocator;
};

TEST_F(FancyAllocator, BlocksAreNumbersUntilTheyHaveAPlace) {
  void* const id = reinterpret_cast<void*>(9);
  // Only the two null slots get ids, 9 and then 17, in steps of 8; a slot that holds a pointer or
  // absent_block is left alone.
  void* blocks[] = {nullptr, &blocks, pelk::absent_block, nullptr};
  allocator.allocate_n(blocks, 4, 3000, 2048, MemoryClass::TCM, 0);
  EXPECT_EQ(blocks[0], id);
  EXPECT_EQ(blocks[1], &blocks);
  EXPECT_EQ(blocks[2], pelk::absent_block);
  EXPECT_EQ(blocks[3], reinterpret_cast<void*>(17));
  EXPECT_EQ(allocator.block_size(id), 3000);
  EXPECT_TRUE(allocator.block_is_tcm(id));
  for (uintptr_t none : {0, 1, 2, 25}) EXPECT_EQ(allocator.block(reinterpret_cast<void*>(none)), nullptr);

  void* uncached = nullptr;
  allocator.allocate_n(&uncached, 1, 1, 1, MemoryClass::Plain, Allocator::uncached);
  EXPECT_EQ(allocator.block(uncached)->mem_class, MemoryClass::Uncached);

  char tcm[8192];
  allocator.set_tcm_pool(tcm, sizeof tcm);
  allocator.block(blocks[3])->offset = 4096;
  allocator.set_mode(Allocator::Resolve);
  allocator.allocate_n(blocks, 4, 3000, 2048, MemoryClass::TCM, 0);
  EXPECT_EQ(blocks[3], tcm + 4096);
  EXPECT_EQ(blocks[1], &blocks);
  EXPECT_EQ(blocks[2], pelk::absent_block);
  EXPECT_EQ(address(uncached), nullptr) << "no place yet";
}

// Or a few bytes of a client could ask for gigabytes of records, before the graph is refused.
TEST_F(FancyAllocator, ATensorLargerThanFastMemoryTakesOneRecord) {
  graph.vtcm.size = 8192;
  // Four blocks of 2048 bytes just fill the 8192, so the first two slots get different ids; five
  // need 10240, so they share an id whose record has the size of all five.
  for (size_t const n : {4, 5}) {
    std::vector<void*> blocks(n);
    allocator.allocate_n(blocks.data(), n, 2048, 2048, MemoryClass::TCM, 0);
    EXPECT_EQ(blocks[0] == blocks[1], n == 5);
    EXPECT_EQ(allocator.block_size(blocks[0]), n == 5 ? 5 * 2048 : 2048);
  }
}

TEST_F(FancyAllocator, ModesChangeOnlyWhereThatMakesSense) {
  struct {
    Allocator::Mode from, asked, to;
  } const cases[] = {
      {Allocator::Plan, Allocator::Reset, Allocator::Plan},
      {Allocator::Resolve, Allocator::Reset, Allocator::Resolve},
      {Allocator::Resolve, Allocator::DirectDDR, Allocator::Resolve},
      {Allocator::DirectDDR, Allocator::Reset, Allocator::Plan},
      {Allocator::Resolve, Allocator::Plan, Allocator::Plan},
      {Allocator::AllocComplete, Allocator::Plan, Allocator::AllocComplete},
      {Allocator::Mode(5), Allocator::Plan, Allocator::Mode(5)},
  };
  for (auto const [from, asked, to] : cases) {
    // A new graph for each case, since a mode may be impossible to leave: AllocComplete stays when
    // Plan is asked for.
    Graph g(2);
    g.allocator->set_mode(from);
    g.allocator->set_mode(asked);
    EXPECT_EQ(g.allocator->mode(), to) << from << " " << asked;
  }
}

TEST_F(FancyAllocator, MemoryAtOnceComesFromSharedChunks) {
  size_t const before = graph.tracked_allocations.size();
  allocator.set_mode(Allocator::DirectDDR);
  auto const get = [&](size_t size) {
    void* p = nullptr;
    allocator.allocate_n(&p, 1, size, 1, MemoryClass::Plain, 0);
    return static_cast<char*>(p);
  };
  auto const chunks = [&] { return graph.tracked_allocations.size() - before; };
  get(7 << 20);
  char* const small = get(1000);
  EXPECT_EQ(chunks(), 2) << "the large one is alone";
  // The 1000 bytes take up 1024, a multiple of 256, and the next piece starts right behind them.
  EXPECT_EQ(get(7 << 20), small + 1024) << "and this one fits";
  get(6 << 20);
  EXPECT_EQ(get(300), small + 1024 + (7 << 20)) << "the shared chunk goes on";
  EXPECT_EQ(chunks(), 3);
  get((6 << 20) - 256);
  get(2 << 20);
  // The last two requests come to 8 MiB less 256 bytes and add only one chunk.
  EXPECT_EQ(chunks(), 4);

  void* const id = allocator.new_block(64, 64, MemoryClass::Plain);
  EXPECT_NE(address(id), nullptr);
  EXPECT_EQ(address(id), address(id));
  // Reset drops the chunks, so the address remembered in the record must go too, or the id would
  // lead to freed memory.
  allocator.set_mode(Allocator::Reset);
  EXPECT_EQ(chunks(), 0);
  EXPECT_EQ(allocator.block(id)->direct_address, nullptr);

  allocator.set_mode(Allocator::DirectDDR);
  EXPECT_NE(get(0), nullptr) << "a first block without bytes";
}

TEST_F(FancyAllocator, ConstantsLiveAsLongAsEitherCount) {
  void* const p = constant(Allocator::make);
  ASSERT_NE(p, nullptr);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(p) % 256, 0);
  void* slot = p;
  auto const change = [&](uint32_t flags) { allocator.allocate_persistent_blocks(&slot, 1, 100, 1, flags); };
  change(0);
  change(Allocator::share | Allocator::second_count);
  // Two releases without second_count leave p alive, because the second count still holds it.
  change(Allocator::release);
  change(Allocator::release);
  EXPECT_TRUE(lives(p));
  change(Allocator::release | Allocator::second_count);
  EXPECT_FALSE(lives(p));
  change(Allocator::release);  // only a message

  void* const kept = slot = constant(Allocator::make | Allocator::keep_forever);
  change(Allocator::release);
  EXPECT_TRUE(lives(kept));
}

TEST_F(FancyAllocator, TrackedMemoryIsZeroAndAligned) {
  for (uint32_t alignment : {16, 256, 65536}) {
    auto* const p = static_cast<char*>(allocator.tracked_aligned_alloc(alignment, 1000));
    EXPECT_EQ(reinterpret_cast<uintptr_t>(p) % std::max(alignment, 256u), 0);
    EXPECT_EQ(std::count(p, p + 1000, 0), 1000);
    // Dirty the bytes, so that memory which is handed out again in the next round without being
    // cleared is noticed.
    std::fill_n(p, 1000, 1);
    allocator.tracked_free(p);
    EXPECT_FALSE(lives(p));
    allocator.tracked_free(p);  // only a message
  }
}

TEST_F(FancyAllocator, BlocksAsText) {
  void* const id = allocator.new_block(300, 128, MemoryClass::Uncached);
  EXPECT_EQ(fa::block_info_string(*allocator.block(id)), "block_size:300, alignment:128, mem_class:Uncached");
  EXPECT_EQ(fa::block_id_string(id), "i0009");
  // Hexadecimal, padded to four digits, or to eight when four are too few.
  EXPECT_EQ(fa::block_id_string(reinterpret_cast<void*>(0x10001)), "i00010001");
  EXPECT_STREQ(fa::mem_class_name(MemoryClass::Pickled), "<unknown>");
}

}  // namespace
