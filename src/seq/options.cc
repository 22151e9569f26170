/*
 * Turns the graph's settings into the sequencer's. Words are looked up in constant tables that
 * pair each with an enum value, a flag or a sorting function, and ratios become limits in bytes.
 * The algorithm is read first, since pinning, the removal of in-place ops and perturbation may
 * depend on it.
 */
#include "src/seq/options.h"

#include <cmath>

namespace {

template <class T> struct Word {
  char const* text;
  T value;
};

constexpr Word<SequencerOptions::Algorithm> algorithms[] = {
    {"topo", SequencerOptions::topo},
    {"df_topo", SequencerOptions::df_topo},
    {"layer", SequencerOptions::layer},
    {"fast_greedy", SequencerOptions::fast_greedy},
    {"maximal_greedy", SequencerOptions::maximal_greedy},
    {"maximal_step1_greedy", SequencerOptions::maximal_step1_greedy},
    {"maximal_perturbed_greedy", SequencerOptions::maximal_perturbed_greedy},
    {"greedy", SequencerOptions::greedy},
    {"pinned_greedy", SequencerOptions::pinned_greedy},
    {"dp", SequencerOptions::dp},
    {"dp_use_heuristic", SequencerOptions::dp_use_heuristic},
    {"dp_pin", SequencerOptions::dp_pin},
    {"por_maximal", SequencerOptions::por_maximal},
    {"por_maximal_step1", SequencerOptions::por_maximal_step1},
    {"por_maximal_perturbed", SequencerOptions::por_maximal_perturbed},
    {"por_dp", SequencerOptions::por_dp},
    {"por_dp_low_bw", SequencerOptions::por_dp_low_bw},
};
constexpr Word<SequencerOptions::SpillMode> spill_modes[] = {
    {"spill_all", SequencerOptions::spill_all},     {"spill_lru", SequencerOptions::spill_lru},
    {"spill_mru", SequencerOptions::spill_mru},     {"spill_furthest", SequencerOptions::spill_furthest},
    {"spill_stcut", SequencerOptions::spill_stcut},
};
// Only the two words that end in yesbrk let groups be broken; noast_yeschk counts as a no.
constexpr Word<bool> group_breaks[] = {
    {"noast_nobrk", false}, {"yesast_nobrk", false}, {"noast_yeschk", false},
    {"noast_yesbrk", true}, {"yesast_yesbrk", true},
};
constexpr Word<bool> pin_modes[] = {{"no_pin", false}, {"opp_pin", true}};
// Serves both op_sort and dp_op_sort, so the two take the same words.
constexpr Word<OpSort> op_sorts[] = {
    {"no_sort", no_sort<DPOpNode>},
    {"name", sort_nodes_by_name<DPOpNode>},
    {"name_int", sort_nodes_by_name_int},
    {"offset_then_group", sort_nodes_offset_then_group},
    {"group_then_offset", sort_nodes_group_then_offset},
    {"overlap_all", sort_nodes_overlap_all},
    {"overlap", sort_nodes_overlap},
    {"group_then_overlap", sort_nodes_group_then_overlap},
};
constexpr Word<bool> subgraph_sorts[] = {{"no_sort", false}, {"name", true}};

// An unknown word changes nothing.
template <class T, size_t n> void read(T& setting, std::string const& text, Word<T> const (&words)[n]) {
  for (Word<T> const& word : words)
    if (text == word.text) setting = word.value;
}

// Casting a double that uint32_t can't hold is undefined, so the result is kept between 0 and the
// highest number. Half of 4 MiB gives 2097152; twice 3 GiB becomes 4294967295. A ratio above 1 may
// give more than `bytes`.
uint32_t share(double ratio, uint32_t bytes) {
  double const product = ratio * bytes;
  if (product <= 0) return 0;
  return product < 0x1p32 ? uint32_t(product) : ~0u;  // also where it is no number
}

}  // namespace

void SequencerOptions::apply_graph_options(GraphOptions const& g, uint32_t size) {
  read(algorithm, g.df_subsequencer, algorithms);
  // Looks at the algorithm when called, so it is of use only once that has been read.
  auto const one_of = [this](auto... a) { return ((algorithm == a) || ...); };
  read(spill_mode, g.df_spill_mode, spill_modes);
  read(break_groups, g.df_group_break_mode, group_breaks);
  read(opportunistic_pin, g.df_pin_mode, pin_modes);
  // For these two the algorithm overrules df_pin_mode: por_dp turns pinning off, por_dp_low_bw
  // turns it on. Done before the read, this could be undone by it.
  if (one_of(por_dp, por_dp_low_bw)) opportunistic_pin = algorithm == por_dp_low_bw;
  read(op_sort, g.df_op_sort_mode, op_sorts);
  read(dp_op_sort, g.df_dp_op_sort_mode, op_sorts);
  read(sort_subgraphs_by_name, g.df_generic_sort_mode, subgraph_sorts);
  ddr_group_break = g.df_ddr_group_break;
  debug = g.df_debug;

  parallelism = {g.df_parallelism_enable, g.df_parallelism_num_kro, g.df_parallelism_num_zel,
                 g.df_parallelism_num_other, g.df_parallelism_update_lifetimes};
  sv_parallelism = {g.df_sv_parallelism_enable, g.df_sv_parallelism_num_kro, g.df_sv_parallelism_num_zel,
                    g.df_sv_parallelism_num_other, g.df_sv_parallelism_update_lifetimes};

  tcm_size = size;
  tcm_limit = share(g.df_max_tcm_ratio, size);
  sv_tcm_limit = share(g.df_sv_max_tcm_ratio, size);
  ddr_limit = share(g.df_max_ddr_ratio, g.largest_memory_alloc_size);

  // 0, 1 and 2 are taken as values of the enum; a higher number leaves the choice to the
  // algorithm. Then dp keeps its in-place ops, while dp_pin has them removed late.
  if (g.df_remove_inplace <= remove_late)
    remove_inplace = RemoveInplace(g.df_remove_inplace);
  else
    remove_inplace = one_of(maximal_step1_greedy, maximal_perturbed_greedy, dp_use_heuristic, dp_pin,
                            por_maximal_step1, por_maximal_perturbed, por_dp, por_dp_low_bw)
                         ? remove_late
                         : keep_inplace;
  inplace_termination_ratio = g.df_inplace_termination_ratio;
  combined_flow = g.combined_df_stcut_flow;
  global_sort = g.df_global_sort;
  // A number above 1 leaves this open for precompute_sort() to decide. Without the reset, the
  // choice of an earlier call would remain.
  precompute.reset();
  if (g.df_precompute_sort <= 1) precompute = g.df_precompute_sort;
  dp_largest_branch_first = g.df_dp_largest_branch_first;
  max_greedy_perturb = g.df_max_greedy_perturb;
  // For these two 0 becomes 7; for others it stays 0.
  if (max_greedy_perturb == 0 && one_of(maximal_perturbed_greedy, por_maximal_perturbed))
    max_greedy_perturb = 7;
}
