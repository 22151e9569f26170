// The order of the definitions, and the removal of those that nobody needs.
#include "include/graph.h"
#include "include/log.h"

// Gives the definitions of a graph an order and drops those that nobody reads. order_nodes makes a
// record for each definition and lets place work out the levels, each one higher than the highest
// level among its inputs. Removal takes two steps: queue_deletion marks a definition and notes its
// id, and collect_deletable_nodes later erases it and queues whatever lost its last reader by
// that. The records keep raw pointers to the definitions, so removal comes before ordering. The
// two values here are levels that no real record reaches: not seen yet, and waiting for its
// inputs.
static constexpr uint32_t unplaced = ~0u, on_path = ~0u - 1;

// Levels come from the sinks down, with a stack of our own: a graph may be deep.
GraphStatus Graph::order_nodes(bool make_sorted) {
  ordering = {};
  auto& records = ordering.records;
  std::vector<GraphOrdering::record*> stack;
  size_t sources = 0;
  // The stack keeps pointers into the records, so they must not move while more are added.
  records.reserve(opdefs.size());
  for (auto const& [id, entry] : opdefs) {
    bool const source = !entry.def || entry.def->inputs.empty();
    bool const constant = entry.def && entry.def->has(opdef_flag_const);
    records.push_back({id, entry.def.get(), constant, source ? 0 : unplaced});
    sources += source;
    if (!source && entry.consumers.empty()) stack.push_back(&records.back());
  }
  // An empty graph fails here too, as it has no sources. An empty stack is fine only when all
  // records are sources, which have level 0 already.
  if (sources == 0 || (stack.empty() && sources != records.size())) {
    log_line("tarsine/src/graph:4510:Cannot order graph - must have sources and sinks");
    return 255;
  }
  if (!place(stack)) {
    log_line("tarsine/src/graph:4557:Cannot order graph - loop detected");
    return 255;
  }
  for (auto& r : records) {
    if (r.level == unplaced) r.level = 0;  // a loop that no sink reads
    ordering.levels = std::max(ordering.levels, r.level + 1);
  }
  if (!make_sorted) return 0;
  for (auto& r : records) ordering.sorted.push_back(&r);
  // Records stand in the order of their ids, and the stable sort keeps that order within a level.
  std::stable_sort(ordering.sorted.begin(), ordering.sorted.end(),
                   [](auto const* a, auto const* b) { return a->level < b->level; });
  ordering.valid = true;
  return 0;
}

// Gives every record on the stack, and all that it reads, a level. False for a loop.
bool Graph::place(std::vector<GraphOrdering::record*>& stack) {
  while (!stack.empty()) {
    GraphOrdering::record& r = *stack.back();
    // A record read by two others can be on the stack twice; the lower entry finds its level set
    // and just goes.
    if (r.level != unplaced && r.level != on_path) {
      stack.pop_back();
      continue;
    }
    bool const ready = r.level == on_path;  // everything above it is done
    uint32_t level = 0;
    bool constant = !r.def->has(opdef_flag_no_fold);
    // Set before the inputs are looked at, so that a node reading itself counts as a loop.
    // Example: B reads source A, and C reads A and B. C waits while B gets level 1, then C gets 2.
    r.level = on_path;
    for (OpRef const input : r.def->inputs) {
      auto const at = std::lower_bound(ordering.records.begin(), ordering.records.end(), input.id,
                                       [](auto const& x, uint64_t id) { return x.id < id; });
      if (at->level == on_path) return false;
      if (at->level == unplaced) {
        if (ready) return false;
        stack.push_back(&*at);
        continue;
      }
      level = std::max(level, at->level + 1);
      constant &= at->const_derived;
    }
    // Inputs were pushed, so what was computed so far is dropped and worked out anew when the
    // record is on top again.
    if (stack.back() != &r) continue;
    r.level = level;
    r.const_derived = constant;
    stack.pop_back();
  }
  return true;
}

// ---- Removal

void Graph::queue_deletion(OpDef& def) {
  // A second entry for the same id would make collect_deletable_nodes fail, since the node is gone
  // by then.
  if (def.has(opdef_flag_queued)) return;
  def.flags |= opdef_flag_queued | opdef_flag_dead;
  pending_deletions.push_back(def.id.id);
}

void Graph::delete_opdef_if_no_refs(OpRef id) {
  auto const at = opdefs.find(id.id);
  if (at != opdefs.end() && at->second.def && at->second.consumers.empty()) queue_deletion(*at->second.def);
}

GraphStatus Graph::remove_dead_code(bool strict) {
  // With deletions pending there is no scan. Only a scan that finds nothing to queue clears
  // dead_code_scan.
  if (!pending_deletions.empty()) return collect_deletable_nodes();
  bool sound = true;
  for (auto at = opdefs.begin(); at != opdefs.end();) {
    // Steps on first, because opdef_delete may erase this entry.
    auto const here = at++;
    auto const& [id, entry] = *here;
    if (entry.consumers.empty()) {
      if (!entry.def)
        opdef_delete(here);
      else if (!entry.def->has(opdef_flag_sink))
        queue_deletion(*entry.def);
    } else if (!entry.def) {
      log_line("tarsine/src/graph:1991:no node %llx defined! Referred to by node %llx", id + 0ull,
               *entry.consumers.begin() + 0ull);
      sound = false;
    } else if (!entry.def->has_output()) {
      log_line("tarsine/src/graph:2002:Node %llx with 0 outputs referred to by node %llx", id + 0ull,
               *entry.consumers.begin() + 0ull);
      sound = false;
    } else if (entry.def->output.dtype == DType::Multi) {
      check_remove_multi_output(entry);
    }
  }
  if (!sound) return strict ? 9 : 255;
  if (!pending_deletions.empty()) return collect_deletable_nodes();
  dead_code_scan = false;
  return 0;
}

// A node with several outputs goes when nobody reads any of them.
void Graph::check_remove_multi_output(OpDefPtr const& entry) {
  if (entry.consumers.size() < truegraph_n_outputs(*entry.def)) return;  // already on its way
  bool any_dead = false;
  for (uint64_t const id : entry.consumers) {
    OpDefPtr const& out = opdefs.at(id);
    if (!out.consumers.empty() || !out.def) return;
    any_dead |= out.def->has(opdef_flag_dead);
  }
  if (entry.def->has(opdef_flag_sink) && !any_dead) return;
  // Only the outputs are queued. The node itself follows in collect_deletable_nodes once its last
  // output is gone, even if it is a sink.
  for (uint64_t const id : entry.consumers) queue_deletion(*opdefs.at(id).def);
}

GraphStatus Graph::collect_deletable_nodes() {
  while (!pending_deletions.empty()) {
    uint64_t const id = pending_deletions.back();
    pending_deletions.pop_back();
    auto const at = opdefs.find(id);
    if (at == opdefs.end()) {
      log_line("tarsine/src/graph:2217:can't find node %llx", id + 0ull);
      return 255;
    }
    for (OpRef const input : at->second.def->inputs) {
      auto const from = opdefs.find(input.id);
      if (from == opdefs.end()) {
        log_line("tarsine/src/graph:2236:can't find node %llx", input.id + 0ull);
        return 255;
      }
      // Consumers are a set: for a node that reads the same input twice, the second erase returns
      // 0 and is passed over.
      if (from->second.consumers.erase(id) == 0 || !from->second.consumers.empty() || !from->second.def)
        continue;
      OpDef& unused = *from->second.def;
      bool const stays = unused.has(opdef_flag_sink) && unused.output.dtype != DType::Multi;
      if (!stays) queue_deletion(unused);
    }
    op_map.erase(id);
    opdef_delete(at);
  }
  return 0;
}

void Graph::opdef_delete(OpDefMap::iterator at) {
  OpDef* const def = at->second.def.get();
  if (def && def->has(opdef_flag_in_const_table)) {
    auto const* const constant = static_cast<pelk::OpDef_ConstBase*>(def);
    // Different constants may share a hash, so the pointer decides. The entry must go before the
    // definition does, or it would point to freed memory.
    auto [entry, end] = constants.equal_range(constant->content_hash());
    while (entry != end && entry->second != constant) ++entry;
    if (entry != end) constants.erase(entry);
  }
  bool const shown = def && !def->has(opdef_flag_const) && !def->has(opdef_flag_replaced);  // by the dumps
  if (shown)
    deleted.insert(opdefs.extract(at));
  else
    opdefs.erase(at);
}

GraphStatus Graph::dead_code_removal_and_cse() {
  if (GraphStatus const status = remove_dead_code(false); failed(status)) return status;
  if (GraphStatus const status = order_nodes(true); failed(status)) return status;
  return common_subexpr_eliminate(true);
}

int Graph::const_prop_and_cse(bool tolerant) {
  if (!ordering.valid)
    if (GraphStatus const status = order_nodes(true); failed(status)) return status;
  int const result = const_prop(tolerant);
  // What lies above the low byte tells that something was folded: 0x100 leads to another cleanup,
  // while 0 is returned as it is.
  bool const folded = result >> 8;
  return failed(result) || !folded ? result : dead_code_removal_and_cse();
}
