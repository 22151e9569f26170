// Orders of nodes: plain ones of those that may come next, and topological ones of a graph.
#pragma once
#include <ranges>

#include "src/seq/dp_graph.h"

template <class N> using NodeSort = void (*)(std::vector<N*>&);
using OpSort = NodeSort<DPOpNode>;

// ---- For nodes that may come next. What isn't compared stays in its order.

template <class N> void no_sort(std::vector<N*>&) {}
template <class N> void sort_nodes_by_name(std::vector<N*>& nodes) {  // "10" comes before "9"
  std::ranges::stable_sort(nodes, {}, [](N const* n) -> std::string const& { return n->name; });
}
void sort_nodes_by_name_int(DPOrder&);
// The id of an op tells where it comes from: bits 0 to 15 the group, bits 32 to 47 the place in it.
void sort_nodes_offset_then_group(DPOrder&);
void sort_nodes_group_then_offset(DPOrder&);
// After each op the one that reads most of what that op reads; of what all before it read; or the latter
// within each group. Where that says nothing, the lower id.
void sort_nodes_overlap(DPOrder&);
void sort_nodes_overlap_all(DPOrder&);
void sort_nodes_group_then_overlap(DPOrder&);

// ---- Topological orders

// All nodes, each as soon as it is ready. Those that an op makes ready are sorted among themselves.
template <class N> std::vector<N*> sequence_topo(DPGraph<N> const&, NodeSort<N>);

// Some nodes of a graph, which come in the order of their indices: the first sink after all that leads to it,
// then what the second one needs besides, and so on. `sort` decides which is first, among the sinks and among
// what a node reads; with `last_sink_first` the sinks go the other way round.
template <class N, class Sort>
std::vector<N*> topo_order_of_set(std::vector<N*> const& set, Sort const& sort, bool last_sink_first = false);

template <class N> std::vector<N*> topo_order(DPGraph<N> const& g, NodeSort<N> sort) {
  return topo_order_of_set(g.members(), sort);
}

// ---- Implementation

template <class N> std::vector<N*> sequence_topo(DPGraph<N> const& g, NodeSort<N> sort) {
  std::vector<N*> order;
  std::map<N*, size_t, by_index> waits_for;
  for (auto const& n : g.nodes())
    if ((waits_for[n.get()] = n->predecessors.size()) == 0) order.push_back(n.get());
  sort(order);
  for (size_t i = 0; i < order.size(); ++i) {
    std::vector<N*> ready;
    for (auto const& [reader, edge] : order[i]->successors)
      if (--waits_for[reader] == 0) ready.push_back(reader);
    sort(ready);
    order.insert(order.end(), ready.begin(), ready.end());
  }
  return order;
}

template <class N, class Sort>
std::vector<N*> topo_order_of_set(std::vector<N*> const& set, Sort const& sort, bool last_sink_first) {
  Places<N> const places(set);
  auto const within = [](auto const& edge) { return edge.first->place != N::nowhere; };

  std::vector<N*> order, stack, needed;
  std::vector<uint8_t> opened(set.size()), done(set.size());
  order.reserve(set.size());
  std::ranges::copy_if(set, std::back_inserter(stack),
                       [&](N const* n) { return std::ranges::none_of(n->successors, within); });
  sort(stack);
  if (!last_sink_first) std::ranges::reverse(stack);
  while (!stack.empty()) {
    N* const n = stack.back();
    if (!opened[n->place]) {
      opened[n->place] = true;
      needed.clear();
      for (auto const& edge : n->predecessors)
        if (within(edge)) needed.push_back(edge.first);
      sort(needed);
      stack.insert(stack.end(), needed.rbegin(), needed.rend());
    } else {
      stack.pop_back();
      if (!std::exchange(done[n->place], true)) order.push_back(n);
    }
  }
  return order;
}
