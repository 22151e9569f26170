// Graphs by their ids, for tools that build, prepare, store and watch them inside the library.
//
// Unless it says otherwise, a function returns 0 or the graph's status, and -1 where there is no such graph,
// which it also prints.
#pragma once
#include "include/tarsine_nn_graph.h"

// ---- Building

// An output as these callers describe it.
struct capi_output_def {
  uint32_t rank, max_sizes[8], dtype;
  int32_t zero_offset;
  float stepsize;
};
// -1 at the first element type that is none; those before it are converted.
int capi_convert_output_defs(OutputDef* to, capi_output_def const* from, int32_t count);

// 0, or 1 for a name without a code, which then is -1.
int capi_op_type_from_name(char const* name, int32_t* code);

// -1 also for a node that the graph refuses.
int capi_append_node(uint32_t id, uint32_t node, std::string const& op, std::span<InputDef const>,
                     std::span<capi_output_def const>);
// The same for an op that is named by its code, with its padding appended.
enum class capi_padding { none, same, valid };
int capi_append_node_by_type(uint32_t id, uint32_t node, int32_t op_type, capi_padding,
                             std::span<InputDef const>, std::span<capi_output_def const>);
int capi_append_const_node(uint32_t id, uint32_t node, capi_output_def const&, void const* data,
                           uint32_t bytes);
int capi_load_apirec(uint32_t id, void const* buffer, uint32_t bytes);  // a recorded stream of such calls

int capi_set_option(uint32_t id, char const* name, char const* value);  // -1 also for an unknown name
int capi_prepare(uint32_t id);

// ---- Graphs as a whole

int capi_create_empty_graph(uint32_t* id);  // with a vote for clocks, which lasts as long as the graph
// From op definitions. Always returns 0; where they cannot be read, the id is 0.
int capi_create_graph(uint32_t* id, void const* buffer, uint32_t bytes);
// From a prepared graph. Where that cannot be read or cannot run here, the id is 0 and the status tells why.
int graph_create_from_buffer(uint32_t* id, std::span<std::byte const> stored);

// Runs it, and returns the low byte of its status with a sign. Whatever that is, each output that the graph
// has is described: its sizes (1 beyond its rank), its bytes and its element type.
int graph_execute_by_id(uint32_t id, std::span<tarsine_nn_tensordef const> inputs,
                        std::span<tarsine_nn_tensordef> outputs);

// ---- Stored forms

// Both return how many bytes the stored form takes, in whole units of 8, also where it did not fit: so a size
// of 0 asks for that. 0 for a buffer below 64 bytes or one that does not lie at a word; -1 for a graph that
// cannot be stored.
int64_t capi_serialize_opdefs(uint32_t id, void* buffer, uint32_t bytes);
int64_t capi_serialize_graph(uint32_t id, void* buffer, uint32_t bytes);  // prepared

// Makes a file of a buffer; -1 where it cannot be opened or written.
int write_buffer_to_file(void const* buffer, char const* path, uint32_t bytes);

// ---- Watching

int capi_dcvs_vote(void* client, uint8_t core, uint8_t bus);  // 0
// What the last run has counted, in two words.
int capi_get_graph_counters(uint32_t id, uint32_t* low, uint32_t* high);
// Selects what runs count from now on.
int capi_set_pmu_config(uint32_t id, uint32_t selection);
int capi_get_three(uint32_t* three);  // -1 for null

// A step of the last run.
struct capi_trace_info {
  uint32_t start, end;  // cycles
  uint32_t thread;
  void const* execute;  // the function that ran; null, as the op, for steps of the graph's own
  uint64_t op;
};
// With an index below 0: how many there are, in `start` and `end`, and who is asking.
int tarsine_nn_get_trace_info(uint32_t id, int32_t index, capi_trace_info*);
// All steps as text, a line each; none for a graph that is missing. -1 where the file cannot be written.
int capi_write_trace_file(char const* path, uint32_t id);

// The level for a client's code of how fast the clocks shall be.
constexpr uint8_t corner_code_to_level(uint32_t code) { return code >= 2 && code <= 8 ? code - 1 : 0; }

// ---- The same by the graph itself, which then must exist. Null where one could not be made.

using graph_handle = TarsineNNGraph*;

graph_handle graph_handle_create();
graph_handle graph_handle_deserialize(void const* buffer, uint32_t bytes);  // a prepared graph
graph_handle graph_handle_create_from_opdefs(void const* buffer, uint32_t bytes);
void graph_handle_destroy(graph_handle);
int64_t graph_handle_serialize(graph_handle, void* buffer, uint32_t bytes);
int64_t graph_handle_serialize_opdefs(graph_handle, void* buffer, uint32_t bytes);
int graph_set_option_by_handle(graph_handle, char const* name, char const* value);
// Where the graph finds an input, or leaves an output. 255 where it has none with this index.
int graph_handle_set_input_ptr(graph_handle, uint32_t index, void* data);
int graph_handle_set_output_ptr(graph_handle, uint32_t index, void* data);
int graph_handle_set_pmu_config(graph_handle, uint32_t selection);
uint64_t graph_handle_get_counters(graph_handle);
int graph_handle_get_trace_info(graph_handle, int32_t index, capi_trace_info*);
