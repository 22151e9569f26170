// A null op does nothing when the graph runs, but its outputs must exist, and at their place in the run list:
// lifetimes and memory follow from it. So a dummy takes its outputs over, and its inputs are free.
#include <unordered_map>
#include <unordered_set>

#include "include/graph.h"
#include "include/op_registry.h"

namespace pelk {

// Of an op with one output. Persisted, don't change: the names of both classes.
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
  void read_output(Deserializer& d) { outputs_.push_back(d.deserialize_tensor(graph())); }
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

namespace {

// Ops with more outputs than a dummy holds stay what they are.
Op* replace_by_dummy(Graph& g, Op& op) {
  OpPtr& owner = g.op_map.at(op.id());
  uint32_t const outputs = op.num_inputs_outputs().outputs;
  if (outputs == 1) owner = std::make_unique<pelk::DummyOpBase>(g, op);
  if (outputs == 2) owner = std::make_unique<pelk::DummyOp<2>>(g, op);
  return owner.get();
}

// Builds a run list in which each null op stands just before the first op that reads one of its outputs.
class NullOpPlacer {
 public:
  explicit NullOpPlacer(std::span<Op* const> null_ops) : waiting_(null_ops.begin(), null_ops.end()) {
    for (Op* const op : null_ops)
      for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i)
        producers_.try_emplace(op->get_input_output(i, false), op);
  }

  // Appends the op, behind the null ops that it reads and those that they read.
  void append(Op* op) {
    waiting_.insert(op);
    for (stack_ = {op}; !stack_.empty();) {
      Op* const top = stack_.back();
      if (is_waiting(top) && push_producers(*top)) continue;
      place(top);
      stack_.pop_back();
    }
  }
  bool is_waiting(Op* op) const { return waiting_.contains(op); }

  std::vector<Op*> run_list;

 private:
  // Whether any has to come first. Those without inputs are placed at once.
  bool push_producers(Op const& op) {
    size_t const before = stack_.size();
    for (uint32_t i = 0; i < op.num_inputs_outputs().inputs; ++i) {
      auto const producer = producers_.find(op.get_input_output(i, true));
      if (producer == producers_.end() || !is_waiting(producer->second)) continue;
      if (producer->second->num_inputs_outputs().inputs == 0) {
        place(producer->second);
      } else {
        stack_.push_back(producer->second);
      }
    }
    return stack_.size() > before;
  }
  void place(Op* op) {
    if (waiting_.erase(op)) run_list.push_back(op);
  }

  std::unordered_map<Tensor const*, Op*> producers_;
  std::unordered_set<Op*> waiting_;
  std::vector<Op*> stack_;
};

}  // namespace

GraphStatus Graph::process_null_ops_to_dummy(std::vector<Op*>& list, std::vector<Op*>& null_ops) {
  for (Op*& op : null_ops) op = replace_by_dummy(*this, *op);
  NullOpPlacer placer(null_ops);
  for (Op* const op : list) placer.append(op);
  list = std::move(placer.run_list);
  for (Op* const op : null_ops)
    if (placer.is_waiting(op)) op_map.erase(op->id());
  std::erase_if(null_ops, [&](Op* op) { return placer.is_waiting(op); });
  return 0;
}
