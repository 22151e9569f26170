// Graphs of ops for the sequencer's own tests, made by hand:
//
//   test::Nodes n;
//   n.add(5, {}, {0}), n.add(7, {5}, {0, 1});  // op 7 reads op 5, and clusters 0 and 1
#pragma once
#include <random>

#include "src/seq/dp_graph.h"
#include "tests/support/block_graph.h"

namespace test {

class Nodes {
 public:
  DPOpNode& add(uint64_t id, std::vector<uint64_t> const& reads = {},
                std::vector<uint32_t> const& clusters = {}, uint64_t flags = 0) {
    DPOpNode& n = graph.add(std::make_unique<DPOpNode>(id, nullptr));
    n.flags = flags;
    n.is_source = reads.empty();
    for (uint64_t const from : reads) by_id_.at(from)->add_successor(n);
    for (uint32_t const c : clusters) {
      while (clusters_.size() <= c)
        clusters_.push_back(
            std::make_unique<BlockCluster>(BlockCluster{uint32_t(clusters_.size()), 1024, {}, {}}));
      n.in_clusters.push_back(clusters_[c].get());
    }
    return *(by_id_[id] = &n);
  }
  static std::vector<uint64_t> ids(DPOrder const& order) {
    std::vector<uint64_t> all;
    for (DPOpNode const* const n : order) all.push_back(n->number);
    return all;
  }

  DPGraph<DPOpNode> graph;

 private:
  std::map<uint64_t, DPOpNode*> by_id_;
  std::vector<std::unique_ptr<BlockCluster>> clusters_;
};

// Ops that read some of those before them, and write into fast memory.
inline void add_random_ops(BlockGraph& g, std::mt19937& random, uint32_t most = 45) {
  std::vector<Tensor const*> tensors;
  for (uint32_t steps = 5 + random() % (most - 4), n = 0; n < steps; ++n) {
    std::vector<Tensor const*> inputs;
    for (uint32_t k = n ? 1 + random() % 3 : 0; k--;) inputs.push_back(tensors[random() % tensors.size()]);
    BlockOp& op = g.add_op(inputs);
    for (uint32_t k = 1 + random() % 2; k--;)
      tensors.push_back(op.write_croutons(MemoryClass::TCM, 1 + random() % 8));
  }
}

}  // namespace test
