// Copies by tiles beside memcpy, on tensors larger than the caches.
#include "include/tiles.h"

#include <benchmark/benchmark.h>

#include <cstring>

#include "include/fa_alloc.h"
#include "include/graph.h"

using namespace cls;

namespace {

constexpr size_t total = 64 << 20;

void plain_memcpy(benchmark::State& state) {
  std::vector<char> const in(total, 1);
  std::vector<char> out(total, 2);
  for (auto _ : state) {
    std::memcpy(out.data(), in.data(), total);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(int64_t(state.iterations()) * total);
}

template <class To, class From> void copy_by_tiles(benchmark::State& state) {
  constexpr pelk::TensorKind const& kind = pelk::tensor_kind<To>;
  uint32_t const bytes = element_size(kind.dtype), depth = uint32_t(state.range(0));
  Graph graph(1);
  graph.allocator->set_mode(pelk::Allocator::DirectDDR);
  OutputDef const d{4, kind.dtype, {1, 512, uint32_t(total / 512 / depth / bytes), depth}, 0, 1};
  From in(d, graph);
  To out(d, graph);
  for (LayoutTensor* t : {static_cast<LayoutTensor*>(&in), static_cast<LayoutTensor*>(&out)}) {
    t->allocate_func(*graph.allocator);
    for (void* block : std::span(t->blocktab_ptr(), t->blocktab_len()))
      std::memset(block, 1, t->blocktab_blocksize_bytes());
  }
  for (auto _ : state) tileExt::raw_copy_by_tiles<element_size(kind.dtype)>(out, in);
  state.SetBytesProcessed(int64_t(state.iterations()) * total);
}

BENCHMARK(plain_memcpy);
BENCHMARK(copy_by_tiles<QuantUint8, QUint8Crouton>)->Arg(32)->Arg(256);
BENCHMARK(copy_by_tiles<QUint8Crouton, QuantUint8>)->Arg(32)->Arg(256);
BENCHMARK(copy_by_tiles<QuantUint16, QUint16Crouton>)->Arg(32)->Arg(256);
BENCHMARK(copy_by_tiles<PlainFloat, FloatCrouton>)->Arg(32)->Arg(256);

}  // namespace
