// Ops whose inputs are all constant are run while the graph is prepared, and constants take their place.
#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"

// Makes each such op as for a run, in the order of the levels, so that a result is a constant already when
// its consumers come.
int Graph::const_prop(bool tolerant) {
  struct Temporary {  // whatever the ops allocate goes at the end
    Graph& g;
    explicit Temporary(Graph& graph) : g(graph) { g.allocator->set_mode(pelk::Allocator::DirectDDR); }
    ~Temporary() {
      g.op_map.clear();
      g.allocator->set_mode(pelk::Allocator::Reset);
    }
  } const temporary(*this);

  Failures failures;  // and nodes that must not be folded, with all that reads them
  bool folded = false;
  GraphStatus result = 0;
  for (GraphOrdering::record const* const r : ordering.sorted) {
    if (!r->const_derived || r->def->has(opdef_flag_const) || failures.contains(r->id)) continue;
    GraphStatus const status = prepare_op({r->id}, false, &failures);
    if ((status & 0xFF) == 100) continue;
    if (failed(status)) {
      if (tolerant) failures.emplace(r->id, status);
      if (tolerant || (status & 0xFF) == 5) continue;
      log_line("tarsine/src/graph:1806:Oops: Could not prepare op with id %llx", r->id + 0ull);
      result = status;
      break;
    }
    Op const& op = *op_map.at(r->id);
    if (op.get_flag_word() & pelk::no_fold || failed(run_once(op))) {
      failures.emplace(r->id, 100);
      continue;
    }
    if (op.num_inputs_outputs().outputs == 0) continue;
    if (result = fold(op, *r->def); failed(result)) break;
    folded = true;
  }
  if (folded) ordering.valid = false;
  return result | folded << 8;
}

GraphStatus Graph::run_once(Op const& op) {
  if (op.get_flag_word() & pelk::uses_zel) {
    pelk::BGExecutionReturn done;
    pelk::send_to_vector_threads(
        {&op, [](void const* o, Graph*) { return static_cast<Op const*>(o)->execute(); }, this, &done});
    return pelk::wait_for_background(done);
  }
  GraphStatus const status = op.execute();
  dma.wait_all();
  return status;
}

// Puts constants with the op's results in the place of its definition.
GraphStatus Graph::fold(Op const& op, OpDef& def) {
  std::vector<OutNode> outputs;
  if (GraphStatus const status = collect_multi_outputdef(def, outputs)) return status;
  if (outputs.size() != op.num_inputs_outputs().outputs) {
    log_line("tarsine/src/graph:1902:%d $Out found for op with %d outputs", int(outputs.size()),
             int(op.num_inputs_outputs().outputs));
    return 255;
  }
  for (uint32_t k = 0; k < outputs.size(); ++k) {
    OpRef const out = outputs[k].id;
    if (outputs.size() > 1 && num_consumers_of(out) == 0) continue;
    auto constant = op.get_input_output(k, false)->persistent_clone(allocator.get());
    if (!constant) {
      log_line("tarsine/src/graph:1918:Oops: can't steal output %d of %d", int(k), int(outputs.size()));
      return 255;
    }
    replace_opdef_with_opconst(
        *find(out), std::make_unique<pelk::OpDef_Const>(*this, new_id(def.id), std::move(constant)));
  }
  op_map.erase(def.id.id);
  return 0;
}

void Graph::replace_opdef_with_opconst(OpDef& old, std::unique_ptr<pelk::OpDef_ConstBase> constant) {
  OpRef const id = try_reduce_const(std::move(constant));
  if (old.has(opdef_flag_out)) {  // goes with the other outputs of its node
    old.flags |= opdef_flag_dead;
    dead_code_scan = true;
  } else if (!old.has_output()) {
    return supersede_outputless_op(old, id);
  } else {
    queue_deletion(old);
  }
  remap_id(old.id, id);
}
