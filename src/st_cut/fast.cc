// The schedule of most graphs, which fit into the fast memory in any sensible order.
#include "include/fa_alloc.h"
#include "include/graph.h"
#include "src/st_cut/st_cut.h"

namespace st_cut {

// A node enters the next layer as soon as one of its neighbours is placed. If it finds others missing, it
// waits for the next of them: so the last one decides its place in its layer.
Nodes layered_sort(Neighbours const& before, Neighbours const& after) {
  Nodes order, layer, next;
  Numbers missing(before.size());
  std::vector<bool> queued(before.size());
  for (uint32_t x = 0; x < before.size(); ++x) {
    missing[x] = uint32_t(before[x].size());
    if (!missing[x]) {
      layer.push_back(x);
      queued[x] = true;
    }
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
        if (!queued[y]) {
          next.push_back(y);
          queued[y] = true;
        }
      }
    }
  return order;
}

// A block lives from its first writer to its last reader. What nobody reads counts nothing.
static int64_t peak_bytes(fa::FancyAllocator& allocator, std::vector<Op const*> const& order) {
  auto const tcm_blocks = [&](Op const& op, bool inputs, auto f) {
    op.input_output_blocks(inputs, int(MemoryClass::TCM)).each([&](void* block, auto) {
      if (allocator.block_is_tcm(block))
        f(block, int64_t(fa::round_up(allocator.block_size(block), fa::unit_bytes)));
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

bool try_stupid_fast(Graph& graph, Ops const& ops, std::vector<uint64_t>& order) {
  Edges reads = ops.reads;
  for (Edge& e : reads) e.from = ops.writers[e.from];
  Nodes nodes = layered_sort(Neighbours(ops.size(), reads, &Edge::from, &Edge::to),
                             Neighbours(ops.size(), reads, &Edge::to, &Edge::from));
  std::reverse(nodes.begin(), nodes.end());
  std::vector<Op const*> in_order;
  for (uint32_t const x : nodes) in_order.push_back(ops.ops[x]);
  int64_t const limit = whole(graph.vtcm.size * graph.options.sched_fast_threshold_ratio);
  if (peak_bytes(*graph.allocator, in_order) >= limit) return false;
  for (uint32_t const x : nodes) order.push_back(ops.ids[x]);
  return true;
}

}  // namespace st_cut
