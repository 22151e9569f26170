// Times, as the benchmarks take and report them.
#pragma once
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <vector>

inline double seconds_now() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}
// Of the processor: other programs don't count.
inline double seconds_of_this_thread() {
  timespec used;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
  return double(used.tv_sec) + double(used.tv_nsec) * 1e-9;
}

inline double seconds_of(auto const& work) {
  double const start = seconds_now();
  work();
  return seconds_now() - start;
}

inline double median_of(std::vector<double>& all) {
  std::ranges::nth_element(all, all.begin() + all.size() / 2);
  return all[all.size() / 2];
}

// A counter: the time of one round for each of n things that it works on.
inline benchmark::Counter time_for_each_of(size_t n) {
  return {double(n), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert};
}
