#include "src/seq/lane_model.h"

#include <array>

namespace {

enum Unit { vectors, transfers, issuer, units };

struct Work {
  Unit unit;
  uint32_t time;
};
Work work_of(DPOpNode const& n) {
  if (n.flags & pelk::uses_zel) return {vectors, 2};
  if (n.flags & pelk::uses_dma) return {transfers, 1};
  return {issuer, n.op->cost() >= 1};
}

// Until when each lane is busy, and when the ops of an order are done.
class Lanes {
 public:
  explicit Lanes(size_t ops) : done_(ops) {}

  // When all that the op reads is there, and the issuing thread is free.
  uint32_t issue_time(DPOpNode const& n) const {
    uint32_t time = of(issuer)[0];
    for (auto const& [producer, edge] : n.predecessors)
      if (producer->place != DPOpNode::nowhere) time = std::max(time, done_[producer->place]);
    return time;
  }
  // What the lanes lose if the op is next.
  uint32_t idle_time(DPOpNode const& n) const {
    uint32_t const issued = issue_time(n), end = issued + (work_of(n).unit == issuer ? work_of(n).time : 0);
    uint32_t idle = issued - of(issuer)[0];
    for (Unit const u : {vectors, transfers})
      for (uint32_t const busy : of(u)) idle += end > busy ? end - busy : 0;
    return idle;
  }
  void run(DPOpNode const& n) {
    uint32_t const issued = issue_time(n);
    Work const work = work_of(n);
    for (uint32_t& busy : busy_) busy = std::max(busy, issued);
    done_[n.place] = *std::ranges::min_element(of(work.unit)) += work.time;
  }
  uint32_t makespan() const { return std::ranges::max(busy_); }

 private:
  // Four lanes for vectors, one for transfers, and the issuing thread.
  std::span<uint32_t> of(Unit u) {
    return u == vectors ? std::span(busy_).first(4) : std::span(&busy_[3 + u], 1);
  }
  std::span<uint32_t const> of(Unit u) const { return const_cast<Lanes*>(this)->of(u); }

  std::array<uint32_t, 6> busy_ = {};
  std::vector<uint32_t> done_;  // by place
};

// Tells which ops can run as others do.
class ReadyOps {
 public:
  explicit ReadyOps(DPOrder const& order) : waits_for_(order.size()) {
    for (DPOpNode const* const n : order)
      waits_for_[n->place] = size_t(std::ranges::count_if(
          n->predecessors, [](auto const& way) { return way.first->place != DPOpNode::nowhere; }));
  }
  bool contains(DPOpNode const& n) const { return waits_for_[n.place] == 0; }
  template <class F> void note_run(DPOpNode const& n, F on_ready) {
    for (auto const& [reader, edge] : n.successors)
      if (reader->place != DPOpNode::nowhere && --waits_for_[reader->place] == 0) on_ready(*reader);
  }

 private:
  std::vector<size_t> waits_for_;  // by place
};

}  // namespace

uint32_t estimate_lane_makespan(DPOrder const& order) {
  Places<DPOpNode> const places(order);
  Lanes lanes(order.size());
  for (DPOpNode const* const n : order) lanes.run(*n);
  return lanes.makespan();
}

DPOrder schedule_by_lane_model(DPOrder const& order) {
  Places<DPOpNode> const places(order);
  Lanes lanes(order.size());
  ReadyOps ready(order);
  struct Queue {
    std::set<uint32_t> by_place;
    DPOrder by_time;  // in which they became ready, also those that have run
    size_t first = 0;
  };
  std::array<Queue, units> queues;
  auto const add = [&](DPOpNode& n) {
    Queue& q = queues[work_of(n).unit];
    q.by_place.insert(n.place);
    q.by_time.push_back(&n);
  };
  for (DPOpNode* const n : order)
    if (ready.contains(*n)) add(*n);

  DPOrder result;
  while (result.size() < order.size()) {
    std::pair best(~0u, ~0u);  // what the lanes lose, and its place in the old order
    auto const consider = [&](DPOpNode const& n) {
      best = std::min(best, std::pair(lanes.idle_time(n), n.place));
    };
    for (Queue const& q : queues)
      if (!q.by_place.empty()) consider(*order[*q.by_place.begin()]);
    if (best.first > 0)
      for (Queue const& q : queues)
        if (q.first < q.by_time.size()) consider(*q.by_time[q.first]);

    DPOpNode& next = *order[best.second];
    lanes.run(next);
    result.push_back(&next);
    Queue& q = queues[work_of(next).unit];
    q.by_place.erase(next.place);
    while (q.first < q.by_time.size() && !q.by_place.contains(q.by_time[q.first]->place)) ++q.first;
    ready.note_run(next, add);
  }
  return result;
}

void hoist_zel_ops(DPOrder& order) {
  Places<DPOpNode> const places(order);
  ReadyOps ready(order);
  std::set<uint32_t> vector_ops;  // that can run, by place
  auto const add = [&](DPOpNode const& n) {
    if (n.flags & pelk::uses_zel) vector_ops.insert(n.place);
  };
  for (DPOpNode const* const n : order)
    if (ready.contains(*n)) add(*n);

  DPOrder result;
  auto const run = [&](DPOpNode& n) {
    result.push_back(&n);
    ready.note_run(n, add);
  };
  for (DPOpNode* const n : order) {
    while (!vector_ops.empty()) run(*order[vector_ops.extract(vector_ops.begin()).value()]);
    if (!(n->flags & pelk::uses_zel)) run(*n);
  }
  order = std::move(result);
}
