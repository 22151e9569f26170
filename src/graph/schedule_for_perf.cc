// The last order of the run list: what others wait for (transfers into the fast memory, say) starts as early
// as it may, what waits for others as late, and both move apart. An op passes another one only if neither
// needs the other and the plan of the fast memory holds for both orders.
#include <algorithm>
#include <optional>

#include "include/fa_alloc.h"
#include "include/flat_lists.h"
#include "include/graph.h"

namespace {

using Numbers = std::vector<uint32_t>;
enum Kind : uint8_t { plain, early, late };

Kind kind_of(Op const& op) {
  uint64_t const flags = op.get_flag_word();
  if (flags & pelk::move_early) return early;
  return flags & pelk::move_late ? late : plain;
}

// Ops by their number in the run list, and what each of them directly waits for.
struct Ops {
  std::vector<Op*> ops, null_ops;
  FlatLists<uint32_t> needs;  // of each op; in order, each once

  // A null op that is removed has no number: its readers wait for what it waited for.
  Ops(std::vector<Op*> const& run_list, bool remove_null_ops) {
    pelk::minObj::hashmap<Tensor const*, Numbers, false> sources;
    Numbers needed;
    for (Op* const op : run_list) {
      auto const [inputs, outputs] = op->num_inputs_outputs();
      needed.clear();
      for (uint32_t i = 0; i < inputs; ++i)
        if (auto const* const from = sources.find(op->get_input_output(i, true)))
          needed.insert(needed.end(), from->value.begin(), from->value.end());
      std::sort(needed.begin(), needed.end());
      needed.erase(std::unique(needed.begin(), needed.end()), needed.end());

      bool const removed = remove_null_ops && op->get_flag_word() & pelk::null_exec;
      uint32_t const number = uint32_t(ops.size());
      std::span<uint32_t const> const behind =
          removed ? std::span<uint32_t const>(needed) : std::span(&number, 1);
      for (uint32_t i = 0; i < outputs; ++i) {
        Numbers& to = sources[op->get_input_output(i, false)];
        to.insert(to.end(), behind.begin(), behind.end());
      }
      (removed ? null_ops : ops).push_back(op);
      if (!removed) needs.add_list(needed);
    }
  }
};

class Schedule {
 public:
  Schedule(Ops const& all, fa::FancyAllocator& allocator, uint32_t range)
      : all_(all), allocator_(allocator), range_(std::max(range, 1u)), ranges_(all.ops.size()) {
    for (Op const* const op : all.ops) {
      order_.push_back(uint32_t(order_.size()));
      kinds_.push_back(kind_of(*op));
    }
  }

  std::vector<Op*> run() {
    hoist_ops(plain);
    hoist_ops(early);
    sink_ops(plain);
    sink_ops(late);
    sort_sinking_runs(plain);
    sort_hoisting_runs();
    sort_sinking_runs(early);
    hoist_ops(early);
    sort_sinking_runs(early);
    sort_hoisting_runs();
    for (int i = 0; i < 3; ++i) widen_early_late_gaps();
    sort_sinking_runs(early);
    sort_hoisting_runs();
    std::vector<Op*> ops;
    for (uint32_t const x : order_) ops.push_back(all_.ops[x]);
    return ops;
  }

 private:
  using Place = uint32_t;  // in order_

  uint32_t size() const { return uint32_t(order_.size()); }
  Kind kind(Place p) const { return kinds_[order_[p]]; }
  bool needs(uint32_t reader, uint32_t source) const {
    return std::ranges::binary_search(all_.needs[reader], source);
  }

  fa::OpRanges const& ranges(uint32_t op) {
    if (!ranges_[op]) ranges_[op] = allocator_.compute_ranges(*all_.ops[op]);
    return *ranges_[op];
  }

  // Whether one of the ops at these places may pass the other. An op needs only those with lower numbers.
  bool independent(Place p, Place q) {
    auto const [a, b] = std::minmax(order_[p], order_[q]);
    return !needs(b, a) && !blocks_conflict(ranges(a), ranges(b));
  }

  // How many of the next `most` ops the one at p may pass, forwards or backwards.
  uint32_t passes(Place p, int direction, uint32_t most) {
    uint32_t n = 0;
    while (n < most && independent(p, p + direction * int(n + 1))) ++n;
    return n;
  }
  // The place that an op could reach. Backwards the very first one is left out.
  Place sunk(Place p) { return p + passes(p, 1, std::min(range_, size() - 1 - p)); }
  Place hoisted(Place p) { return p - passes(p, -1, std::min(range_, p - 1)); }

  void move(Place from, Place to) {
    auto const at = order_.begin();
    if (from < to)
      std::rotate(at + from, at + from + 1, at + to + 1);
    else
      std::rotate(at + to, at + from, at + from + 1);
  }

  // Each op of a kind, one after the other, goes as far as it may.
  void hoist_ops(Kind wanted) {
    for (Place p = 1; p < size(); ++p) {
      if (kind(p) != wanted) continue;
      Place const to = hoisted(p);
      move(p, independent(p, to - 1) ? to - 1 : to);
    }
  }
  void sink_ops(Kind wanted) {
    for (Place p = size() - 1; p-- > 0;)
      if (kind(p) == wanted) move(p, sunk(p));
  }

  // Neighbours that can all pass each other are put in the order of the places that they could reach.
  struct Reach {
    Place place;
    uint32_t op;
    auto operator<=>(Reach const&) const = default;
  };
  void sort_run(Place first, std::vector<Reach>& run) {
    std::sort(run.begin(), run.end());
    for (Reach const& r : run) order_[first++] = r.op;
    run.clear();
  }
  void sort_sinking_runs(Kind wanted) {
    std::vector<Reach> run;
    for (Place end = size() - 1; end > 1;) {
      Place first = end;
      for (; first > 0 && kind(first - 1) == wanted; --first) {
        Place const reached = sunk(first - 1);
        if (reached < end - 1) break;
        run.push_back({reached, order_[first - 1]});
      }
      sort_run(first, run);
      end = std::min(first, end - 1);
    }
  }
  void sort_hoisting_runs() {
    std::vector<Reach> run;
    for (Place first = 1; first < size();) {
      Place end = first;
      for (; end < size() && kind(end) == late; ++end) {
        Place const reached = hoisted(end);
        if (reached > first) break;
        run.push_back({reached, order_[end]});
      }
      sort_run(first, run);
      first = std::max(end, first + 1);
    }
  }

  void widen_early_late_gaps();

  Ops const& all_;
  fa::FancyAllocator& allocator_;
  uint32_t const range_;
  Numbers order_;            // the ops' numbers
  std::vector<Kind> kinds_;  // by number, as the next one
  std::vector<std::optional<fa::OpRanges>> ranges_;
};

// Puts what may stand there between an early op and a late one nearby that needs it.
void Schedule::widen_early_late_gaps() {
  constexpr uint32_t nearby = 6;              // how far behind the early op the late one may stand
  constexpr uint32_t before = 8, behind = 7;  // how many neighbours on each side are tried
  constexpr uint32_t further = 8;
  std::vector<bool> handled(size()), moved(size());
  for (Place p = 0; p + 1 < size(); ++p) {
    uint32_t const op = order_[p];
    if (kind(p) != early || handled[op]) continue;
    handled[op] = true;
    Place const end = std::min(p + nearby + 1, size());
    Place partner = p + 1;
    while (partner < end && !(kind(partner) == late && needs(order_[partner], op))) ++partner;
    if (partner == end) continue;

    // Another early or late op stays unless it could go much further still.
    for (Place c = p, last = p - std::min(p, before); c-- > last;) {
      uint32_t const distance = p - c + (kind(c) == early ? std::min(further, size() - 1 - p) : 0);
      if (moved[order_[c]] || passes(c, 1, distance) < distance) continue;
      moved[order_[c]] = true;
      move(c, p--);
    }
    for (Place c = partner + 1, stop = std::min(partner + behind + 1, size()); c < stop; ++c) {
      uint32_t const distance = c - partner + (kind(c) == late ? further : 0);
      if (moved[order_[c]] || distance > c || passes(c, -1, distance) < distance) continue;
      moved[order_[c]] = true;
      move(c, partner++);
    }
  }
}

}  // namespace

void Graph::schedule_for_perf() {
  Ops all(run_list, options.remove_null_exec);
  run_list = all.ops.size() < 2 ? std::move(all.ops)
                                : Schedule(all, *allocator, options.sched_perf_range_limit).run();
  if (!all.null_ops.empty()) process_null_ops_to_dummy(run_list, all.null_ops);
}
