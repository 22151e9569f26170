// What rules of many families make of small graphs.
#include <gtest/gtest.h>

#include "include/op_units.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "tests/support/rewriting.h"
#include "tests/support/toy_ops.h"

namespace rules {
namespace {

// `finer` differs from `image` in its step alone, and `inner` is what a 3x3 filter without padding
// leaves of it: 20 - 2 rows and 8 - 2 columns.
OutputDef const image = {4, QUint8, {1, 20, 8, 32}, 0, 1}, finer = {4, QUint8, {1, 20, 8, 32}, 0, 0.5f};
OutputDef const floats = {4, Float32, {1, 20, 8, 32}}, inner = {4, QUint8, {1, 18, 6, 32}, 0, 1};
OutputDef const huge = {4, QUint8, {1, 2000, 200, 32}, 0, 1}, low = {4, QUint8, {1, 4, 8, 32}, 0, 1};
OutputDef const wide = {4, QUint8, {1, 20, 8, 320}, 0, 1};

void families() {
  rule(1000, Op("TKA_ElementWiseAdd", "A", "B"), ALWAYS, Op("Add", "A", "B"));
  Tree const clamp = Op("ReluMinMax", "X", "Min", "Max");
  // A clamp from 0 or below to 255 or above vanishes, whatever the encodings. A narrower one
  // becomes a table only if the step changes too, so one from 0 to 6 stays between equal steps.
  rule(2000, clamp, CONST_FLOAT("Min", 0) <= 0.0f && CONST_FLOAT("Max", 0) >= 255.0f, "X");
  rule(2001, clamp, DTYPE("X") == QUint8 && DTYPE("*") == QUint8 && STEPSIZE("X") != STEPSIZE("*"),
       table_lookup("X", "Relu_TableGen", "Min", "Max"));
  // The softmax may move in front of the reshape only while the last axis keeps its size. `shaped`
  // gives it the sizes of In, but the encoding of the op replaced.
  rule(2002, Op("Softmax", LET("Out", Op("Reshape", "In")), "Beta"), DIM("In", 3) == DIM("Out", 3),
       Op("Reshape", shaped("In", Op("Softmax", "In", "Beta"))));
  rule(2000, Op("Requantize", "In"), SAME_ENCODING("In", "*"), "In");
  rule(2000, Op("Twice", "X", "X"), ALWAYS, Op("Double", "X"));
  // OpV lets inputs follow those listed, so X is only the first of them; N_INPUTS and INPUT reach
  // the others through the root.
  rule(2000, OpV("Any", "X"), N_INPUTS("*") > 2, Op("Last", INPUT("*", N_INPUTS("*") - 1)));
  rule(2000, Op("Sorted", "X"), ALWAYS, OUT(1, 2, Op("ToySort", "X", "X")));
  // Slices only the bias, 128 channels a piece, and gives the pieces a name of their own. With 320
  // channels but 300 biases the last piece starts at 256 and gets 300 - 256 = 44.
  split(2005, Op("Biased", "In", "Bias"), 3, 128, {"Bias"}, ALWAYS, "Biased.part");

  Trees const conv = list("Activations", "Weights", "Stride");
  // The rows that a piece needs overlap with those of the next: 8 output rows under a 3x3 filter
  // of stride 1 take 10 input rows. For 18 output rows the slices start at 0, 8 and 16 and have
  // 10, 10 and 4 rows.
  Tree const rows =
      AUTOSPLIT_SLICE("Activations", conv_split_start_valid("I", "Activations", "Weights", "Stride"),
                      conv_split_size_valid("I", "Activations", "Weights", "Stride"));
  for (std::string const name : {"Conv_valid", "Conv_valid_relu"}) {
    split(2003, Op(name, conv), 0, 1, {"Activations"});
    split(2008, Op(name, conv), 1, TILE_HEIGHT, {{"Activations", rows}});
  }
  split(2008, Op("Add", "A", "B"), 1, TILE_HEIGHT, {"A", "B"});
  Tree const same = conv_same_padded_size("Activations", "Weights", "Stride");
  // The padding becomes an op of its own in front, after which the valid form will do. With stride
  // 2 an image of 20 by 8 gives 10 by 4, which needs (10 - 1) * 2 + 3 = 21 rows and (4 - 1) * 2 +
  // 3 = 9 columns. The one extra row and column go behind, so the start is 0.
  rule(2000, Op("Conv_same", conv), ALWAYS,
       Op("Conv_valid",
          shaped(same,
                 Op("Pad_shape", "Activations", conv_same_before("Activations", "Weights", "Stride"), same)),
          "Weights", "Stride"));

  // pull_in takes a move into VTCM from behind the op to its operands; push_out takes a move out
  // of VTCM from an operand to behind the op, here under a new name.
  pull_in(4010, {.op = Op("ToyAdd", "A", "B"), .data = {"A", "B"}, .operands = flats});
  push_out(4010, {.op = Op("ToyNegate", "In"),
                  .data = {"In"},
                  .name = "ToyNegate.tcm",
                  .by = {"ToyNegate"},
                  .operands = flats});
}

TEST(Rules, Families) {
  toy_ops();
  test::Rewriting rewritten(families);
  rewritten.leaf("x", image);
  rewritten.leaf("y", image);
  rewritten.leaf("w", {4, QUint8, {3, 3, 32, 32}, 0, 1});
  rewritten.leaf("v", {4, QUint8, {1, 1, 1, 32}, 0, 1});
  rewritten.leaf("h", huge);
  rewritten.leaf("b", {4, QInt32, {1, 1, 1, 300}});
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
      {Op("Add", "x", "v"), image,
       "Concat(1, Add(Slice_shape(x, [0, 0, 0, 0], [1, 8, 8, 32]), v), "
       "Add(Slice_shape(x, [0, 8, 0, 0], [1, 8, 8, 32]), v), "
       "Add(Slice_shape(x, [0, 16, 0, 0], [1, 4, 8, 32]), v))"},
      {Op("Biased", "x", "b"), wide,  // its last piece has fewer biases than channels
       "Concat(3, Biased.part(x, Slice_shape(b, [0, 0, 0, 0], [1, 1, 1, 128])), "
       "Biased.part(x, Slice_shape(b, [0, 0, 0, 128], [1, 1, 1, 128])), "
       "Biased.part(x, Slice_shape(b, [0, 0, 0, 256], [1, 1, 1, 44])))"},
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

void forms() {
  // Later rules would make a "toy_mean" of it, which takes a third operand.
  Tree const mean = Op("ToyMean", "A", "B");
  // The variants for one op differ in how the operands lie. Among equal priorities the rule
  // entered last is tried first, so the forms with a constant come before the general ones.
  pull_in(4010, {.op = mean, .data = {"A", "B"}, .by = {"toy_mean"}});
  push_out(4010, {.op = mean, .data = {"A", "B"}, .by = {"toy_mean"}});
  push_out(4010, {.op = mean, .data = {"A", {"B", croutons}}, .by = {"toy_mean"}, .operands = flats});
  push_out(4010, {.op = Op("ToyMean", LET("A", Op("$Const")), "B"), .data = {"B"}, .by = {"toy_mean"}});
  // The constant B does not come out of VTCM but is fetched into it, so the move of A alone
  // decides, and the result shows a new move in for B.
  push_out(4010, {.op = Op("ToyMean", "A", LET("B", Op("$Const"))),
                  .data = {"A"},
                  .fetched = {"B"},
                  .by = {"toy_mean"}});
  push_out(4020, {.op = Op("ToyMax", "In"), .data = {"In"}, .result = not_moved});
  push_out(4020, {.op = Op("ToySame", "In"), .data = {"In"}, .operands = flats});
}

// An op is moved only where some implementation takes every operand as it lies, and only what fits.
TEST(Rules, OpsRunInVtcm) {
  toy_ops();
  test::Rewriting rewritten(forms);
  // Room for 65536 bytes. A `shallow` block is 8 * 96 * 32 = 24576 bytes, so two operands and a
  // result make 73728 and the op stays outside. `large` takes 40000 and fits only because ToySame
  // does not count its result again.
  rewritten.vtcm_size = 64 << 10;
  rewritten.leaf("x", low);
  rewritten.leaf("y", low);
  rewritten.constant<uint8_t>("c", {4, QUint8, {1, 1, 1, 2}, 0, 1}, {1, 2});
  OutputDef const large = {4, QUint8, {1, 1, 1, 40000}, 0, 1}, floats = {4, Float32, {1, 4, 8, 32}};
  // Its one block is 24 KB, not 2: the depth is rounded up.
  OutputDef const shallow = {4, QUint8, {1, 8, 96, 1}, 0, 1};
  rewritten.leaf("large", large);
  rewritten.leaf("shallow", shallow);
  auto const moved = [](Moves const& m, Tree x) { return Op(m.out_of, x); };
  // Where no implementation takes the operands as they lie, as for a Float32 result or a flat
  // constant, the moves stay in place. An operand in the wrong layout may be converted within VTCM
  // instead, as y is by ForceFormat_Flat.
  struct {
    Tree op;
    OutputDef const& output;
    char const* result;
  } const cases[] = {
      {Op(croutons.into, Op("ToyMean", "x", "y")), low,
       "ToyMean(ConvLayer.opt.activations_to_vtcm(x), ConvLayer.opt.activations_to_vtcm(y))"},
      {Op("ToyMean", moved(croutons, "x"), moved(croutons, "y")), low,
       "ConvLayer.opt.activations_from_vtcm(ToyMean(x, y))"},
      {Op("ToyMean", moved(croutons, "x"), moved(croutons, "y")), floats,
       "ToyMean(ConvLayer.opt.activations_from_vtcm(x), ConvLayer.opt.activations_from_vtcm(y))"},
      {Op("ToyMean", moved(croutons, "shallow"), moved(croutons, "shallow")), shallow,
       "ToyMean(ConvLayer.opt.activations_from_vtcm(shallow), ConvLayer.opt.activations_from_vtcm(shallow))"},
      {Op("ToyMean", moved(flats, "x"), moved(croutons, "y")), low,
       "flat_from_vtcm(ToyMean(x, ForceFormat_Flat(y)))"},
      {Op("ToyMean", "c", moved(croutons, "y")), low,  // nothing takes a flat constant
       "ToyMean({1, 2}, ConvLayer.opt.activations_from_vtcm(y))"},
      {Op("ToyMean", moved(croutons, "x"), "c"), low,
       "ConvLayer.opt.activations_from_vtcm(ToyMean(x, ConvLayer.opt.activations_to_vtcm({1, 2})))"},
      {Op("ToyMax", moved(croutons, "x")), low, "ToyMax(x)"},
      {Op("ToySame", moved(flats, "large")), large,
       "flat_from_vtcm(ToySame(large))"},  // takes no room itself
  };
  for (auto const& c : cases) EXPECT_EQ(rewritten(c.op, c.output), c.result);
}

// Without rules, a tree stays what it is.
TEST(Rules, Shapes) {
  test::Rewriting made;
  made.leaf("x", {4, QUint8, {1, 6, 5, 8}, 0, 1});
  made.leaf("f", {4, QUint8, {3, 3, 8, 16}, 0, 1});
  // Before and after for the rows, then for the columns. Added to 6 by 5 this gives 6 + 1 + 2 = 9
  // rows and 5 + 3 + 4 = 12 columns.
  made.constant<int32_t>("pads", {4, Int32, {1, 1, 2, 2}}, {1, 2, 3, 4});
  made.constant<int32_t>("paddings", {4, Int32, {1, 1, 4, 2}}, {0, 0, 1, 1, 2, 2, 0, 0});
  made.constant<float>("hw", {4, Float32, {1, 1, 1, 2}}, {3, 5});
  made.constant<int32_t>("order", {4, Int32, {1, 1, 1, 4}}, {0, 3, 1, 2});
  made.constant<int32_t>("block", {4, Int32, {1, 1, 1, 2}}, {2, 1});
  made.constant<int32_t>("zeros", {4, Int32, {1, 1, 2, 2}}, {0, -1, 0, 0});
  made.constant<int32_t>("no axes", {4, Int32, {1, 1, 1, 4}}, {0, 1, 2, 8});
  made.leaf("five", {5, Int32, {1, 2, 3, 4, 5}});
  made.leaf("s", {4, Int32, {1, 2, 2, 1}});
  made.leaf("no stride", {4, Int32, {1, 0, 0, 1}});
  made.leaf("window", {4, Int32, {1, 5, 6, 1}});
  // Rank 2 with four sizes filled in: DIM must go by the rank and give 0 for axis 3, not 6.
  made.leaf("matrix", {2, Int32, {3, 4, 5, 6}});
  OutputDef const output = {4, QUint8, {1, 12, 12, 16}, 0, 1};
  // For the same padding, 6 rows at stride 2 give 3, which need (3 - 1) * 2 + 3 = 7; the one
  // missing row goes behind, while of two missing columns one goes in front. The 12 output rows
  // split into 8 and 4, so the filter reads 7 * 2 + 3 = 17 and 3 * 2 + 3 = 9 rows from 0 and 16.
  // With dilation 3 it spans 7 rows, and 12 output rows need 11 * 2 + 7 = 29.
  struct {
    Tree tree;
    char const* result;
  } const cases[] = {
      {conv_same_padded_size("x", "f", "s"), "[1, 7, 7, 8]"},
      {conv_same_padded_size("x", "f", "no stride"), "[1, 6, 5, 8]"},
      {conv_same_before("x", "f", "s"), "[0, 0, 1, 0]"},
      {pool_same_padded_size("x", "s", "s"), "[1, 6, 6, 8]"},
      {pool_same_before("x", "window", "s"), "[0, 1, 2, 0]"},
      {AUTOSPLIT(
           1, "I", 8,
           Op("P", conv_split_start_valid("I", "x", "f", "s"), conv_split_size_valid("I", "x", "f", "s"))),
       "Concat(1, P([0, 0, 0, 0], [1, 17, 5, 8]), P([0, 16, 0, 0], [1, 9, 5, 8]))"},
      {AUTOSPLIT(1, "I", 12, Op("P", conv_split_size_valid_dil("I", "x", "f", "s", "hw"))),
       "Concat(1, P([1, 29, 5, 8]))"},
      {AUTOSPLIT(1, "I", 8,
                 Op("P", pool_split_start_valid("I", "x", "window", "s"),
                    pool_split_size_valid("I", "x", "window", "s"))),
       "Concat(1, P([0, 0, 0, 0], [1, 6, 5, 8]), P([0, 16, 0, 0], [1, 11, 5, 8]))"},
      {pad_total_for_tka("x", "pads"), "[1, 9, 12, 8]"},
      {pad_before_for_tka("x", "pads"), "[0, 1, 3, 0]"},
      {hw_pad_before_shape("pads"), "[0, 1, 3, 0]"},
      {hw_pad_after_shape("pads", "x"), "[0, 2, 4, 0]"},
      {shape_after_pad("x", "paddings"), "[1, 8, 9, 8]"},
      {before_pad_shape("paddings"), "[0, 1, 2, 0]"},
      {reshape_hw_to_4d("hw"), "[1, 3, 5, 1]"},
      {split_merge_start("x", "s"), "[2, 8, 7, 9]"},
      {split_merge_start("five", "five"), "[2, 4, 6, 8, 10]"},
      {shape_add_on_axis("x", "f", 2), "[1, 6, 13, 8]"},
      {explicit_pad_for_tka("x", "pads"), "{0, 0, 1, 2, 3, 4, 0, 0}"},
      {shape_after_transpose("x", "order"), "[1, 8, 6, 5]"},
      {shape_after_spaceToBatch("x", "block"), "[2, 3, 5, 8]"},
      {shape_after_spaceToBatch("x", "zeros"), "[0, 0, 0, 8]"},
      {shape_after_spaceToBatch_w_pad("x", "block", "pads"), "[2, 4, 12, 8]"},
      {shape_after_depthToSpace("x", "block"), "[1, 12, 5, 4]"},
      {AUTOSPLIT(2, "I", 8, Op("P", simple_split_start("I", "x"), simple_split_size("I", "x"))),
       "Concat(2, P([0, 0, 0, 0], [1, 6, 8, 8]), P([0, 0, 8, 0], [1, 6, 4, 8]))"},
      {gen_Shape(IF(any_pad_positive("pads"), 1, 0), IF(any_pad_positive("zeros"), 1, 0),
                 IF(any_pad_positive("x"), 1, 0), IF(OPTION(&optim_config::disable_wide_croutons), 1, 0)),
       "[1, 0, 0, 1]"},
      {gen_ShapeOf("x"), "[1, 6, 5, 8]"},
      {gen_Shape(DIM("matrix", 1), DIM("matrix", 3), DIM("x", 8), DIM("x", -1)), "[4, 0, 0, 0]"},
      {Op("P", Op("A", "x"), gen_Shape(IF(has_single_consumer("x"), 1, 0), 0, 0, 0)),
       "P(A(x), [1, 0, 0, 0])"},
      {Op("P", Op("A", "x"), Op("B", "x"), gen_Shape(IF(has_single_consumer("x"), 1, 0), 0, 0, 0)),
       "P(A(x), B(x), [0, 0, 0, 0])"},
      {gen_Shape(ROUNDUP(37, 32), ROUNDUP(10, 6), ROUNDUP(10, 0), ROUNDUP(64, 32)), "[64, 12, 0, 64]"},
      {gen_Shape(DIM("x", 1) / 0, DIM("x", 1) % 0, DIM("x", 1) - 7, 7 / DIM("x", 2)),
       "[0, 0, 4294967295, 1]"},
      {gen_Shape(UINT(-1.5f), UINT(2.9f), UINT(NAN), IF(DIM("x", 1) > 5, 1, 2)), "[0, 2, 4294967295, 1]"},
      {gen_ConstScalar_i32(Int(INT32_MIN) / -1), "-2.14748e+09"},
      {gen_ConstMat_i32(2, {1, 2, 3, INT(DTYPE("x"))}), "{1, 2, 3, 1}"},
      {gen_ConstArr_f32(1 / FLOAT(CONST_INT("pads", 1)), DIM("s", 1)), "{0.5, 0.5}"},
  };
  // Sizes are unsigned and wrap: 6 - 7 gives 4294967295. Division, remainder or rounding up by 0
  // gives 0, and INT32_MIN / -1 wraps to itself, so odd numbers do not stop the program.
  for (auto const& c : cases) EXPECT_EQ(made(c.tree, output), c.result);

  // Among what is refused are constants of the wrong shape or content, pieces of size 0 or -1, an
  // axis of 8 and a count that starts at -1.
  for (Tree const& refused :
       {pad_before_for_tka("x", "x"), shape_after_pad("x", "pads"), hw_pad_before_shape("s"),
        shape_after_transpose("x", "no axes"), shape_after_transpose("x", "block"),
        AUTOSPLIT(1, "I", 4, conv_split_size_valid_dil("I", "x", "f", "s", "x")), Op("P", INPUT("x", 0)),
        AUTOSPLIT(1, "I", 0, "x"), AUTOSPLIT(1, "I", -1, "x"), AUTOSPLIT(8, "I", 1, "x"),
        OP_ITER("x", "I", -1, 1, "x")})
    EXPECT_THROW(made(refused, output), std::range_error);
  EXPECT_THROW(made(TYPICAL_SLICE("x", "I"), output), std::out_of_range);
}

TEST(Rules, Splits) {
  test::Rewriting made;
  made.leaf("x", {4, QUint8, {1, 6, 5, 8}, 0, 1});
  made.leaf("matrix", {2, QUint8, {3, 4}, 0, 1});
  // The output of 7 rows, 2 columns and depth 0 decides the pieces: none along axis 3, and starts
  // 0 and 4 along axis 1. The second slice of x then holds 6 - 4 = 2 rows, not the 3 of the output
  // piece.
  std::pair<Tree, char const*> const cases[] = {
      {AUTOSPLIT(3, "I", 4, "x"), "Concat(3)"},
      // A slice ends with its operand, which may not even have the axis.
      {AUTOSPLIT(1, "I", 4, TYPICAL_SLICE("x", "I")),
       "Concat(1, Slice_shape(x, [0, 0, 0, 0], [1, 4, 5, 8]), Slice_shape(x, [0, 4, 0, 0], [1, 2, 5, 8]))"},
      {AUTOSPLIT(2, "I", 4, TYPICAL_SLICE("matrix", "I")), "Concat(2, Slice_shape(matrix, [0, 0], [3, 4]))"},
      {AUTOSPLIT(2, "I", 4, CHANGEDIM_SLICE("x", "I", 3)),
       "Concat(2, Slice_shape(x, [0, 0, 0, 0], [1, 6, 5, 2]))"},
      // A tag is that of the outer split again when the inner one is done.
      {AUTOSPLIT(
           1, "I", 4,
           Op("P", AUTOSPLIT(2, "I", 1, gen_ConstScalar_i32(START("I"))), gen_ConstScalar_i32(START("I")))),
       "Concat(1, P(Concat(2, 0, 1), 0), P(Concat(2, 0, 1), 4))"},
      {OP_ITER(Op("P", "x"), "I", 2, 4, gen_ConstScalar_i32(START("I"))), "P(x, 2, 3)"},
  };
  for (auto const& [tree, result] : cases) EXPECT_EQ(made(tree, {4, QUint8, {1, 7, 2, 0}, 0, 1}), result);
}

TEST(Rules, OutputsOfWhatIsMade) {
  test::Rewriting made;
  made.leaf("x", {3, QUInt16, {6, 5, 8}, 7, 0.25f});
  // Without help a new node gets the whole output of the op replaced. `like` takes everything from
  // x, `shaped` just rank and sizes, `typed` just type and encoding, and wrappers nest. An axis or
  // a size that makes no sense changes nothing, and a node of several outputs keeps their number
  // in zero_offset.
  std::pair<Tree, OutputDef> const cases[] = {
      {Op("P"), image},
      {like("x", Op("P")), {3, QUInt16, {6, 5, 8}, 7, 0.25f}},
      {shaped("x", Op("P")), {3, QUint8, {6, 5, 8}, 0, 1}},
      {typed("x", Op("P")), {4, QUInt16, {1, 20, 8, 32}, 7, 0.25f}},
      {shaped("x", encoded(QInt32, 0 - ZERO_OFFSET("x"), STEPSIZE("x") * 2, Op("P"))),
       {3, QInt32, {6, 5, 8}, -7, 0.5f}},
      {ResizeDim(2, DIM("x", 1), Op("P")), {4, QUint8, {1, 20, 5, 32}, 0, 1}},
      {ResizeDim(8, 1, ResizeDim(1, -1, Op("P"))), image},
      {WITH_MULTI_OUT(3, Op("P")), {0, Multi, {}, 3, 1}},
  };
  for (int i = 0; auto const& [tree, output] : cases) {
    made(tree, image);
    EXPECT_TRUE(pelk::compare_eq(made.graph->find(made.result)->output, output)) << i++;
  }
}

// The op to be replaced comes as `as`, trees arrive as nodes already built, and numbers as plain
// values. For `fine` the constant is 0.5 * 6 = 3.
OpRef scaled(Replacement& r, OpDef const& as, OpRef x, OpRef other, float step, int factor) {
  return r.gen_node("Scaled", {x, other, r.graph.gen_Const_scalar_float(as, step * float(factor))}, as);
}
// `as` has the size of the piece, not of the whole: 20 rows by 16 give starts 0 and 16 with 16 and
// 4 rows.
QuickShape place(Replacement& r, OpDef const& as, Split_Context piece, OpRef x) {
  return {3, {uint32_t(piece.start), as.output.max_sizes[1], r.outdef(x).max_sizes[3]}};
}
void own_functions() {
  auto const is_fine = [](Context c, OpRef x) { return c.outdef(x).stepsize < 1; };
  rule(1, Op("A", "X"), PRED(is_fine, "X"), CALL(scaled, "X", Op("B", "X"), STEPSIZE("X"), 6));
  rule(1, Op("C", "X"), ALWAYS, AUTOSPLIT(1, "I", 16, SPLIT_CALL(place, "I", "X")));
}

TEST(Rules, CallFunctions) {
  test::Rewriting rewritten(own_functions);
  rewritten.leaf("x", image);
  rewritten.leaf("fine", finer);
  EXPECT_EQ(rewritten(Op("A", "x"), image), "A(x)");
  EXPECT_EQ(rewritten(Op("A", "fine"), image), "Scaled(fine, B(fine), 3)");
  EXPECT_EQ(rewritten(Op("C", "x"), image), "Concat(1, [0, 16, 32], [16, 4, 32])");
}

TEST(Rules, OfTheCore) {
  test::Rewriting rewritten(core_rules);
  rewritten.leaf("x", {4, QUInt16, {1, 20, 8, 32}, 7, 0.25f});
  rewritten.leaf("bias", {4, QUint8, {1, 1, 1, 32}});
  rewritten.leaf("rank 3", {3, QUint8, {1, 1, 1, 32}});
  // Here zero_offset counts the outputs, so asking for the offset must give 0, not 2.
  rewritten.leaf("several", {0, Multi, {}, 2});
  std::pair<Tree, char const*> const cases[] = {
      {Op("Add", "x", "bias"), "BiasAdd(x, bias)"}, {Op("Add", "bias", "x"), "BiasAdd(x, bias)"},
      {Op("Add", "x", "rank 3"), "Add(x, rank 3)"}, {Op("#ConstZeroOffsetOf", "x"), "7"},
      {Op("#ConstZeroOffsetOf", "several"), "0"},   {Op("#ConstZeroRankOf", "x"), "4"},
      {Op("#ConstStepsizeOf", "x"), "0.25"},        {Op("#ConstDTypeOf", "x"), "2"},
  };
  for (auto const& [tree, result] : cases) EXPECT_EQ(rewritten(tree, image), result);
}

void moved_codes() {
  moves_numbers({"Reshape"});
  // Removes the clamp but keeps its bounds in mind for the producer X, so that a later change of
  // the encoding can respect them.
  drop_clamp(0, Op("Clamp", "X", "Min", "Max"), CONST_FLOAT("Min", 0), CONST_FLOAT("Max", 0),
             SAME_ENCODING("X", "*"), "X");
  rule(1, Op("Twice", Op("Half", "X")), ALWAYS, "X");
  // Lets the producer of what a Reshape reads write the codes that the Reshape has, which saves a
  // Requantize; an op named by `fixed_encoding` cannot do so.
  rule(1, OpV("Reshape"), producer_requant_differs("*"), fold_requant_into_producer);
  fixed_encoding({"WithTable"});
}

TEST(Rules, ProducersMakeTheEncoding) {
  test::Rewriting rewritten(moved_codes);
  rewritten.leaf("x", image);
  auto const step_of_input = [&] {
    Replacement const r(*rewritten.graph);
    return r.outdef(r.input(rewritten.result, 0)).stepsize;
  };
  auto const of = [](char const* producer) { return Op("Reshape", like("x", Op(producer, "x"))); };
  EXPECT_EQ(rewritten(of("Sum"), finer), "Reshape(Sum(x))");
  EXPECT_EQ(step_of_input(), 0.5f);
  // WithTable cannot write other codes, so a Requantize is put behind it. TKA_Cast is left alone
  // and keeps its step of 1.
  EXPECT_EQ(rewritten(of("WithTable"), finer), "Reshape(Requantize(WithTable(x)))");
  EXPECT_EQ(step_of_input(), 0.5f);
  EXPECT_EQ(rewritten(of("TKA_Cast"), finer), "Reshape(TKA_Cast(x))");
  EXPECT_EQ(step_of_input(), 1);
  // NaN differs from itself, so a plain comparison would find the encodings different after each
  // change, and the rule would never come to rest.
  EXPECT_EQ(rewritten(of("Sum"), {4, QUint8, image.max_sizes, 0, NAN}), "Reshape(Sum(x))");  // once
  EXPECT_TRUE(std::isnan(step_of_input()));
  EXPECT_EQ(rewritten(Op("Reshape"), finer), "Reshape");
}

// An op that has lost its clamp to its encoding is made in another one only where that clamps too.
TEST(Rules, AClampOutlivesItsOp) {
  test::Rewriting rewritten(moved_codes);
  rewritten.leaf("x", image);
  auto const clamped = [](char const* op, float min, float max, float step) {
    return encoded(QUint8, 0, step,
                   Op("Clamp", Op(op, "x"), gen_ConstScalar_f32(min), gen_ConstScalar_f32(max)));
  };
  auto const into = [](int32_t zero, float step) {
    return OutputDef{4, QUint8, image.max_sizes, zero, step};
  };
  // The clamp is gone and only the codes enforce it. A zero offset of 100 admits values down to
  // -100, and 255 / 32 is almost 8, beyond 6: both need a Requantize behind the clamping codes.
  // With step 0.5 or 1 / 64 the codes still start at 0, and the latter end at 255 / 64, below 6,
  // so Sum may write them itself.
  Tree const relu = Op("Reshape", clamped("Sum", 0, INFINITY, 1)),
             relu6 = Op("Reshape", clamped("Sum", 0, 6, 6 / 255.0f));
  EXPECT_EQ(rewritten(relu, into(100, 1)), "Reshape(Requantize(Sum(x)))");
  EXPECT_EQ(rewritten(relu, into(0, 0.5f)), "Reshape(Sum(x))");
  EXPECT_EQ(rewritten(relu6, into(0, 1 / 32.0f)), "Reshape(Requantize(Sum(x)))");
  EXPECT_EQ(rewritten(relu6, into(0, 1 / 64.0f)), "Reshape(Sum(x))");
  // Folding Twice with Half would lose the clamp that Half now stands for, so the pair stays.
  // Without a clamp it folds, and x is requantized where the op replaced had another encoding.
  EXPECT_EQ(rewritten(Op("Twice", clamped("Half", 0, INFINITY, 1)), image), "Twice(Half(x))");
  EXPECT_EQ(rewritten(Op("Twice", Op("Half", "x")), image), "x");
  EXPECT_EQ(rewritten(Op("Twice", Op("Half", "x")), finer), "Requantize(x)");
}

void folded_clamps() {
  rule(1, Op("Clamp", "X", "Min", "Max"),
       clamped_by_encoding("*", CONST_FLOAT("Min", 0), CONST_FLOAT("Max", 0)), "X");
}

TEST(Rules, AnEncodingMayClampByItself) {
  test::Rewriting rewritten(folded_clamps);
  rewritten.leaf("x", image);
  // The codes clamp if the values they reach lie within the bounds. A zero offset of 20 at step
  // 0.1 admits -2, below 0; offset 0 at step 0.1 reaches 25.5, above 6; offset 128 at step 0.01
  // spans -1.28 to 1.27, within 1.5. A top of 6.000013 passes for 6, but 6.1 does not. Floats, a
  // step of 0 and a NaN bound do not count as clamping.
  struct {
    DType type;
    int32_t zero_offset;
    float step, min, max;
    bool clamps;
  } const cases[] = {
      {QUint8, 0, 0.1f, 0, INFINITY, true},
      {QUint8, 20, 0.1f, 0, INFINITY, false},
      {QUint8, 0, 6.0f / 255, 0, 6, true},
      {QUint8, 0, 6.000013f / 255, 0, 6, true},
      {QUint8, 0, 0.1f, 0, 6, false},
      {QUint8, 128, 0.01f, -1.5f, 1.5f, true},
      {QUInt16, 0, 6.0f / 65535, 0, 6, true},
      {QUInt16, 0, 6.1f / 65535, 0, 6, false},
      {QInt8, -128, 6.0f / 255, 0, 6, true},
      {QInt8, 0, 6.0f / 255, 0, 6, false},
      {Float32, 0, 1, -INFINITY, INFINITY, false},
      {QUint8, 0, 0, 0, INFINITY, false},
      {QUint8, 0, 0.1f, 0, NAN, false},
  };
  for (auto const& c : cases) {
    Tree const clamp = Op("Clamp", "x", gen_ConstScalar_f32(c.min), gen_ConstScalar_f32(c.max));
    std::string const result = rewritten(clamp, {4, c.type, image.max_sizes, c.zero_offset, c.step});
    EXPECT_EQ(result.find("Clamp") == result.npos, c.clamps) << result << " of step " << c.step;
  }
}

TEST(Rules, ElementsOfConstants) {
  Graph g(1);
  OutputDef const codes = {4, QUint8, {1, 1, 2, 2}, 10, 0.5f};
  OpDef const ref(g, {1}, {}, {}, &codes);
  std::array const floats = {1.0f, 2.5f, -3.0f, INFINITY, NAN, 3e9f};
  std::array<uint8_t, 4> const bytes = {10, 12, 13, 20};
  // 16777217 is the first whole number that a float cannot hold, so getconst_int must not go
  // through one. `unknown` is an id that no node has.
  OpRef const scalar = g.gen_Const_scalar_int32(ref, (1 << 24) + 1), all = g.gen_Const_float_vec(ref, floats),
              shape = g.gen_Shape(ref, std::array{1u, 2u}), unknown = {12345}, quantized = g.new_id(ref.id);
  g.internal_const_node(quantized, codes, bytes.data(), bytes.size());
  // getconst_int answers INT32_MIN for what is no int32_t, such as 2.5 or 3e9. An index outside
  // the last axis gives INT32_MIN or NAN. Codes are decoded, so element 1 of `quantized` is (12 -
  // 10) * 0.5 = 1.
  struct {
    OpRef x;
    int i, whole;
    float value;
  } const cases[] = {
      {scalar, 0, (1 << 24) + 1, 0x1p24f},
      {scalar, 1, INT32_MIN, NAN},
      {all, 0, 1, 1},
      {all, 1, INT32_MIN, 2.5f},
      {all, 2, -3, -3},
      {all, 3, INT32_MIN, INFINITY},
      {all, 4, INT32_MIN, NAN},
      {all, 5, INT32_MIN, 3e9f},
      {all, 6, INT32_MIN, NAN},
      {all, -1, INT32_MIN, NAN},
      {quantized, 1, 1, 1},
      {quantized, 2, INT32_MIN, NAN},  // only the last axis counts
      {shape, 0, INT32_MIN, NAN},
      {unknown, 0, INT32_MIN, NAN},
  };
  Replacement const r(g);
  for (auto const& c : cases) {
    EXPECT_EQ(r.getconst_int(c.x, c.i), c.whole) << c.i;
    float const value = r.getconst_float(c.x, c.i);
    EXPECT_TRUE(value == c.value || (std::isnan(value) && std::isnan(c.value))) << value;
  }
  EXPECT_EQ(r.const_element(quantized, 1, 1), 5);
  EXPECT_EQ(r.const_element(quantized, 1, 2), std::nullopt);
}

// ---- The engine

void ties() {
  // For A the four rules are tried from the last to the first: Never fails its condition, "*"
  // gives the op itself and so declines, Second applies, and First is not reached. Second becomes
  // Third in pass 2; the rule for Third belongs to pass 0, which is over.
  rule(1, Op("A", "x"), ALWAYS, Op("First", "x"));
  rule(1, Op("A", "x"), ALWAYS, Op("Second", "x"));
  rule(1, Op("A", "x"), ALWAYS, "*");  // declines
  rule(1, Op("A", "x"), DIM("x", 0) == 2, Op("Never", "x"));
  rule(1, Op("B", "x"), ALWAYS, Op("Clamped", "x"), when_fold_relu);
  rule(1, Op("C", "x"), ALWAYS, Op("Short", "x"), when_short_conv);
  rule(1, Op("C", "x"), ALWAYS, Op("Relaxed", "x"), when_relaxed_precision);
  rule(2, Op("Second", "x"), ALWAYS, Op("Third", "x"));
  rule(0, Op("Third", "x"), ALWAYS, Op("Too early", "x"));
}

TEST(Rules, LastEnteredIsTriedFirst) {
  test::Rewriting rewritten(ties);
  rewritten.leaf("x", image);
  EXPECT_EQ(rewritten(Op("A", "x"), image), "Third(x)");
  EXPECT_EQ(rewritten(Op("B", "x"), image), "Clamped(x)");
  rewritten.options.fold_relu_flag = false;
  EXPECT_EQ(rewritten(Op("B", "x"), image), "B(x)");
  EXPECT_EQ(rewritten(Op("C", "x"), image), "Short(x)");
  rewritten.options.kro_short_conv_flag = false;
  EXPECT_EQ(rewritten(Op("C", "x"), image), "C(x)");
  rewritten.options.relaxed_precision_flag = true;
  EXPECT_EQ(rewritten(Op("C", "x"), image), "Relaxed(x)");
  rewritten.options.tile_height = 0;
  EXPECT_EQ(rewritten(gen_Shape(TILE_HEIGHT, 0, 0, 0), image), "[8, 0, 0, 0]");
}

// Equal nodes are one node only after a clean-up.
uint32_t asked_for = 0;
// The two ToyNegate nodes are built apart, so Pair(x, x) matches only after a clean-up has merged
// them. The flag is read when the table is built, so asked_for must be set before that.
void twins() {
  rule(1, Op("Twins", "x"), ALWAYS, Op("Pair", Op("ToyNegate", "x"), Op("ToyNegate", "x")), asked_for);
  rule(2, Op("Pair", "x", "x"), ALWAYS, Op("One", "x"), needs_cleanup);
}

TEST(Rules, AskForCleanUps) {
  toy_ops();
  OutputDef const number = {4, Float32, {1, 1, 1, 1}, 0, 1};
  std::pair<uint32_t, char const*> const cases[] = {
      {0, "Pair(ToyNegate({3}), ToyNegate({3}))"},
      {cleanup_after, "One(ToyNegate({3}))"},
      {cleanup_if_applied, "One(ToyNegate({3}))"},
      {cleanup_when_needed, "One(ToyNegate({3}))"},
      {const_prop_after, "One({-3})"},
  };
  for (auto const& [flag, result] : cases) {
    asked_for = flag;
    test::Rewriting rewritten(twins);
    rewritten.constant<float>("three", number, {3});
    EXPECT_EQ(rewritten(Op("Twins", "three"), number), result) << flag;
  }
}

// A mark goes along a chain, from node to node or over one in between.
int looks = 0;
void marks() {
  // Holds for every Link, and its rule, entered last, is tried first and then declines: `looks`
  // counts how often a Link is looked at.
  Cond const counted = [](Context) { return ++looks > 0; };
  rule(1, Op("Link", Op("Marked", "x")), ALWAYS, Op("Marked", Op("Done", "x")));
  rule(1, Op("Link", Op("Between", Op("Marked", "x"))), ALWAYS, Op("Marked", Op("Done", "x")));
  rule(1, Op("Link", "x"), counted, "*");
}

TEST(Rules, FollowAChainAgainstItsIdsInLinearTime) {
  constexpr uint64_t n = 3000;
  Graph g(1);
  g.make_op_node(pelk::make_opname("x"), {n + 2}, {}, &image);
  g.make_op_node(pelk::make_opname("Marked"), {n + 1}, {{n + 2}}, &image);
  // Node id reads node id + 1, so the mark travels from the highest ids to the lowest, against a
  // walk in order of ids. Each step has to lead on to the reader, or to the reader's reader across
  // a Between.
  for (uint64_t id = n; id > 0; --id)
    g.make_op_node(pelk::make_opname(id % 3 == 0 ? "Between" : "Link"), {id}, {{id + 1}}, &image);
  OpRef const sink = {n + 3};
  g.make_op_node(pelk::make_opname("Sink"), sink, {{1}}, nullptr);
  looks = 0;
  ASSERT_EQ(pelk::rewrite(g, test::Rewriting(marks).passes), 0);
  EXPECT_EQ(g.find(g.find(sink)->inputs[0])->name, "k::Marked");
  // Left are x, the mark, the sink and one Done for each of the 2000 Links; the Betweens are
  // swallowed. Going over all remaining Links again for each step would take about two million
  // looks, far above the 60000 allowed.
  EXPECT_EQ(g.opdefs.size(), 3 + n * 2 / 3);
  EXPECT_LT(looks, 20 * n);
}

// One output of several is replaced; the op goes with the last one that is read.
void outputs() {
  Tree const first = Op("$Out", LET("Both", Op("Two", "x")), "Selector");
  rule(1, first, DIM("Selector", 3) == 0 && N_OUTPUTS("*") == 2, Op("Of", OUTPUT("Both", 1)));
  rule(2, first, ALWAYS, "x");
}

TEST(Rules, OpsWithSeveralOutputs) {
  Graph g(1);
  InputDef const x = {1, 0}, first = {2, 0};
  OutputDef const two[] = {image, image};
  ASSERT_EQ(g.append_node("x", 1, {}, {&image, 1}), 0);
  ASSERT_EQ(g.append_node("Two", 2, {&x, 1}, two), 0);
  ASSERT_EQ(g.append_node("Sink", 3, {&first, 1}, {}), 0);
  // With the first pass alone, output 0 becomes Of of output 1, so Two must stay. The second pass
  // replaces that output too; then nothing reads Two, and x has a single reader left.
  ASSERT_EQ(pelk::rewrite(g, test::Rewriting(outputs).only(1).passes), 0);
  EXPECT_EQ(test::text(g, {3}), "Sink(Of($Out(Two(x), [0, 0, 2, 1])))");
  ASSERT_EQ(pelk::rewrite(g, test::Rewriting(outputs).passes), 0);
  EXPECT_EQ(test::text(g, {3}), "Sink(Of(x))");
  EXPECT_EQ(g.num_consumers_of({1}), 1u);
}

// Node 2 is the op that a rule replaces.
TEST(Rules, AFailedCleanUpEndsThePasses) {
  toy_ops();
  static OutputDef const number = {4, Float32, {1, 1, 1, 1}, 0, 1};
  auto const reads_what_never_comes = [](Graph& g) { g.append_node("Sink", 3, {{{2, 0}, {7, 0}}}, {}); };
  // Once ToyNegate(3) is folded to -3, nodes 6 and 7 read equal inputs but differ in their second
  // output. The failure thus shows only in the clean-up after constants are folded.
  auto const differ_but_fold_alike = [](Graph& g) {
    float const x = 3, minus_x = -3;
    g.append_const_node(3, number, &x, sizeof x);
    g.append_const_node(4, number, &minus_x, sizeof minus_x);
    g.append_node("ToyNegate", 5, {{{3, 0}}}, {{number}});
    g.append_node("Two", 6, {{{2, 0}, {4, 0}}}, {{image, image}});
    g.append_node("Two", 7, {{{2, 0}, {5, 0}}}, {{image, floats}});
    g.append_node("Sink", 8, {{{6, 1}, {7, 1}}}, {});
  };
  struct {
    char const* op;
    size_t outputs;
    uint32_t flag;
    void (*rest)(Graph&);
    std::string step;
  } const cases[] = {
      {"Two", 2, 0, reads_what_never_comes, "991:Graph prepare"},
      {"Twins", 1, cleanup_after, reads_what_never_comes, "1007:Prepare"},
      {"Twins", 1, const_prop_after, reads_what_never_comes, "1019:Prepare"},
      {"Twins", 1, const_prop_after, differ_but_fold_alike, "1025:Prepare"},
  };
  for (auto const& c : cases) {
    asked_for = c.flag;
    Graph g(1);
    g.append_node("x", 1, {}, {{image}});
    g.append_node(c.op, 2, {{{1, 0}}}, std::vector(c.outputs, image));
    c.rest(g);
    test::Rewriting const all({twins, outputs});
    EXPECT_PRED2(test::ends_with, test::printed_by([&] { EXPECT_EQ(pelk::rewrite(g, all.passes), 17); }),
                 "tarsine/src/graph:" + c.step + " failed during optimization with err:-1\n");
    EXPECT_EQ(g.state(), Graph::unprepared);
  }
}

// Whatever the graph, rewriting comes to an end: told by nodes that are made anew without end, or by the
// memory that they take.
void endless() {
  // Loop makes itself again, Deeper grows by a node each time, and Wider doubles. Rows asks for
  // 4294967295 pieces and Numbers for a constant of as many elements, both in a single
  // replacement.
  rule(1, Op("Loop", "x"), ALWAYS, Op("Loop", "x"));
  rule(1, Op("Rows", "x"), ALWAYS, AUTOSPLIT(1, "I", 1, Op("Row", "x")));
  rule(1, Op("Numbers", "x"), ALWAYS, gen_ConstArr_i32(0, DIM("x", 1)));
  rule(1, Op("Deeper", "x"), ALWAYS, Op("Deeper", Op("Row", "x")));
  rule(1, Op("Wider", "x"), ALWAYS, Op("Both", Op("Wider", "x"), Op("Wider", "x")));
}

TEST(Rules, End) {
  test::Rewriting rewritten(endless);
  OutputDef const high = {4, QUint8, {1, ~0u, 1, 1}};
  rewritten.leaf("x", high);
  rewritten.most_bytes = 1 << 24;
  for (char const* const op : {"Loop", "Deeper", "Wider", "Rows", "Numbers"})
    EXPECT_THROW(rewritten(Op(op, "x"), high), std::length_error);
}

// The move of the first block's input goes along a chain. All further blocks add to what those before them
// read, so without a copy for each reader their moves only go one step.
void moves() {
  rule(1, Op("Convolution", "In"), ALWAYS, Op("Convolution_in_vtcm", Op(flats.into, "In")));
  rule(2, Op(flats.into, Op("Step", "x")), ALWAYS, Op("Step", Op(flats.into, "x")));
  rule(2, Op(flats.into, Op("Sum", "x", "y")), ALWAYS, Op("Sum", Op(flats.into, "x"), Op(flats.into, "y")));
}

TEST(Rules, LargeNetworksPass) {
  constexpr uint32_t steps = 5000, blocks = 2500;
  Graph g(1);
  g.append_node("x", 1, {}, {{image}});
  uint32_t last = 1;
  // `last` is the newest node of the chain: ids 2 to 5001 are steps, then each block adds a
  // Convolution and a Sum that reads both the Convolution and what that read.
  for (; last <= steps; ++last) g.append_node("Step", last + 1, {{{last, 0}}}, {{image}});
  for (uint32_t i = 0; i < blocks; ++i, last += 2) {
    g.append_node("Convolution", last + 1, {{{last, 0}}}, {{image}});
    g.append_node("Sum", last + 2, {{{last, 0}, {last + 1, 0}}}, {{image}});
  }
  g.append_node("Sink", last + 1, {{{last, 0}}}, {});
  uint32_t const first_made = g.next_id;
  EXPECT_EQ(pelk::rewrite(g, test::Rewriting(moves).passes), 0);
  // The ids given out count nodes that were dropped again, too. The bound is two for each step and
  // eight for each block, 30000 here; a chain of moves through all steps for each block would take
  // 12.5 million.
  EXPECT_LT(g.next_id - first_made, 2 * steps + 8 * blocks);
}

// A move that one reader can do without is made again for the next one.
void dropped_move() {
  Tree const moved = Op("Reader", Op(flats.into, "x"));
  // First gets its moved x in pass 1, and pass 2 does away with the move. When Second asks for the
  // same move in pass 3, handing out the earlier answer would give plain x, so the move has to be
  // made anew, and no later rule removes it.
  rule(1, Op("First", "x"), ALWAYS, moved);
  rule(2, Op(flats.into, "x"), ALWAYS, "x");
  rule(3, Op("Second", "x"), ALWAYS, moved);
}

TEST(Rules, MoveAgainWhatAnEarlierPassHasLeft) {
  test::Rewriting rewritten(dropped_move);
  rewritten.leaf("x", image);
  EXPECT_EQ(rewritten(Op("Both", Op("First", "x"), Op("Second", "x")), image),
            "Both(Reader(x), Reader(flat_to_vtcm(x)))");
}

// An op without output gives way to several.
void silent_ops() {
  // The head "$" leaves no op of its own; it only gathers one One for each input, three for a Sink
  // that reads x three times.
  rule(1, OpV("Sink"), ALWAYS, OP_ITER(Op("$"), "I", 0, N_INPUTS("*"), Op("One", INPUT("*", START("I")))));
}

TEST(Rules, OpsWithoutOutput) {
  Graph g(1);
  g.make_op_node(pelk::make_opname("x"), {1}, {}, &image);
  g.make_op_node(pelk::make_opname("Sink"), {2}, {{1}, {1}, {1}}, nullptr);
  ASSERT_EQ(pelk::rewrite(g, test::Rewriting(silent_ops).passes), 0);
  std::string left;
  for (auto const& [id, entry] : g.opdefs) left += test::text(g, {id}) + " ";
  EXPECT_EQ(left, "x One(x) One(x) One(x) ");
  EXPECT_EQ(g.num_consumers_of({1}), 3u);
}

TEST(Rules, RefusePatternsThatMakeNoSense) {
  Trees many;
  // Together with the root these are 81 nodes, one more than a pattern may hold.
  for (int i = 0; i < 80; ++i) many.push_back(Tag(std::to_string(i)));
  struct {
    Tree pattern;
    char const *error, *message;
  } const cases[] = {
      {"x", "bad match rule", ""},
      {Op("$Const"), "bad match rule", ""},
      {Op("A", gen_Shape(1, 1, 1, 1)), "bad match rule", ""},
      {Op("A", "*"), "ref is root op?", ""},
      {LET("Root", Op("A", "x")), "bad match rule",
       "tarsine/src/match_op:188:LET() cannot be applied to root of pattern\n"},
      {Op("A", LET("x", Op("B")), LET("x", Op("B"))), "bad match rule",
       "tarsine/src/match_op:197:LET(\"x\",..) used more than once\n"},
      {Op("A", many), "match pattern", "tarsine/src/match_op:352:pattern too large: 1 op + 80 parm > 80\n"},
  };
  // Static, since the table is a lambda without captures and has to find the pattern of the
  // current case.
  static Tree pattern = "x";
  for (auto const& c : cases) {
    pattern = c.pattern;
    std::string error;
    auto const build = [&] {
      try {
        test::Rewriting const built([] { rule(1, pattern, ALWAYS, "x"); });
      } catch (std::exception const& e) { error = e.what(); }
    };
    EXPECT_EQ(test::printed_by(build), c.message);
    EXPECT_EQ(error, c.error);
  }
}

TEST(Rules, RefuseToMakeAnOpWithoutItsFurtherInputs) {
  // OpV stands for further inputs in a pattern, but a replacement that names only First would lose
  // them.
  static Tree const many = OpV("Many", "First");
  for (auto const table :
       {+[] { rule(1, Op("A", "First"), ALWAYS, Op("B", many)); }, +[] { split(1, many, 1, 8, {"First"}); }})
    EXPECT_THROW(test::Rewriting{table}, std::invalid_argument);
}

TEST(Rules, AMisusedLetLabelsNothing) {
  // Each misuse prints its message and leaves the tree as it was: without a tag, or with the one
  // that it had.
  auto const misuse = [] {
    EXPECT_EQ(LET("", Op("A")).tag, "");
    EXPECT_EQ(LET("b", LET("a", Op("A"))).tag, "a");
    EXPECT_EQ(LET("x", Op("A", Op("B", "x"))).tag, "");
  };
  EXPECT_EQ(test::printed_by(misuse),
            "tarsine/src/match_op:79:LET tag can't be empty string\n"
            "tarsine/src/match_op:84:LET(\"b\",...) applied to LET(\"a\",...)\n"
            "tarsine/src/match_op:88:LET(\"x\",...) can't be applied to Op containing \"x\"\n");
}

TEST(Rules, AFailedBuildLeavesNothingBehind) {
  auto const misspelt = [] { split(1, Op("A", "In"), 1, 8, {"Inn"}); };
  // `ties` has entered its rules when `misspelt` throws. The next table must hold its single rule
  // and none of those.
  EXPECT_THROW(test::Rewriting({ties, misspelt}), std::invalid_argument);
  EXPECT_EQ(test::Rewriting(silent_ops).passes.rules.size(), 1u);
}

}  // namespace
}  // namespace rules
