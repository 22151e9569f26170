// The control record of a pair. Persisted, don't change:
//
//   magic, number of tensors, bytes of the buffer
//   of each tensor:  which one, 0, bytes of a block, number of blocks, words of the list of places, the list
//   end_of_record
//
// The blocks lie in the buffer in the order of the record, those of each tensor from a whole unit on.
#include "src/spill_fill_ops.h"

#include "include/graph.h"
#include "include/log.h"
#include "include/op_registry.h"

using pelk::Role;

namespace {

constexpr uint32_t magic = 0xBF61D093, end_of_record = 0x91A44AD4;
constexpr size_t unit = 256;  // in which compressed data moves, too
// 1 and 256 both give 256, 257 gives 512, and 0 stays 0.
constexpr size_t whole_units(size_t bytes) { return (bytes + unit - 1) / unit * unit; }

constexpr pelk::TensorKind const *words = &pelk::tensor_kind<cls::Int32>, *blocks = &pelk::blocks_of_any,
                                 *any = &pelk::tensor_kind<Tensor>;
constexpr pelk::Slot spill_slots[] = {
    {Role::out, words}, {Role::more_out, blocks}, {Role::in, words}, {Role::more_in, blocks}};
constexpr pelk::Slot fill_slots[] = {
    {Role::more_out, blocks}, {Role::in, words}, {Role::in, words}, {Role::more_in, any}};

}  // namespace

// What sets the two ops apart. Both DMA flags concern the side of the buffer, which is the
// destination of a spill and the source of a fill.
struct SpillFillOp::Direction {
  pelk::Signature signature;
  bool back;  // into the fast memory
  uint64_t flags;
  uint32_t dma, dma_compressed;
};
constinit SpillFillOp::Direction const SpillFillOp::spill = {
    {spill_slots}, false, pelk::uses_dma | pelk::is_spill, pelk::dma_bypass_dst, pelk::dma_compressed_dst};
constinit SpillFillOp::Direction const SpillFillOp::fill = {
    {fill_slots}, true, pelk::uses_dma | pelk::is_fill, pelk::dma_bypass_src, pelk::dma_compressed_src};

SpillFillOp::SpillFillOp(Direction const& d, Graph& g, uint64_t id, Operands operands)
    : BlockMoveOp(d.signature, g, id, std::move(operands)), direction_(d) {}
SpillFillOp::SpillFillOp(Direction const& d, Graph& g, pelk::Deserializer& from)
    : BlockMoveOp(d.signature, g, from), direction_(d) {}
uint64_t SpillFillOp::get_flag_word() const { return direction_.flags; }

pelk::BlockTable SpillFillOp::moved(uint32_t i) const {
  if (direction_.back) return i < outputs_.size() ? pelk::block_table(*outputs_[i]) : pelk::BlockTable();
  // The first input of a spill is not one of the moved tensors, so tensor i is input i + 1. An
  // index beyond the tensors gives an empty table.
  return i < inputs_.size() - 1 ? pelk::block_table(*inputs_[i + 1]) : pelk::BlockTable();
}

std::vector<uint32_t> pelk::spillfill_build_dma_record(std::span<MovedBlocks const> tensors) {
  std::vector<uint32_t> record = {magic, 0, 0};
  for (uint32_t i = 0; i < tensors.size(); ++i) {
    auto const& [bytes, places] = tensors[i];
    // A tensor without blocks gets no entry, but the others keep their index, so the indices in a
    // record may have gaps.
    if (places.empty()) continue;
    size_t const head = record.size();
    record.insert(record.end(), {i, 0, uint32_t(bytes), uint32_t(places.size()), 0});
    write_places(record, places);
    // One less than the words of the list: with 5 words of head and a list of 3, the size has
    // grown by 8 and 2 is stored. execute() adds the one again when it steps to the next tensor.
    record[head + 4] = uint32_t(record.size() - head - 6);
    ++record[1];
    // Rounded once for the whole tensor, not for each block. A single block of 300 bytes takes
    // 512.
    record[2] += uint32_t(whole_units(bytes * places.size()));
  }
  record.push_back(end_of_record);
  return record;
}

GraphStatus SpillFillOp::execute() const {
  bool const back = direction_.back, compressed = graph().is_spill_fill_compression_enabled();
  uint32_t const flags = direction_.dma | (compressed ? direction_.dma_compressed : 0);
  Tensor const& buffer = back ? *input(1) : *output(0);
  char* const start = static_cast<char*>(buffer.raw_data());
  size_t const room = start ? buffer.total_storage_bytes() : 0;
  std::span<uint32_t const> const all = record();
  // Reading beyond the end gives 0, so a record that was cut short fails the tests below instead
  // of leaving the span.
  auto const word = [&](size_t i) { return i < all.size() ? all[i] : 0; };

  uint32_t const tensors = word(1);
  // The shortest record has 11 words: 3 in front, 5 for one tensor, 2 for its list and the end
  // mark.
  if (all.size() <= 10 || word(0) != magic || tensors == 0 || tensors > 0xFFFF || word(2) > room) {
    log_line("tarsine/src/graph_spillfill:2102:bad DMA header 0x%x 0x%x 0x%x\n", word(0), word(0), tensors);
    return 255;
  }
  size_t at = 3, offset = 0;
  for (uint32_t i = 0; i < tensors; ++i) {
    uint32_t const which = word(at), bytes = word(at + 2), count = word(at + 3), length = word(at + 4);
    pelk::BlockTable const table = moved(which);
    // Compressed data moves in whole units, so a block of 300 bytes is copied as 512.
    size_t const copied = compressed ? whole_units(bytes) : bytes;  // of each block
    char* position = start + offset;
    // Several blocks lie `bytes` apart, so that has to be a multiple of 256, and below 2^24. Only
    // a lone block can have an odd size, and thus be rounded up. The test of `offset` against
    // `room` comes before the subtraction, which would wrap otherwise.
    if (bytes > table.block_bytes || count == 0 || (count > 1 && bytes & 0xFF0000FF) || offset > room ||
        copied * count > room - offset || length == 0 || length > count ||
        reinterpret_cast<uintptr_t>(position) % unit != 0) {
      log_line("tarsine/src/graph_spillfill:2121:bad DMA tensor header 0x%x 0x%x 0x%x 0x%x 0x%x %p\n", which,
               word(at + 1), bytes, count, length, static_cast<void*>(position));
      return 255;
    }
    // Moves `n` blocks with neighbouring places. `position` runs on from call to call, so the runs
    // have to come in the order in which the blocks lie in the buffer.
    auto const copy = [&](uint32_t place, uint32_t n) {
      auto const block = [&](uint32_t i) { return static_cast<char*>(table.blocks[place + i]); };
      auto const kept = [&](uint32_t i) { return position + size_t(i) * bytes; };
      // Where more than the block's own bytes move, the block has to start on a unit as well.
      if (copied > bytes && reinterpret_cast<uintptr_t>(block(0)) % unit != 0) return false;
      bool const done = back ? pelk::copy_blocks(graph().dma, n, copied, flags, block, kept)
                             : pelk::copy_blocks(graph().dma, n, copied, flags, kept, block);
      position += size_t(n) * bytes;
      return done;
    };
    // The list has to use up exactly the words that its head states, otherwise the next head would
    // be read from the wrong place.
    if (pelk::read_places(all.subspan(at + 5), count, table.blocks.size(), copy) != length) {
      log_line("tarsine/src/graph_spillfill:2155:sync error in dma control, tens record %d\n", int(which));
      return 255;
    }
    at += 5 + length + 1;
    // The same rounding as in the builder, so the next tensor starts on a unit again.
    offset += whole_units(size_t(bytes) * count);
  }
  if (word(at) == end_of_record) return 0;
  log_line("tarsine/src/graph_spillfill:2160:improper dma control record");
  return 255;
}

void pelk::register_spill_fill_ops() {
  deserialize_op_register(typeid(SpillOp), read_op<SpillOp>);
  deserialize_op_register(typeid(FillOp), read_op<FillOp>);
}
