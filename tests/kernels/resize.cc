// Resizing against its definition in real numbers, on random pieces of images in any layout.
#include "kernels/resize.h"

#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

constexpr int rounds = 200;

// One random case: two images, and an axis each for rows and columns. The expected pixels are
// worked out in doubles from `rows`, `columns` and `in`, and the tests hand the same three to the
// function they check.
struct resized {
  uint32_t bytes = 1 + up_to(1);
  resize_axis rows, columns;
  std::unique_ptr<image> in, out;

  // Steps and starts are multiples of 2^-32 * unit.
  explicit resized(std::initializer_list<int64_t> steps, int64_t unit) {
    auto const axis = [&] {
      int64_t const step = steps.begin()[up_to(steps.size() - 1)];
      // With a unit of 1/8 of a pixel, starts run from -2 to 8 pixels, so that some outputs lie
      // before the first pixel.
      return resize_axis{(int64_t(up_to(80)) - 16) * unit, step};
    };
    rows = axis();
    columns = axis();
    uint32_t const channels = 32 + 32 * up_to(1);
    coords const from = {1 + up_to(1), 1 + up_to(20), 1 + up_to(20), channels};
    coords const to = {from[0], 1 + up_to(20), 1 + up_to(40), channels};
    layout const& order = bytes == 2 ? tall_16 : up_to(1) ? tall_8 : wide_8;
    auto const make = [&](coords size) {
      if (up_to(3) == 0) return any_image(bytes, size);
      return std::make_unique<image>(&order, bytes, size, coords{0, up_to(9), up_to(9), 0});
    };
    in = make(from);
    out = make(to);
  }
  // Where row or column i of the output lies in the input.
  double row(uint32_t i) const { return place(rows, i, in->elements.size[1]); }
  double column(uint32_t i) const { return place(columns, i, in->elements.size[2]); }
  static double place(resize_axis const& axis, uint32_t i, uint32_t inputs) {
    // Positions are held between the first and the last pixel: from start 0 with step 1/2, output
    // 3 lies at 1.5, but at 1 where there are only 2 inputs.
    return std::clamp<double>(double(axis.start + axis.step * i) / 0x1p32, 0, inputs - 1);
  }
  double code(coords c, uint32_t y, uint32_t x) const {
    // The neighbour after the last pixel is the last pixel again. Nothing is needed for the other
    // end, as place() never goes below 0.
    coords const size = in->elements.size,
                 at = {c[0], std::min(y, size[1] - 1), std::min(x, size[2] - 1), c[3]};
    return bytes == 1 ? *in->elements.at<uint8_t>(at) : *in->elements.at<uint16_t>(at);
  }
  double bilinear(coords c) const {
    double const h = row(c[1]), w = column(c[2]), y = std::floor(h), x = std::floor(w);
    auto const between = [](double a, double b, double part) { return a + (b - a) * part; };
    double const top = between(code(c, y, x), code(c, y, x + 1), w - x);
    return between(top, between(code(c, y + 1, x), code(c, y + 1, x + 1), w - x), h - y);
  }
  template <class Fast, class F> void check(Fast fast, F expected) {
    if (bytes == 1)
      expect_same<uint8_t>(*out, out->elements, fast, expected);
    else
      expect_same<uint16_t>(*out, out->elements, fast, expected);
  }
};

constexpr int64_t one = int64_t(1) << 32;

TEST(Resize, NearestTakesThePixelBefore) {
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    resized r({one / 2, one / 4, one / 8, one, one * 5 / 3}, one / 7);
    // The positions become uint32_t on their way into code(), which drops the fraction: 2.9 takes
    // pixel 2.
    r.check([&] { resize_nearest(r.out->elements, r.in->elements, r.rows, r.columns); },
            [&](coords c) { return r.code(c, r.row(c[1]), r.column(c[2])); });
  }
}

TEST(Resize, BilinearIsExactInEighths) {
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    // Positions are whole eighths here, so both weights are too, and the exact result is a
    // multiple of 1/64, which a double holds without error. Halves are rounded up.
    resized r({2 * one, one / 2, one / 4}, one / 8);
    r.check([&] { resizebilin_special(r.out->elements, r.in->elements, r.rows, r.columns); },
            [&](coords c) { return std::floor(r.bilinear(c) + 0.5); });
  }
}

TEST(Resize, BilinearHas15BitsForOtherSteps) {
  for (int i = 0; i < rounds; ++i) {
    resized r({one * 128 / 513}, one / 100);
    if (r.bytes == 1) continue;
    view const out = r.out->elements;
    resizebilin_special(out, r.in->elements, r.rows, r.columns);
    each_coords(out.size, [&](coords c) { ASSERT_NEAR(*out.at<uint16_t>(c), r.bilinear(c), 5); });
    // A failed ASSERT_NEAR leaves only the lambda it is in, so the loop has to be stopped here.
    if (HasFatalFailure()) return;
  }
}

TEST(Resize, BilinearIsOneOrTwoCodesOffAtMost) {
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    resized r({one / 2, one * 5 / 3, one * 128 / 513, one * 7 / 2}, one / 100);
    view const out = r.out->elements;
    resize_bilinear(out, r.in->elements, r.rows, r.columns);
    each_coords(out.size, [&](coords c) {
      int const code = r.bytes == 1 ? *out.at<uint8_t>(c) : *out.at<uint16_t>(c);
      // Rounding alone may cost half a code; the rest allows one code more for bytes and two for
      // words.
      ASSERT_NEAR(code, r.bilinear(c), r.bytes == 1 ? 1.5 : 2.5);
    });
  }
}

TEST(Resize, BilinearEndsWithTheLastColumn) {
  image const in(&tall_16, 2, {1, 1, 128, 1}), out(&tall_16, 2, {1, 1, 513, 1});
  // Neighbours are 513 codes apart and outputs 128 / 513 of a pixel, so output x is x * 128, up to
  // the last column's 127 * 513 = 65151, which holds from x = 509 on.
  each_coords(in.elements.size, [&](coords c) { *in.elements.at<uint16_t>(c) = c[2] * 513; });
  // This is 2^39 / 513 without its fraction, so positions fall short by less than 513 * 2^-32 of a
  // pixel.
  resize_axis const axis = {0, 0x3FE00FF8};  // 128 / 513
  resizebilin_special(out.elements, in.elements, axis, axis);
  for (uint32_t x = 0; x < 513; ++x)
    ASSERT_EQ(*out.elements.at<uint16_t>({0, 0, x, 0}), std::min(x * 128, 127u * 513)) << x;
}

}  // namespace
