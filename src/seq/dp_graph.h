// What the sequencer plans with: graphs without loops, whose nodes are ops, groups of ops, or runs of groups.
//
// Whatever is walked is ordered by the numbers that nodes and clusters get when they are made, never by their
// addresses: the same graph and options always give the same plan.
#pragma once
#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "include/op.h"
#include "include/string_tag.h"

struct by_index {
  template <class T> bool operator()(T const* a, T const* b) const { return a->index < b->index; }
};

struct DPOpNode;

// Blocks in fast memory that the same op writes first and the same ops use: they come and go together.
struct BlockCluster {
  uint32_t index;
  uint32_t bytes;  // each block in whole units
  std::vector<void*> blocks;
  std::vector<DPOpNode*> writers;
  uint32_t lifetime = ~0u;  // its place in a list that is being made
};
using Clusters = std::vector<BlockCluster*>;  // by index, each once

// Data on its way from the op that makes it to one that reads it.
struct DPEdge {
  bool spilled = false;              // goes through main memory
  uint32_t spill_id = 0;             // edges of an op with the same one are served by the same fill
  std::optional<uint32_t> deferred;  // bytes whose spill is still to be accounted
  // What leaves, if not all that the reader reads: blocks, each with the spill_id that holds for it, or
  // clusters.
  pelk::minObj::hashmap<void*, uint32_t, true> spilled_blocks;
  std::set<BlockCluster*, by_index> spilled_clusters;
  std::vector<Op*> bypassed;  // ops without a node that run in between, in their order

  void spill(uint32_t id) {
    spilled = true;
    spill_id = id;
  }
  // Part of what was to stay can't.
  void account_spill(BlockCluster& c) {
    if (!deferred) return;
    spilled = true;
    spilled_clusters.insert(&c);
    if ((*deferred -= c.bytes) > 0) return;
    deferred.reset();
    spilled_clusters.clear();
  }
  void keep() {  // in fast memory
    spilled = false;
    spilled_blocks.clear();
    spilled_clusters.clear();
  }
};

// Edges, each with the node at its other end, in the order of their indices. They lie side by side, since
// whatever plans walks them over and over: with a node of its own for each, large graphs wait for their
// memory.
template <class N, class Edge> class EdgeList {
 public:
  using value_type = std::pair<N*, Edge>;

  auto begin() const { return all_.begin(); }
  auto end() const { return all_.end(); }
  size_t size() const { return all_.size(); }
  bool empty() const { return all_.empty(); }
  auto find(N const* n) const {
    auto const at = place(n);
    return at != end() && at->first == n ? at : end();
  }
  Edge const& at(N const* n) const { return find(n)->second; }  // there must be one
  // The edge, and an empty one where there was none.
  Edge& operator[](N* n) {
    auto at = all_.begin() + (place(n) - begin());
    if (at == all_.end() || at->first != n) at = all_.emplace(at, n, Edge());
    return at->second;
  }
  void erase(N const* n) {
    if (auto const at = find(n); at != end()) all_.erase(at);
  }
  void clear() { all_.clear(); }

 private:
  auto place(N const* n) const {
    if (empty() || by_index()(all_.back().first, n)) return end();  // mostly they come in order
    return std::ranges::lower_bound(all_, n, by_index(), &value_type::first);
  }
  std::vector<value_type> all_;
};

// The base of node type N. An edge belongs to the node that it leaves.
template <class N> struct DPNode {
  explicit DPNode(uint64_t n) : number(n), name(std::to_string(n)) {}
  DPNode(DPNode const&) = delete;

  static constexpr uint32_t nowhere = ~0u;

  uint32_t index = 0;        // in the order of creation: set by DPGraph::add
  uint64_t number;           // need not be unique
  std::string name;          // the number in decimal digits
  uint32_t place = nowhere;  // see Places
  EdgeList<N, DPEdge*> predecessors;
  EdgeList<N, std::unique_ptr<DPEdge>> successors;

  // The edge to a node, which is made where there is none.
  DPEdge& add_successor(N& to) {
    std::unique_ptr<DPEdge>& edge = successors[&to];
    if (!edge) {
      edge = std::make_unique<DPEdge>();
      to.predecessors[self()] = edge.get();
    }
    return *edge;
  }
  void remove_successor(N& to) {
    to.predecessors.erase(self());
    successors.erase(&to);
  }
  void detach() {
    for (auto const& [from, edge] : predecessors) from->successors.erase(self());
    for (auto const& [to, edge] : successors) to->predecessors.erase(self());
    predecessors.clear();
    successors.clear();
  }

 private:
  N* self() { return static_cast<N*>(this); }
};

// As long as this lives, `place` tells where a node stands in a list, and that others don't. No second list
// may have its places told meanwhile.
template <class N> class Places {
 public:
  explicit Places(std::vector<N*> nodes) : nodes_(std::move(nodes)) {
    for (uint32_t i = 0; i < nodes_.size(); ++i) nodes_[i]->place = i;
  }
  Places(Places const&) = delete;
  ~Places() {
    for (N* const n : nodes_) n->place = N::nowhere;
  }

 private:
  std::vector<N*> const nodes_;
};

// An op, which is all that has data on its edges.
struct DPOpNode : DPNode<DPOpNode> {
  DPOpNode(uint64_t id, Op* o, pelk::string_tag_t t = {})
      : DPNode(id), op(o), type(t), flags(o ? o->get_flag_word() : 0) {}

  Op* op;                   // null while it stands for one that is still to be made
  pelk::string_tag_t type;  // the name of its definition
  uint64_t flags;           // of the op
  bool is_source = false;   // reads nothing that other ops write: its place is before its first reader
  Clusters in_clusters, out_clusters;
  uint32_t out_bytes = 0;         // of all blocks in fast memory that it writes, in whole units
  uint32_t new_out_bytes = 0;     // of those that it writes first
  uint32_t subgraph_index = ~0u;  // of the run of groups that holds it, once those are in order
};
using DPOrder = std::vector<DPOpNode*>;

// f(id, spill_id) for each block of the producer that goes through main memory on its way to the reader.
template <class F>
void each_spilled_block(DPOpNode const& producer, DPEdge const& edge, DPOpNode const& reader, F f) {
  if (!edge.spilled) return;
  if (edge.spilled_blocks.size()) return edge.spilled_blocks.each(f);
  for (BlockCluster* const c : producer.out_clusters)
    if (edge.spilled_clusters.empty() ? std::ranges::binary_search(reader.in_clusters, c, by_index())
                                      : edge.spilled_clusters.contains(c))
      for (void* const block : c->blocks) f(block, edge.spill_id);
}

// The nodes of one kind, which it owns, in the order in which they were made.
template <class N> class DPGraph {
 public:
  N& add(std::unique_ptr<N> node) {
    node->index = next_index_++;
    return *nodes_.emplace_back(std::move(node));
  }
  std::vector<std::unique_ptr<N>> const& nodes() const { return nodes_; }
  std::vector<N*> members() const {
    std::vector<N*> all;
    for (auto const& n : nodes_) all.push_back(n.get());
    return all;
  }
  uint32_t end_index() const { return next_index_; }
  // Those that `f` selects, which have no edges any more.
  template <class F> void remove_if(F f) {
    std::erase_if(nodes_, [&](auto const& n) { return f(*n); });
  }

 private:
  std::vector<std::unique_ptr<N>> nodes_;
  uint32_t next_index_ = 0;
};

// A sum of bytes as far as 32 bits go.
constexpr uint32_t saturated(uint64_t bytes) { return uint32_t(std::min<uint64_t>(bytes, ~0u)); }
