// Nodes with several outputs. Each output is a node "$Out" of its own, which reads the node and a marker: a
// shape constant [0, 0, n, j] that says which of n outputs it is. Whoever asks for the true graph looks
// through.
#include <algorithm>

#include "include/graph.h"
#include "include/log.h"

// Empty unless the node is a "$Out" with two inputs whose marker is defined. The numbers come back
// unchecked: [0, 0, 3, 1] gives 3 outputs and index 1, but whether they suit the node is for the
// caller to test.
std::optional<Definitions::OutputMarker> Definitions::output_marker(OpDef const& out) const {
  OpDef const* const marker =
      out.has(opdef_flag_out) && out.inputs.size() == 2 ? find(out.inputs[1]) : nullptr;
  if (!marker) return {};
  return OutputMarker{marker->output.max_sizes[2], marker->output.max_sizes[3]};
}

// A node of type Multi keeps its number of outputs in `zero_offset`; for others the answer is 0 or
// 1.
uint32_t Definitions::truegraph_n_outputs(OpDef const& def) {
  return def.output.dtype == DType::Multi ? uint32_t(def.output.zero_offset) : def.has_output();
}

// Lists the outputs by index, with pointers into the definitions, which must outlive the list. A
// node without outputs gives an empty list and success. After an error the list may be partly
// filled.
GraphStatus Definitions::collect_multi_outputdef(OpDef const& def, std::vector<OutNode>& out) const {
  out.clear();
  if (def.output.dtype != DType::Multi) {
    if (def.has_output()) out.push_back({&def.output, def.id});
    return 0;
  }
  uint32_t const n = truegraph_n_outputs(def);
  auto const& consumers = opdefs.at(def.id.id).consumers;
  // Each output must have its "$Out", and nothing else may read the node directly. The limit also
  // bounds the resize below.
  if (n < 2 || n > OpRef::most_outputs || consumers.size() != n) {
    log_line("tarsine/src/graph:5061:mult-out op %llX has %d ref(s) for %d outputs", def.id.id + 0ull,
             int(consumers.size()), int(n));
    return status::error;
  }
  // The list was cleared, so each new slot has a null `def`, which marks it as free.
  out.resize(n);
  for (uint64_t const id : consumers) {
    OpDef const* const reader = find({id});
    std::optional<OutputMarker> const marker = reader ? output_marker(*reader) : std::nullopt;
    if (!marker) {
      log_line("tarsine/src/graph:5076:bad or missing $Out node");
      return status::error;
    }
    // With n readers for n slots, refusing a taken slot is enough to prove that none stays empty.
    // For n = 3, indices 2, 0, 1 fill the list, while a second 0 fails here.
    if (marker->outputs != n || marker->index >= n || out[marker->index].def) {
      log_line("tarsine/src/graph:5084:bad $Out shape node for %llX with %d outputs", def.id.id + 0ull,
               int(n));
      return status::error;
    }
    out[marker->index] = {&reader->output, reader->id};
  }
  return 0;
}

// For callers that can't go on without the outputs: it throws where the list can't be made.
std::vector<OutputDef const*> Definitions::truegraph_outputdefs(OpDef const& def) const {
  std::vector<OutNode> nodes;
  if (failed(collect_multi_outputdef(def, nodes))) throw std::runtime_error("can't collect outputdef");
  std::vector<OutputDef const*> all;
  for (OutNode const& node : nodes) all.push_back(node.def);
  return all;
}

// An id that is no readable "$Out", even an undefined one, comes back unchanged with output 0, so
// callers still have to look it up. Graph::prepare_op uses this to make the node itself, never its
// "$Out".
Definitions::Source Definitions::truegraph_source_id(OpRef id) const {
  OpDef const* const def = find(id);
  std::optional<OutputMarker> const marker = def ? output_marker(*def) : std::nullopt;
  return marker ? Source{def->inputs[0], marker->index} : Source{id, 0};
}

OpDef const* Definitions::truegraph_source_opdef(OpRef id) const {
  return find(truegraph_source_id(id).node);
}

// False for what only serves to tell outputs apart: each "$Out", and markers that nothing else
// reads.
bool Definitions::truegraph_is_needed(OpDef const& def) const {
  if (def.has(opdef_flag_out)) return false;
  if (!def.has(opdef_flag_constbase) || def.get_tensor()) return true;
  uint32_t const outputs = def.output.max_sizes[2], index = def.output.max_sizes[3];
  bool const like_marker =
      def.output.rank == 4 && index < outputs && outputs >= 2 && outputs <= OpRef::most_outputs;
  // The shape alone doesn't decide, as an ordinary [1, 4, 2, 1] passes the test too. One reader
  // that is not a "$Out", or has no definition, makes it needed; with no readers it is not.
  return !like_marker || std::ranges::any_of(opdefs.at(def.id.id).consumers, [this](uint64_t id) {
    OpDef const* const reader = find({id});
    return !reader || !reader->has(opdef_flag_out);
  });
}

namespace {

bool selects(Definitions const& g, OpDef const* out, uint32_t index) {
  std::optional<Definitions::OutputMarker> const marker = out ? g.output_marker(*out) : std::nullopt;
  return marker && marker->index == index;
}

// Null where the node has no such output; `tell` prints why.
OpDef const* output_of(Definitions const& g, OpDef const& node, int index, bool tell) {
  if (node.output.dtype != DType::Multi) {
    if (index == 0) return &node;
    if (tell) log_line("tarsine/src/graph:5242:OUTPUT_OF(<single-output node>,%d)", index);
    return nullptr;
  }
  // A negative index is refused here as well: -1 turns into 4294967295.
  if (uint32_t const n = Definitions::truegraph_n_outputs(node); uint32_t(index) >= n) {
    if (tell) log_line("tarsine/src/graph:5246:OUTPUT_OF(<%u-output node>, %d)", n, index);
    return nullptr;
  }
  // The readers are kept by id, not by output, so each marker has to be looked at.
  for (uint64_t const id : g.opdefs.at(node.id.id).consumers)
    if (OpDef const* const out = g.find({id}); selects(g, out, index)) return out;
  if (tell) log_line("tarsine/src/graph:5259:missing $Out");
  return nullptr;
}

}  // namespace

// Takes the node or one of its "$Out" nodes. Given output 1 of 3, index 1 returns that same node
// and index 2 its sibling. Failure gives null, or a log line and an exception with `fail_hard`.
OpDef const* Definitions::implement_OUTPUT_OF(OpRef id, int index, bool fail_hard) const {
  if (OpDef const* const named = find(id); selects(*this, named, index)) return named;
  OpDef const* const node = truegraph_source_opdef(id);
  OpDef const* const out = node ? output_of(*this, *node, index, fail_hard) : nullptr;
  if (out || !fail_hard) return out;
  log_line("tarsine/src/graph:5267:OUTPUT_OF( 0x%llx [%s], %d) failed", id.id + 0ull,
           node ? node->name.c_str() : "??", index);
  throw std::runtime_error("OUTPUT_OF failed");
}

// Null until the node has an op, or where the op has no such output. Ops are stored under the true
// node, so a "$Out" has to go through truegraph_source_id first.
Tensor const* Graph::get_tensor(OpRef node, uint32_t output) const {
  auto const at = op_map.find(node.id);
  Op const* const op = at == op_map.end() ? nullptr : at->second.get();
  return op && output < op->num_inputs_outputs().outputs ? op->get_input_output(output, false) : nullptr;
}
