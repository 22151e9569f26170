// Ops that let others run while they work. Such an op becomes two: one that starts it, and one that waits
// until it is done. Whatever needs neither its results nor its memory may run in between.
#pragma once
#include "include/graph.h"

// The outputs of an op that runs in the background, and how far it is. It is the output of the op that starts
// the work and the last input of the one that waits, so that everybody who orders ops sees what joins them.
// In a stored graph it has a number like any tensor, but no record.
class TensorBundle final : public FakeTensor {
 public:
  explicit TensorBundle(Op const& worker) : worker_(worker) {}
  TensorBundle(pelk::Deserializer& d, Op const& worker) : FakeTensor(d), worker_(worker) {}

  Op const& worker() const { return worker_; }
  uint32_t size() const { return worker_.num_inputs_outputs().outputs; }
  Tensor const* at(uint32_t i) const;  // throws std::range_error
  void enum_memory_blocks(pelk::MemBlockEnumerator& e) const override { worker_.enumerate_blocks(e, false); }
  void allocate_func(pelk::Allocator&, uint32_t) override {}

  // Written by each run.
  mutable pelk::DMA_Manager::dma_id last_transfer = 0;  // of work that the DMA engine does
  mutable pelk::BGExecutionReturn returned;             // of work on a vector thread

 private:
  Op const& worker_;
};

namespace pelk {

// Holds the op and starts it.
class StartOp : public Op {
 public:
  StartOp(Graph& g, uint64_t id, OpPtr worker) : Op(g, id), worker_(std::move(worker)), bundle_(*worker_) {}
  StartOp(Graph& g, Deserializer& d) : Op(g, d), worker_(d.deserialize_op(g)), bundle_(d, *worker_) {}

  TensorBundle const& bundle() const { return bundle_; }

  GraphStatus prepare(OpIoPtrs const&, bool) override { return 0; }
  GraphStatus allocate() override { return worker_->allocate(); }
  bool set_input(uint32_t i, Tensor const* t) override { return worker_->set_input(i, t); }
  bool is_valid() const override { return false; }
  IoCounts num_inputs_outputs() const override { return {worker_->num_inputs_outputs().inputs, 1}; }
  Tensor const* get_input_output(uint32_t i, bool input) const override {
    return input ? worker_->get_input_output(i, true) : &bundle_;
  }
  void enumerate_blocks(MemBlockEnumerator& e, bool inputs) const override {
    worker_->enumerate_blocks(e, inputs);
  }
  bool operands_fit() const override;
  void serialize(Serializer&) const override;

 protected:
  OpPtr const worker_;
  TensorBundle const bundle_;
};

// Waits for it. The inputs of the work are its own too: their memory is in use until then.
class WaitOp : public Op {
 public:
  // Whether the op's record tells its numbers of operands. Where not, it has the first input of the work, and
  // one output.
  enum Counts : bool { one_each, stored };

  WaitOp(Graph&, uint64_t id, StartOp const&, Counts = stored);
  WaitOp(Graph&, Deserializer&, Counts = stored);

  TensorBundle const& bundle() const { return *bundle_; }

  GraphStatus prepare(OpIoPtrs const&, bool) override { return 0; }
  GraphStatus allocate() override { return 0; }
  bool set_input(uint32_t, Tensor const*) override;  // any but the bundle
  bool is_valid() const override { return false; }
  IoCounts num_inputs_outputs() const override { return {uint32_t(inputs_.size()) + 1, bundle_->size()}; }
  Tensor const* get_input_output(uint32_t i, bool input) const override;
  void serialize(Serializer&) const override;

 private:
  Counts const counts_;
  cratevec<Tensor const*> inputs_;
  TensorBundle const* bundle_;
};

// What an op waits for: nothing, or the work of one or more others.
std::vector<TensorBundle const*> awaited_by(Op const&);

// Reads a reference to a bundle that was read before. Throws std::runtime_error for any other.
TensorBundle const* read_bundle(Deserializer&);

// Puts two ops in the place of one that is in the graph: one that starts it, under its id, and one that
// waits. Appends them to `run_list`.
template <class Start, class Wait>
void run_in_background(Graph& g, Op const& worker, std::vector<Op*>& run_list) {
  OpRef const id{worker.id()}, wait_id = g.new_id(id);
  OpPtr& owner = g.op_map.at(id.id);
  auto start = std::make_unique<Start>(g, id.id, std::move(owner));
  auto wait = std::make_unique<Wait>(g, wait_id.id, *start);
  run_list.insert(run_list.end(), {start.get(), wait.get()});
  owner = std::move(start);
  g.op_map[wait_id.id] = std::move(wait);
}

// Fast memory is faster only on the DSP. Here ops read weights where they lie, and nobody copies them, unless
// the graph has other tensors of their class, as after a spill: these could stand for the same memory. To be
// called before the ops are compiled.
void read_weights_in_place(std::span<Op* const> run_list);

// For reading stored graphs; when the library is loaded.
void register_dma_ops();
void register_spawn_ops();

}  // namespace pelk
