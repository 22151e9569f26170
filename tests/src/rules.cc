// What rules of many families make of small graphs.
#include <gtest/gtest.h>

#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "tests/support/rewriting.h"
#include "tests/support/toy_ops.h"

namespace rules {
namespace {

// The two differ only in their step, so an op from image to finer has to change the codes, while
// one from image to image need not.
OutputDef const image = {4, QUint8, {1, 20, 8, 32}, 0, 1}, finer = {4, QUint8, {1, 20, 8, 32}, 0, 0.5f};
// A 3 x 3 filter with stride 1 leaves 20 - 2 = 18 rows and 8 - 2 = 6 columns of an image, which is
// the size of inner.
OutputDef const floats = {4, Float32, {1, 20, 8, 32}}, inner = {4, QUint8, {1, 18, 6, 32}, 0, 1};
// At one byte per element huge takes 12,800,000 bytes. With its 4 rows, low is less than one tile
// high, so ops that make it are not cut by height.
OutputDef const huge = {4, QUint8, {1, 2000, 200, 32}, 0, 1}, low = {4, QUint8, {1, 4, 8, 32}, 0, 1};

void families() {
  rule(1000, Op("TKA_ElementWiseAdd", "A", "B"), ALWAYS, Op("Add", "A", "B"));
  Tree const clamp = Op("ReluMinMax", "X", "Min", "Max");
  // With step 1 and offset 0 the codes of x stand for 0 to 255. Bounds of 0 and infinity then
  // change nothing and the clamp goes away, but an upper bound of 6 keeps it.
  rule(2000, clamp, codes_within("X", CONST_FLOAT("Min", 0), CONST_FLOAT("Max", 0)), "X");
  // Runs after the rule above, so it meets only clamps that had to stay. The table does the
  // clamping and the change of step in one lookup.
  rule(2001, clamp, DTYPE("X") == QUint8 && DTYPE("*") == QUint8 && STEPSIZE("X") != STEPSIZE("*"),
       table_lookup("X", "Relu_TableGen", "Min", "Max"));
  // Softmax works along the depth, so it may change places with a Reshape that keeps dimension 3.
  // The new Softmax then needs the shape of In instead of that of the old result.
  rule(2002, Op("Softmax", LET("Out", Op("Reshape", "In")), "Beta"), DIM("In", 3) == DIM("Out", 3),
       Op("Reshape", shaped("In", Op("Softmax", "In", "Beta"))));
  rule(2000, Op("Requantize", "In"), SAME_ENCODING("In", "*"), "In");
  // A tag used twice matches only if both operands are the same node, so Twice(x, y) stays as it
  // is.
  rule(2000, Op("Twice", "X", "X"), ALWAYS, Op("Double", "X"));
  // The last operand is found by counting: with three of them INPUT takes number 2. Two operands
  // or none fail the condition.
  rule(2000, OpV("Any", "X"), N_INPUTS("*") > 2, Op("Last", INPUT("*", N_INPUTS("*") - 1)));
  rule(2000, Op("Sorted", "X"), ALWAYS, OUT(1, 2, Op("ToySort", "X", "X")));

  Trees const conv = list("Activations", "Weights", "Stride");
  // Each piece also reads the rows that the filter needs beyond its own. For 18 output rows, 3
  // filter rows and stride 1, pieces of 8, 8 and 2 rows read 10, 10 and 4 rows, from rows 0, 8 and
  // 16.
  Tree const rows = AUTOSPLIT_SLICE("Activations", conv_split_start_valid("I", "Stride"),
                                    conv_split_size_valid("I", "Activations", "Weights", "Stride"));
  for (std::string const name : {"Conv_valid", "Conv_valid_relu"}) {
    // Batches are separated at 2003, before the cuts by height at 2008. Weights and stride are not
    // listed, so they go whole into each piece.
    split(2003, Op(name, conv), 0, 1, {"Activations"});
    split(2008, Op(name, conv), 1, TILE_HEIGHT, {{"Activations", rows}});
  }
  split(2008, Op("Add", "A", "B"), 1, TILE_HEIGHT, {"A", "B"});
  // For 20 x 8 elements, a 3 x 3 filter and stride 2, the output has 10 x 4 elements, which takes
  // (10 - 1) * 2 + 3 = 21 rows and (4 - 1) * 2 + 3 = 9 columns. The one row and column added go to
  // the end, so the padding before is 0.
  Tree const same = conv_same_padded_size("Activations", "Weights", "Stride");
  rule(2000, Op("Conv_same", conv), ALWAYS,
       Op("Conv_valid",
          shaped(same,
                 Op("Pad_shape", "Activations", conv_same_before("Activations", "Weights", "Stride"), same)),
          "Weights", "Stride"));

  // With these moves pull_in trades a move of the result for moves of the operands, and push_out
  // trades a move of the operand for one of the result.
  Moves const into = {"flat_to_vtcm", "flat_from_vtcm", false};
  pull_in(4010, {Op("ToyAdd", "A", "B"), {"A", "B"}, "ToyAdd", ALWAYS, into, into});
  push_out(4010, {Op("ToyNegate", "In"), {"In"}, "ToyNegate.tcm", ALWAYS, into, into});
}

TEST(Rules, Families) {
  toy_ops();
  test::Rewriting rewritten(families);
  rewritten.leaf("x", image);
  rewritten.leaf("y", image);
  rewritten.leaf("w", {4, QUint8, {3, 3, 32, 32}, 0, 1});
  rewritten.leaf("h", huge);
  Tree const zero = gen_ConstScalar_f32(0), six = gen_ConstScalar_f32(6);
  Tree const stride = gen_Shape(1, 1, 1, 1), two = gen_Shape(1, 2, 2, 1);

  struct {
    Tree op;
    OutputDef const& output;
    char const* result;
  } const cases[] = {
      {Op("TKA_ElementWiseAdd", "x", "y"), low, "Add(x, y)"},
      {Op("ReluMinMax", "x", zero, gen_ConstScalar_f32(INFINITY)), image, "x"},
      {Op("ReluMinMax", "x", zero, six), image, "ReluMinMax(x, 0, 6)"},
      {Op("ReluMinMax", "x", zero, six), finer, "TableLookup(x, Relu_TableGen(1, 0, 0, 6))"},
      {Op("Softmax", Op("Reshape", "x"), zero), image, "Reshape(Softmax(x, 0))"},
      {Op("Requantize", "x"), image, "x"},
      {Op("Requantize", "x"), finer, "Requantize(x)"},
      {Op("Twice", "x", "x"), image, "Double(x)"},
      {Op("Twice", "x", "y"), image, "Twice(x, y)"},
      {Op("Any", "x", "x", "y"), image, "Last(y)"},
      {Op("Any", "x", "y"), image, "Any(x, y)"},
      {Op("Any"), image, "Any"},
      {Op("Sorted", "x"), image, "$Out(ToySort(x, x), [0, 0, 2, 1])"},
      {Op("Add", "x", "w"), image,
       "Concat(1, Add(Slice_shape(x, [0, 0, 0, 0], [1, 8, 8, 32]), w), "
       "Add(Slice_shape(x, [0, 8, 0, 0], [1, 8, 8, 32]), w), "
       "Add(Slice_shape(x, [0, 16, 0, 0], [1, 4, 8, 32]), w))"},
      {Op("Conv_valid_relu", "x", "w", stride), inner,
       "Concat(1, Conv_valid_relu(Slice_shape(x, [0, 0, 0, 0], [1, 10, 8, 32]), w, [1, 1, 1, 1]), "
       "Conv_valid_relu(Slice_shape(x, [0, 8, 0, 0], [1, 10, 8, 32]), w, [1, 1, 1, 1]), "
       "Conv_valid_relu(Slice_shape(x, [0, 16, 0, 0], [1, 4, 8, 32]), w, [1, 1, 1, 1]))"},
      {Op("Conv_same", "x", "w", two), low,
       "Conv_valid(Pad_shape(x, [0, 0, 0, 0], [1, 21, 9, 32]), w, [1, 2, 2, 1])"},
      {Op("flat_to_vtcm", Op("ToyAdd", "x", "y")), image, "ToyAdd(flat_to_vtcm(x), flat_to_vtcm(y))"},
      {Op("flat_to_vtcm", Op("ToyAdd", "x", "y")), floats, "flat_to_vtcm(ToyAdd(x, y))"},  // not implemented
      {Op("flat_to_vtcm", Op("ToyAdd", "h", "y")), huge, "flat_to_vtcm(ToyAdd(h, y))"},    // does not fit
      {Op("ToyNegate", Op("flat_from_vtcm", "x")), image, "flat_from_vtcm(ToyNegate.tcm(x))"},
  };
  for (auto const& c : cases) EXPECT_EQ(rewritten(c.op, c.output), c.result);
}

}  // namespace
}  // namespace rules
