// The kernels that are more than a plain loop, each beside that loop. Bytes and items are those of the input,
// except for convolutions, which count products.
#include <benchmark/benchmark.h>

#include "kernels/activations.h"
#include "kernels/argminmax.h"
#include "kernels/dwconv.h"
#include "kernels/elementwise.h"
#include "kernels/reduce.h"
#include "kernels/softmax.h"
#include "tests/support/images.h"

using namespace kernels;
using test::image;

namespace {

constexpr uint32_t side = 64;
constexpr size_t codes = side * side * 64;  // of an image that stays in the cache

template <class F> void measure(std::string const& name, size_t items, F f) {
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
    for (auto _ : state) {
      f();
      benchmark::ClobberMemory();
    }
    state.SetItemsProcessed(int64_t(state.iterations() * items));
  });
}

// They live as long as the program.
view made(layout const* order, uint32_t bytes, coords size) {
  return (new image(order, bytes, size))->elements;
}
template <class T> T* array(size_t n) {
  T* const data = new T[n];
  for (size_t i = 0; i < n; ++i) data[i] = T(test::random_number());
  return data;
}

// Without what a lane does for many codes at once.
template <class F> auto plain(F f) {
  return [f](auto... x) { return f(x...); };
}

void lanes() {
  auto *const a = array<uint8_t>(codes), *const b = array<uint8_t>(codes), *const out = array<uint8_t>(codes);
  measure("memcpy", codes, [=] { std::memcpy(out, a, codes); });
  elementwise_add_u8 const add = {4096, 5000, {100, 5}};
  measure("add/plain", codes, [=] { run(plain(add), codes, out, a, b); });
  measure("add", codes, [=] { run(add, codes, out, a, b); });
  tabulated const table = table_lookup(a);
  measure("table lookup/plain", codes, [=] { run(plain(table), codes, out, a); });
  measure("table lookup", codes, [=] { run(table, codes, out, a); });
}

void depthwise() {
  auto const *const in = array<int16_t>(codes * 2), *const taps = array<int16_t>(49 * 64);
  auto* const out = array<int32_t>(codes);
  for (uint32_t size : {3, 5, 7})
    for (uint32_t stride : {1, 2}) {
      std::string const name = "depthwise " + std::to_string(size) + ", stride " + std::to_string(stride);
      uint32_t const extent = (side - size) / stride + 1;
      size_t const products = size_t(extent) * extent * 64 * size * size;
      measure(name + "/plain", products, [=] {
        for (uint32_t y = 0; y < extent; ++y)
          for (uint32_t x = 0; x < extent; ++x) {
            int32_t* const sums = out + (y * extent + x) * 64;
            std::fill_n(sums, 64, 0);
            for (uint32_t i = 0; i < size * size; ++i) {
              uint32_t const row = y * stride + i / size, column = x * stride + i % size;
              for (uint32_t c = 0; c < 64; ++c)
                sums[c] += in[(row * side + column) * 64 + c] * taps[i * 64 + c];
            }
          }
      });
      view const image_in = made(&tall_8, 1, {1, side, side, 64});
      view const image_out = made(&tall_8, 1, {1, extent, extent, 64});
      dwconv_filter const filter = {size, stride, stride, taps, array<int32_t>(128), 14};
      measure(name, products, [=] { dwconv(image_out, image_in, filter); });
    }
}

void reductions() {
  view const in = made(&tall_8, 1, {1, side, side, 64}), out = made(&tall_8, 1, {1, side, 1, 64});
  view const sums = made(&tall_32, 4, {1, 1, 1, 64});
  auto const* const flat_in = array<uint8_t>(codes);
  auto* const flat_out = array<uint8_t>(side * 64);
  measure("width maximum/plain", codes, [=] {
    for (uint32_t y = 0; y < side; ++y)
      for (uint32_t x = 0; x < side; ++x)
        for (uint32_t c = 0; c < 64; ++c) {
          uint8_t& most = flat_out[y * 64 + c];
          most = std::max(most, flat_in[(y * side + x) * 64 + c]);
        }
  });
  measure("width maximum", codes, [=] { reduce_max(out, in); });
  measure("sum of rows and columns", codes, [=] { reduce_sum(sums, in); });

  auto* const channels = array<int32_t>(side * side);
  measure("largest channel/plain", codes, [=] {
    for (uint32_t p = 0; p < side * side; ++p)
      channels[p] = int32_t(std::max_element(flat_in + p * 64, flat_in + p * 64 + 64) - (flat_in + p * 64));
  });
  measure("largest channel", codes, [=] { argminmax_depth(channels, in, extreme::largest); });
}

void softmax() {
  auto const* const in = array<uint8_t>(codes);
  auto* const out = array<float>(codes);
  for (uint32_t depth : {2, 5, 10, 21, 32, 100, 1000}) {
    std::string const name = "softmax of " + std::to_string(depth);
    size_t const pixels = 40000 / depth;
    measure(name + "/plain", pixels * depth, [=] {
      softmax_exponential<uint8_t> const exponential(0.1f);
      for (size_t p = 0; p < pixels * depth; p += depth) {
        int const most = *std::max_element(in + p, in + p + depth);
        float sum = 0;
        for (uint32_t c = 0; c < depth; ++c) sum += out[p + c] = exponential(most - in[p + c]);
        for (uint32_t c = 0; c < depth; ++c) out[p + c] /= sum;
      }
    });
    measure(name, pixels * depth, [=] { softmax_fast_f(out, in, 0.1f, depth, pixels); });
  }
}

int const registered = (lanes(), depthwise(), reductions(), softmax(), 0);

}  // namespace
