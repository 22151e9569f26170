// What the schedulers see of an op: whom it reads, and the ids of blocks. It has no real tensors and does not
// run; for ops that do, see block_graph.h.
#pragma once
#include "include/fa_alloc.h"
#include "include/graph.h"

namespace test {

struct BareOp final : pelk::MetaOpBase {
  // What the op writes, which asks for its blocks again where it is to be allocated.
  struct Output final : FakeTensor {
    explicit Output(BareOp const& op) : op(op) {}
    void allocate_func(pelk::Allocator& a, uint32_t flags) override {
      fa::FancyAllocator& known = *a.owner.allocator;
      for (void* block : op.writes)
        a.allocate_n(&block, 1, known.block_size(block), known.block_alignment(block), op.memory, flags);
    }
    BareOp const& op;
  };

  BareOp(Graph& g, uint64_t id, MemoryClass c, uint64_t f = 0) : MetaOpBase(g, id), memory(c), flags(f) {}

  GraphStatus execute() const override { return 0; }
  uint64_t get_flag_word() const override { return flags; }
  void enumerate_blocks(pelk::MemBlockEnumerator& e, bool inputs) const override {
    std::vector<void*> const& blocks = inputs ? reads : writes;
    e.supply_blocks_func(nullptr, memory, blocks.data(), blocks.size());
  }
  pelk::IoCounts num_inputs_outputs() const override { return {uint32_t(producers.size()), 1}; }
  Tensor const* get_input_output(uint32_t i, bool input) const override {
    return input ? &producers[i]->output : &output;
  }

  MemoryClass memory;
  uint64_t flags;
  std::vector<void*> reads, writes;
  std::vector<BareOp const*> producers;
  Output output{*this};
};

// Enters one that reads all that its producers write, and writes new blocks of these sizes in fast memory.
inline BareOp& add_bare_op(Graph& g, uint64_t id, std::vector<BareOp*> const& producers,
                           std::vector<uint32_t> const& sizes, uint64_t flags = 0) {
  auto made = std::make_unique<BareOp>(g, id, MemoryClass::TCM, flags);
  BareOp& op = *made;
  op.producers.assign(producers.begin(), producers.end());
  for (BareOp const* p : producers) op.reads.insert(op.reads.end(), p->writes.begin(), p->writes.end());
  for (uint32_t const size : sizes) op.writes.push_back(g.allocator->new_block(size, 2048, op.memory));
  g.op_map[id] = std::move(made);
  return op;
}

}  // namespace test
