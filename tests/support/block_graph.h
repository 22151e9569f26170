// Graphs of ops that only read and write blocks, for whatever gives blocks their places or moves them. Each
// op writes something of its own, and looks when it runs whether its inputs hold what was last written there:
//
//   test::BlockGraph g;
//   Tensor const* t = g.add_op().write(MemoryClass::TCM, 5000);
//   g.add_op({t});
//   g.expect_contents();  // as the ops follow each other now
//   ...                   // plan, spill
//   EXPECT_TRUE(g.places_are_sound());
//   EXPECT_EQ(g.run(), 0);
#pragma once
#include <algorithm>
#include <map>
#include <ostream>

#include "include/fa_alloc.h"
#include "include/graph.h"

namespace test {

struct BlockOp final : pelk::MetaOpBase {
  BlockOp(Graph& g, uint64_t id, std::vector<Tensor const*> in, uint64_t f)
      : MetaOpBase(g, id), inputs(std::move(in)), flags(f) {}

  // New outputs: a flat one, and one of croutons. The first blocks may belong to other tensors.
  Tensor const* write(MemoryClass, uint32_t bytes, std::vector<void*> const& shared = {});
  Tensor const* write_croutons(MemoryClass, uint32_t n, std::vector<void*> const& shared = {});

  uint64_t get_flag_word() const override { return flags; }
  pelk::IoCounts num_inputs_outputs() const override {
    return {uint32_t(inputs.size()), uint32_t(outputs.size())};
  }
  Tensor const* get_input_output(uint32_t i, bool input) const override {
    return input ? inputs[i] : outputs[i].get();
  }
  bool set_input(uint32_t i, Tensor const* t) override {
    if (!keeps_inputs) inputs[i] = t;
    return !keeps_inputs;
  }
  bool swap_output(uint32_t i, TensorPtr& t) override {
    outputs[i].swap(t);
    return true;
  }
  void enumerate_blocks(pelk::MemBlockEnumerator& e, bool input) const override {
    Op::enumerate_blocks(e, input);
  }
  GraphStatus execute() const override;

  std::vector<Tensor const*> inputs;
  std::vector<TensorPtr> outputs;
  uint64_t flags;  // with null_exec it leaves the blocks of its outputs as they are
  bool keeps_inputs = false;

 private:
  friend class BlockGraph;
  template <class InTcm, class InMain>
  Tensor const* add_output(MemoryClass c, coords size, std::vector<void*> const& shared) {
    auto const& kind = c == MemoryClass::TCM ? pelk::tensor_kind<InTcm> : pelk::tensor_kind<InMain>;
    TensorPtr t = kind.make({4, DType::QUint8, {size[0], size[1], size[2], size[3]}, 0, 1}, graph());
    std::copy(shared.begin(), shared.end(), static_cast<LayoutTensor&>(*t).blocktab_ptr());
    t->allocate_func(*graph().allocator,
                     c == MemoryClass::Uncached ? uint32_t(pelk::Allocator::uncached) : 0);
    return outputs.emplace_back(std::move(t)).get();
  }
  template <class F> void each_block(bool input, F f) const {
    for (uint32_t i = 0; i < (input ? inputs.size() : outputs.size()); ++i) {
      auto const& t = static_cast<LayoutTensor const&>(*get_input_output(i, input));
      for (void* block : std::span(t.blocktab_ptr(), t.blocktab_len()))
        f(block, t.blocktab_blocksize_bytes() / 4);
    }
  }
  std::vector<uint32_t> found_, written_;  // in each block, every now and then
};

inline Tensor const* BlockOp::write(MemoryClass c, uint32_t bytes, std::vector<void*> const& shared) {
  return add_output<cls::QuantUint8_TCM, cls::QuantUint8>(c, {1, 1, 1, bytes}, shared);
}
inline Tensor const* BlockOp::write_croutons(MemoryClass c, uint32_t n, std::vector<void*> const& shared) {
  return add_output<cls::QUint8Crouton_TCM, cls::QUint8Crouton>(c, {1, 8, 8, 32 * n}, shared);
}

inline GraphStatus BlockOp::execute() const {
  constexpr size_t step = 63;  // words
  bool as_expected = true;
  auto value = found_.begin();
  each_block(true, [&](void* block, size_t words) {
    for (size_t i = 0; i < words; i += step) as_expected &= static_cast<uint32_t*>(block)[i] == *value;
    ++value;
  });
  value = written_.begin();
  if (!(flags & pelk::null_exec))
    each_block(false, [&](void* block, size_t words) {
      for (size_t i = 0; i < words; i += step) static_cast<uint32_t*>(block)[i] = *value;
      ++value;
    });
  return as_expected ? 0 : 255;
}

// The ways to plan the fast memory.
struct Planner {
  char const* name;
  GraphStatus (*plan)(fa::FancyAllocator&, std::span<Op* const>);
  friend void PrintTo(Planner const& p, std::ostream* out) { *out << p.name; }
};
inline constexpr Planner simple = {"simple",
                                   [](auto& a, auto ops) { return a.allocate_tcm_blocks(ops, false); }};
inline constexpr Planner reserving = {"reserving",
                                      [](auto& a, auto ops) { return a.allocate_tcm_blocks(ops, true); }};
inline constexpr Planner bestfit = {
    "bestfit", [](auto& a, auto ops) { return a.allocate_tcm_blocks_bestfit(ops, true, 3 << 18); }};
inline constexpr Planner firstfit = {
    "firstfit", [](auto& a, auto ops) { return a.allocate_tcm_blocks_bestfit(ops, false, 200000); }};
inline constexpr Planner planners[] = {simple, reserving, bestfit, firstfit};

class BlockGraph {
 public:
  Graph graph{1};
  fa::FancyAllocator& allocator = *graph.allocator;
  std::vector<Op*>& run_list = graph.run_list;

  BlockOp& add_op(std::vector<Tensor const*> inputs = {}, uint64_t flags = 0) {
    uint64_t const id = run_list.size() + 1;
    auto op = std::make_unique<BlockOp>(graph, id, std::move(inputs), flags);
    BlockOp& made = *op;
    graph.op_map[id] = std::move(op);
    run_list.push_back(&made);
    return made;
  }
  BlockOp& op(size_t i) { return static_cast<BlockOp&>(*run_list[i]); }
  fa::BlockRecord& record(Tensor const* t) { return *allocator.block(t->raw_data()); }
  void set_tcm_size(uint32_t bytes) {
    static char* const memory = static_cast<char*>(std::aligned_alloc(2048, 64 << 20));
    allocator.set_tcm_pool(memory, bytes);
  }

  // The most that lives at once in fast memory, each block in whole units.
  uint32_t most_live_bytes() {
    std::vector<uint32_t> live(run_list.size());
    for (Life const& life : lives())
      for (size_t step = life.first; step <= life.last && life.block->mem_class == MemoryClass::TCM; ++step)
        live[step] += (life.block->size + 2047) / 2048 * 2048;
    return std::ranges::max(live);
  }

  // Whether no two blocks that live at the same time share a byte, and none reaches beyond the fast memory.
  bool places_are_sound() {
    std::vector<Life> all = lives();
    std::ranges::sort(all, {}, [](Life const& l) { return std::pair(l.block->pool_code, l.block->offset); });
    for (auto a = all.begin(); a != all.end(); ++a) {
      uint64_t const end = uint64_t(a->block->offset) + a->block->size;
      if (a->block->mem_class == MemoryClass::TCM && end > allocator.tcm_size()) return false;
      for (auto b = a + 1;
           b != all.end() && b->block->pool_code == a->block->pool_code && b->block->offset < end; ++b)
        if (a->first <= b->last && b->first <= a->last) return false;
    }
    return true;
  }

  void expect_contents() {
    static uint32_t next = 0;  // so that nothing that another graph has left looks right
    std::map<void*, uint32_t> contents;
    for (size_t i = 0; i < run_list.size(); ++i) {
      BlockOp& o = op(i);
      o.each_block(true, [&](void* block, size_t) { o.found_.push_back(contents[block]); });
      if (!(o.flags & pelk::null_exec))
        o.each_block(false, [&](void* block, size_t) { o.written_.push_back(contents[block] = ++next); });
    }
  }

  // Once all blocks have their places.
  GraphStatus run() {
    allocator.set_mode(pelk::Allocator::Resolve);
    for (Op* const op : run_list)
      if (GraphStatus const status = op->allocate()) return status;
    for (Op const* const op : run_list) {
      GraphStatus const status = op->execute();
      graph.dma.wait_all();
      if (status) return status;
    }
    return 0;
  }

 private:
  struct Life {
    fa::BlockRecord const* block;
    size_t first, last;  // steps that use it
  };
  std::vector<Life> lives() {
    std::vector<Life> all(allocator.blocks().size());
    for (size_t step = 0; step < run_list.size(); ++step)
      for (bool const input : {true, false})
        run_list[step]->input_output_blocks(input, -1).each([&](void* id, auto) {
          fa::BlockRecord const* const block = allocator.block(id);
          if (!block) return;
          Life& life = all[allocator.index_of(*block)];
          life = {block, life.block ? life.first : step, step};
        });
    std::erase_if(all, [](Life const& life) { return !life.block; });
    return all;
  }
};

}  // namespace test
