// Kernels that move and combine pixels, each in turn with memcpy on as many bytes. "of memcpy" is its speed
// by that of memcpy; bytes are those of the larger of input and output. The split in front of a convolution
// with stride 2 has a goal: 16 microseconds for 8 bits.
#include "tests/support/images.h"

#include <benchmark/benchmark.h>

#include "bench/timing.h"
#include "kernels/pooling.h"
#include "kernels/relayout.h"
#include "kernels/resize.h"

using namespace kernels;
using test::image;

namespace {

// Of the second run: the first fetches back what the other function has pushed out of the cache.
double seconds_in_the_cache(auto const& f) {
  auto const run = [&] {
    f();
    // Makes the compiler take the written memory as read; otherwise it could drop a copy whose
    // result nobody looks at.
    benchmark::ClobberMemory();
  };
  run();
  return seconds_of(run);
}

// Counts the elements alone, without padding or the unused ends of blocks.
size_t bytes_of(view const& v) {
  return size_t(v.size[0]) * v.size[1] * v.size[2] * v.size[3] * v.order.bytes;
}

// Says how to build an image. The memory itself is taken when the benchmark runs, so that the many
// large cases are not held at once.
struct shape {
  layout const* order;  // none: flat
  uint32_t bytes;
  coords size, front = {};
};

template <class F> void measure(std::string const& name, shape to, shape from, F f) {
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
    image const out(to.order, to.bytes, to.size, to.front), in(from.order, from.bytes, from.size, from.front);
    size_t const bytes = std::max(bytes_of(out.elements), bytes_of(in.elements));
    std::vector<char> a(bytes), b(bytes);
    double copying = 0, working = 0;
    for (auto _ : state) {
      copying += seconds_in_the_cache([&] { std::memcpy(a.data(), b.data(), bytes); });
      double const time = seconds_in_the_cache([&] { f(out.elements, in.elements); });
      working += time;
      // The benchmark's own clock would count the memcpy and the warming runs too, so it is given
      // the kernel's second run alone.
      state.SetIterationTime(time);
    }
    state.SetBytesProcessed(int64_t(state.iterations() * bytes));
    // Both sums cover the same number of runs, so their quotient is one of speeds: 0.5 means that
    // the kernel takes twice as long as memcpy.
    state.counters["of memcpy"] = copying / working;
  })->UseManualTime();
}

void conversions() {
  auto const moves = [](view const& out, view const& in) { copy(out, in); };
  for (auto const& [name, order, bytes] : {std::tuple{"8-bit croutons", &tall_8, 1u},
                                           {"wide croutons", &wide_8, 1u},
                                           {"16-bit croutons", &tall_16, 2u}})
    for (uint32_t depth : {3, 32, 64})
      for (uint32_t side : {64u, 2048 / (depth > 32 ? 2 : 1) / bytes}) {
        // The small case is 64 x 64. The large one has 1024 rows, and its width shrinks with the
        // bytes of a pixel: 2048 for a depth of 32 in 8 bits, 1024 for a depth of 64, and 512 for
        // that depth in 16 bits. The last two make 64 MB.
        coords const size = {1, side == 64 ? 64u : 1024u, side, depth};
        std::string const shape =
            std::to_string(size[1]) + "x" + std::to_string(side) + "x" + std::to_string(depth);
        measure("flat to " + std::string(name) + "/" + shape, {order, bytes, size}, {nullptr, bytes, size},
                moves);
        measure(std::string(name) + " to flat/" + shape, {nullptr, bytes, size}, {order, bytes, size}, moves);
      }
}

void neighbours() {
  coords const whole = {1, 56, 56, 64}, half = {1, 28, 28, 64}, padding = {0, 1, 1, 0};
  rescale const change = {scaling::of_small_window(0.9f / 4), 3, 7};
  for (auto const& [name, order, bytes] : {std::tuple{"8 bits", &tall_8, 1u}, {"16 bits", &tall_16, 2u}}) {
    shape const large = {order, bytes, whole}, padded = {order, bytes, whole, padding},
                small = {order, bytes, half};
    // `name` is a structured binding, and the capture with an initializer turns it into an
    // ordinary variable that the lambda can hold.
    auto const add = [&, name = name](std::string const& what, shape const& out, shape const& in, auto f) {
      measure(what + "/" + name, out, in, f);
    };
    auto const pools = [&](std::string const& what, shape const& out, shape const& in, window const& k) {
      // The kernel runs after these locals are gone, so the window is captured by value; a
      // reference would dangle.
      add("largest of " + what, out, in, [=](view const& o, view const& i) { max_pool(o, i, k); });
      add("mean of " + what, out, in,
          [=](view const& o, view const& i) { average_pool(o, i, k, change, 4); });
    };
    pools("3x3", large, large, {3, 3, 1, 1, -1, -1});
    // Window i reads rows 2i - 1 to 2i + 1. The first begins at -1, for which `padded` has a row
    // and a column in front; the last, i = 27, ends at row 55 of 56.
    pools("3x3, stride 2", small, padded, {3, 3, 2, 2, -1, -1});
    pools("2x2, stride 2", small, large, {2, 2, 2, 2});
    add("every second pixel", small, large, [](view const& o, view const& i) {
      // A view of the input with steps of 2 does the choosing: pixel (y, x) of the output is (2y,
      // 2x) of the input, and nothing but a copy remains.
      copy(o, part(i, {}, o.size, {1, 2, 2, 1}));
    });
    // Four pixels of 128 channels become one of 512. With 29 columns the output is the larger
    // side, 28 * 29 * 512 elements against 56 * 56 * 128, so its bytes are the ones counted.
    add("split of 56x56x128 for stride 2", {order, bytes, {1, 28, 29, 512}}, {order, bytes, {1, 56, 56, 128}},
        [](view const& o, view const& i) { s2d_stride2(o, i, 3, 3); });
    // Windows of 3 at steps of 2 fit (225 - 3) / 2 + 1 = 112 times on an axis. One holds 3 * 3 * 3
    // = 27 values, within the output's depth of 32.
    add("im2col, 3x3 of 3 channels", {order, bytes, {1, 112, 112, 32}}, {nullptr, bytes, {1, 225, 225, 3}},
        [](view const& o, view const& i) {
          im2col(o, i, {3, 3, 2, 2});
        });
    // Start and step in units of 2^-32 pixels: -0.25 and 0.5. Outputs 0, 1 and 2 thus lie at
    // -0.25, 0.25 and 0.75 of the input, which lines up the middles of the pixels.
    resize_axis const twice = {-(int64_t(1) << 30), int64_t(1) << 31};
    add("twice as large, nearest", large, small,
        [=](view const& o, view const& i) { resize_nearest(o, i, twice, twice); });
    add("twice as large, bilinear", large, small,
        [=](view const& o, view const& i) { resizebilin_special(o, i, twice, twice); });
    // The last output lies at 55 * 0.37 = 20.35, so the 28 rows and columns of the input suffice.
    resize_axis const larger = {0, int64_t(0.37 * 0x1p32)};
    for (auto const& [where, to] : {std::pair{"croutons", order}, {"flat", nullptr}})
      add(std::string("larger, bilinear, to ") + where, {to, bytes, whole}, small,
          [=](view const& o, view const& i) { resize_bilinear(o, i, larger, larger); });
  }
}

int const registered = [] {
  conversions();
  neighbours();
  return 0;
}();

}  // namespace
