// The C interface by the graph itself, in place of its id.
#include <mutex>

#include "include/c_interface.h"
#include "include/graph_registry.h"
#include "include/log.h"

static graph_handle handle_of(uint32_t id) { return graph_registry_find(id).get(); }

graph_handle graph_handle_create() {
  std::lock_guard const no_run(pelk::execution_mutex());
  uint32_t id;
  capi_create_empty_graph(&id);
  return handle_of(id);
}

graph_handle graph_handle_deserialize(void const* buffer, uint32_t bytes) {
  auto const graph = graph_registry_find_graph(graph_registry_deserialize(buffer, bytes, 1));
  if (graph) nn_os_dcvs_vote_checked(graph->power_client());
  return graph.get();
}

graph_handle graph_handle_create_from_opdefs(void const* buffer, uint32_t bytes) {
  if (!buffer || bytes == 0) {
    log_line("tarsine/src/graph:6018:cannot deserialize nullptr or zero length opdefs buffer");
    return nullptr;
  }
  uint32_t id;
  capi_create_graph(&id, buffer, bytes);
  return handle_of(id);
}

void graph_handle_destroy(graph_handle g) {
  std::shared_ptr<Graph> graph = g ? graph_registry_find_graph(g->get_id()) : nullptr;
  if (!graph) return;
  {
    std::lock_guard const run_has_ended(graph->busy);  // who runs it by its handle doesn't keep it alive
    graph_registry_remove(graph->get_id());
  }
  std::lock_guard const no_run(pelk::execution_mutex());
  graph.reset();
}

int64_t graph_handle_serialize(graph_handle g, void* buffer, uint32_t bytes) {
  return g ? capi_serialize_graph(g->get_id(), buffer, bytes) : 0;
}
int64_t graph_handle_serialize_opdefs(graph_handle g, void* buffer, uint32_t bytes) {
  return g ? capi_serialize_opdefs(g->get_id(), buffer, bytes) : 0;
}

int graph_set_option_by_handle(graph_handle g, char const* name, char const* value) {
  return g ? capi_set_option(g->get_id(), name, value) : -1;
}

// False where the graph has no such tensor.
static bool bind(graph_handle g, uint32_t index, bool input, void* data) {
  std::lock_guard const no_run(static_cast<Graph*>(g)->busy);
  Tensor* const tensor = g->get_input_output_tensor(int(index), input);
  if (tensor) tensor->set_raw_data_despite_danger(data);
  return tensor;
}

int graph_handle_set_input_ptr(graph_handle g, uint32_t index, void* data) {
  if (bind(g, index, true, data)) return 0;
  log_line("tarsine/src/graph:6076:bad input to set_input_ptr_despite_danger");
  return status::error;
}
int graph_handle_set_output_ptr(graph_handle g, uint32_t index, void* data) {
  if (bind(g, index, false, data)) return 0;
  log_line("tarsine/src/graph:6086:bad input to set_output_ptr_despite_danger");
  return status::error;
}

int graph_handle_set_pmu_config(graph_handle g, uint32_t selection) {
  return capi_set_pmu_config(g->get_id(), selection);
}
uint64_t graph_handle_get_counters(graph_handle g) {
  uint32_t low = 0, high = 0;
  capi_get_graph_counters(g->get_id(), &low, &high);
  return low | uint64_t(high) << 32;
}
int graph_handle_get_trace_info(graph_handle g, int32_t index, capi_trace_info* info) {
  return tarsine_nn_get_trace_info(g->get_id(), index, info);
}
