// A small network, built as a client does it and made ready to run, in the order of its node ids:
//
//   test::Network n;
//   uint32_t const a = n.constant({1, 2}), b = n.node("ToyNegate", {a});
//   ASSERT_EQ(n.finish(), 0);
//   ASSERT_EQ(n.graph.do_execute(), 0);
//   EXPECT_EQ(n.values_of(b), (std::vector<float>{-1, -2}));
//
// Throws where a step fails.
#pragma once
#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/tensor_access.h"

namespace test {

inline std::vector<float> all_values(Tensor const& t) {
  std::vector<float> all;
  kernels::each_coords(view_of(t).size, [&](coords c) { all.push_back(value(t, c)); });
  return all;
}

class Network {
 public:
  Graph graph{1};

  static OutputDef floats(uint32_t n) { return {4, DType::Float32, {1, 1, 1, n}}; }

  uint32_t constant(std::vector<float> const& x) {
    check(graph.append_const_node(++last_, floats(x.size()), x.data(), x.size() * 4));
    return last_;
  }
  // By default with one output like the first input.
  uint32_t node(std::string const& op, std::vector<uint32_t> const& inputs,
                std::vector<OutputDef> outputs = {}) {
    std::vector<InputDef> in;
    for (uint32_t const i : inputs) in.push_back({i, 0});
    if (outputs.empty()) outputs = {graph.find({inputs[0]})->output};
    check(graph.append_node(op, ++last_, in, outputs));
    return last_;
  }

  // What preparation does, but for rewriting and scheduling. `early`: all background work starts first.
  GraphStatus finish(bool early = false) {
    make_ops();
    graph.make_dma_sync_pairs();
    graph.make_validate_pairs();
    if (early) start_early();
    return give_memory();
  }
  // In steps, for those who want to see what is in between.
  void make_ops() {
    vtcm_acquire_with_ddr_cache(graph.vtcm, 1 << 20, Graph::request_yield_callback, &graph);
    for (auto const& [id, entry] : graph.opdefs) check(uint8_t(graph.prepare_op({id}, true)) % 100);
    for (auto const& [id, op] : graph.op_map) {
      if (!op->is_const()) graph.run_list.push_back(op.get());
      results_[id] = op->get_input_output(0, false);
    }
  }
  void start_early() {
    std::ranges::stable_partition(graph.run_list,
                                  [](Op const* op) { return op->get_flag_word() & pelk::move_early; });
  }
  GraphStatus give_memory() {
    VtcmCacheInstance const held(graph.vtcm);
    graph.allocator->set_tcm_pool(graph.vtcm.address, graph.vtcm.size);
    if (GraphStatus const s = graph.allocator->allocate_tcm_blocks(graph.run_list, false)) return s;
    if (GraphStatus const s = graph.allocate_physical()) return s;
    graph.make_validate_multi();
    graph.set_state(Graph::prepared);
    return graph.compile();
  }

  // Of a node whose output nobody reads: other memory serves several.
  std::vector<float> values_of(uint32_t node) const { return all_values(*results_.at(node)); }

 private:
  static void check(GraphStatus s) {
    if (failed(s)) throw std::runtime_error("no such network");
  }

  std::map<uint64_t, Tensor const*> results_;
  uint32_t last_ = 0;
};

}  // namespace test
