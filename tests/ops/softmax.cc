// Softmax over the channels, in every form that it takes.
#include "tests/support/ops.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// A code q stands for (q - offset) * scale. So shares ends at 255/256 and clips a share of 1,
// coarse_shares holds 1 at code 138, since (138 - 10) / 128 = 1, and fine_shares ends one step of
// 2^-16 below 1.
constexpr Format shares = {DType::QUint8, {1 / 256.0f, 0}}, coarse_shares = {DType::QUint8, {1 / 128.0f, 10}},
                 fine_shares = {DType::QUInt16, {0x1p-16f, 0}};

// Of codes, the exponentials have three digits.
float tolerance_of(Format const& in, Format const& out) {
  // The type of the result is looked at first, and that of the input only decides how much the
  // result may be off. Input codes widen the allowance for float and 16 bit results, but not for 8
  // bit ones.
  if (out.type == DType::Float32) return in.type == DType::Float32 ? 4 : 1000;
  if (out.type == DType::QUInt16) return in.type == DType::Float32 ? 1 : 50;
  return 1;
}

OpCase softmax(coords size, Format const& in, Format const& out, float beta = 1) {
  // Captures by value, as the case that is returned keeps this function after size and beta are
  // gone.
  auto const plain = [=](Nodes const& x, coords c) {
    double sum = 0;
    // Dividing e^(beta * x) by the sum of all of them is the same as taking 1 over the sum of
    // e^(beta * difference), so no numerator is needed. The term for the channel itself is e^0 =
    // 1, which keeps the sum at 1 or more and the share at 1 or less. Two equal channels give 1 /
    // (1 + 1) = 0.5.
    for (uint32_t d = 0; d < size[3]; ++d)
      sum += std::exp(beta * (x[0].at({c[0], c[1], c[2], d}) - x[0].at(c)));
    return float(1 / sum);
  };
  return {"TKA_Softmax",
          {data(size, in, -4, 4), scalar(beta)},
          {{size, out, plain}},
          {.tolerance = tolerance_of(in, out)}};
}

TEST(Softmax, IsRightEverywhere) {
  for (coords const& size :
       {coords{1, 1, 1, 10}, {2, 9, 7, 2}, {1, 3, 300, 5}, {1, 9, 5, 130}, {1, 2, 40, 300}, {1, 1, 2, 1100}})
    for (auto const& [in, out] : std::vector<std::pair<Format, Format>>{{floats, floats},
                                                                        {halves, halves},
                                                                        {bytes, shares},
                                                                        {bytes, coarse_shares},
                                                                        {words, fine_shares},
                                                                        {bytes, floats},
                                                                        {floats, shares}})
      expect_right_everywhere(softmax(size, in, out));
  // With a negative beta the smallest input gets the largest share.
  for (Format const& f : {floats, bytes})
    expect_right_everywhere(softmax({1, 4, 5, 6}, f, f.type == DType::QUint8 ? shares : floats, -0.5f));
}

// A softmax between two reshapes is one of the shape around them only if that has the same pixels.
TEST(Softmax, KeepsItsPixelsBetweenReshapes) {
  // All three shapes have 192 elements. The first inner one makes 96 pixels of 2 channels of them,
  // so its sums run over other elements than those of the outer shape. The second has 24 pixels of
  // 8 channels, as the outer one does, only in a single row.
  for (coords const& inner : {coords{1, 4, 24, 2}, {1, 1, 24, 8}}) {
    CheckedNetwork n;
    coords const outer = {1, 4, 6, 8};
    // Ignores the coordinates and hands out the values of the node one by one, so it is right only
    // if it is called once for each element in storage order. Each use of same() starts a count of
    // its own.
    auto const same = [](Node const& from) {
      return [&from, i = size_t(0)](coords) mutable { return from.values[i++]; };
    };
    // Inputs and results of the graph would be reshaped on their way.
    Node const x = n.map("TKA_ElementWiseFloor", n.inputs({{outer, bytes, -4, 4}})[0], floorf);
    Node const pixels = n.node("TKA_Reshape", {x.id}, inner, bytes, same(x));
    Node const soft = n.node("TKA_Softmax", {pixels.id, n.client.scalar(1)}, inner, shares, [&](coords c) {
      double sum = 0;
      for (uint32_t d = 0; d < inner[3]; ++d)
        sum += std::exp(pixels.at({c[0], c[1], c[2], d}) - pixels.at(c));
      return float(1 / sum);
    });
    Node const back = n.node("TKA_Reshape", {soft.id}, outer, shares, same(soft));
    // Offset 255 mirrors the codes of shares: code 100 is 100/256, and its negative is code 155,
    // as (155 - 255) / 256 = -100/256. No share has to be clipped here.
    Node last = n.node("Neg", {back.id}, outer, {DType::QUint8, {1 / 256.0f, 255}},
                       [&](coords c) { return -back.at(c); });
    last.tolerance = 2.5f;
    n.expect_results({last});
  }
}

// The largest exponential is far beyond these codes, no share is.
TEST(Softmax, TakesEncodingsForSmallShares) {
  // These codes reach from 0 to 255/4096, about 0.062. The shares of 300 channels add up to 1, so
  // their mean is 1/300, between 13 and 14 steps.
  constexpr Format small = {DType::QInt8, {0x1p-12f, -128}};
  expect_right_everywhere(softmax({1, 1, 2, 300}, signed_bytes, small, 0.25f));
}

// Extents from a stored graph.
TEST(Softmax, RefusesWhatDoesNotFit) {
  Ops t;
  // Making the op has to succeed and running it has to fail, so the refusal must come from the op
  // as it runs.
  auto const expect_error = [&](char const* name, std::vector<Tensor const*> const& operands, coords out,
                                DType type) {
    OpPtr const op = t.make_op(name, operands, {t.def(out, type)});
    ASSERT_TRUE(op) << name;
    EXPECT_NE(t.run(*op), 0) << name;
  };
  // One declaration for two things: beta is a pointer, table a reference. The table has 256
  // entries, one for each 8 bit code.
  Tensor const *const beta = t.scalar(1), &table = t.make<cls::QuantUint8>({1, 1, 1, 256});
  expect_error("Softmax", {&t.make<cls::QuantUint8>({1, 3, 4, 5}), beta}, {1, 3, 4, 6}, DType::Float32);
  // Height and width are swapped, so the number of elements is right and only the extents tell.
  expect_error("Softmax", {&t.make<cls::PlainFloat>({1, 3, 4, 5}), beta}, {1, 4, 3, 5}, DType::Float32);
  expect_error("Softmax_Crouton", {&t.make<cls::QUint8Crouton>({1, 3, 4, 5}), beta}, {1, 9, 4, 5},
               DType::QUint8);
  Tensor const &pairs = t.make<cls::QuantUint8>({1, 3, 4, 2}),
               &triples = t.make<cls::QuantUint8>({1, 2, 4, 3});
  // The depth of 2 is right here and the table is one entry short. Below, the table is complete
  // and the depth is 3, so each call has one thing to refuse.
  expect_error("Softmax.d2", {&pairs, beta, &t.make<cls::QuantUint8>({1, 1, 1, 255})}, {1, 3, 4, 2},
               DType::QUint8);
  expect_error("Softmax.d2", {&triples, beta, &table}, {1, 2, 4, 3}, DType::QUint8);
}

TEST(Softmax, OfManyChannelsStaysInCroutons) {
  OpCase c = softmax({1, 8, 5, 130}, finer_bytes, coarse_shares, -2);
  // Exactly one: a softmax cut into several by depth would fail this as well as one in another
  // layout.
  EXPECT_EQ(std::ranges::count(ops_made(c, Place::vtcm), "Softmax_Crouton"), 1);
}

}  // namespace
}  // namespace test
