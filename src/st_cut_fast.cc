// The schedule of most graphs, which fit into the fast memory in any sensible order.
#include <algorithm>
#include <numeric>
#include <unordered_map>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "src/st_cut.h"

namespace st_cut {

Neighbours::Neighbours(uint32_t nodes, std::vector<Link> const& links, uint32_t Link::*of,
                       uint32_t Link::*other)
    : begin_(nodes + 1), all_(links.size()) {
  for (Link const& l : links) ++begin_[l.*of + 1];
  std::partial_sum(begin_.begin(), begin_.end(), begin_.begin());
  std::vector<uint32_t> end = begin_;
  for (Link const& l : links) all_[end[l.*of]++] = l.*other;
}

// A node enters the next layer as soon as one of its neighbours is placed. If it finds others missing, it
// waits for the next of them: so the last one decides its place in its layer.
std::vector<uint32_t> layered_sort(Neighbours const& before, Neighbours const& after) {
  std::vector<uint32_t> order, layer, next, missing(before.size());
  std::vector<bool> queued(before.size());
  for (uint32_t x = 0; x < before.size(); ++x) {
    missing[x] = uint32_t(before[x].size());
    if (!missing[x]) layer.push_back(x), queued[x] = true;
  }
  for (; !layer.empty(); layer.swap(next), next.clear())
    for (uint32_t const x : layer) {
      if (missing[x]) {
        queued[x] = false;
        continue;
      }
      order.push_back(x);
      for (uint32_t const y : after[x]) {
        --missing[y];
        if (!queued[y]) next.push_back(y), queued[y] = true;
      }
    }
  return order;
}

namespace {

struct Ops {
  std::vector<Op const*> ops;  // those that aren't constant
  std::vector<uint64_t> ids;
  std::vector<Link> links;
};

Ops read_ops(OpMap const& op_map) {
  Ops r;
  std::unordered_map<Tensor const*, uint32_t> producers;
  for (auto const& [id, op] : op_map) {
    if (op->is_const()) continue;
    for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i)
      producers[op->get_input_output(i, false)] = uint32_t(r.ops.size());
    r.ops.push_back(op.get()), r.ids.push_back(id);
  }
  for (uint32_t reader = 0; reader < r.ops.size(); ++reader)
    for (uint32_t i = 0; i < r.ops[reader]->num_inputs_outputs().inputs; ++i)
      if (auto const p = producers.find(r.ops[reader]->get_input_output(i, true)); p != producers.end())
        r.links.push_back({p->second, reader});
  return r;
}

// A block lives from its first writer to its last reader. What nobody reads counts nothing.
int64_t peak_bytes(fa::FancyAllocator& allocator, std::vector<Op const*> const& order) {
  auto const tcm_blocks = [&](Op const& op, bool inputs, auto f) {
    op.input_output_blocks(inputs, int(MemoryClass::TCM)).each([&](void* block, auto) {
      if (allocator.block_is_tcm(block)) f(block, (int64_t(allocator.block_size(block)) + 2047) & ~2047);
    });
  };
  pelk::BlockSet read;
  std::vector<int64_t> freed(order.size());
  for (size_t i = order.size(); i--;)
    tcm_blocks(*order[i], true, [&](void* b, int64_t size) { freed[i] += read.insert(b) ? size : 0; });
  int64_t live = 0, peak = 0;
  for (size_t i = 0; i < order.size(); ++i) {
    tcm_blocks(*order[i], false, [&](void* b, int64_t size) { live += read.erase(b) ? size : 0; });
    peak = std::max(peak, live);
    live -= freed[i];
  }
  return peak;
}

}  // namespace

bool try_stupid_fast(Graph& graph, OpMap const& op_map, std::vector<uint64_t>& order) {
  Ops const all = read_ops(op_map);
  uint32_t const n = uint32_t(all.ops.size());
  std::vector<uint32_t> nodes = layered_sort(Neighbours(n, all.links, &Link::from, &Link::to),
                                             Neighbours(n, all.links, &Link::to, &Link::from));
  std::reverse(nodes.begin(), nodes.end());
  std::vector<Op const*> ops;
  for (uint32_t const x : nodes) ops.push_back(all.ops[x]), order.push_back(all.ids[x]);
  int64_t const limit = whole(graph.vtcm.size * graph.options.sched_fast_threshold_ratio);
  return peak_bytes(*graph.allocator, ops) < limit;
}

}  // namespace st_cut
