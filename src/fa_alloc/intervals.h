// Sets of places and of times, for the planners of the fast memory.
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>
#include <vector>

#include "include/fa_alloc.h"

namespace fa {

// ---- A few ranges

// Joins it with the ranges that it overlaps or touches.
inline void interval_list_add(IntervalList& list, Interval added) {
  if (added.size() == 0) return;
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

// Whether they share a unit.
inline bool interval_list_intersects(IntervalList const& a, IntervalList const& b) {
  for (auto i = a.begin(), j = b.begin(); i != a.end() && j != b.end();) {
    if (i->end <= j->start)
      ++i;
    else if (j->end <= i->start)
      ++j;
    else
      return true;
  }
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

  // The first free n units, which may lie behind everything else.
  uint32_t first_fit(uint32_t n) const {
    return find_gap([n](Interval gap) { return gap.size() >= n; });
  }
  // f(gap) for the free ranges that begin below `cap`, in order. The one behind everything ends at `cap`.
  template <class F> void each_gap_below(uint32_t cap, F f) const {
    uint32_t const tail = find_gap([&](Interval gap) {
      if (gap.start >= cap) return true;
      f(gap);
      return false;
    });
    if (tail < cap) f(Interval{tail, cap});
  }
  // The lowest of the longest of them; empty where there is none.
  Interval largest_gap_below(uint32_t cap) const {
    Interval largest{0, 0};
    each_gap_below(cap, [&](Interval gap) {
      if (gap.size() > largest.size()) largest = gap;
    });
    return largest;
  }
  uint32_t free_below(uint32_t cap) const {
    uint32_t free = 0;
    each_gap_below(cap, [&](Interval gap) { free += std::min(gap.end, cap) - gap.start; });
    return free;
  }

 private:
  // The start of the first gap between occupied ranges that `wanted` takes, or else the end of the last
  // range.
  template <class F> uint32_t find_gap(F wanted) const {
    uint32_t end = 0, base = 0;
    for (uint64_t word : words_) {
      while (word) {
        int const start = std::countr_zero(word), past = start + std::countr_one(word >> start);
        if (base + start > end && wanted(Interval{end, base + start})) return end;
        end = base + past;
        word = past < 64 ? word >> past << past : 0;
      }
      base += 64;
    }
    return end;
  }

  // f(word, bits) for the words that hold the range.
  template <class F> void each_word(Interval i, F f) {
    if (words_.size() * 64 < i.end) words_.resize((i.end + 63) / 64);
    while (i.start < i.end) {
      uint32_t const past = std::min(i.end, (i.start | 63) + 1), n = past - i.start;
      uint64_t const n_ones = ~uint64_t(0) >> (64 - n);
      f(words_[i.start / 64], n_ones << (i.start % 64));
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
        leaves_(std::bit_ceil(std::max<size_t>(ends_.size(), bucket))),
        starts_(2 * leaves_, never) {}

  // Enters time i, or gives it another start.
  void insert(uint32_t i, uint32_t start) {
    starts_[leaves_ + i] = start;
    for (size_t node = (leaves_ + i) / 2; node > 0; node /= 2)
      starts_[node] = std::min(starts_[2 * node], starts_[2 * node + 1]);
  }
  void clear() { std::fill(starts_.begin(), starts_.end(), never); }

  // f(i) in the order of the numbers for all that share a step with [first, last].
  template <class F> void query(uint32_t first, uint32_t last, F f) const {
    auto const ended =
        std::partition_point(ends_.begin(), ends_.end(), [&](uint32_t end) { return end >= first; });
    visit(1, leaves_, {size_t(ended - ends_.begin()), last}, f);
  }

 private:
  static constexpr uint32_t never = ~0u;
  static constexpr uint32_t bucket = 32;  // leaves that a query compares at once, without a branch
  struct Wanted {
    size_t below;  // numbers
    uint32_t latest_start;
  };

  // `width`: the leaves below the node.
  template <class F> void visit(size_t node, size_t width, Wanted wanted, F& f) const {
    size_t const from = node * width - leaves_;
    if (from >= wanted.below || starts_[node] > wanted.latest_start) return;
    if (width == bucket) {
      uint32_t found = 0;
      for (uint32_t i = 0; i < bucket; ++i)
        found |= uint32_t(starts_[leaves_ + from + i] <= wanted.latest_start) << i;
      for (; found && from + std::countr_zero(found) < wanted.below; found &= found - 1)
        f(uint32_t(from + std::countr_zero(found)));
      return;
    }
    visit(2 * node, width / 2, wanted, f);
    visit(2 * node + 1, width / 2, wanted, f);
  }

  std::vector<uint32_t> ends_;
  size_t leaves_;
  std::vector<uint32_t> starts_;  // by node: 1 is the root, 2 n and 2 n + 1 are below n
};

}  // namespace fa
