// A large graph does not stay in the cache from one pass to the next, and on the way from an id to the inputs
// of its node every load needs the one before it. So a walk that knows where it is going asks for memory in
// stages, each a few nodes further ahead than the next: what a stage reads, the one before has asked for.
//
// These are only hints. The ids may be of nodes that are gone.
#pragma once
#include <ranges>

#include "include/id_map.h"
#include "include/opdef.h"

namespace pelk {

class FetchAhead {
 public:
  explicit FetchAhead(IdMap<OpDefPtr> const& opdefs) : opdefs_(opdefs) {}

  // At each step of a walk through the whole map.
  void behind(OpRef node) const {
    own_memory([&](size_t steps) { return opdefs_.peek(node.id, steps); });
  }
  // At each step of a walk along a list of ids, with what is left of it. Also the nodes that these read.
  void along(std::ranges::random_access_range auto const& ids) const {
    if (ids.size() <= 5 * stage) return;
    auto const ahead = [&](size_t steps) { return opdefs_.peek(OpRef{ids[steps]}.id); };
    own_memory([&](size_t steps) { return ahead(steps + 2 * stage); });
    for (OpRef const input : first_inputs(ahead(2 * stage))) fetch(opdefs_.peek(input.id));
    for (OpRef const input : first_inputs(ahead(stage))) fetch(def_of(opdefs_.peek(input.id)));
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

}  // namespace pelk
