// Nodes that compute the same thing become one. Equal nodes have equal inputs, so they stand on one level,
// and whatever is merged there shows on the levels above. Each level is sorted, and neighbours are compared.
#include <algorithm>

#include "include/graph.h"
#include "include/log.h"

namespace {

using Record = Definitions::GraphOrdering::record;

// Two merged nodes with several outputs leave their "$Out" nodes double: of each output, the first stays.
// `count` nodes "$Out" read the node `id`.
GraphStatus cse_reduce_Out_nodes(Definitions& g, OpRef id, size_t count) {
  OpDef const* const node = g.find(id);
  uint32_t const n = node ? Definitions::truegraph_n_outputs(*node) : 0;
  if (n < 2 || n > OpRef::most_outputs) {
    log_line("tarsine/src/graph:1670:$Out has bad predecessor");
    return status::error;
  }
  IdSet const& consumers = g.opdefs.at(id.id).consumers;
  if (consumers.size() != count) {
    log_line("tarsine/src/graph:1680:Bad multi-out structure at %llX", id.id + 0ull);
    return status::error;
  }
  std::vector<OpDef const*> kept(n);  // by output
  for (uint64_t const consumer : consumers) {
    OpDef& out = *g.find({consumer});
    std::optional<Definitions::OutputMarker> const marker = g.output_marker(out);
    if (!marker || marker->outputs != n || marker->index >= n) {
      log_line("tarsine/src/graph:1701:Bad multi-out structure at %llX", id.id + 0ull);
      return status::error;
    }
    OpDef const*& first = kept[marker->index];
    if (!first) {
      first = &out;
    } else if (pelk::compare_eq(first->output, out.output)) {
      g.remap_id(out.id, first->id);
      g.queue_deletion(out);
    } else {
      log_line("tarsine/src/graph:1711:Bad Multi-output merge: OutputDef mismatch, output %d of %llX",
               int(marker->index), id.id + 0ull);
      return status::error;
    }
  }
  return 0;
}

// A node of the level at hand. Nodes that belong together have the same key, and few others do: most of the
// sorting needs no look at the definitions.
struct Candidate {
  uint64_t key;
  OpDef* def;

  explicit Candidate(OpDef& node) : key(key_of(node)), def(&node) {}

  static uint64_t key_of(OpDef const& node) {
    if (node.has(opdef_flag_constbase)) return static_cast<pelk::OpDef_ConstBase const&>(node).content_hash();
    if (node.has(opdef_flag_out)) return node.inputs[0].id;
    uint64_t key = 0;
    for (OpRef const input : node.inputs) key = key * 0x9E3779B97F4A7C15 + input.id;  // any large odd factor
    return key;
  }
  bool operator<(Candidate const& other) const {
    return key != other.key ? key < other.key : OpDef::compare_less(*def, *other.def);
  }
  // Equal nodes belong together, and so do all outputs of one node.
  bool belongs_to(Candidate const& first) const {
    if (key != first.key) return false;
    return first.def->has(opdef_flag_out) ? def->has(opdef_flag_out) : OpDef::compare_eq(*first.def, *def);
  }
};

// Of equal nodes, in the order of their ids, the first stays.
GraphStatus merge_group(Definitions& g, std::span<Candidate const> group) {
  OpDef const& first = *group[0].def;
  if (first.has(opdef_flag_out)) return cse_reduce_Out_nodes(g, first.inputs[0], group.size());
  for (Candidate const& other : group.subspan(1)) {
    g.remap_id(other.def->id, first.id);
    g.queue_deletion(*other.def);
  }
  return 0;
}

GraphStatus merge_level(Definitions& g, std::span<Record* const> records) {
  if (records.size() < 2) return 0;
  std::vector<Candidate> level;
  level.reserve(records.size());
  for (Record const* const r : records)
    if (r->def) level.emplace_back(*r->def);
  std::stable_sort(level.begin(), level.end());
  for (auto first = level.begin(), last = first; first != level.end(); first = last) {
    last = std::find_if(first + 1, level.end(), [&](Candidate const& c) { return !c.belongs_to(*first); });
    if (last - first < 2) continue;
    if (GraphStatus const status = merge_group(g, {first, last}); failed(status)) return status;
  }
  return 0;
}

// Merging moves no node to another level, so the order holds for those that are left.
void strike_queued(Definitions::GraphOrdering& order) {
  std::erase_if(order.sorted, [](Record* r) {
    if (!r->def || !r->def->has(opdef_flag_queued)) return false;
    r->def = nullptr;
    return true;
  });
}

}  // namespace

GraphStatus Definitions::common_subexpr_eliminate(bool keep_ordering) {
  GraphOrdering order = std::exchange(ordering_, {});  // the graph would drop it with the first change
  for (auto first = order.sorted.begin(), last = first; first != order.sorted.end(); first = last) {
    last = std::find_if(first, order.sorted.end(), [&](Record* r) { return r->level != (*first)->level; });
    if (GraphStatus const status = merge_level(*this, {first, last}); failed(status)) return status;
  }
  if (!keep_ordering || !order.valid) return 0;
  if (!pending_deletions.empty()) {
    strike_queued(order);
    if (GraphStatus const status = collect_deletable_nodes(); failed(status)) return status;
    if (order.sorted.size() != opdefs.size()) return order_nodes(true);  // some took an input along
  }
  ordering_ = std::move(order);
  return 0;
}
