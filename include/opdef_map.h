// The definitions of a graph, by their ids.
#pragma once
#include <map>
#include <vector>

#include "include/opdef.h"

// A map in the order of the ids, with the operations and guarantees of std::map. Ids mostly count up, from 1
// or from the first that the graph makes: those are found without a search.
class OpDefMap : private std::map<uint64_t, OpDefPtr> {
 public:
  using base = std::map<uint64_t, OpDefPtr>;
  using base::begin, base::end, base::rbegin, base::rend, base::size, base::empty;
  using base::iterator, base::const_iterator, base::node_type;

  OpDefMap() = default;
  OpDefMap(OpDefMap const&) = delete;

  iterator find(uint64_t id) {
    iterator const known = look_up(id);
    return known != end() ? known : base::find(id);
  }
  const_iterator find(uint64_t id) const { return const_cast<OpDefMap*>(this)->find(id); }
  bool contains(uint64_t id) const { return find(id) != end(); }
  OpDefPtr& at(uint64_t id);  // throws std::out_of_range
  OpDefPtr const& at(uint64_t id) const { return const_cast<OpDefMap*>(this)->at(id); }

  std::pair<iterator, bool> try_emplace(uint64_t id);
  OpDefPtr& operator[](uint64_t id) { return try_emplace(id).first->second; }
  node_type extract(iterator);
  void erase(iterator entry) { extract(entry); }

 private:
  static constexpr uint64_t first_made = OpRef::first_generated << 32;

  // What counts up: an id that the graph has made has a high word of its own, a client's has none.
  static uint64_t number_of(uint64_t id) { return id < first_made ? id : (id - first_made) >> 32; }
  std::vector<iterator>& table_of(uint64_t id) { return id < first_made ? given_ : made_; }
  // end() where the tables don't know the id; the map may still have it.
  iterator look_up(uint64_t id) {
    std::vector<iterator> const& table = table_of(id);
    iterator const entry = number_of(id) < table.size() ? table[number_of(id)] : end();
    return entry != end() && entry->first == id ? entry : end();
  }

  std::vector<iterator> given_, made_;  // by number; end() where there is none
};
