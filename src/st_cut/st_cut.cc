// The way to an order: the fast schedule, or else several searches for cuts, of which the best one counts.
#include "src/st_cut/st_cut.h"

#include <string>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "src/st_cut/regions.h"

namespace st_cut {

namespace {

// What an option is for each search: an item of a list as far as that goes, and then the option itself.
template <class T> class PerSearch {
 public:
  // Empty items take no place in the list: with "3,,5" the first search gets 3, the second 5 and
  // the third the option. What stands behind the last search's item is not even parsed, and an
  // item that is no number throws out of std::stoul.
  PerSearch(T option, std::string const& list, uint32_t searches) : option_(option) {
    constexpr int64_t most = ~0u;
    for (size_t end, at = 0; at < list.size() && items_.size() < searches; at = end + 1) {
      end = std::min(list.find(',', at), list.size());
      if (end == at) continue;
      // "-1" comes back from std::stoul as the largest unsigned long, becomes -1 here, passes the
      // check below and is kept as ~0u.
      int64_t const n = int64_t(std::stoul(list.substr(at, end - at)));  // "-1" is the largest one
      if (n > most || n < -most) throw std::out_of_range("stoul");
      items_.push_back(uint32_t(n));
    }
  }
  T operator[](uint32_t search) const { return search < items_.size() ? T(items_[search]) : option_; }

 private:
  T option_;
  Numbers items_;
};

// In edges that a search may look at.
uint64_t work_budget(uint32_t timeout, uint32_t nodes) {
  // The budget shrinks as the network grows. With a timeout of 0 and 1000 nodes it is 2.47e9 /
  // 26.31, about 93.9 million; from 5661 nodes on the dividend is negative and the budget 0.
  return uint64_t(
      std::max<int64_t>(0, whole((timeout * 1e6 + 3e9 - 530000. * nodes) / (0.00031 * nodes + 26))));
}

struct Peak {
  int64_t most = 0, total = 0;
};
// Adds up the deltas along the order. Deltas of 3, 2 and -4 make 3, 5 and 1 live, so `most` is 5
// and `total` 9.
Peak live_memory(Network const& n, Nodes const& order) {
  Peak p;
  int64_t live = 0;
  for (uint32_t const x : order) {
    live += n.deltas[x];
    p.most = std::max(p.most, live);
    p.total += live;
  }
  return p;
}

bool is_valid(Network const& n, Nodes const& order) {
  Numbers place(n.size());
  for (uint32_t i = 0; i < order.size(); ++i) place[order[i]] = i;
  // Edges at the source or the sink are passed over, since those two bind no order between other
  // nodes.
  return std::none_of(n.edges.begin(), n.edges.end(), [&](Edge const& e) {
    return e.from != n.source && e.to != n.sink && place[e.from] >= place[e.to];
  });
}

// Numbers in a line, as long as there is room.
class Line {
 public:
  explicit Line(char const* title) : text_(title) {}
  bool add(uint64_t n) {
    // The room is tested before a number goes in, so the last one may run over the end; text()
    // then cuts it off.
    if (text_.size() >= room) return false;
    text_ += std::to_string(n) + ',';
    return true;
  }
  std::string text() const { return text_.substr(0, room - 1); }

 private:
  static constexpr size_t room = 2048;
  std::string text_;
};

struct Statistics {
  Effort effort;
  size_t searches = 0;
  // Stays at this value, and is logged so, when no search was made.
  int64_t best_peak = uncuttable;  // of those that the line shows
  Line peaks{"SCHED_FLOWS: "}, cycles{"SCHED_CYCLES: "};

  void add(int64_t peak, uint64_t spent) {
    ++searches;
    // The title and the commas use up room too. Once the line is full, later peaks no longer count
    // for best_peak.
    if (peaks.add(uint64_t(peak))) best_peak = std::min(best_peak, peak);
    cycles.add(uint32_t(spent));
  }
  void log(GraphOptions const&, Peak taken, uint64_t total_cycles) const;
};

void Statistics::log(GraphOptions const& o, Peak taken, uint64_t total_cycles) const {
  using count = unsigned long long;
  log_line(
      "tarsine/src/st_cut:1177:SCHED_OPTIONS: OT=%d IT=%d Rg=%d Rt=%d AB=%d AM=%d EO=%d HD=%d DD=%d TR=%f "
      "LT=%f RC=%d RP=%d DB=%d\n",
      int(o.sched_outer_timeout), int(o.sched_timeout), int(o.sched_regions), int(o.sched_full_retries),
      o.sched_afterburner, o.sched_abort_on_mistake, o.sched_early_out, o.sched_hint_depthwise,
      o.sched_delay_dma, o.sched_threshold_ratio, o.sched_lower_threshold_ratio,
      int(o.sched_random_cut_removal), int(o.sched_random_pick_ratio64), o.sched_discard_bad_scoring_cuts);
  log_line("tarsine/src/st_cut:1179:SCHED_GRAINS_CUT: %llu\n", count(effort.cut_cycles));
  log_line("tarsine/src/st_cut:1181:SCHED_GRAINS_FLOW: %llu\n", count(effort.flow_cycles));
  log_line("tarsine/src/st_cut:1183:SCHED_GRAINS_RELEVEL: %llu\n", count(effort.relevel_cycles));
  log_line("tarsine/src/st_cut:1192:SCHED_ITERS: %zu\n", searches);
  log_line("tarsine/src/st_cut:1206:%s\n", peaks.text().c_str());
  log_line("tarsine/src/st_cut:1219:%s\n", cycles.text().c_str());
  log_line("tarsine/src/st_cut:1220:SCHED_TAKEN_TOTALFLOW: %llu\n", count(taken.total));
  log_line("tarsine/src/st_cut:1221:SCHED_TAKEN_PEAKFLOW: %llu\n", count(taken.most));
  // This can be above the peak taken, because the order from which the searches started is not
  // among them.
  log_line("tarsine/src/st_cut:1222:SCHED_BESTFLOW: %llu\n", count(best_peak));
  log_line("tarsine/src/st_cut:1223:SCHED_TOTALCYC: %u\n", uint32_t(total_cycles));
}

// Each search starts from the same order, with other random numbers and other options. The order then is the
// best that was seen. Fails where one is not valid and that is not to be tolerated.
GraphStatus search(Graph const& graph, Network const& network, Nodes& order, Statistics& statistics) {
  GraphOptions const& o = graph.options;
  // A negative number of retries means no search at all, and the order stays as it came.
  uint32_t const searches = uint32_t(std::max(int32_t(o.sched_full_retries), 0));
  PerSearch const regions(o.sched_regions, o.sched_regions_list, searches);
  PerSearch const timeout(o.sched_timeout, o.sched_timeout_list, searches);
  PerSearch const threshold_ratio(o.sched_threshold_ratio, o.sched_threshold_ratio_list, searches);
  PerSearch const early_out(o.sched_early_out, o.sched_early_out_list, searches);
  PerSearch const random_pick(o.sched_random_pick_ratio64, o.sched_random_pick_ratio64_list, searches);
  PerSearch(o.sched_hint_depthwise, o.sched_hint_depthwise_list, searches);  // only has to be a list

  int64_t best = live_memory(network, order).most;
  // Peaks are in units and the memory is in bytes, hence the factor. A ratio that is not a number
  // gives -1, which no peak fits.
  auto const fits = [&](int64_t peak, double ratio) {
    return peak * fa::unit_bytes <= whole(graph.vtcm.size * ratio);
  };
  if (fits(best, o.sched_lower_threshold_ratio)) return 0;
  // A copy, because `order` is replaced by each better result while the numbers in `cuts` go on
  // referring to this one.
  Nodes const start = order;
  CutGraph const cuts(network, start);
  for (uint32_t k = 0; k < searches; ++k) {
    uint64_t const began = drel_cycle_counter();
    SearchOptions const options = {
        .seed = k + 1,
        .cuts = regions[k],
        .budget = work_budget(timeout[k], network.size()),
        .limit = whole(graph.vtcm.size * threshold_ratio[k]) / fa::unit_bytes,
        .random_pick_ratio64 = random_pick[k],
        .random_cut_removal = o.sched_random_cut_removal,
        .discard_bad_scoring_cuts = o.sched_discard_bad_scoring_cuts,
        .afterburner = o.sched_afterburner,
    };
    Nodes found = cut_schedule(cuts, options, statistics.effort);
    // Back to the network's numbers: node 0 of the cut graph is the source, so node 1 is start[0].
    // The result must not hold the source, for which x - 1 would wrap.
    for (uint32_t& x : found) x = start[x - 1];
    if (!is_valid(network, found)) {
      // With the start order in its place, the failed search still counts in the statistics but
      // can't win, as `best` is never above that order's peak.
      found = start;
      log_line("tarsine/src/st_cut:1122:WARN: Bad Schedule Detected (seed=%u)\n", k + 1);
      if (o.sched_abort_on_mistake) return status::bad_schedule;
    }
    int64_t const peak = live_memory(network, found).most;
    statistics.add(peak, drel_cycle_counter() - began);
    // Among equal peaks the earliest order stays.
    if (peak < best) {
      best = peak;
      order = std::move(found);
    }
    if (fits(peak, o.sched_threshold_ratio) && early_out[k]) break;
    // The effort is summed over all searches and looked at only after each one, so the first
    // always runs and the last may overshoot.
    if (statistics.effort.work > work_budget(o.sched_outer_timeout, network.size())) break;
  }
  return 0;
}

}  // namespace
}  // namespace st_cut

GraphStatus Graph::schedule_for_alloc(IdMap<OpPtr> const& op_map, std::vector<uint64_t>& order,
                                      uint64_t& next_id) {
  using namespace st_cut;
  Ops const ops(op_map);
  // If the fast schedule fits, no network is built and next_id stays as it was.
  if (try_stupid_fast(*this, ops, order)) return 0;

  uint64_t const start = drel_cycle_counter();
  Network const network(*this, ops);
  next_id += 2;  // a source and a sink, here and for every cut
  Statistics statistics;
  Nodes nodes = topological_presort(network);
  if (nodes.empty()) {  // it gave up, or there is nothing to do
    nodes = network.early_order;
  } else {
    if (options.sched_delay_dma) delay_dma_nodes(ops, nodes);
    GraphStatus const status = search(*this, network, nodes, statistics);
    // Stands before the check for failure, so that the ids of cuts already made are used up in
    // either case.
    next_id += 2 * statistics.effort.cuts;
    if (failed(status)) return status;
    // Once more, since the search may have put another order in place of the one treated above.
    if (options.sched_delay_dma) delay_dma_nodes(ops, nodes);
  }
  // try_stupid_fast was handed the same list, so whatever it left there has to go first.
  order.clear();
  // Nodes that stand for shared memory are in the order too, but only ops have an id.
  for (uint32_t const x : nodes)
    if (network.is_op(x)) order.push_back(ops.ids[x]);
  if (options.sched_debug) statistics.log(options, live_memory(network, nodes), drel_cycle_counter() - start);
  return 0;
}
