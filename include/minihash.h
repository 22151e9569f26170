// Hash tables in one piece of memory, for keys that are numbers or addresses.
#pragma once
#include <bit>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

namespace pelk::minObj {

template <class K> struct findhash {
  static uint32_t mix(uint32_t key) {
    uint64_t const p = uint64_t(key) * 0x740F1DE9;
    return uint32_t(p) ^ uint32_t(p >> 32);
  }
  uint32_t operator()(K key) const {
    uint64_t k;
    if constexpr (std::is_pointer_v<K>)
      k = reinterpret_cast<uintptr_t>(key);
    else
      k = uint64_t(key);
    if constexpr (sizeof(K) > 4) k = uint32_t(k >> 32) * 0x192E2101u ^ uint32_t(k);
    return mix(uint32_t(k));
  }
};

// Where `erasable` is false, nothing can be erased, and the key 0 is never there.
template <class K, class V, bool erasable, class Hash = findhash<K>> class hashmap {
 public:
  struct slot {
    K key{};
    [[no_unique_address]] V value{};
    int8_t state = 0;  // 0 empty, 1 used, -1 erased
  };

  slot* find(K key) {  // null when absent
    if (slots_.empty()) return nullptr;
    slot& s = place_of(key);
    return s.state == 1 ? &s : nullptr;
  }
  slot const* find(K key) const { return const_cast<hashmap*>(this)->find(key); }
  bool count(K key) const { return find(key) != nullptr; }
  V& at(K key) {  // throws std::out_of_range("minimap::at")
    slot* const s = find(key);
    return s ? s->value : throw std::out_of_range("minimap::at");
  }
  V const& at(K key) const { return const_cast<hashmap*>(this)->at(key); }
  V& operator[](K key) { return try_emplace(key).first->value; }

  // The slot of the key, with a default value where it is new; and whether it is.
  std::pair<slot*, bool> try_emplace(K key) {
    if (slots_.size() <= 2 * size_t(occupied_)) rehash();
    slot& s = place_of(key);
    if (s.state == 1) return {&s, false};
    s.value = V();
    if (!erasable && key == K()) return {&s, false};  // and forgotten
    if (s.state == 0)
      ++occupied_;
    else
      --erased_;
    s.key = key;
    s.state = 1;
    return {&s, true};
  }

  bool erase(K key) requires erasable {
    slot* const s = find(key);
    if (!s) return false;
    s->value = V();
    s->state = -1;
    if (++erased_ == occupied_) clear();
    return true;
  }
  void clear() {  // and keeps the memory
    for (slot& s : slots_) s = {};
    occupied_ = erased_ = 0;
  }
  size_t size() const { return occupied_ - erased_; }
  size_t capacity() const { return slots_.size(); }

  // f(key, value) for all, in the order of the slots.
  template <class F> void each(F f) const {
    for (slot const& s : slots_)
      if (s.state == 1) f(s.key, s.value);
  }

 private:
  // The slot that holds the key, or the one where it belongs. There always is one, since half of them are
  // empty and an odd step visits all.
  slot& place_of(K key) {
    uint32_t const hash = Hash()(key);
    size_t const last = slots_.size() - 1, step = 1 | hash >> 15;
    slot* reusable = nullptr;
    for (size_t i = hash & last;; i = (i + step) & last) {
      slot& s = slots_[i];
      if (s.state == 1 && s.key == key) return s;
      if (s.state == 0) return reusable ? *reusable : s;
      if (s.state < 0 && !reusable) reusable = &s;
    }
  }

  void rehash() {  // to four times the power of two above those in use
    std::vector<slot> old(size_t(4) << std::bit_width((uint32_t(size()) | 15) - 1));
    old.swap(slots_);
    occupied_ = size();
    erased_ = 0;
    for (slot& s : old)
      if (s.state == 1) place_of(s.key) = std::move(s);
  }

  std::vector<slot> slots_;             // none, or a power of two
  uint32_t occupied_ = 0, erased_ = 0;  // erased slots count as occupied
};

struct nothing {};
template <class K, bool erasable, class Hash = findhash<K>>
class hashset : public hashmap<K, nothing, erasable, Hash> {
 public:
  bool insert(K key) { return this->try_emplace(key).second; }  // whether it is new
};

}  // namespace pelk::minObj
