/*
 * Builds, stores and reads back ops whose first input is a control record. The Signature decides
 * which operands fit: a new op is checked as a whole and set_input checks the kind of the tensor,
 * while an op from a stored graph is checked here by its operand counts. Derived classes reach the
 * record and the block tables through the protected methods.
 */
#include "src/transfers/block_move_op.h"

#include <algorithm>
#include <typeinfo>

namespace pelk {

Tensor const* add_record(Graph& g, uint64_t id_hint, std::vector<uint32_t> const& words) {
  uint64_t const id = g.new_id({id_hint}).id;
  auto constant = std::make_unique<ConstWrapperOp>(g, id, words_def(uint32_t(words.size())), words.data());
  // Taken before the owning pointer moves into the map; the move leaves the op itself at its
  // address.
  Tensor const* const record = constant->get_input_output(0, false);
  g.op_map[id] = std::move(constant);
  return record;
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
  uint32_t const inputs = d.deserialize_count(1);
  make_room({inputs, 0});
  d.read_refs(inputs_);
  make_room({inputs, d.deserialize_count(1)});  // the inputs stay where they are
  for (TensorPtr& t : outputs_) t = d.deserialize_tensor(graph());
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

RecordReader BlockMoveOp::record() const {
  auto const& t = static_cast<cls::Int32 const&>(*input(0));
  auto const* const words = static_cast<uint32_t const*>(t.raw_data());
  // A missing or misaligned record becomes one of zero words, so that no word is loaded through
  // such a pointer.
  bool const readable = words && reinterpret_cast<uintptr_t>(words) % alignof(uint32_t) == 0;
  return RecordReader({words, readable ? t.total_storage_elements() : 0});
}

BlockTable BlockMoveOp::input_table(uint32_t i) const {
  // Input 0 is the record: with 3 inputs, i = 1 gives input 2, and i = 2 an empty table. Without a
  // record the subtraction would wrap around.
  return i < inputs_.size() - 1 ? BlockTable(*inputs_[i + 1]) : BlockTable();
}

BlockTable BlockMoveOp::output_table(uint32_t i) const {
  return i < outputs_.size() ? BlockTable(*outputs_[i]) : BlockTable();
}

}  // namespace pelk
