// Running a prepared graph: a walk through its executable list, which lets others have the fast memory when
// they ask for it, and then goes on.
#include <optional>

#include "include/fa_alloc.h"
#include "include/graph.h"
#include "include/log.h"
#include "include/nndebug.h"

// Flattens the run list into function and argument pairs and runs them. compile has to come first,
// since the walk uses its entries. execute checks and binds the caller's buffers, do_execute
// collects the turn, fast memory, power and unit in a Held, and do_execute_inner calls the walker
// until the finished flag is set, with do_yield in between. The flags and the resume point in run
// are shared by all these steps. An exception leaves the state broken, and do_execute accepts only
// a prepared graph.
std::atomic<uint64_t> pelk::dma_wait_cycles, pelk::background_wait_cycles;

// One mutex for the whole process, made on first use, so graphs take turns at running.
nn_mutex& pelk::execution_mutex() {
  static nn_mutex one;
  return one;
}

GraphStatus Graph::compile() {
  executable.clear();
  entry_ops_.clear();
  spawn_work_items.clear();
  background_ops.clear();
  // Keeps both lists parallel: entry_ops_[i] is the op of executable[i], or null for entries that
  // belong to no op. A debug dump names the op that it follows.
  auto const add = [this](pelk::RunItem const& item, Op* op = nullptr) {
    executable.push_back(item);
    entry_ops_.push_back(op);
  };
  add({[](void const*, Graph* g) {
         g->run.flags.fetch_and(~pelk::RunState::finished);
         return 0;
       },
       nullptr});
  for (Op* const op : run_list) {
    pelk::RunItem const item = op->compile();
    // Ops with nothing to run cost no entry: ten ops, two of them empty, make 8 + 3 entries
    // without debugging.
    if (item.run == pelk::Executable::no_op_function) continue;
    add(item, op);
    if (options.op_debug) add({nndebug_dump_op_outputs, op});
  }
  add({[](void const*, Graph* g) {
         g->run.resume = 0;
         g->run.flags.fetch_or(pelk::RunState::finished);
         return 0;
       },
       nullptr});
  add({[](void const*, Graph*) { return 255; }, nullptr});  // never reached
  // Taken only after the last push_back, because growth may move the array.
  run.entries = executable.data();
  trace_buffer.resize(4 * run_list.size());
  trace.next = trace_buffer.data();
  trace.end = trace_buffer.data() + trace_buffer.size();
  return 0;
}

// In the order in which it is taken. What is held at the end is given back.
struct Graph::Held {
  Graph& graph;
  // Members are destroyed in reverse order, so vtcm goes before turn, and no other graph gets its
  // turn while this one still has its instance.
  std::unique_lock<nn_mutex> turn{pelk::execution_mutex()};
  VtcmCacheInstance vtcm;
  bool powered = false, unit_locked = false;

  // Through held_ do_yield can reach this object and give things back in the middle of a run.
  explicit Held(Graph& g) : graph(g) { g.held_ = this; }
  ~Held() {
    unlock_unit();
    if (powered) nn_os_kro_power_off(graph.power_client());
    graph.held_ = nullptr;
  }

  bool acquire_vtcm() {
    vtcm = VtcmCacheInstance(graph.vtcm);
    bool const lost = graph.state_ == prepared && graph.vtcm.context == 0;  // by an earlier failure
    if (vtcm.result() == 0 && !lost) return true;
    log_line("tarsine/src/graph:3429:failed to vtcm acquire, cannot execute");
    return false;
  }
  bool lock_unit() { return unit_locked = os_kro_lock(&graph.vtcm.context); }
  void unlock_unit() {
    // The exchange makes a second call harmless: if do_yield fails after unlocking, the destructor
    // doesn't unlock again.
    if (std::exchange(unit_locked, false)) os_kro_unlock(graph.vtcm.context);
  }
};

namespace {

// The compute engine's view of a graph's uncached memory, where the driver offers one.
class Aperture {
 public:
  // Failures here are not passed on; the run goes on with aperture_open false.
  explicit Aperture(Graph& g) : graph_(g), driver_(plix_open()) {
    if (driver_ < 0) {
      log_line("tarsine/src/graph:3498:Error with opening PLIX driver");
      return;
    }
    void* const base = g.allocator->get_aperture_base();
    size_t const size = g.allocator->get_aperture_size();
    if (!base || size == 0 || !plix_query_capable(driver_)) return;
    // The side buffer is a 256th of the aperture: 1048576 bytes need 4096.
    side_buffer_ = g.allocator->tracked_aligned_alloc(256, size / 256);
    handle_ = plix_create_aperture(driver_, 0, base, size, side_buffer_, 0);
    if (handle_ < 0) log_line("tarsine/src/graph:3492:Error with creating aperture");
    g.aperture_open = handle_ >= 0;
  }
  ~Aperture() {
    // The aperture was created with the side buffer and through the driver, so it goes before
    // both.
    if (handle_ >= 0) plix_destroy_aperture(driver_, handle_);
    if (driver_ >= 0) plix_close(driver_);
    if (side_buffer_) graph_.allocator->tracked_free(side_buffer_);
    graph_.aperture_open = false;
  }

 private:
  Graph& graph_;
  int driver_, handle_ = -1;
  void* side_buffer_ = nullptr;
};

}  // namespace

GraphStatus Graph::execute(std::span<tarsine_nn_tensordef const> inputs,
                           std::span<tarsine_nn_tensordef> outputs) {
  if (inputs.size() != get_num_inputs() || outputs.size() != get_num_outputs()) {
    log_line("tarsine/src/graph:3263:Execute with %d in, %d out; graph expects %d in and %d out\n",
             int(inputs.size()), int(outputs.size()), int(get_num_inputs()), int(get_num_outputs()));
    return 255;
  }
  // The tensors are shared by all calls, so the lock must be held from binding the buffers to the
  // end of the run.
  std::lock_guard const one_user(busy);
  for (size_t i = 0; i < inputs.size(); ++i) {
    Tensor* const t = input_tensors[i].get();
    size_t const need = t ? t->total_storage_bytes() : 0;
    if (need > inputs[i].data_len) {
      log_line("tarsine/src/graph:3271:Expected %zu bytes of data for input %d, but only found %d bytes\n",
               need, int(i), int(inputs[i].data_len));
      return 6;
    }
    if (t) t->set_raw_data_despite_danger(inputs[i].data);
  }
  bool room = true;
  for (size_t i = 0; i < outputs.size(); ++i) {
    Tensor* const t = output_tensors[i].get();
    size_t const need = t ? t->total_storage_bytes() : 0;
    // Set even when the buffer is too small, and the loop goes on after a failure, so one call
    // tells the caller the needed size of every output.
    outputs[i].data_valid_len = need;
    if (need > outputs[i].data_len) {
      log_line("tarsine/src/graph:3298:Need %zu bytes of data for output %d, but only found %d bytes\n", need,
               int(i), int(outputs[i].data_len));
      room = false;
    } else if (t) {
      t->set_raw_data_despite_danger(outputs[i].data);
    }
  }
  if (!room) return 6;

  run.flags.fetch_and(~pelk::RunState::yield_requested);
  try {
    return do_execute();
  } catch (std::exception const& e) {
    log_line("tarsine/src/graph:3320:Exception during execution with %s\n", e.what());
    state_ = broken;
    return 99;
  }
}

GraphStatus Graph::do_execute() {
  Held held(*this);
  TimePoint const start;
  if (options.init_cache_clean) drel_mem_cache_phys_clean(0, 0, 2);
  if (!held.acquire_vtcm()) return 24;
  last_run_.vtcm_acquire_usec = TimePoint().usec_after(start);
  last_run_.yields.clear();
  if (state_ != prepared) {
    log_line("tarsine/src/graph:3443:execute() when not in PREPARED state. state = %d\n", int(state_));
    return 8;
  }
  if (run_list.empty()) {
    log_line("tarsine/src/graph:3446:No ops to execute?");
    return 21;
  }
  TimePoint const acquired;
  if (nn_os_kro_power_on(power_client()) != 0) {
    log_line("tarsine/src/graph:3461:Failed to kro power on, cannot execute");
    return 26;
  }
  // Set only after success, so that the destructor of Held switches off only what was switched on.
  held.powered = true;
  if (!held.lock_unit()) {
    log_line("tarsine/src/graph:3469:failed to kro acquire, cannot execute");
    return 25;
  }
  last_run_.power_and_lock_usec = TimePoint().usec_after(acquired);
  // Declared after held and so destroyed before it, while power and unit are still there.
  std::optional<Aperture> aperture;
  if (options.enable_dlbc) aperture.emplace(*this);

  uint64_t const before = perfinfo();
  GraphStatus const result = do_execute_inner();
  last_run_.counter = perfinfo() - before;
  return result;
}

GraphStatus Graph::do_execute_inner() {
  struct Finish {  // nothing may touch the graph's memory once it is given back
    Graph& graph;
    ~Finish() {
      for (pelk::VectorWorkItem const& work : graph.spawn_work_items) pelk::wait_for_background(*work.ret);
      graph.dma.wait_all();
    }
  } const finish{*this};
  trace.next = trace_buffer.data();
  // A run that failed midway doesn't reach the last entry, which resets the resume point, so each
  // run starts it anew.
  run.resume = 0;
  run.flags.fetch_and(~pelk::RunState::finished);
  for (;;) {
    GraphStatus const r = pelk::continue_execution_fast(run, this);
    // Success alone doesn't end the loop: the walker may also have stopped early for a yield, and
    // only the finished flag tells the two apart.
    if (!failed(r) && run.flags & pelk::RunState::finished) return r;
    bool const asks_for_yield = (r & 0xFF) == 101;
    if (failed(r) && !asks_for_yield) return r;
    if (GraphStatus const status = do_yield()) return status;
  }
}

GraphStatus Graph::do_yield() {
  // Cleared before the check below, so a request that arrives during the yield sets it again and
  // is seen later.
  run.flags.fetch_and(~pelk::RunState::yield_requested);
  uint64_t const start = drel_cycle_counter();
  // Threads and transfers must be done before the fast memory is saved, or the copy could miss
  // their writes.
  pelk::run_on_all_vector_threads();
  dma.wait_all();
  // If nobody wants the memory, the graph keeps everything and just goes on.
  if (!vtcm_release_requested(vtcm)) return 0;

  vtcm_save_to_ddr_cache(vtcm, dma);
  // Gives back in the reverse order of taking, with the turn last; power stays on.
  held_->unlock_unit();
  held_->vtcm.release();
  held_->turn.unlock();
  uint64_t const released = drel_cycle_counter();
  held_->turn.lock();
  if (!held_->acquire_vtcm()) return 24;
  if (!held_->lock_unit()) {
    log_line("tarsine/src/graph:3565:failed to kro acquire after yield, cannot execute");
    return 25;
  }
  uint64_t const acquired = drel_cycle_counter();
  vtcm_restore_from_ddr_cache(vtcm, dma);
  // Cycles for saving, waiting and restoring: with start 100, released 400, acquired 900 and the
  // end at 1000 they are 300, 500 and 100.
  last_run_.yields.push_back({released - start, acquired - released, drel_cycle_counter() - acquired});
  return 0;
}
