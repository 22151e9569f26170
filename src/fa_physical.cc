// Places in main memory for the blocks of a run list. Blocks that never live at the same time share them.
//
// Small blocks get slots of 768 or 1024 bytes times a power of two, larger ones a range of their own length.
#include <array>

#include "src/fa_plan.h"

namespace fa {
namespace {

constexpr uint32_t slab_code = 16, plain_code = 32, uncached_code = 33;
constexpr uint32_t slab_unit[4] = {768, 12288, 1024, 16384};
constexpr uint32_t largest_slot = 131072;
constexpr uint64_t address_space = uint64_t(1) << 32;

struct Slot {
  uint32_t slab, width;  // takes 1 << width units
};
Slot smallest_slot(uint32_t size) {
  uint32_t k = 0;
  while (size > 1024u << k) ++k;
  k += size > 768u << k ? 8 : 0;
  return {k / 4, k % 4};
}

// The units of a slab, in a bit each.
class OccupancyBitmap {
 public:
  // The lowest free slot; it begins at a multiple of its width.
  uint32_t allocate(uint32_t width) {
    size_t& word = hints_[width];
    while (word < words_.size() && !free_slots(words_[word], width)) ++word;
    if (word == words_.size()) words_.push_back(0);
    uint32_t const unit = 64 * word + std::countr_zero(free_slots(words_[word], width));
    words_[word] |= bits(width) << unit % 64;
    high_water_ = std::max(high_water_, unit + (1 << width));
    return unit;
  }
  void release(uint32_t width, uint32_t unit) {
    words_[unit / 64] &= ~(bits(width) << unit % 64);
    for (size_t& hint : hints_) hint = std::min<size_t>(hint, unit / 64);
  }
  uint32_t high_water() const { return high_water_; }

 private:
  static uint64_t bits(uint32_t width) { return (1u << (1 << width)) - 1; }
  // A bit where each free slot begins.
  static uint64_t free_slots(uint64_t word, uint32_t width) {
    for (uint32_t i = 0; i < width; ++i) word |= word >> (1 << i);
    return ~word & ~uint64_t(0) / bits(width);
  }

  std::vector<uint64_t> words_;
  std::array<size_t, 4> hints_{};  // no slot of this width is free in the words before
  uint32_t high_water_ = 0;
};

// Ranges of a memory that grows as needed. The two that were released last are kept apart: most often the
// next request fits into one of them.
class FreeRangeList {
 public:
  uint64_t allocate(uint64_t size) {
    auto fitting = recent_.end();
    for (auto r = recent_.begin(); r != recent_.end(); ++r)
      if (r->size() >= size && (fitting == recent_.end() || r->size() <= fitting->size())) fitting = r;
    if (fitting != recent_.end()) return take(recent_, fitting, size);

    for (Range const& r : recent_) merge(r);
    recent_.clear();
    if (longest_ >= size) {
      auto const fits = [&](Range const& r) { return r.size() >= size; };
      auto const rover = free_.begin() + std::min(rover_, free_.size());
      auto found = std::find_if(rover, free_.end(), fits);
      if (found == free_.end()) found = std::find_if(free_.begin(), rover, fits);
      if (found != free_.end() && fits(*found)) {
        rover_ = found - free_.begin();
        return take(free_, found, size);
      }
      rover_ = std::max_element(free_.begin(), free_.end(), shorter) - free_.begin();
      longest_ = free_.empty() ? 0 : free_[rover_].size();
    }
    top_ += size;
    high_water_ = std::max(high_water_, top_);
    return top_ - size;
  }

  void release(uint64_t offset, uint64_t size) {
    auto const added = join(recent_, {offset, offset + size});
    if (recent_.size() <= 2) return;
    auto const oldest = added + 1 == recent_.end() ? recent_.begin() : recent_.end() - 1;
    merge(*oldest);
    recent_.erase(oldest);
  }

  uint64_t high_water() const { return high_water_; }

 private:
  struct Range {
    uint64_t start, end;
    uint64_t size() const { return end - start; }
  };
  using Ranges = std::vector<Range>;  // in order, none of which touch
  static bool shorter(Range const& a, Range const& b) { return a.size() < b.size(); }

  static uint64_t take(Ranges& list, Ranges::iterator range, uint64_t size) {
    uint64_t const start = range->start;
    range->start += size;
    if (range->size() == 0) list.erase(range);
    return start;
  }

  static Ranges::iterator join(Ranges& list, Range r) {
    auto const next = std::partition_point(list.begin(), list.end(),
                                           [&](Range const& other) { return other.end < r.start; });
    if (next == list.end() || next->start > r.end) return list.insert(next, r);
    next->start = std::min(next->start, r.start), next->end = std::max(next->end, r.end);
    if (auto const after = next + 1; after != list.end() && after->start == next->end) {
      next->end = after->end;
      list.erase(after);
    }
    return next;
  }

  void merge(Range r) {
    auto const joined = join(free_, r);
    if (joined->end == top_) {
      top_ = joined->start;
      free_.erase(joined);
    } else if (joined->size() > longest_) {
      longest_ = joined->size();
      rover_ = joined - free_.begin();
    }
  }

  Ranges free_, recent_;
  uint64_t top_ = 0, high_water_ = 0;  // behind the top everything is free
  uint64_t longest_ = 0;               // no free range is longer
  size_t rover_ = 0;                   // where the next search begins
};

}  // namespace

GraphStatus FancyAllocator::allocate_physical(std::span<Op* const> run_list) {
  for (MemoryClass const c : {MemoryClass::Plain, MemoryClass::Uncached})
    if (GraphStatus const s = allocate_physical(find_lifetimes(*this, run_list, c), c)) return s;
  return 0;
}

GraphStatus FancyAllocator::allocate_physical(std::vector<BlockRecord*> const& blocks, MemoryClass c) {
  if (blocks.empty()) return 0;
  struct event {
    uint64_t time;  // at each step blocks come before others go
    BlockRecord* block;
    auto operator<=>(event const&) const = default;
  };
  std::vector<event> events;
  for (BlockRecord* b : blocks) {
    events.push_back({2 * uint64_t(b->first_use), b});
    events.push_back({2 * uint64_t(b->last_use) + 1, b});
  }
  std::sort(events.begin(), events.end());

  bool const plain = c == MemoryClass::Plain;
  OccupancyBitmap slabs[4];
  FreeRangeList ranges;
  for (auto const& [time, b] : events) {
    bool const begins = time % 2 == 0;
    uint64_t const size = (std::max<uint64_t>(b->size, 1) + 255) / 256 * 256;
    if (plain && size <= largest_slot) {
      auto const [slab, width] = smallest_slot(size);
      if (begins)
        b->pool_code = slab_code + slab, b->offset = slabs[slab].allocate(width) * slab_unit[slab];
      else
        slabs[slab].release(width, b->offset / slab_unit[slab]);
    } else if (begins) {
      b->pool_code = plain ? plain_code : uncached_code, b->offset = ranges.allocate(size);
    } else {
      ranges.release(b->offset, size);
    }
  }

  auto const make_pool = [&](uint32_t code, uint32_t alignment, uint64_t size) {
    pool_of_code_[code] = size ? add_pool(alignment, size, c) : 0;
  };
  uint64_t slab_bytes[4], total = ranges.high_water();
  for (uint32_t i = 0; i < 4; ++i) total += slab_bytes[i] = uint64_t(slabs[i].high_water()) * slab_unit[i];
  if (total >= address_space) return 255;
  if (!plain) {
    make_pool(uncached_code, 65536, ranges.high_water());
    set_aperture(pools_.back());
    return 0;
  }
  make_pool(plain_code, 256, ranges.high_water());
  for (uint32_t i = 0; i < 4; ++i) make_pool(slab_code + i, 256, slab_bytes[i]);
  return 0;
}

}  // namespace fa
