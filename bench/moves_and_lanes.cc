// The shared kernel headers beside memcpy, on tensors that stay in the cache. Bytes are those of the output.
// Each case has a goal in GB/s, for a machine whose memcpy makes 117.
#include <benchmark/benchmark.h>

#include <sstream>

#include "include/tensor_access.h"
#include "kernels/activations.h"
#include "kernels/pooling.h"
#include "tests/support/images.h"

using namespace kernels;

namespace {

// Small enough to stay in the cache: 64 * 64 * 64 elements are 256 KB in 8 bits and 512 KB in 16.
// `front` moves the image by one row and three columns inside its blocks.
constexpr coords size = {1, 64, 64, 64}, front = {0, 1, 3, 0};
constexpr size_t elements = 64 * 64 * 64;

// The factors add up to 500 of 512, so the largest result is 255 * 500 / 512 = 249 and fits. The
// products reach 127500, which needs more than 16 bits.
auto const weighted_sum = [](uint8_t x, uint8_t y) {
  return saturate<uint8_t>(round_shift(x * 300 + y * 200, 9));
};

// `work` fills `out`, at `goal` GB/s or more.
template <class F> void measure(char const* name, double goal, view const& out, F work) {
  // `out` and `work` are captured by value, since the benchmark runs after this call has ended.
  benchmark::RegisterBenchmark(name, [=](benchmark::State& state) {
    work();  // brings its tensors into the cache
    for (auto _ : state) {
      work();
      benchmark::ClobberMemory();
    }
    double const gigabytes = 1e-9 * double(state.iterations()) * elements * out.order.bytes;
    // As a rate, the sum is divided by the seconds measured.
    state.counters["GB"] = {gigabytes, benchmark::Counter::kIsRate};
    state.SetLabel("goal " + (std::ostringstream() << goal).str());
  });
}

view made(layout const* order, uint32_t bytes, coords extents = size, coords padding = {}) {
  return (new test::image(order, bytes, extents, padding))->elements;  // lives as long as the program
}

// These must stand above `registered`. The lambdas below name them directly, without capturing
// them.
view const flat_a = made(nullptr, 1), flat_b = made(nullptr, 1), channel = made(nullptr, 1, {1, 1, 1, 64});
view const a = made(&tall_8, 1), b = made(&tall_8, 1), padded = made(&tall_8, 1, size, front);
view const a16 = made(&tall_16, 2), b16 = made(&tall_16, 2), padded16 = made(&tall_16, 2, size, front);

void copies() {
  measure("memcpy", 117, flat_a, [] { std::memcpy(flat_a.blocks[0], flat_b.blocks[0], elements); });
  measure("copy/flat", 112, flat_a, [] { copy(flat_a, flat_b); });
  measure("copy/croutons", 31, a, [] { copy(a, b); });
  // The same pixel has another place within its block on the two sides, so blocks cannot be copied
  // whole; hence the lower goal.
  measure("copy/croutons, other padding", 19, a, [] { copy(a, padded); });
  measure("copy/flat to croutons", 31, a, [] { copy(a, flat_b); });
  measure("copy/croutons to flat", 31, flat_a, [] { copy(flat_a, b); });
  measure("copy/16-bit croutons", 21, a16, [] { copy(a16, b16); });
  measure("copy/16-bit croutons, other padding", 12, a16, [] { copy(a16, padded16); });
}

void lanes() {
  // Static, because the lambda below uses its address when the benchmark runs, after this function
  // has returned.
  static ScaleOffsetInterface<uint8_t> const codes(100, 0.125f);
  // Any bytes will do as a table, as only the time counts; those of `padded` are borrowed.
  auto const* const table = static_cast<uint8_t const*>(padded.blocks[0]);
  measure("each/weighted sum", 13, a, [] { each(a, weighted_sum, a, b); });
  // `channel` has a single row and column, which are stretched over those of the output.
  measure("each/one value per channel", 13, a, [] { each(a, weighted_sum, b, channel); });
  measure("each/flat and padded operands", 3.8, a, [] { each(a, weighted_sum, flat_b, padded); });
  measure("each/table, flat", 117, flat_a, [=] { each(flat_a, table_lookup(table), flat_b); });
  measure("each/table, croutons", 35, a, [=] { each(a, table_lookup(table), b); });
  // Every code becomes (code - 100) * 0.125, is added as a float and turned back into a code,
  // hence the low goal beside the integer sum above.
  measure("pointwise/sum in real numbers", 2.8, a, [] {
    pointwise({a, &codes}, std::plus<float>(), values(a, &codes), values(b, &codes));
  });
  measure("pool/maximum of 3 x 3", 2.4, a, [] { max_pool(a, b, {3, 3, 1, 1, -1, -1}); });
}

bool const registered = [] {
  copies();
  lanes();
  return true;
}();

}  // namespace
