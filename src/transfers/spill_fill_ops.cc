// The control record of a pair. Persisted, don't change:
//
//   magic, number of tensors, bytes of the buffer
//   of each tensor:  which one, 0, bytes of a block, number of blocks, words of the list of places, the list
//   end_of_record
//
// The blocks lie in the buffer in the order of the record, those of each tensor from a whole unit on.
#include "src/transfers/spill_fill_ops.h"

#include "include/fa_alloc.h"
#include "include/log.h"
#include "include/op_registry.h"

using pelk::Role;

namespace {

constexpr uint32_t magic = 0xBF61D093, end_of_record = 0x91A44AD4;
constexpr size_t unit = 256;            // in which compressed data moves, too
// Three words of header, five of the tensor's entry, at least two of its list and the end mark: 3
// + 5 + 2 + 1 = 11.
constexpr size_t shortest_record = 11;  // words, for one block
constexpr uint32_t most_tensors = 0xFFFF;
constexpr uint32_t largest_of_several = 0xFFFF00;  // bytes of a block

// Null passes, too, so the room has to be checked separately.
bool at_a_unit(void const* p) { return reinterpret_cast<uintptr_t>(p) % unit == 0; }

constexpr pelk::TensorKind const *words = &pelk::tensor_kind<cls::Int32>, *blocks = &pelk::blocks_of_any,
                                 *any = &pelk::tensor_kind<Tensor>;
constexpr pelk::Slot spill_slots[] = {
    {Role::out, words}, {Role::more_out, blocks}, {Role::in, words}, {Role::more_in, blocks}};
// The order of the slots is the order of the operands. The tensors beside the buffer may be of any
// kind here, since no block is copied from them.
constexpr pelk::Slot fill_slots[] = {
    {Role::more_out, blocks}, {Role::in, words}, {Role::in, words}, {Role::more_in, any}};

}  // namespace

// All that differs between the two ops. The ops hold a reference to one of the two constants
// below, and execute and move_tensor serve both ways.
struct SpillFillOp::Direction {
  pelk::Signature signature;
  bool back;  // into the fast memory
  uint64_t op_flags;
  uint32_t dma_flags, compression_flag;
};
constinit SpillFillOp::Direction const SpillFillOp::spill = {
    {spill_slots}, false, pelk::uses_dma | pelk::is_spill, pelk::dma_bypass_dst, pelk::dma_compressed_dst};
constinit SpillFillOp::Direction const SpillFillOp::fill = {
    {fill_slots}, true, pelk::uses_dma | pelk::is_fill, pelk::dma_bypass_src, pelk::dma_compressed_src};

SpillFillOp::SpillFillOp(Direction const& d, Graph& g, uint64_t id, Operands operands)
    : BlockMoveOp(d.signature, g, id, std::move(operands)), direction_(d) {}
SpillFillOp::SpillFillOp(Direction const& d, Graph& g, pelk::Deserializer& from)
    : BlockMoveOp(d.signature, g, from), direction_(d) {}
uint64_t SpillFillOp::get_flag_word() const { return direction_.op_flags; }

pelk::SpillRecord pelk::spillfill_build_dma_record(std::span<MovedBlocks const> tensors) {
  std::vector<uint32_t> body;
  uint32_t entries = 0, buffer_bytes = 0;
  for (uint32_t i = 0; i < tensors.size(); ++i) {
    auto const& [block_bytes, places] = tensors[i];
    // A tensor without places gets no entry, but the others keep their numbers. If the first of
    // two has none and the second has three blocks of 2048 bytes, the record has one entry, with
    // the number 1, and the buffer takes 6144 bytes.
    if (places.empty()) continue;
    std::vector<uint32_t> list;
    write_places(list, places);
    // The list's own length is written less one, and move_tensor adds the one again.
    body.insert(body.end(),
                {i, 0, uint32_t(block_bytes), uint32_t(places.size()), uint32_t(list.size() - 1)});
    body.insert(body.end(), list.begin(), list.end());
    ++entries;
    buffer_bytes += uint32_t(fa::round_up(block_bytes * places.size(), unit));
  }
  // The header goes in last because its counts are known only after the loop.
  body.insert(body.begin(), {magic, entries, buffer_bytes});
  body.push_back(end_of_record);
  return {std::move(body), buffer_bytes};
}

GraphStatus SpillFillOp::execute() const {
  Tensor const& storage = direction_.back ? *input(1) : *output(0);
  char* const start = static_cast<char*>(storage.raw_data());
  // A tensor without memory gives an empty buffer, so that a record asking for any bytes is
  // refused below.
  std::span<char> buffer(start, start ? storage.total_storage_bytes() : 0);

  pelk::RecordReader reader = record();
  // The declarators are evaluated from left to right, so the calls of next() follow the order of
  // the words. The same holds in move_tensor.
  uint32_t const first_word = reader.next(), tensors = reader.next(), total_bytes = reader.next();
  if (reader.words().size() < shortest_record || first_word != magic || tensors == 0 ||
      tensors > most_tensors || total_bytes > buffer.size()) {
    log_line("tarsine/src/graph_spillfill:2102:bad DMA header 0x%x 0x%x 0x%x\n", first_word, first_word,
             tensors);
    return status::error;
  }
  // Each call cuts its own part off the front of the buffer, so the entries have to be followed in
  // the order of the record.
  for (uint32_t i = 0; i < tensors; ++i)
    if (!move_tensor(reader, buffer)) return status::error;
  if (reader.next() == end_of_record) return 0;
  log_line("tarsine/src/graph_spillfill:2160:improper dma control record");
  return status::error;
}

// Follows the record's entry for one tensor, whose blocks lie at the front of `buffer`. Leaves the rest of
// it.
bool SpillFillOp::move_tensor(pelk::RecordReader& reader, std::span<char>& buffer) const {
  uint32_t const which = reader.next(), reserved = reader.next(), bytes = reader.next();
  uint32_t const count = reader.next(), list_words = reader.next();
  pelk::BlockTable const table = direction_.back ? output_table(which) : input_table(which);
  bool const compressed = graph().is_spill_fill_compression_enabled();
  // Compressed data needs whole units: a block of 100 bytes gets room for 256. It makes a
  // difference only for a single block, as several must have a multiple of 256 bytes anyway.
  size_t const room_each = compressed ? fa::round_up(bytes, unit) : bytes;

  // Several blocks lie directly behind one another, so each begins at a unit only if their size is
  // a multiple of it. A single block may have an odd size.
  bool const blocks_fit = !table.blocks.empty() && bytes <= table.block_bytes &&
                          (count == 1 || (bytes % unit == 0 && bytes <= largest_of_several));
  bool const buffer_fits = at_a_unit(buffer.data()) && room_each * count <= buffer.size();
  if (!blocks_fit || !buffer_fits || list_words == 0 || list_words > count) {
    log_line("tarsine/src/graph_spillfill:2121:bad DMA tensor header 0x%x 0x%x 0x%x 0x%x 0x%x %p\n", which,
             reserved, bytes, count, list_words, static_cast<void*>(buffer.data()));
    return false;
  }

  uint32_t const flags = direction_.dma_flags | (compressed ? direction_.compression_flag : 0);
  char* position = buffer.data();
  auto const copy = [&](uint32_t first, uint32_t n) {
    auto const block = [&](uint32_t i) { return table.address(first + i); };
    // Captures the start of this stretch by value before position moves on to the next. With
    // blocks of 2048 bytes, a stretch of two begins at 0 and the one after it at 4096.
    auto const kept = [start = position, bytes](uint32_t i) { return start + size_t(i) * bytes; };
    position += size_t(n) * bytes;
    // The last unit of a block is its own only where its first one is.
    size_t const copied = at_a_unit(block(0)) ? room_each : bytes;
    // The destination comes before the source: a fill writes the tensor's blocks, a spill the
    // buffer.
    return direction_.back ? pelk::copy_blocks(graph().dma, n, copied, flags, block, kept)
                           : pelk::copy_blocks(graph().dma, n, copied, flags, kept, block);
  };
  // Worked out before the list is read, since reading moves the position. A list that ends
  // elsewhere than its entry says is an error even if all its places were good.
  size_t const behind_list = reader.position() + list_words + 1;
  if (!reader.read_places(count, table.blocks.size(), copy) || reader.position() != behind_list) {
    log_line("tarsine/src/graph_spillfill:2155:sync error in dma control, tens record %d\n", int(which));
    return false;
  }
  // The last block may end before its unit does: with 100 bytes left, rounding gives 256, and
  // subspan must not go beyond the end. The next tensor begins at a whole unit, as
  // spillfill_build_dma_record has counted it.
  buffer = buffer.subspan(std::min(buffer.size(), fa::round_up(size_t(bytes) * count, unit)));
  return true;
}

void pelk::register_spill_fill_ops() {
  deserialize_op_register(typeid(SpillOp), read_op<SpillOp>);
  deserialize_op_register(typeid(FillOp), read_op<FillOp>);
}
