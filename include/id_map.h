// What a graph keeps for each node, by the node's id.
#pragma once
#include <map>
#include <stdexcept>
#include <vector>

#include "include/op_ref.h"

namespace pelk {
class FetchAhead;
}

// A map in the order of the ids, with the operations and guarantees of std::map. Ids mostly count up, from 1
// or from the first that the graph makes: those are found without a search, and so is that they are gone.
template <class T> class IdMap : private std::map<uint64_t, T> {
  using Map = std::map<uint64_t, T>;

 public:
  using Map::begin, Map::end, Map::rbegin, Map::rend, Map::size, Map::empty;
  using typename Map::const_iterator;
  using typename Map::iterator;
  using typename Map::node_type;

  IdMap() = default;
  IdMap(IdMap const&) = delete;

  iterator find(uint64_t id) {
    Shortcut const* const known = shortcut(id);
    return known && known->id == id ? known->entry : Map::find(id);
  }
  const_iterator find(uint64_t id) const { return const_cast<IdMap*>(this)->find(id); }
  bool contains(uint64_t id) const { return find(id) != end(); }
  T& at(uint64_t id) {
    iterator const entry = find(id);
    return entry != end() ? entry->second : throw std::out_of_range("map::at:  key not found");
  }
  T const& at(uint64_t id) const { return const_cast<IdMap*>(this)->at(id); }
  // The entry of the id, with a default value where it is new.
  iterator try_emplace(uint64_t id) {
    Shortcut* const known = make_shortcut(id);
    if (known && known->id == id && known->entry != end()) return known->entry;
    iterator const entry = Map::try_emplace(end(), id);  // new ids are mostly the highest
    if (known) *known = {id, entry};
    return entry;
  }
  T& operator[](uint64_t id) { return try_emplace(id)->second; }

  node_type extract(iterator entry) {
    if (Shortcut* const known = shortcut(entry->first)) *known = {entry->first, end()};
    return Map::extract(entry);
  }
  void erase(iterator entry) { extract(entry); }
  void erase(uint64_t id) {
    if (iterator const entry = find(id); entry != end()) erase(entry);
  }
  void clear() {
    given_.clear();
    made_.clear();
    Map::clear();
  }

 private:
  friend class pelk::FetchAhead;
  static constexpr uint64_t first_made = OpRef::first_generated << 32;

  struct Shortcut {
    uint64_t id;
    iterator entry;  // end(): the map hasn't this id
  };

  // What counts up: an id that the graph has made has a high word of its own, a client's has none.
  static uint64_t number_of(uint64_t id) { return id < first_made ? id : (id - first_made) >> 32; }
  std::vector<Shortcut>& table_of(uint64_t id) { return id < first_made ? given_ : made_; }
  // Null where the table is too short. It may be that of another id, or of none yet.
  Shortcut* shortcut(uint64_t id) {
    std::vector<Shortcut>& table = table_of(id);
    return number_of(id) < table.size() ? &table[number_of(id)] : nullptr;
  }
  // A guess that reads no entry: the value of this id, or of the one that has counted on from it so far. It
  // may be null, or that of any other id.
  T const* peek(uint64_t id, size_t further = 0) const {
    std::vector<Shortcut> const& table = const_cast<IdMap*>(this)->table_of(id);
    uint64_t const number = number_of(id) + further;
    return number < table.size() && table[number].entry != end() ? &table[number].entry->second : nullptr;
  }
  // Ids come from outside: whatever they are, a table stays in proportion to the map.
  Shortcut* make_shortcut(uint64_t id) {
    std::vector<Shortcut>& table = table_of(id);
    uint64_t const number = number_of(id), reach = 1024 + 16 * size();
    if (number >= table.size() && number < reach) table.resize(number + number / 2 + 1, {0, end()});
    return shortcut(id);
  }

  std::vector<Shortcut> given_, made_;  // by number
};
