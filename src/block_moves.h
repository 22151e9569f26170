// New places for blocks, while a graph is prepared.
#pragma once
#include "include/spillfill_types.h"

namespace pelk {

// Some blocks that move, and copies of the tensors that hold them. Each block gets one new place, whichever
// tensors share it: with the first of them.
class BlockMove {
 public:
  BlockMove(Graph& g, BlockSet const& blocks) : graph_(g), moving_(blocks) {}

  // A copy of `current`, which is t or a later version of it, with the new places. Adds the places in the
  // table of those blocks that move with t.
  TensorPtr moved(Tensor const& t, Tensor const& current, std::vector<uint32_t>& places);
  // A copy without the blocks that move; none where nothing would be left of it, unless it is `needed`.
  TensorPtr without(Tensor const& t, bool needed) const;

  TensorBlockReplacer const& new_blocks() const { return new_blocks_; }

 private:
  Graph& graph_;
  BlockSet const& moving_;
  TensorBlockReplacer new_blocks_;
};

// Lets ops read the tensors that stand for others, and write in place where the blocks are now. False when
// one of them refuses an input.
bool use_moved(std::span<Op* const> ops, OpInputReplacer const&, TensorBlockReplacer const&);

}  // namespace pelk
