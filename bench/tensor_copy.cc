// Copies of whole tensors, as graph inputs and reshapes make them, beside memcpy and beside a loop over
// element addresses. The tensors stay in the cache.
#include <benchmark/benchmark.h>

#include <cstring>

#include "include/fa_alloc.h"
#include "include/graph.h"

using namespace cls;

namespace {

constexpr kernels::coords size = {1, 64, 64, 64}, other_size = {1, 32, 64, 128};
constexpr size_t elements = 64 * 64 * 64;

template <class T> struct filled {
  Graph graph{1};
  T t;
  explicit filled(kernels::coords s, float scale = 1)
      : t({4, pelk::tensor_kind<T>.dtype, {s[0], s[1], s[2], s[3]}, 0, scale}, graph) {
    graph.allocator->set_mode(pelk::Allocator::DirectDDR);
    t.allocate_func(*graph.allocator);
    for (void* block : std::span(t.blocktab_ptr(), t.blocktab_len()))
      std::memset(block, 1, t.blocktab_blocksize_bytes());
  }
};

void plain_memcpy(benchmark::State& state) {
  std::vector<char> const from(elements, 1);
  std::vector<char> to(elements);
  for (auto _ : state) {
    std::memcpy(to.data(), from.data(), elements);
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(int64_t(state.iterations()) * elements);
}

void by_address(benchmark::State& state) {
  filled<QuantUint8> const from(size);
  filled<QUint8Crouton> to(size);
  for (auto _ : state)
    for (kernels::coords c{}; c[1] < size[1]; ++c[1])
      for (c[2] = 0; c[2] < size[2]; ++c[2])
        for (c[3] = 0; c[3] < size[3]; ++c[3])
          to.t.interface()->write_float(to.t.element_addr(c.data()),
                                        from.t.interface()->read_float(from.t.element_addr(c.data())));
  state.SetItemsProcessed(int64_t(state.iterations()) * elements);
}

template <class To, class From> void copy(char const* name, kernels::coords to_size, float to_scale = 1) {
  benchmark::RegisterBenchmark(name, [=](benchmark::State& state) {
    filled<From> const from(size);
    filled<To> to(to_size, to_scale);
    for (auto _ : state) pelk::tensor_copy_4d(to.t, from.t);
    state.SetItemsProcessed(int64_t(state.iterations()) * elements);
  });
}

BENCHMARK(plain_memcpy);
BENCHMARK(by_address);
int const registered = [] {
  copy<QuantUint8, QuantUint8>("flat", size);
  copy<QUint8Crouton, QuantUint8>("flat to croutons", size);
  copy<QUint8Crouton, QuantUint8>("flat to croutons of another scale", size, 2);
  copy<QuantUint16, QuantUint8>("8 to 16 bits", size);
  copy<QuantUint8, PlainFloat>("numbers to codes", size);
  copy<QuantUint8, QuantUint8>("into another shape", other_size);
  copy<QUint8Crouton, QUint8Crouton>("croutons into another shape", other_size);
  copy<QUint8Crouton, QUint8Crouton>("croutons into another shape and scale", other_size, 2);
  copy<QUint16Crouton, QUint16Crouton>("16-bit croutons into another shape", other_size);
  return 0;
}();

}  // namespace
