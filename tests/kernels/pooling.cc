// Pooling and requantization against plain loops, on random shapes, layouts and paddings.
#include "kernels/pooling.h"

#include <numeric>

#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

constexpr int rounds = 100;

// Often in a layout with a fast form. That writes whole slices, so `channels` is a multiple of 32.
struct pooled {
  uint32_t bytes = 1 + up_to(1);
  // Height, width, the two strides, then the top and left offset of the first window. Offsets from
  // -3 to 2 let windows begin outside the image or past its first codes.
  window k = {1 + up_to(6), 1 + up_to(6), 1 + up_to(2), 1 + up_to(2), 2 - int(up_to(5)), 2 - int(up_to(5))};
  std::unique_ptr<image> in, out;

  explicit pooled(uint32_t channels) {
    // One case in ten has a window of 55 to 75 columns, wider than many of the images, which may
    // begin up to 70 columns before them.
    if (up_to(9) == 0) k = {1 + up_to(30), 55 + up_to(20), 1, 1 + up_to(20), k.top, -int(up_to(70))};
    layout const* const order = bytes == 2 ? &tall_16 : up_to(1) ? &tall_8 : &wide_8;
    coords const from = {1, 1 + up_to(20), 1 + up_to(80), channels};
    // The output size does not follow from the input, so some windows lie wholly outside and have
    // no codes.
    coords const to = {1, 1 + up_to(10), 1 + up_to(up_to(3) ? 20 : 90), channels};
    auto const make = [&](coords size) {
      if (up_to(3) == 0) return any_image(bytes, size);
      // Padding by 0 or 32 channels keeps the slices whole, while rows and columns may begin
      // anywhere in a block.
      return std::make_unique<image>(order, bytes, size, coords{0, up_to(9), up_to(9), 32 * up_to(1)});
    };
    in = make(from);
    out = make(to);
  }

  // f(codes) for the codes under the window of c.
  template <class F> auto under(coords c, F f) const {
    std::vector<int64_t> codes;
    for (int64_t h = 0; h < k.height; ++h)
      for (int64_t w = 0; w < k.width; ++w) {
        // Signed 64-bit positions are needed since offsets can be negative: output row 0 with top
        // -1 starts at y = -1, which the next line skips. In unsigned numbers the test for y < 0
        // could not work.
        int64_t const y = int64_t(c[1]) * k.stride_h + k.top + h, x = int64_t(c[2]) * k.stride_w + k.left + w;
        if (y < 0 || x < 0 || y >= in->elements.size[1] || x >= in->elements.size[2]) continue;
        coords const at = {c[0], uint32_t(y), uint32_t(x), c[3]};
        codes.push_back(code(*in, at));
      }
    return f(codes);
  }
  int64_t code(image const& of, coords c) const {
    return bytes == 1 ? *of.elements.at<uint8_t>(c) : *of.elements.at<uint16_t>(c);
  }
  // Runs the fast form on the whole output and compares it with plain, which gets the codes under
  // each window, widened to 64 bits whatever the element type.
  template <class F, class Plain> void check(F fast, Plain plain) {
    view const to = out->elements;
    auto const expected = [&](coords c) { return under(c, plain); };
    if (bytes == 1)
      expect_same<uint8_t>(*out, to, fast, expected);
    else
      expect_same<uint16_t>(*out, to, fast, expected);
  }
};

TEST(Pooling, FindsTheLargestCodeOfAWindow) {
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    pooled p(32 + 32 * up_to(1));
    p.check([&] { max_pool(p.out->elements, p.in->elements, p.k); },
            [](std::vector<int64_t> const& codes) {
              // A window without codes gives 0, and max_element must not be read on an empty
              // range.
              return codes.empty() ? 0 : *std::max_element(codes.begin(), codes.end());
            });
  }
}

// Step by step, in numbers that nothing overflows.
int64_t plain_mean(std::vector<int64_t> const& codes, rescale const& change, uint32_t of, int64_t largest) {
  int64_t const n = codes.size();
  // Starting from -n * zero_in takes the zero off each code at once. Only codes inside the image
  // count, so n changes near the edges.
  __int128 x = std::accumulate(codes.begin(), codes.end(), -n * change.zero_in);
  // The factor already divides by `of`, and this ratio in 16 fractional bits corrects it to the n
  // codes present: of = 4 and n = 2 give 131072, which is 2. With n = 0 the result is zero_out.
  int64_t const fraction = n ? std::llround(65536. * of / n) : 0;
  int64_t const multiplier = (change.factor.multiplier * fraction + 32768) >> 16;
  // Both shifts round, one after the other. A single shift by the sum of the two could differ in
  // the last digit.
  x = round_shift(round_shift((x << change.factor.left) * multiplier, 15), change.factor.right);
  return int64_t(std::clamp<__int128>(x + change.zero_out, 0, largest));
}

TEST(Pooling, AveragesWhatLiesInsideTheImage) {
  for (int i = 0; i < 2 * rounds && !HasFatalFailure(); ++i) {
    pooled p(32 + 32 * up_to(1));
    int const largest = p.bytes == 1 ? 255 : 65535;
    // Up to 25 codes the divisor is 4 or 9 whatever the window, so the correction to the real
    // count is also tried with ratios above and below 1. Larger windows divide by their own area.
    bool const small = p.k.height * p.k.width <= 25;
    uint32_t const of = small ? (up_to(1) ? 4 : 9) : p.k.height * p.k.width;
    // Seven ratios in eight lie between 2^-5 and 2^5, the others between 2^-100 and 2^100, where
    // results vanish or saturate.
    double const exponent = up_to(7) ? up_to(1000) / 100. - 5 : up_to(200) - 100.;  // any ratio is allowed
    float const factor = float(std::exp2(exponent) / of);
    scaling const scale = small          ? scaling::of_small_window(factor)
                          : p.bytes == 1 ? scaling::of_sum<uint8_t>(factor, of)
                                         : scaling::of_sum<uint16_t>(factor, of);
    rescale const change = {scale, int(up_to(largest)), int(up_to(largest))};
    p.check([&] { average_pool(p.out->elements, p.in->elements, p.k, change, of); },
            [&](std::vector<int64_t> const& codes) { return plain_mean(codes, change, of, largest); });
  }
}

TEST(Pooling, AveragesSumsBeyond32Bits) {
  image const in(&tall_16, 2, {1, 260, 260, 1}), out(&tall_16, 2, {1, 1, 1, 1});
  // Columns alternate between 65000 and 65100. The sum of 67600 codes is 4397380000, more than
  // 2^32, and the mean of 65050 less 65000 plus 7 is 57.
  each_coords(in.elements.size, [&](coords c) { *in.elements.at<uint16_t>(c) = 65000 + c[2] % 2 * 100; });
  rescale const change = {scaling::of_sum<uint16_t>(1.f / (260 * 260), 260 * 260), 65000, 7};
  average_pool(out.elements, in.elements, {260, 260, 1, 1}, change, 260 * 260);
  EXPECT_EQ(*out.elements.at<uint16_t>({}), 57);
}

// There the sum leaves less than no room for a shift to the left.
TEST(Pooling, AveragesLargeImages) {
  image const in(&tall_16, 2, {1, 256, 256, 1}), out(&tall_16, 2, {1, 1, 1, 1});
  each_coords(in.elements.size, [&](coords c) { *in.elements.at<uint16_t>(c) = 1000; });
  average_pool(out.elements, in.elements, {256, 256, 1, 1},
               {scaling::of_sum<uint16_t>(1.f / 65536, 65536), 0, 0}, 65536);
  EXPECT_EQ(*out.elements.at<uint16_t>({}), 1000);
}

TEST(Pooling, RoundsAsTheVectorUnit) {
  // An image of one row and three columns, under windows of 3 x 3.
  uint8_t codes[] = {10, 20, 41}, means[3];
  void *in = codes, *out = means;
  // Windows reach one row and one column beyond the image, so two or three of nine codes count.
  // For two, the factor of 1/4 times 4 / 2 makes the mean.
  rescale const change = {scaling::of_small_window(0.25f), 0, 5};
  average_pool(flat(&out, 1, {1, 1, 3, 1}), flat(&in, 1, {1, 1, 3, 1}), {3, 3, 1, 1, -1, -1}, change, 4);
  EXPECT_EQ(means[0], 20);  // 15 + 5
  EXPECT_EQ(means[1], 29);  // 23.67 + 5
  EXPECT_EQ(means[2], 36);  // 30.5 + 5
}

// Cutting drops the fraction: 255 / 4 = 63.75 gives 64 or 63. A tie goes up: (0 - 10) / 4 + 7 =
// 4.5 gives 5 or 4. The last two cases stop at 255 and 0.
TEST(Rescale, RoundsOrCutsTheLastStep) {
  struct {
    float factor;
    int zero_in, zero_out;
    uint8_t code, rounded, cut;
  } const cases[] = {{1, 3, 5, 100, 102, 102},
                     {0.25f, 0, 0, 255, 64, 63},
                     {0.25f, 10, 7, 0, 5, 4},
                     {3, 0, 0, 100, 255, 255},
                     {1, 200, 0, 100, 0, 0}};
  for (auto const& c : cases) {
    rescale change = {scaling::of_code(c.factor), c.zero_in, c.zero_out};
    EXPECT_EQ(change.apply(c.code), c.rounded) << c.factor;
    change.rounds = false;
    EXPECT_EQ(change.apply(c.code), c.cut) << c.factor;
  }
}

TEST(Rescale, AppliesToBlocksInPlace) {
  rescale const change = {scaling::of_code(0.7f), 10, 20};
  for (uint32_t bytes : {1, 2})
    for (int i = 0; i < 50 && !HasFatalFailure(); ++i) {
      auto const codes = any_image(bytes, {1, 1 + up_to(20), 1 + up_to(20), 1 + up_to(70)});
      view const v = codes->elements;
      // Input and output are the same view, so the expected codes, which also come from v, must be
      // taken before this runs.
      auto const apply = [&] { requant_blocks(v, v, change); };
      if (bytes == 1)
        expect_same<uint8_t>(*codes, v, apply, [&](coords c) { return change.apply(*v.at<uint8_t>(c)); });
      else
        expect_same<uint16_t>(*codes, v, apply, [&](coords c) { return change.apply(*v.at<uint16_t>(c)); });
    }
}

}  // namespace
