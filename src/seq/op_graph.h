// The ops of a graph that is being prepared, and the data between them.
#pragma once
#include <unordered_map>

#include "src/seq/orderings.h"

namespace fa {
class FancyAllocator;
}

class DPOpGraph : public DPGraph<DPOpNode> {
 public:
  explicit DPOpGraph(Graph&);  // a node for each op that isn't constant

  pelk::string_tag_t name_of(Op const&) const;  // of its definition

  // Fills in what the ops write and read in fast memory. Both follow the ops in some order, in which the
  // first to write a block is its owner.
  void account_op_memory(OpSort);
  // Marks ops that read nothing as sources, and returns those in place that read only them.
  DPOrder collect_source_ops();

  // Takes out ops that write only into what they read: they cost no memory, and only hide which ops belong
  // together. One that holds less than 1 - `termination_ratio` of what it reads stays.
  void remove_inplace_list(DPOrder const& candidates, double termination_ratio);
  void remove_inplace_pass(double termination_ratio);

  std::vector<std::unique_ptr<BlockCluster>> clusters;
  std::vector<Op*> removed_inplace_ops;
  std::unordered_map<Op const*, pelk::string_tag_t> names_of_copies;  // of ops, which have no definition

  Graph& graph;

 private:
  bool inplace_removable(DPOpNode const&, double termination_ratio) const;
  void bypass(DPOpNode&);
};

// Puts each source right before the first op of the order that reads it, whether it was there or not; those
// that nobody reads go to the end.
void place_sources_before_consumers(DPOpGraph const&, DPOrder&, OpSort);
