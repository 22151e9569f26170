// A large graph does not stay in the cache from one pass to the next, and on the way from an id to the inputs
// of its node every load needs the one before it. These walks know where they are going, so they ask for
// memory in stages, each a few nodes further ahead than the next: what a stage reads, the one before has
// asked for.
//
//   for (auto& [id, entry] : ahead(opdefs)) ...       // all entries; the loop may erase the one it is at
//   for (OpRef const id : ahead(opdefs, ids)) ...     // a list, which may grow and name nodes that are gone
#pragma once
#include <ranges>

#include "include/id_map.h"
#include "include/opdef.h"

namespace pelk {

// Asks for memory, and changes nothing.
class FetchAhead {
 public:
  explicit FetchAhead(IdMap<OpDefPtr> const& opdefs) : opdefs_(opdefs) {}

  // At each step of a walk through the whole map.
  void behind(uint64_t id) const {
    own_memory([&](size_t steps) { return opdefs_.peek(id, steps); });
  }
  // At each step of a walk along a list of ids, with what is left of it. Also the nodes that these read.
  void along(auto const& ids) const {
    if (ids.size() <= 5 * stage) return;
    auto const entry = [&](size_t steps) { return opdefs_.peek(OpRef{ids[steps]}.id); };
    own_memory([&](size_t steps) { return entry(steps + 2 * stage); });
    for (OpRef const input : first_inputs(entry(2 * stage))) fetch(opdefs_.peek(input.id));
    for (OpRef const input : first_inputs(entry(stage))) fetch(def_of(opdefs_.peek(input.id)));
  }

 private:
  static constexpr size_t stage = 4;  // steps of the walk

  // `ahead(steps)` is the entry at which the walk will then be, or null.
  static void own_memory(auto ahead) {
    fetch(ahead(3 * stage));
    fetch(def_of(ahead(2 * stage)));
    fetch(first_inputs(ahead(stage)).data());
  }

  static OpDef const* def_of(OpDefPtr const* entry) { return entry ? entry->def.get() : nullptr; }
  static std::span<OpRef const> first_inputs(OpDefPtr const* entry) {
    constexpr size_t most = 4;
    OpDef const* const def = def_of(entry);
    if (!def) return {};
    return std::span(def->inputs).first(std::min(def->inputs.size(), most));
  }

  template <class T> static void fetch(T const* object) {
    constexpr size_t line = 64;
    if (!object) return;
    auto const* const bytes = reinterpret_cast<char const*>(object);
    for (size_t at = 0; at < sizeof(T); at += line) __builtin_prefetch(bytes + at);
    __builtin_prefetch(bytes + sizeof(T) - 1);
    asm volatile("");  // or the compiler takes these functions to have no effect, and drops their calls
  }

  IdMap<OpDefPtr> const& opdefs_;
};

// `Map` is an IdMap<OpDefPtr>, which may be const.
template <class Map> class EntriesAhead {
 public:
  using Entry = decltype(std::declval<Map&>().begin());
  EntriesAhead(Map& map, Entry first) : map_(map), first_(first) {}

  class iterator {
   public:
    iterator(Map& map, Entry at) : map_(map), next_(at) { ++*this; }
    auto& operator*() const { return *at_; }
    void operator++() {
      at_ = next_;
      if (at_ == map_.end()) return;
      ++next_;
      FetchAhead(map_).behind(at_->first);
    }
    bool operator==(std::default_sentinel_t) const { return at_ == map_.end(); }

   private:
    Map& map_;
    Entry at_, next_;
  };
  iterator begin() const { return {map_, first_}; }
  std::default_sentinel_t end() const { return {}; }

 private:
  Map& map_;
  Entry const first_;
};

template <class Id> class IdsAhead {
 public:
  IdsAhead(IdMap<OpDefPtr> const& opdefs, std::vector<Id> const& ids) : opdefs_(opdefs), ids_(ids) {}

  class iterator {
   public:
    explicit iterator(IdsAhead const& walk) : walk_(walk) {}
    Id operator*() const {
      FetchAhead(walk_.opdefs_).along(std::span(walk_.ids_).subspan(at_));
      return walk_.ids_[at_];
    }
    void operator++() { ++at_; }
    bool operator==(std::default_sentinel_t) const { return at_ == walk_.ids_.size(); }

   private:
    IdsAhead const& walk_;
    size_t at_ = 0;
  };
  iterator begin() const { return iterator(*this); }
  std::default_sentinel_t end() const { return {}; }

 private:
  IdMap<OpDefPtr> const& opdefs_;
  std::vector<Id> const& ids_;
};

template <class Map> EntriesAhead<Map> ahead(Map& opdefs) { return {opdefs, opdefs.begin()}; }
template <class Map> EntriesAhead<Map> ahead(Map& opdefs, decltype(opdefs.begin()) first) {
  return {opdefs, first};
}
template <class Id> IdsAhead<Id> ahead(IdMap<OpDefPtr> const& opdefs, std::vector<Id> const& ids) {
  return {opdefs, ids};
}

}  // namespace pelk
