// Convolutions of every kind, in codes and in real numbers, wherever they run: on the matrix unit, on the
// vector unit, or in the loop that takes every type and shape.
#include "tests/support/client.h"
#include "tests/support/ops.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// `out` is declared, not derived, so a case can ask for more pixels than the filter fits into the
// image. Without that it is (in - reach) / stride + 1, rounded down: 9 rows, a filter of 2 and a
// stride of 2 give 4.
struct Layer {
  coords in, filter, out;  // a filter is [rows, columns, input channels, output channels]
  uint32_t stride_h = 1, stride_w = 1, dilation_h = 1, dilation_w = 1;
};

// Operands: image, weights, stride, bias, scale.
auto plain(Layer const& l) {
  return [=](Nodes const& in, coords c) {
    double sum = in[3].at({0, 0, 0, c[3]});
    // A filter with fewer input channels than the image means groups of 32 outputs, which start at
    // the input channel of the same number. With 64 channels and a filter of 32, output 40 reads
    // channels 32 to 63. A filter of 48 would go on to 79, where the loop stops at the end of the
    // image.
    uint32_t const first = l.filter[2] < l.in[3] ? c[3] / 32 * 32 : 0;
    for (uint32_t y = 0; y < l.filter[0]; ++y)
      for (uint32_t x = 0; x < l.filter[1]; ++x)
        for (uint32_t i = 0; i < l.filter[2] && first + i < l.in[3]; ++i) {
          coords const at = {c[0], c[1] * l.stride_h + y * l.dilation_h, c[2] * l.stride_w + x * l.dilation_w,
                             first + i};
          // Taps behind the last row or column add nothing, as if the image went on with zeros.
          if (at[1] < l.in[1] && at[2] < l.in[2]) sum += in[0].at(at) * in[1].at({y, x, i, c[3]});
        }
    // The scale multiplies the bias as well as the products.
    return float(sum * in[4].at({0, 0, 0, c[3]}));
  };
}

// Weights reach from -2 to 127/64, and sums from -64 to 63.5; what lies beyond ends at the nearest
// code.
constexpr Format weight_codes = {DType::QUint8, {1 / 64.0f, 128}}, sums = {DType::QUint8, {0.5f, 128}};
// Reaches from -468.75 to about 555, in steps as short as those of the weights.
constexpr Format long_sums = {DType::QUInt16, {1 / 64.0f, 30000}};

// The operands come in the order that `plain` expects. The dilation is not among them, although
// `plain` reckons with it: a layer that has one needs an op that takes it, and the caller appends
// the operand.
OpCase layer(char const* op, Layer const& l, Format in, Format weights, Format out) {
  coords const channels = {1, 1, 1, l.out[3]};
  return {op,
          {data(l.in, in, -2, 2), constant(l.filter, weights, -1, 1), shape({1, l.stride_h, l.stride_w, 1}),
           constant(channels, floats, -4, 4), constant(channels, floats, 0.25f, 1)},
          {{l.out, out, plain(l)}}};
}

TEST(Convolutions, AreRightEverywhere) {
  // From here on the extents are mostly no multiples of 8 or 32, so blocks are filled in part.
  Layer const square = {{2, 9, 17, 5}, {3, 3, 5, 37}, {2, 7, 15, 37}};
  Layer const strided = {{1, 9, 17, 40}, {2, 3, 40, 7}, {1, 4, 5, 7}, 2, 3};
  Layer const beyond = {{1, 5, 6, 3}, {3, 3, 3, 4}, {1, 5, 6, 4}};  // taps past the edge don't count
  // The result is as large as the image, without padding. In the last row just one of the nine
  // filter rows still meets a pixel.
  Layer const far_beyond = {{1, 12, 13, 5}, {9, 9, 5, 33}, {1, 12, 13, 33}},
              strided_beyond = {{1, 9, 9, 40}, {3, 3, 40, 33}, {1, 5, 5, 33}, 2, 2},
              mostly_beyond = {{1, 12, 13, 5}, {3, 3, 5, 33}, {1, 12, 11, 33}, 65536, 1};
  // Groups of 48 don't divide 64 channels: the second one starts at 32 and runs past the end.
  Layer const groups = {{1, 6, 16, 64}, {3, 3, 32, 64}, {1, 4, 14, 64}},
              large_groups = {{1, 6, 16, 64}, {3, 3, 48, 64}, {1, 4, 14, 64}};
  for (Layer const& l :
       {square, strided, beyond, far_beyond, strided_beyond, mostly_beyond, groups, large_groups}) {
    expect_right_everywhere(layer("ConvLayer_valid", l, floats, floats, floats));
    expect_right_everywhere(layer("ConvLayer_valid", l, halves, halves, halves));
    OpCase codes = layer("ConvLayer_valid", l, finer_words, weight_codes, long_sums);
    codes.details.tolerance = 1;
    expect_right_everywhere(codes);
  }
}

// In tall croutons, and in wide ones.
void expect_right_in_all_croutons(OpCase c) {
  expect_right_everywhere(c);
  // Replaces whatever options the caller set, while tolerance and places stay. The case was passed
  // by value, so the caller's copy keeps its own options.
  c.details.options = {{"disable_tall_croutons", "1"}, {"disable_wide_croutons", "0"}};
  expect_right_everywhere(c);
}

// On the matrix unit: every way to choose a kernel, and to store its weights.
TEST(Convolutions, OfCodesAreRightEverywhere) {
  // Except for the last layer, the results have the rows and columns that fit: 15 rows, a filter
  // of 4 and a stride of 2 give 6. In the last one the filter has 4 rows for an image of 3, and
  // the second row and column start outside.
  for (Layer const& l : {Layer{{2, 9, 17, 37}, {3, 3, 37, 40}, {2, 7, 15, 40}},
                         Layer{{1, 9, 17, 70}, {1, 1, 70, 33}, {1, 9, 17, 33}},
                         Layer{{1, 9, 17, 12}, {2, 4, 12, 33}, {1, 8, 14, 33}},
                         Layer{{1, 15, 17, 40}, {3, 3, 40, 33}, {1, 7, 8, 33}, 2, 2},
                         Layer{{1, 15, 17, 40}, {1, 3, 40, 33}, {1, 8, 8, 33}, 2, 2},
                         Layer{{1, 15, 17, 40}, {4, 1, 40, 33}, {1, 6, 9, 33}, 2, 2},
                         Layer{{1, 15, 17, 40}, {1, 1, 40, 33}, {1, 8, 9, 33}, 2, 2},
                         Layer{{1, 15, 17, 3}, {3, 3, 3, 33}, {1, 7, 8, 33}, 2, 2},
                         Layer{{1, 23, 21, 3}, {7, 7, 3, 33}, {1, 9, 8, 33}, 2, 2},
                         Layer{{1, 15, 23, 5}, {3, 3, 5, 33}, {1, 4, 6, 33}, 4, 4},
                         Layer{{1, 15, 23, 40}, {1, 1, 40, 33}, {1, 4, 8, 33}, 4, 3},
                         Layer{{1, 15, 23, 64}, {1, 1, 32, 64}, {1, 5, 23, 64}, 3, 1},
                         // Strides beyond the image; the filter or the result may be so too.
                         Layer{{1, 6, 17, 5}, {3, 3, 5, 33}, {1, 1, 5, 33}, 65536, 3},
                         Layer{{1, 3, 5, 5}, {4, 3, 5, 33}, {1, 2, 2, 33}, 5, 7}}) {
    OpCase bytes_case = layer("ConvLayer_valid", l, finer_bytes, weight_codes, sums);
    bytes_case.details.tolerance = 1;
    expect_right_in_all_croutons(bytes_case);
    OpCase words_case = layer("ConvLayer_valid", l, finer_words, weight_codes, long_sums);
    words_case.details.tolerance = 10;
    expect_right_everywhere(words_case);
  }
}

// Pixels between the strides leave the image, so that the filter needs no weights for them.
TEST(Convolutions, OfOnePixelReadOnlyWhatTheyNeed) {
  // Of 256 pixels, 16 are read: one in four along rows and along columns.
  OpCase const c = layer("ConvLayer_valid", {{1, 16, 16, 64}, {1, 1, 64, 64}, {1, 4, 4, 64}, 4, 4},
                         finer_bytes, weight_codes, sums);
  // This looks at the ops that were chosen and compares no values.
  EXPECT_EQ(std::ranges::count(ops_made(c, Place::alone), "Decimate.tcm"), 1);
}

// Clients may give a dilation all the same.
TEST(Convolutions, OfOnePixelHaveNoGaps) {
  // A filter of one pixel has no second tap for a dilation to move, so the layer can keep a
  // dilation of 1 for the expected values while the operand says 2.
  OpCase c = layer("ConvLayerWithDilation", {{1, 16, 16, 64}, {1, 1, 64, 64}, {1, 8, 8, 64}, 2, 2},
                   finer_bytes, weight_codes, sums);
  c.operands.push_back(constant({1, 1, 1, 2}, integers, {2, 2}));
  // Counted by name: the dilation must not push the layer onto this op.
  EXPECT_EQ(std::ranges::count(ops_made(c, Place::alone), "FloatConvLayer"), 0);
}

// One reader may want the result in another encoding, or only a part of it.
TEST(Convolutions, RunOnceForAllWhoReadThem) {
  coords const size = {1, 8, 8, 64};
  // The second reader is either a clamp with an encoding of its own, or a window on the last 32 of
  // the 64 channels.
  for (bool const clamped : {true, false}) {
    CheckedNetwork n;
    Node const image = n.inputs({{size, finer_bytes, -2, 2}})[0];
    Node const weights = n.constant({{1, 1, 64, 64}, weight_codes, -1, 1});
    Node const bias = n.constant({{1, 1, 1, 64}, floats});
    // Serves as stride and as dilation of the same node.
    uint32_t const ones = n.constant(Node{0, {1, 1, 1, 2}, integers, {1, 1}}).id;
    uint32_t const no_pads = n.constant(Node{0, {1, 1, 2, 2}, integers, {0, 0, 0, 0}}).id;
    // The operands are image, weights, bias, stride, pads, groups and dilation, in this order.
    // There is no operand for a scale, so the expected sum isn't multiplied by one.
    Node const layer =
        n.node("TKA_Conv2d", {image.id, weights.id, bias.id, ones, no_pads, n.client.integer(1), ones}, size,
               sums, [&](coords c) {
                 float sum = bias.at({0, 0, 0, c[3]});
                 for (uint32_t i = 0; i < 64; ++i)
                   sum += image.at({0, c[1], c[2], i}) * weights.at({0, 0, i, c[3]});
                 return sum;
               });
    // Has the steps of `sums` with another zero: 5.0 is code 138 there and 10 here. A clamp that
    // is merged into the layer would leave the other reader without its negative numbers.
    Format const positive = {DType::QUint8, {0.5f, 0}};
    Node const read = clamped ? n.node("TKA_Relu", {layer.id}, size, positive,
                                       [&](coords c) { return std::max(layer.at(c), 0.0f); })
                              : n.window(layer, {}, {0, 0, 0, 32}, {1, 8, 8, 32}, 0);
    n.expect_results({layer, read}, 0.5f);
    // Both the layer and what is read from it are results of the graph, yet one convolution has to
    // serve them.
    EXPECT_EQ(std::ranges::count(ops_of(n.client.graph()), "ConvLayer_valid_s1.opt"), 1);
  }
}

TEST(Convolutions, OfLongRowsAreRightEverywhere) {
  // Gaps widen the reach of a filter: three taps 49 columns apart span 99, which leaves 102
  // positions in 200 columns.
  Layer const dilated = {{2, 1, 310, 5}, {1, 3, 5, 33}, {2, 1, 306, 33}, 1, 1, 1, 2},
              with_large_gaps = {{1, 1, 200, 33}, {1, 3, 33, 5}, {1, 1, 102, 5}, 1, 1, 1, 49};
  for (Layer const& l : {dilated, with_large_gaps, Layer{{2, 1, 130, 5}, {1, 3, 5, 33}, {2, 1, 128, 33}},
                         Layer{{1, 1, 129, 40}, {1, 1, 40, 7}, {1, 1, 129, 7}},
                         Layer{{1, 1, 300, 1}, {1, 70, 1, 5}, {1, 1, 231, 5}},
                         Layer{{1, 3, 100, 8}, {2, 66, 8, 9}, {1, 2, 35, 9}}}) {
    // The last two layers have filters of 70 and 66 columns, longer than the whole image in many
    // other cases here.
    auto const expect_right = [&](Format in, Format out, float tolerance) {
      OpCase c = layer("ConvLayerWithDilation", l, in, weight_codes, out);
      // The op takes the dilation as a sixth operand, behind the five that `layer` made.
      c.operands.push_back(constant({1, 1, 1, 2}, integers, {float(l.dilation_h), float(l.dilation_w)}));
      // Assigns the details as a whole, so the tolerance has to be given here too.
      c.details = {.tolerance = tolerance, .options = {{"disable_tall_croutons", "0"}}};
      expect_right_everywhere(c);
    };
    expect_right(finer_bytes, sums, 1);
    expect_right(finer_words, long_sums, 10);
  }
}

// Filters are [rows, columns, channels, 1], and the last operand is the dilation.
OpCase depthwise(Layer const& l, Format in, Format weights, Format out) {
  // An output channel reads the input channel of its own number, and the weight at {row, column,
  // channel, 0}.
  auto const plain = [=](Nodes const& in, coords c) {
    double sum = in[3].at({0, 0, 0, c[3]});
    for (uint32_t y = 0; y < l.filter[0]; ++y)
      for (uint32_t x = 0; x < l.filter[1]; ++x) {
        coords const at = {c[0], c[1] * l.stride_h + y * l.dilation_h, c[2] * l.stride_w + x * l.dilation_w,
                           c[3]};
        if (at[1] < l.in[1] && at[2] < l.in[2]) sum += in[0].at(at) * in[1].at({y, x, c[3], 0});
      }
    return float(sum * in[4].at({0, 0, 0, c[3]}));
  };
  OpCase all = layer("DepthwiseConvLayerWithDilation", l, in, weights, out);
  all.operands.push_back(constant({1, 1, 1, 2}, integers, {float(l.dilation_h), float(l.dilation_w)}));
  // Has to replace what `layer` put there. That function takes the last extent of a filter for the
  // output channels, which is 1 here, and sums over the input channels.
  all.results[0].plain = plain;
  return all;
}

TEST(Convolutions, DepthwiseOnesAreRightEverywhere) {
  // The reach of a filter counts its gaps: 3 rows with a dilation of 4 span 9, so 15 rows give 7.
  // Where taps go past the edge, 8 rows with a stride of 2 give 4, and the last of them wants rows
  // 6 to 8.
  for (Layer const& l : {Layer{{1, 9, 17, 70}, {3, 3, 70, 1}, {1, 7, 15, 70}},
                         Layer{{2, 15, 17, 40}, {3, 3, 40, 1}, {2, 7, 8, 40}, 2, 2},
                         Layer{{1, 8, 12, 40}, {3, 3, 40, 1}, {1, 4, 6, 40}, 2, 2},  // taps past the edge
                         Layer{{1, 15, 17, 40}, {5, 5, 40, 1}, {1, 6, 7, 40}, 2, 2},
                         Layer{{1, 15, 17, 40}, {4, 3, 40, 1}, {1, 6, 8, 40}, 2, 2},
                         Layer{{1, 16, 17, 40}, {2, 1, 40, 1}, {1, 8, 9, 40}, 2, 2},
                         Layer{{1, 20, 21, 40}, {9, 9, 40, 1}, {1, 6, 7, 40}, 2, 2},
                         Layer{{1, 15, 17, 40}, {3, 3, 40, 1}, {1, 13, 8, 40}, 1, 2},
                         Layer{{1, 1, 99, 40}, {1, 31, 40, 1}, {1, 1, 69, 40}},
                         Layer{{1, 1, 99, 40}, {1, 3, 40, 1}, {1, 1, 19, 40}, 1, 1, 1, 40},
                         Layer{{1, 15, 18, 40}, {3, 3, 40, 1}, {1, 11, 14, 40}, 1, 1, 2, 2},
                         Layer{{1, 15, 17, 40}, {3, 3, 40, 1}, {1, 7, 13, 40}, 1, 1, 4, 2},
                         Layer{{1, 15, 17, 40}, {3, 3, 40, 1}, {1, 7, 9, 40}, 1, 1, 4, 4}}) {
    expect_right_everywhere(depthwise(l, floats, floats, floats));
    OpCase bytes_case = depthwise(l, finer_bytes, weight_codes, sums);
    bytes_case.details.tolerance = 1;
    expect_right_in_all_croutons(bytes_case);
    OpCase words_case = depthwise(l, finer_words, weight_codes, long_sums);
    words_case.details.tolerance = 10;
    expect_right_everywhere(words_case);
  }
}

// Each product and each sum of floats rounds on its own, in the order of filter row, filter column, input. A
// padding follows, which the layer does itself.
TEST(Convolutions, OfFloatsHaveTheBitsOfThePlainLoop) {
  // Starts from the default seed, so each run sees the same numbers.
  std::minstd_rand random;
  auto const numbers = [&](coords size) {
    std::vector<float> all(elements(size));
    // The generator yields numbers below 2^31, which fit int32_t. Shifted and scaled they lie
    // between -1 and 1 and fill the mantissa, so products and sums do have to round.
    for (float& x : all) x = float(int32_t(random()) - 0x40000000) * 0x1p-30f;
    return all;
  };
  struct {
    char const* op;
    Layer layer;
    float most = INFINITY;  // of a clamp behind it
  } const cases[] = {
      {"ConvLayerWithDilation", {{2, 19, 40, 37}, {3, 5, 37, 70}, {2, 17, 36, 70}}, 6},
      {"ConvLayerWithDilation", {{1, 20, 21, 3}, {3, 3, 3, 24}, {1, 9, 10, 24}, 2, 2}},
      {"ConvLayerWithDilation", {{1, 20, 21, 9}, {2, 3, 9, 33}, {1, 16, 9, 33}, 1, 1, 4, 6}},
      {"ConvLayerWithDilation", {{1, 12, 16, 96}, {3, 3, 32, 96}, {1, 10, 14, 96}}},
      {"ConvLayerWithDilation", {{1, 1, 3, 900}, {1, 1, 900, 101}, {1, 1, 3, 101}}},
      {"ConvLayerWithDilation",
       {{1, 7, 20, 1024}, {4, 1, 1024, 33}, {1, 4, 20, 33}}},  // one filter row at a time
      {"DepthwiseConvLayerWithDilation", {{2, 19, 40, 70}, {3, 3, 70, 1}, {2, 17, 38, 70}}, 6},
      {"DepthwiseConvLayerWithDilation", {{1, 19, 40, 37}, {5, 4, 37, 1}, {1, 4, 17, 37}, 2, 2, 3, 2}}};
  for (auto const& [op, l, most] : cases) {
    // The two op names in the table differ in their first letter, which tells how the filter is
    // laid out.
    bool const depthwise = op[0] == 'D';
    coords const channels = {1, 1, 1, l.out[3]};
    std::vector<float> const image = numbers(l.in), weights = numbers(l.filter), bias = numbers(channels),
                             scale = numbers(channels);
    auto const at = [](std::vector<float> const& x, coords size, coords c) {
      // The index of row-major storage. It is computed in size_t from the first factor on, so the
      // product can't wrap at 32 bits.
      return x[((size_t(c[0]) * size[1] + c[1]) * size[2] + c[2]) * size[3] + c[3]];
    };
    // Gets its elements by push_back, so the order in which each_coords goes through the padded
    // size must be that of storage.
    std::vector<float> wanted;
    // One row above, two below and one column on the right, as in `pads` further down.
    coords const padded = {l.out[0], l.out[1] + 3, l.out[2] + 1, l.out[3]};
    kernels::each_coords(padded, [&](coords c) {
      // Shifts the row into the unpadded result. Row 0 wraps to 2^32 - 1 and so counts as outside,
      // like the rows below and the column on the right; these are 0.
      if (--c[1] >= l.out[1] || c[2] >= l.out[2]) return wanted.push_back(0);
      // A float on purpose: with a double, or with the bias added last, the bits would differ from
      // those of the layer.
      float sum = bias[c[3]];
      // Chooses the first input channel: its own for a depthwise layer, that of its group of 32
      // where the filter has fewer channels than the image, and else 0.
      uint32_t const first = depthwise ? c[3] : l.filter[2] < l.in[3] ? c[3] / 32 * 32 : 0;
      for (uint32_t y = 0; y < l.filter[0]; ++y)
        for (uint32_t x = 0; x < l.filter[1]; ++x)
          for (uint32_t i = 0; i < (depthwise ? 1 : l.filter[2]); ++i)
            sum += at(image, l.in,
                      {c[0], c[1] * l.stride_h + y * l.dilation_h, c[2] * l.stride_w + x * l.dilation_w,
                       first + i}) *
                   at(weights, l.filter, depthwise ? coords{y, x, c[3], 0} : coords{y, x, i, c[3]});
      sum *= scale[c[3]];
      // Infinity stands for no clamp at all. Clamping to it would still cut off the negative
      // numbers.
      wanted.push_back(most == INFINITY ? sum : std::clamp(sum, 0.0f, most));
    });

    Client n;
    auto const constant = [&](coords size, std::vector<float> const& x) {
      return n.constant(Client::def(size, DType::Float32), x);
    };
    uint32_t const dilation =
        n.constant(Client::def({1, 1, 1, 2}, DType::Int32), std::vector{l.dilation_h, l.dilation_w});
    uint32_t const in = n.input(l.in, DType::Float32);
    uint32_t x = n.node(op,
                        {in, constant(l.filter, weights), n.shape({1, l.stride_h, l.stride_w, 1}),
                         constant(channels, bias), constant(channels, scale), dilation},
                        l.out, DType::Float32);
    // The same condition as for the expected numbers, so both sides have the clamp or neither has
    // it.
    if (most != INFINITY)
      x = n.node("TKA_ReluMinMax", {x, n.scalar(0), n.scalar(most)}, l.out, DType::Float32);
    uint32_t const pads =
        n.constant(Client::def({1, 1, 4, 2}, DType::Int32), std::vector{0, 0, 1, 2, 0, 1, 0, 0});
    n.output({n.node("TKA_Pad", {x, n.integer(0), pads, n.scalar(0)}, padded, DType::Float32)});
    // Comparing bytes tells +0 from -0 and accepts no rounding error.
    EXPECT_TRUE(n.run({bytes_of(image)})[0] == bytes_of(wanted))
        << op << " of " << testing::PrintToString(l.in) << " by " << testing::PrintToString(l.filter);
  }
}

// Of which each has `of_group` input channels, and a pixel of padding around it.
OpCase grouped(coords in, uint32_t of_group, uint32_t outputs, uint32_t stride, bool own_scales) {
  // The channels must be a multiple of `of_group`, and the outputs a multiple of the groups; the
  // divisions here would otherwise drop a rest.
  uint32_t const groups = in[3] / of_group;
  // The step of a product: that of the image times 1/64 for the weights.
  float const bias_step = finer_bytes.codes.scale / 64;
  auto const plain = [=](Nodes const& operands, coords c) {
    // With scales of their own, biases are plain integers that count in steps of a product.
    // Without them the encoding of the operand contains that step already.
    double sum = operands[2].at({0, 0, 0, c[3]}) * (own_scales ? bias_step : 1);
    for (uint32_t y = 0; y < 3; ++y)
      for (uint32_t x = 0; x < 3; ++x)
        for (uint32_t i = 0; i < of_group; ++i) {
          // Subtracting the padding wraps to a huge number above and to the left of the image,
          // which the test below rejects like a tap behind its end. For 12 channels in groups of 4
          // with 6 outputs, output 3 belongs to group 1 and reads channels 4 to 7.
          coords const at = {c[0], c[1] * stride + y - 1, c[2] * stride + x - 1,
                             c[3] / (outputs / groups) * of_group + i};
          if (at[1] < in[1] && at[2] < in[2]) sum += operands[0].at(at) * operands[1].at({y, x, i, c[3]});
        }
    // Multiplying by 64 takes the step of the weights out again, because the scale operand takes
    // its place: a scale of 1/64 leaves the sum as it is.
    return float(own_scales ? sum * operands[7].at({0, 0, 0, c[3]}) * 64 : sum);
  };
  auto const numbers = [](coords size, std::vector<float> const& all) {
    return constant(size, integers, all);
  };
  float const step = float(stride);
  Operand const bias = own_scales ? constant({1, 1, 1, outputs}, integers, -2000, 2000)
                                  : constant({1, 1, 1, outputs}, {DType::QInt32, {bias_step, 0}}, -4, 4);
  // A pixel of padding around a filter of 3 gives (in - 1) / stride + 1: 9 rows become 9, or 5
  // with a stride of 2.
  OpCase c = {own_scales ? "TKA_Conv2d_w_scale" : "TKA_Conv2d",
              {data(in, finer_bytes, -2, 2),
               constant({3, 3, of_group, outputs},
                        own_scales ? Format{DType::QInt8, {1 / 64.0f, 0}} : weight_codes, -1, 1),
               bias, numbers({1, 1, 1, 2}, {step, step}), numbers({1, 1, 2, 2}, {1, 1, 1, 1}),
               integer(int32_t(groups)), numbers({1, 1, 1, 2}, {1, 1})},
              {{{in[0], (in[1] - 1) / stride + 1, (in[2] - 1) / stride + 1, outputs}, sums, plain}},
              {.tolerance = 1}};
  if (own_scales) {
    std::vector<float> scales(outputs, 1 / 64.0f);
    // Odd outputs get a quarter of the scale, so a layer that used one scale for the whole result
    // would fail.
    for (uint32_t o = 1; o < outputs; o += 2) scales[o] /= 4;
    // Becomes operand 7, where the expected values look it up.
    c.operands.push_back(constant({1, 1, 1, outputs}, floats, scales));
  }
  return c;
}

// Whatever their number, groups become as few layers as they can: one, where each has a single channel.
TEST(Convolutions, OfGroupsAreRightEverywhere) {
  struct {
    // The last number is how many convolutions may be left: 16 groups of 4 channels become 2
    // layers, and 3 groups of 4 stay 3.
    uint32_t channels, of_group, outputs, layers;
  } const cases[] = {{37, 1, 37, 1}, {64, 4, 64, 2}, {12, 4, 6, 3}};
  for (auto const& [channels, of_group, outputs, layers] : cases)
    for (bool const own_scales : {false, true}) {
      for (uint32_t const stride : {1, 2})
        expect_right_everywhere(grouped({1, 9, 11, channels}, of_group, outputs, stride, own_scales));
      std::vector<std::string> const ops =
          ops_made(grouped({1, 8, 8, channels}, of_group, outputs, 1, own_scales), Place::alone);
      // Goes by the beginning of the name, as the rest of it depends on the kernel that was
      // chosen.
      EXPECT_EQ(
          std::ranges::count_if(ops, [](std::string const& op) { return op.starts_with("ConvLayer_valid"); }),
          layers);
    }
}

// None of these weights is 0.0, with which filters are filled up.
TEST(Convolutions, OfWeightsWithoutAZero) {
  // With steps of 1/64 the smallest weight is 1.0 for the zero at -64, and 4.6875 for the one at
  // -300. Filling up with any code would therefore add to the sums.
  for (int32_t const zero : {-64, -300}) {
    Format const above = {DType::QUint8, {0x1p-6f, zero}};
    OpCase full = grouped({1, 9, 11, 12}, 12, 33, 1, false);
    full.operands[1] = constant({3, 3, 12, 33}, above, 1, 9);
    full.details.tolerance = 3;  // they get a range around 0, with longer steps
    expect_right_everywhere(full);
    // A stride, neither stride nor gaps, and gaps: ways for a depthwise layer to walk over the
    // image.
    for (Layer const& l : {Layer{{1, 15, 17, 40}, {3, 3, 40, 1}, {1, 7, 8, 40}, 2, 2},
                           Layer{{1, 15, 17, 40}, {3, 3, 40, 1}, {1, 13, 15, 40}},
                           Layer{{1, 15, 17, 40}, {3, 3, 40, 1}, {1, 11, 13, 40}, 1, 1, 2, 2}}) {
      OpCase own = depthwise(l, finer_bytes, above, sums);
      own.operands[1] = constant(l.filter, above, 1, 9);
      own.details.tolerance = 1;
      expect_right_everywhere(own);
    }
  }
  // The vector unit takes them as they are.
  OpCase of_words = grouped({1, 9, 11, 12}, 1, 12, 1, false);
  of_words.operands[0].node.format = finer_words;
  // Zero at -29 puts the smallest weight at 29/64, again above 0.
  of_words.operands[1] = constant({3, 3, 1, 12}, {DType::QUint8, {0x1p-6f, -29}}, 0.5f, 4);
  of_words.results[0].format = long_sums;
  expect_right_everywhere(of_words);
}

// None of these pixels is 0.0, which lies around an image.
TEST(Convolutions, OfImagesWithoutAZero) {
  // The smallest pixel is 1.0 in both formats: 64 steps of 1/64, or 8192 steps of 1/8192. The
  // padding that `grouped` declares counts as 0.0, for which these formats have no code.
  for (auto const& [in, out, tolerance] : {std::tuple(Format{DType::QUint8, {0x1p-6f, -64}}, sums, 1),
                                           {{DType::QUInt16, {0x1p-13f, -8192}}, long_sums, 10}})
    for (uint32_t const of_group : {1, 12}) {
      OpCase c = grouped({1, 9, 11, 12}, of_group, 12, 1, false);
      c.operands[0].node.format = in;
      c.results[0].format = out;
      c.details.tolerance = float(tolerance);
      std::erase(c.details.places, Place::behind_pad);
      expect_right_everywhere(c);
    }
}

// The matrix unit is slower, and less exact: it takes words only where the sums have no room for the bias.
TEST(Convolutions, OfWordsStayOnTheVectorUnit) {
  for (bool const has_room : {true, false}) {
    OpCase c = grouped({1, 8, 8, 37}, 1, 37, 1, true);
    c.operands[0].node.format = finer_words;
    c.results[0].format = long_sums;
    // Leaves about 147 million below 2^31 for the products.
    if (!has_room) c.operands[2] = constant({1, 1, 1, 37}, integers, 2e9f, 2e9f);
    // The bias alone makes the difference between the two ops; the shapes and formats are the
    // same.
    std::string const unit = has_room ? "DepthwiseConv3x3Layer_valid.opt" : "ConvLayer_valid_s1.opt";
    EXPECT_EQ(std::ranges::count(ops_made(c, Place::alone), unit), 1);
  }
}

// The matrix unit would round these weights. Rules can only see the first bias; a large second one leaves
// sums no room for products.
TEST(Convolutions, OfWordsTakeABiasThatAnotherNodeMakes) {
  constexpr float step = 1 / 65535.0f;
  // In the first case just the pixel in the middle counts, with a weight of 1: code 65535 in steps
  // four times as long is 16383.75, hence 16384. In the second, both outputs exceed the largest
  // code. The second one also exceeds 32 signed bits, and would turn negative if it wrapped.
  for (auto const& [bias, around, result] : {std::tuple(0, 0, 16384), {INT32_MAX, 65535, 65535}}) {
    Client n;
    std::vector<uint16_t> image(18, uint16_t(around));
    std::vector<uint8_t> weights(18, 255);
    // Elements 8 and 9 are the two channels of the middle pixel, in the image as in the weights.
    image[8] = image[9] = 65535, weights[8] = weights[9] = 1;
    OutputDef const column = Client::def({1, 1, 2, 1}, DType::QInt32, {step, 0});
    // The bias passes through a reshape, from two columns to two channels, so that the layer finds
    // a node there in place of a constant.
    uint32_t const x = n.input({1, 3, 3, 2}, DType::QUInt16, {step, 0}),
                   filter = n.constant(Client::def({3, 3, 1, 2}, DType::QUint8, {1, 0}), weights),
                   made = n.node("TKA_Reshape", {n.constant(column, std::vector{0, bias})}, {1, 1, 1, 2},
                                 DType::QInt32, {step, 0}),
                   ones = n.constant(Client::def({1, 1, 1, 2}, DType::Int32), std::vector{1, 1}),
                   no_pads = n.constant(Client::def({1, 1, 2, 2}, DType::Int32), std::vector<int32_t>(4));
    n.output({n.node("TKA_Conv2d", {x, filter, made, ones, no_pads, n.integer(2), ones}, {1, 1, 1, 2},
                     DType::QUInt16, {4 * step, 0})});
    EXPECT_EQ(n.run({bytes_of(image)})[0], bytes_of(std::vector<uint16_t>(2, uint16_t(result))));
  }
}

// What multiplies the bias is the scale alone.
TEST(Convolutions, OfFloatsWithoutAStep) {
  // A step of 0 means nothing for floats, but a bias multiplied by it would vanish: the sum must
  // be 1 * 1 + 5 = 6.
  Format const no_step = {DType::Float32, {0, 0}};
  coords const one = {1, 1, 1, 1};
  Operand const ones = constant({1, 1, 1, 2}, integers, 1, 1),
                nothing = constant({1, 1, 2, 2}, integers, 0, 0);
  auto const sum = [](Nodes const& in, coords) { return in[0].at({}) * in[1].at({}) + in[2].at({}); };
  expect_right_everywhere(
      {"TKA_Conv2d_w_scale",
       {data(one, no_step, 1, 1), constant(one, {DType::QInt8, {1, 0}}, 1, 1), constant(one, integers, 5, 5),
        ones, nothing, integer(1), ones, constant(one, floats, 1, 1)},
       {{one, no_step, sum}}});
}

// A result may be declared smaller than the layer could make it: it has the first rows, columns and channels.
TEST(Convolutions, MakeOnlyWhatIsDeclared) {
  auto const expect_first = [](OpCase c, coords size) {
    // Changes the declared size alone. The functions for the expected values take coordinates, so
    // they go on giving the numbers of the larger result.
    c.results[0].size = size;
    expect_right_everywhere(c);
  };
  // Two groups or one. With two, each has 35 of the 70 outputs, so the declared 37 end two outputs
  // into the second group.
  for (uint32_t const of_group : {6, 12}) {
    for (bool const own_scales : {false, true})
      expect_first(grouped({1, 9, 11, 12}, of_group, 70, 1, own_scales), {1, 8, 10, 37});
    OpCase of_floats = grouped({1, 9, 11, 12}, of_group, 70, 1, false);
    // Image, weights and bias become floats; stride, pads and groups remain integers.
    for (size_t const i : {0, 1, 2}) of_floats.operands[i].node.format = floats;
    of_floats.results[0].format = floats;
    expect_first(of_floats, {1, 8, 10, 37});
  }
  // A stride of 1 could make 12 rows and columns from 14, and a stride of 2 makes 6. The four
  // sizes then leave out a batch, rows, a column and channels in turn.
  for (uint32_t const stride : {1, 2})
    for (auto const& [in, out, tolerance] : {std::tuple(finer_bytes, sums, 1), {finer_words, long_sums, 10}})
      for (coords const fewer : {coords{1, 6, 6, 40}, {2, 4, 6, 40}, {2, 6, 5, 40}, {2, 6, 6, 33}}) {
        OpCase c =
            depthwise({{2, 14, 14, 40}, {3, 3, 40, 1}, {2, 6, 6, 40}, stride, stride}, in, weight_codes, out);
        c.details.tolerance = float(tolerance);
        expect_first(c, fewer);
      }
}

// Images that have to be cut along every axis, and some that can't move into VTCM with what is made of them.
TEST(Convolutions, WithLittleRoom) {
  // Overwrites the details, including a tolerance that was set before, so the tolerance is a
  // parameter.
  auto const in_one_megabyte = [](OpCase c, float tolerance) {
    c.details = {
        .tolerance = tolerance, .options = {{"vtcm_mb", "1"}}, .places = {Place::alone, Place::behind_pad}};
    expect_right_everywhere(c);
  };
  // Words take two bytes. Filled up to blocks of 8 rows, 8 columns and 32 channels, 17 by 130 by
  // 230 of them are 1671168 bytes, and the other two images also take more than the megabyte.
  for (Layer const& l : {Layer{{1, 17, 130, 230}, {1, 3, 230, 4}, {1, 9, 64, 4}, 2, 2},
                         Layer{{1, 19, 259, 128}, {3, 3, 128, 4}, {1, 9, 129, 4}, 2, 2},
                         Layer{{1, 10, 250, 200}, {3, 3, 200, 4}, {1, 8, 248, 4}}})
    in_one_megabyte(layer("ConvLayer_valid", l, finer_words, weight_codes, long_sums), 24);
  in_one_megabyte(layer("ConvLayer_valid", {{1, 4, 278, 154}, {3, 3, 154, 4}, {1, 1, 69, 4}, 4, 4},
                        finer_bytes, weight_codes, sums),
                  1);
  in_one_megabyte(depthwise({{1, 21, 260, 90}, {5, 5, 90, 1}, {1, 9, 128, 90}, 2, 2}, finer_words,
                            weight_codes, long_sums),
                  24);
  // A band that fits, but not beside its result; one of which only columns fit; weights that leave no room.
  in_one_megabyte(layer("ConvLayer_valid", {{1, 1, 1453, 35}, {1, 1, 35, 4}, {1, 1, 1453, 4}}, finer_bytes,
                        weight_codes, sums),
                  1);
  in_one_megabyte(
      depthwise({{1, 13, 1699, 7}, {3, 3, 7, 1}, {1, 6, 849, 7}, 2, 2}, finer_words, weight_codes, long_sums),
      24);
  in_one_megabyte(layer("ConvLayer_valid", {{1, 4, 6, 3600}, {3, 3, 3600, 5}, {1, 2, 4, 5}}, finer_bytes,
                        weight_codes, sums),
                  1);
  in_one_megabyte(depthwise({{1, 17, 260, 170}, {3, 3, 170, 1}, {1, 11, 254, 170}, 1, 1, 3, 3}, finer_words,
                            weight_codes, long_sums),
                  24);

  // 424 channels are 8 groups of 53, which have 4 outputs each.
  OpCase constant_image = grouped({3, 14, 29, 424}, 53, 32, 1, false);  // which is moved as a whole
  constant_image.details = {.tolerance = 1, .options = {{"vtcm_mb", "1"}}, .places = {Place::folded}};
  expect_right_everywhere(constant_image);
}

// Trained networks have channels that hardly count.
TEST(Convolutions, OfChannelsWithTinyScales) {
  // Works on its own copy of the case. Operand 4 is the scale in the cases of `layer` and
  // `depthwise` alike; an op with another order of operands would need another index.
  auto const with_tiny_scales = [](OpCase c) {
    Operand& scale = c.operands[4];
    scale.node.values = std::vector<float>(scale.node.size[3], 0.5f);
    // 256 times smaller than its neighbours, so channels of one block need very different shifts.
    // The next one is so small that nothing of the sum is left in the result.
    scale.node.values[3] = 0x1p-9f;
    scale.node.values[5] = 1e-9f;
    return c;
  };
  for (uint32_t const stride : {1, 2}) {
    // 14 rows and 16 columns give 12 and 14 with a stride of 1, and 6 and 7 with a stride of 2, so
    // a plain division is right for both.
    coords const out = {1, 12 / stride, 14 / stride, 40};
    Layer const full = {{1, 14, 16, 20}, {3, 3, 20, 40}, out, stride, stride},
                own = {{1, 14, 16, 40}, {3, 3, 40, 1}, out, stride, stride};
    for (auto const& [in, sum, tolerance] :
         {std::tuple(finer_bytes, sums, 1), {finer_words, long_sums, 24}}) {
      for (OpCase c :
           {layer("ConvLayer_valid", full, in, weight_codes, sum), depthwise(own, in, weight_codes, sum)}) {
        c.details.tolerance = float(tolerance);
        expect_right_everywhere(with_tiny_scales(c));
      }
    }
  }
}

// In some, only the bias is left, which takes most of 32 bits. Or it lies far beyond the result.
TEST(Convolutions, OfChannelsWithLargeBiases) {
  // A bias of 1e6 times 2^-10 is 976.5625, or code 62500 in steps of 1/64; with the zero at -30000
  // it is code 32500. The third bias lies far above the largest sum and must end at code 255.
  struct {
    Format in, out;
    float bias, scale;
  } const cases[] = {{finer_words, {DType::QUInt16, {1 / 64.0f, 0}}, 1e6f, 0x1p-10f},
                     {finer_words, {DType::QUInt16, {1 / 64.0f, -30000}}, 1e6f, 0x1p-10f},
                     {finer_bytes, sums, 1e9f, 0.5f}};
  for (auto const& [in, out, bias, scale] : cases)
    for (uint32_t const stride : {1, 2}) {
      OpCase c =
          depthwise({{1, 14, 14, 40}, {3, 3, 40, 1}, {1, 6, 6, 40}, stride, stride}, in, weight_codes, out);
      c.operands[3] = constant({1, 1, 1, 40}, floats, bias, bias);
      c.operands[4] = constant({1, 1, 1, 40}, floats, scale, scale);
      c.details.tolerance = 1;
      expect_right_everywhere(c);
    }
  // Weights far from 0 take room in sums, but hardly any where the image has bytes.
  Format const far = {DType::QUint8, {0x1p-6f, -250}};
  OpCase c = depthwise({{1, 14, 14, 40}, {7, 7, 40, 1}, {1, 4, 4, 40}, 2, 2}, finer_bytes, far, sums);
  c.operands[1] = constant({7, 7, 40, 1}, far, 7.8f, 7.8f);
  // Times 2^-14 this is about 48.8, well within the codes of `sums`, so a sum that overflowed
  // would be seen and not hidden by the end of the range.
  c.operands[3] = constant({1, 1, 1, 40}, floats, 8e5f, 8e5f);
  c.operands[4] = constant({1, 1, 1, 40}, floats, 0x1p-14f, 0x1p-14f);
  expect_right_everywhere(c);
}

// All channels count alike but one, whose real numbers are all about 0, wherever the code of that lies.
TEST(Convolutions, OfOneDeadChannelBesideWeightsThatAddUp) {
  // The zero lies at an end of the codes or, for words, also inside them. With steps of 16 and the
  // zero at 0, bytes reach from 0 to 4080; with the zero at 255, from -4080 to 0.
  for (auto const& [in, zeros, step] : {std::tuple(finer_bytes, std::array{0, 255}, 16.0f),
                                        {finer_words, std::array{10000, 65535}, 1 / 8.0f}})
    for (int32_t const zero : zeros) {
      Format const out = {in.type, {step, zero}};
      for (OpCase c :
           {layer("ConvLayer_valid", {{1, 1, 2, 1500}, {1, 1, 1500, 40}, {1, 1, 2, 40}}, in, weight_codes,
                  out),
            depthwise({{1, 5, 5, 300}, {3, 3, 300, 1}, {1, 2, 2, 300}, 2, 2}, in, weight_codes, out)}) {
        Operand &weights = c.operands[1], &scale = c.operands[4];
        // Weights of one sign don't cancel out, so the sums of their codes get large: 1500 of them
        // add up for an output of the first layer.
        weights.low = zero == 0 ? 1 : -1.98f, weights.high = zero == 0 ? 1.98f : -1;
        scale.node.values = std::vector<float>(scale.node.size[3], 1);
        // Channel 7 has to come out as the code of zero, however large its sum was before scaling.
        scale.node.values[7] = 1e-9f;
        c.details.tolerance = in.type == DType::QUInt16 ? 4 : 1;
        expect_right_everywhere(c);
      }
    }
}

// The clamp may end within the codes, or beyond them.
TEST(Convolutions, WithAnActivationOfTheirOwn) {
  Layer const l = {{1, 9, 11, 16}, {3, 3, 16, 33}, {1, 7, 9, 33}};
  // 6 is the last code of the first format. The second ends at 255/1024, long before the clamp.
  // The third reaches from -6.25 to about 9.7, so both 0 and 6 lie inside. Of the words, the first
  // ends at 6 again and the second contains both limits.
  for (Format const& out : {Format{DType::QUint8, {6 / 255.0f, 0}},
                            {DType::QUint8, {0x1p-10f, 0}},
                            {DType::QUint8, {0x1p-4f, 100}},
                            {DType::QUInt16, {6 / 65535.0f, 0}},
                            {DType::QUInt16, {0x1p-12f, 9000}}})
    for (auto const& [name, most] :
         {std::pair("ConvLayer_valid_relu", INFINITY), {"ConvLayer_valid_relu6", 6}}) {
      OpCase c = layer(name, l, out.type == DType::QUint8 ? finer_bytes : finer_words, weight_codes, out);
      // Clamps the real number before it is encoded. An upper limit of infinity leaves the lower
      // one in force.
      c.results[0].plain = [=](Nodes const& in, coords at) {
        return std::clamp(plain(l)(in, at), 0.0f, float(most));
      };
      c.details.tolerance = out.type == DType::QUint8 ? 2 : 48;  // long sums count in steps of 2^8
      expect_right_everywhere(c);
    }
}

// The scales and biases of the matrix unit: for each 32 outputs their scales of 2^-shift, then what turns
// sums of codes into codes.
std::vector<float> constants_of(Layer const& l, std::vector<float> const& weights, Format in,
                                int32_t zero_out, int shift) {
  uint32_t const outputs = l.filter[3];
  // Rounds up to whole groups: 33 outputs need two groups of 32 scales and 32 biases, 128 numbers.
  // Places without an output stay 0.
  std::vector<float> all((outputs + 31) / 32 * 64);
  for (uint32_t o = 0; o < outputs; ++o) {
    // The zero of the result is added before the shift, so it is shifted up first to come out
    // unchanged.
    int64_t sum = int64_t(zero_out) << shift;
    // A sum of (code - zero) * weight is the sum of code * weight less zero times the sum of
    // weights. That second part is known in advance and goes into the bias. Outputs are the last
    // axis of a filter, hence steps of `outputs`.
    for (size_t i = o; i < weights.size(); i += outputs) sum -= in.codes.offset * int64_t(weights[i] * 64);
    // Output 33 has its scale at 65 and its bias 32 places on, at 97.
    float* const group = &all[o / 32 * 64 + o % 32];
    // Stays below 2^24, so a float holds this integer exactly.
    group[0] = float(1 << 22 | (24 - shift) << 10);
    // Sums for words count in steps of 2^8, and so must their bias.
    group[32] = float(in.type == DType::QUInt16 ? sum >> 8 : sum);
  }
  return all;
}

// Operands: image, weights, stride, scales and biases. An image is padded in front by `before` pixels.
OpCase fast(std::string const& op, Layer const& l, Format in, uint32_t before = 0) {
  // The op's name decides how results are formed: with a second set of constants, or from two
  // halves of the outputs.
  bool const long_codes = in.type == DType::QUInt16, twice = op.starts_with("ConvLayer_fastP"),
             halves = op.ends_with("_16");
  Format const out = long_codes ? long_sums : sums;
  std::vector<float> weights(elements(l.filter));
  // Whole multiples of 1/64 between -0.25 and 0.25, so that `constants_of` gets the exact codes
  // back when it multiplies by 64.
  for (size_t i = 0; i < weights.size(); ++i) weights[i] = float(i * 7 % 33) / 64 - 0.25f;

  auto const constants = [&](int shift) {
    std::vector<float> const all =
        constants_of(l, weights, in, halves ? out.codes.offset / 2 : out.codes.offset, shift);
    return constant({1, 1, 1, uint32_t(all.size())}, integers, all);
  };
  int const shift = long_codes ? 11 : 8;
  OpCase c = {op,
              {data(l.in, in, -2, 2), constant(l.filter, {DType::QInt8, {1 / 64.0f, 0}}, weights),
               shape({1, l.stride_h, l.stride_w, 1}), constants(shift)},
              {}};
  // One shift less is twice the scale. Together with the first set that makes three times the sum,
  // which the expected values ask for below.
  if (twice) c.operands.push_back(constants(shift - 1));

  auto const sum = [=](Nodes const& in, coords c) {
    double sum = 0;
    for (uint32_t y = 0; y < l.filter[0]; ++y)
      for (uint32_t x = 0; x < l.filter[1]; ++x)
        for (uint32_t i = 0; i < l.in[3]; ++i) {
          // In front of the image the subtraction wraps, and the bounds below leave the tap out.
          coords const at = {c[0], c[1] * l.stride_h + y - before, c[2] * l.stride_w + x - before, i};
          if (at[1] < l.in[1] && at[2] < l.in[2]) sum += in[0].at(at) * in[1].at({y, x, i, c[3]});
        }
    return float(sum);
  };
  c.results = {{l.out, out, [=](Nodes const& in, coords c) {
                  // The filter has 32 outputs and the result 16: output c is added to output c +
                  // 16.
                  if (halves) return sum(in, c) + sum(in, {c[0], c[1], c[2], c[3] + 16});
                  return twice ? 3 * sum(in, c) : sum(in, c);
                }}};
  c.details.tolerance = twice || halves ? 2 : 1;
  return c;
}

TEST(Convolutions, WithPreparedConstantsAreRightEverywhere) {
  for (Format const& in : {finer_bytes, finer_words}) {
    for (Layer const& l : {Layer{{2, 11, 17, 37}, {3, 3, 37, 40}, {2, 9, 15, 40}},
                           Layer{{1, 9, 17, 12}, {2, 6, 12, 33}, {1, 8, 12, 33}},
                           Layer{{1, 15, 17, 40}, {3, 3, 40, 33}, {1, 7, 8, 33}, 2, 2},
                           Layer{{1, 15, 17, 40}, {1, 3, 40, 33}, {1, 8, 8, 33}, 2, 2},
                           Layer{{1, 15, 17, 40}, {3, 1, 40, 33}, {1, 7, 9, 33}, 2, 2},
                           Layer{{1, 15, 17, 40}, {1, 1, 40, 33}, {1, 8, 9, 33}, 2, 2},
                           Layer{{1, 10, 17, 3}, {3, 3, 3, 33}, {1, 8, 15, 33}},
                           Layer{{1, 23, 21, 3}, {7, 7, 3, 33}, {1, 9, 8, 33}, 2, 2}})
      expect_right_in_all_croutons(fast("ConvLayer_fast", l, in));
    // A pixel in front, and as many behind, keep 9 by 17 pixels through a filter of 3. One pixel
    // alone needs no padding, so the next case leaves `before` at 0.
    expect_right_everywhere(
        fast("ConvLayer_fast_same", {{1, 9, 17, 12}, {3, 3, 12, 33}, {1, 9, 17, 33}}, in, 1));
    expect_right_everywhere(
        fast("ConvLayer_fast_same", {{1, 9, 17, 12}, {1, 1, 12, 33}, {1, 9, 17, 33}}, in));
  }
  // In the first layer the image is what exceeds the megabyte, in the second the weights: 3 * 3 *
  // 512 * 300 are 1382400 bytes.
  for (Layer const& l : {Layer{{1, 10, 250, 200}, {3, 3, 200, 4}, {1, 8, 248, 4}},
                         Layer{{1, 3, 3, 512}, {3, 3, 512, 300}, {1, 1, 1, 300}}}) {
    OpCase with_little_room = fast("ConvLayer_fast", l, finer_words);
    with_little_room.details = {.tolerance = 24, .options = {{"vtcm_mb", "1"}}, .places = {Place::alone}};
    expect_right_everywhere(with_little_room);
  }
  for (Layer const& l : {Layer{{2, 11, 17, 37}, {3, 3, 37, 32}, {2, 9, 15, 32}},
                         Layer{{1, 19, 17, 3}, {3, 3, 3, 32}, {1, 9, 8, 32}, 2, 2}}) {
    expect_right_everywhere(fast("ConvLayer_fastP", l, finer_bytes));
    Layer half = l;
    // The filter keeps its 32 outputs, since the op adds them in pairs.
    half.out[3] = 16;
    expect_right_everywhere(fast("ConvLayer_fast_16", half, finer_bytes));
  }
  expect_right_everywhere(
      fast("ConvLayer_fast_16", {{1, 1, 70, 37}, {1, 3, 37, 32}, {1, 1, 68, 16}}, finer_bytes));
}

// An image of two joined ones, with three channels each, is gathered from both. Its padding may be any
// number.
TEST(Convolutions, OfPairsOfImages) {
  for (coords const filter : {coords{3, 3, 6, 33}, coords{7, 7, 6, 33}, coords{5, 4, 6, 33}})
    for (float const pad : {0.0f, 1.0f}) {
      CheckedNetwork n;
      CheckedNetwork::Input const wanted = {{1, 14, 19, 3}, finer_words, -1, 1};
      std::vector<Node> const in = n.inputs({wanted, wanted});
      // The join has 14 rows, 19 columns and 6 channels. One row goes in front and two behind, two
      // columns in front and one behind, which makes 17 by 22.
      Node const image = n.window(n.join(3, in[0], in[1]), {0, 1, 2, 0}, {}, {1, 17, 22, 6}, pad);
      Layer const l = {image.size, filter, {1, (17 - filter[0]) / 2 + 1, (22 - filter[1]) / 2 + 1, 33}, 2, 2};
      Node const weights = n.constant({filter, weight_codes, -1, 1});
      Node const bias = n.constant({{1, 1, 1, 33}, floats, -4, 4}),
                 scale = n.constant({{1, 1, 1, 33}, floats, 0.25f, 1});
      // An empty node holds the place of the stride, because `plain` looks for bias and scale at 3
      // and 4.
      Nodes const operands = {image, weights, {}, bias, scale};
      Node result =
          n.node("ConvLayer_valid",
                 {image.id, weights.id, n.client.shape({1, l.stride_h, l.stride_w, 1}), bias.id, scale.id},
                 l.out, long_sums, [&](coords c) { return plain(l)(operands, c); });
      result.tolerance = 10;
      n.expect_results({result});
    }
}

// A stored graph may pair any tensors.
TEST(Convolutions, RefuseScalesWithoutElements) {
  Ops t;
  auto& in = t.make<cls::QUint8Crouton_TCM>({1, 8, 8, 32});
  auto& weights = t.make<cls::SWeights_TCM>({1, 1, 32, 32});
  // The last extent is right for 32 outputs, but the batch of 0 leaves no element to read. A check
  // of the depth alone would let it pass.
  auto& scales = t.make<cls::Int32_TCM>({0, 1, 1, 64});
  OpPtr const conv = t.make_op("ConvLayer_valid_s1.opt", {&in, &weights, &scales}, {t.like(in)});
  ASSERT_TRUE(conv);
  // The op can be made; running it is what has to fail.
  EXPECT_NE(t.run(*conv), 0);
}

// In the first one the last tap lies 2^64 pixels behind one inside. Nothing may be read or written.
TEST(Convolutions, RefuseGapsThatReachBeyondTheImage) {
  Ops t;
  // Made from a definition alone and not by `t.make`, as the result of the first layer has more
  // than four billion rows.
  auto const described = [&](coords size) {
    return pelk::tensor_kind<cls::PlainFloat>.make(Ops::def(size, DType::Float32), t.graph);
  };
  auto& dilation = t.make<cls::Int32>({1, 1, 1, 2});
  int32_t* const gaps = static_cast<int32_t*>(dilation.raw_data());
  // In the first layer the last tap is at row 4292870144 * 4294967295 + 8388612 * 2^30, which is
  // 2^64 + 2097152. Cut to 64 bits that is the last row of the image. In the second the last tap
  // is at column 1 + 2 * 2 = 5, one past the end.
  for (Layer const& l :
       {Layer{{1, 2097153, 1, 1}, {8388613, 1, 1, 1}, {1, 4292870145, 1, 1}, 4294967295, 1, 1 << 30, 1},
        Layer{{1, 1, 5, 1}, {1, 3, 1, 1}, {1, 1, 2, 1}, 1, 1, 1, 2}})
    for (bool const pads : {false, true}) {
      auto const image = described(l.in), weights = described(l.filter);
      // The dilation tensor is shared by the four rounds, so it is written before each op is made
      // and run.
      gaps[0] = int32_t(l.dilation_h), gaps[1] = int32_t(l.dilation_w);
      std::vector<Tensor const*> operands = {
          image.get(), weights.get(), t.shape({1, l.stride_h, l.stride_w, 1}),
          t.scalar(0), t.scalar(1),   &dilation};
      // The op that pads takes two more operands, for what lies in front and for the padded size.
      if (pads) operands.insert(operands.end(), {t.shape({}), t.shape(l.out)});
      OutputDef const out = Ops::def(l.out, DType::QUint8, {1, 0});
      OpPtr const op =
          pelk::op_factory_generate({t.graph, 1, operands, {&out}},
                                    pelk::make_opname(pads ? "FloatConvLayer" : "ConvLayer_valid.dilated"));
      ASSERT_TRUE(op);
      EXPECT_NE(t.run(*op), 0) << pads << " by " << testing::PrintToString(l.filter);
    }
}

// So many outputs, filled up to whole tiles, are 2^32: none, to 32 bits.
TEST(Convolutions, RefuseTilesForWhichTheResultHasNoRows) {
  Ops t;
  // The weights have one output more than a tile, so they need two tiles of 2^31. A comparison in
  // 32 bits would see 0 outputs there, and find them to agree with a result of 0 rows.
  uint32_t const of_tile = 1u << 31;
  auto const weights =
      pelk::tensor_kind<cls::QuantUint8>.make(Ops::def({1, 1, 1, of_tile + 1}, DType::QUint8), t.graph);
  OutputDef const out = Ops::def({0, 1, 1, of_tile}, DType::QUint8);
  OpPtr const op = pelk::op_factory_generate({t.graph, 1, {weights.get()}, {&out}},
                                             pelk::make_opname("FloatConvLayer.weights_by_tile"));
  ASSERT_TRUE(op);
  EXPECT_NE(t.run(*op), 0);
}

// Weights may fill more groups of 32 outputs than the layer has.
TEST(Convolutions, FindTheWeightsOfEachOutputHoweverManyAreStored) {
  Ops t;
  auto& weights = t.make<cls::pkSWeights>({1, 1, 4, 96});
  auto& bias = t.make<cls::PlainFloat>({1, 1, 1, 64});
  auto& scales = t.make<cls::PlainFloat>({1, 1, 1, 64});
  // A scale of 1 and a bias of 0 leave nothing in the result but what the weights contribute.
  std::fill_n(static_cast<float*>(scales.raw_data()), 64, 1.0f);
  std::fill_n(static_cast<float*>(bias.raw_data()), 64, 0.0f);
  Tensor::tensor_blockinfo storage;
  weights.clone_util(nullptr, nullptr, &storage);
  // Takes a copy of the shape with 64 outputs and puts it in place of the old one. The storage
  // keeps its three groups of 32, so the number of groups can no longer be told from the extents.
  Shape<4> fewer = **storage.shape_slot;
  fewer.dims[3] = 64;
  *storage.shape_slot = Shape<4>::canonical_shape(t.graph, fewer);

  OpPtr const op =
      t.make_op("ConvLayer.opt.convert_bias", {&bias, &weights, t.scalar(1), &scales, &scales, t.scalar(0)},
                {Ops::def({1, 1, 1, 64}, DType::QInt32, {1, 0})});
  ASSERT_TRUE(op);
  ASSERT_EQ(t.run(*op), 0);
  expect_values(t.result(*op), [&](coords c) {
    int32_t sum = 0;
    // Reads the stored codes through the view, which finds them wherever the layout puts them.
    // Their sum over the input channels enters the bias with its sign turned.
    for (uint32_t i = 0; i < 4; ++i) sum += *view_of(weights).at<int8_t>({0, 0, i, c[3]});
    return float(-sum);
  });
}

// A stored graph may hand over any shape as the stride. One with a single extent has none for the columns.
TEST(Convolutions, RefuseStridesOfAnotherRank) {
  Ops t;
  auto& weights = t.make<cls::QuantUint8>({1, 1, 32, 32});
  auto& inverse = t.make<cls::QuantInt32>({1, 1, 1, 32});
  // Of rank 1, where the other stride has four extents: reading the columns from it would go past
  // its end.
  TensorShape<1> const only_rows({1});
  for (bool const has_columns : {true, false}) {
    Tensor const* const stride = has_columns ? t.shape({1, 1, 1, 1}) : &only_rows;
    OpPtr const op =
        t.make_op("ConvLayer.opt.convert_weights_to_signed", {&weights, stride, &inverse, t.scalar(0)},
                  {Ops::def({1, 1, 32, 32}, DType::QInt8)});
    ASSERT_TRUE(op);
    // Holds in both directions: the full stride must work, and the short one must fail.
    EXPECT_EQ(t.run(*op) == 0, has_columns);
  }
}

// Preparing a graph that pads an image to any size would take as long as a client likes.
TEST(Convolutions, RefusePaddingThatIsNotRead) {
  // Returns the status of preparing alone; the graph is not run. The declared result stays 2 by 2
  // whatever the padding, so its size gives no hint of how much was asked for.
  auto const prepared = [](int32_t above, int32_t right) {
    Client n;
    auto const integers = [&](coords size, std::vector<int32_t> const& x) {
      return n.constant(Client::def(size, DType::Int32), x);
    };
    uint32_t const x = n.input({1, 4, 4, 1}, DType::QUint8), ones = integers({1, 1, 1, 2}, {1, 1});
    uint32_t const weights = n.constant(Client::def({3, 3, 1, 1}, DType::QUint8), std::vector<uint8_t>(9));
    uint32_t const bias = n.constant(Client::def({1, 1, 1, 1}, DType::QInt32), std::vector<int32_t>(1));
    // In the order above, below, left, right.
    uint32_t const pads = integers({1, 1, 2, 2}, {above, 0, 0, right});
    n.output({n.node("TKA_Conv2d", {x, weights, bias, ones, pads, n.integer(1), ones}, {1, 2, 2, 1},
                     DType::QUint8)});
    return n.prepare();
  };
  // Padding as wide as the image, 4, is still accepted, and one more is refused. INT32_MAX plus
  // the 4 columns would not even fit a signed 32-bit extent.
  EXPECT_EQ(prepared(4, 4), 0);
  EXPECT_EQ(prepared(5, 0), status::no_implementation);
  EXPECT_EQ(prepared(0, INT32_MAX), status::no_implementation);
}

}  // namespace
}  // namespace test
