// Objects that are made once and shared, found by what they hold.
#pragma once
#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "include/minihash.h"

namespace pelk {

// Pointers by a hash of what they point to, which several may have; the table owns nothing. An entry lies in
// the first free slot from its hash's own on, so a search mostly reads one line of the cache.
template <class T> class ContentTable {
 public:
  // One with this hash for which `equal(object)` holds, or null.
  template <class F> T* find(uint32_t hash, F equal) const {
    return slots_.empty() ? nullptr : slots_[place_of(hash, equal)].object;
  }
  void insert(uint32_t hash, T& object) {
    if (2 * size_ >= slots_.size()) grow();
    put({hash, &object});
    ++size_;
  }
  // Nothing happens where it isn't there.
  void erase(uint32_t hash, T const& object) {
    if (slots_.empty()) return;
    size_t gap = place_of(hash, [&](T const& other) { return &other == &object; });
    if (!std::exchange(slots_[gap].object, nullptr)) return;
    --size_;
    // A search would end at the gap: an entry that is looked for through it moves there.
    for (size_t at = wrap(gap + 1); slots_[at].object; at = wrap(at + 1)) {
      if (wrap(at - home_of(slots_[at].hash)) < wrap(at - gap)) continue;
      std::swap(slots_[gap], slots_[at]);
      gap = at;
    }
  }
  void clear() { *this = {}; }
  size_t size() const { return size_; }

 private:
  struct Slot {
    uint32_t hash = 0;
    T* object = nullptr;  // null: free
  };

  size_t wrap(size_t at) const { return at & (slots_.size() - 1); }
  size_t home_of(uint32_t hash) const { return wrap(minObj::findhash<uint32_t>::mix(hash)); }
  // Of the object, or else a free one.
  template <class F> size_t place_of(uint32_t hash, F equal) const {
    size_t at = home_of(hash);
    while (slots_[at].object && !(slots_[at].hash == hash && equal(*slots_[at].object))) at = wrap(at + 1);
    return at;
  }
  void put(Slot const& entry) {
    slots_[place_of(entry.hash, [](T const&) { return false; })] = entry;
  }
  void grow() {
    std::vector<Slot> const old =
        std::exchange(slots_, std::vector<Slot>(std::max<size_t>(2 * slots_.size(), 16)));
    for (Slot const& entry : old)
      if (entry.object) put(entry);
  }

  std::vector<Slot> slots_;  // none, or a power of two; at least half of them are free
  size_t size_ = 0;
};

}  // namespace pelk
