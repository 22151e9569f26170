/*
 * Builds the graph of ops from the tensors they write and read, and works out what each op does to
 * fast memory. account_op_memory() joins blocks that are used alike into clusters, and the removal
 * of in-place ops depends on these, since bypass() passes clusters on to the readers.
 * collect_source_ops() marks the sources, which place_sources_before_consumers() later moves
 * within an order. A removed op loses its node, but stays known in removed_inplace_ops and on the
 * edges that replace it.
 */
#include "src/seq/op_graph.h"

#include "include/graph.h"
#include "src/fa_alloc/plan.h"

// A name recorded for a copy wins over that of the definition; an op with neither gets an empty
// tag.
pelk::string_tag_t DPOpGraph::name_of(Op const& op) const {
  auto const copy = names_of_copies.find(&op);
  if (copy != names_of_copies.end()) return copy->second;
  OpDef const* const def = graph.find({op.id()});
  return def ? def->name : pelk::string_tag_t();
}

DPOpGraph::DPOpGraph(Graph& g) : graph(g) {
  pelk::minObj::hashmap<Tensor const*, DPOpNode*, false> producers;
  for (auto const& [id, op] : g.op_map) {
    if (op->is_const()) continue;
    DPOpNode& n = add(std::make_unique<DPOpNode>(id, op.get(), name_of(*op)));
    for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i)
      producers[op->get_input_output(i, false)] = &n;
  }
  // Needs a second pass, because a reader may come before its producer in the map. Inputs without
  // a known producer, such as constants, give no edge.
  for (auto const& n : nodes())
    for (uint32_t i = 0; i < n->op->num_inputs_outputs().inputs; ++i)
      if (auto const* const known = producers.find(n->op->get_input_output(i, true)))
        known->value->add_successor(*n);
}

// ---- Fast memory

namespace {

// Splits the blocks until whatever an op reads or writes consists of whole clusters.
class ClusterSplitter {
 public:
  // Blocks start without a cluster. begin() has to have seen a block before split() does, since
  // split() looks up the size of its cluster.
  explicit ClusterSplitter(size_t blocks) : cluster_of_(blocks, none) {}

  // Blocks that have no cluster yet get one in common.
  void begin(std::span<uint32_t const> blocks) {
    // Takes a number even if no block is new, so a cluster can be empty.
    uint32_t const fresh = uint32_t(sizes_.size());
    sizes_.push_back(0);
    for (uint32_t const b : blocks) {
      if (cluster_of_[b] != none) continue;
      cluster_of_[b] = fresh;
      ++sizes_[fresh];
    }
  }
  void split(std::span<uint32_t const> blocks) {  // each once
    // Clusters, each with the number of these blocks that it has, and the cluster that gets them.
    std::map<uint32_t, std::pair<uint32_t, uint32_t>> concerned;
    // Counts how many blocks of a cluster are concerned. Splitting {1, 2, 3} by {2, 3} counts two
    // of three, so block 1 keeps the old cluster and 2 and 3 get a new one. A cluster that is
    // concerned as a whole keeps its number.
    for (uint32_t const b : blocks) ++concerned[cluster_of_[b]].first;
    for (auto& [cluster, part] : concerned) {
      part.second = cluster;
      if (part.first == sizes_[cluster]) continue;
      part.second = uint32_t(sizes_.size());
      sizes_[cluster] -= part.first;
      sizes_.push_back(part.first);
    }
    // A block given twice would be looked up under its new cluster, which isn't in the map, and
    // at() would throw.
    for (uint32_t const b : blocks) cluster_of_[b] = concerned.at(cluster_of_[b]).second;
  }
  uint32_t operator[](uint32_t block) const { return cluster_of_[block]; }
  size_t clusters() const { return sizes_.size(); }

  static constexpr uint32_t none = ~0u;

 private:
  std::vector<uint32_t> cluster_of_, sizes_;
};

// Counts the whole units that a block takes up, and caps the sum at what 32 bits hold.
uint32_t tcm_bytes(fa::BlockRecord const& b) { return saturated(fa::round_up(b.size, fa::unit_bytes)); }

}  // namespace

void DPOpGraph::account_op_memory(OpSort sort) {
  fa::FancyAllocator& allocator = *graph.allocator;
  std::vector<fa::BlockRecord>& records = allocator.blocks();
  struct Uses {
    std::vector<uint32_t> blocks[2];  // written, read
  };
  DPOrder const order = topo_order(*this, sort);
  std::vector<Uses> uses(order.size());
  ClusterSplitter splitter(records.size());
  std::vector<uint32_t> last_seen(records.size());
  for (uint32_t step = 0; step < order.size(); ++step) {
    DPOpNode& n = *order[step];
    uint64_t written = 0, written_first = 0;
    // Written blocks come first, so one that the op also reads still counts as new if no earlier
    // op has used it.
    for (bool const input : {false, true}) {
      // A number for each pair of step and direction: 1 and 2 for step 0, 3 and 4 for step 1. It
      // starts above the zeros in last_seen, and a block met twice in one visit is skipped.
      uint32_t const visit = 2 * step + input + 1;
      std::vector<uint32_t>& blocks = uses[step].blocks[input];
      fa::each_block(allocator, *n.op, input, MemoryClass::TCM, [&](fa::BlockRecord const& b) {
        uint32_t const i = uint32_t(allocator.index_of(b));
        if (std::exchange(last_seen[i], visit) == visit) return;
        blocks.push_back(i);
        if (input) return;
        written += tcm_bytes(b);
        // Without a cluster means untouched by earlier ops, because begin() is called after this
        // walk.
        if (splitter[i] == ClusterSplitter::none) written_first += tcm_bytes(b);
      });
      if (!blocks.empty()) splitter.begin(blocks);
    }
    n.out_bytes = saturated(written);
    n.new_out_bytes = saturated(written_first);
  }
  // Waits until every block in use has a cluster. Later splits only divide clusters further, so
  // what an op reads or writes stays a union of whole ones.
  for (Uses const& u : uses)
    for (auto const& blocks : u.blocks) splitter.split(blocks);

  // Summed in 64 bits, so that the cap is applied to the true total and not to a wrapped one.
  std::vector<uint64_t> bytes(splitter.clusters());
  // Clusters are found by number from here on, so the list has to be empty before, and this can
  // run once per graph.
  for (uint32_t i = 0; i < bytes.size(); ++i)
    clusters.push_back(std::make_unique<BlockCluster>(BlockCluster{i, 0, {}, {}}));
  for (fa::BlockRecord const& b : records) {
    uint32_t const c = splitter[uint32_t(allocator.index_of(b))];
    if (c == ClusterSplitter::none) continue;
    clusters[c]->blocks.push_back(allocator.id_of(b));
    clusters[c]->bytes = saturated(bytes[c] += tcm_bytes(b));
  }
  auto const clusters_of = [&](std::vector<uint32_t> const& blocks) {
    // The set drops repeated numbers and sorts the rest; bypass() needs the clusters in that
    // order.
    std::set<uint32_t> numbers;
    for (uint32_t const b : blocks) numbers.insert(splitter[b]);
    Clusters all;
    for (uint32_t const c : numbers) all.push_back(clusters[c].get());
    return all;
  };
  for (uint32_t step = 0; step < order.size(); ++step) {
    order[step]->out_clusters = clusters_of(uses[step].blocks[0]);
    order[step]->in_clusters = clusters_of(uses[step].blocks[1]);
    for (BlockCluster* const c : order[step]->out_clusters) c->writers.push_back(order[step]);
  }
}

// ---- Sources

static bool op_is_inplace(DPOpNode const& n) {
  pelk::BlockSet const read = n.op->input_output_blocks(true, -1),
                       written = n.op->input_output_blocks(false, -1);
  // An op that writes no blocks doesn't count as in-place.
  bool all_read = written.size() > 0;
  written.each([&](void* block, auto) { all_read &= read.count(block); });
  return all_read;
}

DPOrder DPOpGraph::collect_source_ops() {
  std::map<DPOpNode*, size_t, by_index> waits_for;
  DPOrder found;
  for (auto const& n : nodes())
    if ((waits_for[n.get()] = n->predecessors.size()) == 0) {
      n->is_source = true;
      found.push_back(n.get());
    }
  size_t const sources = found.size();
  // The list grows while it is walked. An in-place op joins once its last producer has joined, so
  // a chain of them behind a source is found entire, producers first. Other ops end the walk.
  for (size_t i = 0; i < found.size(); ++i)
    for (auto const& [reader, edge] : found[i]->successors)
      if (--waits_for[reader] == 0 && op_is_inplace(*reader)) found.push_back(reader);
  // The sources themselves are marked, not returned.
  return {found.begin() + sources, found.end()};
}

void place_sources_before_consumers(DPOpGraph const& g, DPOrder& order, OpSort sort) {
  std::erase_if(order, [](DPOpNode const* n) { return n->is_source; });
  Places<DPOpNode> const places(order);
  std::map<size_t, DPOrder> before;  // the op at a position
  for (auto const& n : g.nodes()) {
    if (!n->is_source) continue;
    // A source that nobody reads goes to the end. With the order a, b, c, one that b and c read
    // gets position 1, which makes a, source, b, c.
    size_t first = order.size();
    for (auto const& [reader, edge] : n->successors) first = std::min<size_t>(first, reader->place);
    before[first].push_back(n.get());
  }
  DPOrder all;
  size_t placed = 0;
  for (auto& [at, sources] : before) {
    if (at < order.size()) sort(sources);
    all.insert(all.end(), order.begin() + placed, order.begin() + at);
    all.insert(all.end(), sources.begin(), sources.end());
    placed = at;
  }
  all.insert(all.end(), order.begin() + placed, order.end());
  order = std::move(all);
}

// ---- Ops that write where they read

bool DPOpGraph::inplace_removable(DPOpNode const& n, double termination_ratio) const {
  pelk::BlockSet const blocks[] = {n.op->input_output_blocks(true, -1), n.op->input_output_blocks(false, -1)};
  // The same number of blocks settles it without looking at sizes. Otherwise, with a ratio of
  // 0.25, an op that reads 100 bytes may go if it writes 80, but not if it writes 70.
  if (blocks[0].size() == blocks[1].size()) return true;
  double bytes[2] = {};
  for (int i : {0, 1})
    blocks[i].each([&](void* block, auto) { bytes[i] += graph.allocator->block_size(block); });
  return !(1 - termination_ratio > bytes[1] / bytes[0]);
}

// Connects what the op reads to its readers.
void DPOpGraph::bypass(DPOpNode& n) {
  // Comparing sizes is enough for an in-place op: what it writes is part of what it reads, so
  // equal sizes mean equal clusters.
  if (n.in_clusters.size() != n.out_clusters.size()) {
    Clusters only_read;  // the op runs right before its readers, and until then they have to stay
    std::ranges::set_difference(n.in_clusters, n.out_clusters, std::back_inserter(only_read), by_index());
    for (auto const& [reader, edge] : n.successors) {
      Clusters all;
      std::ranges::set_union(reader->in_clusters, only_read, std::back_inserter(all), by_index());
      reader->in_clusters = std::move(all);
    }
  }
  for (auto const& [producer, way] : n.predecessors)
    for (auto const& [reader, edge] : n.successors) {
      // The new edge takes over ops bypassed on the way in, but not those on the way out. So a
      // chain has to be removed from front to back: for p, a, b, r, removing a and then b leaves
      // a, b on the edge from p to r.
      std::vector<Op*>& bypassed = producer->add_successor(*reader).bypassed;
      for (Op* const op : way->bypassed)
        if (!std::ranges::count(bypassed, op)) bypassed.push_back(op);
      bypassed.push_back(n.op);
    }
  // Comes after the loops, which walk the very edges that this cuts.
  n.detach();
  // The node is destroyed later, so no cluster may go on pointing to it.
  for (BlockCluster* const c : n.out_clusters) std::erase(c->writers, &n);
  removed_inplace_ops.push_back(n.op);
}

void DPOpGraph::remove_inplace_list(DPOrder const& candidates, double termination_ratio) {
  std::set<DPOpNode const*> removed;
  // Candidates have to come producers first, for the sake of bypass(). Ops without producers or
  // readers stay, as there is nothing to connect.
  for (DPOpNode* const n : candidates) {
    if (n->predecessors.empty() || n->successors.empty() || !inplace_removable(*n, termination_ratio))
      continue;
    bypass(*n);
    removed.insert(n);
  }
  // Nodes are removed together at the end, so the pointers in the list stay valid during the loop.
  remove_if([&](DPOpNode const& n) { return removed.contains(&n); });
}

void DPOpGraph::remove_inplace_pass(double termination_ratio) {
  // A topological order is enough here, whatever the order among independent ops.
  DPOrder candidates = topo_order(*this, no_sort<DPOpNode>);
  std::erase_if(candidates, [](DPOpNode const* n) { return !op_is_inplace(*n); });
  remove_inplace_list(candidates, termination_ratio);
}
