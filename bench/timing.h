// Times, as the benchmarks take and report them.
#pragma once
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

inline double seconds_of(auto const& work) {
  auto const start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline double median_of(std::vector<double>& all) {
  std::ranges::nth_element(all, all.begin() + all.size() / 2);
  return all[all.size() / 2];
}

// A counter: the time of one round for each of n things that it works on.
inline benchmark::Counter time_for_each_of(size_t n) {
  return {double(n), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert};
}
