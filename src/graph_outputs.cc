// Nodes with several outputs. Each output is a node "$Out" of its own, which reads the node and a marker: a
// shape constant [0, 0, n, j] that says which of n outputs it is. Whoever asks for the true graph looks
// through.
#include "include/graph.h"
#include "include/log.h"

namespace {

// Bounds the count, which comes from a field of the definition, before a list of that size is
// made.
constexpr uint32_t most_outputs = 4096;

struct Marker {
  uint32_t outputs, index;
};
// Of a "$Out" node; nothing that fits any node where it has none.
Marker marker_of(Graph const& g, OpDef const& out) {
  OpDef const* const m = out.inputs.size() == 2 ? g.find(out.inputs[1]) : nullptr;
  if (!m || m->output.rank != 4) return {0, 0};
  return {m->output.max_sizes[2], m->output.max_sizes[3]};
}

}  // namespace

// A Multi node keeps its number of outputs in the zero_offset of its output; any other node has
// one or none.
uint32_t Graph::truegraph_n_outputs(OpDef const& def) {
  return def.output.dtype == DType::Multi ? uint32_t(def.output.zero_offset) : def.has_output();
}

// Lists the outputs by index, whatever the order of the consumers' ids. With n = 2, if node 7 has
// marker index 1 and node 9 has index 0, the list is 9, 7. After a failure the list may be partly
// filled.
GraphStatus Graph::collect_multi_outputdef(OpDef const& def, std::vector<OutNode>& out) const {
  out.clear();
  if (def.output.dtype != DType::Multi) {
    if (def.has_output()) out.push_back({&def.output, def.id});
    return 0;
  }
  uint32_t const n = truegraph_n_outputs(def);
  auto const& consumers = opdefs.at(def.id.id).consumers;
  if (n > most_outputs || consumers.size() != n) {
    log_line("tarsine/src/graph:5061:mult-out op %llX has %d ref(s) for %d outputs", def.id.id + 0ull,
             int(consumers.size()), int(n));
    return 255;
  }
  out.resize(n);
  for (uint64_t const id : consumers) {
    OpDef const* const c = find({id});
    if (!c || !c->has(opdef_flag_out) || c->inputs.size() != 2) {
      log_line("tarsine/src/graph:5076:bad or missing $Out node");
      return 255;
    }
    Marker const m = marker_of(*this, *c);
    // There are exactly n consumers, so if each index is in range and none comes twice, every
    // place is filled.
    if (m.outputs != n || m.index >= n || out[m.index].def) {
      log_line("tarsine/src/graph:5084:bad $Out shape node for %llX with %d outputs", def.id.id + 0ull,
               int(n));
      return 255;
    }
    out[m.index] = {&c->output, c->id};
  }
  return 0;
}

// The pointers lead into the definitions and last only as long as those do.
std::vector<OutputDef const*> Graph::truegraph_outputdefs(OpDef const& def) const {
  std::vector<OutNode> nodes;
  if (collect_multi_outputdef(def, nodes) != 0) throw std::runtime_error("can't collect outputdef");
  std::vector<OutputDef const*> all;
  for (OutNode const& o : nodes) all.push_back(o.def);
  return all;
}

// A node that is no "$Out", or that is not found, comes back unchanged with output 0.
Graph::Source Graph::truegraph_source_id(OpRef x) const {
  OpDef const* const def = find(x);
  if (!def || !def->has(opdef_flag_out)) return {x, 0};
  return {def->inputs[0], marker_of(*this, *def).index};
}

OpDef const* Graph::truegraph_source_opdef(OpRef x) const { return find(truegraph_source_id(x).node); }

bool Graph::truegraph_is_needed(OpDef const& def) const {
  if (def.has(opdef_flag_out)) return false;
  if (!def.has(opdef_flag_constbase) || def.get_tensor()) return true;
  auto const& d = def.output.max_sizes;
  // Sizes [0, 0, 3, 1] fit and [1, 8, 8, 16] do not. An ordinary shape such as [1, 8, 8, 3] fits
  // as well, so the consumers decide: one reader other than a "$Out" makes the constant needed.
  bool const like_marker = def.output.rank == 4 && d[3] < d[2] && d[2] >= 2 && d[2] <= most_outputs;
  if (!like_marker) return true;
  for (uint64_t const id : opdefs.at(def.id.id).consumers)
    if (OpDef const* const c = find({id}); !c || !c->has(opdef_flag_out)) return true;
  return false;
}

// Takes either the node itself or any of its outputs: asked for index 2 of a "$Out" with index 1,
// it goes back to the source and searches its consumers. A negative index becomes a huge unsigned
// one and is refused. Failure gives null, or an exception if fail_hard is set.
OpDef const* Graph::implement_OUTPUT_OF(OpRef x, int index, bool fail_hard) const {
  OpDef const* def = find(x);
  if (def && def->has(opdef_flag_out)) {
    if (marker_of(*this, *def).index == uint32_t(index)) return def;
    def = find(def->inputs[0]);
  }
  if (def && def->output.dtype != DType::Multi) {
    if (index == 0) return def;
    if (fail_hard) log_line("tarsine/src/graph:5242:OUTPUT_OF(<single-output node>,%d)", index);
  } else if (def && uint32_t(index) >= truegraph_n_outputs(*def)) {
    if (fail_hard)
      log_line("tarsine/src/graph:5246:OUTPUT_OF(<%u-output node>, %d)", truegraph_n_outputs(*def), index);
  } else if (def) {
    for (uint64_t const id : opdefs.at(def->id.id).consumers)
      if (OpDef const* const c = find({id});
          c && c->has(opdef_flag_out) && marker_of(*this, *c).index == uint32_t(index))
        return c;
    if (fail_hard) log_line("tarsine/src/graph:5259:missing $Out");
  }
  if (!fail_hard) return nullptr;
  log_line("tarsine/src/graph:5267:OUTPUT_OF( 0x%llx [%s], %d) failed", x.id + 0ull,
           def ? def->name.c_str() : "??", index);
  throw std::runtime_error("OUTPUT_OF failed");
}

// A "$Out" has no op of its own, as prepare_op turns it away, so ask with the node and output from
// truegraph_source_id.
Tensor const* Graph::get_tensor(OpRef node, uint32_t output) const {
  auto const at = op_map.find(node.id);
  return at == op_map.end() || !at->second ? nullptr : at->second->get_input_output(output, false);
}
