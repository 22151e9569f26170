// Searching for better orders with minimum cuts.
#pragma once
#include "include/os_drel.h"
#include "include/random.h"
#include "src/st_cut/st_cut.h"

namespace st_cut {

// The network, numbered in the order from which every search starts: that keeps neighbours close in memory.
// Node 0 is the source, the last one the sink.
struct CutGraph {
  CutGraph(Network const&, Nodes const& order);
  uint32_t size() const { return uint32_t(deltas.size()); }

  struct Arc {
    uint32_t node, edge;
  };
  ByNode<Arc> in, out;
  std::vector<int64_t> capacities;  // of the edges
  std::vector<int64_t> deltas;
  std::vector<bool> is_op;
  std::vector<Nodes> siblings;
  Numbers group;  // of each node, among the siblings; ~0 for none
};

// What the searches have made and spent, in edges looked at and in processor cycles.
struct Effort {
  uint64_t cuts = 0, work = 0, cut_cycles = 0, flow_cycles = 0, relevel_cycles = 0;
};

// Adds the cycles of its life to a sum.
class Stopwatch {
 public:
  explicit Stopwatch(uint64_t& sum) : sum_(sum) {}
  ~Stopwatch() { sum_ += drel_cycle_counter() - start_; }

 private:
  uint64_t& sum_;
  uint64_t const start_ = drel_cycle_counter();
};

// `node` and `entries` run before the cut, the successors of `node` and `exits` behind it.
struct CutPoint {
  uint32_t node;
  Nodes entries, exits;
};

// Divides regions, which are nodes that follow each other in an order.
class MinCut {
 public:
  MinCut(CutGraph const& g, Effort& e)
      : graph_(g),
        effort_(e),
        side_(g.size()),
        supply_(g.size()),
        demand_(g.size()),
        distance_(g.size(), closed),
        residual_(g.capacities) {}

  // The fewest nodes that can run last with the least live memory before them. Where the point can't be met,
  // its lists are left out. Returns how many run last.
  uint32_t run(std::span<uint32_t const> region, CutPoint const&);
  // Of a node of the region that was divided last.
  bool runs_last(uint32_t x) const { return side_[x] == last; }

 private:
  enum Side : uint8_t { outside, open, first, last };
  // With room between them, so that none of these is one step from another or from a real distance.
  enum Distance : uint32_t { unreached = 0, nearest = 2, closed = ~0u - 1 };

  bool mark(std::span<uint32_t const> region, CutPoint const&);
  void prepare(std::span<uint32_t const> region);
  bool relabel();
  void push();
  void push_from(uint32_t);

  CutGraph const& graph_;
  Effort& effort_;
  Nodes region_;  // in its order
  std::vector<uint8_t> side_;
  std::vector<int64_t> supply_, demand_;  // flow that came to a node and may go on, and what leaves there
  Numbers distance_;
  Nodes open_, reached_, active_;
  std::vector<int64_t> residual_;  // of the edges
};

struct SearchOptions {
  uint32_t seed;
  uint32_t cuts;    // to be tried
  uint64_t budget;  // of work
  int64_t limit;    // Where more memory is live, it counts four times.
  uint32_t random_pick_ratio64, random_cut_removal;
  bool discard_bad_scoring_cuts, afterburner;
};

// The order to which the cuts lead.
Nodes cut_schedule(CutGraph const&, SearchOptions const&, Effort&);

}  // namespace st_cut
