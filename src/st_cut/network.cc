// The network of ops and of the memory between them.
#include <unordered_map>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "src/st_cut/st_cut.h"

namespace st_cut {

Ops::Ops(IdMap<OpPtr> const& op_map) {
  pelk::minObj::hashmap<Tensor const*, uint32_t, false> numbers;
  for (auto const& [id, op] : op_map) {
    if (op->is_const()) continue;
    for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i) {
      Tensor const* const t = op->get_input_output(i, false);
      numbers[t] = uint32_t(writers.size());
      tensors.add(t);
      writers.push_back(size());
    }
    tensors.end_list();
    ops.push_back(op.get());
    ids.push_back(id);
  }
  Nodes last_reader(writers.size(), size());
  for (uint32_t reader = 0; reader < size(); ++reader)
    for (uint32_t i = 0; i < ops[reader]->num_inputs_outputs().inputs; ++i)
      if (auto const* const t = numbers.find(ops[reader]->get_input_output(i, true));
          t && std::exchange(last_reader[t->value], reader) != reader)
        reads.push_back({t->value, reader});
}

namespace {

// Blocks with the same writer and the same users, which include those that write them again.
struct Memory {
  uint32_t writer;
  Nodes users;
  int64_t units = 0;
};

// Asks the tensors for their blocks, in the order in which their writers may run. Most blocks share their
// list of tensors with others, so users are looked up once for each list.
class BlockRelations : pelk::FakeAllocator {
 public:
  BlockRelations(Graph& g, Ops const& ops, Neighbours const& readers)
      : FakeAllocator(g), ops_(ops), readers_(readers), blocks_(g.allocator->blocks().size()) {}

  void add(uint32_t tensor) {
    tensor_ = tensor;
    const_cast<Tensor*>(ops_.tensors.all()[tensor])->allocate_func(*this);
  }
  // By a hash, which decides the order of the network's edges and with it that of many ops: don't change it.
  std::map<uint64_t, Memory> groups() const;

 private:
  struct List {  // one tensor more than the list before it
    uint32_t before, tensor;
  };
  struct Block {
    uint32_t list = 0, units = 0;
  };

  void allocate_n(void** blocks, uint32_t n, size_t size, uint32_t, MemoryClass c, uint32_t) override {
    if (c == MemoryClass::Plain) return;
    for (void const* const id : std::span(blocks, n)) {
      fa::BlockRecord const* const record = owner.allocator->block(id);
      if (!record) continue;
      Block& b = blocks_[record - owner.allocator->blocks().data()];
      if (!b.list) b.units = uint32_t(fa::round_up(size, fa::unit_bytes) / fa::unit_bytes);
      auto const [known, is_new] =
          numbers_.try_emplace(uint64_t(b.list) << 32 | tensor_, uint32_t(lists_.size()));
      if (is_new) lists_.push_back({b.list, tensor_});
      b.list = known->second;
    }
  }
  Memory memory(uint32_t list) const;

  Ops const& ops_;
  Neighbours const& readers_;
  uint32_t tensor_ = 0;
  std::vector<Block> blocks_;
  std::vector<List> lists_{1};
  std::unordered_map<uint64_t, uint32_t> numbers_;
};

Memory BlockRelations::memory(uint32_t list) const {
  Memory m{};
  Nodes writers;
  for (; list; list = lists_[list].before) {
    auto const readers = readers_[lists_[list].tensor];
    m.users.insert(m.users.end(), readers.begin(), readers.end());
    m.writer = ops_.writers[lists_[list].tensor];
    writers.push_back(m.writer);
  }
  for (uint32_t const w : writers)
    if (w != m.writer) m.users.push_back(w);
  std::sort(m.users.begin(), m.users.end());
  m.users.erase(std::unique(m.users.begin(), m.users.end()), m.users.end());
  return m;
}

std::map<uint64_t, Memory> BlockRelations::groups() const {
  constexpr uint32_t first_op = 3;  // the hash counts the ops from here on
  auto const mix = [](uint64_t x) { return x * 6364136223846793005 + 1442695040888963407; };
  std::map<uint64_t, Memory> all;
  std::vector<Memory*> of_list(lists_.size());
  for (Block const& b : blocks_) {
    if (!b.list) continue;
    Memory*& m = of_list[b.list];
    if (!m) {
      Memory found = memory(b.list);
      uint64_t hash = mix(mix(found.writer + first_op));
      for (uint32_t const user : found.users) hash += mix(user + first_op);
      m = &all.try_emplace(hash, std::move(found)).first->second;
    }
    m->units += b.units;
  }
  return all;
}

// Edges between the same nodes become one, in the place of the first.
Edges merged(uint32_t nodes, Edges edges) {
  constexpr uint32_t none = ~0u;
  Numbers first(nodes, none);  // of the edges to each node, from the node at hand
  ByNode<uint32_t> const by_tail(nodes, edges, &Edge::from,
                                 [&](Edge const& e) { return uint32_t(&e - edges.data()); });
  for (uint32_t const i : by_tail.all()) {
    uint32_t& known = first[edges[i].to];
    if (known == none || edges[known].from != edges[i].from) {
      known = i;
      continue;
    }
    edges[known].capacity = std::min(edges[known].capacity + edges[i].capacity, uncuttable);
    edges[i].to = none;
  }
  std::erase_if(edges, [](Edge const& e) { return e.to == none; });
  return edges;
}

Edges dependencies_of(Ops const& ops, Neighbours const& readers) {
  Edges all;
  for (uint32_t t = 0; t < ops.writers.size(); ++t)
    for (uint32_t const reader : readers[t]) all.push_back({ops.writers[t], reader});
  return all;
}

std::map<uint64_t, Memory> memory_groups(Graph& graph, Ops const& ops, Neighbours const& readers,
                                         Nodes const& order) {
  BlockRelations blocks(graph, ops, readers);
  for (uint32_t const x : order)
    for (uint32_t t = ops.tensors.first(x); t < ops.tensors.first(x + 1); ++t) blocks.add(t);
  return blocks.groups();
}

}  // namespace

Network::Network(Graph& graph, Ops const& ops) : source(ops.size()), sink(source + 1) {
  Neighbours const readers(uint32_t(ops.writers.size()), ops.reads, &Edge::from, &Edge::to);
  Edges const dependencies = dependencies_of(ops, readers);
  Neighbours const before(source, dependencies, &Edge::to, &Edge::from),
      after(source, dependencies, &Edge::from, &Edge::to);
  early_order = layered_sort(before, after);
  auto const memory = memory_groups(graph, ops, readers, early_order);

  for (uint32_t x = 0; x < source; ++x)
    if (before[x].empty()) edges.push_back({source, x});
  for (uint32_t x = 0; x < source; ++x)
    if (after[x].empty()) edges.push_back({x, sink});
  uint32_t nodes = sink + 1;
  for (auto const& [hash, m] : memory) connect(m.writer, m.users, m.units, nodes);
  edges.insert(edges.end(), dependencies.begin(), dependencies.end());
  edges = merged(nodes, std::move(edges));

  find_deltas(nodes);
  find_levels();
  siblings = sibling_groups(ops, dependencies, before, levels);
  if (!graph.options.sched_hint_depthwise) return;
  std::vector<int64_t> written(source);
  for (auto const& [hash, m] : memory) written[m.writer] += m.units;
  stretch_siblings(written);
  edges = merged(nodes, std::move(edges));
}

// Whoever has run needs all before it to have run too, so memory that several ops use gets a node that
// follows them all: the edge from its writer to that node is cut while the memory is live.
void Network::connect(uint32_t writer, Nodes const& users, int64_t units, uint32_t& nodes) {
  if (users.size() == 1) return edges.push_back({writer, users[0], units});
  uint32_t const last = nodes++;
  edges.push_back({writer, last, units});
  edges.push_back({last, sink});
  for (uint32_t const user : users) {
    edges.push_back({writer, user});
    edges.push_back({user, last});
  }
}

void Network::find_deltas(uint32_t nodes) {
  deltas.resize(nodes);
  for (Edge const& e : edges) {
    deltas[e.from] += e.capacity;
    deltas[e.to] -= e.capacity;
  }
}

void Network::find_levels() {
  levels.assign(size(), 3);
  levels[source] = 2;
  Neighbours const successors(size(), edges, &Edge::from, &Edge::to);
  auto const lift = [&](uint32_t x) {
    for (uint32_t const y : successors[x]) levels[y] = std::max(levels[y], levels[x] + 1);
  };
  std::for_each(early_order.begin(), early_order.end(), lift);
  for (uint32_t x = sink + 1; x < size(); ++x) lift(x);
}

// Pulls the first op of each large group forward and the last one back, so that cuts go through the group.
void Network::stretch_siblings(std::vector<int64_t> const& written) {
  constexpr size_t large = 11;
  for (Nodes const& group : siblings)
    if (group.size() >= large) {
      edges.push_back({group.back(), sink, written[group.back()]});
      edges.push_back({source, group.front(), written[group.front()]});
    }
}

}  // namespace st_cut
