// Places in main memory for the blocks of a run list. Blocks that never live at the same time share them.
//
// Small blocks get slots of 768 or 1024 bytes times a power of two, larger ones a range of their own length.
#include <array>
#include <optional>

#include "src/fa_alloc/plan.h"

namespace fa {
namespace {

// Each slab has slots of 1, 2, 4 and 8 of its units.
constexpr uint32_t slab_count = 4, widths = 4;
constexpr uint32_t slab_unit[slab_count] = {768, 12288, 1024, 16384};
constexpr uint32_t largest_slot = 131072;

struct Slot {
  uint32_t slab, width;  // takes 1 << width units
};
Slot smallest_slot(uint32_t size) {
  uint32_t doublings = 0;
  while (size > 1024u << doublings) ++doublings;
  uint32_t const first_slab = size <= 768u << doublings ? 0 : 2;
  return {first_slab + doublings / widths, doublings % widths};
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
    words_[word] |= bits(width) << (unit % 64);
    high_water_ = std::max(high_water_, unit + (1 << width));
    return unit;
  }
  void release(uint32_t width, uint32_t unit) {
    words_[unit / 64] &= ~(bits(width) << (unit % 64));
    for (size_t& hint : hints_) hint = std::min<size_t>(hint, unit / 64);
  }
  uint32_t high_water() const { return high_water_; }

 private:
  static uint64_t bits(uint32_t width) { return (1u << (1 << width)) - 1; }
  // A bit where each free slot begins.
  static uint64_t free_slots(uint64_t word, uint32_t width) {
    constexpr uint64_t slot_starts[widths] = {~0ull, 0x5555555555555555, 0x1111111111111111,
                                              0x0101010101010101};
    for (uint32_t i = 0; i < width; ++i) word |= word >> (1 << i);
    return ~word & slot_starts[width];
  }

  std::vector<uint64_t> words_;
  std::array<size_t, widths> hints_{};  // no slot of this width is free in the words before
  uint32_t high_water_ = 0;
};

// Ranges of a memory that grows as needed. The two that were released last are kept apart: most often the
// next request fits into one of them.
class FreeRangeList {
 public:
  uint64_t allocate(uint64_t size) {
    if (auto const start = take_pending(size)) return *start;
    for (Range const& range : pending_) merge(range);
    pending_.clear();
    if (auto const start = take_free(size)) return *start;
    top_ += size;
    high_water_ = std::max(high_water_, top_);
    return top_ - size;
  }

  void release(uint64_t offset, uint64_t size) {
    size_t const added = join(pending_, {offset, offset + size});
    if (pending_.size() <= 2) return;
    auto const leaving = added == 2 ? pending_.begin() : pending_.end() - 1;
    merge(*leaving);
    pending_.erase(leaving);
  }

  uint64_t high_water() const { return high_water_; }

 private:
  struct Range {
    uint64_t start, end;
    uint64_t size() const { return end - start; }
  };
  using Ranges = std::vector<Range>;  // in order, none of which touch

  // From the start of a range, which leaves the list when it is used up.
  static uint64_t take(Ranges& list, size_t i, uint64_t size) {
    uint64_t const start = list[i].start;
    list[i].start += size;
    if (list[i].size() == 0) list.erase(list.begin() + i);
    return start;
  }

  // Returns the place in the list of the range that it now is, or is part of.
  static size_t join(Ranges& list, Range added) {
    size_t const i = std::ranges::partition_point(list, [&](Range const& r) { return r.end < added.start; }) -
                     list.begin();
    if (i == list.size() || list[i].start > added.end) {
      list.insert(list.begin() + i, added);
      return i;
    }
    list[i] = {std::min(list[i].start, added.start), std::max(list[i].end, added.end)};
    if (i + 1 < list.size() && list[i + 1].start == list[i].end) {
      list[i].end = list[i + 1].end;
      list.erase(list.begin() + i + 1);
    }
    return i;
  }

  // From the shorter one that is long enough; of equal ones from the higher one.
  std::optional<uint64_t> take_pending(uint64_t size) {
    std::optional<size_t> best;
    for (size_t i = 0; i < pending_.size(); ++i)
      if (pending_[i].size() >= size && (!best || pending_[i].size() <= pending_[*best].size())) best = i;
    if (!best) return std::nullopt;
    return take(pending_, *best, size);
  }

  // From the first one that is long enough, once round from the rover.
  std::optional<uint64_t> take_free(uint64_t size) {
    if (max_gap_ < size) return std::nullopt;
    size_t const first = rover_ < free_.size() ? rover_ : 0;
    size_t longest = first;
    for (size_t n = 0; n < free_.size(); ++n) {
      size_t const i = (first + n) % free_.size();
      if (free_[i].size() >= size) {
        if (i == 0)
          free_.insert(free_.begin(), {0, 0});
        else
          rover_ = i;
        return take(free_, std::max<size_t>(i, 1), size);
      }
      if (free_[i].size() > free_[longest].size()) longest = i;
    }
    max_gap_ = free_[longest].size();
    rover_ = longest;
    return std::nullopt;
  }

  // The rover stays with its range.
  void merge(Range added) {
    size_t const before = free_.size(), i = join(free_, added);
    if (free_.size() > before && rover_ >= i) ++rover_;
    if (free_.size() < before && rover_ > i) --rover_;
    if (free_[i].end == top_) {
      top_ = free_[i].start;
      free_.pop_back();
      if (free_.empty()) free_.push_back({0, 0});
    } else if (free_[i].size() > max_gap_) {
      max_gap_ = free_[i].size();
      rover_ = i;
    }
  }

  Ranges free_ = {{0, 0}};             // the first one begins at 0, and only that one may be empty
  Ranges pending_;                     // released, but not in free_ yet
  uint64_t top_ = 0, high_water_ = 0;  // behind the top everything is free
  uint64_t max_gap_ = 0;               // none of free_ is longer
  size_t rover_ = 0;                   // where the next search begins
};

// The memory of one class, while blocks come and go.
class MainMemory {
 public:
  explicit MainMemory(MemoryClass mem_class) : plain_(mem_class == MemoryClass::Plain) {}

  void allocate(BlockRecord& b) {
    uint64_t const size = rounded_size(b);
    if (plain_ && size <= largest_slot) {
      auto const [slab, width] = smallest_slot(uint32_t(size));
      b.pool_code = uint16_t(first_slab_pool + slab);
      b.offset = slabs_[slab].allocate(width) * slab_unit[slab];
    } else {
      b.pool_code = plain_ ? plain_pool : uncached_pool;
      b.offset = uint32_t(ranges_.allocate(size));
    }
  }

  void release(BlockRecord const& b) {
    if (b.pool_code >= plain_pool) return ranges_.release(b.offset, rounded_size(b));
    auto const [slab, width] = smallest_slot(uint32_t(rounded_size(b)));
    slabs_[slab].release(width, b.offset / slab_unit[slab]);
  }

  // The most that was ever needed.
  uint64_t range_bytes() const { return ranges_.high_water(); }
  uint64_t slab_bytes(uint32_t slab) const { return uint64_t(slabs_[slab].high_water()) * slab_unit[slab]; }
  uint64_t total_bytes() const {
    uint64_t total = range_bytes();
    for (uint32_t slab = 0; slab < slab_count; ++slab) total += slab_bytes(slab);
    return total;
  }

 private:
  // A block without bytes still needs an address inside its pool.
  static uint64_t rounded_size(BlockRecord const& b) {
    return round_up(std::max(b.size, 1u), least_alignment);
  }

  bool const plain_;
  OccupancyBitmap slabs_[slab_count];
  FreeRangeList ranges_;
};

struct Event {
  uint32_t step;
  bool release;  // at each step blocks come before others go
  BlockRecord* block;
  auto operator<=>(Event const&) const = default;
};

}  // namespace

GraphStatus FancyAllocator::allocate_physical(std::span<Op* const> run_list) {
  for (MemoryClass const mem_class : {MemoryClass::Plain, MemoryClass::Uncached})
    if (GraphStatus const status = allocate_physical(find_lifetimes(*this, run_list, mem_class), mem_class))
      return status;
  return 0;
}

GraphStatus FancyAllocator::allocate_physical(std::span<BlockRecord* const> blocks, MemoryClass mem_class) {
  if (blocks.empty()) return 0;
  std::vector<Event> events;
  for (BlockRecord* b : blocks) {
    events.push_back({b->first_use, false, b});
    events.push_back({b->last_use, true, b});
  }
  std::sort(events.begin(), events.end());

  MainMemory memory(mem_class);
  for (Event const& event : events) {
    if (event.release)
      memory.release(*event.block);
    else
      memory.allocate(*event.block);
    if (memory.total_bytes() >= address_space) return status::error;
  }

  if (mem_class == MemoryClass::Uncached) {
    pool_of_code_[uncached_pool] = add_pool(aperture_alignment, memory.range_bytes(), mem_class);
    set_aperture(pools_.back());
    return 0;
  }
  auto const make_pool = [&](uint64_t size) { return size ? add_pool(least_alignment, size, mem_class) : 0; };
  pool_of_code_[plain_pool] = make_pool(memory.range_bytes());
  for (uint32_t slab = 0; slab < slab_count; ++slab)
    pool_of_code_[first_slab_pool + slab] = make_pool(memory.slab_bytes(slab));
  return 0;
}

}  // namespace fa
