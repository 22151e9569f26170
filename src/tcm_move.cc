// Blocks of some tensors get other places in the fast memory, by an op that copies them there.
//
// Its control record: the number of tensors, then of each one which it is, the bytes of a block, the number
// of blocks and their places.
#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "src/block_moves.h"
#include "src/dma_control.h"

namespace {

constexpr pelk::Slot slots[] = {{pelk::Role::more_out, &pelk::blocks_of_any},
                                {pelk::Role::in, &pelk::tensor_kind<cls::Int32>},
                                {pelk::Role::more_in, &pelk::blocks_of_any}};
constexpr pelk::Signature tcm_move_signature{slots};

}  // namespace

// Inputs: the record and the tensors. Outputs: the same tensors with the new places. Such ops are not stored.
class TCMMoveOp final : public pelk::BlockMoveOp {
 public:
  TCMMoveOp(Graph& g, uint64_t id, Operands o) : BlockMoveOp(tcm_move_signature, g, id, std::move(o)) {}
  uint64_t get_flag_word() const override { return pelk::uses_dma; }
  GraphStatus execute() const override;
};

GraphStatus TCMMoveOp::execute() const {
  std::span<uint32_t const> const all = record();
  auto const word = [&](size_t i) { return i < all.size() ? all[i] : 0; };
  size_t at = 1;
  for (uint32_t i = 0; i < word(0); ++i) {
    uint32_t const which = word(at), bytes = word(at + 1), count = word(at + 2);
    at += 3;
    pelk::BlockTable from{}, to{};
    if (which < outputs_.size() && which < inputs_.size() - 1)
      from = pelk::block_table(*inputs_[which + 1]), to = pelk::block_table(*outputs_[which]);
    size_t const length = std::min(from.blocks.size(), to.blocks.size());
    auto const copy = [&](uint32_t first, uint32_t n) {
      auto const block = [first](pelk::BlockTable const& t) {
        return [&t, first](uint32_t i) { return static_cast<char*>(t.blocks[first + i]); };
      };
      return pelk::copy_blocks(graph().dma, n, bytes, 0, block(to), block(from));
    };
    size_t const places = bytes <= std::min(from.block_bytes, to.block_bytes) && at <= all.size()
                              ? pelk::read_places(all.subspan(at), count, length, copy)
                              : 0;
    if (places == 0) {
      log_line("tarsine/src/tcm_move:437:sync error in dma control, tens record %d\n", int(which));
      return 255;
    }
    at += places + 1;
  }
  if (at <= all.size()) return 0;
  log_line("tarsine/src/tcm_move:445:improper dma control record dma_tens_rec %p >= dma_limit %p\n",
           static_cast<void const*>(all.data() + at), static_cast<void const*>(all.data() + all.size()));
  return 255;
}

GraphStatus Graph::insert_tcm_move_op(uint64_t id_hint, std::span<Tensor const* const> tensors,
                                      pelk::BlockSet const& blocks, size_t position) {
  if (position >= run_list.size()) return 255;
  pelk::BlockMove move(*this, blocks);
  OpInputReplacer replacer;
  std::vector<uint32_t> record = {0};
  pelk::BlockMoveOp::Operands operands{{nullptr}, {}};  // the record follows
  for (Tensor const* const t : tensors) {
    std::vector<uint32_t> places;
    TensorPtr copy = move.moved(*t, *t, places);
    replacer[t].fill = copy.get();
    if (!places.empty()) {  // else all of them move with other tensors
      uint32_t const which = uint32_t(operands.outputs.size());
      ++record[0];
      record.insert(record.end(),
                    {which, uint32_t(pelk::block_table(*t).block_bytes), uint32_t(places.size())});
      pelk::write_places(record, places);
    }
    operands.inputs.push_back(t);
    operands.outputs.push_back(std::move(copy));
  }
  if (move.new_blocks().size() != blocks.size())
    log_line(
        "tarsine/src/tcm_move:584:TCMMoveProcess: %d blocks to move, but %d were found in moved tensors\n",
        int(blocks.size()), int(move.new_blocks().size()));

  operands.inputs[0] = pelk::add_record(*this, id_hint, record);
  Op* const op = pelk::add_block_move<TCMMoveOp>(*this, id_hint, std::move(operands));
  auto const next = run_list.begin() + position + 1;
  if (!pelk::use_moved({next, run_list.end()}, replacer, move.new_blocks())) return 255;
  run_list.insert(next, op);
  return 0;
}
