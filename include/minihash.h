// Hash tables in one piece of memory, for keys that are numbers or addresses.
#pragma once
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

  slot* find(K key);  // null when absent
  slot const* find(K key) const { return const_cast<hashmap*>(this)->find(key); }
  bool count(K key) const { return find(key) != nullptr; }
  V& at(K key);  // throws std::out_of_range("minimap::at")
  V const& at(K key) const { return const_cast<hashmap*>(this)->at(key); }
  V& operator[](K key) { return try_emplace(key).first->value; }
  // The slot of the key, with a default value where it is new; and whether it is.
  std::pair<slot*, bool> try_emplace(K key);
  bool erase(K key) requires erasable;
  void clear();
  size_t size() const { return occupied_ - erased_; }
  size_t capacity() const { return slots_.size(); }

  // f(key, value) for all, in the order of the slots.
  template <class F> void each(F f) const {
    for (slot const& s : slots_)
      if (s.state == 1) f(s.key, s.value);
  }

 private:
  slot& find_slot(K key);
  void rehash();
  std::vector<slot> slots_;
  uint32_t occupied_ = 0, erased_ = 0;  // erased slots count as occupied
};

struct nothing {};
template <class K, bool erasable, class Hash = findhash<K>>
class hashset : public hashmap<K, nothing, erasable, Hash> {
 public:
  bool insert(K key) { return this->try_emplace(key).second; }  // whether it is new
};

}  // namespace pelk::minObj
