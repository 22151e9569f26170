// Nodes that compute the same thing become one. Equal nodes have equal inputs, so they stand on one level:
// each level is sorted, and neighbours are compared.
#include "include/graph.h"
#include "include/log.h"

// What a pass has changed so far.
struct Graph::Merged {
  std::set<OpDef const*> losers;
  // Turns false once a dropped output node had another second input than the one kept; the
  // ordering is then rebuilt instead of trimmed.
  bool levels_hold = true;
};

// Levels go in their stored order because a merge rewrites the inputs of later nodes: once two
// equal sources are one, their readers can compare equal when their own level comes. Records of
// one level must be adjacent.
GraphStatus Graph::common_subexpr_eliminate(bool keep_ordering) {
  auto& sorted = ordering.sorted;
  Merged merged;
  for (auto first = sorted.begin(); first != sorted.end();) {
    auto const last =
        std::find_if(first, sorted.end(), [&](auto const* r) { return r->level != (*first)->level; });
    std::vector<OpDef*> level;
    for (auto r = first; r != last; ++r)
      if ((*r)->def) level.push_back((*r)->def);
    std::stable_sort(level.begin(), level.end(),
                     [](OpDef const* a, OpDef const* b) { return OpDef::compare_less(*a, *b); });
    if (GraphStatus const status = merge_level(level, merged)) return status;
    first = last;
  }
  if (merged.losers.empty()) return 0;
  if (!keep_ordering) return ordering.valid = false, 0;
  if (!merged.levels_hold) return order_nodes(true);
  std::erase_if(sorted, [&](auto const* r) { return merged.losers.contains(r->def); });
  return collect_deletable_nodes();
}

// Steps over runs of n alike neighbours: for A A B it handles two at i = 0, then one at i = 2.
GraphStatus Graph::merge_level(std::span<OpDef*> level, Merged& merged) {
  for (size_t i = 0, n; i < level.size(); i += n) {
    OpDef* kept = level[i];
    bool const selects = kept->has(opdef_flag_out);
    auto const alike = [&](OpDef const* x) {
      // Output nodes of one source form a run whichever output they select; merge_outputs sorts
      // them by output.
      return selects ? x->has(opdef_flag_out) && x->inputs[0] == kept->inputs[0]
                     : OpDef::compare_eq(*kept, *x);
    };
    for (n = 1; i + n < level.size() && alike(level[i + n]); ++n) {}
    if (n == 1) continue;
    if (selects) {
      if (GraphStatus const status = merge_outputs(kept->inputs[0], n, merged)) return status;
      continue;
    }
    for (OpDef* other : level.subspan(i + 1, n - 1)) {
      // The lower id survives, so the roles may change. With 9, 4, 6 the first step keeps 4 and
      // drops 9, and the next drops 6 in favour of 4.
      if (remap_id(other->id, kept->id, true) == 1) std::swap(kept, other);
      queue_deletion(*other);
      merged.losers.insert(other);
    }
  }
  return 0;
}

// Two merged nodes with several outputs leave their "$Out" nodes double.
GraphStatus Graph::merge_outputs(OpRef id, size_t count, Merged& merged) {
  OpDef const* const node = find(id);
  uint32_t const n = node && node->output.dtype == DType::Multi ? truegraph_n_outputs(*node) : 0;
  if (n < 2 || n > 4096) {
    log_line("tarsine/src/graph:1670:$Out has bad predecessor");
    return 255;
  }
  std::vector<uint64_t> const consumers(opdefs.at(id.id).consumers.begin(), opdefs.at(id.id).consumers.end());
  // Every reader of the node must be in the run just found; a reader of another sort or on another
  // level makes the counts differ.
  if (consumers.size() != count) {
    log_line("tarsine/src/graph:1680:Bad multi-out structure at %llX", id.id + 0ull);
    return 255;
  }
  // One slot for each output, null until its first reader comes. If the readers select 0, 1, 0, 1,
  // the first two fill the slots and the others merge into them.
  std::vector<OpDef*> slots(n);
  for (uint64_t const consumer : consumers) {
    OpDef* const out = find({consumer});
    uint32_t const j = truegraph_source_id({consumer}).output;
    if (j >= n) {
      log_line("tarsine/src/graph:1701:Bad multi-out structure at %llX", id.id + 0ull);
      return 255;
    }
    OpDef*& kept = slots[j];
    if (!kept) {
      kept = out;
      continue;
    }
    if (!pelk::compare_eq(kept->output, out->output)) {
      log_line("tarsine/src/graph:1711:Bad Multi-output merge: OutputDef mismatch, output %d of %llX", int(j),
               id.id + 0ull);
      return 255;
    }
    // The ids come in ascending order from a set, so the kept node already has the lowest one and
    // no swap is needed.
    remap_id(out->id, kept->id);
    merged.levels_hold &= out->inputs[1] == kept->inputs[1];
    queue_deletion(*out);
    merged.losers.insert(out);
  }
  return 0;
}
