// What all ops that are made from functions do alike.
#include "include/graph.h"
#include "include/log.h"
#include "include/op_registry.h"

namespace pelk {

// ---- Signatures

TensorKind const* Signature::kind(uint32_t index, bool input) const {
  Role const one = input ? Role::in : Role::out, more = input ? Role::more_in : Role::more_out;
  TensorKind const* of_further = nullptr;
  uint32_t next = 0;
  for (Slot const& slot : slots) {
    if (slot.role == one && next++ == index) return slot.kind;
    if (slot.role == more) of_further = slot.kind;
  }
  return of_further;
}

bool Signature::takes(IoCounts n) const {
  auto const fits = [&](uint32_t operands, Role one, Role more) {
    return count(more) ? operands >= count(one) : operands == count(one);
  };
  return fits(n.inputs, Role::in, Role::more_in) && fits(n.outputs, Role::out, Role::more_out);
}

bool Signature::accepts(OpIoPtrs const& io) const {
  if (!takes({uint32_t(io.inputs.size()), uint32_t(io.n_outputs)})) return false;
  for (uint32_t i = 0; i < io.inputs.size(); ++i)
    if (!kind(i, true)->is(io.inputs[i])) return false;
  for (uint32_t i = 0; i < io.outputs.size(); ++i)  // a clone has no descriptions
    if (!kind(i, false)->makes(*io.outputs[i], io.graph)) return false;
  return true;
}

bool Signature::accepts(Op const& op) const {
  IoCounts const n = op.num_inputs_outputs();
  if (!takes(n)) return false;
  for (uint32_t i = 0; i < n.inputs; ++i)
    if (!kind(i, true)->is(op.get_input_output(i, true))) return false;
  for (uint32_t i = 0; i < n.outputs; ++i)
    if (!kind(i, false)->is(op.get_input_output(i, false))) return false;
  return true;
}

bool Signature::makes_tcm() const {
  return std::any_of(slots.begin(), slots.end(), [](Slot const& s) {
    return (s.role == Role::out || s.role == Role::more_out) && s.kind->tcm();
  });
}

// ---- Ops

void TypicalOpUtil::create(OpIoPtrs const& io) {
  make_room({uint32_t(io.inputs.size()), uint32_t(io.n_outputs)});
  std::copy(io.inputs.begin(), io.inputs.end(), inputs_.begin());
  for (uint32_t i = 0; i < outputs_.size(); ++i)
    outputs_[i] = io.clone_source ? io.get_output_for_cloned_op(i)
                                  : signature()->kind(i, false)->make(*io.outputs[i], io.graph);
}

GraphStatus TypicalOpUtil::prepare(OpIoPtrs const& io, bool to_keep) {
  if (!to_keep && signature()->makes_tcm()) return status::not_before_a_run;
  for (uint32_t i = 0; i < inputs_.size(); ++i) {
    inputs_[i] = i < io.inputs.size() ? io.inputs[i] : nullptr;
    if (inputs_[i]) continue;
    log_line("tarsine/src/typical_op:81:Bad output, my id=%llx inp #%d\n", id() + 0ull, i);
    return status::error;
  }
  if (std::count(outputs_.begin(), outputs_.end(), nullptr)) return status::error;
  if (GraphStatus const s = place(); failed(s)) return s;
  return allocate();
}

bool TypicalOpUtil::set_input(uint32_t i, Tensor const* t) {
  if (i >= inputs_.size()) throw std::out_of_range("array::at");
  inputs_[i] = t;
  return true;
}

bool TypicalOpUtil::swap_output(uint32_t i, TensorPtr& t) {
  if (i >= outputs_.size() || (t && outputs_[i])) return false;
  std::swap(outputs_[i], t);
  return true;
}

uint64_t TypicalOpUtil::get_flag_word() const {
  op_reg_parms const* const known = op_info_map_lookup(get_type_extended());
  return known ? known->flags : 0;
}

// The numbers of operands in one word, references to the inputs, the outputs.
void TypicalOpUtil::serialize(Serializer& s) const {
  if (inputs_.size() > 0xFFFF || outputs_.size() > 0xFFFF) s.fail("too many operands");
  serialize_common(s);
  s.serialize_uint32(inputs_.size() | outputs_.size() << 16);
  s.write_refs(inputs_);
  for (TensorPtr const& t : outputs_) t->serialize(s);
}

void TypicalOpUtil::read(Deserializer& d) {
  uint32_t const word = d.simple_deserialize();
  IoCounts const n = {word & 0xFFFF, word >> 16};
  size_t const least_bytes = (n.inputs + n.outputs) * sizeof word;
  if (!signature()->takes(n) || least_bytes > d.remaining())
    throw std::runtime_error("wrong number of operands");
  make_room(n);
  d.read_refs(inputs_);
  for (TensorPtr& t : outputs_) t = d.deserialize_tensor(graph());
}

}  // namespace pelk
