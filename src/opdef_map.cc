#include "include/opdef_map.h"

#include <stdexcept>

OpDefPtr& OpDefMap::at(uint64_t id) {
  iterator const entry = find(id);
  if (entry == end()) throw std::out_of_range("map::at:  key not found");
  return entry->second;
}

std::pair<OpDefMap::iterator, bool> OpDefMap::try_emplace(uint64_t id) {
  if (iterator const known = look_up(id); known != end()) return {known, false};
  size_t const before = size();
  iterator const entry = base::try_emplace(end(), id);  // new ids are mostly the highest
  if (size() == before) return {entry, false};

  // Ids come from outside: whatever they are, a table stays in proportion to the map.
  uint64_t const reach = 1024 + 16 * size(), number = number_of(id);
  std::vector<iterator>& table = table_of(id);
  if (number >= table.size() && number < reach) table.resize(number + number / 2 + 1, end());
  if (number < table.size()) table[number] = entry;
  return {entry, true};
}

OpDefMap::node_type OpDefMap::extract(iterator entry) {
  if (look_up(entry->first) == entry) table_of(entry->first)[number_of(entry->first)] = end();
  return base::extract(entry);
}
