/*
 * Brings the ops of a graph into an order and has it written to the run list. run() accounts for
 * the memory of the ops, drops in-place ones, and tries a plain order first if the algorithm asks
 * for it; if that needs too much, find_order() goes by groups or by a topological order with
 * simulated spills. small_vector_order records which way was taken, and the limits for batches and
 * the budget for spills depend on it. The pairs that run() collects let apply_sequencer_op_map()
 * move waits in a finished run list.
 */
#include "src/seq/initial_sequencer.h"

#include <unordered_map>

#include "include/graph.h"
#include "include/log.h"
#include "src/seq/data_movement.h"
#include "src/seq/graph_json.h"
#include "src/seq/graph_profile.h"
#include "src/seq/lane_model.h"
#include "src/seq/spill_policy.h"
#include "src/seq/subgraphs.h"
#include "src/seq/tcm_report.h"
#include "src/transfers/background_ops.h"

namespace {

using Options = SequencerOptions;

// What is tried where a plain order needs too much.
Options::Algorithm without_plain_order(Options::Algorithm a) {
  switch (a) {
    case Options::por_maximal:
      return Options::maximal_greedy;
    case Options::por_maximal_step1:
      return Options::maximal_step1_greedy;
    case Options::por_maximal_perturbed:
      return Options::maximal_perturbed_greedy;
    case Options::por_dp:
    case Options::por_dp_low_bw:
      return Options::dp_use_heuristic;
    default:
      return a;
  }
}

void report_ops(DPOpGraph const& g) {
  write_dp_json(g, "dp_initial_op_graph.json", [](std::ostream& file, DPOpNode const& n) {
    file << ", \"type\": " << json_text(n.type.view());
  });
}

// Ops that need no memory of their own are highlighted. The figures are those by which a scheduler is chosen,
// and what a plain order needs, in bytes and in time, beside orders that care only for time.
void report_memory(DPOpGraph const& g, size_t op_def_count) {
  // The nodes' new_out_bytes come from account_op_memory(), which has to have run before this.
  GraphProfile const profile = measure_profile(g, op_def_count);
  DPOrder const plain = plain_order(g);
  // hoist_zel_ops() changes the order it is given, so it gets a copy, and the other figures keep
  // the plain one.
  DPOrder hoisted = plain;
  hoist_zel_ops(hoisted);
  write_dp_json(g, "dp_initial_allocation_graph.json",
                [](std::ostream& file, DPOpNode const& n) {
                  file << ", \"type\": " << json_text(n.type.view())
                       << ", \"new_out_bytes\": " << n.new_out_bytes
                       << ", \"highlighted\": " << (n.new_out_bytes == 0);
                },
                {{"avg_layer_size", profile.avg_layer_size},
                 {"total_block_size", profile.total_block_size},
                 {"peak_tcm_usage", profile.peak_tcm_usage},
                 {"block_peak_tcm", block_peak_tcm(g, plain)},
                 {"lane_makespan", estimate_lane_makespan(plain)},
                 {"lane_makespan_hoisted", estimate_lane_makespan(hoisted)},
                 {"lane_makespan_scheduled", estimate_lane_makespan(schedule_by_lane_model(plain))}});
}

// Once spills and fills are ops too.
void report_data_movement(DPOpGraph const& g) {
  std::vector<TcmStep> steps;
  // Here a step is a single op of the run list, so the report follows what will run, including the
  // moves.
  for (Op const* const op : g.graph.run_list) {
    pelk::string_tag_t const name =
        op->get_flag_word() & pelk::is_spill  ? pelk::string_tag_t::map_str("Spill")
        : op->get_flag_word() & pelk::is_fill ? pelk::string_tag_t::map_str("Fill")
                                              : g.name_of(*op);
    steps.push_back({name, {op}});
  }
  write_tcm_usage_csv(*g.graph.allocator, steps, "tcm_memory_allocation_post_dma.csv");
}

}  // namespace

std::unique_ptr<InitialSequencer> make_initial_sequencer(std::string const& name, Graph& g,
                                                         size_t op_def_count, bool& on_trial) {
  // The sequencer keeps references to the graph and to on_trial, so both have to outlive it.
  return name == "df" ? std::make_unique<InitialSequencer>(g, op_def_count, on_trial) : nullptr;
}

// Nothing has to leave the fast memory in such an order.
bool InitialSequencer::find_plain_order(DPOpGraph const& g, BatchedOrder& found) const {
  found.order = topo_order(g, options.op_sort);
  // Comes before the lifetimes are built, so that the peak is measured with the sources in their
  // new places.
  place_sources_before_consumers(g, found.order, options.op_sort);
  if (options.sv_parallelism.enable)
    found = schedule_parallel_batches(found.order, {.limits = options.sv_parallelism,
                                                    .sort = options.op_sort,
                                                    .consecutive = false,
                                                    .with_lifetimes = true});
  else
    found.lifetimes = build_tcm_lifetimes(found.order, false);
  // `found` is filled even if the answer is false; run() then replaces it with what find_order()
  // returns.
  return peak_tcm(found.lifetimes, found.order.size()) <= options.sv_tcm_limit;
}

GraphStatus InitialSequencer::run() {
  // Reset first because run() can return early, and has_order must then be false.
  has_order = small_vector_order = false;
  DPOpGraph g(graph_);
  if (options.debug) report_ops(g);
  // Gives the nodes their clusters, which the removal of in-place ops below updates; the two can't
  // change places.
  g.account_op_memory(options.op_sort);
  // collect_source_ops() also marks the sources, and the later placing of sources depends on these
  // marks.
  g.remove_inplace_list(g.collect_source_ops(), options.inplace_termination_ratio);
  if (options.remove_inplace == Options::remove_early)
    g.remove_inplace_pass(options.inplace_termination_ratio);
  if (options.debug) report_memory(g, op_def_count_);
  // Compared with the whole size of the memory, not with the lower limits that an order is held
  // to.
  if (LargestOp const op = check_single_op_tcm(g); op.bytes > options.tcm_size) {
    log_line(
        "tarsine/src/seq/initial_sequencer_dp:125:A single op (%llx) requires 0x%lx bytes of TCM, which is "
        "greater than the TCM size of 0x%lx!\n",
        op.node->number + 0ull, op.bytes + 0ul, options.tcm_size + 0ul);
    return status::op_too_large;
  }

  BatchedOrder plan;
  // Has to be read before the next line replaces the algorithm by its fallback.
  bool const wants_plain_order = options.algorithm >= Options::por_maximal;
  options.algorithm = without_plain_order(options.algorithm);
  small_vector_order = wants_plain_order && find_plain_order(g, plan);
  if (small_vector_order) {
    if (options.combined_flow == 1) on_trial_ = false;
  } else {
    // Returns success without an order: has_order stays false, which tells the caller to use
    // another scheduler.
    if (options.combined_flow == 1 && select_by_graph_profile(g, options.tcm_size, op_def_count_, on_trial_))
      return 0;
    // Late removal is for the search below; a plain order that fits is kept with these ops in it.
    if (options.remove_inplace == Options::remove_late)
      g.remove_inplace_pass(options.inplace_termination_ratio);
    plan = find_order(g);
  }

  if (options.debug) {
    write_tcm_usage_csv(g, plan.order, "tcm_memory_allocation_pre_dma.csv");
    print_tcm_phase_rows(g, plan.order);
  }
  sink_to_first_consumers(g, plan.order);
  rerun_sources(g, plan.order);
  ParallelismOptions const& limits = small_vector_order ? options.sv_parallelism : options.parallelism;
  // The two steps above get the order alone, so the ends of the batches may no longer match it.
  // Batches are formed again from the final order, if there were some.
  if (limits.enable && !plan.batch_ends.empty())
    plan = schedule_parallel_batches(
        plan.order, {.limits = limits, .sort = options.op_sort, .consecutive = true, .with_lifetimes = true});
  // Set before the run list is written, so it says nothing about the status returned below.
  has_order = true;
  for (auto const& [n, last] : plan.batch_ends) op_pairs.emplace_back(n->op, last->op);
  GraphStatus const status = write_run_list(g, plan.order, budget());
  if (options.debug && inserts_spills()) report_data_movement(g);
  return status;
}

// Of fast memory, above which data has to leave it. None where nothing has to, or another pass sees to it.
std::optional<uint32_t> InitialSequencer::budget() const {
  // Empty and zero differ: empty means that nothing is moved here, while zero, for spill_all, is a
  // budget that leaves no room.
  if (!inserts_spills() || small_vector_order) return {};
  return options.spill_mode == Options::spill_all ? 0 : options.tcm_limit;
}

BatchedOrder InitialSequencer::find_order(DPOpGraph& g) const {
  // Relies on the order of the enumerators: those after df_topo go by groups.
  if (options.algorithm > Options::df_topo) {
    BatchedOrder plan = sequence_by_groups(g, options);
    place_sources_before_consumers(g, plan.order, options.group_sort());
    return plan;
  }
  BatchedOrder plan;
  plan.order =
      options.algorithm == Options::topo ? sequence_topo(g, options.op_sort) : topo_order(g, options.op_sort);
  // Sources move before spills are simulated, so the simulation sees them where they will be.
  place_sources_before_consumers(g, plan.order, options.op_sort);
  simulate_spills(g, plan.order, options);
  return plan;
}

void apply_sequencer_op_map(std::vector<std::pair<Op*, Op*>> const& op_pairs, std::vector<Op*>& run_list) {
  if (op_pairs.empty()) return;
  std::unordered_map<Op const*, size_t> started_at;
  for (size_t i = 0; i < run_list.size(); ++i) {
    auto const* const start = dynamic_cast<pelk::StartOp const*>(run_list[i]);
    // A start op is entered under its worker, so that a batch's last op is found whether it runs
    // in the background or in place.
    started_at[start ? &start->bundle().worker() : run_list[i]] = i;
  }
  std::unordered_map<Op const*, Op const*> const last_of_batch(op_pairs.begin(), op_pairs.end());
  std::vector<std::vector<Op*>> behind(run_list.size());
  for (size_t i = 0; i < run_list.size(); ++i) {
    // A wait can move back but not forward. For S1 W1 S2 W2 with 2 as the last of the batch, W1
    // goes from place 1 to place 2, and the list becomes S1 S2 W1 W2.
    size_t place = i;
    if (auto const* const wait = dynamic_cast<pelk::WaitOp const*>(run_list[i]);
        wait && wait->get_flag_word() & pelk::for_zel)
      if (auto const last = last_of_batch.find(&wait->bundle().worker()); last != last_of_batch.end())
        if (auto const start = started_at.find(last->second); start != started_at.end())
          place = std::max(place, start->second);
    behind[place].push_back(run_list[i]);
  }
  run_list.clear();
  for (std::vector<Op*>& ops : behind) {
    // Waits moved to this place came from earlier ones and were added before its own op. The
    // rotation puts that op in front, so they follow the start they wait for. A place whose wait
    // has moved away is empty.
    std::ranges::rotate(ops, ops.end() - (ops.empty() ? 0 : 1));  // its own op has come last
    run_list.insert(run_list.end(), ops.begin(), ops.end());
  }
}
