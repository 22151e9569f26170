/*
 * Checks table lookup, the scaling of codes below zero and the scale and bias of each channel
 * against the same formulas in double or 64-bit arithmetic. Small hand-worked cases come first and
 * random parameters after them. The last test compares no results: it only calls the functions
 * with arbitrary bits and adds up what they return.
 */
#include "kernels/activations.h"

#include "kernels/each.h"
#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

TEST(Activations, LookUpStoredTables) {
  // These three fit a rotation of the low seven bits by one, with bit 7 left in place: 64 is bit 6
  // and goes to bit 0, and 191 keeps its top bit while 63 becomes 126.
  EXPECT_EQ(lut_index(1), 2);
  EXPECT_EQ(lut_index(64), 1);
  EXPECT_EQ(lut_index(191), 254);
  uint8_t stored[256], codes[256], out[256];
  // The table is written through `lut_index`, so the lookup gives 255 - code only if it finds its
  // entries in that same order.
  for (int code = 0; code < 256; ++code) codes[code] = code, stored[lut_index(code)] = 255 - code;
  run(table_lookup(stored), 256, out, codes);
  for (int code = 0; code < 256; ++code) EXPECT_EQ(out[code], 255 - code);
}

TEST(Activations, ScaleCodesBelowZeroByTheirSlope) {
  // Steps of 0.2 into 0.1, slopes in steps of 0.01 from 20 on.
  prelu_u8 const f = {1 << 30, int32_t(0.02 * 0x1p31), 2, 0, 128, 100, 20};
  for (int x = 0; x < 256; ++x)
    for (int slope = 0; slope < 256; ++slope) {
      // With x = 108 and slope = 70 this is -20 * 2 * 0.5 = -20, so the code is 80. From 128 on
      // the slope has no effect.
      double const real = (x - 128) * 2 * (x < 128 ? (slope - 20) * 0.01 : 1);
      ASSERT_NEAR(f(x, slope), std::clamp(real + 100, 0., 255.), 0.51) << x << ", " << slope;
    }
  // -20 * 2 is -40, the multiplier of 2^30 / 2^31 makes it -20, and the shift of -1 makes it -10,
  // which gives 100 - 10 = 90.
  prelu_u8 const smaller = {1 << 30, 1 << 30, 0, -1, 128, 100, 0};
  EXPECT_EQ(smaller(108, 2), 90) << "a negative shift divides";

  // The same step in and out, a slope of 0.25 below.
  prelu_u16 const wide = {15, 30000, 40000};
  // The low half scales what is above zero: 32768 / 2^15 = 1. The high half is signed and holds
  // the negated scale for what is below: 8192 / 2^15 = 0.25, so 29992 lies 8 below and gives 40000
  // - 2.
  uint32_t const scales = uint32_t(-8192) << 16 | 32768;
  EXPECT_EQ(wide(30000, scales), 40000);
  EXPECT_EQ(wide(30007, scales), 40007);
  EXPECT_EQ(wide(29992, scales), 39998);
  EXPECT_EQ(wide(65535, scales), 65535);
  EXPECT_EQ(prelu_u16({15, 0, 32768})(40000, 32768), 65535) << "takes more than 32 bits";
  EXPECT_EQ(prelu_u16({0, 0, 0})(65535, 65535), 65535);
}

TEST(Activations, SlopesOf16BitsGiveTheCodesOf64) {
  for (int i = 0; i < 100000; ++i) {
    prelu_u16 const f = {int(up_to(15)), uint16_t(anything()), uint16_t(anything())};
    uint16_t const x = anything(), above = anything();
    int16_t const below = anything();
    int64_t const d = x - f.zero_in, sum = d * (d < 0 ? -below : above) + (int64_t(f.zero_out) << f.shift);
    ASSERT_EQ(f(x, uint32_t(below) << 16 | above), saturate<uint16_t>(round_shift(sum, f.shift))) << i;
  }
}

template <class T> void check_batchnorm(double step) {
  image const in(sizeof(T) == 1 ? &tall_8 : &tall_16, sizeof(T), {1, 5, 6, 37}, {0, 2, 1, 0});
  image out(nullptr, sizeof(T), {1, 5, 6, 37}), stored(nullptr, 2, {1, 1, 1, 74});
  // Takes every second of the 74 stored numbers, so the kernel has to follow the step of the view
  // and can't read the weights as one dense run.
  view const weights = range(stored.elements, 3, 0, 37, 2);
  image const biases(nullptr, 4, {1, 1, 1, 37});
  auto const at = [](auto type, view const& from, coords c) { return *from.at<decltype(type)>(c); };
  for (uint32_t c = 0; c < 37; ++c) {
    *weights.at<int16_t>({0, 0, 0, c}) = int(up_to(510)) - 255;
    *biases.elements.at<int32_t>({0, 0, 0, c}) = int(up_to(1 << 20)) - (1 << 18);
  }
  batchnorm_w1<T> const f(scaling::of_product<T>(float(step)));
  each(out.elements, f, in.elements, weights, biases.elements);
  each_coords(out.elements.size, [&](coords c) {
    coords const channel = {0, 0, 0, c[3]};
    double const sum = at(T(), in.elements, c) * double(at(int16_t(), weights, channel)) +
                       at(int32_t(), biases.elements, channel);
    double const most = std::numeric_limits<T>::max(), expected = std::clamp(sum * step, 0., most);
    // The allowance grows with the result, because an inexact scale costs more there: about 0.62
    // at 255 and 4.6 at 65535.
    ASSERT_NEAR(at(T(), out.elements, c), expected, 0.6 + expected / 16384);
  });
}

TEST(Activations, ScaleAndShiftEachChannel) {
  for (double step : {0.001, 0.37, 1., 3., 1e6}) {
    check_batchnorm<uint8_t>(step);
    check_batchnorm<uint16_t>(step);
  }
}

// Under the sanitizers: the parameters may come from a file.
TEST(Activations, TakeAnyParameters) {
  uint32_t sum = 0;  // keeps the calls alive
  for (int i = 0; i < 10000; ++i) {
    // Any bits at all, so the scale can also be infinite or NaN.
    float const real = std::bit_cast<float>(anything());
    sum += prelu_u8{anything(), anything(), anything(), anything(), anything(), anything(), anything()}(
        uint8_t(anything()), uint8_t(anything()));
    sum +=
        prelu_u16{anything(), uint16_t(anything()), uint16_t(anything())}(uint16_t(anything()), anything());
    sum += batchnorm_w1<uint8_t>(scaling::of_product<uint8_t>(std::abs(real)))(
        uint8_t(anything()), int16_t(anything()), anything());
    sum += batchnorm_w1<uint16_t>(scaling::of_product<uint16_t>(std::abs(real)))(
        uint16_t(anything()), int16_t(anything()), anything());
  }
  EXPECT_NE(sum, 0u);
}

}  // namespace
