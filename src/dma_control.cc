#include "src/dma_control.h"

#include "include/fa_alloc.h"
#include "include/graph.h"

namespace pelk {

void write_places(std::vector<uint32_t>& record, std::span<uint32_t const> places) {
  for (size_t i = 0, n; i < places.size(); i += n) {
    for (n = 1; i + n < places.size() && places[i + n] == places[i] + n;) ++n;
    record.push_back(n > 1 ? places[i] | several : places[i]);
    if (n > 1) record.push_back(uint32_t(n));
  }
  record.push_back(end_of_blocks);
}

BlockTable block_table(Tensor const& t) {
  Tensor::tensor_blockinfo info;
  t.clone_util(nullptr, nullptr, &info);
  return {{const_cast<void**>(info.src_blocks), info.nblocks}, info.blocksize};
}

Tensor const* add_record(Graph& g, uint64_t id_hint, std::vector<uint32_t> const& words) {
  uint64_t const id = g.new_id({id_hint}).id;
  OutputDef const d{4, DType::Int32, {1, 1, 1, uint32_t(words.size())}, 0, 1};
  return (g.op_map[id] = std::make_unique<ConstWrapperOp>(g, id, d, words.data()))
      ->get_input_output(0, false);
}

BlockMoveOp::BlockMoveOp(Signature const& s, Graph& g, uint64_t id, Operands o)
    : VariadicOpBase(g, id), signature_(s) {
  make_room({uint32_t(o.inputs.size()), uint32_t(o.outputs.size())});
  std::ranges::copy(o.inputs, inputs_.begin());
  std::ranges::move(o.outputs, outputs_.begin());
  if (!s.accepts(*this)) throw std::bad_cast();
}

BlockMoveOp::BlockMoveOp(Signature const& s, Graph& g, Deserializer& d)
    : VariadicOpBase(g, d), signature_(s) {
  uint32_t const inputs = d.simple_deserialize();
  if (inputs > d.remaining() / 4) throw std::length_error("deserialize underflow");
  make_room({inputs, 0});
  d.read_refs(inputs_);
  uint32_t const outputs = d.simple_deserialize();
  if (outputs > d.remaining() / 4) throw std::length_error("deserialize underflow");
  make_room({inputs, outputs});  // the inputs stay where they are
  for (TensorPtr& t : outputs_) t = d.deserialize_tensor(this, graph());
  if (!s.takes(num_inputs_outputs())) throw std::runtime_error("wrong number of operands");
}

void BlockMoveOp::serialize(Serializer& s) const {
  serialize_common(s);
  s.simple_serialize(uint32_t(inputs_.size()));
  s.write_refs(inputs_);
  s.simple_serialize(uint32_t(outputs_.size()));
  for (TensorPtr const& t : outputs_) t->serialize(s);
}

bool BlockMoveOp::set_input(uint32_t i, Tensor const* t) {
  if (i >= inputs_.size()) return false;
  if (!signature_.kind(i, true)->is(t)) throw std::bad_cast();
  return VariadicOpBase::set_input(i, t);
}

std::span<uint32_t const> BlockMoveOp::record() const {
  auto const& t = static_cast<cls::Int32 const&>(*input(0));
  auto const* const words = static_cast<uint32_t const*>(t.raw_data());
  bool const readable = words && reinterpret_cast<uintptr_t>(words) % alignof(uint32_t) == 0;
  return {words, readable ? t.total_storage_elements() : 0};
}

}  // namespace pelk
