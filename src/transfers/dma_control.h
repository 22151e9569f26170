// Ops that move blocks of tensors, and their control records, which say what moves.
//
// Records name the blocks of a tensor by their places in its table. One word is one block; `several` | the
// first place, then a number, are several in a row; `end_of_places` follows. Persisted, don't change.
#pragma once
#include <span>
#include <vector>

#include "include/graph.h"

namespace pelk {

constexpr uint32_t several = 1u << 31, end_of_places = 0x7FFFFFFF;

// Appends some places, which ascend, and the end.
void write_places(std::vector<uint32_t>& record, std::span<uint32_t const> places);

// Goes through a record that may come from anybody. Behind its end there are zeros.
class RecordReader {
 public:
  explicit RecordReader(std::span<uint32_t const> words) : words_(words) {}

  uint32_t next() {
    size_t const at = position_++;
    return at < words_.size() ? words_[at] : 0;
  }

  // Reads the places of `count` blocks in a table of `length`, and their end. f(first, n) takes those in a
  // row. False where the words are something else, or f is.
  template <class F> bool read_places(uint32_t count, size_t length, F f) {
    while (count > 0) {
      uint32_t const word = next(), first = word & ~several, n = word & several ? next() : 1;
      if (past_end() || n == 0 || n > count || size_t(first) + n > length || !f(first, n)) return false;
      count -= n;
    }
    return next() == end_of_places;
  }

  std::span<uint32_t const> words() const { return words_; }
  size_t position() const { return position_; }
  bool past_end() const { return position_ > words_.size(); }

 private:
  std::span<uint32_t const> words_;
  size_t position_ = 0;
};

// Queues copies of n blocks, from(i) to to(i). Those that follow each other at both ends go in one piece.
// False where a block is missing.
template <class To, class From>
bool copy_blocks(DMA_Manager& dma, uint32_t n, size_t bytes, uint32_t flags, To to, From from) {
  for (uint32_t i = 0; i < n;) {
    char* const dst = to(i);
    char const* const src = from(i);
    if (!dst || dst == absent_block || !src || src == absent_block) return false;
    size_t together = bytes;
    for (++i; i < n && to(i) == dst + together && from(i) == src + together; ++i) together += bytes;
    dma.do_memcpy(dst, src, together, flags);
  }
  return true;
}

// The block table of a tensor; a flat one has one block.
struct BlockTable {
  explicit BlockTable(Tensor const&);  // which must be a LayoutTensor
  BlockTable() = default;
  char* address(uint32_t place) const { return static_cast<char*>(blocks[place]); }

  std::span<void*> blocks;
  size_t block_bytes = 0;
};

// The first input of such an op is its record. The op only queues the copies.
class BlockMoveOp : public VariadicOpBase {
 public:
  struct Operands {
    std::vector<Tensor const*> inputs;
    std::vector<TensorPtr> outputs;
  };

  GraphStatus prepare(OpIoPtrs const&, bool) override { return 0; }
  bool is_valid() const override { return false; }
  Signature const* signature() const override { return &signature_; }
  bool set_input(uint32_t, Tensor const*) override;  // throws std::bad_cast for a tensor of another class
  void serialize(Serializer&) const override;

 protected:
  BlockMoveOp(Signature const&, Graph&, uint64_t id, Operands);  // throws the same
  BlockMoveOp(Signature const&, Graph&, Deserializer&);

  RecordReader record() const;
  // Of tensor i behind the record, and of output i. Empty where there are not so many.
  BlockTable input_table(uint32_t i) const;
  BlockTable output_table(uint32_t i) const;

 private:
  Signature const& signature_;
};

// A row of n words: how records and buffers are described.
inline OutputDef words_def(uint32_t n) { return {4, DType::Int32, {1, 1, 1, n}, 0, 1}; }

// Puts a constant with a record into the graph's op map, and returns its tensor.
Tensor const* add_record(Graph&, uint64_t id_hint, std::vector<uint32_t> const& words);

// Puts a new op of class O there. The run list is the caller's business.
template <class O> Op* add_block_move(Graph& g, uint64_t id_hint, BlockMoveOp::Operands o) {
  uint64_t const id = g.new_id({id_hint}).id;
  return (g.op_map[id] = std::make_unique<O>(g, id, std::move(o))).get();
}

// What such ops take besides: any tensor with blocks.
inline constexpr TensorKind blocks_of_any = {
    nullptr, DType::Multi, [](Tensor const* t) { return dynamic_cast<LayoutTensor const*>(t) != nullptr; },
    nullptr};

}  // namespace pelk
