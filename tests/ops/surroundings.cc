// The fixture for all families, tried on a few ops.
#include "tests/support/surroundings.h"

#include <gtest/gtest-spi.h>

namespace test {
namespace {

// The expected result of ops that change only the encoding: the real number stays that of the
// input.
float first(Nodes const& in, coords c) { return in[0].at(c); }

TEST(Surroundings, LeaveSoundOpsRight) {
  auto const relu6 = [](Nodes const& in, coords c) { return std::clamp(in[0].at(c), 0.0f, 6.0f); };
  // The bounds are inputs 1 and 2, scalars that are read at coordinates of all zeros.
  auto const clamp = [](Nodes const& in, coords c) {
    return std::clamp(in[0].at(c), in[1].at({}), in[2].at({}));
  };
  auto const floor = [](Nodes const& in, coords c) { return std::floor(in[0].at(c)); };
  coords const image = {1, 9, 7, 37}, pixel = {1, 1, 1, 5};
  for (OpCase const& c : {
           OpCase{"TKA_Relu6", {data(image, bytes)}, {{image, finer_bytes, relu6}}},
           OpCase{"TKA_Relu6", {data(image, words)}, {{image, words, relu6}}},
           OpCase{
               "TKA_ReluMinMax", {data(image, floats), scalar(-1.5f), scalar(3)}, {{image, floats, clamp}}},
           OpCase{"TKA_ElementWiseFloor", {data(pixel, bytes)}, {{pixel, bytes, floor}}},
           OpCase{"TKA_Quantize", {data(image, floats)}, {{image, {DType::QUint8, {0.07f, 120}}, first}}},
           OpCase{"TKA_Dequantize", {data(image, finer_words)}, {{image, floats, first}}},
           OpCase{"TKA_Relu6", {data(image, bytes, 0, 4)}, {{image, {DType::QUint8, {0.03f, 0}}, relu6}}},
           OpCase{"TKA_Relu6", {data(image, signed_bytes)}, {{image, signed_bytes, relu6}}},
       })
    expect_right_everywhere(c);
}

TEST(Surroundings, LetNoWrongResultPass) {
  coords const image = {1, 9, 7, 37};
  // The minimum is right but for the last channel of the last column, where the comparison adds 1.
  // That is 9 elements of 2331, one in each row, so a check that leaves out the edges would miss
  // them.
  auto const wrong = [](Nodes const& in, coords c) {
    return std::min(in[0].at(c), in[1].at(c)) + (c[2] == 6 && c[3] == 36);
  };
  // Failures go to this array instead of the test while the reporter lives. It has to be gone
  // before the count is checked, or a failure of that check would end up in the array too.
  testing::TestPartResultArray failures;
  {
    testing::ScopedFakeTestPartResultReporter const reporter(&failures);
    expect_right_everywhere(
        {"TKA_ElementWiseMinimum", {data(image, bytes), data(image, bytes)}, {{image, bytes, wrong}}});
  }
  // One failure for each place: fewer means that a place let the result pass.
  EXPECT_EQ(failures.size(), std::size(everywhere));
}

TEST(Surroundings, ShowWhichOpsWereMade) {
  coords const image = {1, 8, 8, 32};
  OpCase const floor = {"TKA_ElementWiseFloor", {data(image, bytes)}, {{image, bytes, first}}};
  // Floor of 8 bit codes has to become a single table lookup.
  EXPECT_EQ(std::ranges::count(ops_made(floor, Place::vtcm), "TableLookup"), 1);
}

}  // namespace
}  // namespace test
