// Ops that move blocks of tensors, and their control records, which say what moves.
//
// Records name the blocks of a tensor by their places in its table. One word is one block; `several` | the
// first place, then a number, are several in a row. Persisted, don't change.
#pragma once
#include <span>
#include <vector>

#include "include/graph.h"

namespace pelk {

constexpr uint32_t several = 1u << 31, end_of_blocks = 0x7FFFFFFF;

// Appends some places, which ascend, and the end.
void write_places(std::vector<uint32_t>& record, std::span<uint32_t const> places);

// Reads places that may come from anybody: they have to be `count` blocks of a table with `length` entries.
// f(first, n) takes those in a row, and returns false to stop. The number of words before the end; 0 on
// failure.
template <class F> size_t read_places(std::span<uint32_t const> words, uint32_t count, size_t length, F f) {
  size_t at = 0;
  auto const next = [&] { return at < words.size() ? words[at++] : end_of_blocks; };
  while (count > 0) {
    uint32_t const word = next(), first = word & ~several, n = word & several ? next() : 1;
    if (first >= length || n > length - first || n == 0 || n > count || !f(first, n)) return 0;
    count -= n;
  }
  return at < words.size() && words[at] == end_of_blocks ? at : 0;
}

// Queues copies of n blocks, from(i) to to(i). Those that follow each other at both ends go in one piece.
// False where a block is missing.
template <class To, class From>
bool copy_blocks(DMA_Manager& dma, uint32_t n, size_t bytes, uint32_t flags, To to, From from) {
  for (uint32_t i = 0, together; i < n; i += together) {
    char *const dst = to(i), *const src = from(i);
    for (char const* p : {dst, src})
      if (!p || p == absent_block) return false;
    for (together = 1; i + together < n; ++together)
      if (to(i + together) != dst + together * bytes || from(i + together) != src + together * bytes) break;
    dma.do_memcpy(dst, src, together * bytes, flags);
  }
  return true;
}

// The block table of a tensor.
struct BlockTable {
  std::span<void*> blocks;
  size_t block_bytes;
};
BlockTable block_table(Tensor const&);

// The first input of such an op is its record.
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
  BlockMoveOp(Signature const&, Graph&, uint64_t id, Operands);  // the same
  BlockMoveOp(Signature const&, Graph&, Deserializer&);
  std::span<uint32_t const> record() const;

 private:
  Signature const& signature_;
};

// New ops in the graph's map: a constant with a record, and one that follows it.
Tensor const* add_record(Graph&, uint64_t id_hint, std::vector<uint32_t> const& words);
template <class O> Op* add_block_move(Graph& g, uint64_t id_hint, BlockMoveOp::Operands o) {
  uint64_t const id = g.new_id({id_hint}).id;
  return (g.op_map[id] = std::make_unique<O>(g, id, std::move(o))).get();
}

// What such ops take besides: any tensor with blocks.
inline constexpr TensorKind blocks_of_any = {
    nullptr, DType::Multi, [](Tensor const* t) { return dynamic_cast<LayoutTensor const*>(t) != nullptr; },
    nullptr};

}  // namespace pelk
