// Two operands, element by element.
#include "tests/support/surroundings.h"

namespace test {
namespace {

// An operand of a smaller extent is repeated.
float at(Node const& x, coords c) {
  for (int i = 0; i < 4; ++i)
    if (x.size[i] == 1) c[i] = 0;
  return x.at(c);
}
template <class F> auto plain(F f) {
  return [=](Nodes const& in, coords c) { return f(at(in[0], c), at(in[1], c)); };
}

constexpr coords image = {1, 9, 7, 37};

TEST(Elementwise, SumsAreRightEverywhere) {
  for (Format const& f : {bytes, words, floats})
    for (coords const other : {image, coords{1, 1, 1, 1}, coords{1, 1, 1, 37}, coords{1, 9, 1, 1}}) {
      if (f.type == DType::Float32 && other[3] == 37) continue;
      expect_right_everywhere({"TKA_ElementWiseAdd",
                               {data(image, f), data(other, f)},
                               {{image, f, plain(std::plus())}},
                               {.tolerance = 1}});
      expect_right_everywhere({"TKA_ElementWiseSubtract",
                               {data(image, f), constant(other, f)},
                               {{image, f, plain(std::minus())}},
                               {.tolerance = 1}});
    }
}

// Two convolutions, their sum, and a convolution of that.
TEST(Elementwise, SumsStayInFastMemoryBetweenConvolutions) {
  for (bool const is_word : {false, true}) {
    Format const codes = is_word ? words : bytes, weight_codes = {DType::QUint8, {1 / 64.0f, 128}};
    coords const size = {1, 16, 16, 32}, channels = {1, 1, 1, 32};
    CheckedNetwork n;
    Node const x = n.inputs({{size, codes, -1, 1}})[0];
    auto const convolution = [&](Node const& in) {
      Node const weights = n.constant({{1, 1, 32, 32}, weight_codes, -0.25f, 0.25f}),
                 bias = n.constant({channels, floats, -1, 1}), scale = n.constant({channels, floats, 1, 1});
      return n.node("ConvLayer_valid", {in.id, weights.id, n.client.shape({1, 1, 1, 1}), bias.id, scale.id},
                    size, codes, [&](coords c) {
                      float sum = bias.at({0, 0, 0, c[3]});
                      for (uint32_t i = 0; i < 32; ++i)
                        sum += in.at({c[0], c[1], c[2], i}) * weights.at({0, 0, i, c[3]});
                      return sum;
                    });
    };
    Node const a = convolution(x), b = convolution(a);
    Node const sum =
        n.node("TKA_ElementWiseAdd", {a.id, b.id}, size, codes, [&](coords c) { return a.at(c) + b.at(c); });
    n.expect_results({convolution(sum)}, 1);
    std::vector<std::string> const ops = ops_of(n.client.graph());
    auto const count = [&](char const* name) { return std::ranges::count(ops, name); };
    EXPECT_EQ(count("Add.tcm"), 2) << testing::PrintToString(ops);  // of 8 rows
    EXPECT_LE(count("ConvLayer.opt.activations_from_vtcm"), 1) << testing::PrintToString(ops);
  }
}

}  // namespace
}  // namespace test
