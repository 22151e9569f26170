// Ops that move blocks out of the fast memory and back, and what reads their tensors afterwards.
#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "src/transfers/block_moves.h"
#include "src/transfers/spill_fill_ops.h"

namespace {

// What leaves a tensor is also missing in the versions of it that other ops fill in the meantime.
void fix_cross_fills(pelk::SpilledTensor const& t, Tensor const* duplicate,
                     TensorBlockReplacer const& blocks) {
  // Only the first fill reads the duplicate in place of the tensor. The block replacement below
  // goes to the outputs of every fill, this one included.
  Op& next = *t.fills.at(0);
  bool found = false;
  for (uint32_t i = 0; i < next.num_inputs_outputs().inputs; ++i)
    if (next.get_input_output(i, true) == t.tensor) found |= next.set_input(i, duplicate);
  if (!found) log_line("tarsine/src/graph_spillfill:1493:!!! no inputs replaced on spill");
  for (Op const* const op : t.fills) blocks.apply_to_outputs(*op, true);
}

}  // namespace

pelk::SpillFillPair Graph::make_spill_fill_pair(pelk::SpillFillRequest const& request) {
  pelk::BlockMove move(*this, request.blocks);
  pelk::SpillFillPair made;
  std::vector<pelk::MovedBlocks> moved;
  std::vector<Tensor const*> to_spill, to_complete;  // what the spill reads, and the fill beside the buffer
  std::vector<TensorPtr> left, complete;             // what they make
  for (auto const& [tensor, current, fills] : request.tensors) {
    bool const filled_meanwhile = current != tensor;
    auto [filled, places] = move.moved(*tensor, *current);
    TensorPtr rest = move.without(*tensor, filled_meanwhile);
    // The key is the current version, not the spilled one, and the lookup for fix_cross_fills uses
    // the same key. The plain pointers stay good because moving the owners into the lists below
    // leaves the tensors where they are. Without a rest the duplicate is null.
    made.inputs[current] = {filled.get(), rest.get()};
    // Entered even if no places were found, so that an index in this list equals the tensor's
    // position in to_spill and in complete, which the record uses as its number.
    moved.push_back({pelk::BlockTable(*tensor).block_bytes, std::move(places)});
    to_spill.push_back(tensor);
    complete.push_back(std::move(filled));
    if (!rest) continue;
    to_complete.push_back(filled_meanwhile ? current : rest.get());
    left.push_back(std::move(rest));
  }
  made.blocks = move.new_blocks();
  if (made.blocks.size() != request.blocks.size())
    log_line("tarsine/src/graph_spillfill:1441:%d blocks to spill, but %d were found in spilled tensors\n",
             int(request.blocks.size()), int(made.blocks.size()));
  // Waits until the loop above is through, as a fill may need replacements found with any of the
  // tensors.
  for (pelk::SpilledTensor const& t : request.tensors)
    if (t.current != t.tensor) fix_cross_fills(t, made.inputs.at(t.current).spill_duplicate, made.blocks);

  // The bytes are a sum of multiples of 256, so the division by 4 is exact: three blocks of 2048
  // bytes give 6144 bytes and 1536 words.
  auto const [record, buffer_bytes] = pelk::spillfill_build_dma_record(moved);
  TensorPtr buffer = std::make_unique<cls::Int32>(pelk::words_def(buffer_bytes / 4), *this);
  buffer->allocate_func(*allocator, pelk::Allocator::uncached);
  Tensor const* const control = pelk::add_record(*this, request.id_hint, record);
  to_spill.insert(to_spill.begin(), control);
  // Must come before the buffer is moved into left, after which get() would return null.
  // SpillFillOp::execute expects the buffer as input 1 of the fill and as output 0 of the spill.
  to_complete.insert(to_complete.begin(), {control, buffer.get()});
  left.insert(left.begin(), std::move(buffer));
  made.spill = pelk::add_block_move<SpillOp>(*this, request.id_hint, {std::move(to_spill), std::move(left)});
  made.fill =
      pelk::add_block_move<FillOp>(*this, request.id_hint, {std::move(to_complete), std::move(complete)});
  return made;
}
