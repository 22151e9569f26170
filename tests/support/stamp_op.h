// Ops that write something of their own into each block, and look when they run whether they find in their
// inputs what was last written there. They judge whatever gives blocks their places, or moves them:
//
//   test::expect_contents(graph.run_list);  // as the ops stand in the list now
//   ...                                     // plan, spill, reorder
//   EXPECT_EQ(test::run(graph), 0);
#pragma once
#include <map>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "src/dma_control.h"

namespace test {

struct StampOp final : pelk::MetaOpBase {
  StampOp(Graph& g, uint64_t id, uint64_t f = 0) : MetaOpBase(g, id), flags(f) {}

  std::vector<Tensor const*> inputs;
  std::vector<TensorPtr> outputs;
  uint64_t flags;                           // an op without work leaves the blocks of its outputs as they are
  std::vector<uint32_t> expected, written;  // for each block

  uint64_t get_flag_word() const override { return flags; }
  pelk::IoCounts num_inputs_outputs() const override {
    return {uint32_t(inputs.size()), uint32_t(outputs.size())};
  }
  Tensor const* get_input_output(uint32_t i, bool input) const override {
    return input ? inputs[i] : outputs[i].get();
  }
  bool set_input(uint32_t i, Tensor const* t) override { return inputs[i] = t, true; }
  void enumerate_blocks(pelk::MemBlockEnumerator& e, bool input) const override {
    Op::enumerate_blocks(e, input);
  }

  // f(block, its bytes) for all blocks of the inputs, or of the outputs.
  template <class F> void each_block(bool input, F f) const {
    for (uint32_t i = 0; i < (input ? inputs.size() : outputs.size()); ++i) {
      auto const [blocks, bytes] = pelk::block_table(*get_input_output(i, input));
      for (void* b : blocks) f(b, bytes);
    }
  }
  GraphStatus execute() const override {
    bool found = true;
    auto stamp = expected.begin();
    each_block(true, [&](void* b, size_t bytes) {
      each_word(b, bytes, [&](uint32_t& word) { found &= word == *stamp; });
      ++stamp;
    });
    stamp = written.begin();
    if (!(flags & pelk::null_exec))
      each_block(false, [&](void* b, size_t bytes) {
        each_word(b, bytes, [&](uint32_t& word) { word = *stamp; });
        ++stamp;
      });
    return found ? 0 : 255;
  }

 private:
  template <class F> static void each_word(void* block, size_t bytes, F f) {
    for (size_t at = 0; at + 4 <= bytes; at += 252)
      f(*reinterpret_cast<uint32_t*>(static_cast<char*>(block) + at));
  }
};

inline void expect_contents(std::vector<Op*> const& run_list) {
  std::map<void*, uint32_t> contents;
  uint32_t next = 1000;
  for (Op* const o : run_list) {
    StampOp& op = static_cast<StampOp&>(*o);
    op.expected.clear(), op.written.clear();
    op.each_block(true, [&](void* b, size_t) { op.expected.push_back(contents[b]); });
    if (!(op.flags & pelk::null_exec))
      op.each_block(false, [&](void* b, size_t) { op.written.push_back(contents[b] = ++next); });
  }
}

// Once everything has its place.
inline GraphStatus run(Graph& g) {
  g.allocator->set_mode(pelk::Allocator::Resolve);
  GraphStatus status = 0;
  for (Op* const op : g.run_list) status |= op->allocate();
  for (Op* const op : g.run_list) {
    if (failed(status)) break;
    status = op->execute();
    g.dma.wait_all();
  }
  return status;
}

}  // namespace test
