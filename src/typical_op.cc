/*
 * Matches operands with signatures, which are lists of slots with a role and a kind, and handles
 * the operands of ops that have such a signature. The number of operands has to be checked before
 * their kinds, because a surplus operand has no kind. Creating an op sizes its operand arrays and
 * makes the outputs by their kinds; preparing it sets the inputs again, then places and allocates.
 * Storing and reading an op share one layout: a word with both counts, the inputs as references,
 * the outputs in full.
 */
#include "include/graph.h"
#include "include/log.h"
#include "include/op_registry.h"

namespace pelk {

// ---- Signatures

TensorKind const* Signature::kind(uint32_t i, bool input) const {
  TensorKind const* more = nullptr;
  for (Slot const& s : slots) {
    // Counts down only at slots of the right role. With the slots in, in, more_in, index 1 finds
    // the second and index 2 runs past both and gets the kind of more_in. Without such a slot the
    // result is null.
    if (s.role == (input ? Role::in : Role::out) && i-- == 0) return s.kind;
    if (s.role == (input ? Role::more_in : Role::more_out)) more = s.kind;
  }
  return more;
}

bool Signature::takes(IoCounts n) const {
  auto const fits = [&](uint32_t n, Role each, Role more) {
    // One fixed input and a more_in slot accept one, two or more inputs, but not none.
    return n == count(each) || (n > count(each) && count(more));
  };
  return fits(n.inputs, Role::in, Role::more_in) && fits(n.outputs, Role::out, Role::more_out);
}

bool Signature::accepts(OpIoPtrs const& io) const {
  if (!takes({uint32_t(io.inputs.size()), uint32_t(io.n_outputs)})) return false;
  for (uint32_t i = 0; i < io.inputs.size(); ++i)
    if (!kind(i, true)->is(io.inputs[i])) return false;
  for (uint32_t i = 0; i < io.outputs.size(); ++i)  // a clone has none: its outputs are of the right class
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
  // A clone takes over outputs that exist already, so no kind is asked to make them.
  for (uint32_t i = 0; i < outputs_.size(); ++i)
    outputs_[i] = io.clone_source ? io.get_output_for_cloned_op(i)
                                  : signature()->kind(i, false)->make(this, *io.outputs[i], io.graph);
}

GraphStatus TypicalOpUtil::prepare(OpIoPtrs const& io, bool to_keep) {
  // Refused before any input is changed.
  if (!to_keep && signature()->makes_tcm()) return 5;
  for (uint32_t i = 0; i < inputs_.size(); ++i) {
    inputs_[i] = i < io.inputs.size() ? io.inputs[i] : nullptr;
    if (inputs_[i]) continue;
    log_line("tarsine/src/typical_op:81:Bad output, my id=%llx inp #%d\n", (unsigned long long)id(), i);
    return 255;
  }
  if (std::count(outputs_.begin(), outputs_.end(), nullptr)) return 255;
  if (GraphStatus const s = place(); failed(s)) return s;
  return allocate();
}

GraphStatus TypicalOpUtil::allocate() { return allocate_generic(); }

bool TypicalOpUtil::set_input(uint32_t i, Tensor const* t) {
  if (i >= inputs_.size()) throw std::out_of_range("array::at");
  inputs_[i] = t;
  return true;
}

bool TypicalOpUtil::swap_output(uint32_t i, TensorPtr& t) {
  // Puts an output into an empty place or takes one out, but never exchanges two. A caller with
  // null in t receives the output and leaves the place empty.
  if (i >= outputs_.size() || (t && outputs_[i])) return false;
  std::swap(outputs_[i], t);
  return true;
}

uint64_t TypicalOpUtil::get_flag_word() const {
  op_reg_parms const* const known = op_info_map_lookup(get_type_extended());
  return known ? known->flags : 0;
}

void TypicalOpUtil::serialize(Serializer& s) const {
  if (inputs_.size() > 0xFFFF || outputs_.size() > 0xFFFF) s.fail("too many operands");
  serialize_common(s);
  // Inputs in the low half, outputs in the high one: two inputs and three outputs give 0x00030002.
  // The check above keeps the halves apart.
  s.serialize_uint32(inputs_.size() | outputs_.size() << 16);
  s.write_refs(inputs_);
  for (TensorPtr const& t : outputs_) t->serialize(s);
}

void TypicalOpUtil::read(Deserializer& d) {
  uint32_t const word = d.simple_deserialize();
  IoCounts const n = {word & 0xFFFF, word >> 16};
  // Checked before make_room, so that a damaged count can't ask for more operands than the
  // remaining bytes could describe at four bytes each.
  if (!signature()->takes(n) || (n.inputs + n.outputs) * 4 > d.remaining())
    throw std::runtime_error("wrong number of operands");
  make_room(n);
  d.read_refs(inputs_);
  for (TensorPtr& t : outputs_) t = d.deserialize_tensor(this, graph());
}

}  // namespace pelk
