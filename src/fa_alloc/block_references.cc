// References to blocks in stored graphs, by the pools of the memory plan. Persisted, don't change.
//
// They come in tables. A word tells by its low bits what it is, and mostly counts on the pool that the
// reference before it was in. Pools are counted from 1.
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
namespace {

constexpr uint32_t short_form = 0b01, long_form = 0b011;
constexpr uint32_t pool_shift = 22, most_short_pools = 1023;  // of the short form
constexpr uint32_t short_offset_bits = 0x0FFFFF00, short_offset_shift = 6;
constexpr uint32_t shortest_run = 3, longest_run = 255;
constexpr int step_unit = 64;

using Blocks = std::span<void const* const>;

// ---- Writing: each returns the number of entries at the front of `blocks` that it wrote.

uint32_t write_absent(pelk::Serializer& s, Blocks blocks) {
  uint32_t n = 0;
  while (n < std::min<size_t>(blocks.size(), longest_run) && blocks[n] == pelk::absent_block) ++n;
  s.simple_serialize(n << 2 | short_form);
  return n;
}

// Of blocks that go on from `previous` in equal steps, without leaving its pool. 0 where a run is not worth
// it; and for constants, whose blocks follow each other only in a graph that was read: that shall be written
// as it came.
uint32_t write_run(pelk::Serializer& s, Blocks blocks, void const* previous, PoolRecord const& pool) {
  if (pool.mem_class == MemoryClass::Pickled) return 0;
  auto const offset = [&](void const* p) { return intptr_t(p) - intptr_t(pool.base); };
  intptr_t const step = offset(blocks[0]) - offset(previous);
  if (blocks.size() <= shortest_run || step != int16_t(step) || step % step_unit != 0) return 0;
  uint32_t n = 0;
  for (void const* block : blocks.first(std::min<size_t>(blocks.size(), longest_run))) {
    if (offset(block) != offset(previous) + step || size_t(offset(block)) >= pool.size) break;
    previous = block;
    ++n;
  }
  if (n < shortest_run) return 0;
  s.serialize_uint32(long_form, n << 16 | uint16_t(step));
  return n;
}

uint32_t write_with_pool(pelk::Serializer& s, uint32_t pool, uint32_t offset) {
  if (pool <= most_short_pools && (offset & ~short_offset_bits) == 0)
    s.simple_serialize(pool << pool_shift | offset >> short_offset_shift | short_form);
  else
    s.serialize_uint32(pool << 3 | long_form, offset);
  return 1;
}

// ---- Reading

// Fills a table. Every block has to lie inside its pool, with all its bytes.
class TableReader {
 public:
  TableReader(pelk::Deserializer& d, std::vector<PoolRecord> const& pools, std::span<void*> table,
              size_t block_bytes)
      : d_(d), pools_(pools), left_(table), block_bytes_(block_bytes) {}

  void read() {
    while (!left_.empty()) {
      uint32_t const word = d_.simple_deserialize();
      if (word % 2 == 0)
        read_same_pool(word);
      else if (word % 4 == short_form && word >> pool_shift == 0)
        read_absent(word >> 2);
      else if (word % 4 == short_form)
        read_with_pool(word >> pool_shift, word << short_offset_shift & short_offset_bits);
      else if (word == long_form)
        read_run(d_.simple_deserialize());
      else if (word % 8 == long_form)
        read_with_pool(word >> 3, d_.simple_deserialize());
      else
        refuse("tarsine/src/fa_alloc:813:bad encoding");
    }
  }

 private:
  void read_same_pool(uint32_t offset) {
    if (!pool_ || !inside(offset)) return refuse("tarsine/src/fa_alloc:778:bad encoding");
    put_block(offset);
  }

  void read_absent(uint32_t n) {
    if (n > most_at_once()) return refuse("tarsine/src/fa_alloc:799:bad encoding");
    pool_ = nullptr;
    if (n == 0)
      put(nullptr, 1);
    else
      put(pelk::absent_block, n);
  }

  void read_run(uint32_t word) {
    uint32_t const n = word >> 16;
    auto const step = int16_t(word);
    if (!pool_ || n < shortest_run || n > most_at_once() || step % step_unit != 0)
      return refuse("tarsine/src/fa_alloc:824:bad encoding");
    if (!inside(offset_ + int64_t(n) * step)) return refuse("tarsine/src/fa_alloc:835:bad format-4");
    for (uint32_t i = 0; i < n; ++i) put_block(offset_ + step);
  }

  void read_with_pool(uint32_t pool, uint32_t offset) {
    pool_ = &pools_.at(pool - 1);
    if (!inside(offset)) return refuse("tarsine/src/fa_alloc:851:bad offset");
    put_block(offset);
  }

  size_t most_at_once() const { return std::min<size_t>(left_.size(), longest_run); }
  bool inside(int64_t offset) const {
    return uint64_t(offset) < pool_->size && block_bytes_ <= pool_->size - offset;
  }
  void put(void* entry, size_t n) {
    std::fill_n(left_.begin(), n, entry);
    left_ = left_.subspan(n);
  }
  void put_block(int64_t offset) {
    offset_ = offset;
    put(pool_->base + offset, 1);
  }
  // Ends the reading. The error text is the message without its place.
  void refuse(char const* message) {
    log_line("%s", message);
    d_.fail(std::strrchr(message, ':') + 1);
    put(nullptr, left_.size());
  }

  pelk::Deserializer& d_;
  std::vector<PoolRecord> const& pools_;
  std::span<void*> left_;  // to be filled
  size_t const block_bytes_;
  // Of the block before; no pool at the start, and behind entries without a block.
  PoolRecord const* pool_ = nullptr;
  int64_t offset_ = 0;
};

}  // namespace

// In a pool that was written, or a constant that was copied into one. Otherwise in pool 0.
FancyAllocator::Place FancyAllocator::locate(void const* block) {
  auto const* const address = static_cast<char const*>(block);
  auto const above = std::ranges::upper_bound(address_index_, address, {},
                                              [](auto const& entry) -> char const* { return entry.first; });
  if (above != address_index_.begin()) {
    auto const [base, pool] = *std::prev(above);
    if (size_t(address - base) < pools_[pool - 1].size) return {pool, uint32_t(address - base)};
  }
  PersistentBlock const* const constant = find_persistent(block);
  return constant ? Place{constant->pool, constant->offset} : Place{};
}

void FancyAllocator::serialize_blocks(pelk::Serializer& s, void const* const* table, size_t, uint32_t n) {
  uint32_t current_pool = 0;
  for (uint32_t i = 0; i < n;) {
    Blocks const left(table + i, n - i);
    auto const [pool, offset] = locate(left[0]);
    if (left[0] == pelk::absent_block) {
      i += write_absent(s, left);
    } else if (pool == 0) {
      if (left[0]) {
        log_line("tarsine/src/fa_alloc:721:<<<Unrecognized ptr= %p. Deserialization will FAIL>>>>\n",
                 left[0]);
        s.fail("Unrecognized pointer");
      }
      s.simple_serialize(short_form);
      ++i;
    } else if (pool != current_pool || offset % 2 != 0) {
      i += write_with_pool(s, pool, offset);
    } else if (uint32_t const run = write_run(s, left, table[i - 1], pools_[pool - 1])) {
      i += run;
    } else {
      s.simple_serialize(offset);
      ++i;
    }
    current_pool = pool;
  }
}

void FancyAllocator::deserialize_blocks(pelk::Deserializer& d, void** table, size_t size, uint32_t n) {
  TableReader(d, pools_, {table, n}, size).read();
}

}  // namespace fa
