#include <gtest/gtest.h>

#include <ctime>
#include <set>
#include <thread>

#include "include/graph.h"
#include "src/os_drel/nn_pipe.h"
#include "tests/support/vector_threads.h"

using pelk::BGExecutionReturn;
using pelk::VectorWorkItem;
using test::pool_of;

namespace {

int count_up(void const* counter, Graph*) {
  ++*static_cast<std::atomic<int>*>(const_cast<void*>(counter));
  return 0;
}
int status_of(void const* status, Graph*) { return *static_cast<int const*>(status); }
int fail_badly(void const*, Graph*) { throw 1; }

}  // namespace

TEST(NnPipeThreaded, HandsOverEveryItemOnceAndInOrder) {
  constexpr int senders = 3, receivers = 3, each = 5000;
  static nn_pipe pipe;
  std::vector<std::thread> threads;
  std::atomic<int> seen[senders * each]{};
  for (int s = 0; s < senders; ++s) {
    threads.emplace_back([s] {
      std::vector<VectorWorkItem> items(each);
      for (int i = 0; i < each; ++i) items[i].argument = reinterpret_cast<void*>(intptr_t(s * each + i));
      pipe.send(std::span(items).first(3000));  // more than fits
      for (int i = 3000; i < each; ++i) pipe.send({&items[i], 1});
    });
  }
  for (int r = 0; r < receivers; ++r) {
    threads.emplace_back([&] {
      int last[senders] = {-1, -1, -1};
      for (int i = 0; i < senders * each / receivers; ++i) {
        int const item = int(reinterpret_cast<intptr_t>(pipe.receive().argument));
        ++seen[item];
        EXPECT_GT(item % each, last[item / each]);
        last[item / each] = item % each;
      }
    });
  }
  for (auto& t : threads) t.join();
  for (auto& times : seen) ASSERT_EQ(times, 1);
}

// Else each further add would have to wake it.
TEST(SemaphoreThreaded, WhoeverWakesNoLongerWaits) {
  nn_sem s;
  std::thread sleeper(nn_sem_sleep, &s);
  while (s.word == 0) nn_os_cpu_powernap();
  nn_sem_add_fastpath(&s, 1);
  sleeper.join();
  EXPECT_EQ(s.word, 1u);
}

TEST(VectorWorkersThreaded, ReturnTheStatusOfTheWork) {
  for (uint32_t contexts : {4u, 1u, 0u}) {
    pool_of const pool(contexts);
    EXPECT_EQ(pelk::vector_thread_count(), int(contexts));
    int const statuses[] = {0, 14, 255, 0x100};
    BGExecutionReturn returns[4], thrown;
    for (int i = 0; i < 4; ++i) {
      VectorWorkItem const work{&statuses[i], status_of, nullptr, &returns[i]};
      EXPECT_EQ(pelk::os_spawn_workitem(&work, nullptr), 0);
    }
    pelk::send_to_vector_threads({nullptr, fail_badly, nullptr, &thrown});
    for (int i = 0; i < 4; ++i) EXPECT_EQ(pelk::wait_for_background(returns[i]), statuses[i]);
    EXPECT_EQ(pelk::wait_for_background(thrown), 99);
  }
}

TEST(VectorWorkersThreaded, TraceTheWorkOfAGraph) {
  Graph graph(1);
  pelk::TraceRecord records[8]{};
  graph.trace.next = records;
  graph.trace.end = std::end(records);
  int const status = 0;
  BGExecutionReturn returns[8];
  for (auto& ret : returns) pelk::send_to_vector_threads({&status, status_of, &graph, &ret});
  std::set<void const*> sent, traced;
  for (auto& ret : returns) {
    pelk::wait_for_background(ret);
    sent.insert(&ret);
  }
  for (auto& record : records) traced.insert(record.entry);
  EXPECT_EQ(traced, sent);
}

TEST(VectorWorkersThreaded, FinishAllEarlierWorkBeforeTheyMeet) {
  auto const use = [] {
    for (int round = 0; round < 200; ++round) {
      std::atomic<int> done{0};  // gone as soon as all have met
      int const items = round % 50;
      for (int i = 0; i < items; ++i) pelk::send_to_vector_threads({&done, count_up, nullptr, nullptr});
      pelk::run_on_all_vector_threads();
      EXPECT_EQ(done, items);
    }
  };
  for (uint32_t contexts : {4u, 0u}) {
    pool_of const pool(contexts);
    std::thread other(use);
    use();
    other.join();
  }
}

TEST(VectorWorkersThreaded, SleepWhileThereIsNoWork) {
  using namespace std::chrono_literals;
  pool_of const pool(4);
  pelk::run_on_all_vector_threads();
  std::this_thread::sleep_for(20ms);
  std::clock_t const before = std::clock();  // the time that the process has used
  std::this_thread::sleep_for(50ms);
  EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 100);
}

TEST(VectorWorkersThreaded, LightWorkStaysWhereItIs) {
  pool_of const pool(4);
  static std::atomic<std::thread::id> runner;
  pelk::RunFn const note_thread = [](void const*, Graph*) {
    runner = std::this_thread::get_id();
    return 0;
  };
  for (uint32_t const cycles : {100u, 10'000'000u}) {
    BGExecutionReturn ret;
    ret.there = ret.here = cycles;
    VectorWorkItem const work{nullptr, note_thread, nullptr, &ret};
    pelk::os_spawn_workitem(&work, nullptr);
    EXPECT_EQ(pelk::wait_for_background(ret), 0);
    EXPECT_EQ(runner.load() == std::this_thread::get_id(), cycles == 100);
  }
}

TEST(VectorWorkersThreaded, MakeDoWithTheThreadsThatTheyGet) {
  platform::fail_once("drel_zel_lock", 5);  // one works without a context of its own
  pool_of const pool(3);
  EXPECT_EQ(pelk::vector_thread_count(), 3);
  pelk::stop_vector_threads();
  platform::fail_once("drel_thread_create", 5);
  pelk::start_vector_threads();
  EXPECT_EQ(pelk::vector_thread_count(), 0);
  pelk::run_on_all_vector_threads();
}
