#include "include/graph_registry.h"

#include "include/log.h"

namespace {

struct Registry {
  nn_mutex lock;                                                         // held only around the map
  std::unordered_map<uint32_t, std::shared_ptr<TarsineNNGraph>> graphs;  // some ids have no graph yet
  uint32_t next_id = 256;

  uint32_t new_id() {
    std::lock_guard const held(lock);
    while (next_id == 0 || graphs.contains(next_id)) ++next_id;
    graphs[next_id] = nullptr;
    return next_id++;
  }

  void enter(uint32_t id, std::shared_ptr<TarsineNNGraph> graph) {
    std::lock_guard const held(lock);
    graphs[id] = std::move(graph);
  }
};

Registry& registry() {
  static auto& all = *new Registry;
  return all;
}

void graph_init_once_locked() {
  std::lock_guard const held(registry().lock);
  Graph::init_once();
}

}  // namespace

uint32_t graph_registry_create() {
  graph_init_once_locked();
  uint32_t const id = registry().new_id();
  registry().enter(id, std::make_shared<Graph>(id));
  return id;
}

uint32_t graph_registry_deserialize(void const* buffer, size_t bytes, uint32_t flags) {
  bool const prepared = flags & 1;
  if (!prepared) graph_init_once_locked();
  uint32_t const id = registry().new_id();
  pelk::Deserializer d(buffer, bytes);
  std::shared_ptr<Graph> graph;
  try {
    graph = std::make_shared<Graph>(id, d, prepared);
  } catch (std::exception const&) { d.fail("exception"); }
  if (d.error_text) {
    log_line("tarsine/src/graph_registry:124:Deserialize error: %s\n", d.error_text);
    graph_registry_remove(id);
    return 0;
  }
  registry().enter(id, std::move(graph));
  return id;
}

std::shared_ptr<TarsineNNGraph> graph_registry_find(uint32_t id) {
  std::lock_guard const held(registry().lock);
  auto const at = registry().graphs.find(id);
  return at == registry().graphs.end() ? nullptr : at->second;
}

std::shared_ptr<Graph> graph_registry_find_graph(uint32_t id) {
  return std::dynamic_pointer_cast<Graph>(graph_registry_find(id));
}

int graph_registry_remove(uint32_t id) {
  std::shared_ptr<TarsineNNGraph> last;  // destroyed without the lock
  std::lock_guard const held(registry().lock);
  auto const at = registry().graphs.find(id);
  if (at == registry().graphs.end()) return -1;
  last = std::move(at->second);
  registry().graphs.erase(at);
  return 0;
}
