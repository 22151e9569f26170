#include <mutex>

#include "include/graph_registry.h"
#include "include/log.h"

namespace {

using Graphs = std::unordered_map<uint32_t, std::shared_ptr<Graph>>;

struct Registry {
  nn_mutex lock;  // no graph is read or destroyed under it
  Graphs graphs;  // some ids have no graph yet
  uint32_t next_id = 256;
};

Registry& registry() {
  static auto& all = *new Registry;
  return all;
}

// Graphs that are left when the library goes give back their power and their fast memory, and with the last
// of them ends the thread that votes for the matrix unit.
struct AtUnload {
  ~AtUnload() {
    Graphs left;
    std::lock_guard const held(registry().lock);
    left.swap(registry().graphs);
  }
} const at_unload;

void graph_init_once_locked() {
  std::lock_guard const held(registry().lock);
  Graph::init_once();
}

uint32_t graph_registry_new_id() {
  Registry& all = registry();
  std::lock_guard const held(all.lock);
  while (all.next_id == 0 || all.graphs.contains(all.next_id)) ++all.next_id;
  all.graphs[all.next_id] = nullptr;
  return all.next_id++;
}

uint32_t enter(std::shared_ptr<Graph> graph) {
  uint32_t const id = graph->get_id();
  std::lock_guard const held(registry().lock);
  registry().graphs[id] = std::move(graph);
  return id;
}

}  // namespace

uint32_t graph_registry_create() {
  graph_init_once_locked();
  return enter(std::make_shared<Graph>(graph_registry_new_id()));
}

uint32_t graph_registry_deserialize(void const* buffer, size_t bytes, uint32_t flags) {
  bool const prepared = flags & 1;
  if (!prepared) graph_init_once_locked();
  uint32_t const id = graph_registry_new_id();
  pelk::Deserializer d(buffer, bytes);
  try {
    auto graph = std::make_shared<Graph>(id, d, prepared);
    if (!d.error_text) return enter(std::move(graph));
  } catch (std::exception const&) { d.fail("exception"); }
  log_line("tarsine/src/graph_registry:124:Deserialize error: %s\n", d.error_text);
  graph_registry_remove(id);  // nobody is told this id, so nobody else would
  return 0;
}

std::shared_ptr<Graph> graph_registry_find_graph(uint32_t id) {
  std::lock_guard const held(registry().lock);
  auto const at = registry().graphs.find(id);
  return at == registry().graphs.end() ? nullptr : at->second;
}

std::shared_ptr<TarsineNNGraph> graph_registry_find(uint32_t id) { return graph_registry_find_graph(id); }

int graph_registry_remove(uint32_t id) {
  Graphs::node_type entry;  // outlives the lock
  std::lock_guard const held(registry().lock);
  entry = registry().graphs.extract(id);
  return entry ? 0 : -1;
}
