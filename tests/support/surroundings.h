// An op in all the surroundings that break ops, beside its plain reference. A family's tests are a table:
//
//   using namespace test;
//
//   TEST(Clamps, AreRightEverywhere) {
//     auto const relu6 = [](Nodes const& in, coords c) { return std::clamp(in[0].at(c), 0.0f, 6.0f); };
//     auto const prelu = [](Nodes const& in, coords c) {
//       float const x = in[0].at(c);
//       return x < 0 ? x * in[1].at({0, 0, 0, c[3]}) : x;
//     };
//     coords const image = {1, 9, 7, 37};
//     for (OpCase const& c : {
//            OpCase{"TKA_Relu6", {data(image, bytes)}, {{image, finer_bytes, relu6}}},
//            OpCase{"TKA_Relu6", {data(image, floats)}, {{image, floats, relu6}}},
//            OpCase{"PRelu",
//                   {data(image, words), constant({1, 1, 1, 37}, floats, 0, 1)},
//                   {{image, words, prelu}},
//                   {.tolerance = 1}},
//          })
//       expect_right_everywhere(c);
//   }
//
// Each op is put into a graph as a client would do it, which is prepared, run, stored, read back and run
// again. A failure names the surroundings, lists the client's nodes, and then the ops that were made of them.
#pragma once
#include "tests/support/checked_network.h"

namespace test {

enum class Place {
  alone,          // between the graph's inputs and outputs
  croutons,       // its data come in croutons, where their type has them
  first_only,     // ... or only the first of them do,
  all_others,     // or all others. Both are left out where there is but one
  behind_pad,     // the first rows and columns of its data are padding
  behind_slice,   // its data are a part of something larger
  vtcm,           // its data come out of fast memory, and its results are wanted there
  before_join,    // its results are joined with others, in another encoding
  before_concat,  // the same by a client's join, which meets the op under its client's name
  reshaped,       // its results are reshaped into another encoding
  folded          // all its operands are constants
};
std::string name_of(Place);
inline constexpr Place everywhere[] = {Place::alone,      Place::croutons,    Place::first_only,
                                       Place::all_others, Place::behind_pad,  Place::behind_slice,
                                       Place::vtcm,       Place::before_join, Place::before_concat,
                                       Place::reshaped,   Place::folded};

struct Operand {
  enum Kind { data, constant, scalar, shape };
  Kind kind;
  Node node;                 // of random elements, if it has none
  float low = -8, high = 8;  // the range of those
};
// Data are what the surroundings act on; 65 different numbers from `low` to `high`, as the format holds them.
inline Operand data(coords size, Format f, float low = -8, float high = 8) {
  return {Operand::data, {0, size, f, {}}, low, high};
}
inline Operand constant(coords size, Format f, float low = -8, float high = 8) {
  return {Operand::constant, {0, size, f, {}}, low, high};
}
inline Operand constant(coords size, Format f, std::vector<float> const& values) {
  return {Operand::constant, {0, size, f, values}};
}
inline Operand scalar(float x) { return {Operand::scalar, {0, {1, 1, 1, 1}, floats, {x}}}; }
inline Operand integer(int32_t x) { return {Operand::scalar, {0, {1, 1, 1, 1}, integers, {float(x)}}}; }
inline Operand shape(coords extents) { return {Operand::shape, {0, extents, integers, {}}}; }

using Nodes = std::vector<Node>;

struct OpCase {
  std::string op;
  std::vector<Operand> operands;
  struct Result {
    coords size;
    Format format;
    std::function<float(Nodes const& operands, coords)> plain;  // the real number there
  };
  std::vector<Result> results;
  struct Details {
    float tolerance = 0;  // in codes, beyond rounding; of floats see Format::step_at
    CheckedNetwork::Options options = {};
    std::vector<Place> places = {std::begin(everywhere), std::end(everywhere)};
  } details = {};
};

void expect_right_everywhere(OpCase const&);

// The names of the ops that a case becomes, in the order in which they run, without those that the graph adds
// itself: transfers and waits for them.
//
//   EXPECT_EQ(std::ranges::count(ops_made(c, Place::vtcm), "flat_from_vtcm"), 0);
std::vector<std::string> ops_made(OpCase const&, Place);
std::vector<std::string> ops_of(Graph const&);

}  // namespace test
