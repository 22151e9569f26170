/*
 * Holds a softmax in floats against its definition and against exact bits. Random codes are turned
 * into shares, which are compared with exp(scale * code) over the sum of these, within a small
 * relative error. A second check repeats the additions lane by lane and wants equal bits, since
 * the result of a float sum depends on its order. The exponential, and the form for two channels
 * that works by table, are also tested by themselves.
 */
#include "kernels/softmax.h"

#include "kernels/activations.h"
#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

template <class Code> void check(uint32_t depth, size_t pixels, float scale) {
  std::vector<Code> in(depth * pixels);
  std::vector<float> out(depth * pixels);
  for (Code& code : in) code = Code(random_number());
  softmax_fast_f(out.data(), in.data(), scale, depth, pixels);
  for (size_t p = 0; p < in.size(); p += depth) {
    double most = -INFINITY, sum = 0;
    // Subtracting the largest exponent keeps each exp at 1 or below, so that none overflows, and
    // leaves the shares as they are. It is sought after scaling, because with a negative scale the
    // smallest code has it.
    for (uint32_t d = 0; d < depth; ++d) most = std::max(most, scale * double(in[p + d]));
    for (uint32_t d = 0; d < depth; ++d) sum += std::exp(scale * double(in[p + d]) - most);
    for (uint32_t d = 0; d < depth; ++d) {
      double const share = std::exp(scale * double(in[p + d]) - most) / sum;
      ASSERT_NEAR(out[p + d], share, 0.0015 * share + 1e-37) << "depth " << depth << ", scale " << scale;
    }
  }
}

TEST(Softmax, SharesOutOneAmongTheChannels) {
  // Depth 0 has nothing to compare and just has to return.
  for (uint32_t depth = 0; depth < 70; ++depth)
    for (float scale : {0.03f, -0.01f, 1.f, 1e-5f, 0.f}) {
      check<uint8_t>(depth, 1 + up_to(20), scale);
      check<uint16_t>(depth, 1 + up_to(20), scale / 256);
    }
  check<uint8_t>(1001, 2, 0.1f);
  softmax_exponential<uint16_t> const one(0.01f);
  for (int difference : {0, 1, 100, 8000}) {
    float const expected = std::exp(-0.01f * difference);
    EXPECT_NEAR(one(difference), expected, 0.001 * expected);
  }
  EXPECT_LT(one(65535), 1e-37f);
}

// Channels are added in 16 lanes on every machine, and then each half of these to the other. The last
// channels of a long pixel come first, in the last lanes.
template <class Code> void expect_same_bits(uint32_t depth) {
  constexpr float scale = 4.0f / float(1 << sizeof(Code) * 8);
  std::vector<Code> in(depth);
  for (Code& code : in) code = Code(random_number());
  std::vector<float> out(depth), parts(depth);
  softmax_fast_f(out.data(), in.data(), scale, depth, 1);

  softmax_exponential<Code> const exponential(scale);
  for (uint32_t d = 0; d < depth; ++d) parts[d] = exponential(*std::ranges::max_element(in) - in[d]);
  float sums[32] = {};
  // Depth 37 has 32 channels in rows of 16, and the other 5 start in lane 11; depth 16 has no such
  // rows and starts in lane 0. Depth 0 would wrap around, so callers begin at 1.
  uint32_t const rows = (depth - 1) / 16 * 16, lane = rows ? 16 - (depth - rows) : 0;
  for (uint32_t d = rows; d < depth; ++d) sums[lane + d - rows] = parts[d];
  for (uint32_t d = 0; d < rows; ++d) sums[d % 16] += parts[d];
  // The upper 16 of the 32 sums stay 0, so i + half needs no bound. In the end sums[0] holds the
  // total.
  for (int half = 8; half > 0; half /= 2)
    for (int i = 0; i < 16; ++i) sums[i] += sums[i + half];
  // Long pixels are multiplied by the reciprocal and short ones divided, which may differ in the
  // last bit.
  for (uint32_t d = 0; d < depth; ++d)
    ASSERT_EQ(out[d], rows ? parts[d] * (1 / sums[0]) : parts[d] / sums[0]) << d << " of " << depth;
}

TEST(Softmax, HasTheSameBitsOnEveryMachine) {
  for (uint32_t depth = 1; depth < 70; ++depth) {
    expect_same_bits<uint8_t>(depth);
    expect_same_bits<uint16_t>(depth);
  }
}

TEST(Softmax, ExponentialHasTheBitsOfItsCubic) {
  // With a scale of ln 2 / 2, a difference of 3 is 2^-1.5: the cubic of 1/2 is 1172, 4485 and 13556 in turn.
  softmax_exponential<uint8_t> const f(float(std::numbers::ln2 / 2));
  EXPECT_EQ(f(0), 1);
  EXPECT_EQ(f(2), 0.5f);
  EXPECT_EQ(f(3), 0.25f * (1 + 13556 / 32768.f));
  EXPECT_LT(f(255), 1e-37f);
}

TEST(Softmax, OfTwoCodesByTable) {
  uint8_t table[256];
  for (int difference = 0; difference < 256; ++difference)
    table[lut_index(difference)] = std::min(128 + difference, 255);
  for (size_t pixels : {0, 1, 31, 32, 100}) {
    std::vector<uint8_t> in(2 * pixels), out(2 * pixels);
    for (uint8_t& code : in) code = random_number() % 200;
    // Makes sure of a tie, where the channels get 127 and 128.
    if (pixels) in[0] = in[1];
    softmax_d2_fast_b(out.data(), in.data(), table, pixels);
    for (size_t i = 0; i < in.size(); i += 2) {
      int const larger = std::min(128 + std::abs(in[i] - in[i + 1]), 255);
      ASSERT_EQ(out[i], in[i] > in[i + 1] ? larger : 255 - larger);
      ASSERT_EQ(out[i + 1], 255 - out[i]);
    }
  }
}

}  // namespace
