// Codes of which none is 0.0: their range begins above it, or ends below.
#include "tests/support/surroundings.h"

namespace test {
namespace {

TEST(CodesWithoutAZero, OfBytesAreRightEverywhere) {
  // `above` runs from 64 / 64 = 1 to 319 / 64, about 4.98, and `below` from -5 to -65 / 64, about
  // -1.02. Operands between 1.25 and 4.5, or the negatives of these, stay inside.
  constexpr Format above = {DType::QUint8, {0x1p-6f, -64}}, below = {DType::QUint8, {0x1p-6f, 320}};
  coords const image = {1, 9, 7, 37}, columns = {1, 1, 7, 37};
  auto const same = [](Nodes const& in, coords c) { return in[0].at(c); };
  auto const negative = [](Nodes const& in, coords c) { return -in[0].at(c); };
  // For TKA_Prelu this needs no test of the sign, because its input is below 0 throughout and each
  // element is scaled.
  auto const sloped = [](Nodes const& in, coords c) { return in[0].at(c) * in[1].at(c); };
  // Goes over the 9 rows of one column and channel. It can't start from 0, which would beat all of
  // these negative numbers.
  auto const most = [](Nodes const& in, coords c) {
    float all = -INFINITY;
    for (uint32_t y = 0; y < 9; ++y) all = std::max(all, in[0].at({0, y, c[2], c[3]}));
    return all;
  };
  Operand const above_0 = data(image, above, 1.25f, 4.5f), below_0 = data(image, below, -4.5f, -1.25f);
  for (OpCase c : {
           OpCase{"Requantize", {data(image, signed_words, 1.25f, 4.5f)}, {{image, above, same}}},
           OpCase{"Requantize", {data(image, finer_bytes, -4.5f, -1.25f)}, {{image, below, same}}},
           OpCase{"Neg", {above_0}, {{image, below, negative}}},
           OpCase{"Neg", {above_0}, {{image, {DType::QUInt16, {0x1p-7f, 40000}}, negative}}},
           OpCase{"Neg",
                  {data(image, {DType::QUInt16, {1, -2147480000}}, 2147480064, 2147480064)},
                  {{image, words, negative}}},
           OpCase{"TKA_Batchnorm",
                  {below_0, constant({1, 9, 1, 1}, above, 1.25f, 4.5f),
                   constant({1, 1, 1, 1}, wide_codes, 0, 0)},
                  {{image, bytes, sloped}}},
           OpCase{"TKA_Prelu", {below_0, constant(columns, above, 1.25f, 4.5f)}, {{image, bytes, sloped}}},
           OpCase{"TKA_ReduceMax",
                  {below_0, integer(1), integer(1)},
                  {{columns, {DType::QUint8, {0x1p-7f, 400}}, most}}},
       }) {
    // `above` and `below` have no code for the 0.0 of such padding.
    std::erase(c.details.places, Place::behind_pad);  // which is 0
    expect_right_everywhere(c);
  }
}

TEST(CodesWithoutAZero, OfWordsAreScaledBySlopes) {
  coords const image = {1, 9, 7, 37};
  // The highest code of `below` is (65535 - 67000) / 2048, about -0.72. As an input it has every
  // number scaled; as an output it can't hold the zeros and positive numbers that pass unscaled.
  Format const below = {DType::QUInt16, {0x1p-11f, 67000}}, of_slopes = {DType::QUInt16, {0x1p-13f, 1000}};
  auto const sloped = [](Nodes const& in, coords c) {
    float const x = in[0].at(c);
    return x < 0 ? x * in[1].at(c) : x;
  };
  // Each direction is tried with one float slope for each channel and with 16-bit slopes for each
  // element.
  for (auto const& [in, out] : {std::pair(below, words), {words, below}})
    for (Operand const& slopes :
         {constant({1, 1, 1, 37}, floats, 0, 0.9f), constant(image, of_slopes, 0, 0.9f)})
      expect_right_everywhere({"TKA_Prelu",
                               {data(image, in), slopes},
                               {{image, out, sloped}},
                               {.tolerance = 2, .places = {Place::alone, Place::vtcm}}});
}

}  // namespace
}  // namespace test
