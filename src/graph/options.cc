/*
 * Turns options given as text into typed members of GraphOptions. set_option looks the name up in
 * a table whose entries hold pointers to members, and the type of the member picks the `assign`
 * that reads the text. resolve_level_defaults belongs after the last of these calls: it fills the
 * members that still carry their mark for "not set", some of them by `O`. Run earlier, it would go
 * by an `O` that may still change, and a second run would keep the first choice.
 */
#include <cstdlib>
#include <string_view>
#include <variant>

#include "include/graph_options.h"

namespace {

using Field =
    std::variant<int32_t GraphOptions::*, uint32_t GraphOptions::*, bool GraphOptions::*,
                 double GraphOptions::*, std::string GraphOptions::*, std::optional<bool> GraphOptions::*>;
// Ties a name to a member without needing an object: the object comes in only when set_option
// applies the pointer. The name is a view, so its characters have to outlive the table, as string
// literals do.
struct Option {
  std::string_view name;
  // The alternatives are distinct types, so the member's type settles which one is held. A member
  // of a further type needs an alternative in Field and an `assign` that takes it, or the code
  // won't compile.
  Field field;
};
// A member without an entry here can't be set by name. The order would matter only for a name
// listed twice, since the search stops at the first match.
Option const all_options[] = {
    {"O", &GraphOptions::O},
    {"initial_sequencer", &GraphOptions::initial_sequencer},
    {"df_subsequencer", &GraphOptions::df_subsequencer},
    {"allocator_version", &GraphOptions::allocator_version},
    {"combined_df_stcut_flow", &GraphOptions::combined_df_stcut_flow},
    {"sched_perf_range_limit", &GraphOptions::sched_perf_range_limit},
    {"op_debug", &GraphOptions::op_debug},
    {"op_debug_dumpdir", &GraphOptions::op_debug_dumpdir},
    {"quantize_graph", &GraphOptions::quantize_graph},
    {"skip_optimize", &GraphOptions::skip_optimize},
    {"graphviz_const", &GraphOptions::graphviz_const},
    {"graphviz_before", &GraphOptions::graphviz_before},
    {"graphviz_after", &GraphOptions::graphviz_after},
    {"python_out", &GraphOptions::python_out},
    {"python_detail", &GraphOptions::python_detail},
    {"serialize_out", &GraphOptions::serialize_out},
    {"serialize_in", &GraphOptions::serialize_in},
    {"nn_debug_graphs", &GraphOptions::nn_debug_graphs},
    {"nn_debug_tensors", &GraphOptions::nn_debug_tensors},
    {"graph_by_dependency_pprint", &GraphOptions::graph_by_dependency_pprint},
    {"collect_timing", &GraphOptions::collect_timing},
    {"init_cache_clean", &GraphOptions::init_cache_clean},
    {"fold_relu_flag", &GraphOptions::fold_relu_flag},
    {"kro_short_conv_flag", &GraphOptions::kro_short_conv_flag},
    {"perf_hysteresis", &GraphOptions::perf_hysteresis},
    {"disable_wide_croutons", &GraphOptions::disable_wide_croutons},
    {"disable_tall_croutons", &GraphOptions::disable_tall_croutons},
    {"tile_height", &GraphOptions::tile_height},
    {"execution_priority", &GraphOptions::execution_priority},
    {"vtcm_mb", &GraphOptions::vtcm_mb},
    {"vtcm_useall", &GraphOptions::vtcm_useall},
    {"largest_memory_alloc_size", &GraphOptions::largest_memory_alloc_size},
    {"sched_regions", &GraphOptions::sched_regions},
    {"sched_timeout", &GraphOptions::sched_timeout},
    {"sched_full_retries", &GraphOptions::sched_full_retries},
    {"sched_afterburner", &GraphOptions::sched_afterburner},
    {"sched_outer_timeout", &GraphOptions::sched_outer_timeout},
    {"sched_abort_on_mistake", &GraphOptions::sched_abort_on_mistake},
    {"sched_fast_threshold_ratio", &GraphOptions::sched_fast_threshold_ratio},
    {"sched_threshold_ratio", &GraphOptions::sched_threshold_ratio},
    {"sched_threshold_reduction_list", &GraphOptions::sched_threshold_reduction_list},
    {"sched_early_out", &GraphOptions::sched_early_out},
    {"sched_hint_depthwise", &GraphOptions::sched_hint_depthwise},
    {"sched_delay_dma", &GraphOptions::sched_delay_dma},
    {"sched_lower_threshold_ratio", &GraphOptions::sched_lower_threshold_ratio},
    {"sched_random_cut_removal", &GraphOptions::sched_random_cut_removal},
    {"sched_random_pick_ratio64", &GraphOptions::sched_random_pick_ratio64},
    {"sched_discard_bad_scoring_cuts", &GraphOptions::sched_discard_bad_scoring_cuts},
    {"sched_debug", &GraphOptions::sched_debug},
    {"sched_regions_list", &GraphOptions::sched_regions_list},
    {"sched_timeout_list", &GraphOptions::sched_timeout_list},
    {"sched_threshold_ratio_list", &GraphOptions::sched_threshold_ratio_list},
    {"sched_early_out_list", &GraphOptions::sched_early_out_list},
    {"sched_hint_depthwise_list", &GraphOptions::sched_hint_depthwise_list},
    {"sched_random_pick_ratio64_list", &GraphOptions::sched_random_pick_ratio64_list},
    {"df_spill_mode", &GraphOptions::df_spill_mode},
    {"df_group_break_mode", &GraphOptions::df_group_break_mode},
    {"df_ddr_group_break", &GraphOptions::df_ddr_group_break},
    {"df_pin_mode", &GraphOptions::df_pin_mode},
    {"df_op_sort_mode", &GraphOptions::df_op_sort_mode},
    {"df_dp_op_sort_mode", &GraphOptions::df_dp_op_sort_mode},
    {"df_generic_sort_mode", &GraphOptions::df_generic_sort_mode},
    {"df_parallelism_enable", &GraphOptions::df_parallelism_enable},
    {"df_parallelism_num_kro", &GraphOptions::df_parallelism_num_kro},
    {"df_parallelism_num_zel", &GraphOptions::df_parallelism_num_zel},
    {"df_parallelism_num_other", &GraphOptions::df_parallelism_num_other},
    {"df_parallelism_update_lifetimes", &GraphOptions::df_parallelism_update_lifetimes},
    {"df_sv_parallelism_enable", &GraphOptions::df_sv_parallelism_enable},
    {"df_sv_parallelism_num_kro", &GraphOptions::df_sv_parallelism_num_kro},
    {"df_sv_parallelism_num_zel", &GraphOptions::df_sv_parallelism_num_zel},
    {"df_sv_parallelism_num_other", &GraphOptions::df_sv_parallelism_num_other},
    {"df_sv_parallelism_update_lifetimes", &GraphOptions::df_sv_parallelism_update_lifetimes},
    {"df_sv_max_tcm_ratio", &GraphOptions::df_sv_max_tcm_ratio},
    {"df_max_tcm_ratio", &GraphOptions::df_max_tcm_ratio},
    {"df_tcm_reduction_list", &GraphOptions::df_tcm_reduction_list},
    {"df_max_ddr_ratio", &GraphOptions::df_max_ddr_ratio},
    {"df_debug", &GraphOptions::df_debug},
    {"df_remove_inplace", &GraphOptions::df_remove_inplace},
    {"df_inplace_termination_ratio", &GraphOptions::df_inplace_termination_ratio},
    {"df_global_sort", &GraphOptions::df_global_sort},
    {"df_precompute_sort", &GraphOptions::df_precompute_sort},
    {"df_dp_largest_branch_first", &GraphOptions::df_dp_largest_branch_first},
    {"df_dp_early_exit", &GraphOptions::df_dp_early_exit},
    {"df_max_greedy_perturb", &GraphOptions::df_max_greedy_perturb},
    {"seq_select_confidence_threshold", &GraphOptions::seq_select_confidence_threshold},
    {"allocator_bestfit", &GraphOptions::allocator_bestfit},
    {"allocator_lifetime_extension_tcm_threshold", &GraphOptions::allocator_lifetime_extension_tcm_threshold},
    {"remove_null_exec", &GraphOptions::remove_null_exec},
    {"relaxed_precision_flag", &GraphOptions::relaxed_precision_flag},
    {"enable_dlbc", &GraphOptions::enable_dlbc},
};

// The test is made on all 64 bits: "4294967296" is true here, though a 32-bit option would get 0
// from it. Words don't count: "true" has no digits, reads as 0 and so gives false.
void assign(bool& to, char const* text) { to = std::strtoull(text, nullptr, 0) != 0; }
// The optional holds a value from emplace() on, so "0" leaves it set to false, which is not the
// same as never set. emplace() returns a bool&, and the overload for that has to be declared
// before this line.
void assign(std::optional<bool>& to, char const* text) { assign(to.emplace(), text); }
void assign(double& to, char const* text) { to = std::strtod(text, nullptr); }
void assign(std::string& to, char const* text) { to = text; }
// Serves the signed and the unsigned 32-bit members. Base 0 lets the prefix decide: "0x10" gives
// 16, "010" gives 8, "10" gives 10. strtoull accepts a minus sign and wraps, so "-1" ends as -1 or
// ~0u. Higher bits are cut off: "4294967297" gives 1.
template <class I> void assign(I& to, char const* text) { to = I(std::strtoull(text, nullptr, 0)); }

}  // namespace

// The result tells only whether the name is known: 0 if so, whatever the text held, and -1 if not,
// with nothing changed. Names must match in full, including case. Both arguments must be
// terminated strings.
int GraphOptions::set_option(char const* name, char const* value) {
  for (Option const& o : all_options)
    if (o.name == name) {
      // The generic lambda is compiled for each alternative of Field, so `this->*field` has the
      // member's own type and overload resolution can choose.
      std::visit([&](auto field) { assign(this->*field, value); }, o.field);
      return 0;
    }
  return -1;
}

// Values that were set stay as they are. With nothing set, `O` = 1 gives "por_maximal_perturbed",
// "reserving" and 0, and `O` = 2 gives "por_dp", "reserving" and 1.
void GraphOptions::resolve_level_defaults() {
  if (initial_sequencer.empty()) initial_sequencer = "df";
  if (df_subsequencer.empty()) df_subsequencer = O > 1 ? "por_dp" : "por_maximal_perturbed";
  // Graph::allocate_for_reschedule compares this string and returns an error for one it doesn't
  // know. It also takes "1", for best fit, which no level chooses.
  if (allocator_version.empty()) allocator_version = O > 0 ? "reserving" : "simple";
  // An integer option given as "-1" holds this same ~0u, and so gets the default too.
  if (combined_df_stcut_flow == ~0u) combined_df_stcut_flow = O > 1;
  if (sched_perf_range_limit == ~0u) sched_perf_range_limit = 96;
}
