// Ops that leave their copying to the DMA engine. Persisted, don't change: the names of the classes.
#include <map>
#include <set>
#include <typeindex>

#include "include/op_registry.h"
#include "include/os_drel.h"
#include "src/transfers/background_ops.h"

namespace {

// Shapes behind the first input don't count.
bool copies_one_tensor(Op const& op) {
  auto [inputs, outputs] = op.num_inputs_outputs();
  while (inputs > 1 && pelk::is_exactly<TensorShape<4>>(op.get_input_output(inputs - 1, true))) --inputs;
  return inputs == 1 && outputs == 1;
}

// Runs the op, which queues transfers, and notes the last of them: also where the op fails.
class StartTransfers : public pelk::StartOp {
 public:
  using StartOp::StartOp;
  GraphStatus execute() const override {
    GraphStatus const status = run_.run(run_.argument, &graph());
    bundle().last_transfer = graph().dma.next_id() - 1;
    return status;
  }
  pelk::RunItem compile() const override {
    if (place_) return {no_op_function, nullptr};
    run_ = worker_->compile();
    return StartOp::compile();
  }
  uint64_t get_flag_word() const override { return pelk::for_dma | pelk::move_early; }

  // The output, if the op does nothing but copy constant weights into it.
  LayoutTensor* copied_weights() const {
    if (!copies_one_tensor(*worker_)) return nullptr;
    auto const* const in = dynamic_cast<LayoutTensor const*>(worker_->get_input_output(0, true));
    auto const* const out = dynamic_cast<LayoutTensor const*>(worker_->get_input_output(0, false));
    bool const copies = in && out && in->shape().flags & uint16_t(pelk::ShapeFlag::persistent) &&
                        in->def().layout.storage == LayoutDef::weights &&
                        &in->def().layout == &out->def().layout &&
                        in->total_storage_bytes() == out->total_storage_bytes();
    return copies ? const_cast<LayoutTensor*>(out) : nullptr;
  }
  // Lets the output lie where the constant does, so that nothing is left to copy.
  void read_in_place() {
    LayoutTensor& out = *copied_weights();
    if (!place_) place_ = out.raw_data();
    out.set_raw_data_despite_danger(worker_->get_input_output(0, true)->raw_data());
  }
  // A stored graph copies.
  void serialize(pelk::Serializer& s) const override {
    if (!place_) return StartOp::serialize(s);
    LayoutTensor& out = *copied_weights();
    void* const constant = out.raw_data();
    out.set_raw_data_despite_danger(place_);
    StartOp::serialize(s);
    out.set_raw_data_despite_danger(constant);
  }

 private:
  void* place_ = nullptr;  // of the output in fast memory, if it is read elsewhere
  mutable pelk::RunItem run_ = worker_->Executable::compile();  // until the op is compiled itself
};

class WaitForTransfers : public pelk::WaitOp {
 public:
  using WaitOp::WaitOp;
  GraphStatus execute() const override {
    PcyclePoint wait(true);
    graph().dma.wait_for(bundle().last_transfer);
    wait.stop();
    pelk::dma_wait_cycles += wait.cycles();
    return 0;
  }
  uint64_t get_flag_word() const override { return pelk::for_dma | pelk::move_late; }
};

}  // namespace

// One tensor is copied into another.
class DmaStartOp final : public StartTransfers {
 public:
  using StartTransfers::StartTransfers;
};
class DmaSyncOp final : public WaitForTransfers {
 public:
  DmaSyncOp(Graph& g, uint64_t id, DmaStartOp const& s) : WaitForTransfers(g, id, s, one_each) {}
  DmaSyncOp(Graph& g, pelk::Deserializer& d) : WaitForTransfers(g, d, one_each) {}
};

// Any others.
class DmaStartMultiOp final : public StartTransfers {
 public:
  using StartTransfers::StartTransfers;
};
class DmaSyncMultiOp final : public WaitForTransfers {
 public:
  using WaitForTransfers::WaitForTransfers;
};

void pelk::register_dma_ops() {
  deserialize_op_register(typeid(DmaStartOp), read_op<DmaStartOp>);
  deserialize_op_register(typeid(DmaSyncOp), read_op<DmaSyncOp>);
  deserialize_op_register(typeid(DmaStartMultiOp), read_op<DmaStartMultiOp>);
  deserialize_op_register(typeid(DmaSyncMultiOp), read_op<DmaSyncMultiOp>);
}

void pelk::read_weights_in_place(std::span<Op* const> run_list) {
  std::map<Tensor const*, StartTransfers*> copies;
  for (Op* const op : run_list)
    if (auto* const start = dynamic_cast<StartTransfers*>(op))
      if (Tensor const* const copy = start->copied_weights()) copies[copy] = start;

  std::set<std::type_index> others;  // classes of which there are tensors that no such op makes
  for (Op const* const op : run_list)
    for (bool const inputs : {true, false}) {
      auto const counts = op->num_inputs_outputs();
      for (uint32_t i = 0; i < (inputs ? counts.inputs : counts.outputs); ++i)
        if (Tensor const* const t = op->get_input_output(i, inputs); t && !copies.contains(t))
          others.insert(typeid(*t));
    }
  for (auto const& [copy, start] : copies)
    if (!others.contains(typeid(*copy))) start->read_in_place();
}

void Graph::make_dma_sync_pairs() {
  std::vector<Op*> with_pairs;
  for (Op* const op : run_list) {
    if (!(op->get_flag_word() & pelk::uses_dma))
      with_pairs.push_back(op);
    else if (copies_one_tensor(*op))
      pelk::run_in_background<DmaStartOp, DmaSyncOp>(*this, *op, with_pairs);
    else
      pelk::run_in_background<DmaStartMultiOp, DmaSyncMultiOp>(*this, *op, with_pairs);
  }
  run_list = std::move(with_pairs);
}
