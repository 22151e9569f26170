// The settings of a graph. They have names and take text, and there is no other configuration:
//
//   graph->options.set_option("graphviz_after", "after.dot");   before prepare()
//
// The defaults are meant to stay: those of the first two groups tell you something, those of the others trade
// the time of a preparation for that of its runs, or serve experiments.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

struct GraphOptions {
  // How much a preparation tries: 0 is quick, 2 finds the fastest order. It decides the others where they are
  // left open: see resolve_level_defaults.
  int32_t O = 2;
  std::string initial_sequencer;
  std::string df_subsequencer;
  std::string allocator_version;
  uint32_t combined_df_stcut_flow = ~0u;
  uint32_t sched_perf_range_limit = ~0u;

  // Looking inside. File names: "--" is standard output.
  std::string graphviz_before;             // a picture of the network as the client gave it: dot -Tsvg
  std::string graphviz_after;              // ... and after rewriting
  bool graphviz_const = false;             // with the constants
  std::string graph_by_dependency_pprint;  // both as text, into files whose names begin so
  std::string python_out;                  // the network after each step, as Python data
  bool python_detail = false;              // ... with the ops and their tensors
  bool op_debug = false;                   // each run writes the outputs of every op,
  std::string op_debug_dumpdir;            // here
  bool nn_debug_graphs = false;            // the phases of the rewriting, in one file
  std::string nn_debug_tensors;            // and the outputs of which ops: see NnDebugDumper
  bool collect_timing = false;  // Graph::phases then tells how long each step of the preparation took
  bool skip_optimize = false;   // no rewriting, for graphs that are made of the library's own ops
  bool quantize_graph = false;  // not used, like the next two
  std::string serialize_out;
  std::string serialize_in;

  // Rewriting and execution. vtcm_mb is the fast memory that the network may take, in MB: a stored network
  // wants as much wherever it runs.
  uint32_t init_cache_clean = 0;
  bool fold_relu_flag = true;
  bool kro_short_conv_flag = true;
  bool perf_hysteresis = true;
  // Where both are left open, the preparation chooses the blocks that suit the graph's images.
  std::optional<bool> disable_wide_croutons, disable_tall_croutons;
  uint32_t tile_height = 8;
  uint32_t execution_priority = 192;  // not used
  uint32_t vtcm_mb = 4;
  bool vtcm_useall = true;  // not used
  uint32_t largest_memory_alloc_size = 1073741824;

  // The cut scheduler, where initial_sequencer is "stcut": how long it looks for an order that needs little
  // fast memory. Lists hold a value for each iteration, separated by commas.
  uint32_t sched_regions = 200;
  uint32_t sched_timeout = 1200000;
  uint32_t sched_full_retries = 3;
  bool sched_afterburner = true;
  uint32_t sched_outer_timeout = 3600000;
  bool sched_abort_on_mistake = false;
  double sched_fast_threshold_ratio = 0.75;
  double sched_threshold_ratio = 0.75;
  std::string sched_threshold_reduction_list = "0.15,0.15,0.15,0.15";
  bool sched_early_out = true;
  bool sched_hint_depthwise = false;
  bool sched_delay_dma = true;
  double sched_lower_threshold_ratio = 0.75;
  uint32_t sched_random_cut_removal = 0;
  uint32_t sched_random_pick_ratio64 = 0;
  bool sched_discard_bad_scoring_cuts = false;
  uint32_t sched_debug = 1;
  std::string sched_regions_list = "200,400,200";
  std::string sched_timeout_list;
  std::string sched_threshold_ratio_list;
  std::string sched_early_out_list;
  std::string sched_hint_depthwise_list;
  std::string sched_random_pick_ratio64_list;

  // The dynamic-programming sequencer, where it is "df": how ops are grouped, and how much of the fast memory
  // an order may fill. df_debug writes tables of that.
  std::string df_spill_mode = "spill_furthest";
  std::string df_group_break_mode = "noast_yesbrk";
  bool df_ddr_group_break = true;
  std::string df_pin_mode = "no_pin";
  std::string df_op_sort_mode = "name";
  std::string df_dp_op_sort_mode = "overlap";
  std::string df_generic_sort_mode = "name";
  bool df_parallelism_enable = false;
  uint32_t df_parallelism_num_kro = 4;
  uint32_t df_parallelism_num_zel = 8;
  uint32_t df_parallelism_num_other = 8;
  bool df_parallelism_update_lifetimes = false;
  bool df_sv_parallelism_enable = true;
  uint32_t df_sv_parallelism_num_kro = 4;
  uint32_t df_sv_parallelism_num_zel = 8;
  uint32_t df_sv_parallelism_num_other = 8;
  bool df_sv_parallelism_update_lifetimes = false;
  double df_sv_max_tcm_ratio = 0.97;
  double df_max_tcm_ratio = 0.9375;
  std::string df_tcm_reduction_list = "0.0375,0.05,0.1,0.15";
  double df_max_ddr_ratio = 1.0;
  bool df_debug = false;
  uint32_t df_remove_inplace = ~0u;
  double df_inplace_termination_ratio = 0.0;
  bool df_global_sort = false;
  uint32_t df_precompute_sort = ~0u;
  bool df_dp_largest_branch_first = false;
  bool df_dp_early_exit = true;  // not used: the search has nothing to leave out
  uint32_t df_max_greedy_perturb = 0;
  uint32_t seq_select_confidence_threshold = 0;

  // Memory planning, and what follows it.
  bool allocator_bestfit = true;
  double allocator_lifetime_extension_tcm_threshold = 3.0;
  bool remove_null_exec = true;
  bool relaxed_precision_flag = false;  // for rules of packages: none of the library's own asks for it
  bool enable_dlbc = false;

  // 0, or -1 for an unknown name. Numbers are read as far as they go; a bool is true for any but 0.
  int set_option(char const* name, char const* value);
  // Fills in what depends on the level and was left open.
  void resolve_level_defaults();
};
