// The 8-bit convolution beside oneDNN's, on one core.
//
// Both take turns, ten runs each, and the counters are medians: GMAC/s of either, and ours / theirs, whose
// goal is 0.9. "zeros" has a padding that both may skip; "codes" has one that holds other codes than 0, so
// both must multiply it.
#include <benchmark/benchmark.h>
#include <omp.h>

#include "bench/onednn.h"
#include "bench/timing.h"
#include "kernels/requant.h"

namespace {

test::convolution const shapes[] = {
    {56, 56, 64, 64, 3, 3},      {56, 56, 64, 256, 1, 1}, {28, 28, 128, 128, 3, 3}, {14, 14, 256, 256, 3, 3},
    {28, 28, 128, 128, 3, 3, 2}, {7, 7, 512, 512, 3, 3},  {7, 7, 960, 160, 1, 1},   {7, 7, 512, 2048, 1, 1},
    {56, 56, 144, 16, 1, 1},     {14, 14, 64, 16, 3, 3}};

// The shapes above give height, width, depths of input and output, filter, stride and dilations,
// in this order, and the sizes are those of the output. Here the stride is 1, so input and output
// are equally large.
test::convolution depthwise(uint32_t side, uint32_t depth, uint32_t filter, uint32_t dilation = 1) {
  test::convolution c = {side, side, 32, depth, filter, filter, 1, dilation, dilation};
  c.own_slice = c.depthwise = true;
  return c;
}
test::convolution const depthwise_shapes[] = {
    depthwise(112, 32, 3), depthwise(56, 144, 3), depthwise(28, 192, 3), depthwise(14, 576, 3),
    depthwise(7, 960, 3),  depthwise(28, 192, 5), depthwise(14, 576, 5), depthwise(28, 192, 3, 2)};

void beside_onednn(benchmark::State& state, test::convolution c, bool zeros) {
  omp_set_num_threads(1);
  // Enough padding to keep the size: 1 for a filter of 3, 2 for one of 5 or for one of 3 with
  // dilation 2. `size` is the side of the input without it; one number does for both axes, as the
  // shapes are square.
  uint32_t const padding = c.rows / 2 * c.row_dilation, size = c.height * c.stride;
  if (padding && c.stride == 1) c.front = {0, 8 - padding, 8 - padding, 0};  // the image begins with a block
  test::prepared<kernels::tall_8> ours(c);
  for (uint32_t o = 0; o < c.out_depth; ++o) {
    // Scales stand in slices of 32 channels: channel 40 is place 8 of slice 1. The second word of
    // a channel lies 32 words behind its first.
    int32_t* const word = ours.scales.elements.at<int32_t>({0, 0, o / 32, o % 32});
    word[0] = kernels::packed_scale::rounding_bit | 13 << 10 | test::up_to(1023);  // about 2^-11
    word[32] = test::up_to(100);
  }
  if (zeros && padding)
    test::each_coords(c.in_size(), [&](kernels::coords at) {
      if (!at[1] || !at[2] || std::max(at[1], at[2]) > size) *ours.in.elements.at<uint8_t>(at) = 0;
    });
  // Comes after the scales and the input have been filled in, and before the first run.
  ours.prepare();
  // With zeros, oneDNN gets the bare image and pads it itself, say 56 with a padding of 1. With
  // codes, it gets 58 as an image without padding and has to multiply the edge as well. The output
  // is 56 either way.
  OneDnn theirs(c, zeros ? size : size + 2 * padding, zeros ? padding : 0);

  // Generic, because the two convolutions are of different types and share no more than run(). A
  // sample is the mean of ten runs.
  auto const seconds_of_run = [](auto& convolution) {
    double const start = seconds_of_this_thread();
    for (int i = 0; i < 10; ++i) convolution.run();
    return (seconds_of_this_thread() - start) / 10;
  };
  std::vector<double> our_seconds, their_seconds;
  for (auto _ : state) {
    our_seconds.push_back(seconds_of_run(ours));
    their_seconds.push_back(seconds_of_run(theirs));
  }
  // Height and width are the output's, so the stride is already accounted for. 56x56, 64 to 64
  // with a filter of 3 makes 56 * 56 * 64 * 64 * 9, about 0.116 G. In a depthwise convolution an
  // output channel reads a single input channel.
  double const products =
      double(c.height) * c.width * (c.depthwise ? 1 : c.in_depth) * c.out_depth * c.rows * c.columns;
  state.counters["ours"] = products / median_of(our_seconds) / 1e9;
  state.counters["oneDNN"] = products / median_of(their_seconds) / 1e9;
  // Time of theirs by time of ours, which equals our speed by theirs: more than 1 means that ours
  // is faster.
  state.counters["ratio"] = median_of(their_seconds) / median_of(our_seconds);
}

int const registered = [] {
  for (test::convolution const& c : depthwise_shapes) {
    std::ostringstream name;
    name << c.height << 'x' << c.width << " depthwise " << c.out_depth << ", filter " << c.rows
         << ", dilation " << c.row_dilation;
    benchmark::RegisterBenchmark(name.str().c_str(), beside_onednn, c, true)->MinTime(1);
  }
  for (test::convolution const& c : shapes)
    for (bool zeros : {true, false}) {
      // A filter of 1 has no padding, so both cases would measure the same thing.
      if (!zeros && c.rows == 1) continue;
      std::ostringstream name;
      // The name gives the side of the input, hence the factor of the stride.
      name << c.height * c.stride << 'x' << c.width * c.stride << ' ' << c.in_depth << " to " << c.out_depth
           << ", filter " << c.rows << ", stride " << c.stride << (zeros ? ", zeros" : ", codes");
      benchmark::RegisterBenchmark(name.str().c_str(), beside_onednn, c, zeros)->MinTime(1);
    }
  return 0;
}();

}  // namespace
