// The vector kernels on one core, on images that stay in its cache, with memcpy for comparison.
//
// "rate" counts bytes of the larger of output and first input; for the depthwise convolution products, for
// softmax and quantization elements. "goal" is the rate to keep where memcpy reaches 117 G/s. What is more
// than a plain loop has that loop beside it.
#include <benchmark/benchmark.h>

#include "kernels/activations.h"
#include "kernels/argminmax.h"
#include "kernels/dwconv.h"
#include "kernels/each.h"
#include "kernels/elementwise.h"
#include "kernels/matmul.h"
#include "kernels/qs_mult.h"
#include "kernels/quantize.h"
#include "kernels/reduce.h"
#include "kernels/rescale.h"
#include "kernels/softmax.h"
#include "tests/support/images.h"

using namespace kernels;
using test::image;

namespace {

constexpr uint32_t side = 64, depth = 64;
constexpr coords size = {1, side, side, depth};
// An image has 64 x 64 x 64 = 262144 codes, which is 256 KiB at one byte each. The 16-bit lanes
// take half as many elements, so that they work on the same number of bytes and their rates can be
// compared.
constexpr size_t codes = side * side * depth;
// Zero marks a case without a goal: measure then leaves the counter out instead of showing a goal
// of 0.
constexpr double no_goal = 0;

// f is copied into the registered closure and runs long after the caller has returned. It must
// therefore capture by value, and what its pointers lead to must stay alive. items is the work of
// one call, in whatever unit the rate counts; goal is in 10^9 of them a second.
template <class F> void measure(std::string const& name, size_t items, double goal, F f) {
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
    // One call outside the timed loop touches the data first, so that the first timed round
    // doesn't pay for that.
    f();
    for (auto _ : state) {
      f();
      // Makes the compiler treat memory as read here. Nothing else looks at the results between
      // rounds, so it could otherwise drop stores.
      benchmark::ClobberMemory();
    }
    // The library multiplies items by the number of rounds and divides by the time: 262144 items
    // at 2 us a round give about 131 G/s.
    state.counters["rate"] = {double(items), benchmark::Counter::kIsIterationInvariantRate};
    if (goal != no_goal) state.counters["goal"] = goal * 1e9;
  });
}

// Full of random bytes. They live as long as the program.
view made(layout const* order, uint32_t bytes, coords extents) {
  return (new image(order, bytes, extents))->elements;
}
// One row of n elements along the last dimension, as a pointer to the first. n has to fit into 32
// bits.
template <class T> T* array(size_t n) { return made(nullptr, sizeof(T), {1, 1, 1, uint32_t(n)}).at<T>({}); }

// Without what a lane does for many codes at once.
template <class F> auto plain(F f) {
  // The closure has nothing but a call operator, so no other member of the lane can be reached
  // through it.
  return [f](auto... x) { return f(x...); };
}

// A lane over arrays. The compiler must not know its parameters, as it wouldn't in an op.
template <class T, class F, class... In>
void measure_lane(std::string const& name, double goal, F f, In... in) {
  // Counts elements, so that the output is 262144 bytes for any T: 131072 elements for uint16_t.
  // The inputs need n elements too.
  constexpr size_t n = codes / sizeof(T);
  T* const out = array<T>(n);
  F const* const lane = new F(f);
  measure(name, codes, goal, [=] { run(*lane, n, out, in...); });
}

void arithmetic() {
  auto const *const a = array<uint8_t>(codes), *const b = array<uint8_t>(codes);
  auto const *const a16 = array<uint16_t>(codes / 2), *const b16 = array<uint16_t>(codes / 2);
  auto* const out = array<uint8_t>(codes);
  measure("memcpy", codes, no_goal, [=] { std::memcpy(out, a, codes); });

  elementwise_add_u8 const add = {4096, 5000, {100, 5}};
  measure_lane<uint8_t>("add/plain", no_goal, plain(add), a, b);
  measure_lane<uint8_t>("add", 34, add, a, b);
  measure_lane<uint16_t>("add, 16 bits", 12, elementwise_add_u16{8192, 16384, 0, {1000, 14}}, a16, b16);
  measure_lane<uint8_t>("multiply", 11, elementwise_mul_u8{16384, 12800, 128, 100, {20, 1}}, a, b);
  measure_lane<uint16_t>("multiply, 16 bits", no_goal, elementwise_mul_u16{1 << 18, 20, 4, 5, 80}, a16, b16);
  measure_lane<uint8_t>("multiply fractions", 41, QsMult<true, true>(), a, b);
  measure_lane<uint8_t>("divide", 0.15, q_div_b(0.5f, 100, 50, 128), a, b);
  // The random bytes of b serve as the table.
  measure_lane<uint8_t>("table lookup/plain", no_goal, plain(table_lookup(b)), a);
  measure_lane<uint8_t>("table lookup", 117, table_lookup(b), a);

  // Random bytes taken as floats could be NaN, infinite or huge. The copy converts codes instead,
  // so the lane gets whole numbers from 0 to 255.
  float* const reals = array<float>(codes / 4);
  std::copy_n(a, codes / 4, reals);
  auto const* const quantize = new quantize_f_to_b(1.3f, 7);
  measure("quantize", codes / 4, 8.4, [=] { run(*quantize, codes / 4, out, reals); });
}

// With parameters for each channel: the lane alone, on blocks whose parameters are laid out already, and with
// `each` doing that for an image.
template <class T, class... Parameter>
void measure_by_channel(std::string const& name, double goal, auto const& f) {
  layout const* const order = sizeof(T) == 1 ? &tall_8 : &tall_16;
  // With 16 bits there are 32 rows instead of 64: 32 x 64 x 64 x 2 is 262144 bytes again.
  coords const extents = {1, side / sizeof(T), side, depth};
  view const in = made(order, sizeof(T), extents), out = made(order, sizeof(T), extents);
  auto const* const lane = new auto(f);
  constexpr size_t n = crouton_bytes / sizeof(T);
  // Each parameter type gets an array with one entry for each element of a block. It is made once,
  // at registration, and shared by all blocks, so no laying out is timed.
  measure(name, codes, goal, [=, ... laid_out = array<Parameter>(n)] {
    for (size_t i = 0; i < codes / crouton_bytes; ++i)
      run(*lane, n, static_cast<T*>(out.blocks[i]), static_cast<T const*>(in.blocks[i]), laid_out...);
  });
  // Here there is one value for each of the 64 channels. Both cases count the same bytes, so the
  // gap between their rates shows what `each` adds to the lane.
  measure(name + "/each", codes, no_goal,
          [=, ... values = made(nullptr, sizeof(Parameter), {1, 1, 1, depth})] {
            each(out, *lane, in, values...);
          });
}

void scalings() {
  measure_by_channel<uint8_t, uint8_t>("prelu", 5, prelu_u8{1 << 30, 1 << 28, 2, 0, 128, 100, 20});
  measure_by_channel<uint16_t, uint32_t>("prelu, 16 bits", 21, prelu_u16{15, 30000, 40000});
  batchnorm_w1<uint8_t> const norm(scaling::of_product<uint8_t>(0.01f));
  batchnorm_w1<uint16_t> const norm16(scaling::of_product<uint16_t>(0.01f));
  measure_by_channel<uint8_t, int16_t, int32_t>("batch normalisation", 6, norm);
  measure_by_channel<uint16_t, int16_t, int32_t>("batch normalisation, 16 bits", 13, norm16);

  // Half the rows at two bytes a code, so both cases below cover the same number of bytes.
  coords const half = {1, side / 2, side, depth};
  view const in = made(&tall_8, 1, size), out = made(&tall_8, 1, size);
  view const in16 = made(&tall_16, 2, half), out16 = made(&tall_16, 2, half);
  rescale const change = {scaling::of_code(0.7f), 10, 20};
  measure("other encoding", codes, no_goal, [=] { requant_blocks(out, in, change); });
  measure("other encoding, 16 bits", codes, no_goal, [=] { requant_blocks(out16, in16, change); });
}

void plain_depthwise(int32_t* out, uint8_t const* in, int16_t const* taps, uint32_t filter, uint32_t stride) {
  // There is no padding: only places where the whole filter lies inside the image give an output.
  // Filter 5 with stride 2 gives 59 / 2 + 1 = 30, and the last window covers 58 to 62 of 0 to 63.
  uint32_t const extent = (side - filter) / stride + 1;
  for (uint32_t y = 0; y < extent; ++y)
    for (uint32_t x = 0; x < extent; ++x, out += depth) {
      // 32 bits are enough: a product is at most 255 x 32768 in size, and 49 of them stay near 409
      // million, below 2^31. As a local array the sums can't overlap the input, which leaves the
      // compiler free to vectorise the loop over c.
      int32_t sums[depth] = {};
      for (uint32_t i = 0; i < filter; ++i)
        for (uint32_t j = 0; j < filter; ++j) {
          uint8_t const* const pixel = in + ((y * stride + i) * side + x * stride + j) * depth;
          // Weights lie by row, column and channel. Each channel has its own, and channels are
          // never mixed.
          int16_t const* const tap = taps + (i * filter + j) * depth;
          for (uint32_t c = 0; c < depth; ++c) sums[c] += pixel[c] * tap[c];
        }
      std::copy_n(sums, depth, out);
    }
}

void products() {
  auto const* const in = array<uint8_t>(codes);
  auto const* const taps = array<int16_t>(7 * 7 * depth);
  // Large enough for the largest plain result, 62 x 62 x 64 = 246016 sums at filter 3 and stride
  // 1.
  auto* const out = array<int32_t>(codes);
  view const in8 = made(&tall_8, 1, size), in16 = made(&tall_16, 2, size);
  for (uint32_t filter : {3, 5, 7})
    for (uint32_t stride : {1, 2}) {
      std::string const name = "depthwise " + std::to_string(filter) + ", stride " + std::to_string(stride);
      uint32_t const extent = (side - filter) / stride + 1;
      coords const extents = {1, extent, extent, depth};
      // One product for each filter position, at each output: 62 x 62 x 64 x 9 = 2214144 for
      // filter 3 and stride 1. The width of the codes doesn't matter here.
      size_t const products = size_t(extent) * extent * depth * filter * filter;
      view const out8 = made(&tall_8, 1, extents), out16 = made(&tall_16, 2, extents);
      auto* const groups = array<int32_t>(2 * depth);
      // Two words for each channel, in groups of 32: first 32 words with a random number in the
      // upper half and 3 in the lower, then 32 words of 100. The remainder keeps the upper number
      // below 32768, so the shift never reaches the sign bit.
      for (uint32_t c = 0; c < 2 * depth; ++c)
        groups[c] = c % 64 < 32 ? (16384 + groups[c] % 16384) << 16 | 3 : 100;
      dwconv_filter const f = {filter, stride, stride, taps, groups, 12};  // by about 2^-10
      double const goal = filter == 7 ? 52 : 25;
      measure(name + "/plain", products, no_goal, [=] { plain_depthwise(out, in, taps, filter, stride); });
      measure(name, products, goal, [=] { dwconv(out8, in8, f); });
      measure(name + ", 16 bits", products, no_goal, [=] { dwconv(out16, in16, f); });
    }

  auto const* const weights = array<int8_t>(512 * 512);
  auto const* const offsets = array<int32_t>(512);
  // Each weight is used in one product, hence 512 x 512 items. The last two arguments are 16 and
  // 128: the sizes in groups of 32 and of 4.
  measure("row by a matrix of 512 x 512", 512 * 512, no_goal,
          [=] { matmul_qu8xqx8_32_zel_inner(out, in, weights, offsets, 512 / 32, 512 / 4); });
}

void reductions() {
  // Bit i of the mask selects dimension i of batch, rows, columns and channels. So 4 reduces the
  // columns, 8 the channels, and 6 = 2 + 4 both rows and columns.
  view const in = made(&tall_8, 1, size), maxima = made(&tall_8, 1, reduced(size, 4));
  auto const* const flat_in = array<uint8_t>(codes);
  auto* const flat_out = array<uint8_t>(codes);
  measure("width maximum/plain", codes, no_goal, [=] {
    for (uint32_t y = 0; y < side; ++y)
      for (uint32_t x = 0; x < side; ++x)
        for (uint32_t c = 0; c < depth; ++c) {
          uint8_t& most = flat_out[y * depth + c];
          most = std::max(most, flat_in[(y * side + x) * depth + c]);
        }
  });
  measure("reading alone", codes, no_goal, [=] {  // no reduction can be faster
    // All that is read is gathered in this one vector, which DoNotOptimize then counts as used.
    // Without that the compiler could remove the loads.
    u8x64 any = {};
    for (size_t block = 0; block < codes / crouton_bytes; ++block) {
      auto const* const all = static_cast<uint8_t const*>(in.blocks[block]);
      for (size_t i = 0; i < crouton_bytes; i += 128) any |= load<u8x64>(all + i) | load<u8x64>(all + i + 64);
    }
    benchmark::DoNotOptimize(any);
  });
  measure("width maximum", codes, 109, [=] { reduce_max(maxima, in); });

  for (auto const& [axes, mask] : {std::pair{"rows", 2}, {"columns", 4}, {"rows and columns", 6}}) {
    view const sums = made(&tall_32, 4, reduced(size, mask));
    measure(std::string("sum of ") + axes, codes, 27, [=] { reduce_sum(sums, in); });
  }
  // 16 images of 16 x 16 x 64 have as many codes as one of 64 x 64 x 64, so this rate compares
  // with the sums above.
  view const batch = made(&tall_8, 1, {16, 16, 16, depth}),
             batch_sums = made(&tall_32, 4, {1, 16, 16, depth});
  measure("sum of a batch", codes, 27, [=] { reduce_sum(batch_sums, batch); });
  view const flat = made(nullptr, 1, size);
  for (auto const& [axes, mask] : {std::pair{"rows and columns", 6}, {"channels", 8}}) {
    view const sums = made(nullptr, 4, reduced(size, mask));
    measure(std::string("flat sum of ") + axes, codes, no_goal, [=] { reduce_sum(sums, flat); });
  }
  view const colours = made(&tall_8, 1, {1, side, side, 3}), means = made(nullptr, 1, reduced(size, 8));
  // Counts each pixel as 32 channels deep, 131072 bytes in all, though the colours themselves are
  // only 12288.
  measure("mean of 3 channels", side * side * 32, no_goal, [=] {
    reducesum_depth_b(means, colours, {scaling::of_sum<uint8_t>(1 / 3.f, 3), 10, 20});
  });

  auto const* const sums = array<int32_t>(codes / 4);
  auto const* const to_codes = new reduce_rescale_b(0.01f, 1000, 3);
  // The input is the larger side here: 65536 sums of four bytes, against one byte out for each.
  measure("sums to codes", codes, 14, [=] { run(*to_codes, codes / 4, flat_out, sums); });

  auto* const channels = array<int32_t>(side * side);
  measure("largest channel/plain", codes, no_goal, [=] {
    for (uint32_t p = 0; p < side * side; ++p) {
      uint8_t const* const pixel = flat_in + p * depth;
      // max_element returns the first of equal values, so a tie goes to the lowest channel.
      channels[p] = int32_t(std::max_element(pixel, pixel + depth) - pixel);
    }
  });
  measure("largest channel", codes, 19, [=] { argminmax_depth(channels, in, extreme::largest); });
}

void softmax() {
  constexpr size_t n = 40000;
  auto const* const in = array<uint8_t>(n);
  auto const* const in16 = array<uint16_t>(n);
  auto* const out = array<float>(n);
  for (uint32_t channels : {2, 5, 10, 21, 32, 1000}) {
    std::string const name = "softmax of " + std::to_string(channels);
    // Only whole pixels count: 21 channels give 1904 pixels, so 39984 of the 40000 elements are
    // used.
    size_t const pixels = n / channels;
    measure(name + "/plain", pixels * channels, no_goal, [=] {
      // Built inside the round, so that its cost is timed as well; softmax_fast_f also starts from
      // the bare step.
      softmax_exponential<uint8_t> const exponential(0.1f);
      for (size_t p = 0; p < pixels * channels; p += channels) {
        // Softmax doesn't change when all inputs shift by the same amount. Measured from the
        // largest code, the differences lie between 0 and 255.
        int const most = *std::max_element(in + p, in + p + channels);
        float sum = 0;
        for (uint32_t c = 0; c < channels; ++c) sum += out[p + c] = exponential(most - in[p + c]);
        for (uint32_t c = 0; c < channels; ++c) out[p + c] /= sum;
      }
    });
    double const goal = channels < 32 ? 0.6 : 1.2;
    measure(name, pixels * channels, goal, [=] { softmax_fast_f(out, in, 0.1f, channels, pixels); });
  }
  measure("softmax of 21, 16 bits", n / 21 * 21, no_goal,
          [=] { softmax_fast_f(out, in16, 4e-4f, 21, n / 21); });
  auto* const shares = array<uint8_t>(n);
  measure("softmax of 2 by table", n, no_goal, [=] { softmax_d2_fast_b(shares, in, in, n / 2); });
}

// Initialising this variable registers every case before main runs, and allocates all their data
// at once, even for cases that a filter leaves out. The order among source files is open, so
// nothing called here may need another file's globals that are set up at run time.
int const registered = [] {
  arithmetic();
  scalings();
  products();
  reductions();
  softmax();
  return 0;
}();

}  // namespace
