// Blocks of some tensors get other places in the fast memory, by an op that copies them there.
//
// Its control record: the number of tensors, then of each one which it is, the bytes of a block, the number
// of blocks and their places.
#include "include/graph.h"
#include "include/log.h"
#include "src/transfers/block_move_op.h"
#include "src/transfers/block_moves.h"

namespace {

constexpr pelk::Slot slots[] = {{pelk::Role::more_out, &pelk::blocks_of_any},
                                {pelk::Role::in, &pelk::tensor_kind<cls::Int32>},
                                {pelk::Role::more_in, &pelk::blocks_of_any}};
constexpr pelk::Signature tcm_move_signature{slots};

}  // namespace

// Inputs: the record and the tensors. Outputs: the same tensors with the new places. A stored graph with
// such an op cannot be read.
class TCMMoveOp final : public pelk::BlockMoveOp {
 public:
  TCMMoveOp(Graph& g, uint64_t id, Operands o) : BlockMoveOp(tcm_move_signature, g, id, std::move(o)) {}
  uint64_t get_flag_word() const override { return pelk::uses_dma; }
  GraphStatus execute() const override;

 private:
  bool move_tensor(pelk::RecordReader&) const;
};

GraphStatus TCMMoveOp::execute() const {
  pelk::RecordReader reader = record();
  for (uint32_t tensors = reader.next(); tensors > 0; --tensors)
    if (!move_tensor(reader)) return status::error;
  if (!reader.past_end()) return 0;
  std::span<uint32_t const> const words = reader.words();
  log_line("tarsine/src/tcm_move:445:improper dma control record dma_tens_rec %p >= dma_limit %p\n",
           static_cast<void const*>(words.data() + reader.position()),
           static_cast<void const*>(words.data() + words.size()));
  return status::error;
}

// Follows the record's entry for one tensor.
bool TCMMoveOp::move_tensor(pelk::RecordReader& reader) const {
  uint32_t const which = reader.next(), bytes = reader.next(), count = reader.next();
  pelk::BlockTable const from = input_table(which), to = output_table(which);
  auto const copy = [&](uint32_t first, uint32_t n) {
    auto const new_block = [&](uint32_t i) { return to.address(first + i); };
    auto const old_block = [&](uint32_t i) { return from.address(first + i); };
    return pelk::copy_blocks(graph().dma, n, bytes, 0, new_block, old_block);
  };
  if (count > 0 && bytes <= std::min(from.block_bytes, to.block_bytes) &&
      reader.read_places(count, std::min(from.blocks.size(), to.blocks.size()), copy))
    return true;
  log_line("tarsine/src/tcm_move:437:sync error in dma control, tens record %d\n", int(which));
  return false;
}

GraphStatus Graph::insert_tcm_move_op(uint64_t id_hint, std::span<Tensor const* const> tensors,
                                      pelk::BlockSet const& blocks, size_t position) {
  if (position >= run_list.size()) return status::error;
  pelk::BlockMove move(*this, blocks);
  OpInputReplacer replacer;
  std::vector<uint32_t> record = {0};
  std::vector<Tensor const*> old;
  std::vector<TensorPtr> copies;
  for (Tensor const* const t : tensors) {
    if (!pelk::holds_any(*t, blocks)) continue;
    auto [copy, places] = move.moved(*t, *t);
    replacer[t].fill = copy.get();
    if (!places.empty()) {  // else all of them move with other tensors
      uint32_t const which = uint32_t(copies.size());
      ++record[0];
      record.insert(record.end(),
                    {which, uint32_t(pelk::BlockTable(*t).block_bytes), uint32_t(places.size())});
      pelk::write_places(record, places);
    }
    old.push_back(t);
    copies.push_back(std::move(copy));
  }
  if (move.new_blocks().size() != blocks.size())
    log_line(
        "tarsine/src/tcm_move:584:TCMMoveProcess: %d blocks to move, but %d were found in moved tensors\n",
        int(blocks.size()), int(move.new_blocks().size()));

  old.insert(old.begin(), pelk::add_record(*this, id_hint, record));
  Op* const op = pelk::add_block_move<TCMMoveOp>(*this, id_hint, {std::move(old), std::move(copies)});
  auto const next = run_list.begin() + position + 1;
  if (!pelk::use_moved({next, run_list.end()}, replacer, move.new_blocks())) return status::error;
  run_list.insert(next, op);
  return 0;
}
