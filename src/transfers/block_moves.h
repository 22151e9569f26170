// New places for blocks, while a graph is prepared.
#pragma once
#include "include/fa_alloc.h"
#include "include/spillfill_types.h"

namespace pelk {

// Some blocks that move, and copies of the tensors that hold them. Each block gets one new place, whichever
// tensors share it: with the first of them. But a flat tensor that is only a part of its block gets a place
// of its own, since only the op that has made it knows where in the block it begins. So nobody may write into
// such a block any more.
class BlockMove {
 public:
  BlockMove(Graph& g, BlockSet const& blocks) : graph_(g), moving_(blocks) {}

  struct Moved {
    TensorPtr copy;
    std::vector<uint32_t> places;  // in the table, of the blocks that move with this tensor
  };
  // A copy of `current`, which is t or a later version of it, with new blocks for those of t that move.
  // Throws std::bad_cast for a tensor without blocks.
  Moved moved(Tensor const& t, Tensor const& current);
  // A copy in which the blocks that move are absent. Null where none would be left, unless it is `needed`.
  TensorPtr without(Tensor const& t, bool needed) const;

  TensorBlockReplacer const& new_blocks() const { return new_blocks_; }  // of the tensors so far

 private:
  Graph& graph_;
  BlockSet const& moving_;
  TensorBlockReplacer new_blocks_;
  BlockSet shared_;  // those that tensors share in their new places too
};

// Blocks that had better leave the fast memory after some step of the run list, until their next use:
// wherever more bytes are in use than the budget.
struct SpillPlan {
  uint64_t budget;
  std::vector<std::pair<void*, uint32_t>> leaving;  // with the step; sorted
};
// Inserts their spills and fills. Others go only where that isn't enough; with a budget of 0, where the whole
// memory isn't.
GraphStatus insert_planned_spills(Graph&, SpillPlan const&);

// Whether a tensor is flat, and its block larger than it is.
bool is_part_of_block(fa::FancyAllocator&, Tensor const&);

// Whether one of the blocks is in the tensor's table.
bool holds_any(Tensor const&, BlockSet const&);

// Lets ops read the tensors that stand for others, and write in place where the blocks are now. False when
// one of them refuses an input.
bool use_moved(std::span<Op* const> ops, OpInputReplacer const&, TensorBlockReplacer const&);

}  // namespace pelk
