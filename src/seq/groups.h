// Ops in groups. Those of the same name that rules have made of the same node, and that don't depend on each
// other, stay together.
#pragma once
#include "src/seq/batches.h"
#include "src/seq/op_graph.h"

struct DPGroupNode : DPNode<DPGroupNode> {
  DPGroupNode(uint64_t key, uint32_t sub_index, uint32_t split_index)
      : DPNode(key), sub_index(sub_index), split_index(split_index) {}

  // With the key, these tell groups apart: several of one key, and the pieces of one that was too large.
  uint32_t sub_index, split_index;
  DPOrder members;      // by index
  uint32_t height = 0;  // steps of the longest way to a group that nobody reads

  auto identity() const { return std::tuple(number, sub_index, split_index); }
};
void sort_groups_by_identity(std::vector<DPGroupNode*>&);

// Puts the ops of a set in order, as the options say, and tells what they need then.
class OpSetOrder {
 public:
  OpSetOrder(DPOpGraph const&, SequencerOptions const&);

  BatchedOrder operator()(DPOrder const& ops, bool honour_spills = false, bool with_lifetimes = false) const;
  uint32_t need(DPOrder const& ops, bool honour_spills = false) const;

  // Gives the ops their places once and for all, group by group, where the options ask for it.
  void precompute(DPGraph<DPGroupNode> const&);

 private:
  SequencerOptions const& options_;
  OpSort const sort_;
  std::vector<uint32_t> place_;  // by index, where the order is fixed
};

// The groups of all ops but the sources. None needs more fast memory than the limit, unless it is a single
// op.
DPGraph<DPGroupNode> build_groups(DPOpGraph const&, SequencerOptions const&, OpSetOrder&);
