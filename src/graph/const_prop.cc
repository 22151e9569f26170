// Ops whose inputs are all constant are run while the graph is prepared, and constants take their place. They
// are made as for a run, in the order of the levels, so that a result is a constant already when its
// consumers come.
#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "include/nndebug.h"
#include "src/graph/client_ops.h"
#include "src/graph/fetch_ahead.h"

namespace {

// While it lives, ops get real memory at once. They and their memory end with it.
class TemporaryOps {
 public:
  explicit TemporaryOps(Graph& g) : graph_(g) { graph_.allocator->set_mode(pelk::Allocator::DirectDDR); }
  ~TemporaryOps() {
    graph_.op_map.clear();
    graph_.allocator->set_mode(pelk::Allocator::Reset);
  }

 private:
  Graph& graph_;
};

// Returns when the outputs are complete.
GraphStatus run_once(Op const& op) {
  if (op.get_flag_word() & pelk::uses_zel) {
    pelk::RunFn const execute = [](void const* o, Graph*) { return static_cast<Op const*>(o)->execute(); };
    pelk::BGExecutionReturn done;
    pelk::send_to_vector_threads({&op, execute, &op.graph(), &done});
    return pelk::wait_for_background(done);
  }
  GraphStatus const status = op.execute();
  op.graph().dma.wait_all();
  return status;
}

void replace_opdef_with_opconst(Graph& g, OpDef& old, std::unique_ptr<pelk::OpDef_Const> constant) {
  OpRef const id = g.try_reduce_const(std::move(constant));
  if (old.has(opdef_flag_out)) {  // goes with the other outputs of its node
    old.flags |= opdef_flag_dead;
    g.dead_code_scan = true;
  } else {
    g.queue_deletion(old);
  }
  g.remap_id(old.id, id);
}

// Puts constants with the results of an op in the place of its definition. Of several outputs, only those
// that are read.
GraphStatus const_prop_extract_outputs(Graph& g, Op const& op, OpDef const& def, PcyclePoint const& run) {
  std::vector<Graph::OutNode> outputs;
  if (GraphStatus const status = g.collect_multi_outputdef(def, outputs); failed(status)) return status;
  int const n = op.num_inputs_outputs().outputs;
  if (int(outputs.size()) != n) {
    log_line("tarsine/src/graph:1902:%d $Out found for op with %d outputs", int(outputs.size()), n);
    return status::error;
  }
  for (int k = 0; k < n; ++k) {
    if (n > 1 && g.num_consumers_of(outputs[k].id) == 0) continue;
    Tensor const& output = *op.get_input_output(k, false);
    if (g.dumper) g.dumper->nndebug_save_tensor_info_any(op.id(), k, output, run);
    std::unique_ptr<Tensor> result = output.persistent_clone(g.allocator.get());
    if (!result) {
      if (n == 1) log_line("tarsine/src/graph:1886:Oops: can't steal output");
      if (n > 1) log_line("tarsine/src/graph:1918:Oops: can't steal output %d of %d", k, n);
      return status::error;
    }
    auto constant = std::make_unique<pelk::OpDef_Const>(g, g.new_id(def.id), std::move(result));
    replace_opdef_with_opconst(g, *g.find(outputs[k].id), std::move(constant));
  }
  return 0;
}

// Whether a constant would take the place of next to nothing, as that of a large image full of padding. To
// make and keep those can take gigabytes, and a client needs only a few bytes to ask for them.
bool would_swell(Graph const& g, OpDef const& def) {
  constexpr double large = 1 << 26, times = 16;
  auto const bytes = [](OutputDef const& d) {
    double all = element_size(d.dtype);
    for (uint32_t const extent : d.dims()) all *= extent;
    return all;
  };
  if (def.output.dtype == DType::Multi || bytes(def.output) <= large) return false;
  double inputs = 0;
  for (OpRef const input : def.inputs) {
    OpDef const* const from = g.find(input);
    if (!from || (from->has(opdef_flag_constbase) && !from->get_tensor())) continue;  // extents, no elements
    inputs += bytes(from->output);
  }
  return bytes(def.output) > times * inputs;
}

// One pass over a graph.
class Folder {
 public:
  Folder(Graph& g, bool tolerant) : graph_(g), tolerant_(tolerant), temporary_(g) {}

  // Folds a node whose inputs come from constants, or leaves it. A failure ends the pass.
  GraphStatus fold(OpDef const& def) {
    uint64_t const id = def.id.id;
    if (unfolded_.contains(id)) return 0;
    if (would_swell(graph_, def)) {
      unfolded_.emplace(id, status::nothing_to_do);
      return 0;
    }
    if (GraphStatus const status = code_of(graph_.prepare_op(def.id, false, &unfolded_)); failed(status)) {
      unfolded_.emplace(id, status);
      if (tolerant_ || status == status::nothing_to_do || status == status::not_before_a_run) return 0;
      pelk::tell_of_missing_op(graph_, def);
      log_line("tarsine/src/graph:1806:Oops: Could not prepare op with id %llx", id + 0ull);
      return status;
    }
    OpPtr const op = std::move(graph_.op_map.at(id));
    graph_.op_map.erase(id);  // no other op may read its outputs
    PcyclePoint run(true);
    // An op that fails here will fail again when the graph runs, where the client learns of it.
    if (op->get_flag_word() & pelk::no_fold || failed(run_once(*op))) {
      unfolded_.emplace(id, status::nothing_to_do);
      return 0;
    }
    run.stop();
    if (op->num_inputs_outputs().outputs == 0) return 0;
    GraphStatus const status = const_prop_extract_outputs(graph_, *op, def, run);
    any_folded |= !failed(status);
    return status;
  }

  bool any_folded = false;

 private:
  Graph& graph_;
  bool const tolerant_;
  TemporaryOps const temporary_;
  Graph::Failures unfolded_;  // whatever reads one of these shares its status
};

}  // namespace

int Graph::const_prop(bool tolerant) {
  std::vector<OpRef> nodes;  // the ordering ends with the first change
  for (GraphOrdering::record const* const r : ordering.sorted)
    if (r->const_derived && !r->def->has(opdef_flag_const) && !r->def->has(opdef_flag_out))
      nodes.push_back({r->id});

  Folder folder(*this, tolerant);
  GraphStatus status = 0;
  for (OpRef const node : pelk::ahead(opdefs, nodes))
    if (status = folder.fold(*find(node)); failed(status)) break;
  return code_of(status) | (folder.any_folded ? something_folded : 0);
}

int Graph::const_prop_and_cse(bool tolerant) {
  if (GraphStatus const status = order_nodes(true); failed(status)) return status;
  int const result = const_prop(tolerant);
  return result == something_folded ? dead_code_removal_and_cse() : result;
}
