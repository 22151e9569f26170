// How a prepared graph runs: a flat list of functions, and the work that is handed to other threads.
#pragma once
#include <atomic>
#include <cstdint>

#include "include/nn_sync.h"

class Graph;

namespace pelk {

using RunFn = int (*)(void const* argument, Graph*);

// Prints the exception that is being handled, and returns status::exception: the graph is broken then.
int exception_status() noexcept;

// One step. A result other than 0 ends the walk.
struct RunItem {
  RunFn run;
  void const* argument;
};

struct TraceRecord {
  uint32_t start, thread, end;  // low words of the cycle counter
  void const* entry;            // the RunItem, or the BGExecutionReturn of background work
};

// Where the records of a run go, until the buffer is full. Several threads write at once.
struct OpTrace {
  std::atomic<TraceRecord*> next{nullptr};
  TraceRecord* end = nullptr;
  void append(TraceRecord const&);

  // Notes that the calling thread is here now: a record with the caller's code in place of the start.
  void record(uint32_t code, void const* object);
  // The same in the trace of a graph. Returns `status`, so that it can stand in a return statement.
  static int record(uint32_t code, void const* object, Graph&, int status);
};

// The walk through the list, which may stop and go on.
struct RunState {
  static constexpr uint32_t finished = 1, yield_requested = 2;
  RunItem const* entries = nullptr;  // the last one sets `finished`
  OpTrace* trace = nullptr;
  std::atomic<uint32_t> flags{0};  // any of them stops the walk after the current entry
  uint32_t resume = 0;             // the entry to run next
};

// Runs entries from `resume` on, until one fails or a flag is set. Unless the run is finished, `resume` is
// then the entry behind the last one that ran. Returns that one's result.
int continue_execution_fast(RunState&, Graph*);

// ---- Work on the vector threads

// The last thing that touches it stores pending = 0; then `result` is the status of the work.
struct BGExecutionReturn {
  std::atomic<uint32_t> pending{0};
  int32_t result = 0;
  // The least cycles that the work has taken in earlier runs, on a vector thread and where it was sent from,
  // and how often it has run here.
  uint32_t there = ~0u, here = ~0u, times_here = 0;
};

struct VectorWorkItem {
  void const* argument;
  RunFn run;
  Graph* graph;            // may be null: then nothing is traced
  BGExecutionReturn* ret;  // may be null
};

// Items go to the threads in the order in which they were sent; without threads they run at once. Sets
// ret->pending before.
void send_to_vector_threads(VectorWorkItem const&);
// The same as a RunItem, but for work that is known to take no longer than sending it: that runs at once.
// Returns 0.
int os_spawn_workitem(void const* item, Graph*);

// Waits for the work and returns its status.
int wait_for_background(BGExecutionReturn const&);

int vector_thread_count();
// Waits until all work that was sent before is done. Nothing of the graph is in use by a thread afterwards.
// Not for the threads themselves.
void run_on_all_vector_threads();

// Ends the threads, and starts as many as the machine then has vector contexts. For tests, and at exit.
void stop_vector_threads();
void start_vector_threads();

// What all threads together have spent on waiting, in cycles.
extern std::atomic<uint64_t> dma_wait_cycles, background_wait_cycles;

}  // namespace pelk
