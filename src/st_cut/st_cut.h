// The scheduler: finds an order of a graph's ops in which little fast memory is live at once.
//
// Most graphs fit in any sensible order: the fast schedule. For the others, ops and the memory between them
// form a network, whose minimum cuts are the moments at which little is live. Memory is counted in the
// units in which it is given out.
#pragma once
#include <algorithm>
#include <functional>
#include <map>
#include <numeric>
#include <span>
#include <vector>

#include "include/flat_lists.h"
#include "include/id_map.h"
#include "include/op.h"

namespace st_cut {

using Nodes = std::vector<uint32_t>;
using Numbers = std::vector<uint32_t>;  // of anything else: levels, places, counts, keys

// Node `to` runs after node `from`. While one of them has run and the other has not, the capacity is live.
struct Edge {
  uint32_t from, to;
  int64_t capacity = 0;
};
using Edges = std::vector<Edge>;
constexpr int64_t uncuttable = 99999999;  // no capacity grows beyond it

// What each edge has for the node at one of its ends, node by node and in the order of the edges.
template <class T> class ByNode {
 public:
  ByNode() = default;
  template <class F>
  ByNode(uint32_t nodes, Edges const& edges, uint32_t Edge::*end, F value)
      : begin_(nodes + 1), all_(edges.size()) {
    for (Edge const& e : edges) ++begin_[e.*end + 1];
    std::partial_sum(begin_.begin(), begin_.end(), begin_.begin());
    Numbers next = begin_;
    for (Edge const& e : edges) all_[next[e.*end]++] = std::invoke(value, e);
  }
  std::span<T const> operator[](uint32_t node) const {
    return {all_.data() + begin_[node], all_.data() + begin_[node + 1]};
  }
  std::vector<T> const& all() const { return all_; }
  uint32_t size() const { return uint32_t(begin_.size() - 1); }

 private:
  Numbers begin_;
  std::vector<T> all_;
};
using Neighbours = ByNode<uint32_t>;

// The ops that are scheduled: all that aren't constant, in the order of their ids.
struct Ops {
  explicit Ops(IdMap<OpPtr> const&);
  uint32_t size() const { return uint32_t(ops.size()); }

  std::vector<Op const*> ops;
  std::vector<uint64_t> ids;
  FlatLists<Tensor const*> tensors;  // what each of them writes
  Nodes writers;                     // of each tensor
  Edges reads;                       // from tensors to ops
};

// All nodes that no cycle holds up, each in the first layer that follows all of its neighbours in `before`.
Nodes layered_sort(Neighbours const& before, Neighbours const& after);

// The whole part of a number, as near as it comes; -1 for what is none.
inline int64_t whole(double x) { return x == x ? int64_t(std::clamp(x, -0x1p62, 0x1p62)) : -1; }

// Appends the ids of all ops, each as late as the others allow, if they then fit into the fast memory with
// room to spare.
bool try_stupid_fast(Graph&, Ops const&, std::vector<uint64_t>& order);

// ---- The network

struct Network {
  Network(Graph&, Ops const&);

  uint32_t size() const { return uint32_t(deltas.size()); }
  bool is_op(uint32_t node) const { return node < source; }
  bool is_terminal(uint32_t node) const { return node == source || node == sink; }

  uint32_t source, sink;  // They follow the ops. Behind them, nodes stand for memory that several ops use.
  Edges edges;            // one from a node to another
  Nodes early_order;      // of the ops
  Numbers levels;         // the longest way from the source, plus 2
  std::vector<int64_t> deltas;  // what is live after a node has run, less what was before
  std::vector<Nodes> siblings;  // groups of ops that do the same work on other parts of the same data

 private:
  void connect(uint32_t writer, Nodes const& users, int64_t units, uint32_t& nodes);
  void find_deltas(uint32_t nodes);
  void find_levels();
  void stretch_siblings(std::vector<int64_t> const& written);
};

// Groups of siblings by their keys, each in its order. `dependencies` are those between ops, and `inputs` the
// same for each op; both may repeat.
std::vector<Nodes> sibling_groups(Ops const&, Edges const& dependencies, Neighbours const& inputs,
                                  Numbers const& levels);

// The order from which all searches start. Empty where it gives up.
Nodes topological_presort(Network const&);

// Moves pairs of ops that start a transfer and wait for it in front of the first op that needs it.
void delay_dma_nodes(Ops const&, Nodes& order);

}  // namespace st_cut
