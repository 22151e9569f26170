// Copies by the DMA engine, each waited for, beside those of the processor. They are to take at most twice as
// long for 2 KB, and at most 5 % longer for 1 MB.
#include "include/dma.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

namespace {

// Blocks from one end of a buffer to the other, so that they come from the same caches.
template <class F> void copy_blocks(benchmark::State& bench, F copy) {
  size_t const bytes = bench.range(), blocks = (4 << 20) / bytes;
  std::vector<char> src(bytes * blocks, 1), dst(bytes * blocks);
  size_t i = 0;
  for (auto _ : bench) {
    copy(&dst[i * bytes], &src[i * bytes], bytes);
    benchmark::ClobberMemory();
    i = i + 1 == blocks ? 0 : i + 1;
  }
  bench.SetBytesProcessed(bench.iterations() * bytes);
}

void by_the_processor(benchmark::State& bench) { copy_blocks(bench, std::memcpy); }
void by_dma(benchmark::State& bench) {
  pelk::DMA_Manager dma;
  copy_blocks(bench, [&](void* dst, void const* src, size_t n) { dma.wait_for(dma.do_memcpy(dst, src, n)); });
}
BENCHMARK(by_the_processor)->Arg(2048)->Arg(1 << 20);
BENCHMARK(by_dma)->Arg(2048)->Arg(1 << 20);

}  // namespace
