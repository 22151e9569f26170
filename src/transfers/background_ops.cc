/*
 * Splits the run of an op into a start and a wait, joined by a TensorBundle that gives access to
 * the worker's outputs. The start op owns both worker and bundle, while the wait op only points to
 * the bundle and to the inputs. In a stored graph the start therefore has to come before its wait.
 */
#include "src/transfers/background_ops.h"

Tensor const* TensorBundle::at(uint32_t i) const {
  if (i >= size()) throw std::range_error("TensorBundle");
  return worker_.get_input_output(i, false);
}

namespace pelk {

// The inner op may not itself wait or start something: it would wait for itself, or go unnoticed.
bool StartOp::operands_fit() const {
  return worker_->operands_fit() && !(worker_->get_flag_word() & (for_zel | for_dma));
}

void StartOp::serialize(Serializer& s) const {
  // The reading constructor takes the worker before the bundle, so both have to be written in this
  // order.
  serialize_common(s);
  worker_->serialize(s);
  s.add_written(&bundle_);
}

WaitOp::WaitOp(Graph& g, uint64_t id, StartOp const& start, Counts c)
    : Op(g, id),
      counts_(c),
      inputs_(nullptr, c == one_each ? 1 : start.num_inputs_outputs().inputs),
      bundle_(&start.bundle()) {
  for (uint32_t i = 0; i < inputs_.size(); ++i) inputs_[i] = start.get_input_output(i, true);
}

WaitOp::WaitOp(Graph& g, Deserializer& d, Counts c) : Op(g, d), counts_(c) {
  IoCounts n{2, 1};
  if (counts_ == stored) {
    // The count includes the bundle: for 3 inputs of the work a 4 is stored, then three
    // references, then the bundle's.
    n.inputs = d.deserialize_count(1);
    n.outputs = d.simple_deserialize();
  }
  inputs_.init(&g, n.inputs - 1);
  d.read_refs({inputs_.data(), inputs_.size()});
  bundle_ = read_bundle(d);
  if (n.outputs != bundle_->size()) throw std::runtime_error("wrong number of operands");
}

bool WaitOp::set_input(uint32_t i, Tensor const* t) {
  if (i >= inputs_.size()) return false;
  inputs_[i] = t;
  return true;
}

Tensor const* WaitOp::get_input_output(uint32_t i, bool input) const {
  if (!input) return bundle_->at(i);
  return i < inputs_.size() ? inputs_[i] : bundle_;
}

void WaitOp::serialize(Serializer& s) const {
  serialize_common(s);
  if (counts_ == stored) s.serialize_uint32(inputs_.size() + 1, bundle_->size());
  s.write_refs({inputs_.data(), inputs_.size()});
  s.write_ref1(bundle_);
}

TensorBundle const* read_bundle(Deserializer& d) {
  Tensor const* const t = d.read_known_ref();
  if (!is_exactly<TensorBundle>(t)) throw std::runtime_error("no op works on this tensor");
  return static_cast<TensorBundle const*>(t);
}

}  // namespace pelk
