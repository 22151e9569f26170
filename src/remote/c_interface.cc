/*
 * Lets callers build, prepare, run, store and watch graphs that they know only by a number. The
 * usual path is to turn the number into a shared pointer, to give up with a message if there is no
 * such graph, and then to work on what was found. A graph starts empty and is filled node by node
 * or from a recording, or it is read whole from a stored form. Options, stored forms, counters and
 * trace records are touched under the graph's `busy` lock.
 */
#include "include/c_interface.h"

#include <algorithm>
#include <cstdio>
#include <mutex>
#include <string_view>

#include "include/fa_alloc.h"
#include "include/graph_registry.h"
#include "include/log.h"
#include "src/remote/api_playback.h"

namespace {

// The graph, or null after the caller's message about its id.
std::shared_ptr<Graph> find(uint32_t id, char const* if_missing) {
  // The result shares ownership, so the graph stays alive for the whole call even if another
  // thread takes it out of the registry meanwhile.
  auto graph = graph_registry_find_graph(id);
  if (!graph) log_line(if_missing, long(id));
  return graph;
}

int checked(GraphStatus s) { return failed(s) ? -1 : 0; }

// By their codes.
constexpr char const* op_types[] = {"unknown", "Input",    "Output",     "Conv2d",  "BiasAdd", "Relu",
                                    "MaxPool", "AvgPool",  "Concat",     "Flatten", "MatMul",  "Softmax",
                                    "Pad",     "Quantize", "Dequantize", "unknown", "Nop",     "Close"};
// Has to stay the position of "Quantize" in the table. A name put in before it would move this and
// the codes that callers pass.
constexpr int32_t quantize = 13;

}  // namespace

// ---- Building

int capi_convert_output_defs(OutputDef* to, capi_output_def const* from, int32_t count) {
  // Stops at the first bad element type, with the entries before it already written, so `to` is of
  // use only after a result of 0.
  for (int32_t i = 0; i < count; ++i) {
    capi_output_def const& d = from[i];
    if (d.dtype > uint32_t(DType::Float16)) {
      log_line("tarsine/src/c_interface:95:Invalid element type %u\n", d.dtype);
      return -1;
    }
    to[i] = {d.rank, DType(d.dtype), {}, d.zero_offset, d.stepsize};
    std::copy_n(d.max_sizes, std::size(d.max_sizes), to[i].max_sizes.begin());
  }
  return 0;
}

static int append(Graph& g, uint32_t node, std::string const& op, std::span<InputDef const> inputs,
                  std::span<capi_output_def const> outputs) {
  std::vector<OutputDef> defs(outputs.size());
  if (capi_convert_output_defs(defs.data(), outputs.data(), int32_t(outputs.size()))) return -1;
  return checked(g.append_node(op, node, inputs, defs));
}

int capi_append_node(uint32_t id, uint32_t node, std::string const& op, std::span<InputDef const> inputs,
                     std::span<capi_output_def const> outputs) {
  auto const graph = find(id, "tarsine/src/c_interface:169:oops, can't find graph id %lx\n");
  return graph ? append(*graph, node, op, inputs, outputs) : -1;
}

int capi_op_type_from_name(char const* name, int32_t* code) {
  std::string_view const wanted = name == std::string_view("Add") ? "BiasAdd" : name;
  auto const at = std::ranges::find(op_types, wanted);
  // The table has "unknown" twice as a filler, so that word is no match. "Add" gives 4, the place
  // of "BiasAdd"; a name not listed gives -1 and a result of 1.
  bool const listed = at != std::end(op_types) && wanted != "unknown";
  *code = listed ? int32_t(at - op_types) : -1;
  return listed ? 0 : 1;
}

int capi_append_node_by_type(uint32_t id, uint32_t node, int32_t type, capi_padding padding,
                             std::span<InputDef const> inputs, std::span<capi_output_def const> outputs) {
  auto const graph = find(id, "tarsine/src/c_interface:131:oops, can't find graph id %lx\n");
  if (!graph) return -1;
  // A code outside the table becomes "unknown" instead of reading past its end. Code 6 with `same`
  // padding gives "MaxPool_same"; code 13 with QUint8 as its first output and no padding gives
  // "Quantize_uint8".
  std::string op = op_types[type >= 0 && size_t(type) < std::size(op_types) ? type : 0];
  if (padding == capi_padding::same) op += "_same";
  if (padding == capi_padding::valid) op += "_valid";
  if (type == quantize && !outputs.empty() && outputs[0].dtype == uint32_t(DType::QUint8)) op += "_uint8";
  return append(*graph, node, op, inputs, outputs);
}

int capi_append_const_node(uint32_t id, uint32_t node, capi_output_def const& output, void const* data,
                           uint32_t bytes) {
  auto const graph = find(id, "tarsine/src/c_interface:202:oops, can't find graph id %lx\n");
  OutputDef def;
  if (!graph || capi_convert_output_defs(&def, &output, 1)) return -1;
  return checked(graph->append_const_node(node, def, data, bytes));
}

int capi_load_apirec(uint32_t id, void const* buffer, uint32_t bytes) {
  auto const graph = find(id, "tarsine/src/c_interface:322:can't find graph id %lx\n");
  if (!graph) return -1;
  if (!failed(api_playback_from_buffer(*graph, buffer, bytes))) return 0;
  log_line("tarsine/src/c_interface:328:Failed to load apirec file.");
  return -1;
}

int capi_set_option(uint32_t id, char const* name, char const* value) {
  auto const graph = find(id, "tarsine/src/c_interface:235:oops, can't find graph id %lx\n");
  if (!graph) return -1;
  std::lock_guard const one_user(graph->busy);
  return graph->options.set_option(name, value);
}

int capi_prepare(uint32_t id) {
  auto const graph = find(id, "tarsine/src/c_interface:225:oops, can't find graph id %lx\n");
  // Only the low byte of the status is kept, with its sign: 255 comes out as -1, while 0 to 127
  // stay as they are.
  return graph ? int8_t(graph->prepare()) : -1;
}

// ---- Graphs as a whole

int capi_create_empty_graph(uint32_t* id) {
  *id = graph_registry_create();
  // Under the graph's own name, so that the vote ends with the graph.
  if (auto const graph = graph_registry_find_graph(*id)) nn_os_dcvs_vote_checked(graph->power_client());
  return 0;
}

int capi_create_graph(uint32_t* id, void const* buffer, uint32_t bytes) {
  try {
    *id = graph_registry_deserialize(buffer, bytes, 0);
  } catch (std::exception const&) { *id = 0; }  // cut off, or worse
  return 0;
}

int graph_create_from_buffer(uint32_t* id, std::span<std::byte const> stored) {
  constexpr uint32_t prepared = 1;
  *id = graph_registry_deserialize(stored.data(), stored.size(), prepared);
  auto const graph = graph_registry_find(*id);
  GraphStatus const status = graph ? graph->get_status() : status::unreadable;
  // The exchange hands the old id to the registry and leaves 0 for the caller, who so never holds
  // the id of a graph that was just removed.
  if (status != 0) graph_registry_remove(std::exchange(*id, 0));
  return status;
}

static void describe(tarsine_nn_tensordef& output, Tensor const& t) {
  // Missing dimensions count as 1, at the end: a tensor of 5 by 7 has 5 batches, height 7, width 1
  // and depth 1. Those behind the fourth are not reported.
  auto const dim = [&](uint32_t axis) { return axis < t.rank() ? t.dim(axis) : 1; };
  output.batches = dim(0);
  output.height = dim(1);
  output.width = dim(2);
  output.depth = dim(3);
  output.data_valid_len = t.total_storage_bytes();
  output.dtype = uint32_t(t.get_dtype_intfc().dtype);
}

int graph_execute_by_id(uint32_t id, std::span<tarsine_nn_tensordef const> inputs,
                        std::span<tarsine_nn_tensordef> outputs) {
  auto const graph = find(id, "tarsine/src/c_interface:356:oops, can't find graph id %lx\n");
  if (!graph) return -1;
  GraphStatus const status = graph->execute(inputs, outputs);
  // Taken after the run, to read the output tensors while no other holder of the lock changes
  // them. They are described even if the run failed; an output without a tensor keeps what the
  // caller put there.
  std::lock_guard const no_preparation(graph->busy);
  for (size_t i = 0; i < outputs.size(); ++i)
    if (Tensor const* const t = graph->get_input_output_tensor(i, false)) describe(outputs[i], *t);
  return int8_t(status);
}

// ---- Stored forms

// `write` puts the graph into a serializer, or returns false; `if_failed` is the message for its error text.
template <class F>
static int64_t store(Graph& g, void* buffer, uint32_t bytes, char const* if_failed, F write) {
  constexpr uint32_t least = 64, unit = 8;
  // A size of 0 passes without a look at the buffer. Any other needs at least 64 bytes and an
  // address divisible by 4; the 0 returned otherwise differs from the -1 of a failed write.
  if (bytes > 0 && (bytes < least || reinterpret_cast<uintptr_t>(buffer) % 4)) return 0;
  // Whoever needs both locks must take them in this order, the graph's first, or two threads could
  // wait for each other forever.
  std::lock_guard const one_user(g.busy);
  std::lock_guard const no_run(pelk::execution_mutex());
  // The room is rounded down to whole units and the length returned is rounded up: 100 bytes offer
  // 96, and 100 written count as 104.
  pelk::Serializer s(buffer, bytes / unit * unit, g.allocator.get());
  if (!write(s)) return -1;
  if (s.error_text) {
    log_line(if_failed, s.error_text);
    return -1;
  }
  return (s.total_bytes() + unit - 1) / unit * unit;
}

int64_t capi_serialize_opdefs(uint32_t id, void* buffer, uint32_t bytes) {
  auto const graph = find(id, "tarsine/src/c_interface:245:oops, can't find graph id %lx\n");
  if (!graph) return -1;
  auto const write = [&](pelk::Serializer& s) {
    graph->serialize_opdefs(s);
    return true;
  };
  return store(*graph, buffer, bytes, "tarsine/src/c_interface:262:Serialize error: %s\n", write);
}

int64_t capi_serialize_graph(uint32_t id, void* buffer, uint32_t bytes) {
  auto const graph = find(id, "tarsine/src/c_interface:288:oops, can't find graph id %lx\n");
  if (!graph) return -1;
  // The state is tested in here because store() then holds both locks, so no other holder can
  // change it between the test and the writing.
  auto const write = [&](pelk::Serializer& s) {
    // Writing ends all allocation, so a graph could not be prepared afterwards.
    if (graph->state() != Graph::prepared) return false;
    graph->serialize(s);
    return true;
  };
  return store(*graph, buffer, bytes, "tarsine/src/c_interface:305:Serialize error: %s\n", write);
}

int write_buffer_to_file(void const* buffer, char const* path, uint32_t bytes) {
  std::FILE* const file = std::fopen(path, "wb");
  if (!file) return -1;
  bool const written = bytes == 0 || std::fwrite(buffer, bytes, 1, file) == 1;
  // Closing comes first in the condition, so the file is closed even after a failed write. It also
  // flushes what is still buffered, so only its result shows whether everything was handed over.
  return std::fclose(file) == 0 && written ? 0 : -1;
}

// ---- Watching

int capi_dcvs_vote(void* client, uint8_t core, uint8_t bus) {
  nn_os_dcvs_vote(client, core, bus);
  return 0;
}

int capi_get_graph_counters(uint32_t id, uint32_t* low, uint32_t* high) {
  auto const graph = find(id, "tarsine/src/c_interface:436:Oops, can't find graph id %lx\n");
  if (!graph) return -1;
  // Held over both reads, so that the two halves belong to the same count. 0x100000005 gives 5 in
  // `low` and 1 in `high`.
  std::lock_guard const no_run(graph->busy);
  *low = uint32_t(graph->last_count());
  *high = uint32_t(graph->last_count() >> 32);
  return 0;
}

static void select_counter(uint32_t selection) {
  auto const set_status_bit = [](uint32_t bit) {
    constexpr uint32_t counter_bits = 7 << 10;
    drel_user_status_set((drel_user_status_get() & ~counter_bits) | 1u << bit);
  };
  constexpr int event_high_register = 4, event_low_register = 5;
  switch (selection) {
    case 0:
    case 1:
      return;
    case 2:
      return set_status_bit(10);
    case 5:
      return set_status_bit(11);
    case 6:
      return set_status_bit(12);
    // Selections 3 and 4 come here too, as does everything above 6. The number is split over two
    // registers: 0x2A7 puts 2 into the high one and 0x1A7 into the low one.
    default:  // an event of the performance monitor
      drel_pmu_set(event_high_register, selection >> 8 & 3);
      drel_pmu_set(event_low_register, (selection & 0xFF) | 0x100);
  }
}

int capi_set_pmu_config(uint32_t id, uint32_t selection) {
  auto const graph = find(id, "tarsine/src/c_interface:455:Oops, can't find graph id %lx\n");
  if (!graph) return -1;
  std::lock_guard const no_run(graph->busy);
  graph->perf_counter = selection;
  select_counter(selection);
  return 0;
}

int capi_get_three(uint32_t* three) {
  if (!three) return -1;
  *three = 3;
  return 0;
}

// What a trace record stands for.
static pelk::RunFn function_of(Graph const& g, void const* entry) {
  // Background work is traced by its `ret`, items of a run list by their own address. The work
  // items must be searched first, since the cast below holds only for a run item; the caller has
  // checked that the entry belongs to an op.
  for (pelk::VectorWorkItem const& work : g.spawn_work_items)
    if (work.ret == entry) return work.run;
  return static_cast<pelk::RunItem const*>(entry)->run;
}

int tarsine_nn_get_trace_info(uint32_t id, int32_t index, capi_trace_info* info) {
  auto const graph = find(id, "tarsine/src/c_interface:474:Oops, can't find graph id %lx\n");
  if (!graph) return -1;
  std::lock_guard const no_run(graph->busy);
  int64_t const count = graph->trace.next - graph->trace_buffer.data();
  if (index >= count) {
    log_line("tarsine/src/c_interface:483:Oops, index %d out of bounds\n", int(index));
    return -1;
  }
  // A negative index asks for a summary: the number of records, as both start and end, and this
  // function's own address.
  if (index < 0) {
    auto const self = reinterpret_cast<void const*>(tarsine_nn_get_trace_info);
    *info = {uint32_t(count), uint32_t(count), drel_thread_pointer(), self, 0};
    return 0;
  }
  pelk::TraceRecord const& r = graph->trace_buffer[index];
  *info = {r.start, r.end, r.thread, nullptr, 0};
  if (Op const* const op = graph->locate_op(r.entry)) {
    info->execute = reinterpret_cast<void const*>(function_of(*graph, r.entry));
    info->op = op->id();
  }
  return 0;
}

int capi_write_trace_file(char const* path, uint32_t id) {
  std::FILE* const file = std::fopen(path, "wb");
  if (!file) {
    log_line("Can't open '%s'\n", path);
    return -1;
  }
  auto const word = [](void const* p) { return uint32_t(reinterpret_cast<uintptr_t>(p)); };
  uint32_t const self = word(reinterpret_cast<void const*>(tarsine_nn_get_trace_info));
  capi_trace_info step{};
  // For an unknown id `step` stays zero, so the count is 0 and the file gets just its two head
  // lines.
  tarsine_nn_get_trace_info(id, -1, &step);
  int const count = int(step.start);
  log_line("Got # of entries: %d and address of tarsine_nn_get_trace_info=0x%08x\n", count, self);
  std::fprintf(file, "#PC:%08x\n#TID:%08x\n", self, drel_thread_pointer());
  // The lock is taken anew for each record, so the trace may change in between; the loop ends at
  // the first index that is gone.
  for (int i = 0; i < count && tarsine_nn_get_trace_info(id, i, &step) == 0; ++i)
    std::fprintf(file, "%08x:%08x:%08x:%08x:%08x%08x\n", step.start, step.end, step.thread,
                 word(step.execute), uint32_t(step.op >> 32), uint32_t(step.op));
  // Tells of a failure in any of the prints above, and has to be asked before closing, which ends
  // the stream.
  bool const written = !std::ferror(file);
  return std::fclose(file) == 0 && written ? 0 : -1;
}
