// The ops that copy blocks from the fast memory into a buffer in main memory, and back.
#pragma once
#include "src/transfers/block_move_op.h"

// Both share a record, which names the blocks of those operands that move. Persisted, don't change: the names
// of the classes.
class SpillFillOp : public pelk::BlockMoveOp {
 public:
  GraphStatus execute() const override;
  uint64_t get_flag_word() const override;

 protected:
  struct Direction;
  static Direction const spill, fill;
  SpillFillOp(Direction const&, Graph&, uint64_t id, Operands);
  SpillFillOp(Direction const&, Graph&, pelk::Deserializer&);

 private:
  bool move_tensor(pelk::RecordReader&, std::span<char>& buffer) const;

  Direction const& direction_;
};

// Inputs: the record, and the tensors whose blocks leave. Outputs: the buffer, and the tensors without them.
class SpillOp final : public SpillFillOp {
 public:
  SpillOp(Graph& g, uint64_t id, Operands o) : SpillFillOp(spill, g, id, std::move(o)) {}
  SpillOp(Graph& g, pelk::Deserializer& d) : SpillFillOp(spill, g, d) {}
};

// Inputs: the record, the buffer, and tensors that have the outputs' other blocks.
class FillOp final : public SpillFillOp {
 public:
  FillOp(Graph& g, uint64_t id, Operands o) : SpillFillOp(fill, g, id, std::move(o)) {}
  FillOp(Graph& g, pelk::Deserializer& d) : SpillFillOp(fill, g, d) {}
};

namespace pelk {

// The blocks of one tensor that move.
struct MovedBlocks {
  size_t block_bytes;
  std::vector<uint32_t> places;  // in its table, ascending
};
struct SpillRecord {
  std::vector<uint32_t> words;
  uint32_t buffer_bytes;
};
// The record for a pair, from one entry for each of its tensors.
SpillRecord spillfill_build_dma_record(std::span<MovedBlocks const>);

// For reading stored graphs; when the library is loaded.
void register_spill_fill_ops();

}  // namespace pelk
