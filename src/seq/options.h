// The sequencer's own settings, worked out from the graph's.
#pragma once
#include "include/graph_options.h"
#include "src/seq/orderings.h"

// How many ops of a kind may stand side by side.
struct ParallelismOptions {
  bool enable;
  uint32_t num_kro, num_zel, num_other;
  bool update_lifetimes;  // memory is held for as long as its whole batch runs
};

struct SequencerOptions {
  enum Algorithm : uint8_t {
    topo,
    df_topo,
    layer,
    fast_greedy,
    maximal_greedy,
    maximal_step1_greedy,
    maximal_perturbed_greedy,
    greedy,
    pinned_greedy,
    dp,
    dp_use_heuristic,
    dp_pin,
    // These first try a plain order, which most graphs can do with.
    por_maximal,
    por_maximal_step1,
    por_maximal_perturbed,
    por_dp,
    por_dp_low_bw
  };
  enum SpillMode : uint8_t { spill_all, spill_lru, spill_mru, spill_furthest, spill_stcut };
  enum RemoveInplace : uint8_t { keep_inplace, remove_early, remove_late };

  Algorithm algorithm = por_maximal;
  SpillMode spill_mode = spill_furthest;
  bool break_groups = true;     // that need more fast memory than tcm_limit,
  bool ddr_group_break = true;  // or whose data needs more main memory than ddr_limit
  bool opportunistic_pin = false;
  bool debug = false;  // writes files
  uint32_t tcm_size = 4 << 20;
  uint32_t tcm_limit = tcm_size;     // that any plan keeps to,
  uint32_t sv_tcm_limit = tcm_size;  // and that a plain order may use
  uint32_t ddr_limit = 1 << 30;
  OpSort op_sort = sort_nodes_by_name<DPOpNode>;
  OpSort dp_op_sort = sort_nodes_overlap;  // in its place, for dp, dp_use_heuristic and dp_pin
  bool sort_subgraphs_by_name = true;
  ParallelismOptions parallelism = {false, 4, 8, 8, false};
  ParallelismOptions sv_parallelism = {true, 4, 8, 8, false};  // for a plain order
  RemoveInplace remove_inplace = keep_inplace;
  double inplace_termination_ratio = 0;
  uint32_t combined_flow = 0;      // 1: the graph's profile may decide for the cut scheduler
  bool global_sort = false;        // groups keep their ops in one order of the whole graph
  std::optional<bool> precompute;  // see precompute_sort()
  bool dp_largest_branch_first = false;
  uint32_t max_greedy_perturb = 0;

  // Unknown words leave a setting as it is.
  void apply_graph_options(GraphOptions const&, uint32_t tcm_size);

  bool partitions() const { return algorithm == dp || algorithm == dp_use_heuristic || algorithm == dp_pin; }
  OpSort group_sort() const { return partitions() ? dp_op_sort : op_sort; }
  // Whether the ops of a group get their places once, and not whenever something is tried with them. Left
  // open, those do that are sorted by what they read, since that takes long.
  bool precompute_sort() const {
    OpSort const sort = algorithm == dp ? op_sort : group_sort();
    return precompute.value_or(sort == sort_nodes_overlap || sort == sort_nodes_overlap_all);
  }
};
