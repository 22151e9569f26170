/*
 * Runs a list of work items in order and keeps a trace of when they ran, which several threads may
 * fill at once. The loop notes its place in the state it is given, so that a later call can go on
 * from there.
 */
#include "include/run_list.h"

#include "include/graph.h"
#include "include/log.h"
#include "platform/drel.h"

namespace pelk {

std::atomic<uint64_t> dma_wait_cycles, background_wait_cycles;

int exception_status() noexcept {
  constexpr char message[] = "tarsine/src/graph:3320:Exception during execution with %s\n";
  // Rethrows what is being handled, so call this only from within a catch block; elsewhere it
  // would end the program.
  try {
    throw;
  } catch (std::exception const& e) { log_line(message, e.what()); } catch (...) {
    log_line(message, "something unknown");
  }
  return status::exception;
}

void OpTrace::append(TraceRecord const& record) {
  TraceRecord* free = next.load(std::memory_order_relaxed);
  // A failed exchange reloads `free`. Once the buffer is full, records are dropped.
  while (free != end) {
    if (next.compare_exchange_weak(free, free + 1, std::memory_order_relaxed)) {
      *free = record;
      return;
    }
  }
}

void OpTrace::record(uint32_t code, void const* object) {
  append({code, drel_thread_pointer(), uint32_t(drel_cycle_counter()), object});
}

int OpTrace::record(uint32_t code, void const* object, Graph& graph, int status) {
  graph.trace.record(code, object);
  return status;
}

int continue_execution_fast(RunState& state, Graph* graph) {
  constexpr uint32_t cycles_of_this_loop = 6;  // between two entries; they count for neither
  uint32_t const thread = drel_thread_pointer();
  uint32_t start = uint32_t(drel_cycle_counter());
  for (RunItem const* entry = state.entries + state.resume;; ++entry) {
    int const result = entry->run(entry->argument, graph);
    uint32_t const end = uint32_t(drel_cycle_counter());
    if (state.trace) state.trace->append({start, thread, end, entry});
    start = end + cycles_of_this_loop;
    uint32_t const flags = state.flags;
    if (result == 0 && flags == 0) continue;
    // Stopped by entry 4, it resumes at 5, so no item runs twice.
    if (!(flags & RunState::finished)) state.resume = uint32_t(entry + 1 - state.entries);
    return result;
  }
}

}  // namespace pelk
