// An op that does nothing but read and write the blocks that a test gives it: what the planners see of an op.
#pragma once
#include "include/fa_alloc.h"
#include "include/graph.h"

struct BlockOp final : pelk::MetaOpBase {
  // What the op writes, which asks for its blocks again where it is to be allocated.
  struct Output final : FakeTensor {
    explicit Output(BlockOp const& op) : op(op) {}
    void allocate_func(pelk::Allocator& a, uint32_t flags) override {
      fa::FancyAllocator& known = *a.owner.allocator;
      for (void* block : op.writes)
        a.allocate_n(&block, 1, known.block_size(block), known.block_alignment(block), op.memory, flags);
    }
    BlockOp const& op;
  };

  BlockOp(Graph& g, uint64_t id, MemoryClass c, uint64_t f = 0) : MetaOpBase(g, id), memory(c), flags(f) {}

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
  std::vector<BlockOp const*> producers;
  Output output{*this};
};
