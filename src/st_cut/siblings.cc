// Siblings are ops of one class that stem from one node of the client's graph: the same work on other parts
// of the same data. They are put into an order in which a cut may divide them.
#include <typeinfo>

#include "include/minihash.h"
#include "src/st_cut/st_cut.h"

namespace st_cut {

namespace {

uint32_t hash_of(std::type_info const& type) {
  uint32_t h = 5381;
  for (char const* c = type.name(); *c; ++c) h = h * 33 ^ uint8_t(*c);
  return h;
}

// Siblings have the same key.
Numbers group_keys(Ops const& ops) {
  pelk::minObj::hashmap<std::type_info const*, uint32_t, false> by_class;  // their names are long
  Numbers keys;
  for (uint32_t x = 0; x < ops.size(); ++x) {
    std::type_info const& type = typeid(*ops.ops[x]);
    auto const [known, is_new] = by_class.try_emplace(&type);
    if (is_new) known->value = hash_of(type);
    keys.push_back(known->value + uint32_t(ops.ids[x] & 0xFFFF) * 0x4C957F2D + 0xF767814F);
  }
  return keys;
}

// Puts a group into order. Next come those who read most of what the ones before them read, and of these, as
// they stand, whoever reads the least besides.
class Arrangement {
 public:
  Arrangement(Nodes members, Neighbours const& inputs) : members_(std::move(members)) {
    for (uint32_t const x : members_) read_.insert(read_.end(), inputs[x].begin(), inputs[x].end());
    std::sort(read_.begin(), read_.end());
    read_.erase(std::unique(read_.begin(), read_.end()), read_.end());
    Edges reads;
    for (uint32_t i = 0; i < members_.size(); ++i) {
      for (uint32_t const x : inputs[members_[i]])
        reads.push_back({uint32_t(std::lower_bound(read_.begin(), read_.end(), x) - read_.begin()), i});
      unused_.push_back(uint32_t(inputs[members_[i]].size()));
    }
    used_.resize(members_.size());
    inputs_ = Neighbours(uint32_t(members_.size()), reads, &Edge::to, &Edge::from);
    readers_ = Neighbours(uint32_t(read_.size()), reads, &Edge::from, &Edge::to);
  }

  Nodes run() {
    Nodes order;
    Numbers pending(members_.size()), candidates;  // places among the members
    std::iota(pending.begin(), pending.end(), 0);
    while (!pending.empty()) {
      uint32_t most = 0, fewest = ~0u;
      for (uint32_t const i : pending) most = std::max(most, used_[i]);
      candidates.clear();
      for (uint32_t const i : pending)
        if (used_[i] == most) {
          candidates.push_back(i);
          fewest = std::min(fewest, unused_[i]);
        }
      for (uint32_t const i : candidates)
        if (unused_[i] <= fewest) {
          fewest = unused_[i];
          order.push_back(members_[i]);
          place(i);
        }
      std::erase_if(pending, [&](uint32_t i) { return used_[i] == placed; });
    }
    return order;
  }

 private:
  static constexpr uint32_t placed = ~0u;

  void place(uint32_t i) {
    for (uint32_t const x : inputs_[i]) {
      if (read_[x] == placed) continue;
      read_[x] = placed;
      for (uint32_t const reader : readers_[x])
        if (used_[reader] != placed) {
          ++used_[reader];
          --unused_[reader];
        }
    }
    used_[i] = placed;
  }

  Nodes members_, read_;  // what they read, once each
  Neighbours inputs_, readers_;
  Numbers used_, unused_;  // of each one's inputs, those that others before it read, and the rest
};

}  // namespace

std::vector<Nodes> sibling_groups(Ops const& ops, Edges const& dependencies, Neighbours const& inputs,
                                  Numbers const& levels) {
  std::map<uint32_t, Nodes> groups;
  Numbers const keys = group_keys(ops);
  Numbers neighbour_keys(ops.size());
  for (uint32_t x = 0; x < ops.size(); ++x) groups[keys[x]].push_back(x);
  for (Edge const& e : dependencies) {
    neighbour_keys[e.from] += keys[e.to];
    neighbour_keys[e.to] += keys[e.from];
  }

  // Each group follows the order that those before it have got.
  std::map<uint32_t, Numbers> by_level;  // their keys
  for (auto const& [key, group] : groups) by_level[levels[group[0]]].push_back(key);
  std::vector<int64_t> rank(ops.size());
  auto const arrange = [&](Nodes& group) {
    int64_t const n = int64_t(group.size());
    std::map<uint32_t, int64_t> alike;
    for (uint32_t const x : group) ++alike[neighbour_keys[x]];
    std::vector<std::pair<int64_t, uint32_t>> scored;
    for (uint32_t const x : group) {
      int64_t score = 0;
      for (uint32_t const p : inputs[x]) score = std::max(score, rank[p]);
      if (alike[neighbour_keys[x]] < n / 4) score += n / 2 > score ? -1 : 1;  // few are like it: at the ends
      scored.push_back({score, x});
    }
    std::stable_sort(scored.begin(), scored.end(),
                     [](auto const& a, auto const& b) { return a.first < b.first; });
    std::transform(scored.begin(), scored.end(), group.begin(), [](auto const& s) { return s.second; });
    group = Arrangement(std::move(group), inputs).run();
  };
  for (auto const& [level, of_level] : by_level)
    for (uint32_t const key : of_level) {
      auto const found = groups.find(key);
      if (found->second.size() == 1) {
        rank[found->second[0]] = 0;
        continue;
      }
      Nodes group = std::move(groups.extract(found).mapped());
      arrange(group);
      std::map<uint32_t, Nodes> parts;
      for (uint32_t const x : group) {
        rank[x] = int64_t(parts[levels[x]].size());
        parts[levels[x]].push_back(x);
      }
      for (auto& [at, part] : parts) groups[parts.size() == 1 ? key : key + at] = std::move(part);
    }
  std::vector<Nodes> all;
  for (auto& [key, group] : groups) all.push_back(std::move(group));
  return all;
}

}  // namespace st_cut
