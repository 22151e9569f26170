// Ops that leave their copying to the DMA engine. Persisted, don't change: the names of the classes.
#include "include/op_registry.h"
#include "include/os_drel.h"
#include "src/transfers/background_ops.h"

namespace {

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
    run_ = worker_->compile();
    return StartOp::compile();
  }
  uint64_t get_flag_word() const override { return pelk::for_dma | pelk::move_early; }

 private:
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

// Shapes behind the first input don't count.
static bool copies_one_tensor(Op const& op) {
  auto [inputs, outputs] = op.num_inputs_outputs();
  while (inputs > 1 && pelk::is_exactly<TensorShape<4>>(op.get_input_output(inputs - 1, true))) --inputs;
  return inputs == 1 && outputs == 1;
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
