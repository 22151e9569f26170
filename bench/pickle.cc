// Reading a prepared graph with 256 MB of weights. It should have 0.7 of the speed of one copy of its bytes,
// and take at most 1.1 times as much memory.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <cstring>
#include <fstream>
#include <numeric>

#include "bench/timing.h"
#include "bench/warm_heap.h"
#include "include/graph_registry.h"
#include "tests/support/silence.h"
#include "tests/support/toy_ops.h"

// The first of the weights, added to the input.
int add_first_impl(cls::Int32& out, cls::Int32 const& in, cls::Int32 const& weights) {
  return pointwise(out, std::plus<float>(), in, part(weights, {0, 0, 0, 0}, view_of(in).size));
}

namespace {

constexpr uint32_t all_weights = 256 << 20;

// A chain of layers, each with weights of its own.
std::vector<std::byte> pickle_of(uint32_t layers) {
  [[maybe_unused]] static bool const registered = [] {
    op<add_first_impl>("AddFirst");
    return true;
  }();
  test::Silence const silence;
  std::vector<int32_t> weights(all_weights / layers / sizeof(int32_t));
  OutputDef const of_weights = {4, DType::Int32, {1, 1, 1, uint32_t(weights.size())}};
  OutputDef const of_results = {4, DType::Int32, {1, 1, 1, 32}};
  Graph graph(1);
  uint32_t last = 1;
  graph.append_node("Input", last, {}, {{of_results}});
  for (uint32_t i = 0; i < layers; ++i, last += 2) {
    std::iota(weights.begin(), weights.end(), i);
    graph.append_const_node(last + 1, of_weights, weights.data(), all_weights / layers);
    graph.append_node("AddFirst", last + 2, {{{last, 0}, {last + 1, 0}}}, {{of_results}});
  }
  graph.append_node("Output", last + 1, {{{last, 0}}}, {});
  graph.prepare();
  return graph.stored();
}

// Of this process, in bytes: "VmRSS:" now, "VmHWM:" the most since forget_peak().
double memory(std::string const& field) {
  std::ifstream status("/proc/self/status");
  for (std::string word; status >> word && word != field;) {}
  double kilobytes = 0;
  status >> kilobytes;
  return kilobytes * 1024;
}
void forget_peak() {
  malloc_trim(0);
  std::ofstream("/proc/self/clear_refs") << 5;
}

// Reader and copy write into the same kind of memory: pages that are new to the process, or ones that it has
// had before. Only with new ones does its size tell how much the reader takes.
enum Pages { new_pages, old_pages };

void read_pickle(benchmark::State& state, Pages pages) {
  if (pages == old_pages) keep_heap_warm();
  std::vector<std::byte> const pickle = pickle_of(uint32_t(state.range(0)));
  auto const seconds_to_read = [&] {
    uint32_t id = 0;
    double const seconds =
        seconds_of([&] { id = graph_registry_deserialize(pickle.data(), pickle.size(), 1); });
    if (id == 0 || graph_registry_find(id)->get_status() != 0) throw std::runtime_error("not read");
    graph_registry_remove(id);
    return seconds;
  };
  auto const seconds_to_copy = [&] {
    auto const to = std::make_unique_for_overwrite<std::byte[]>(pickle.size());
    return seconds_of([&] { benchmark::DoNotOptimize(std::memcpy(to.get(), pickle.data(), pickle.size())); });
  };

  if (pages == new_pages) {
    forget_peak();
    double const before = memory("VmRSS:");
    seconds_to_read();
    state.counters["memory/pickle"] = (memory("VmHWM:") - before) / double(pickle.size());
  } else {
    seconds_to_read();
    seconds_to_copy();
  }
  double reading = 0, copying = 0;
  for (auto _ : state) {
    if (pages == new_pages) malloc_trim(0);
    double const seconds = seconds_to_read();
    state.SetIterationTime(seconds);
    reading += seconds;
    if (pages == new_pages) malloc_trim(0);
    copying += seconds_to_copy();
  }
  state.SetBytesProcessed(state.iterations() * pickle.size());
  state.counters["speed/memcpy"] = copying / reading;
}

// By the number of layers: weights of 16 MB, 2 MB and 256 KB.
void layers(benchmark::internal::Benchmark* b) {
  b->Arg(16)->Arg(128)->Arg(1024)->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(read_pickle, new_pages, new_pages)->Apply(layers)->Iterations(2);
BENCHMARK_CAPTURE(read_pickle, old_pages, old_pages)->Apply(layers)->Iterations(10);

}  // namespace
