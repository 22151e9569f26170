// What becomes of ops on two operands.
#include "include/op_units.h"
#include "include/rule_families.h"
#include "tests/support/ops.h"
#include "tests/support/rewriting.h"

namespace rules {
namespace {

TEST(ElementwiseRules, ChooseAFormByOperandsAndEncodings) {
  coords const image = {1, 8, 8, 32};
  // All codes have a step of 0.5, which is where the 0.5 in the expected texts comes from.
  auto const codes = [](coords size, int32_t zero) { return test::Ops::def(size, QUint8, {0.5f, zero}); };
  // With a zero of 0 the lowest code already means 0, so cutting off does the work of a Relu after
  // the sum. With a zero of 10 code 0 means -5, and the Relu has to stay.
  OutputDef const bytes = codes(image, 10), positive = codes(image, 0), picture = codes({1, 8, 8, 4}, 10);
  test::Rewriting rewritten({elementwise_rules, elementwise_table_rules, masking_mul_rules});
  rewritten.leaf("x", bytes);
  rewritten.leaf("y", bytes);
  rewritten.leaf("grey", codes({1, 8, 8, 1}, 10));
  rewritten.leaf("number", codes({1, 1, 1, 1}, 10));
  rewritten.leaf("channels", codes({1, 1, 1, 32}, 10));
  rewritten.leaf("picture", picture);
  rewritten.leaf("filter", codes({1, 1, 32, 1}, 10));
  rewritten.leaf("one", test::Ops::def({1, 1, 1, 1}, Float32));
  // Code 3 with a step of 0.5 is 1.5, the number that appears in braces in the results.
  rewritten.constant<uint8_t>("c", codes({1, 1, 1, 1}, 0), {3});
  rewritten.constant<uint8_t>("vector", codes({1, 1, 1, 32}, 0), std::vector<uint8_t>(32, 3));

  Tree const sum = Op("TKA_ElementWiseAdd", "x", "y"), tile = Op("Tile", "grey", "one");
  // The filter turns 32 channels into 1, so the convolution's result has the size of grey and must
  // be repeated along the channels when it meets an image.
  Tree const conv = shaped("grey", Op("ConvLayer_valid", "x", "filter", "one", "one", "one"));
  auto const part = [](coords start, coords size) {
    return shaped(test::shape(size), Op("Slice_shape", "picture", test::shape(start), test::shape(size)));
  };
  // Three of the four channels and 7 of the 8 rows are taken. The fused op works on the whole
  // picture, so the same part has to be cut out of its result afterwards.
  Tree const colours = part({0, 0, 0, 0}, {1, 7, 8, 3});
  OutputDef const masked = codes({1, 7, 8, 3}, 10);
  // A constant operand makes a table of the other one, and the last number of Sub_TableGen is 1 if
  // the constant stood on the left. An operand of a single element gets no table: the constant
  // just moves to the right. In the last case the mask starts one row below the colours, so the
  // two are not the same pixels and the product stays as it is.
  struct {
    Tree op;
    OutputDef output;
    char const* result;
  } const cases[] = {
      {Op("TKA_Relu", sum), positive, "Add(x, y)"},
      {Op("TKA_Relu", sum), bytes, "TKA_Relu(Add(x, y))"},  // negative sums have codes
      {Op("TKA_ElementWiseMultiply", "number", "x"), bytes, "Mul(x, number)"},
      {Op("Add", "y", tile), bytes, "Add(grey, y)"},
      {Op("Sub", tile, "number"), bytes, "Sub(Tile(grey, one), number)"},
      {Op("BiasAdd", "x", "channels"), bytes, "Add(x, channels)"},

      {Op("Mul", "c", "x"), bytes, "TableLookup(x, Mul_TableGen({1.5}, 0.5, 10))"},
      {Op("Sub", "x", "c"), bytes, "TableLookup(x, Sub_TableGen({1.5}, 0.5, 10, 0))"},
      {Op("Sub", "c", "x"), bytes, "TableLookup(x, Sub_TableGen({1.5}, 0.5, 10, 1))"},
      {Op("Maximum", "c", "number"), bytes, "Maximum(number, {1.5})"},

      {Op("Add", Op("Mul", "x", "number"), Op("Mul", "y", "one")), bytes, "WeightedSum(x, y, number, one)"},
      {Op("*Output", shaped("grey", Op("WeightedSum", Op("*Input", "one", "one", "one"), conv, "one", "one")),
          "one"),
       bytes,
       "*Output(WeightedSum(*Input(one, one, one), ForceFormat_Flat(ConvLayer_valid(x, filter, one, one, "
       "one)), one, one), one)"},
      {Op("Mul", "x", conv), bytes, "Mul(x, ConvLayer_valid_BCAST(x, filter, one, one, one))"},
      {Op("Mul", part({0, 0, 0, 3}, {1, 7, 8, 1}), colours), masked,
       "Slice_shape(MaskingMul(picture, [0, 0, 0, 3]), [0, 0, 0, 0], [1, 7, 8, 3])"},
      {Op("Mul", colours, part({0, 1, 0, 3}, {1, 7, 8, 1})), masked,
       "Mul(Slice_shape(picture, [0, 0, 0, 0], [1, 7, 8, 3]), Slice_shape(picture, [0, 1, 0, 3], [1, 7, 8, "
       "1]))"},
  };
  for (auto const& c : cases) EXPECT_EQ(rewritten(c.op, c.output), c.result);
}

TEST(ElementwiseRules, CutLargeTensors) {
  // A cut after every 8 rows and 256 channels gives 8 + 8 + 4 rows and 256 + 256 + 88 channels.
  // With the two images that makes 2 * 3 * 3 = 18 pieces.
  coords const image = {2, 20, 4, 600};
  struct {
    char const* op;
    coords other;
    size_t pieces;  // of 2 images, 3 bands of rows and 3 of channels
  } const cases[] = {{"Add", image, 18},
                     {"Add", {1, 1, 1, 600}, 9},
                     {"Maximum", {1, 20, 1, 1}, 18},
                     {"Mul_flat", image, 6},
                     {"Sub", {2, 3, 4, 600}, 3}};  // 3 rows are no part of 20: only the first is read
  for (auto const& c : cases) {
    // The second operand has another size in each case, so each one gets its own set of leaves.
    test::Rewriting rewritten(elementwise_rules);
    rewritten.leaf("x", test::Ops::def(image, QUint8));
    rewritten.leaf("y", test::Ops::def(c.other, QUint8));
    std::string const result = rewritten(Op(c.op, "x", "y"), test::Ops::def(image, QUint8));
    // Pieces are counted by the op's name in the printed result, so the expected number also shows
    // that none was left whole.
    EXPECT_EQ(test::occurrences(result, c.op), c.pieces) << c.op;
  }
}

}  // namespace
}  // namespace rules
