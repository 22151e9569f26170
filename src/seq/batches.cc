/*
 * Reorders ops greedily into batches whose members don't wait for each other. The constructor
 * counts what each op waits for, next_batch() picks from the ready ops, and place() appends them
 * and releases their readers, until nothing is ready. Sources with a reader here stay out of the
 * ready sets and are pulled in by the batch that first reads them. Each op's batch interval is
 * kept in its State, from which tensor lifetimes are widened at the end.
 */
#include "src/seq/batches.h"

#include <array>

namespace {

enum Kind { zel, kro, other, kinds };
Kind kind_of(DPOpNode const& n) {
  // An op with both flags counts as zel.
  return n.flags & pelk::uses_zel ? zel : n.flags & pelk::uses_kro ? kro : other;
}

class BatchScheduler {
 public:
  BatchScheduler(DPOrder const& order, BatchRules const& rules)
      : order_(order), rules_(rules), places_(order), state_(order.size()) {
    for (DPOpNode* const n : order) {
      auto const is_here = [](auto const& edge) { return edge.first->place != DPOpNode::nowhere; };
      State& s = state_[n->place];
      s.waits_for_reader = n->is_source && std::ranges::any_of(n->successors, is_here);
      // Sources aren't counted, since place() puts them ahead of their first reader anyway, and
      // neither are producers outside this order.
      s.waits_for = std::ranges::count_if(
          n->predecessors, [&](auto const& edge) { return is_here(edge) && !edge.first->is_source; });
      if (!s.waits_for_reader && s.waits_for == 0) set_ready(*n);
    }
  }

  BatchedOrder run() {
    while (std::ranges::any_of(ready_, [](auto const& r) { return !r.empty(); })) place(next_batch());
    if (!rules_.with_lifetimes) return {std::move(result_.order), {}, {}};
    // The steps in these lifetimes index the new order, so it must be complete before they are
    // built and widened.
    result_.lifetimes = build_tcm_lifetimes(result_.order, rules_.honour_spills);
    if (rules_.limits.update_lifetimes)
      widen_lifetimes();
    else
      result_.batch_ends.clear();
    return std::move(result_);
  }

 private:
  struct State {
    ptrdiff_t waits_for = 0;        // ops that are no sources
    bool waits_for_reader = false;  // a source, until the batch of its first reader
    uint32_t first = 0, last = 0;   // of its batch, in the new order
  };

  void set_ready(DPOpNode const& n) {
    ready_[kind_of(n)].insert(n.place);
    // The extra entry at the end stays false and stops the scan for consecutive ops in
    // next_batch().
    if (is_ready_.empty()) is_ready_.resize(order_.size() + 1);
    is_ready_[n.place] = true;
  }

  // The first ready ops of each kind, those for vector threads before the others.
  DPOrder next_batch() {
    uint32_t end = uint32_t(order_.size());
    // One past the first unbroken run of ready places: with 2, 3 and 5 ready, end is 4 and 5 has
    // to wait. A source still waiting for its reader isn't marked ready, so it breaks a run too.
    if (rules_.consecutive)
      for (end = uint32_t(std::ranges::find(is_ready_, true) - is_ready_.begin()); is_ready_[end];) ++end;
    uint32_t const limits[] = {rules_.limits.num_zel, rules_.limits.num_kro, rules_.limits.num_other};
    std::vector<uint32_t> vector_ops, others;
    for (Kind const k : {zel, kro, other}) {
      std::vector<uint32_t>& picked = k == zel ? vector_ops : others;
      // With limits 2, 1, 1 and zel {1, 4, 6}, kro {3}, other {0, 2} ready, this picks 1, 4, 3, 0,
      // and the batch becomes 1, 4, 0, 3. At least one op is taken, so run() makes progress.
      for (uint32_t n = std::max(limits[k], 1u); n && !ready_[k].empty() && *ready_[k].begin() < end; --n) {
        picked.push_back(*ready_[k].begin());
        is_ready_[picked.back()] = false;
        ready_[k].erase(ready_[k].begin());
      }
    }
    std::ranges::sort(others);
    DPOrder batch;
    for (auto const* const picked : {&vector_ops, &others})
      for (uint32_t const position : *picked) batch.push_back(order_[position]);
    return batch;
  }

  void place(DPOrder const& batch) {
    DPOrder& order = result_.order;
    uint32_t const begin = uint32_t(order.size());
    std::vector<uint32_t> read_by;  // for each source, the op of the batch that reads it first
    for (uint32_t i = 0; i < batch.size(); ++i) {
      DPOrder sources;
      for (auto const& [from, edge] : batch[i]->predecessors)
        if (State* const s = state_of(*from); s && std::exchange(s->waits_for_reader, false))
          sources.push_back(from);
      rules_.sort(sources);
      order.insert(order.end(), sources.begin(), sources.end());
      // Gives the sources just added the index i; entries of earlier ones stay as they are.
      read_by.resize(order.size() - begin, i);
    }
    uint32_t const first = uint32_t(order.size()), last = first + uint32_t(batch.size()) - 1;
    // A source lasts from the start of the sources to the step before its first reader. If begin
    // is 10 and two sources precede three ops, first is 12, and a source read by the third op, at
    // step 14, gets 10 to 13.
    for (uint32_t i = begin; i < first; ++i) set_interval(*order[i], begin, first - 1 + read_by[i - begin]);
    for (DPOpNode* const n : batch) {
      order.push_back(n);
      set_interval(*n, first, last);
      result_.batch_ends[n] = batch.back();
    }
    // Readers are released only once the whole batch is placed, so none can join the batch of its
    // own producer. Sources were left out of waits_for and must not lower it.
    for (DPOpNode const* const n : batch)
      for (auto const& [reader, edge] : n->successors)
        if (State* const s = state_of(*reader); s && !n->is_source && --s->waits_for == 0) set_ready(*reader);
  }
  void set_interval(DPOpNode const& n, uint32_t first, uint32_t last) {
    state_[n.place].first = first;
    state_[n.place].last = last;
  }
  State* state_of(DPOpNode const& n) {  // null for one that isn't here
    return n.place == DPOpNode::nowhere ? nullptr : &state_[n.place];
  }

  void widen_lifetimes() {
    auto const batch_at = [&](uint32_t step) -> State const& { return state_[result_.order[step]->place]; };
    for (TcmLifetime& l : result_.lifetimes) {
      // Ops of a batch may run at the same time, so a tensor must have its memory for the whole
      // batch: one used only at step 13 of a batch from 12 to 14 gets 12 to 14.
      l.alloc_step = batch_at(l.alloc_step).first;
      l.free_step = batch_at(l.free_step).last;
    }
  }

  DPOrder const& order_;
  BatchRules const& rules_;
  Places<DPOpNode> const places_;                // in the old order
  std::vector<State> state_;                     // by place
  std::array<std::set<uint32_t>, kinds> ready_;  // by position
  std::vector<bool> is_ready_;
  BatchedOrder result_;
};

}  // namespace

BatchedOrder schedule_parallel_batches(DPOrder const& order, BatchRules const& rules) {
  return BatchScheduler(order, rules).run();
}
