/*
 * Decides when data is moved or computed again, then writes the order in which ops run.
 * sink_to_first_consumers shortens the wait between an op and its first reader, and rerun_sources
 * replaces spills of sources by clones close to their readers. write_run_list turns the nodes,
 * with the ops bypassed on their edges, into the run list and plans spills for what is left. They
 * work on the same edges: spilled, spill_id and bypassed tell which readers share a fetch and what
 * runs on the way to them.
 */
#include "src/seq/data_movement.h"

#include <unordered_map>
#include <unordered_set>

#include "include/graph.h"
#include "include/log.h"
#include "src/fa_alloc/plan.h"
#include "src/transfers/block_moves.h"

// ---- Ops that should run late

namespace {

// An order in which nodes move to right before others. Places are numbers with gaps.
class MovableOrder {
 public:
  MovableOrder(DPOpGraph const& g, DPOrder const& order) : place_(g.end_index()) { renumber(order); }
  uint64_t place_of(DPOpNode const& n) const { return place_[n.index]; }  // 0: not in the order
  void move_before(DPOpNode& n, DPOpNode const& reader) {
    // The node goes first, so that it can't be its own left neighbour below. The reader must be in
    // the order and be another node, as the result of find() is used unchecked.
    nodes_.erase(place_of(n));
    auto at = nodes_.find(place_of(reader));
    // Without a left neighbour the gap starts at 0, which is itself never given out because it
    // means "not in the order".
    uint64_t const end = at->first, begin = at == nodes_.begin() ? 0 : std::prev(at)->first;
    place_[n.index] = begin + (end - begin) / 2;
    nodes_.emplace_hint(at, place_of(n), &n);
    // A gap of 4 splits into 2 and 2, which still leaves room for a midpoint; a smaller one could
    // leave a gap of 1, where the next midpoint would equal a place in use. nodes() returns a
    // copy, which renumber() needs since it clears the map first.
    if (end - begin < 4) renumber(nodes());
  }
  DPOrder nodes() const {
    DPOrder order;
    for (auto const& [place, n] : nodes_) order.push_back(n);
    return order;
  }

 private:
  void renumber(DPOrder const& order) {
    nodes_.clear();
    for (DPOpNode* const n : order)
      nodes_.emplace_hint(nodes_.end(), place_[n->index] = (nodes_.size() + 1) << 32, n);
  }
  std::map<uint64_t, DPOpNode*> nodes_;  // by place
  std::vector<uint64_t> place_;          // by index
};

}  // namespace

void sink_to_first_consumers(DPOpGraph const& g, DPOrder& order) {
  MovableOrder places(g, order);
  // Going backwards, readers have settled before their producers move: in a chain a, b, c, first b
  // moves to c and then a to b. The loop walks the old order, which is replaced only at the end.
  for (DPOpNode* const n : std::views::reverse(order)) {
    // A node that is no source, has in_clusters and doesn't use DMA stays where it is.
    if (!n->is_source && !n->in_clusters.empty() && !(n->flags & pelk::uses_dma)) continue;
    DPOpNode* first = nullptr;
    for (auto const& [reader, edge] : n->successors)
      if (places.place_of(*reader) && (!first || places.place_of(*reader) < places.place_of(*first)))
        first = reader;
    if (!first) continue;
    places.move_before(*n, *first);
    DPEdge const& nearest = *n->successors.at(first);
    if (!nearest.spilled) continue;
    // The node now runs right before its first reader, so the spill that this reader shares with
    // others is dropped for the whole group. The id is copied because nearest is one of the edges
    // being changed.
    for (uint32_t const id = nearest.spill_id; auto const& [reader, edge] : n->successors)
      if (edge->spill_id == id) edge->keep();
  }
  order = places.nodes();
}

// ---- Sources

namespace {

// A source, and some of its readers that another run of it can serve.
class SourceCopy {
 public:
  using Readers = std::vector<DPOpNode*>;

  SourceCopy(DPOpGraph& g, DPOpNode& source, Readers const& readers)
      : g_(g), source_(source), readers_(readers) {}

  // Only the source may decide what they read, and none may pass its blocks on.
  bool possible() const {
    for (DPOpNode* const reader : readers_) {
      Clusters passed_on;
      // Both cluster lists must be sorted by index for set_intersection. A shared one means that
      // the reader hands on the source's blocks, and readers further on would still expect the old
      // ones.
      std::ranges::set_intersection(reader->out_clusters, source_.out_clusters, std::back_inserter(passed_on),
                                    by_index());
      if (!passed_on.empty()) return false;
      for (auto const& [other, edge] : reader->predecessors)
        if (other != &source_ &&
            std::ranges::find_first_of(edge->bypassed, edge_to(*reader).bypassed) != edge->bypassed.end())
          return false;
    }
    return true;
  }

  // Null, and nothing has changed, where an op can't be copied: then its data is spilled.
  DPOpNode* make() {
    // The source comes first and each bypassed op once, even if several readers share it. The
    // loops below rely on copies[i] belonging to originals[i].
    std::vector<Op*> originals = {source_.op};
    for (DPOpNode* const reader : readers_)
      for (Op* const op : edge_to(*reader).bypassed)
        if (!std::ranges::count(originals, op)) originals.push_back(op);
    // All clones are made before the graph or its edges are touched, which is why a failure here
    // can simply return.
    std::vector<OpPtr> copies;
    for (Op const* const op : originals)
      if (!copies.emplace_back(op->clone(g_.graph.new_id({op->id()}).id))) {
        log_line("tarsine/src/seq/dma_handler:787:Failed to clone Op!!");
        return nullptr;
      }

    std::unordered_map<Op*, Op*> copy_of;
    for (size_t i = 0; i < copies.size(); ++i) {
      // The order matters: the source fills the block table that later copies use for their
      // outputs, and each copy records its output tensors for the inputs of those that follow.
      note(*originals[i], *copies[i], i == 0);
      copy_of[originals[i]] = copies[i].get();
      g_.names_of_copies[copies[i].get()] = g_.name_of(*originals[i]);
    }
    // copies[0] is read here because the next line moves all copies into op_map. The raw pointers
    // in copy_of stay valid, since only the ownership changes.
    DPOpNode& n = g_.add(std::make_unique<DPOpNode>(copies[0]->id(), copies[0].get(), source_.type));
    for (OpPtr& copy : copies) g_.graph.op_map[copy->id()] = std::move(copy);
    for (DPOpNode* const reader : readers_) {
      DPEdge& edge = n.add_successor(*reader);
      // The old edge has to be read before remove_successor() drops it. From here on the graph has
      // changed, so an input that can't be replaced throws instead of returning null.
      for (Op* const op : edge_to(*reader).bypassed) edge.bypassed.push_back(copy_of.at(op));
      source_.remove_successor(*reader);
      if (spillfill_replace_inputs(tensors_, *reader->op) < 0) throw std::runtime_error("input not replaced");
    }
    return &n;
  }

 private:
  DPEdge const& edge_to(DPOpNode& reader) const { return *source_.successors.at(&reader); }

  // Lets what follows read the copy. The source writes new blocks, in which all others find their places.
  void note(Op const& original, Op& copy, bool is_source) {
    spillfill_replace_inputs(tensors_, copy);
    if (!is_source) blocks_.apply_to_outputs(copy);
    for (uint32_t i = 0; i < copy.num_inputs_outputs().outputs; ++i) {
      Tensor const* const old = original.get_input_output(i, false);
      tensors_[old] = {const_cast<Tensor*>(copy.get_input_output(i, false)), nullptr};
      if (is_source) note_blocks(*old, *copy.get_input_output(i, false));
    }
  }
  void note_blocks(Tensor const& old, Tensor const& now) {
    std::vector<void*> blocks[2];
    for (int i : {0, 1}) {
      pelk::MemBlockEnumWrapper all([&](Tensor const*, MemoryClass, std::span<void* const> table) {
        blocks[i].insert(blocks[i].end(), table.begin(), table.end());
      });
      (i ? now : old).enum_memory_blocks(all);
    }
    // Blocks are paired by their position in the enumeration, so the clone must list as many as
    // the original, in the same order.
    for (size_t i = 0; i < blocks[0].size(); ++i) blocks_[blocks[0][i]] = blocks[1][i];
  }

  DPOpGraph& g_;
  DPOpNode& source_;
  Readers const& readers_;
  OpInputReplacer tensors_;
  TensorBlockReplacer blocks_;
};

}  // namespace

void rerun_sources(DPOpGraph& g, DPOrder& order) {
  std::unordered_map<DPOpNode const*, size_t> position;
  // Positions refer to the order as it came in; copies are only collected until the end, so these
  // stay valid throughout.
  for (size_t i = 0; i < order.size(); ++i) position[order[i]] = i;
  std::map<size_t, DPOrder> copies_before;
  for (DPOpNode* const n : order) {
    if (!n->is_source || n->op->num_inputs_outputs().outputs != 1) continue;
    // Readers are grouped before any copy is made, because make() removes edges from
    // n->successors. Each group gets its own copy: readers at 7 and 12 with one id and at 20 with
    // another give copies before 7 and before 20.
    std::map<uint32_t, SourceCopy::Readers> spills;
    for (auto const& [reader, edge] : n->successors)
      if (edge->spilled) spills[edge->spill_id].push_back(reader);
    for (auto const& [id, readers] : spills) {
      SourceCopy copy(g, *n, readers);
      DPOpNode* const made = copy.possible() ? copy.make() : nullptr;
      // Without a copy the edges remain spilled, and write_run_list brings the blocks back
      // instead.
      if (!made) continue;
      size_t first = order.size();
      for (DPOpNode const* const reader : readers) first = std::min(first, position.at(reader));
      copies_before[first].push_back(made);
    }
  }
  DPOrder all;
  for (size_t i = 0; i < order.size(); ++i) {
    if (auto const copies = copies_before.find(i); copies != copies_before.end())
      all.insert(all.end(), copies->second.begin(), copies->second.end());
    all.push_back(order[i]);
  }
  order = std::move(all);
}

// ---- The run list

namespace {

class RunListWriter {
 public:
  explicit RunListWriter(DPOpGraph const& g)
      : graph_(g.graph), allocator_(*g.graph.allocator), blocks_(allocator_.blocks().size()) {
    // Remembers each op's number in the list, by which write_bypassed() restores their order.
    for (uint32_t i = 0; i < g.removed_inplace_ops.size(); ++i) removed_.emplace(g.removed_inplace_ops[i], i);
  }

  void write(DPOpNode const& n) {
    uint32_t const first = uint32_t(graph_.run_list.size());
    write_bypassed(n);
    graph_.run_list.push_back(n.op);
    // This has to come before the loop below, which overwrites last_use with the steps of this
    // very node and would hide the gap.
    for (auto const& [producer, edge] : n.predecessors)
      if (edge->spilled) bring_back(*producer, *edge, n, first);
    // Covers the bypassed ops as well as the node's own op, so a block touched by either counts as
    // used at that step.
    for (uint32_t step = first; step < graph_.run_list.size(); ++step)
      for (bool const input : {false, true})
        fa::each_block(allocator_, *graph_.run_list[step], input, MemoryClass::TCM,
                       [&](fa::BlockRecord const& b) { blocks_[allocator_.index_of(b)].last_use = step; });
  }

  // Those of which other runs have taken every reader.
  void drop_unread() {
    // Only valid after the last write(), when written_ holds each bypassed op that a node still
    // needs.
    for (auto const& [op, number] : removed_)
      if (!written_.contains(op)) graph_.op_map.erase(op->id());
  }

  std::vector<std::pair<void*, uint32_t>> leaving;  // blocks, after their last use

 private:
  struct Block {
    uint32_t last_use = 0;
    // For which readers: those of a producer (its index) with the same spill id.
    std::pair<uint32_t, uint32_t> fetched = {~0u, 0};
  };

  // What runs between the op and its producers, unless it has run before.
  void write_bypassed(DPOpNode const& n) {
    std::vector<Op*> ops;
    for (auto const& [producer, edge] : n.predecessors)
      for (Op* const op : edge->bypassed)
        if (written_.insert(op).second) ops.push_back(op);
    // Ops that aren't in the list, such as copies made by rerun_sources, count as 0 and so come
    // before those with higher numbers; the stable sort keeps them in the order of their edges.
    std::ranges::stable_sort(ops, {}, [&](Op* op) { return removed_.contains(op) ? removed_.at(op) : 0; });
    graph_.run_list.insert(graph_.run_list.end(), ops.begin(), ops.end());
  }

  // The blocks are away between their last use and this one.
  void bring_back(DPOpNode const& producer, DPEdge const& edge, DPOpNode const& reader, uint32_t step) {
    auto const bring = [&](void* id, uint32_t spill_id) {
      Block& b = blocks_[allocator_.index_of(*allocator_.block(id))];
      std::pair const readers(producer.index, spill_id);
      // The exchange records the group even if the block never left, so its other readers don't
      // fetch it again. With a last use at step 4, a reader starting at step 5 finds the block in
      // place, while one starting at step 9 makes it leave after step 4.
      if (std::exchange(b.fetched, readers) != readers && b.last_use + 1 < step)
        leaving.emplace_back(id, b.last_use);
    };
    each_spilled_block(producer, edge, reader, bring);
  }

  Graph& graph_;
  fa::FancyAllocator& allocator_;
  std::vector<Block> blocks_;
  std::unordered_map<Op const*, uint32_t> removed_;  // in their order
  std::unordered_set<Op const*> written_;
};

}  // namespace

GraphStatus write_run_list(DPOpGraph const& g, DPOrder const& order, std::optional<uint32_t> budget) {
  RunListWriter writer(g);
  for (DPOpNode const* const n : order) writer.write(*n);
  writer.drop_unread();
  if (!budget) return 0;
  // Sorts by block and then by step, so the departures of one block stand together in the order
  // they happen. The steps index the run list as written above, so nothing may be inserted there
  // before this call.
  std::ranges::sort(writer.leaving);
  return pelk::insert_planned_spills(g.graph, {*budget, std::move(writer.leaving)});
}
