#include <algorithm>
#include <mutex>

#include "include/graph.h"
#include "include/os_drel.h"
#include "src/os_drel/nn_pipe.h"

namespace pelk {

namespace {

constinit nn_pipe pipe;
constinit int thread_count = 0;
constinit drel_thread_t threads[255]{};

int run(VectorWorkItem const& work) {
  try {
    return work.run(work.argument, work.graph);
  } catch (...) { return exception_status(); }
}

// Whoever waits for the work may destroy the graph and `ret` as soon as it is no longer pending.
void perform(VectorWorkItem const& work, uint32_t BGExecutionReturn::*least_cycles) {
  uint32_t const start = uint32_t(drel_cycle_counter());
  int const result = run(work);
  uint32_t const end = uint32_t(drel_cycle_counter());
  if (work.graph) work.graph->trace.append({start, drel_thread_pointer(), end, work.ret});
  if (work.ret) {
    work.ret->*least_cycles = std::min(work.ret->*least_cycles, end - start);
    work.ret->result = result;
    work.ret->pending.store(0, std::memory_order_release);
  }
}

void work_until_stopped(void*) {
  int const without_context = os_vector_acquire();
  for (VectorWorkItem work = pipe.receive(); work.run; work = pipe.receive())
    perform(work, &BGExecutionReturn::there);
  if (!without_context) os_vector_release();
}

// Where all threads and one caller of run_on_all_vector_threads() meet.
nn_mutex meeting;
nn_barrier everybody(1);

int meet(void const*, Graph*) { return nn_barrier_wait(&everybody); }

// Whether it costs less to do the work than to send it away: to wake an idle processor takes as long as light
// work. There, that mostly waits for its data, so only runs here tell: a few are tried where they cannot cost
// much.
bool is_light(BGExecutionReturn const& work) {
  constexpr uint32_t light = 100'000, worth_a_try = 400'000, tries = 8;  // the first two in cycles
  return work.here < light || (work.there < worth_a_try && work.times_here < tries);
}

}  // namespace

void send_to_vector_threads(VectorWorkItem const& work) {
  if (work.ret) work.ret->pending.store(1, std::memory_order_relaxed);
  if (thread_count == 0) {
    perform(work, &BGExecutionReturn::here);
  } else {
    pipe.send({&work, 1});
  }
}

int os_spawn_workitem(void const* item, Graph*) {
  auto const& work = *static_cast<VectorWorkItem const*>(item);
  if (work.ret && is_light(*work.ret)) {
    ++work.ret->times_here;
    perform(work, &BGExecutionReturn::here);
  } else {
    send_to_vector_threads(work);
  }
  return 0;
}

int wait_for_background(BGExecutionReturn const& ret) {
  while (ret.pending.load(std::memory_order_acquire)) nn_os_cpu_powernap();
  return ret.result;
}

int vector_thread_count() { return thread_count; }

// A thread comes to the meeting once it has finished its earlier work, which left the pipe before.
void run_on_all_vector_threads() {
  if (thread_count == 0) return;
  std::lock_guard guard(meeting);
  for (int i = 0; i < thread_count; ++i) pipe.send({{{nullptr, meet, nullptr, nullptr}}});
  nn_barrier_wait(&everybody);
}

void start_vector_threads() {
  int const contexts = nn_os_zel_units_query();
  while (thread_count < contexts &&
         nn_os_thread_create(&threads[thread_count], {}, work_until_stopped, nullptr) == 0) {
    ++thread_count;
  }
  everybody.participants = uint16_t(thread_count + 1);
  everybody.word = everybody.participants;
}

void stop_vector_threads() {
  constexpr VectorWorkItem stop{};
  for (int i = 0; i < thread_count; ++i) pipe.send({&stop, 1});
  for (int status; thread_count > 0; --thread_count) drel_thread_join(threads[thread_count - 1], &status);
}

// The threads live as long as the library is loaded.
static struct pool {
  pool() { start_vector_threads(); }
  ~pool() { stop_vector_threads(); }
} whole_life;

}  // namespace pelk
