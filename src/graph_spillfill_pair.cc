// Ops that move blocks out of the fast memory and back, and what reads their tensors afterwards.
#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "src/block_moves.h"
#include "src/spill_fill_ops.h"

using pelk::absent_block;

// ---- Replacements

int spillfill_replace_inputs(OpInputReplacer const& replacer, Op& op) {
  int replaced = 0;
  bool refused = false;
  for (uint32_t i = 0; i < op.num_inputs_outputs().inputs; ++i) {
    Tensor const* const input = op.get_input_output(i, true);
    auto const* const known = replacer.find(input);
    if (!known || !known->value.fill || known->value.fill == input) continue;
    ++replaced;
    if (op.set_input(i, known->value.fill)) continue;
    refused = true;
    log_line("tarsine/include/spillfill_types:86:Failed to replace input # %d of %llX\n", int(i),
             op.id() + 0ull);
  }
  return refused ? -1 : replaced;
}

uint32_t TensorBlockReplacer::apply(Tensor const& t, bool mark_absent) const {
  struct Replace final : pelk::MemBlockEnumerator {
    void supply_blocks_func(Tensor const*, MemoryClass, void* const* blocks, uint32_t n) override {
      for (void*& block : std::span(const_cast<void**>(blocks), n))
        if (auto const* const known = table->find(block))
          block = mark_absent ? absent_block : known->value, ++replaced;
    }
    TensorBlockReplacer const* table;
    bool mark_absent;
    uint32_t replaced = 0;
  } replace;
  replace.table = this, replace.mark_absent = mark_absent;
  t.enum_memory_blocks(replace);
  return replace.replaced;
}

// ---- Copies with other blocks

namespace pelk {

TensorPtr BlockMove::moved(Tensor const& t, Tensor const& current, std::vector<uint32_t>& places) {
  TensorPtr copy = current.reallocate_clone(graph_.allocator.get(), true);
  std::span<void*> const old = block_table(t).blocks, now = block_table(*copy).blocks;
  for (uint32_t i = 0; i < old.size(); ++i) {
    if (!moving_.count(old[i])) continue;
    bool const first = new_blocks_.try_emplace(old[i]).second;
    now[i] = first ? nullptr : absent_block;
    if (first) places.push_back(i);
  }
  copy->allocate_func(*graph_.allocator);
  for (uint32_t const i : places) new_blocks_[old[i]] = now[i];
  for (uint32_t i = 0; i < old.size(); ++i)
    if (moving_.count(old[i])) now[i] = new_blocks_.at(old[i]);
  return copy;
}

TensorPtr BlockMove::without(Tensor const& t, bool needed) const {
  TensorPtr copy = t.reallocate_clone(graph_.allocator.get(), true);
  for (void*& block : block_table(*copy).blocks) {
    if (moving_.count(block)) block = absent_block;
    needed |= block != absent_block;
  }
  return needed ? std::move(copy) : TensorPtr();
}

bool use_moved(std::span<Op* const> ops, OpInputReplacer const& tensors, TensorBlockReplacer const& blocks) {
  for (Op* const op : ops)
    if (spillfill_replace_inputs(tensors, *op) < 0) return false;
  for (Op const* const op : ops)
    for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i)
      blocks.apply(*op->get_input_output(i, false));
  return true;
}

}  // namespace pelk

// ---- Pairs

namespace {

// What leaves a tensor is also missing in the versions of it that other ops fill in the meantime.
void fix_cross_fills(pelk::SpilledTensor const& t, Tensor const* duplicate,
                     TensorBlockReplacer const& blocks) {
  Op& next = *t.fills.at(0);
  bool found = false;
  for (uint32_t i = 0; i < next.num_inputs_outputs().inputs; ++i)
    if (next.get_input_output(i, true) == t.tensor) found |= next.set_input(i, duplicate);
  if (!found) log_line("tarsine/src/graph_spillfill:1493:!!! no inputs replaced on spill");
  for (Op const* const op : t.fills)
    for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i)
      blocks.apply(*op->get_input_output(i, false), true);
}

}  // namespace

pelk::SpillFillPair Graph::make_spill_fill_pair(pelk::SpillFillRequest const& request) {
  pelk::BlockMove move(*this, request.blocks);
  pelk::SpillFillPair made;
  std::vector<pelk::MovedBlocks> moved;
  // The record and the buffer follow.
  pelk::BlockMoveOp::Operands spill{{nullptr}, {}}, fill{{nullptr, nullptr}, {}};
  spill.outputs.emplace_back();
  for (auto const& [tensor, current, fills] : request.tensors) {
    auto& [bytes, places] = moved.emplace_back();
    bytes = pelk::block_table(*tensor).block_bytes;
    fill.outputs.push_back(move.moved(*tensor, *current, places));
    TensorPtr rest = move.without(*tensor, current != tensor);
    made.inputs[current] = {fill.outputs.back().get(), rest.get()};
    spill.inputs.push_back(tensor);
    if (!rest) continue;
    fill.inputs.push_back(current != tensor ? current : rest.get());
    spill.outputs.push_back(std::move(rest));
  }
  made.blocks = move.new_blocks();
  if (made.blocks.size() != request.blocks.size())
    log_line("tarsine/src/graph_spillfill:1441:%d blocks to spill, but %d were found in spilled tensors\n",
             int(request.blocks.size()), int(made.blocks.size()));
  for (pelk::SpilledTensor const& t : request.tensors)
    if (t.current != t.tensor) fix_cross_fills(t, made.inputs.at(t.current).spill_duplicate, made.blocks);

  std::vector<uint32_t> const record = pelk::spillfill_build_dma_record(moved);
  OutputDef const words{4, DType::Int32, {1, 1, 1, record[2] / 4}, 0, 1};
  TensorPtr buffer = std::make_unique<cls::Int32>(nullptr, words, *this);
  buffer->allocate_func(*allocator, 1);
  spill.inputs[0] = fill.inputs[0] = pelk::add_record(*this, request.id_hint, record);
  fill.inputs[1] = buffer.get();
  spill.outputs[0] = std::move(buffer);
  made.spill = pelk::add_block_move<SpillOp>(*this, request.id_hint, std::move(spill));
  made.fill = pelk::add_block_move<FillOp>(*this, request.id_hint, std::move(fill));
  return made;
}

GraphStatus Graph::insert_spill_fill_pair(pelk::SpillFillRequest const& request, size_t spill_at,
                                          size_t fill_at, std::span<Op* const> consumers,
                                          pelk::SpillFillPair& made) {
  if (spill_at > fill_at || fill_at > run_list.size()) {
    log_line("tarsine/src/graph_spillfill:728:bad indicies to insert_spill_fill_pair");
    return 255;
  }
  made = make_spill_fill_pair(request);
  if (!pelk::use_moved(consumers, made.inputs, made.blocks)) {
    log_line("tarsine/src/graph_spillfill:746:tensor input replace failed");
    return 255;
  }
  run_list.insert(run_list.begin() + fill_at, made.fill);
  run_list.insert(run_list.begin() + spill_at, made.spill);
  return 0;
}
