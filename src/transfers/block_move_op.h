// Ops that move blocks of tensors, as their control records say.
#pragma once
#include "include/graph.h"
#include "src/transfers/dma_control.h"

namespace pelk {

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
