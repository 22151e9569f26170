// Reading the constants of a stored graph: little more than copying them.
#include <benchmark/benchmark.h>

#include <cstring>
#include <fstream>

#include "include/fa_alloc.h"
#include "include/graph.h"

namespace {

constexpr size_t constant_bytes = 1 << 20;

// The second number in statm is the resident memory in pages, taken here as 4096 bytes each. If
// the file cannot be read, the result is 0.
double resident_bytes() {
  size_t total = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> total >> resident;
  return resident * 4096.0;
}

void copy(benchmark::State& state) {  // into new memory, as any reader must
  size_t const bytes = size_t(state.range(0)) << 20;
  std::vector<char> const from(bytes, 1);
  for (auto _ : state) {
    // Allocated anew in each round, so that the cost of touching fresh pages is part of the time.
    std::unique_ptr<void, Graph::Free> const to(std::malloc(bytes));
    std::memcpy(to.get(), from.data(), bytes);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * bytes);
}

void read_plan(benchmark::State& state) {
  size_t const bytes = size_t(state.range(0)) << 20;
  Graph graph(1);
  std::vector<void*> blocks(bytes / constant_bytes);
  graph.allocator->allocate_persistent_blocks(blocks.data(), blocks.size(), constant_bytes, 1,
                                              pelk::Allocator::second_count);
  // 64 KB more than the constants, for what the plan stores beside them. If that is too little,
  // the check below ends the case.
  std::vector<char> data(bytes + (1 << 16));
  pelk::Serializer s(data.data(), data.size());
  graph.allocator->serialize(s);
  if (s.overflowed()) return state.SkipWithError("no room");
  Graph reader(2);
  // Taken once the writer's graph and the stored data exist, so that the difference shows what
  // reading adds.
  double const before = resident_bytes();
  double used = 0;
  for (auto _ : state) {
    // A fresh reader starts at the front of the data again. It is given the bytes written, not the
    // size of the buffer.
    pelk::Deserializer d(data.data(), s.total_bytes());
    reader.allocator->deserialize(d);
    if (!used) used = resident_bytes() - before;
  }
  state.counters["memory/data"] = used / bytes;
  state.SetBytesProcessed(state.iterations() * bytes);
}

BENCHMARK(copy)->Arg(30)->Arg(300)->Unit(benchmark::kMillisecond);
BENCHMARK(read_plan)->Arg(30)->Arg(300)->Unit(benchmark::kMillisecond);

}  // namespace
