// Blocks of tensors that get another place while a graph is prepared, and what that means for the ops.
#pragma once
#include <vector>

#include "include/op.h"

// What stands for a tensor some of whose blocks move.
struct FilledTensor {
  Tensor* fill = nullptr;             // with all blocks; null: nothing changes
  Tensor* spill_duplicate = nullptr;  // while some are away; may be null
};

// Tensors, and what stands for them from now on.
class OpInputReplacer : public pelk::minObj::hashmap<Tensor const*, FilledTensor, false> {};

// Lets an op read the tensors that stand for its inputs. How many there were, or -1 when it refused one.
int spillfill_replace_inputs(OpInputReplacer const&, Op&);

// Blocks, and where they are now.
class TensorBlockReplacer : public pelk::minObj::hashmap<void*, void*, false> {
 public:
  // Puts the new blocks, or else absent_block, into the tensor's table. Returns how many.
  uint32_t apply(Tensor const&, bool mark_absent = false) const;
  uint32_t apply_to_outputs(Op const&, bool mark_absent = false) const;
};

namespace pelk {

// A tensor some of whose blocks leave the fast memory for a while.
struct SpilledTensor {
  Tensor const* tensor;            // as it is when they go
  Tensor const* current = tensor;  // what stands for it when they come back
  std::vector<Op*> fills = {};     // which made `current` of it, one after the other
};

// Blocks that leave the fast memory together and come back together.
struct SpillFillRequest {
  uint64_t id_hint;                    // for the new ops
  std::vector<SpilledTensor> tensors;  // that hold the blocks
  BlockSet blocks;
};

struct SpillFillPair {
  Op *spill = nullptr, *fill = nullptr;  // in the graph's op map
  OpInputReplacer inputs;                // for the ops that run after the fill,
  TensorBlockReplacer blocks;            // and for what they write in place
};

}  // namespace pelk
