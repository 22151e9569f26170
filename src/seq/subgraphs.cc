/*
 * Turns groups of ops into runs, and the runs into one order of ops with marks on the edges whose
 * data leaves the fast memory. sequence_by_groups() builds the groups, has the chosen algorithm
 * divide them, numbers the ops by run and derives the spilled edges from these numbers. Then each
 * run is ordered and appended, and data for the next run is pinned if the options ask for it.
 */
#include "src/seq/subgraphs.h"

#include <unordered_map>

#include "include/graph.h"
#include "src/seq/graph_json.h"
#include "src/seq/group_report.h"
#include "src/seq/spill_policy.h"

DPOrder ops_of(GroupRun const& run) {
  DPOrder ops;
  for (DPGroupNode const* const g : run) ops.insert(ops.end(), g->members.begin(), g->members.end());
  std::ranges::sort(ops, by_index());
  return ops;
}

namespace {

struct DPSubgraphNode : DPNode<DPSubgraphNode> {
  // The base is set up first, so r[0] is read before r is moved from. A run must have at least one
  // group.
  explicit DPSubgraphNode(GroupRun r) : DPNode(r[0]->number), run(std::move(r)) {}
  GroupRun run;
};

DPGraph<DPSubgraphNode> connected(std::vector<GroupRun> const& runs) {
  DPGraph<DPSubgraphNode> subgraphs;
  std::unordered_map<DPGroupNode const*, DPSubgraphNode*> place;
  for (GroupRun const& run : runs) {
    DPSubgraphNode& s = subgraphs.add(std::make_unique<DPSubgraphNode>(run));
    for (DPGroupNode const* const g : run) place[g] = &s;
  }
  // This needs a second pass with `place` complete, as a reader may be in a run further on in the
  // list.
  for (auto const& s : subgraphs.nodes())
    for (DPGroupNode const* const g : s->run)
      for (auto const& [reader, edge] : g->successors)
        if (place.at(reader) != s.get()) s->add_successor(*place.at(reader));
  return subgraphs;
}

// Runs that don't depend on each other get into the order that the options ask for.
std::vector<GroupRun> sorted(std::vector<GroupRun> const& runs, SequencerOptions const& options) {
  DPGraph<DPSubgraphNode> const subgraphs = connected(runs);
  std::vector<GroupRun> result;
  for (DPSubgraphNode* const s : topo_order<DPSubgraphNode>(
           subgraphs,
           options.sort_subgraphs_by_name ? sort_nodes_by_name<DPSubgraphNode> : no_sort<DPSubgraphNode>))
    result.push_back(std::move(s->run));
  return result;
}

void write_groups(DPGraph<DPGroupNode> const& groups) {
  write_dp_json(groups, "dp_group_graph.json", [](std::ostream& file, DPGroupNode const& g) {
    file << ", \"sub_index\": " << g.sub_index << ", \"split_index\": " << g.split_index;
    write_indices(file, "ops", g.members);
  });
}
void write_subgraphs(std::vector<GroupRun> const& runs) {
  write_dp_json(connected(runs), "dp_subgraph_graph.json",
                [](std::ostream& file, DPSubgraphNode const& s) { write_indices(file, "groups", s.run); });
}

void number_ops(std::vector<GroupRun> const& runs) {
  for (uint32_t i = 0; i < runs.size(); ++i)
    for (DPGroupNode const* const g : runs[i])
      for (DPOpNode* const n : g->members) n->subgraph_index = i;
}

// Data that passes from run to run is spilled, if it can be: all of it, or what has been marked before.
void mark_spilled_edges(DPOpGraph& g, bool only_marked) {
  for (auto const& n : g.nodes()) {
    bool const spillable = tcm_outputs_spillable(*n, *g.graph.allocator);
    for (auto const& [reader, edge] : n->successors) {
      // Sources belong to no run, so their data counts as passing whatever number they hold.
      bool const passes = n->is_source || reader->subgraph_index != n->subgraph_index;
      // Readers in the same run share an id and with it one fill: those in runs 0 and 2 get 1 and
      // 3. Id 0 stays free for no fill.
      if (spillable && passes && (edge->spilled || !only_marked))
        edge->spill(reader->subgraph_index + 1);
      else
        edge->keep();
    }
  }
}

}  // namespace

BatchedOrder sequence_by_groups(DPOpGraph& g, SequencerOptions const& options) {
  using Options = SequencerOptions;
  OpSetOrder order_of(g, options);
  DPGraph<DPGroupNode> const groups = build_groups(g, options, order_of);
  constexpr size_t most_in_any_order = 63;
  if (options.algorithm == Options::dp && groups.nodes().size() > most_in_any_order) {
    // That keeps the ops of a group in one order too, so there may be other groups.
    Options in_one_order = options;
    in_one_order.algorithm = Options::dp_use_heuristic;
    // The algorithm is no longer dp, so this goes one level deep at most.
    return sequence_by_groups(g, in_one_order);
  }
  if (options.debug) write_groups(groups);
  std::vector<GroupRun> runs;
  switch (options.algorithm) {
    case Options::layer:
      for (auto const& group : groups.nodes()) runs.push_back({group.get()});
      runs = sorted(runs, options);
      break;
    case Options::pinned_greedy:
      runs = sorted(pinned_greedy_runs(g, groups, order_of, options), options);
      break;
    case Options::dp:
    case Options::dp_use_heuristic:
    case Options::dp_pin:
      // These runs come back in order already, so they aren't sorted like the others.
      runs = partition(groups, g.end_index(), order_of, options);
      break;
    default:
      runs = sorted(greedy_runs(groups, order_of, options), options);
  }
  // mark_spilled_edges() and opportunistic_pin() go by these numbers, so the runs must be in their
  // final order here.
  number_ops(runs);
  mark_spilled_edges(g, options.algorithm == Options::pinned_greedy);
  if (options.debug) {
    write_subgraphs(runs);
    write_group_reports(g, groups, runs, order_of, options.partitions());
  }
  BatchedOrder all;
  for (GroupRun const& run : runs) {
    BatchedOrder part = order_of(ops_of(run));
    all.order.insert(all.order.end(), part.order.begin(), part.order.end());
    all.batch_ends.merge(part.batch_ends);
  }
  // Pinning changes marks only now, so the reports and the order above rest on the marks as
  // mark_spilled_edges() left them.
  if (options.opportunistic_pin || options.algorithm == Options::dp_pin)
    opportunistic_pin(runs, order_of, options);
  return all;
}

void opportunistic_pin(std::vector<GroupRun> const& runs, OpSetOrder const& order_of,
                       SequencerOptions const& options) {
  bool data_comes_in = true;
  for (GroupRun const& run : runs) {
    DPOrder const ops = ops_of(run);
    bool stays = false;
    // Only edges to the very next run are unmarked, before room is checked: from run 2, data for
    // run 3 may stay, while data for run 4 remains spilled.
    for (DPOpNode* const n : ops)
      for (auto const& [reader, edge] : n->successors)
        if (edge->spilled && reader->subgraph_index == n->subgraph_index + 1) {
          edge->spilled = false;
          edge->deferred = n->out_bytes;
          stays = true;
        }
    // A run that leaves nothing for the next still has to be looked at if the one before may have
    // left it something, since that takes up room here. The first run is looked at in either case.
    if (!stays && !data_comes_in) continue;
    BatchedOrder const ordered = order_of(ops, true, true);
    data_comes_in = fit_into_tcm(ordered.lifetimes, ops.size(), options.tcm_limit);
  }
}
