// The way to an order: the fast schedule, or else several searches for cuts, of which the best one counts.
#include "src/st_cut.h"

#include <string>

#include "include/graph.h"
#include "include/log.h"
#include "src/st_cut_regions.h"

namespace st_cut {

namespace {

// What the search with a number uses instead of the option, if the list is so long.
Nodes numbers(std::string const& list, uint32_t most) {
  // Empty entries are skipped and hold no place: "3,,5" gives 3 to the first search and 5 to the
  // second. Text that is no number makes std::stoul throw.
  Nodes all;
  for (size_t end, at = 0; at < list.size() && all.size() < most; at = end + 1) {
    end = std::min(list.find(',', at), list.size());
    if (end == at) continue;
    int64_t const n = int64_t(std::stoul(list.substr(at, end - at)));
    if (std::max(n, -n) > int64_t(~0u)) throw std::out_of_range("stoul");
    all.push_back(uint32_t(n));
  }
  return all;
}

// In edges that a search may look at.
uint64_t work_budget(uint32_t timeout, uint32_t nodes) {
  // The allowance shrinks with the size of the network and stops at 0. With a timeout of 0, 1000
  // nodes get about 94 million edges, and from 5661 nodes on there are none. Since edges are
  // counted and not time, a search ends at the same point however fast the machine is.
  return uint64_t(
      std::max<int64_t>(0, whole((timeout * 1e6 + 3e9 - 530000. * nodes) / (0.00031 * nodes + 26))));
}

struct Peak {
  int64_t most = 0, total = 0;
};
// Changes of 5, 3, -6 and 2 give 5, 8, 2 and 4 in use, so `most` is 8 and `total` is 19.
Peak live_memory(Network const& n, Nodes const& order) {
  Peak p;
  int64_t live = 0;
  for (uint32_t const x : order) {
    live += n.deltas[x];
    p.most = std::max(p.most, live), p.total += live;
  }
  return p;
}

bool is_valid(Network const& n, Nodes const& order) {
  // The inverse of the order, so that each edge takes just two lookups. Edges that leave the
  // source or enter the sink don't bind the order.
  Nodes place(n.size());
  for (uint32_t i = 0; i < order.size(); ++i) place[order[i]] = i;
  return std::none_of(n.edges.begin(), n.edges.end(), [&](Edge const& e) {
    return e.from != n.source && e.to != n.sink && place[e.from] >= place[e.to];
  });
}

// `peaks` and `cycles` have one entry for each search that ran to its end, while `effort` adds up
// over all of them.
struct Searches {
  Effort effort;
  std::vector<int64_t> peaks;  // of what each one found
  std::vector<uint64_t> cycles;
};

// Each search starts from the same order, with other random numbers and other options. The order then is the
// best that was seen. 12 where one is not valid and that is not to be tolerated.
GraphStatus search(Graph const& graph, Network const& network, Nodes& order, uint64_t& next_id,
                   Searches& all) {
  GraphOptions const& o = graph.options;
  uint32_t const most = uint32_t(std::max(int32_t(o.sched_full_retries), 0));
  Nodes const regions = numbers(o.sched_regions_list, most), timeouts = numbers(o.sched_timeout_list, most),
              thresholds = numbers(o.sched_threshold_ratio_list, most),
              early_outs = numbers(o.sched_early_out_list, most),
              picks = numbers(o.sched_random_pick_ratio64_list, most);
  numbers(o.sched_hint_depthwise_list, most);  // changes nothing, but has to be a list
  auto const of = [](Nodes const& list, uint32_t k, auto option) {
    // Searches beyond the end of a list use the common option. The cast gives the entry the
    // option's own type.
    return k < list.size() ? decltype(option)(list[k]) : option;
  };

  int64_t best = live_memory(network, order).most;
  // A peak counts units of 2048 bytes. With a memory of 8388608 bytes and a ratio of 0.5, peaks up
  // to 2048 fit.
  auto const fits = [&](int64_t peak, double ratio) { return peak * 2048 <= whole(graph.vtcm.size * ratio); };
  // No search is needed if the order is good enough as it came.
  if (fits(best, o.sched_lower_threshold_ratio)) return 0;
  Nodes const start = order;
  // Built once, since every search starts from `start`, which therefore must stay as it is while
  // `order` changes.
  CutGraph const cuts(network, start);
  for (uint32_t k = 0; k < most; ++k) {
    uint64_t const began = drel_cycle_counter();
    SearchOptions const options = {
        .regions = of(regions, k, o.sched_regions),
        .threshold_ratio = of(thresholds, k, o.sched_threshold_ratio),
        .random_pick_ratio64 = of(picks, k, o.sched_random_pick_ratio64),
        .random_cut_removal = o.sched_random_cut_removal,
        .discard_bad_scoring_cuts = o.sched_discard_bad_scoring_cuts,
        .afterburner = o.sched_afterburner,
    };
    uint64_t const budget = work_budget(of(timeouts, k, o.sched_timeout), network.size());
    Nodes found = cut_schedule(cuts, options, graph.vtcm.size, k + 1, budget, all.effort, next_id);
    // The search numbers nodes from 1 by their place in `start`; this turns them back into nodes
    // of the network.
    for (uint32_t& x : found) x = start[x - 1];
    if (!is_valid(network, found)) {
      // The search then counts as one that found nothing better, and the next one goes on with
      // another seed.
      found = start;
      log_line("tarsine/src/st_cut:1122:WARN: Bad Schedule Detected (seed=%u)\n", k + 1);
      if (o.sched_abort_on_mistake) return 12;
    }
    int64_t const peak = live_memory(network, found).most;
    all.peaks.push_back(peak), all.cycles.push_back(drel_cycle_counter() - began);
    // Only a lower peak replaces the order, so among equals the earliest stays. `found` is empty
    // afterwards, which is why its peak was taken before.
    if (peak < best) best = peak, order = std::move(found);
    if (fits(peak, o.sched_threshold_ratio) && of(early_outs, k, o.sched_early_out)) break;
    // Looked at after a search, so at least one runs if any are asked for, and the last may go
    // past the outer limit.
    if (all.effort.work > work_budget(o.sched_outer_timeout, network.size())) break;
  }
  return 0;
}

// A line with as many of the numbers as find room. Returns how many that are.
template <class T> size_t log_list(char const* format, std::string line, std::vector<T> const& numbers) {
  constexpr size_t room = 2048;
  size_t n = 0;
  // The last number may run past the room and is cut off in the log, but it still counts as shown.
  for (; n < numbers.size() && line.size() < room; ++n) line += std::to_string(numbers[n]) + ',';
  log_line(format, line.substr(0, room - 1).c_str());
  return n;
}

void log_statistics(GraphOptions const& o, Searches const& all, Peak taken, uint64_t cycles) {
  using count = unsigned long long;
  log_line(
      "tarsine/src/st_cut:1177:SCHED_OPTIONS: OT=%d IT=%d Rg=%d Rt=%d AB=%d AM=%d EO=%d HD=%d DD=%d TR=%f "
      "LT=%f "
      "RC=%d RP=%d DB=%d\n",
      int(o.sched_outer_timeout), int(o.sched_timeout), int(o.sched_regions), int(o.sched_full_retries),
      o.sched_afterburner, o.sched_abort_on_mistake, o.sched_early_out, o.sched_hint_depthwise,
      o.sched_delay_dma, o.sched_threshold_ratio, o.sched_lower_threshold_ratio,
      int(o.sched_random_cut_removal), int(o.sched_random_pick_ratio64), o.sched_discard_bad_scoring_cuts);
  log_line("tarsine/src/st_cut:1179:SCHED_GRAINS_CUT: %llu\n", count(all.effort.cut_cycles));
  log_line("tarsine/src/st_cut:1181:SCHED_GRAINS_FLOW: %llu\n", count(all.effort.flow_cycles));
  log_line("tarsine/src/st_cut:1183:SCHED_GRAINS_RELEVEL: %llu\n", count(all.effort.relevel_cycles));
  log_line("tarsine/src/st_cut:1192:SCHED_ITERS: %zu\n", all.peaks.size());
  size_t const shown = log_list("tarsine/src/st_cut:1206:%s\n", "SCHED_FLOWS: ", all.peaks);
  // Narrowed to 32 bits, so longer counts show only their low part.
  log_list("tarsine/src/st_cut:1219:%s\n", "SCHED_CYCLES: ", Nodes(all.cycles.begin(), all.cycles.end()));
  int64_t best = uncuttable;
  // Covers just the peaks that the line above had room for. Without any search it stays
  // `uncuttable`.
  for (size_t i = 0; i < shown; ++i) best = std::min(best, all.peaks[i]);
  log_line("tarsine/src/st_cut:1220:SCHED_TAKEN_TOTALFLOW: %llu\n", count(taken.total));
  log_line("tarsine/src/st_cut:1221:SCHED_TAKEN_PEAKFLOW: %llu\n", count(taken.most));
  log_line("tarsine/src/st_cut:1222:SCHED_BESTFLOW: %llu\n", count(best));
  log_line("tarsine/src/st_cut:1223:SCHED_TOTALCYC: %u\n", uint32_t(cycles));
}

}  // namespace
}  // namespace st_cut

GraphStatus Graph::schedule_for_alloc(std::map<uint64_t, OpPtr> const& op_map, std::vector<uint64_t>& order,
                                      uint64_t& next_id) {
  using namespace st_cut;
  Ops const ops(op_map);
  // If the fast way succeeds, `order` is complete and no network is built.
  if (try_stupid_fast(*this, ops, order)) return 0;

  uint64_t const start = drel_cycle_counter();
  Network const network(*this, ops);
  next_id += 2;
  Searches searches;
  Nodes nodes = topological_presort(network);
  if (nodes.empty()) {
    // Without a presorted order there is nothing to start a search from, so this one is taken as
    // it is.
    nodes = network.early_order;
  } else {
    if (options.sched_delay_dma) delay_dma_nodes(ops, nodes);
    if (GraphStatus const status = search(*this, network, nodes, next_id, searches)) return status;
    // Once more, because the searches may have moved these nodes again. The logged peak is taken
    // after this step and can differ from the best one found.
    if (options.sched_delay_dma) delay_dma_nodes(ops, nodes);
  }
  // Not touched before this point by the searches, which work on `nodes`, so a failed search
  // leaves it alone.
  order.clear();
  // The network also has nodes that stand for no op; they have no place in the result.
  for (uint32_t const x : nodes)
    if (network.is_op(x)) order.push_back(ops.ids[x]);
  if (options.sched_debug)
    log_statistics(options, searches, live_memory(network, nodes), drel_cycle_counter() - start);
  return 0;
}
