// The shared kernel headers beside memcpy, on tensors that stay in the cache. Bytes are those of the output.
#include <benchmark/benchmark.h>

#include "kernels/each.h"
#include "kernels/pixels.h"
#include "tests/support/images.h"

using namespace kernels;
using test::image;

namespace {

constexpr coords size = {1, 64, 64, 64}, front = {0, 1, 3, 0};

auto const weighted_sum = [](uint8_t x, uint8_t y) {
  return saturate<uint8_t>(round_shift(x * 300 + y * 200, 9));
};
auto const larger = [](auto x, auto y) { return x > y ? x : y; };
auto const itself = [](auto x, uint32_t) { return x; };

template <class F> void measure(std::string const& name, uint32_t bytes, F f) {
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
    for (auto _ : state) {
      f();
      benchmark::ClobberMemory();
    }
    state.SetBytesProcessed(int64_t(state.iterations()) * 64 * 64 * 64 * bytes);
  });
}

view made(layout const* order, uint32_t bytes, coords extents = size, coords padding = {}) {
  return (new image(order, bytes, extents, padding))->elements;  // lives as long as the program
}

int const registered = [] {
  view const flat_a = made(nullptr, 1), flat_b = made(nullptr, 1), channel = made(nullptr, 1, {1, 1, 1, 64});
  view const a = made(&tall_8, 1), b = made(&tall_8, 1), padded = made(&tall_8, 1, size, front);
  view const a16 = made(&tall_16, 2), b16 = made(&tall_16, 2), padded16 = made(&tall_16, 2, size, front);
  measure("memcpy", 1, [=] { std::memcpy(flat_a.blocks[0], flat_b.blocks[0], 64 * 64 * 64); });
  measure("copy/flat", 1, [=] { copy(flat_a, flat_b); });
  measure("copy/croutons", 1, [=] { copy(a, b); });
  measure("copy/croutons, other padding", 1, [=] { copy(a, padded); });
  measure("copy/flat to croutons", 1, [=] { copy(a, flat_b); });
  measure("copy/16-bit croutons", 2, [=] { copy(a16, b16); });
  measure("copy/16-bit croutons, other padding", 2, [=] { copy(a16, padded16); });
  measure("each/weighted sum", 1, [=] { each(a, weighted_sum, a, b); });
  measure("each/one value per channel", 1, [=] { each(a, weighted_sum, b, channel); });
  measure("each/flat and padded operands", 1, [=] { each(a, weighted_sum, flat_b, padded); });
  measure("each/table", 1, [=] { each(a, tabulated([](uint8_t q) { return q / 3; }), b); });
  measure("pool/maximum of 3 x 3", 1, [=] {
    pool<tall_8, uint8_t>(a, b, {3, 3, 1, 1, -1, -1}, larger, itself);
  });
  return 0;
}();

}  // namespace
