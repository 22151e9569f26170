// What becomes of slices, pads and joins in a graph.
#include <gtest/gtest.h>

#include <random>

#include "include/op_units.h"
#include "include/rule_shapes.h"
#include "tests/support/client.h"
#include "tests/support/rewriting.h"

namespace rules {
namespace {

using test::occurrences;
using test::shape;

// Describes one image with zero offset 0. The last argument is the step size, which the tests on
// encodings vary.
OutputDef image(uint32_t h, uint32_t w, uint32_t d = 32, DType type = QUint8, float step = 1) {
  return {4, type, {1, h, w, d}, 0, step};
}
Tree number(int32_t x) { return gen_ConstScalar_i32(x); }
// The last size of the first shape is the number of the input. code_at() builds its codes from it,
// so that two inputs hold different ones.
Tree graph_input(coords size, int index = 0) {
  return shaped(shape(size), Op("*Input", gen_Shape(0, 0, 0, index), shape(size), shape(size)));
}
// Place p of the result comes from p - before + start in x, and is pad where that lies outside x.
Tree window(Tree x, coords before, coords start, coords size, int32_t pad = 0) {
  return shaped(shape(size), Op("SlicePad_shape", x, shape(before), shape(start), shape(size), number(pad)));
}

TEST(SlicesAndJoins, BecomeFewerAndSmaller) {
  test::Rewriting rewritten({slice_and_pad_rules, concat_rules});
  rewritten.leaf("x", image(20, 8));
  rewritten.leaf("y", image(12, 8));
  rewritten.leaf("z", image(10, 8));
  rewritten.leaf("fine", {4, QUint8, {1, 20, 8, 32}, 0, 0.5f});
  // One row in front and one behind; the other axes get nothing.
  int32_t const one_row[4][2] = {{0, 0}, {1, 1}, {0, 0}, {0, 0}};
  auto const bytes = std::as_bytes(std::span(one_row));
  rewritten.constant("rows", {4, Int32, {1, 1, 4, 2}}, {bytes.begin(), bytes.end()});

  auto const slice = [](Tree x, int row, int rows) {
    return shaped(gen_Shape(1, rows, 8, 32),
                  Op("Slice_shape", x, gen_Shape(0, row, 0, 0), gen_Shape(1, rows, 8, 32)));
  };
  // rows is the axis 1 that the joins below run along, while the leaf named "rows" in quotes holds
  // the paddings made above.
  Tree const zero = gen_ConstScalar_i32(0), rows = gen_ConstScalar_i32(1);
  // x takes rows 0 to 19 of the join, y 20 to 31 and z 32 to 41.
  Tree const joined = shaped(gen_Shape(1, 42, 8, 32), Op("Concat", rows, "x", "y", "z"));
  // A slice at 3 of a slice at 2 is one slice at 5. A window that starts at row 5 with 2 rows of
  // padding in front of it begins with rows cut off again, so it needs no padding and starts at 5
  // - 2 = 3. Paddings of 1 and 2 rows add up to 3.
  struct {
    Tree op;
    OutputDef output;
    // Rows 22 to 25 of the join lie within y, 2 rows from its beginning, so y alone is read. Rows
    // 30 to 34 touch y and z, so x is dropped and the window starts at 30 - 20 = 10. A join within
    // a join is dissolved if both run along the same axis and that axis is a known constant, which
    // the leaf z is not.
    char const* result;
  } const cases[] = {
      {slice("x", 0, 20), image(20, 8), "x"},
      {slice(slice("x", 2, 12), 3, 4), image(4, 8),
       "SlicePad_shape(x, [0, 0, 0, 0], [0, 5, 0, 0], [1, 4, 8, 32], 0)"},
      {slice("fine", 0, 20), image(20, 8), "Requantize(fine)"},
      // What was cut off is not there to be padded with.
      {Op("Pad_value", slice("x", 2, 4), "rows", zero), image(6, 8),
       "SlicePad_shape(SlicePad_shape(x, [0, 0, 0, 0], [0, 2, 0, 0], [1, 4, 8, 32], 0), [0, 1, 0, 0], "
       "[0, 0, 0, 0], [1, 6, 8, 32], 0)"},
      {slice(shaped(shape({1, 22, 8, 32}), Op("Pad_value", "x", "rows", zero)), 1, 20), image(20, 8), "x"},
      {Op("SlicePad_shape", "x", gen_Shape(0, 10, 0, 0), gen_Shape(0, 2, 0, 0), gen_Shape(1, 4, 8, 32), zero),
       image(4, 8), "GenPad([1, 4, 8, 32], 0)"},
      {Op("Pad_value", slice("x", 0, 20), "rows", number(5)), image(22, 8),
       "SlicePad_shape(x, [0, 1, 0, 0], [0, 0, 0, 0], [1, 22, 8, 32], 5)"},
      {Op("Pad_shape", shaped(shape({1, 22, 8, 32}), Op("Pad_value", "x", "rows", zero)), shape({0, 2, 0, 0}),
          shape({1, 24, 8, 32})),
       image(24, 8), "SlicePad_shape(x, [0, 3, 0, 0], [0, 0, 0, 0], [1, 24, 8, 32], 0)"},
      // Numbers have no zero offset, whatever their description says.
      {Op("Pad_shape", "x", shape({0, 2, 0, 0}), shape({1, 24, 8, 32})),
       {4, Float32, {1, 24, 8, 32}, 128, 1},
       "SlicePad_shape(x, [0, 2, 0, 0], [0, 0, 0, 0], [1, 24, 8, 32], 0)"},
      {window("x", {0, 2, 0, 0}, {0, 5, 0, 0}, {1, 4, 8, 32}), image(4, 8),
       "SlicePad_shape(x, [0, 0, 0, 0], [0, 3, 0, 0], [1, 4, 8, 32], 0)"},
      {window("x", {}, {0, 0, 8, 0}, {1, 4, 8, 32}), image(4, 8), "GenPad([1, 4, 8, 32], 0)"},
      {window("x", {}, {0, 0, 8, 0}, {1, 4, 8, 32}), image(4, 8, 32, Float32),
       "SlicePad_shape(x, [0, 0, 0, 0], [0, 0, 8, 0], [1, 4, 8, 32], 0)"},
      {window(window(graph_input({1, 8, 8, 3}), {}, {0, 4, 0, 0}, {1, 4, 8, 3}), {0, 0, 1, 0}, {},
              {1, 5, 10, 3}, 7),
       image(5, 10, 3),
       "SlicePad_shape(*Input([0, 0, 0, 0], [1, 8, 8, 3], [1, 8, 8, 3]), [0, 0, 1, 0], [0, 4, 0, 0], "
       "[1, 5, 10, 3], 7)"},
      // Parts of a join.
      {slice(joined, 0, 20), image(20, 8), "x"},
      {slice(joined, 22, 4), image(4, 8), "SlicePad_shape(y, [0, 0, 0, 0], [0, 2, 0, 0], [1, 4, 8, 32], 0)"},
      {slice(joined, 30, 5), image(5, 8),
       "SlicePad_shape(Concat(1, y, z), [0, 0, 0, 0], [0, 10, 0, 0], [1, 5, 8, 32], 0)"},
      {Op("Concat", rows, joined, "x"), image(62, 8), "Concat(1, x, y, z, x)"},
      {Op("Concat", rows, "x"), image(20, 8), "x"},
      {Op("Concat", rows, Op("Concat", number(2), "x", "x"), "x"), image(62, 8),
       "Concat(1, Concat(2, x, x), x)"},
      {Op("Concat", "z", Op("Concat", "z", "x", "y"), "x"), image(62, 8), "Concat(z, Concat(z, x, y), x)"},
      {Op("Concat", rows), image(0, 8), "Concat(1)"},
      {Op("Concat"), image(0, 8), "Concat"},
      {Op("ForceFormat_Crouton", joined), image(42, 8),
       "Concat(1, ForceFormat_Crouton(x), ForceFormat_Crouton(y), ForceFormat_Crouton(z))"},
  };
  for (auto const& c : cases) EXPECT_EQ(rewritten(c.op, c.output), c.result);
}

// A grid of tiles: rows of columns. A window takes what it needs of each.
TEST(SlicesAndJoins, AWindowOfAGridReadsItsTiles) {
  test::Rewriting rewritten(concat_rules);
  for (char const* const tile : {"a", "b", "c", "d"}) rewritten.leaf(tile, image(8, 8));
  Tree const columns = gen_ConstScalar_i32(2);
  auto const row = [&](char const* left, char const* right) {
    return shaped(gen_Shape(1, 8, 16, 32), Op("Concat", columns, left, right));
  };
  // Four tiles of 8 x 8: a and b above, c and d below.
  Tree const grid =
      shaped(gen_Shape(1, 16, 16, 32), Op("Concat", gen_ConstScalar_i32(1), row("a", "b"), row("c", "d")));
  auto const part = [&](uint32_t h, uint32_t w, uint32_t rows, uint32_t columns) {
    return rewritten(window(grid, {}, {0, h, w, 0}, {1, rows, columns, 32}), image(rows, columns));
  };
  // Row 9 and column 10 lie in d, which begins at 8 and 8, so the window starts at 1 and 2 within
  // it.
  EXPECT_EQ(part(9, 10, 4, 4), "SlicePad_shape(d, [0, 0, 0, 0], [0, 1, 2, 0], [1, 4, 4, 32], 0)");
  // The right half is b and d as they are. With one tile left in each row, the joins along the
  // columns vanish.
  EXPECT_EQ(part(0, 8, 16, 8), "Concat(1, b, d)");
  // Rows and columns 6 to 9 touch all four tiles, so none can be left out.
  EXPECT_EQ(part(6, 6, 4, 4),
            "SlicePad_shape(Concat(1, Concat(2, a, b), Concat(2, c, d)), [0, 0, 0, 0], "
            "[0, 6, 6, 0], [1, 4, 4, 32], 0)");
}

TEST(SlicesAndJoins, OtherEncodingsAreRequantized) {
  // How far two steps may lie apart depends on the number of codes: bytes bear 0.4 percent but not
  // 0.6, words 0.004 percent but not 0.01. A step of zero, NAN or INFINITY doesn't match 1 either,
  // while floats have no codes and pass whatever their step says.
  struct {
    DType type;
    float in, out;  // step sizes
    char const* result;
  } const cases[] = {
      {QUint8, 1.004f, 1, "x"},
      {QUint8, 1.006f, 1, "Requantize(x)"},
      {QUint8, 0.994f, 1, "Requantize(x)"},
      {QUInt16, 1.00004f, 1, "x"},
      {QUInt16, 1.0001f, 1, "Requantize(x)"},
      {QUint8, 0, 1, "Requantize(x)"},  // and only once
      {QUint8, NAN, 1, "Requantize(x)"},
      {QUint8, INFINITY, 1, "Requantize(x)"},
      {Float32, 0, 1, "x"},
      {QInt8, 2, 1, "Requantize(x)"},
  };
  for (auto const& c : cases) {
    test::Rewriting rewritten({slice_and_pad_rules, concat_rules});
    rewritten.leaf("x", image(2, 2, 32, c.type, c.in));
    // The slice takes the whole of x, so that nothing but a change of encoding can be left of it.
    Tree const all = Op("Slice_shape", "x", shape({}), shape({1, 2, 2, 32}));
    EXPECT_EQ(rewritten(all, image(2, 2, 32, c.type, c.out)), c.result) << c.in;
  }
}

TEST(SlicesAndJoins, NoEncodingIsLost) {
  test::Rewriting rewritten({slice_and_pad_rules, concat_rules});
  rewritten.leaf("x", image(4, 8));
  rewritten.leaf("fine", image(4, 8, 32, QUint8, 0.5f));
  // Reads the steps of the inputs of the resulting join, skipping input 0, which is the axis. The
  // printed text doesn't show steps, so an input with the wrong encoding would go unnoticed
  // without this.
  auto const steps_of_inputs = [&] {
    std::vector<float> steps;
    for (OpRef const x : std::span(rewritten.graph->find(rewritten.result)->inputs).subspan(1))
      steps.push_back(rewritten.graph->find(x)->output.stepsize);
    return steps;
  };
  // The first input has step 1 and the second, whichever op it is, step 0.5.
  auto const with = [](Tree second) {
    return Op("Concat", number(1), like("x", Op("Sum", "x")), like("fine", second));
  };

  // Both sums are made with the step of the join, 2, and so need no Requantize.
  EXPECT_EQ(rewritten(with(Op("Sum", "fine")), image(8, 8, 32, QUint8, 2)), "Concat(1, Sum(x), Sum(fine))");
  EXPECT_EQ(steps_of_inputs(), (std::vector<float>{2, 2}));
  // One input that isn't made in another encoding is enough to leave both as they are, with steps
  // 1 and 0.5.
  EXPECT_EQ(rewritten(with(Op("TKA_Argmax", "x")), image(8, 8, 32, QUint8, 2)),
            "Concat(1, Sum(x), TKA_Argmax(x))");
  EXPECT_EQ(steps_of_inputs(), (std::vector<float>{1, 0.5f}));
  EXPECT_EQ(rewritten(with(Op("Sum", "x")), image(8, 8, 32, QUint8, NAN)), "Concat(1, Sum(x), Sum(x))");
  // The code to pad with means another number in another encoding.
  EXPECT_EQ(
      rewritten(with(window("fine", {0, 1, 0, 0}, {}, {1, 4, 8, 32}, 9)), image(8, 8)),
      "Concat(1, Sum(x), Requantize(SlicePad_shape(fine, [0, 1, 0, 0], [0, 0, 0, 0], [1, 4, 8, 32], 9)))");
  // A join of one input becomes that input, but the join has step 1 and fine 0.5, so a Requantize
  // has to take its place.
  EXPECT_EQ(rewritten(Op("Concat", number(1), "fine"), image(4, 8)), "Requantize(fine)");
  // Rows 4 to 7 are fine alone. Picking it out of the join must not lose the change of step.
  Tree const both = shaped(shape({1, 8, 8, 32}), Op("Concat", number(1), "x", "fine"));
  EXPECT_EQ(rewritten(window(both, {}, {0, 4, 0, 0}, {1, 4, 8, 32}), image(4, 8)), "Requantize(fine)");
}

TEST(SlicesAndJoins, JoinsHappenInVtcmWhereTheyFit) {
  test::Rewriting rewritten(concat_rules);
  rewritten.leaf("x", image(8, 8));
  rewritten.leaf("y", image(8, 8));
  auto const join = [](Tree a, Tree b) { return Op("Concat", number(1), a, b); };
  auto const moved = [](char const* op, Tree x) { return like(x, Op(op, x)); };
  std::string const into = "ConvLayer.opt.activations_to_vtcm",
                    out_of = "ConvLayer.opt.activations_from_vtcm";
  Tree const pulled = Op(into, join("x", "y"));
  Tree const flat = join(moved("flat_from_vtcm", "x"), moved("flat_from_vtcm", "y"));

  EXPECT_EQ(rewritten(pulled, image(16, 8)), "Concat(1, " + into + "(x), " + into + "(y))");
  // Both inputs come out of VTCM, so they are joined inside and moved out once.
  EXPECT_EQ(rewritten(join(moved(out_of.c_str(), "x"), moved(out_of.c_str(), "y")), image(16, 8)),
            out_of + "(Concat(1, x, y))");
  EXPECT_EQ(rewritten(flat, image(16, 8)), "flat_from_vtcm(Concat(1, x, y))");
  // With one input from elsewhere the join stays outside.
  EXPECT_EQ(rewritten(join(moved("flat_from_vtcm", "x"), "y"), image(16, 8)),
            "Concat(1, flat_from_vtcm(x), y)");
  EXPECT_EQ(rewritten(pulled, image(16, 8, 32, QInt8)), into + "(Concat(1, x, y))");  // no such join there
  // The result takes 16 * 8 * 32 = 4096 bytes, one more than there is now.
  rewritten.vtcm_size = 16 * 8 * 32 - 1;  // croutons are joined in place
  EXPECT_EQ(rewritten(pulled, image(16, 8)), into + "(Concat(1, x, y))");
  // A flat join needs its inputs and its result side by side, 4096 bytes each. With 8190 it stays
  // outside.
  rewritten.vtcm_size = 2 * 16 * 8 * 32 - 2;
  EXPECT_EQ(rewritten(flat, image(16, 8)), "Concat(1, flat_from_vtcm(x), flat_from_vtcm(y))");

  // A window that does not fit is taken of each band.
  Tree const wider = window(shaped(shape({1, 16, 8, 32}), join("x", "y")), {0, 0, 1, 0}, {}, {1, 16, 9, 32});
  // The column of padding makes 9 columns, which take up 16, so the window needs 16 * 16 * 32 =
  // 8192 bytes and just fits.
  rewritten.vtcm_size = 16 * 16 * 32;  // in whole blocks
  EXPECT_TRUE(rewritten(wider, image(16, 9)).starts_with("SlicePad_shape(Concat("));
  // One byte too few, and the window moves into the join, where a band of 8 rows needs half as
  // much.
  --rewritten.vtcm_size;
  EXPECT_EQ(rewritten(wider, image(16, 9)),
            "Concat(1, SlicePad_shape(x, [0, 0, 1, 0], [0, 0, 0, 0], [1, 8, 9, 32], 0), "
            "SlicePad_shape(y, [0, 0, 1, 0], [0, 0, 0, 0], [1, 8, 9, 32], 0))");
}

// Images of 20 x 40, in bands of 8 rows: one of 16 bits takes 8 x 40 x 32 x 2 bytes.
TEST(SlicesAndJoins, JoinsOfFewChannelsAreCut) {
  constexpr uint32_t band = 8 * 40 * 32 * 2;
  test::Rewriting rewritten(concat_rules);
  rewritten.leaf("x", image(20, 40, 1, QUInt16));
  Tree const depth = number(3), input = graph_input({1, 20, 40, 1});
  Tree const two = shaped(shape({1, 20, 40, 2}), Op("Concat", depth, "x", "x"));
  Tree const three = Op("Concat", depth, "x", "x", "x");
  Tree const resized = Op("Concat", depth, like("x", Op("ResizeBilinear_slice", "x", "x", "x")), "x");
  // 3 * band / 2 is 30720, the elements in a band of three inputs with 10240 each. With one less
  // the join is cut. With a resize among the two inputs the limit lies at 3 * band bytes instead.
  struct {
    Tree op;
    uint32_t depth, vtcm;
    // The number of different windows after the cut. 20 rows in bands of 8 make three, of 8, 8 and
    // 4 rows; 0 means that the join stays whole. Cutting each band into two by columns as well
    // gives 3 + 3 * 2 = 9.
    size_t pieces;
  } const cases[] = {
      {Op("Concat", depth, two, two), 4, 8 << 20, 3},
      {Op("Concat", depth, input, two), 3, 8 << 20, 3},
      {Op("Concat", depth, "x", two), 3, 8 << 20, 0},
      {three, 3, 3 * band / 2, 0},  // elements count here, not bytes
      {three, 3, 3 * band / 2 - 1, 3},
      {resized, 2, 3 * band, 0},
      {resized, 2, 3 * band - 1, 3 + 3 * 2},  // in columns too
      {Op("SpaceToDepth", Op("Concat", depth, input, input), "x"), 2, 8 << 20, 3},
      {Op("*Output", three, "x"), 3, 8 << 20, 3},
  };
  for (int i = 0; auto const& c : cases) {
    rewritten.vtcm_size = c.vtcm;
    std::string const result = rewritten(c.op, image(20, 40, c.depth, QUInt16));
    // The inputs of a join are cut at the same places. In a set that leaves out their names, equal
    // windows count once, which gives the number of pieces rather than of slices.
    std::set<std::string> windows;  // start and size, but for the depth
    for (auto const& [id, entry] : rewritten.graph->opdefs)
      if (entry.def->name == "k::Slice_shape") {
        auto const& size = entry.def->output.max_sizes;
        std::string const of = test::text(*rewritten.graph, entry.def->inputs[0]);
        // A slice of a slice counts from the beginning of its band, so those of two bands would
        // look the same. The text of the outer slice, from its start on, keeps them apart.
        std::string const outer = of.starts_with("Slice") ? of.substr(of.rfind(", [0,")) : "";
        windows.insert(outer + test::text(*rewritten.graph, entry.def->inputs[1]) + std::to_string(size[2]));
      }
    EXPECT_EQ(windows.size(), c.pieces) << i++ << " " << result;
    EXPECT_EQ(occurrences(result, "Concat"), occurrences(result, "Concat(")) << result;
  }
}

// In VTCM a join consists of its inputs' blocks, if each begins with one of its own.
TEST(SlicesAndJoins, JoinedChannelsBeginWithABlock) {
  test::Rewriting rewritten(concat_lowering_rules);
  rewritten.leaf("x", image(8, 8, 40));
  rewritten.leaf("y", image(8, 8, 32));
  auto const join = [](Tree a, Tree b) { return Op("Concat", number(3), a, b); };
  // y would begin at channel 40, in the middle of a block of 32, so the inputs go through an
  // AlignedSlice.
  EXPECT_EQ(rewritten(join("x", "y"), image(8, 8, 72)),
            "Concat(3, AlignedSlice(x, [0, 0, 0, 0]), AlignedSlice(y, [0, 0, 0, 0]))");
  // Here y ends at channel 32, where a block ends too, and x can follow as it is.
  EXPECT_EQ(rewritten(join("y", "x"), image(8, 8, 72)), "Concat(3, y, x)");

  // A window of what a graph input is joined with: each part is padded by itself.
  Tree const joined = shaped(shape({1, 8, 8, 35}), join("y", graph_input({1, 8, 8, 3})));
  // The row of padding goes in front of both parts, so there is one window of y and one of the
  // graph input, 32 and 3 channels deep.
  std::string const result = rewritten(window(joined, {0, 1, 0, 0}, {}, {1, 9, 8, 35}), image(9, 8, 35));
  EXPECT_TRUE(result.starts_with("Concat(3, SlicePad_shape(y, [0, 1, 0, 0]")) << result;
  EXPECT_EQ(occurrences(result, "SlicePad_shape("), 2u) << result;
}

// As long as the rest doesn't fit into VTCM, where two rows take as much as eight.
TEST(SlicesAndJoins, ThinBandsAreJoinedOneByOne) {
  test::Rewriting rewritten(concat_lowering_rules);
  rewritten.leaf("x", image(2, 8));
  // Room for four blocks of 8 x 8 x 32. The five bands of two rows take one each, which is one too
  // many, so bands are split off until three are left for the innermost join.
  rewritten.vtcm_size = 4 * 8 * 8 * 32;
  auto const join = [](int rows) { return Op("Concat", number(1), Trees(rows / 2, "x")); };
  EXPECT_EQ(rewritten(join(10), image(10, 8)), "Concat(1, x, Concat(1, x, Concat(1, x, x, x)))");
  // 1200 rows are 600 bands, which leaves about 7000 bytes for each of them.
  rewritten.most_bytes = 4 << 20;
  EXPECT_NO_THROW(rewritten(join(1200), image(1200, 8))) << "takes too much memory";
}

TEST(SlicesAndJoins, ThreeProductsWithOneChannelBecomeOne) {
  struct Outputs {
    OutputDef x, a, c, join;  // the constants are a, a and c
  };
  // Joins x * a, x * a and x * c by channels, applies the rules and returns the whole Rewriting,
  // so that a caller can look into the graph as well as at its text.
  auto const rewrite = [](Outputs const& of, char const* tile_height = "8") {
    test::Rewriting rewritten(concat_rules);
    rewritten.only(2000).vtcm_size = 1;
    rewritten.options.set_option("tile_height", tile_height);
    rewritten.leaf("x", of.x);
    rewritten.constant("a", of.a, std::vector<uint32_t>(2));
    rewritten.constant("c", of.c, std::vector<uint32_t>(2));
    auto const product = [](Tag constant) { return like("x", Op("Mul", "x", constant)); };
    rewritten(Op("Concat", number(3), product("a"), product("a"), product("c")), of.join);
    return rewritten;
  };
  auto const text = [](test::Rewriting const& r) { return test::text(*r.graph, r.result); };
  // The third argument is the step. So x and a below have one channel with steps 2 and 4, and the
  // join has three with step 8.
  auto const words = [](uint32_t w, uint32_t d, float step) { return image(1, w, d, QUInt16, step); };
  OutputDef const x = words(1, 1, 2), a = words(1, 1, 4), join = words(1, 3, 8);
  // The setting for the height of the bands makes no difference here, even where it is no number.
  for (char const* const tile_height : {"8", "1", "abc"})
    EXPECT_EQ(text(rewrite({x, a, a, join}, tile_height)),
              "ForceFormat_Flat(Mul_flat(Concat(3, {0}, {0}, {0}), Tile_depth_thrice(x)))");

  // Both operands hold the codes that they are made of.
  test::Rewriting const merged = rewrite({x, a, a, join});
  Replacement const r(*merged.graph);
  // The product lies below the ForceFormat_Flat that ends the graph. Its joined constants keep
  // step 4 and the tiled x step 2; with the 8 of the join instead, the same codes would stand for
  // other numbers.
  OpRef const product = r.input(merged.result, 0);
  EXPECT_EQ(r.outdef(r.input(product, 0)).stepsize, a.stepsize);
  EXPECT_EQ(r.outdef(r.input(product, 1)).stepsize, x.stepsize);

  OutputDef const byte = image(1, 1, 1), deep = words(1, 2, 4);
  // What stands in the way, in this order: x of 8 bits, a join of 8 bits, two channels instead of
  // one, constants with different steps, and an x two columns wide.
  Outputs const left_alone[] = {{byte, a, a, join},
                                {x, a, a, image(1, 1, 3)},
                                {deep, deep, deep, words(1, 6, 8)},
                                {x, a, words(1, 1, 2), join},
                                {words(2, 1, 2), a, a, words(2, 3, 8)}};
  // Mul_flat( is not counted as Mul(, so three hits mean that the three products are still there.
  for (Outputs const& of : left_alone)
    EXPECT_EQ(occurrences(text(rewrite(of)), "Mul("), 3u) << &of - left_alone;
}

TEST(SlicesAndJoins, JoinsThatMakeNoSenseAreLeftAlone) {
  test::Rewriting rewritten(concat_rules);
  rewritten.leaf("x", image(8, 8));
  // rows is what the join claims to have, while its two inputs add up to 16.
  auto const join = [](Tree axis, uint32_t rows) {
    return shaped(shape({1, rows, 8, 32}), Op("Concat", axis, "x", "x"));
  };
  // A start of 1 along the first axis asks for a second image, which the join doesn't have.
  auto const part = [](Tree x, uint32_t image = 0) { return window(x, {}, {image, 1, 0, 0}, {1, 4, 8, 32}); };
  auto const of_rank = [&](uint32_t rank) {
    auto const ones = [=](Replacement&, OpDef const&) { return QuickShape{rank, {1, 1, 1, 1, 1, 1, 1, 1}}; };
    return Op("SlicePad_shape", join(number(1), 16), shape({}), shape({}), CALL(ones), number(0));
  };
  // An empty message means that the window is left alone without a word. Axis 4 lies beyond the
  // axes 0 to 3, twice 8 rows are not 15, and a window from row 16 of 16 finds nothing but
  // padding.
  std::pair<Tree, char const*> const cases[] = {
      {part(join("x", 16)), ""},
      {part(join(number(4), 16)), "tarsine/src/concat_opt:271:bad concat_dim=4 for rank=4 concat\n"},
      {part(join(number(1), 15)), "input sizes on dim 1 add up to 16, output size is 15\n"},
      {window(join(number(1), 16), {}, {0, 16, 0, 0}, {1, 4, 8, 32}), ""},  // all padding
      {part(join(number(1), 16), 1), ""},                                   // an image of it
      {of_rank(3), "tarsine/src/concat_opt:433:slice operation applied to concat of different rank\n"},
      {of_rank(8), ""},
  };
  for (auto const& [op, message] : cases) {
    std::string const said = test::printed_by(
        [&, op = op] { EXPECT_EQ(occurrences(rewritten(op, image(4, 8, 32, Float32)), "x, x)"), 1u); });
    // The ending and the number of lines together allow just the expected message, and for an
    // empty one no line at all.
    EXPECT_TRUE(said.ends_with(message) && occurrences(said, "\n") == occurrences(message, "\n")) << said;
  }
  rewritten.leaf("thin", image(20, 8, 1));
  EXPECT_EQ(rewritten(Op("Concat", number(3), "thin", "thin", "thin"), image(20, 8, 3, DType::UNKNOWN)),
            "Concat(3, thin, thin, thin)")
      << "its elements have no size";
}

TEST(SlicesAndJoins, WhereInputsLieInAJoin) {
  // A rule for this test alone: it turns Places into an At that holds one offset for each input of
  // the join. Counting starts at 1, behind the axis.
  test::Rewriting made([] {
    rule(1, Op("Places", "Join", "Base"), ALWAYS,
         OP_ITER(Op("At"), "I", 1, N_INPUTS("Join"), offset_into_concat("I", "Join", "Base")));
  });
  made.leaf("x", image(8, 8));
  made.leaf("y", image(16, 8));
  auto const places = [&](char const* op) {
    // The offsets start from the base given: x begins at row 100, the first y 8 rows later at 108
    // and the second another 16 later at 124.
    return made(Op("Places", Op(op, number(1), "x", "y", "y"), shape({0, 100, 1, 0})), image(40, 8));
  };
  EXPECT_EQ(places("Concat"), "At([0, 100, 1, 0], [0, 108, 1, 0], [0, 124, 1, 0])");
  EXPECT_THROW(places("Sum"), std::runtime_error);
}

// ---- Whatever the rules do, the result stays

// The code at a place of a node, by the plain meaning of each op. A graph input has another one everywhere.
int64_t code_at(Context c, OpRef x, coords at) {
  OpDef const& op = c.opdef(x);
  // Drops the k:: that names in the graph begin with.
  std::string_view const name = op.name.view().substr(3);
  // The sizes of a shape operand are its content, so this reads shapes and tensors alike.
  auto const dims = [&](int input) { return c.outdef(op.inputs.at(input)).max_sizes; };
  // Being asked for more than it has means that a node was made too small. Throwing shows this
  // even where the code would happen to be right.
  for (int d = 0; d < 4; ++d)
    if (at[d] >= op.output.max_sizes[d]) throw std::out_of_range("beyond " + std::string(name));
  // Moves the place into input 0, or gives pad if it falls outside. Places are unsigned, so one
  // before the beginning wraps: 0 - 1 becomes 4294967295, and a single comparison catches both
  // ends.
  auto const shifted = [&](auto by, int64_t pad) {
    for (int d = 0; d < 4; ++d)
      if ((at[d] += by(d)) >= dims(0)[d]) return pad;
    return code_at(c, op.inputs[0], at);
  };
  auto const pad = [&] { return c.getconst_int(op.inputs.back(), 0); };

  // Input number, image, row, column and channel are digits to the base 100, so no two places
  // share a code while each stays below 100. The 1000 on top keeps them away from the paddings
  // used below. The sum is in long long, as input 43 would already pass 32 bits.
  if (name == "*Input")
    return (((dims(0)[3] * 100ll + at[0]) * 100 + at[1]) * 100 + at[2]) * 100 + at[3] + 1000;
  if (name == "GenPad") return pad();
  if (name == "Slice_shape") return shifted([&](int d) { return dims(1)[d]; }, -1);
  // This op has no operand for the value, so it pads with the zero offset of its output.
  if (name == "Pad_shape") return shifted([&](int d) { return -dims(1)[d]; }, op.output.zero_offset);
  if (name == "Pad_value")
    return shifted([&](int d) { return -int(*c.const_element(op.inputs[1], 0, d)); }, pad());
  // Cutting off start moves the place forward and padding moves it back, which makes one shift of
  // both.
  if (name == "SlicePad_shape") return shifted([&](int d) { return dims(2)[d] - dims(1)[d]; }, pad());
  if (name != "Concat") return code_at(c, op.inputs[0], at);  // moves and formats
  int const axis = c.getconst_int(op.inputs[0], 0);
  int input = 1;
  // Each input passed takes its size off the place: row 22 in a join of 20, 12 and 10 rows is row
  // 2 of the second.
  for (; at[axis] >= dims(input)[axis]; ++input) at[axis] -= dims(input)[axis];
  return code_at(c, op.inputs[input], at);
}

// Grows a random tree of slices, pads, joins and moves whose result has exactly the size asked
// for: each op picks the sizes of its operands to make that come true. Depth limits the number of
// ops above one another.
class RandomTrees {
 public:
  explicit RandomTrees(unsigned seed) : random_(seed) {}

  Tree of(coords size, int depth) {
    // A new number for each leaf gives it codes of its own, so that inputs put in the wrong order
    // show.
    if (depth == 0) return graph_input(size, ++inputs_);
    uint32_t const kind = below(10);
    if (kind == 0)
      return shaped(shape(size),
                    Op(below(2) ? "ForceFormat_Crouton" : "flat_from_vtcm", of(size, depth - 1)));
    return shaped(shape(size), kind < 5 ? join(size, depth - 1) : cut_or_padded(size, depth - 1));
  }

 private:
  uint32_t below(uint32_t n) { return random_() % n; }
  // Zero two times out of three and sometimes in the third, so that many axes are left untouched.
  uint32_t now_and_then(uint32_t n) { return below(3) == 0 ? below(n) : 0; }

  Tree join(coords size, int depth) {
    int const axis = 1 + below(3);
    Trees inputs;
    // A piece takes at least 1 and at most what is left, so the sizes add up and the loop ends.
    // The third piece takes all the rest, which limits a join to three.
    for (uint32_t left = size[axis]; left > 0; left -= size[axis]) {
      size[axis] = inputs.size() == 2 ? left : 1 + below(left);
      inputs.push_back(of(size, below(4) == 0 ? 0 : depth));
    }
    return Op("Concat", number(axis), inputs);
  }

  Tree cut_or_padded(coords size, int depth) {
    coords before, start, smaller, larger, any;
    std::vector<Int> paddings;
    // before is less than the size and after less than what then remains, so smaller is at least
    // 1: a size of 4 with 2 before and 1 after leaves 1. larger has room for start and up to two
    // more behind the window.
    for (int d = 0; d < 4; ++d) {
      before[d] = now_and_then(size[d]);
      uint32_t const after = now_and_then(size[d] - before[d]);
      start[d] = now_and_then(3);
      smaller[d] = size[d] - before[d] - after;
      larger[d] = size[d] + start[d] + now_and_then(3);
      // Chosen for each axis by itself, so one window may pad its rows and cut its columns.
      any[d] = below(3) == 0 ? smaller[d] : larger[d];
      paddings.insert(paddings.end(), {before[d], after});
    }
    int32_t const pad = 2 + below(2);
    switch (below(4)) {
      case 0:
        return Op("Slice_shape", of(larger, depth), shape(start), shape(size));
      case 1:
        return Op("Pad_shape", of(smaller, depth), shape(before), shape(size));
      case 2:
        return Op("Pad_value", of(smaller, depth), gen_ConstMat_i32(4, paddings), number(pad));
      default:
        return window(of(any, depth), before, start, size, pad);
    }
  }

  std::mt19937 random_;
  int inputs_ = 0;
};

TEST(SlicesAndJoins, RandomGraphsKeepTheirResult) {
  // plain has no rules and builds the tree as it stands, which gives the result to compare with.
  test::Rewriting plain, rewritten({slice_and_pad_rules, concat_rules});
  rewritten.options.tile_height = 2;
  constexpr coords size = {1, 5, 4, 3};
  OutputDef const output = {4, QUint8, {1, 5, 4, 3}, 3, 1};
  for (unsigned seed = 0; seed < 1500; ++seed) {
    Tree const tree = RandomTrees(seed).of(size, 2 + seed % 3);
    // Odd seeds have plenty of VTCM and even ones 100 bytes, so rules that depend on the room are
    // tried both ways.
    rewritten.vtcm_size = seed % 2 ? 8 << 20 : 100;
    std::string const before = plain(tree, output);
    std::string after;
    test::printed_by([&] { after = rewritten(tree, output); });  // some windows are all padding
    Replacement const old_graph(*plain.graph), new_graph(*rewritten.graph);
    size_t wrong = 0;
    kernels::each_coords(size, [&](coords at) {
      wrong += code_at(old_graph, plain.result, at) != code_at(new_graph, rewritten.result, at);
    });
    ASSERT_EQ(wrong, 0u) << before << "\nbecame\n" << after;
  }
}

// ---- Whole graphs

template <class T> uint32_t integers(test::Client& n, coords size, std::vector<T> const& data) {
  return n.constant(test::Client::def(size, Int32), data);
}

TEST(SlicesAndJoinsThreaded, PadWithTheirValue) {
  test::Client n;
  uint32_t const floats = n.input({1, 1, 2, 1}, Float32);
  // Pairs of in front and behind for each axis: here one column in front.
  uint32_t const paddings = integers<int32_t>(n, {1, 1, 4, 2}, {0, 0, 0, 0, 1, 0, 0, 0});
  uint32_t const padded = n.node("Pad_value", {floats, paddings, n.scalar(5.5f)}, {1, 1, 3, 1}, Float32);
  uint32_t const joined =
      n.node("Concat", {integers<int32_t>(n, {1, 1, 1, 1}, {2}), padded, floats}, {1, 1, 5, 1}, Float32);
  // 16777217 is the first whole number that a float can't hold; it would become 16777216. It has
  // to come out unchanged, so the padding must not pass through a float.
  int32_t const no_float = (1 << 24) + 1;
  uint32_t const whole = n.node(
      "Pad_value",
      {integers<int32_t>(n, {1, 1, 1, 1}, {7}), paddings, integers<int32_t>(n, {1, 1, 1, 1}, {no_float})},
      {1, 1, 2, 1}, Int32);
  n.output({joined, whole});
  std::vector<Bytes> const results = n.run({bytes_of(std::vector<float>{1, 2})});
  EXPECT_EQ(results[0], bytes_of(std::vector<float>{5.5f, 1, 2, 1, 2}));
  EXPECT_EQ(results[1], bytes_of(std::vector<int32_t>{no_float, 7}));
}

// Whatever ops are merged or made anew, a code goes on meaning the same number.
TEST(SlicesAndJoinsThreaded, CodesKeepTheirMeaning) {
  using Codes = std::vector<int8_t>;
  auto const one_in_front = [](test::Client& n) {
    return integers<int32_t>(n, {1, 1, 4, 2}, {0, 0, 0, 0, 1, 0, 0, 0});
  };
  auto const first = [](test::Client& n, uint32_t x, uint32_t columns, kernels::encoding e) {
    return n.node("Slice_shape", {x, n.shape({}), n.shape({1, 1, columns, 1})}, {1, 1, columns, 1}, QInt8, e);
  };

  test::Client padded;
  uint32_t const x = padded.input({1, 1, 2, 1}, QInt8, {1, 0});
  uint32_t const with_code =
      padded.node("Pad_value", {x, one_in_front(padded), padded.integer(4)}, {1, 1, 3, 1}, QInt8, {1, 0});
  // The pad is also the zero offset of the output, so the padding stands for the number 0.
  auto const window = [&](uint32_t of, uint32_t before, uint32_t columns, int32_t pad) {
    return padded.node("SlicePad_shape",
                       {of, padded.shape({0, 0, before, 0}), padded.shape({}),
                        padded.shape({1, 1, columns, 1}), padded.integer(pad)},
                       {1, 1, columns, 1}, QInt8, {1, pad});
  };
  // The first output takes 4, 1 out of 4, 1, 2 and goes from step 1 to 0.5, which makes 8, 2. In
  // the second the inner window stands for the numbers 0, 1, 2 with offset -5; the outer one keeps
  // 0 and 1 with offset 3, which makes 3, 4.
  padded.output({first(padded, with_code, 2, {0.5f, 0}), window(window(x, 1, 3, -5), 0, 2, 3)});
  std::vector<Bytes> const results = padded.run({bytes_of(Codes{1, 2})});
  EXPECT_EQ(results[0], bytes_of(Codes{8, 2}));
  EXPECT_EQ(results[1], bytes_of(Codes{3, 4}));

  // A join has its inputs made in its own encoding.
  test::Client joined;
  std::vector<uint32_t> const in = joined.nodes(
      "Input", {},
      {test::Client::def({1, 1, 1, 2}, Float32), test::Client::def({1, 1, 1, 2}, QUint8, {0.5f, 0})});
  auto const node = [&](char const* op, uint32_t x, kernels::encoding e) {
    return joined.node(op, {x}, {1, 1, 1, 2}, QUint8, e);
  };
  auto const join_of = [&](uint32_t x, kernels::encoding e) {
    uint32_t const other = node("Nop", in[1], {1, 0});
    return joined.node("Concat", {joined.integer(3), x, other}, {1, 1, 1, 4}, QUint8, e);
  };
  // -3 and 3 become 0 and 3, or 100 and 106 in the join. If the clamping got lost when these ops
  // are made anew with offset 100, -3 would come out as 94.
  uint32_t const clamped = node("TKA_Relu", node("TKA_Quantize", in[0], {0.5f, 0}), {0.5f, 0});
  // in[1] holds the codes 10 and 20 with step 0.5, the numbers 5 and 10: codes 110 and 120 in the
  // first join, 5 and 10 in the second. NullRequant keeps the codes and changes their step to 2,
  // so there they stand for 20 and 40.
  joined.output({join_of(clamped, {0.5f, 100}), join_of(node("NullRequant", in[1], {2, 0}), {1, 0})});
  std::vector<Bytes> const joins =
      joined.run({bytes_of(std::vector<float>{-3, 3}), bytes_of(std::vector<uint8_t>{10, 20})});
  EXPECT_EQ(joins[0], bytes_of(std::vector<uint8_t>{100, 106, 110, 120}));
  EXPECT_EQ(joins[1], bytes_of(std::vector<uint8_t>{20, 40, 5, 10}));
}

TEST(SlicesAndJoinsThreaded, ASizeOfZeroIsAllTheRest) {
  test::Client n;
  uint32_t const rows = n.input({1, 3, 1, 1}, QUint8);
  n.output(
      {n.node("Slice_shape", {rows, n.shape({0, 1, 0, 0}), n.shape({1, 0, 1, 1})}, {1, 2, 1, 1}, QUint8)});
  EXPECT_EQ(n.run({bytes_of(std::vector<uint8_t>{201, 202, 203})})[0],
            bytes_of(std::vector<uint8_t>{202, 203}));
}

TEST(SlicesAndJoinsThreaded, BadGraphsEndWithAMessage) {
  using Build = uint32_t (*)(test::Client&);
  // The huge tensors lie between a small input and a small output, so their size matters to the
  // preparation and not to the data of the test.
  std::pair<Build, char const*> const cases[] = {
      {[](test::Client& n) {  // paddings that only the run will know
         uint32_t const x = n.input({1, 1, 4, 2}, Int32);
         return n.node("Pad_value", {x, x, n.integer(0)}, {1, 1, 4, 2}, Int32);
       },
       "operand is no constant of this size"},
      {[](test::Client& n) {  // half a billion bands
         uint32_t const high = n.node("Relu6", {n.input({1, 2, 1, 1}, QUint8)}, {1, ~0u, 1, 1}, QUint8);
         return n.node("Relu6", {high}, {1, 1, 1, 1}, QUint8);
       },
       "rewriting takes too much memory"},
      {[](test::Client& n) {  // few pieces along each axis, but of each piece again
         uint32_t const huge = n.node("Relu6", {n.input({2, 2, 1, 2}, QUint8)}, {999, 9999, 9, 9999}, QUint8);
         return n.node("Relu6", {huge}, {1, 1, 1, 1}, QUint8);
       },
       "split of a tensor that no memory holds"},
  };
  for (auto const& [build, reason] : cases) {
    test::Client n;
    n.output({build(n)});
    EXPECT_PRED2(test::mentions, test::printed_by([&] { EXPECT_EQ(n.prepare(), 99); }),
                 "tarsine/src/graph:2970:Exception during graph prepare with " + std::string(reason) + "\n");
  }
}

TEST(SlicesAndJoinsThreaded, BandsWithoutChannelsAreCutOnce) {
  // Without channels a piece holds no bytes, whichever way it is cut. Preparing has to come to an
  // end even so.
  coords const size = {2, 15, 5, 0};
  test::Client n;
  n.output({n.node("HardSwish", {n.input(size, QUint8)}, size, QUint8)});
  EXPECT_EQ(n.prepare(), 0);
}

// Each join is of the one before, twice over or with a row more. Few nodes stand for a huge tree.
TEST(SlicesAndJoins, TowersOfJoinsEnd) {
  // Doubled, each level joins the last one with itself: 90 levels are few nodes but 2^90 paths
  // down to the leaf. Code that follows every path, instead of visiting a node once, would not
  // come to an end.
  auto const rewrite_tower = [](int levels, int axes, bool doubled) {
    Graph g(1);
    OutputDef d = image(1, 1, 2, Float32);
    OpDef const as(g, {1}, {}, {}, &d);
    Replacement r(g);
    OpRef top = r.gen_node("x", {}, as);
    for (int i = 0; i < levels; ++i) {
      int const axis = i % axes;
      d.max_sizes[axis] *= doubled ? 2 : 1;
      // The vector starts as copies of top and its first element then becomes the axis, so three
      // make a join of two inputs and two a join of one.
      std::vector<OpRef> inputs(doubled ? 3 : 2, top);
      inputs[0] = g.gen_Const_scalar_int32(as, axis);
      top = r.gen_node("Concat", inputs, as.make_output_exemplar(&d, nullptr));
    }
    d.max_sizes[3] = 1;
    OpRef const zeros = r.gen_Shape(as, {4}), size = r.gen_Shape(as, QuickShape::of(d));
    // A window one channel deep lies on top of the tower, so that rules which look through joins
    // for the parts they need have to deal with all of it.
    top =
        r.gen_node("SlicePad_shape", {top, zeros, zeros, size, zeros}, as.make_output_exemplar(&d, nullptr));
    g.make_op_node(pelk::make_opname("Sink"), {1}, {top}, nullptr);
    return pelk::rewrite(g, test::Rewriting(concat_rules).passes);
  };
  EXPECT_EQ(rewrite_tower(30'000, 2, false), 0);
  // Drawn into one join, 18 doublings would make 2^18 = 262144 inputs.
  EXPECT_EQ(rewrite_tower(18, 1, true), 0);  // too many inputs for one join
  // Three axes are doubled 30 times each. A size of 2^30 still fits 32 bits, while the product of
  // all sizes no longer fits 64.
  EXPECT_EQ(rewrite_tower(90, 3, true), 0);
}

}  // namespace
}  // namespace rules
