// Running a prepared graph: a walk through its executable list, which lets others have the fast memory when
// they ask for it, and then goes on.
#include <unistd.h>

#include <mutex>
#include <optional>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "include/nndebug.h"
#include "src/graph/client_ops.h"
#include "src/transfers/background_ops.h"

nn_mutex& pelk::execution_mutex() {
  static nn_mutex one;
  return one;
}

using pelk::RunState;

namespace {

// The compute engine's view of a graph's uncached memory, where the driver offers one.
class Aperture {
 public:
  explicit Aperture(Graph& g) : graph_(g), driver_(plix_open()) {
    if (driver_ < 0) {
      log_line("tarsine/src/graph:3498:Error with opening PLIX driver");
      return;
    }
    void* const base = g.allocator->get_aperture_base();
    size_t const size = g.allocator->get_aperture_size();
    if (!base || size == 0 || !plix_query_capable(driver_)) return;
    constexpr size_t bytes_per_side_byte = 256;
    side_buffer_ = g.allocator->tracked_aligned_alloc(256, size / bytes_per_side_byte);
    handle_ = plix_create_aperture(driver_, 0, base, size, side_buffer_, 0);
    if (handle_ < 0) log_line("tarsine/src/graph:3492:Error with creating aperture");
    g.aperture_open = handle_ >= 0;
  }
  ~Aperture() {
    if (handle_ >= 0) plix_destroy_aperture(driver_, handle_);
    if (driver_ >= 0) plix_close(driver_);
    if (side_buffer_) graph_.allocator->tracked_free(side_buffer_);
    graph_.aperture_open = false;
  }
  Aperture(Aperture const&) = delete;

 private:
  Graph& graph_;
  int driver_, handle_ = -1;
  void* side_buffer_ = nullptr;
};

// Lets a tensor of the graph, if there is one, lie in a caller's buffer, if that has room. Returns the bytes
// that it needs.
size_t bind(Tensor* tensor, tarsine_nn_tensordef const& buffer) {
  if (!tensor) return 0;
  size_t const need = tensor->total_storage_bytes();
  if (need <= buffer.data_len) tensor->set_raw_data_despite_danger(buffer.data);
  return need;
}

// The op that a step has run, or waited for.
Op const& that_failed(Op const& step, GraphStatus status) {
  for (TensorBundle const* const work : pelk::awaited_by(step))
    if (work->returned.result == status) return work->worker();
  auto const* const start = dynamic_cast<pelk::StartOp const*>(&step);
  return start ? start->bundle().worker() : step;
}

void report_failure(Graph const& g, Op const& step, GraphStatus status) try {
  Op const& op = that_failed(step, status);
  log_line("%s: %s fails with %d", pelk::client_name(g, {op.id()}).c_str(), pelk::op_name(op).c_str(),
           code_of(status));
} catch (std::bad_alloc const&) {}  // the status tells too, and the next run may find memory

// What failed in the background, in a run that has come to its end. In a stored graph nobody may have waited
// for it.
GraphStatus failure_in_background(Graph const& g) {
  for (pelk::VectorWorkItem const& work : g.spawn_work_items) {
    GraphStatus const status = pelk::wait_for_background(*work.ret);
    if (failed(status) && code_of(status) != status::wants_yield) return status;
  }
  return 0;
}

}  // namespace

// Takes the turn, the fast memory and the matrix unit, always in this order, and gives back at its end what
// it then holds, however it ends.
class Graph::Execution {
 public:
  explicit Execution(Graph& g) : graph_(g) {}
  ~Execution() {
    aperture_.reset();
    unlock_unit();
    if (powered_) nn_os_kro_power_off(graph_.power_client());
  }
  GraphStatus run();

 private:
  GraphStatus do_execute_outer();
  GraphStatus do_execute_inner();
  GraphStatus do_continue();
  GraphStatus do_yield();

  bool acquire_vtcm(VtcmCacheInstance::Contents contents) {
    vtcm_ = VtcmCacheInstance(graph_.vtcm, contents);
    bool const lost = graph_.state_ == prepared && graph_.vtcm.context == 0;  // by an earlier failure
    if (vtcm_.result() == 0 && !lost) return true;
    log_line("tarsine/src/graph:3429:failed to vtcm acquire, cannot execute");
    return false;
  }
  bool lock_unit() {
    unit_locked_ = os_kro_lock(&graph_.vtcm.context);
    return unit_locked_;
  }
  void unlock_unit() {
    if (std::exchange(unit_locked_, false)) os_kro_unlock(graph_.vtcm.context);
  }

  Graph& graph_;
  std::unique_lock<nn_mutex> turn_{pelk::execution_mutex()};
  VtcmCacheInstance vtcm_;
  bool powered_ = false, unit_locked_ = false;
  std::optional<Aperture> aperture_;
};

GraphStatus Graph::Execution::run() {
  TimePoint const start;
  if (graph_.options.init_cache_clean) os_cleang();
  if (!acquire_vtcm(VtcmCacheInstance::cleared)) return status::no_vtcm;
  graph_.last_run_.vtcm_acquire_usec = TimePoint().usec_after(start);
  graph_.last_run_.yields.clear();
  if (graph_.state_ != prepared) {
    log_line("tarsine/src/graph:3443:execute() when not in PREPARED state. state = %d\n", int(graph_.state_));
    return status::wrong_state;
  }
  if (graph_.run_list.empty()) {
    log_line("tarsine/src/graph:3446:No ops to execute?");
    return status::nothing_to_run;
  }
  if (std::string const& to = graph_.options.op_debug_dumpdir; graph_.options.op_debug && !to.empty())
    if (access(to.c_str(), W_OK)) std::perror(to.c_str());  // once, not for every file
  if (graph_.options.nn_debug_graphs && !graph_.dumper) graph_.dumper = std::make_unique<NnDebugDumper>();

  TimePoint const acquired;
  powered_ = nn_os_kro_power_on(graph_.power_client()) == 0;
  if (!powered_) {
    log_line("tarsine/src/graph:3461:Failed to kro power on, cannot execute");
    return status::no_power;
  }
  if (!lock_unit()) {
    log_line("tarsine/src/graph:3469:failed to kro acquire, cannot execute");
    return status::no_matrix_unit;
  }
  graph_.last_run_.power_and_lock_usec = TimePoint().usec_after(acquired);
  if (graph_.options.enable_dlbc) aperture_.emplace(graph_);
  return do_execute_outer();
}

GraphStatus Graph::Execution::do_execute_outer() {
  uint64_t const before = graph_.perfinfo();
  GraphStatus const result = do_execute_inner();
  graph_.last_run_.counter = graph_.perfinfo() - before;
  return result;
}

GraphStatus Graph::Execution::do_execute_inner() {
  struct Finish {  // nothing may touch the graph's memory once it is given back
    Graph& graph;
    ~Finish() {
      for (pelk::VectorWorkItem const& work : graph.spawn_work_items) pelk::wait_for_background(*work.ret);
      graph.dma.wait_all();
    }
  } const finish{graph_};
  graph_.trace.next = graph_.trace_buffer.data();
  graph_.run.resume = 0;  // also after a run that failed half way
  graph_.run.flags.fetch_and(~RunState::finished);
  for (;;) {
    GraphStatus const status = do_continue();
    if (status == 0) return failure_in_background(graph_);
    if (status != status::wants_yield) return status;
    if (GraphStatus const status = do_yield(); failed(status)) return status;
  }
}

// Walks on until the end, a failure or a wish to yield. A failure comes first, whoever waits.
GraphStatus Graph::Execution::do_continue() {
  nndebug_is_on = graph_.options.op_debug;
  for (;;) {
    GraphStatus const status = pelk::continue_execution_fast(graph_.run, &graph_);
    if (code_of(status) == status::wants_yield) return status::wants_yield;
    if (failed(status)) {
      Op const* const op = graph_.locate_op(&graph_.run.entries[graph_.run.resume - 1]);
      if (op && code_of(status) != status::exception)  // that was printed where it was caught
        report_failure(graph_, *op, status);
      return status;
    }
    uint32_t const flags = graph_.run.flags;
    if (flags & RunState::finished) return 0;
    if (flags & RunState::yield_requested) return status::wants_yield;
  }
}

GraphStatus Graph::Execution::do_yield() {
  graph_.run.flags.fetch_and(~RunState::yield_requested);
  uint64_t const start = drel_cycle_counter();
  pelk::run_on_all_vector_threads();
  graph_.dma.wait_all();
  if (!vtcm_release_requested(graph_.vtcm)) return 0;

  vtcm_save_to_ddr_cache(graph_.vtcm, graph_.dma);
  unlock_unit();
  vtcm_.release();
  turn_.unlock();
  uint64_t const released = drel_cycle_counter();

  turn_.lock();
  if (!acquire_vtcm(VtcmCacheInstance::will_be_restored)) return status::no_vtcm;
  if (!lock_unit()) {
    log_line("tarsine/src/graph:3565:failed to kro acquire after yield, cannot execute");
    return status::no_matrix_unit;
  }
  uint64_t const acquired = drel_cycle_counter();
  vtcm_restore_from_ddr_cache(graph_.vtcm, graph_.dma);
  graph_.last_run_.yields.push_back({released - start, acquired - released, drel_cycle_counter() - acquired});
  return 0;
}

GraphStatus Graph::do_execute() { return Execution(*this).run(); }

GraphStatus Graph::execute(std::span<tarsine_nn_tensordef const> inputs,
                           std::span<tarsine_nn_tensordef> outputs) {
  std::lock_guard const one_user(busy);
  if (inputs.size() != get_num_inputs() || outputs.size() != get_num_outputs()) {
    log_line("tarsine/src/graph:3263:Execute with %d in, %d out; graph expects %d in and %d out\n",
             int(inputs.size()), int(outputs.size()), int(get_num_inputs()), int(get_num_outputs()));
    return status::error;
  }
  for (size_t i = 0; i < inputs.size(); ++i) {
    size_t const need = bind(input_tensors[i].get(), inputs[i]);
    if (need != 0 && inputs[i].data_valid_len > need)  // floats for codes, say
      log_line("input %zu with %u bytes, takes %zu", i, inputs[i].data_valid_len, need);
    if (need <= inputs[i].data_len) continue;
    log_line("tarsine/src/graph:3271:Expected %zu bytes of data for input %d, but only found %d bytes\n",
             need, int(i), int(inputs[i].data_len));
    return status::buffer_too_small;
  }
  bool room = true;
  for (size_t i = 0; i < outputs.size(); ++i) {  // all of them: the caller learns how large each must be
    size_t const need = bind(output_tensors[i].get(), outputs[i]);
    outputs[i].data_valid_len = uint32_t(need);
    if (need <= outputs[i].data_len) continue;
    log_line("tarsine/src/graph:3298:Need %zu bytes of data for output %d, but only found %d bytes\n", need,
             int(i), int(outputs[i].data_len));
    room = false;
  }
  if (!room) return status::buffer_too_small;

  run.flags.fetch_and(~RunState::yield_requested);
  GraphStatus result;
  try {
    result = do_execute();
  } catch (...) { result = pelk::exception_status(); }
  if (code_of(result) == status::exception) state_ = broken;
  return result;
}
