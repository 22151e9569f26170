// From definitions to a graph that runs. The first half rewrites the definitions; the second makes ops of
// them, orders them and gives everything its place. Where that fails for lack of fast memory, the second half
// is tried again with other parameters.
#include <sstream>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "src/dump.h"

namespace {

// The last byte of a status, as messages show it.
int shown(GraphStatus s) { return int8_t(s); }

// Empty items are skipped: "0.1,,0.2" gives 0.1 and 0.2. Text that is no number makes std::stod
// throw, which do_prepare2_retry_loop turns into status 99.
std::vector<double> numbers(std::string const& list) {
  std::vector<double> all;
  std::stringstream items(list);
  for (std::string item; std::getline(items, item, ',');)
    if (!item.empty()) all.push_back(std::stod(item));
  return all;
}

// A parameter that goes down by one step with each attempt, while it is larger than the step.
struct Reduction {
  // A reference, so each reduction stays in the options and the next one starts from the lowered
  // value.
  double& parameter;
  std::vector<double> steps;
  bool possible(int attempt) const {
    // The comparison is strict, so a step never takes the parameter to zero or below. Attempt -1,
    // the first run, reduces nothing.
    return attempt >= 0 && size_t(attempt) < steps.size() && parameter > steps[attempt];
  }
  void apply(int attempt) {
    if (possible(attempt)) parameter -= steps[attempt];
  }
};

// The definitions, where options name files for them.
void show_definitions(Graph& g, std::string const& drawing, char const* listing) {
  pelk::graphviz_pprint(g, drawing, g.options.graphviz_const);
  std::string const& stem = g.options.graph_by_dependency_pprint;
  if (!stem.empty()) pelk::graph_by_dependency_pprint(g, stem + listing);
}

}  // namespace

void Graph::phase(char const* name) {
  if (options.collect_timing) phases.push_back({name, TimePoint()});
}

GraphStatus Graph::prepare() {
  std::lock_guard const one_user(busy);
  pelk::PythonDump const dump(*this, options.python_out);
  std::lock_guard const turn(pelk::execution_mutex());
  // Lives here rather than in do_prepare1, which fills it, so that it lasts through the second
  // half as well. Being declared last, it is destroyed before the locks are let go.
  VtcmCacheInstance held;
  phases.clear();
  try {
    dump.summary("graph_before_optimization");
    if (GraphStatus const status = do_prepare1(held); failed(status)) return status;
    dump.summary("graph_after_optimization");
  } catch (std::exception const& e) {
    // An endless rewriting ends here too, by the exception that the passes throw. The second half
    // has a handler of its own.
    log_line("tarsine/src/graph:2970:Exception during graph prepare with %s\n", e.what());
    state_ = broken;
    return 99;
  }
  return do_prepare2_retry_loop(dump);
}

GraphStatus Graph::do_prepare1(VtcmCacheInstance& held) {
  // A graph is prepared once. Up to the change to preparing below, a failure leaves the state at
  // construction, so the call can be repeated.
  if (state_ != construction) {
    log_line("tarsine/src/graph:371:prepare() when not in CONSTRUCTION state. state = %d\n", int(state_));
    return 8;
  }
  phase("prepare_start");
  options.resolve_level_defaults();
  uint32_t const hardware_mb = nn_os_vtcm_get_hardware_size() >> 20;
  if (options.vtcm_mb > hardware_mb)
    log_line("tarsine/src/graph:386:required TCM size %d too big for hardware (only %zd MB available)\n",
             int(options.vtcm_mb), size_t(hardware_mb));
  // Zero means all that the hardware has, and a larger request is cut down rather than refused: 16
  // on a device with 8 goes on with 8.
  if (options.vtcm_mb == 0 || options.vtcm_mb > hardware_mb) options.vtcm_mb = hardware_mb;
  if (vtcm_acquire_with_ddr_cache(vtcm, options.vtcm_mb << 20, request_yield_callback, this) != 0) {
    log_line("tarsine/src/graph:404:failed to vtcm acquire, cannot prepare");
    return 24;
  }
  state_ = preparing;

  GraphStatus status = remove_dead_code(true);
  // Shown even if the removal failed, so that a graph that is refused can still be looked at.
  show_definitions(*this, options.graphviz_before, "_unoptimized.txt");
  // Only a check for loops, sources and sinks; the sorted list would be out of date after the
  // rewriting.
  if (!failed(status)) status = order_nodes(false);
  if (failed(status)) {
    state_ = unprepared;
    log_line("tarsine/src/graph:435:Graph prepare failed during preprocess with err:%d:\n", shown(status));
    return 15;
  }
  held = VtcmCacheInstance(vtcm);
  if (held.result() != 0) {
    log_line("tarsine/src/graph:442:failed to vtcm cached acquire, cannot prepare");
    return 24;
  }
  // do_prepare2 hands this address and size to the allocator as its pool.
  if (!vtcm.address || vtcm.size == 0) {
    log_line("tarsine/src/graph:447:vtcm pointer and sizes were not set for this graphid %d ptr %p\n",
             int(id_), static_cast<void*>(this));
    return 11;
  }
  // Comes before the rewriting, so the tensors follow the input and output nodes as they were
  // defined.
  allocate_io_tensors();
  phase("prepare_pre_def_optimization");
  return optimize_definitions();
}

GraphStatus Graph::optimize_definitions() {
  if (!options.skip_optimize) {
    // The state needs no change here, because the rewriting sets it to unprepared itself when it
    // gives up.
    if (GraphStatus const status = run_optimize_passes(); failed(status)) return status;
    phase("prepare_def_optimization");
  }
  GraphStatus status = dead_code_removal_and_cse();
  phase("prepare_dead_code_removal_and_cse");
  if (!failed(status)) {
    status = const_prop_and_cse(false);
    phase("prepare_const_prop_and_cse_1");
  }
  if (failed(status)) {
    state_ = unprepared;
    log_line("tarsine/src/graph:490:Graph prepare failed with err:%d\n", shown(status));
    return 18;
  }
  // From here on nothing is lost when a step gives up.
  phase("prepare_fuse_copies");
  // The statuses of these steps are ignored on purpose: each only improves definitions that are
  // already good enough to go on with.
  remove_dead_code(false);
  phase("prepare_remove_dead_code");
  order_nodes(true);
  common_subexpr_eliminate(true);
  phase("prepare_common_subexpr_eliminate");
  const_prop_and_cse(false);
  // Needed again because const_prop_and_cse may have changed the definitions, and prepare_ops goes
  // through the sorted list.
  order_nodes(true);
  phase("prepare_const_prop_and_cse_2");
  constants.clear();
  show_definitions(*this, options.graphviz_after, "_optimized.txt");
  return 0;
}

GraphStatus Graph::do_prepare2_retry_loop(pelk::PythonDump const& dump) {
  int attempt = -1;
  try {
    for (;;) {
      // The run list holds plain pointers to ops that op_map owns, so it is emptied along with
      // them before each attempt.
      run_list.clear();
      op_map.clear();
      // prepare_ops has thrown the ordering away by now. The first attempt uses the one that
      // optimize_definitions left.
      if (state_ == retry) {
        state_ = preparing;
        if (GraphStatus const status = order_nodes(true); failed(status)) return state_ = broken, status;
      }
      GraphStatus const status = do_prepare2(dump, attempt);
      // Only try_again asks for another round. The attempt number rises each time and must stay
      // below the number of steps, so the loop ends.
      if (state_ != retry) return status;
    }
  } catch (std::exception const& e) {
    log_line("tarsine/src/graph:340:Exception during graph prepare with %s\n", e.what());
    state_ = broken;
    return 99;
  }
}

GraphStatus Graph::do_prepare2(pelk::PythonDump const& dump, int& attempt) {
  if (GraphStatus const status = prepare_ops()) return status;
  if (options.python_detail) dump.detail();
  allocator->set_tcm_pool(vtcm.address, vtcm.size);
  allocator->set_largest_memory_alloc_size(options.largest_memory_alloc_size);
  // A failure here is final; only the later steps go through try_again.
  if (GraphStatus const status = check_op_tcm_size(); failed(status)) {
    log_line("tarsine/src/graph:597:Cannot schedule this graph as tcm required exceed available limit");
    return status;
  }

  Reduction threshold = {options.sched_threshold_ratio, numbers(options.sched_threshold_reduction_list)};
  // With ratio 0.9 and steps 0.1 and 0.2, the first run uses 0.9, the second 0.8 and the third
  // 0.6. No step is left then, so a failure of the third run is returned.
  threshold.apply(attempt);
  ++attempt;
  std::vector<uint64_t> order;
  uint64_t work = 0x300000000;
  GraphStatus status = schedule_for_alloc(op_map, order, work);
  // By now the attempt number names the step that the next run would take. If that step is not
  // possible, the state stays as it is and the loop hands the status on.
  auto const try_again = [&](GraphStatus s) {
    if (threshold.possible(attempt)) state_ = retry;
    return s;
  };
  if (failed(status)) return try_again(status);
  for (uint64_t const id : order) run_list.push_back(op_map.at(id).get());
  phase("prepare_schedule");
  dump.runlist();

  status = insert_spill_fill();
  // Only code 14, a lack of fast memory, is worth another run with a lower ratio; other failures
  // end the preparation.
  if ((status & 0xFF) == 14) {
    log_line(
        "tarsine/src/graph:731:insert_spill_fill failure with fatal TCM request. Possible retry with "
        "parameter "
        "tuning");
    return try_again(14);
  }
  if (failed(status)) {
    log_line("tarsine/src/graph:737:insert_spill_fill failure with graph status: %d\n", shown(status));
    return 19;
  }
  phase("prepare_insert_spill_fill");
  make_dma_sync_pairs();
  make_validate_pairs();
  phase("prepare_insert_dma");
  options.python_detail ? dump.detail() : dump.flags();
  dump.runlist();

  status = allocate_for_reschedule();
  if ((status & 0xFF) == 14) {
    log_line("tarsine/src/graph:805:Cannot allocate for schedule due to vtcm limits, possible retry");
    return try_again(14);
  }
  if (failed(status)) {
    log_line("tarsine/src/graph:812:Cannot allocate for reschedule with graph status: %d\n", shown(status));
    return 20;
  }
  phase("prepare_allocate_VTCM");
  schedule_for_perf();
  phase("prepare_schedule_for_perf");

  if (status = allocate_physical(); failed(status)) {
    log_line("tarsine/src/graph:833:alloc_physical_failed with graph status: %d\n", status);
    return 255;
  }
  phase("prepare_allocate_physical");
  dump.runlist();
  make_validate_multi();
  dump.joins();
  compile();
  drel_mem_cache_phys_clean(0, 0, 2);
  // Set last, so that no failure on the way leaves a graph that counts as prepared.
  state_ = prepared;
  return 0;
}

// An op for each definition, in their order.
GraphStatus Graph::prepare_ops() {
  // Sorted by level, so the inputs of a definition already have their ops and prepare_op hardly
  // recurses, however deep the graph is.
  for (GraphOrdering::record const* const r : ordering.sorted) {
    GraphStatus const status = prepare_op({r->id}, true);
    if (!failed(status) || (status & 0xFF) == 100) continue;  // 100: one output of another node
    state_ = unprepared;
    log_line("tarsine/src/graph:566:Op %llx preparation failed with err:%d\n", r->id + 0ull, shown(status));
    return 12;
  }
  phase("prepare_prepare_op");
  // Saves memory and drops the pointers to definitions; a retry has to order the nodes again.
  ordering = {};
  return 0;
}

// Makes the op for a definition, after those for its inputs. With a list of failures, an id that
// failed before is refused at once instead of being tried again.
GraphStatus Graph::prepare_op(OpRef id, bool to_keep, Failures* failures) {
  auto const at = opdefs.find(id.id);
  OpDef const* const def = at == opdefs.end() ? nullptr : at->second.def.get();
  if (!def) {
    log_line("tarsine/src/graph:218:Oops, op %llx not found\n", id.id + 0ull);
    return 255;
  }
  if (def->has(opdef_flag_out)) return 100;
  // The empty entry marks the op as under way. If the recursion comes back to it, the definition
  // depends on itself and the call fails.
  auto const [entry, is_new] = op_map.try_emplace(id.id);
  if (!is_new) return entry->second ? 0 : 255;  // without an op: it reads its own result
  auto const give_up = [&](GraphStatus status) {
    if (failures) failures->emplace(id.id, status);
    // Takes the empty entry out again, so that no id without an op stays in the map.
    op_map.erase(id.id);
    return status;
  };
  if (failures && failures->contains(id.id)) return give_up(failures->at(id.id));
  // An input that is a "$Out" leads to the node that produces it, since only that one gets an op.
  for (OpRef const input : def->inputs)
    if (GraphStatus const status = prepare_op(truegraph_source_id(input).node, to_keep, failures);
        failed(status))
      return give_up(status);

  pelk::OpIoPtrs const io(*this, *def);
  if (failed(io.status)) {
    log_line("tarsine/src/graph:270:can't collect I/O for op %s, %llX\n", def->name.c_str(), id.id + 0ull);
    return give_up(255);
  }
  OpPtr op = def->generate(io);
  if (!op) {
    log_line("tarsine/src/graph:295:couldn't create op: %s\n", def->name.c_str());
    return give_up(255);
  }
  if (GraphStatus const status = op->prepare(io, to_keep); failed(status)) return give_up(status);
  // Stored only once it is prepared; until then get_tensor returns null for this node.
  entry->second = std::move(op);
  return 0;
}

// Makes one tensor for each output of the input node, in the order of their indices, and one for
// each input of the output node. If either node no longer exists, its id is reset.
GraphStatus Graph::allocate_io_tensors() {
  auto const make = [this](std::vector<TensorPtr>& to, OutputDef const& d) {
    to.push_back(pelk::tensor_generator_lookup<Tensor>::make(nullptr, d, *this));
  };
  if (OpDef const* const in = find(input_node)) {
    std::vector<OutNode> outputs;
    if (GraphStatus const status = collect_multi_outputdef(*in, outputs)) return status;
    for (OutNode const& o : outputs) make(input_tensors, *o.def);
  } else {
    input_node = {};
  }
  if (OpDef const* const out = find(output_node)) {
    for (OpRef const i : out->inputs) make(output_tensors, find(i)->output);
  } else {
    output_node = {};
  }
  return 0;
}

GraphStatus Graph::allocate_for_reschedule() {
  if (options.allocator_version == "simple") return allocator->allocate_tcm_blocks(run_list, false);
  if (options.allocator_version == "reserving") return allocator->allocate_tcm_blocks(run_list, true);
  // With any other version nothing is allocated at this point, and that counts as success.
  if (options.allocator_version != "1") return 0;
  // The option is in megabytes and may be a fraction: 0.5 gives 524288 bytes.
  double const bytes = options.allocator_lifetime_extension_tcm_threshold * 0x1p20;
  return allocator->allocate_tcm_blocks_bestfit(run_list, options.allocator_bestfit, kernels::to_uint(bytes));
}

GraphStatus Graph::allocate_physical() {
  if (GraphStatus const status = allocator->allocate_physical(run_list); failed(status)) return status;
  // The whole run list has its places before the mode changes, and only then do the ops ask for
  // their memory one by one. The first that fails ends the walk.
  allocator->set_mode(pelk::Allocator::Resolve);
  for (Op* const op : run_list)
    if (GraphStatus const status = op->allocate(); failed(status)) {
      log_line("tarsine/src/graph:3237:could not allocate memory for op %llx\n", op->id() + 0ull);
      return status;
    }
  return 0;
}
