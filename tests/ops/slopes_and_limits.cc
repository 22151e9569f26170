// Slopes below 0, and clamps whose limits are operands.
#include "tests/support/surroundings.h"

namespace test {
namespace {

// Reference result for a slope operand. The slopes are read at the result's own coordinates, even
// where their extent is 1. Zero takes the second branch and so never meets a slope.
float sloped(Nodes const& in, coords c) {
  float const x = in[0].at(c);
  return x < 0 ? x * in[1].at(c) : x;
}

TEST(Slopes, ScaleWhatLiesBelowZero) {
  coords const image = {2, 9, 13, 37};
  // With steps of 0.0078125 from a zero at code 20, bytes reach from about -0.16 to 1.84, so the
  // slopes drawn below, -0.1 to 1.5, fit without being cut off. The 16-bit format likewise starts
  // at about -0.12.
  Format const slopes_8 = {DType::QUint8, {0.0078125f, 20}}, slopes_16 = {DType::QUInt16, {0x1p-13f, 1000}};
  struct Case {
    Format in, out, slopes;
    float tolerance;
  };
  for (Case const& f : {Case{floats, floats, floats, 0},
                        {bytes, bytes, slopes_8, 0},
                        {bytes, finer_bytes, slopes_8, 0},
                        {bytes, bytes, floats, 0},
                        {bytes, words, floats, 0},
                        {words, words, floats, 1},
                        {words, words, slopes_16, 1},
                        {words, finer_words, slopes_16, 2},
                        {finer_words, words, floats, 1}})
    for (coords const& slopes : {coords{1, 1, 1, 1}, {1, 1, 1, 37}, {1, 9, 13, 37}, {1, 9, 1, 1}})
      for (bool const constant_slopes : {true, false}) {
        // The same slopes are tried both as a constant and as data. Some are negative, which turns
        // inputs below zero into positive results.
        auto const operand =
            constant_slopes ? constant(slopes, f.slopes, -0.1f, 1.5f) : data(slopes, f.slopes, -0.1f, 1.5f);
        expect_right_everywhere({"TKA_Prelu",
                                 {data(image, f.in), operand},
                                 {{image, f.out, sloped}},
                                 {.tolerance = f.tolerance}});
      }
}

// An operand that neither spans the result nor has an extent of 1 serves all with its first elements, however
// the result is cut.
TEST(Slopes, OperandsMayBeShorter) {
  coords const result = {3, 30, 13, 300};
  // Any axis on which an operand's extent differs from the result's is read at index 0 throughout,
  // not just past the operand's end. With 270 channels against 300, channel 5 also reads channel
  // 0: {2, 17, 5, 5} in an input of {2, 30, 13, 270} becomes {0, 17, 5, 0}.
  auto const from_first = [&](Nodes const& in, coords c) {
    auto const at = [&](Node const& x) {
      coords first = c;
      for (int i = 0; i < 4; ++i)
        if (x.size[i] != result[i]) first[i] = 0;
      return x.at(first);
    };
    return at(in[0]) < 0 ? at(in[0]) * at(in[1]) : at(in[0]);
  };
  for (char const* const op : {"TKA_Prelu", "LeakyRelu"})
    for (Format const& f : {floats, bytes, words})
      for (auto const& [in, slopes] : {std::pair<coords, coords>{{3, 9, 13, 300}, {1, 1, 1, 300}},
                                       {{2, 30, 13, 270}, {1, 1, 1, 1}},
                                       {result, {2, 9, 1, 300}},
                                       {result, {1, 1, 1, 270}}})
        expect_right_everywhere({op,
                                 {data(in, f), constant(slopes, f, 0, 1)},
                                 {{result, f, from_first}},
                                 {.tolerance = 1, .places = {Place::alone, Place::vtcm}}});
}

// Images that are cut along each axis.
TEST(Slopes, MayBeScalars) {
  coords const image = {2, 9, 3, 260};
  for (char const* const op : {"TKA_Prelu", "LeakyRelu"})
    for (Format const& f : {floats, bytes, words})
      expect_right_everywhere({op, {data(image, f), scalar(0.5f)}, {{image, f, sloped}}, {.tolerance = 1}});
}

// The names of the ops that it becomes.
std::set<std::string> forms(Operand const& in, Operand const& slopes) {
  // The op is built with its output in the input's own size and format, so only the slopes' format
  // and shape vary the choice.
  auto const made =
      ops_made({"TKA_Prelu", {in, slopes}, {{in.node.size, in.node.format, sloped}}}, Place::vtcm);
  // A set drops order and repeats: a name found in it says that the op occurs at least once.
  return {made.begin(), made.end()};
}

TEST(Slopes, OfCodesAreTakenInFixedPoint) {
  coords const image = {1, 9, 13, 37}, channels = {1, 1, 1, 37};
  EXPECT_TRUE(forms(data(image, bytes), constant(channels, bytes)).contains("prelu.opt"));
  EXPECT_TRUE(forms(data(image, words), constant(image, words)).contains("prelu.opt"));
  // The same words with float slopes take another op than with slopes in codes.
  EXPECT_TRUE(forms(data(image, words), constant(channels, floats)).contains("FastPRelu.tcm"));
  EXPECT_TRUE(forms(data(image, words), scalar(0.5f)).contains("FastPRelu.tcm"));
}

// Has the same signature as scalar, which lets both stand in one braced list of functions to loop
// over.
Operand flat_number(float x) { return constant({1, 1, 1, 1}, floats, std::vector{x}); }

TEST(Limits, HoldEverywhere) {
  coords const image = {2, 9, 13, 37};
  // std::clamp needs its lower limit to be no greater than its upper one; -3.25 and 6 keep to
  // that. It returns a reference, but the lambda returns by value, so the number is copied before
  // the temporaries end.
  auto const clamped = [](Nodes const& in, coords c) {
    return std::clamp(in[0].at(c), in[1].at({}), in[2].at({}));
  };
  for (Format const& in : {floats, bytes, words, signed_words, Format{DType::QInt16, {0.01f, 300}}})
    for (Format const& out : {in, in.type == DType::QInt16 ? Format{DType::QInt16, {0.02f, -5}} : in}) {
      for (auto const& limit : {scalar, flat_number})
        expect_right_everywhere(
            {"Clamp", {data(image, in), limit(-3.25f), limit(6)}, {{image, out, clamped}}});
    }
}

TEST(Limits, MayComeWithEachRun) {
  coords const image = {2, 9, 13, 37}, one = {1, 1, 1, 1};
  auto const clamped = [](Nodes const& in, coords c) {
    return std::clamp(in[0].at(c), in[1].at({}), in[2].at({}));
  };
  // Here the lower limit is fixed, so operand 1 is the upper limit, not the lower one as in
  // clamped.
  auto const from_0 = [](Nodes const& in, coords c) { return std::clamp(in[0].at(c), 0.0f, in[1].at({})); };
  for (Format const& f : {floats, bytes, words}) {
    // The ranges -4 to -1 and 1 to 4 cannot cross, whatever values are drawn, so the limits stay
    // in order.
    expect_right_everywhere({"TKA_ReluMinMax",
                             {data(image, f), data(one, floats, -4, -1), data(one, floats, 1, 4)},
                             {{image, f, clamped}}});
    expect_right_everywhere({"ReluX", {data(image, f), data(one, floats, 1, 4)}, {{image, f, from_0}}});
  }
}

}  // namespace
}  // namespace test
