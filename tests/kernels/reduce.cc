/*
 * Holds reductions over axes, sums turned into codes and searches for extreme channels against
 * plain loops. For the reductions, check draws a shape and a set of axes, folds the input into
 * totals one code at a time, and only then runs the reduction on the same input. Functions with
 * two results are wrapped so that check sees one of them. The searches are compared with the
 * standard algorithms pixel by pixel.
 */
#include "kernels/reduce.h"

#include "kernels/argminmax.h"
#include "kernels/each.h"
#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

// Every set of axes, in any layouts; results of 64 bits are flat.
template <class T> void check(void (*reduce)(view const&, view const&), T none, auto add) {
  // One bit for each axis, from none to all four.
  uint32_t const mask = up_to(15);
  coords size = {1 + up_to(2), 1 + up_to(20), 1 + up_to(70), 1 + up_to(70)};
  if (up_to(4) == 0) size = {1, 3 + up_to(9), 3 + up_to(9), size[3]};
  // Adding 300 to one of the first three axes lets sums pass 16 bits when it is reduced: 300 x 255
  // = 76500.
  if (size[0] * size[1] * size[2] < 200) size[up_to(2)] += 300;  // more than 16 bits can sum
  auto in = any_image(1, size), out = sizeof(T) == 8
                                          ? std::make_unique<image>(nullptr, 8, reduced(size, mask))
                                          : any_image(sizeof(T), reduced(size, mask));
  if (up_to(1)) {  // layouts with a walk of their own
    in = std::make_unique<image>(up_to(1) ? &tall_8 : &wide_8, 1, size, coords{0, up_to(9), up_to(9), 0});
    layout const* const order = up_to(1) || sizeof(T) == 8 ? nullptr : sizeof(T) == 1 ? &tall_8 : &wide_32;
    out =
        std::make_unique<image>(order, sizeof(T), reduced(size, mask), coords{0, order ? up_to(9) : 0, 0, 0});
  }
  // In one round of three the codes lie between 240 and 255, so sums come near their largest.
  if (up_to(2) == 0) in->each_byte([](char& code) { code |= 0xF0; });
  view const to = out->elements;
  // Each total starts from a value that changes nothing: 0 for sums and maxima, 255 for minima.
  std::vector<T> totals(size_t(to.size[0]) * to.size[1] * to.size[2] * to.size[3], none);
  auto const total = [&](coords c) -> T& {
    // Reduced axes have size 1, so their indices become 0 and the codes along them meet in one
    // total. The same function later gives the expected values.
    for (int i = 0; i < 4; ++i) c[i] %= to.size[i];
    return totals[((c[0] * to.size[1] + c[1]) * to.size[2] + c[2]) * to.size[3] + c[3]];
  };
  each_coords(size, [&](coords c) { total(c) = add(total(c), T(*in->elements.at<uint8_t>(c))); });
  expect_same<T>(
      *out, to, [&] { reduce(to, in->elements); }, total);
}

TEST(Reduce, AddsAndComparesAlongAnyAxes) {
  for (int i = 0; i < 60 && !HasFatalFailure(); ++i) {
    check<int32_t>(reduce_sum, 0, std::plus<int32_t>());
    check<uint8_t>(reduce_max, 0, [](uint8_t a, uint8_t b) { return std::max(a, b); });
    check<uint8_t>(reduce_min, 255, [](uint8_t a, uint8_t b) { return std::min(a, b); });
  }
}

TEST(Reduce, AddsCodesAndTheirSquares) {
  for (int i = 0; i < 60 && !HasFatalFailure(); ++i) {
    check<uint64_t>(
        [](view const& sums, view const& in) {
          // Both results are written in one call, so the one not under test needs memory of its
          // own.
          image const squares(nullptr, 8, sums.size);
          reduce_moments(sums, squares.elements, in);
        },
        0, std::plus<uint64_t>());
    check<uint64_t>(
        [](view const& squares, view const& in) {
          image const sums(nullptr, 8, squares.size);
          reduce_moments(sums.elements, squares, in);
        },
        0, [](uint64_t sum, uint64_t code) { return sum + code * code; });
  }
}

// No rows are reduced to one, which must be written as zeros rather than left as it was.
TEST(Reduce, SumsOfNothingAreZero) {
  image const in(nullptr, 1, {2, 0, 3, 4});
  image out(nullptr, 4, {2, 1, 3, 4});
  expect_same<int32_t>(
      out, out.elements, [&] { reduce_sum(out.elements, in.elements); }, [](coords) { return 0; });
}

TEST(Reduce, SumsBecomeCodes) {
  EXPECT_EQ(reduce_rescale_b(1, 0, 0)(30), 30) << "a ratio of 1 is exact";
  // Four codes with zero 10 carry 40 in their sum: (308 - 40) / 4 + 10 = 77. Two more make 77.5,
  // which goes up to 78.
  EXPECT_EQ(reduce_rescale_b(0.25f, 4 * 10, 10)(4 * 77), 77) << "a mean";
  EXPECT_EQ(reduce_rescale_b(0.25f, 4 * 10, 10)(4 * 77 + 2), 78) << "rounded";
  EXPECT_EQ(reduce_rescale_b(3, 0, 5)(20), 65);
  EXPECT_EQ(reduce_rescale_b(0.5f, 0, 0)(-9), 0);
  EXPECT_EQ(reduce_rescale_b(1e20f, 0, 0)(1), 255);

  image const in(&tall_8, 1, {2, 9, 300, 3}, {0, 3, 5, 0});
  image out(nullptr, 1, {2, 9, 300, 1});
  expect_same<uint8_t>(
      out, out.elements,
      [&] {
        reducesum_depth_b(out.elements, in.elements, {scaling::of_sum<uint8_t>(1 / 3.f, 3), 100, 50});
      },
      [&](coords c) {
        double sum = 0;
        for (c[3] = 0; c[3] < 3; ++c[3]) sum += *in.elements.at<uint8_t>(c) - 100;
        // Thirds never end in one half, so the rule for ties has no say here.
        return uint8_t(std::clamp(std::round(sum / 3) + 50, 0., 255.));
      });
}

TEST(Argminmax, FindsTheFirstExtremeChannel) {
  for (int i = 0; i < 200; ++i) {
    coords const size = {1 + up_to(1), 1 + up_to(9), 1 + up_to(40), 1 + up_to(70)};
    image const in(up_to(1) ? &tall_8 : &wide_8, 1, size, {0, up_to(9), up_to(9), 0});
    // With codes of 0 and 1 most pixels hold several equal extremes. The standard functions return
    // the first, and so must the search.
    if (up_to(1))  // many ties
      for (void* block : in.blocks)
        for (int k = 0; k < 2048; ++k) static_cast<uint8_t*>(block)[k] %= 2;
    std::vector<int32_t> largest(size[0] * size[1] * size[2]), smallest = largest;
    argminmax_depth(largest.data(), in.elements, extreme::largest);
    argminmax_depth(smallest.data(), in.elements, extreme::smallest);
    size_t pixel = 0;
    // The results are a plain list of pixels, so the walk has to go row by row with columns
    // fastest. The counter moves on in the last assertion.
    each_coords({size[0], size[1], size[2], 1}, [&](coords c) {
      std::vector<uint8_t> codes(size[3]);
      for (; c[3] < size[3]; ++c[3]) codes[c[3]] = *in.elements.at<uint8_t>(c);
      ASSERT_EQ(largest[pixel], std::max_element(codes.begin(), codes.end()) - codes.begin());
      ASSERT_EQ(smallest[pixel++], std::min_element(codes.begin(), codes.end()) - codes.begin());
    });
  }
}

TEST(Argminmax, SearchesSingleBlocks) {
  image const in(&tall_8, 1, {1, 8, 16, 32}), out(&tall_8, 1, {1, 8, 16, 32});
  zel_argminmax_depth_short_b(out.blocks.data(), in.blocks.data(), 5, 2, 1);
  std::vector<int32_t> expected(64);
  // The second block holds columns 8 to 15, and 5 of its channels are searched. Its 64 results of
  // four bytes fill the first 256 bytes of the output block.
  argminmax_depth(expected.data(), part(in.elements, {0, 0, 8, 0}, {1, 8, 8, 5}), extreme::largest);
  EXPECT_EQ(std::memcmp(out.blocks[1], expected.data(), 256), 0);
}

}  // namespace
