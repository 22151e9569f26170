// A null op does nothing when the graph runs, but its outputs must exist, and at their place in the run list:
// lifetimes and memory follow from it. So a dummy takes its outputs over, and its inputs are free.
#include <unordered_map>
#include <unordered_set>

#include "include/graph.h"
#include "include/op_registry.h"

namespace pelk {

class DummyOpBase : public MetaOpBase {
 public:
  DummyOpBase(Graph& g, Op& source) : MetaOpBase(g, source.id()) {
    for (uint32_t i = 0; i < source.num_inputs_outputs().outputs; ++i)
      outputs_.push_back(source.steal_output(i));
  }
  DummyOpBase(Graph& g, Deserializer& d) : MetaOpBase(g, d) { read_output(d); }

  GraphStatus execute() const override { return 0; }
  RunItem compile() const override { return {no_op_function, nullptr}; }
  IoCounts num_inputs_outputs() const override { return {0, uint32_t(outputs_.size())}; }
  Tensor const* get_input_output(uint32_t i, bool input) const override {
    return input || i >= outputs_.size() ? nullptr : outputs_[i].get();
  }
  uint64_t get_flag_word() const override { return null_exec; }
  void serialize(Serializer& s) const override {
    serialize_common(s);
    outputs_[0]->serialize(s);
  }

 protected:
  void read_output(Deserializer& d) { outputs_.push_back(d.deserialize_tensor(this, graph())); }
  std::vector<TensorPtr> outputs_;
};

// Of an op with up to N outputs.
template <uint32_t N> class DummyOp final : public DummyOpBase {
 public:
  using DummyOpBase::DummyOpBase;
  DummyOp(Graph& g, Deserializer& d) : DummyOpBase(g, d) {
    uint32_t const n = d.simple_deserialize();
    if (n < 1 || n > N) throw std::runtime_error("wrong number of operands");
    while (outputs_.size() < n) read_output(d);
  }
  void serialize(Serializer& s) const override {
    DummyOpBase::serialize(s);
    s.serialize_uint32(outputs_.size());
    for (size_t i = 1; i < outputs_.size(); ++i) outputs_[i]->serialize(s);
  }
};

void register_dummy_ops() {
  deserialize_op_register(typeid(DummyOpBase), read_op<DummyOpBase>);
  deserialize_op_register(typeid(DummyOp<2>), read_op<DummyOp<2>>);
}

}  // namespace pelk

// Puts each null op just before the first op that reads one of its outputs, and those that it reads itself
// before it. Those that nobody reads end here.
GraphStatus Graph::process_null_ops_to_dummy(std::vector<Op*>& list, std::vector<Op*>& null_ops) {
  std::unordered_map<Tensor const*, Op*> source;
  for (Op*& op : null_ops) {
    uint32_t const n = op->num_inputs_outputs().outputs;
    if (n == 1 || n == 2) {
      OpPtr& owner = op_map.at(op->id());
      owner = n == 1 ? std::make_unique<pelk::DummyOpBase>(*this, *op)
                     : std::make_unique<pelk::DummyOp<2>>(*this, *op);
      op = owner.get();
    }
    for (uint32_t i = 0; i < n; ++i) source.try_emplace(op->get_input_output(i, false), op);
  }

  std::unordered_set<Op*> waiting(null_ops.begin(), null_ops.end());
  std::vector<Op*> placed, next;  // the last of `next` first
  auto const place = [&](Op* op) { waiting.erase(op), placed.push_back(op); };
  for (Op* const op : list)
    for (next = {op}; !next.empty();) {
      Op* const x = next.back();
      next.pop_back();
      if (x != op && !waiting.count(x)) continue;
      bool ready = true;
      for (uint32_t i = 0; i < x->num_inputs_outputs().inputs; ++i) {
        auto const from = source.find(x->get_input_output(i, true));
        if (from == source.end() || !waiting.count(from->second)) continue;
        if (from->second->num_inputs_outputs().inputs == 0) {
          place(from->second);
          continue;
        }
        if (ready) next.push_back(x);
        next.push_back(from->second);
        ready = false;
      }
      if (ready) place(x);
    }
  list = std::move(placed);
  for (Op* const unread : waiting) op_map.erase(unread->id());
  return 0;
}
