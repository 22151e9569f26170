// From definitions to a graph that runs. The first half rewrites the definitions; the second makes ops of
// them, orders them and gives everything its place. Where that fails for lack of fast memory, the second half
// is tried again with other parameters.
#include <mutex>
#include <sstream>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "include/nndebug.h"
#include "include/op_registry.h"
#include "src/dump/dump.h"
#include "src/graph/client_ops.h"
#include "src/seq/initial_sequencer.h"
#include "src/seq/sequence_totals.h"

namespace {

// The last byte of a status, which alone tells, as messages show it.
int shown(GraphStatus s) { return int8_t(s); }

// A parameter that goes down by one step with each further attempt, while it is larger than the step.
class Reduction {
 public:
  // Throws where an item of the list is no number.
  Reduction(double& parameter, std::string const& list) : parameter_(parameter) {
    std::stringstream items(list);
    for (std::string item; std::getline(items, item, ',');)
      if (!item.empty()) steps_.push_back(std::stod(item));
  }
  bool possible_after(size_t attempt) const {
    return attempt < steps_.size() && parameter_ > steps_[attempt];
  }
  void apply_for(size_t attempt) {
    if (attempt > 0 && possible_after(attempt - 1)) parameter_ -= steps_[attempt - 1];
  }

 private:
  double& parameter_;
  std::vector<double> steps_;
};

// One call of prepare(), and what it holds until its end.
class Preparation {
 public:
  explicit Preparation(Graph& g) : graph_(g), options_(g.options), dump_(g, g.options.python_out) {}
  GraphStatus run();

 private:
  // The first half.
  GraphStatus do_prepare1();
  void choose_vtcm_size();
  void choose_croutons();
  GraphStatus preprocess_failed(GraphStatus);
  GraphStatus no_op_for(OpRef node, GraphStatus);
  GraphStatus optimize_definitions();
  void show_definitions(std::string const& drawing, char const* listing);

  // The second half.
  GraphStatus compare_sequencers();
  GraphStatus try_both_schedulers();
  GraphStatus do_prepare2_retry_loop();
  GraphStatus do_prepare2();
  GraphStatus prepare_ops();
  GraphStatus schedule();
  GraphStatus schedule_by_cuts();
  GraphStatus insert_spills();
  GraphStatus insert_transfers();
  GraphStatus plan_vtcm();
  GraphStatus finish();
  GraphStatus retry_if_possible(GraphStatus);

  void phase(char const* name) {
    if (options_.collect_timing) graph_.phases.push_back({name, TimePoint()});
  }

  Graph& graph_;
  GraphOptions& options_;
  pelk::PythonDump const dump_;
  std::lock_guard<nn_mutex> const turn_{pelk::execution_mutex()};
  VtcmCacheInstance vtcm_;
  size_t op_def_count_ = 0;                      // before anything was removed
  size_t attempt_ = 0;                           // how often parameters have been lowered, or could have been
  bool retry_possible_ = false;                  // after this attempt
  bool on_trial_ = false;                        // the second half then ends with the order of the ops
  std::unique_ptr<InitialSequencer> sequencer_;  // of this attempt
};

GraphStatus Preparation::run() {
  graph_.phases.clear();
  try {
    if (GraphStatus const status = do_prepare1(); failed(status)) return status;
  } catch (std::exception const& e) {
    log_line("tarsine/src/graph:2970:Exception during graph prepare with %s\n", e.what());
    graph_.set_state(Graph::broken);
    return status::exception;
  }
  if (options_.combined_df_stcut_flow && options_.seq_select_confidence_threshold) {
    GraphStatus const status = compare_sequencers();
    if (failed(status) || graph_.state() == Graph::prepared) return status;
  }
  return try_both_schedulers();
}

// ---- The first half

GraphStatus Preparation::do_prepare1() {
  dump_.python_pprint_graph_summary("graph_before_optimization");
  if (graph_.state() != Graph::construction) {
    log_line("tarsine/src/graph:371:prepare() when not in CONSTRUCTION state. state = %d\n",
             int(graph_.state()));
    return status::wrong_state;
  }
  phase("prepare_start");
  options_.resolve_level_defaults();
  choose_vtcm_size();
  if (vtcm_acquire_with_ddr_cache(graph_.vtcm, options_.vtcm_mb << 20, Graph::request_yield_callback,
                                  &graph_)) {
    log_line("tarsine/src/graph:404:failed to vtcm acquire, cannot prepare");
    return status::no_vtcm;
  }
  graph_.set_state(Graph::preparing);
  op_def_count_ = graph_.opdefs.size();

  GraphStatus const removed = graph_.remove_dead_code(true);
  show_definitions(options_.graphviz_before, "_unoptimized.txt");
  if (failed(removed)) return preprocess_failed(removed);
  choose_croutons();
  if (GraphStatus const status = graph_.order_nodes(false); failed(status)) return preprocess_failed(status);

  vtcm_ = VtcmCacheInstance(graph_.vtcm);
  if (vtcm_.result() != 0) {
    log_line("tarsine/src/graph:442:failed to vtcm cached acquire, cannot prepare");
    return status::no_vtcm;
  }
  if (!graph_.vtcm.address || graph_.vtcm.size == 0) {
    log_line("tarsine/src/graph:447:vtcm pointer and sizes were not set for this graphid %d ptr %p\n",
             int(graph_.get_id()), static_cast<void*>(&graph_));
    return status::no_vtcm_address;
  }
  if (GraphStatus const status = graph_.allocate_io_tensors(); failed(status))
    return preprocess_failed(status);
  if (OpRef const misfit = pelk::find_misfit(graph_); misfit.id) return no_op_for(misfit, status::refused);
  os_cleang();
  if (options_.nn_debug_graphs) {
    graph_.dumper = std::make_unique<NnDebugDumper>(options_.nn_debug_tensors);
    graph_.dumper->nndebug_capture_phase(graph_.opdefs);
  }
  phase("prepare_pre_def_optimization");

  if (GraphStatus const status = optimize_definitions(); failed(status)) return status;
  graph_.forget_constants();
  show_definitions(options_.graphviz_after, "_optimized.txt");
  dump_.python_pprint_graph_summary("graph_after_optimization");
  return 0;
}

void Preparation::choose_vtcm_size() {
  uint32_t const hardware_mb = nn_os_vtcm_get_hardware_size() >> 20;
  if (options_.vtcm_mb > hardware_mb)
    log_line("tarsine/src/graph:386:required TCM size %d too big for hardware (only %zd MB available)\n",
             int(options_.vtcm_mb), size_t(hardware_mb));
  if (options_.vtcm_mb == 0 || options_.vtcm_mb > hardware_mb) options_.vtcm_mb = hardware_mb;
}

// Whether no implementation of an op does without tall croutons of bytes. Nobody knows what packages make of
// theirs.
bool may_need_tall_croutons(pelk::string_tag_t op) {
  std::optional<std::string> const package = pelk::package_of_op_name(op.view());
  if (package != "k" && package != "") return true;
  auto const is_tall = [](pelk::Slot const& s) {
    return s.kind && s.kind->def && &s.kind->def->layout == &Ldefs::Crouton_8;
  };
  auto const rows = pelk::registered_ops(op);
  return !rows.empty() && std::ranges::all_of(rows, [&](pelk::op_reg_parms const& row) {
    return !row.signature || std::ranges::any_of(row.signature->slots, is_tall);
  });
}

// Tall croutons hold 8 rows of 8 columns, wide ones 2 rows of 32. So where all images are long rows, as those
// of sound are, tall ones would stay empty but for an eighth. Signed bytes have no others.
void Preparation::choose_croutons() {
  auto& no_wide = options_.disable_wide_croutons;
  auto& no_tall = options_.disable_tall_croutons;
  if (no_tall.value_or(false)) no_wide = false;  // bytes need one of them
  if (no_wide || no_tall) return;
  constexpr uint32_t rows_of_wide = 2, columns_of_tall = 8;
  bool has_long_rows = false;
  for (auto const& [id, entry] : graph_.opdefs) {
    if (!entry.def || entry.def->has(opdef_flag_const)) continue;
    OutputDef const& image = entry.def->output;
    bool const is_image = image.rank == 4;
    if (is_image && (image.max_sizes[1] > rows_of_wide || image.dtype == DType::QInt8)) return;
    if (may_need_tall_croutons(entry.def->name)) return;
    has_long_rows |= is_image && image.dtype == DType::QUint8 && image.max_sizes[2] > columns_of_tall;
  }
  no_wide = !has_long_rows;
  no_tall = has_long_rows;
}

GraphStatus Preparation::preprocess_failed(GraphStatus status) {
  graph_.set_state(Graph::unprepared);
  log_line("tarsine/src/graph:435:Graph prepare failed during preprocess with err:%d:\n", shown(status));
  return status::no_order;
}

GraphStatus Preparation::no_op_for(OpRef node, GraphStatus status) {
  graph_.set_state(Graph::unprepared);
  log_line("tarsine/src/graph:566:Op %llx preparation failed with err:%d\n", node.id + 0ull, shown(status));
  return status::no_implementation;
}

GraphStatus Preparation::optimize_definitions() {
  if (!options_.skip_optimize)
    if (GraphStatus const status = graph_.run_optimize_passes(); failed(status)) return status;
  phase("prepare_def_optimization");
  GraphStatus status = graph_.dead_code_removal_and_cse();
  phase("prepare_dead_code_removal_and_cse");
  if (!failed(status)) {
    status = graph_.const_prop_and_cse(false);
    phase("prepare_const_prop_and_cse_1");
  }
  if (failed(status)) {
    graph_.set_state(Graph::unprepared);
    log_line("tarsine/src/graph:490:Graph prepare failed with err:%d\n", shown(status));
    return status::folding_failed;
  }
  // From here on nothing is lost when a step gives up.
  phase("prepare_fuse_copies");
  graph_.remove_dead_code(false);
  phase("prepare_remove_dead_code");
  graph_.order_nodes(true);
  graph_.common_subexpr_eliminate(true);
  phase("prepare_common_subexpr_eliminate");
  graph_.const_prop_and_cse(false);
  graph_.order_nodes(true);
  phase("prepare_const_prop_and_cse_2");
  return 0;
}

// Where options name files for them.
void Preparation::show_definitions(std::string const& drawing, char const* listing) {
  pelk::graphviz_pprint(graph_, drawing, options_.graphviz_const);
  std::string const& stem = options_.graph_by_dependency_pprint;
  if (!stem.empty()) pelk::graph_by_dependency_pprint(graph_, stem + listing);
}

// ---- The second half

// Tries both, and leaves the options as they were, but for the name of the one whose order runs faster. Ends
// with a prepared graph where the first one is sure of itself.
GraphStatus Preparation::compare_sequencers() {
  GraphOptions const before = options_;
  char const* best = nullptr;
  uint32_t shortest = 0;
  on_trial_ = true;
  for (char const* const name : {"df", "stcut"}) {
    options_.initial_sequencer = name;
    GraphStatus const status = do_prepare2_retry_loop();
    bool const fits = code_of(status) != status::out_of_vtcm;
    if (fits && (failed(status) || graph_.state() == Graph::prepared)) return status;
    uint32_t const span = fits ? estimate_sequence_totals(graph_.run_list).span : ~0u;
    if (!best || span < shortest) {
      best = name;
      shortest = span;
    }
    options_ = before;
    graph_.set_state(Graph::retry);
  }
  on_trial_ = false;
  options_.combined_df_stcut_flow = 0;
  options_.initial_sequencer = best;
  return 0;
}

// Where data finds no place in the order of one scheduler, it may in that of the other.
GraphStatus Preparation::try_both_schedulers() {
  GraphOptions const before = options_;
  GraphStatus const status = do_prepare2_retry_loop();
  if (code_of(status) != status::out_of_vtcm) return status;
  bool const by_cuts = !sequencer_ || !sequencer_->has_order;
  options_ = before;
  options_.combined_df_stcut_flow = 0;  // or the sequencer may leave it to the cuts again
  options_.initial_sequencer = by_cuts ? "df" : "stcut";
  graph_.set_state(Graph::retry);
  return do_prepare2_retry_loop();
}

// Ends with the list of reductions at the latest, which begins only after an order that nothing had to leave.
GraphStatus Preparation::do_prepare2_retry_loop() {
  try {
    for (attempt_ = 0;; ++attempt_) {
      graph_.run_list.clear();
      graph_.op_map.clear();
      if (graph_.state() == Graph::retry) {
        GraphStatus const status = graph_.order_nodes(true);
        graph_.set_state(failed(status) ? Graph::broken : Graph::preparing);
        if (failed(status)) return status;
      }
      GraphStatus const status = do_prepare2();
      if (graph_.state() != Graph::retry) return status;
    }
  } catch (std::exception const& e) {
    log_line("tarsine/src/graph:340:Exception during graph prepare with %s\n", e.what());
    graph_.set_state(Graph::broken);
    return status::exception;
  }
}

GraphStatus Preparation::do_prepare2() {
  if (GraphStatus const status = prepare_ops(); failed(status)) return status;
  if (options_.python_detail) dump_.python_pprint_detail();
  graph_.allocator->set_tcm_pool(graph_.vtcm.address, graph_.vtcm.size);
  graph_.allocator->set_largest_memory_alloc_size(options_.largest_memory_alloc_size);
  if (GraphStatus const status = graph_.check_op_tcm_size(); failed(status)) {
    log_line("tarsine/src/graph:597:Cannot schedule this graph as tcm required exceed available limit");
    return status;
  }

  if (GraphStatus const status = schedule(); failed(status)) return status;
  if (GraphStatus const status = insert_transfers(); failed(status)) return status;
  if (GraphStatus const status = plan_vtcm(); failed(status)) return status;
  graph_.schedule_for_perf();
  phase("prepare_schedule_for_perf");
  return on_trial_ ? 0 : finish();
}

GraphStatus Preparation::retry_if_possible(GraphStatus status) {
  if (retry_possible_) graph_.set_state(Graph::retry);
  return status;
}

// An op for each definition, in their order.
GraphStatus Preparation::prepare_ops() {
  for (Graph::GraphOrdering::record const* const node : graph_.ordering.sorted) {
    GraphStatus const status = graph_.prepare_op({node->id}, true);
    if (!failed(status) || code_of(status) == status::nothing_to_do) continue;
    pelk::tell_of_missing_op(graph_, *graph_.find({node->id}));
    return no_op_for({node->id}, status);
  }
  phase("prepare_prepare_op");
  graph_.forget_ordering();
  return 0;
}

GraphStatus Preparation::schedule() {
  Reduction tcm(options_.df_max_tcm_ratio, options_.df_tcm_reduction_list);
  Reduction threshold(options_.sched_threshold_ratio, options_.sched_threshold_reduction_list);
  tcm.apply_for(attempt_);
  threshold.apply_for(attempt_);

  retry_possible_ = false;
  GraphStatus status = 0;
  sequencer_ = make_initial_sequencer(options_.initial_sequencer, graph_, op_def_count_, on_trial_);
  if (sequencer_) {
    sequencer_->options.apply_graph_options(options_, graph_.vtcm.size);
    status = sequencer_->run();
  }
  if (!sequencer_ || (!failed(status) && !sequencer_->has_order)) {
    retry_possible_ = threshold.possible_after(attempt_);
    status = schedule_by_cuts();
  } else if (sequencer_->small_vector_order && options_.df_sv_max_tcm_ratio != 0) {
    retry_possible_ = true;
    options_.df_sv_max_tcm_ratio = 0;
    attempt_ = -1;  // the next one is the first that can't do without moving data
  } else if (sequencer_->has_order) {
    retry_possible_ = tcm.possible_after(attempt_);
  }
  if (failed(status)) return retry_if_possible(status);
  phase("prepare_schedule");
  dump_.python_pprint_runlist();
  return 0;
}

GraphStatus Preparation::schedule_by_cuts() {
  std::vector<uint64_t> order;
  uint64_t ids_for_the_scheduler = uint64_t(3) << 32;
  GraphStatus const status = graph_.schedule_for_alloc(graph_.op_map, order, ids_for_the_scheduler);
  if (failed(status)) return status;
  for (uint64_t const id : order) graph_.run_list.push_back(graph_.op_map.at(id).get());
  return 0;
}

GraphStatus Preparation::insert_spills() {
  GraphStatus const status = graph_.insert_spill_fill();
  if (code_of(status) == status::out_of_vtcm) {
    log_line(
        "tarsine/src/graph:731:insert_spill_fill failure with fatal TCM request. "
        "Possible retry with parameter tuning");
    return retry_if_possible(status::out_of_vtcm);
  }
  if (failed(status)) {
    log_line("tarsine/src/graph:737:insert_spill_fill failure with graph status: %d\n", shown(status));
    return status::spilling_failed;
  }
  phase("prepare_insert_spill_fill");
  return 0;
}

// Spills and fills, and the ops that start work elsewhere and wait for it.
GraphStatus Preparation::insert_transfers() {
  bool const spills_are_there = sequencer_ && sequencer_->has_order && sequencer_->inserts_spills();
  if (!spills_are_there)
    if (GraphStatus const status = insert_spills(); failed(status)) return status;
  graph_.make_dma_sync_pairs();
  graph_.make_validate_pairs();
  if (sequencer_) apply_sequencer_op_map(sequencer_->op_pairs, graph_.run_list);
  phase("prepare_insert_dma");
  if (options_.python_detail)
    dump_.python_pprint_detail();
  else
    dump_.python_pprint_flags();
  dump_.python_pprint_runlist();
  return 0;
}

GraphStatus Preparation::plan_vtcm() {
  GraphStatus const status = graph_.allocate_for_reschedule();
  if (code_of(status) == status::out_of_vtcm) {
    log_line("tarsine/src/graph:805:Cannot allocate for schedule due to vtcm limits, possible retry");
    return retry_if_possible(status::out_of_vtcm);
  }
  if (failed(status)) {
    log_line("tarsine/src/graph:812:Cannot allocate for reschedule with graph status: %d\n", shown(status));
    return status::planning_failed;
  }
  phase("prepare_allocate_VTCM");
  return 0;
}

GraphStatus Preparation::finish() {
  if (GraphStatus const status = graph_.allocate_physical(); failed(status)) {
    log_line("tarsine/src/graph:833:alloc_physical_failed with graph status: %d\n", status);
    return status::error;
  }
  phase("prepare_allocate_physical");
  dump_.python_pprint_runlist();
  if (graph_.dumper) graph_.dumper->nndebug_save_all_graphs(graph_);
  graph_.make_validate_multi();
  dump_.python_pprint_joins();
  graph_.compile();
  os_cleang();
  graph_.set_state(Graph::prepared);
  return 0;
}

}  // namespace

GraphStatus Graph::prepare() {
  std::lock_guard const one_user(busy);
  return Preparation(*this).run();
}
