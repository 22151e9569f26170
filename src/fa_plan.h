// What the planners of the fast memory share: which blocks live when, and what is free.
//
// They count memory in units of 2048 bytes and time in steps of the run list.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <vector>

#include "include/fa_alloc.h"

namespace fa {

constexpr uint32_t unit_bytes = 2048;

// ---- A few ranges

inline void interval_list_add(IntervalList& list, Interval added) {
  if (added.start == added.end) return;
  auto const first =
      std::partition_point(list.begin(), list.end(), [&](Interval const& i) { return i.end < added.start; });
  auto last = first;
  for (; last != list.end() && last->start <= added.end; ++last)
    added = {std::min(added.start, last->start), std::max(added.end, last->end)};
  if (first == last) {
    list.insert(first, added);
  } else {
    *first = added;
    list.erase(first + 1, last);
  }
}

inline bool interval_list_intersects(IntervalList const& a, IntervalList const& b) {
  for (auto i = a.begin(), j = b.begin(); i != a.end() && j != b.end(); i->end < j->end ? ++i : ++j)
    if (i->start < j->end && j->start < i->end) return true;
  return false;
}

// ---- The occupied units of the whole memory: a bit for each

class UnitSet {
 public:
  void clear() { std::fill(words_.begin(), words_.end(), 0); }
  void add(Interval i) {
    each_word(i, [](uint64_t& word, uint64_t bits) { word |= bits; });
  }
  void add(IntervalList const& list) {
    for (Interval i : list) add(i);
  }
  void remove(IntervalList const& list) {
    for (Interval i : list) each_word(i, [](uint64_t& word, uint64_t bits) { word &= ~bits; });
  }
  void add(UnitSet const& other) {
    if (words_.size() < other.words_.size()) words_.resize(other.words_.size());
    for (size_t i = 0; i < other.words_.size(); ++i) words_[i] |= other.words_[i];
  }

  // f(gap) for the free ranges between occupied ones, from unit 0 on, until it returns true. The end of the
  // last occupied range that was seen.
  template <class F> uint32_t each_gap(F f) const {
    uint32_t end = 0, base = 0;
    for (uint64_t word : words_) {
      while (word) {
        int const start = std::countr_zero(word), past = start + std::countr_one(word >> start);
        if (base + start > end && f(Interval{end, base + start})) return end;
        end = base + past;
        word = past < 64 ? word >> past << past : 0;
      }
      base += 64;
    }
    return end;
  }
  // The first free n units, which may lie behind everything else.
  uint32_t first_fit(uint32_t n) const {
    return each_gap([n](Interval gap) { return gap.end - gap.start >= n; });
  }
  // The longest gap that begins below `cap`; the free units behind everything end there.
  Interval largest_gap_below(uint32_t cap) const {
    Interval best{0, 0};
    auto const look = [&](Interval gap) {
      if (gap.start < cap && gap.end - gap.start > best.end - best.start) best = gap;
      return gap.end >= cap;
    };
    uint32_t const end = each_gap(look);
    if (end < cap) look({end, cap});
    return best;
  }
  uint32_t free_below(uint32_t cap) const {
    uint32_t used = 0;
    for (size_t i = 0; i < words_.size() && i * 64 < cap; ++i)
      used += std::popcount(cap - i * 64 < 64 ? words_[i] << (64 - (cap - i * 64)) : words_[i]);
    return cap - used;
  }

 private:
  template <class F> void each_word(Interval i, F f) {
    if (words_.size() * 64 < i.end) words_.resize((i.end + 63) / 64);
    while (i.start < i.end) {
      uint32_t const past = std::min(i.end, (i.start | 63) + 1), n = past - i.start;
      f(words_[i.start / 64], ~uint64_t(0) >> (64 - n) << i.start % 64);
      i.start = past;
    }
  }

  std::vector<uint64_t> words_;
};

// ---- Who lives when

// Times from a start to an end, both included. They are numbered by falling ends, which stay as they are;
// starts come and change. A tree over the numbers knows the earliest start below each of its nodes.
class IntervalTree {
 public:
  explicit IntervalTree(std::vector<uint32_t> ends)
      : ends_(std::move(ends)),
        leaves_(std::bit_ceil(std::max<size_t>(ends_.size(), 1))),
        starts_(2 * leaves_, never) {}

  void insert(uint32_t i, uint32_t start) {  // or moves
    size_t node = i + leaves_;
    for (starts_[node] = start; node /= 2;)
      starts_[node] = std::min(starts_[2 * node], starts_[2 * node + 1]);
  }
  void clear() { std::fill(starts_.begin(), starts_.end(), never); }

  // f(i) in the order of the numbers for all that share a step with [first, last].
  template <class F> void query(uint32_t first, uint32_t last, F f) const {
    auto const n =
        std::partition_point(ends_.begin(), ends_.end(), [&](uint32_t end) { return end >= first; });
    visit(1, 0, leaves_, n - ends_.begin(), last, f);
  }

 private:
  static constexpr uint32_t never = ~0u;

  template <class F> void visit(size_t node, size_t from, size_t n, size_t limit, uint32_t last, F& f) const {
    if (from >= limit || starts_[node] > last) return;
    if (n <= 16) {  // faster than going down to the last node
      for (size_t i = from; i < std::min(from + n, limit); ++i)
        if (starts_[leaves_ + i] <= last) f(uint32_t(i));
      return;
    }
    visit(2 * node, from, n / 2, limit, last, f);
    visit(2 * node + 1, from + n / 2, n / 2, limit, last, f);
  }

  std::vector<uint32_t> ends_;
  size_t leaves_;
  std::vector<uint32_t> starts_;
};

// Calls f with the record of each block that an op reads, or writes.
template <class F> void each_block(FancyAllocator& a, Op const& op, bool inputs, F f) {
  struct Enumerator final : pelk::MemBlockEnumerator {
    Enumerator(FancyAllocator& a, F& f) : allocator(a), call(f) {}
    void supply_blocks_func(Tensor const*, MemoryClass, void* const* blocks, uint32_t n) override {
      for (void* id : std::span(blocks, n))
        if (BlockRecord* const b = allocator.block(id)) call(*b);
    }
    FancyAllocator& allocator;
    F& call;
  } enumerator(a, f);
  op.enumerate_blocks(enumerator, inputs);
}

// The blocks of a memory class that the ops of a run list write, in that order. Sets the steps that use them.
std::vector<BlockRecord*> find_lifetimes(FancyAllocator&, std::span<Op* const> run_list, MemoryClass);

// Blocks that come and go together, and so find their places together.
struct BlockGroup {
  uint32_t first, last;  // steps that use them
  std::span<BlockRecord*> blocks;
  uint32_t units;
  // As far as they have a place:
  std::span<BlockRecord*> left{};  // without one
  uint32_t units_left = 0;
  IntervalList intervals{};

  uint32_t end() const { return intervals.empty() ? 0 : intervals.back().end; }
  void take_away() { left = blocks, units_left = units, intervals.clear(); }
  // Puts the next n blocks behind each other.
  Interval place(uint32_t at, size_t n) {
    uint32_t end = at;
    for (BlockRecord* b : left.first(n)) b->tcm_offset_units = end, end += b->tcm_size_units;
    interval_list_add(intervals, {at, end});
    left = left.subspan(n), units_left -= end - at;
    return {at, end};
  }
  // How many of them, in their order, fit into so many units.
  size_t count_fitting(uint32_t room) const {
    size_t n = 0;
    for (; n < left.size() && left[n]->tcm_size_units <= room; ++n) room -= left[n]->tcm_size_units;
    return n;
  }
};

// The blocks in fast memory that the ops of a run list write, in groups by falling ends of their times.
struct TcmDemand {
  TcmDemand(FancyAllocator&, std::span<Op* const> run_list);
  std::vector<uint32_t> ends() const;

  std::vector<BlockRecord*> blocks;
  std::vector<BlockGroup> groups;
  std::vector<uint64_t> live_units;  // at each step
};

}  // namespace fa
