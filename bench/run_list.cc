// What it costs to run a step, and to have another thread do it.
#include "include/run_list.h"

#include <benchmark/benchmark.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/drel.h"

namespace {

int nothing(void const*, Graph*) { return 0; }
int finish(void const* state, Graph*) {
  static_cast<pelk::RunState*>(const_cast<void*>(state))->flags = pelk::RunState::finished;
  return 0;
}

constexpr size_t STEPS = 1000;

void steps_in_a_bare_loop(benchmark::State& bench) {
  std::vector<pelk::RunItem> const steps(STEPS, {nothing, nullptr});
  uint64_t cycles = 0;
  for (auto _ : bench) {
    for (auto const& step : steps) {
      uint64_t const start = drel_cycle_counter();
      step.run(step.argument, nullptr);
      cycles += drel_cycle_counter() - start;
    }
  }
  benchmark::DoNotOptimize(cycles);
  bench.SetItemsProcessed(bench.iterations() * STEPS);
}
BENCHMARK(steps_in_a_bare_loop);

void steps_of_a_run_list(benchmark::State& bench) {
  std::vector<pelk::RunItem> steps(STEPS, {nothing, nullptr});
  std::vector<pelk::TraceRecord> records(STEPS);
  pelk::OpTrace trace;
  trace.end = records.data() + STEPS;
  pelk::RunState state;
  state.entries = steps.data();
  state.trace = &trace;
  steps.back() = {finish, &state};
  for (auto _ : bench) {
    trace.next = records.data();
    state.flags = 0;
    benchmark::DoNotOptimize(pelk::continue_execution_fast(state, nullptr));
  }
  bench.SetItemsProcessed(bench.iterations() * STEPS);
}
BENCHMARK(steps_of_a_run_list);

// Threads that take work from a queue under a lock, and wake whoever waits for it.
class plain_pool {
 public:
  explicit plain_pool(int n) {
    for (int i = 0; i < n; ++i) threads_.emplace_back([this] { work(); });
  }
  ~plain_pool() {
    for (size_t i = 0; i < threads_.size(); ++i) send({});
    for (auto& t : threads_) t.join();
  }
  void send(pelk::VectorWorkItem const& item) {
    std::lock_guard guard(lock_);
    items_.push_back(item);
    sent_.notify_one();
  }
  void wait_for(pelk::BGExecutionReturn const& ret) {
    std::unique_lock lock(lock_);
    done_.wait(lock, [&] { return ret.pending == 0; });
  }

 private:
  void work() {
    for (;;) {
      std::unique_lock lock(lock_);
      sent_.wait(lock, [&] { return !items_.empty(); });
      auto const item = items_.front();
      items_.pop_front();
      lock.unlock();
      if (!item.run) return;
      item.ret->result = item.run(item.argument, item.graph);
      lock.lock();
      item.ret->pending = 0;
      done_.notify_all();
    }
  }

  std::mutex lock_;
  std::condition_variable sent_, done_;
  std::deque<pelk::VectorWorkItem> items_;
  std::vector<std::thread> threads_;
};

// As many items at once as the argument says.
void work_through_a_plain_queue(benchmark::State& bench) {
  plain_pool pool(pelk::vector_thread_count());
  std::vector<pelk::BGExecutionReturn> returns(bench.range());
  for (auto _ : bench) {
    for (auto& ret : returns) {
      ret.pending = 1;
      pool.send({nullptr, nothing, nullptr, &ret});
    }
    for (auto& ret : returns) pool.wait_for(ret);
  }
  bench.SetItemsProcessed(bench.iterations() * bench.range());
}
BENCHMARK(work_through_a_plain_queue)->Arg(1)->Arg(16)->UseRealTime();

void work_through_the_pipe(benchmark::State& bench) {
  std::vector<pelk::BGExecutionReturn> returns(bench.range());
  for (auto _ : bench) {
    for (auto& ret : returns) pelk::send_to_vector_threads({nullptr, nothing, nullptr, &ret});
    for (auto& ret : returns) pelk::wait_for_background(ret);
  }
  bench.SetItemsProcessed(bench.iterations() * bench.range());
}
BENCHMARK(work_through_the_pipe)->Arg(1)->Arg(16)->UseRealTime();

}  // namespace
