// What becomes of slices, pads and joins in a graph.
#include <gtest/gtest.h>

#include "include/op_units.h"
#include "tests/support/rewriting.h"

namespace rules {
namespace {

OutputDef image(uint32_t h, uint32_t w, uint32_t d = 32) { return {4, QUint8, {1, h, w, d}, 0, 1}; }

TEST(SlicesAndJoins, BecomeFewerAndSmaller) {
  test::Rewriting rewritten({slice_and_pad_rules, concat_rules});
  rewritten.leaf("x", image(20, 8));
  rewritten.leaf("y", image(12, 8));
  rewritten.leaf("z", image(10, 8));
  rewritten.leaf("fine", {4, QUint8, {1, 20, 8, 32}, 0, 0.5f});
  int32_t const one_row[4][2] = {{0, 0}, {1, 1}, {0, 0}, {0, 0}};
  auto const bytes = std::as_bytes(std::span(one_row));
  rewritten.constant("rows", {4, Int32, {1, 1, 4, 2}}, {bytes.begin(), bytes.end()});

  auto const slice = [](Tree x, int row, int rows) {
    return shaped(gen_Shape(1, rows, 8, 32),
                  Op("Slice_shape", x, gen_Shape(0, row, 0, 0), gen_Shape(1, rows, 8, 32)));
  };
  Tree const zero = gen_ConstScalar_i32(0), rows = gen_ConstScalar_i32(1);
  Tree const joined = shaped(gen_Shape(1, 42, 8, 32), Op("Concat", rows, "x", "y", "z"));
  struct {
    Tree op;
    OutputDef output;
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
      {slice(Op("Pad_value", "x", "rows", zero), 1, 20), image(20, 8), "x"},
      {Op("SlicePad_shape", "x", gen_Shape(0, 10, 0, 0), gen_Shape(0, 2, 0, 0), gen_Shape(1, 4, 8, 32), zero),
       image(4, 8), "GenPad([1, 4, 8, 32], 0)"},
      // Parts of a join.
      {slice(joined, 0, 20), image(20, 8), "x"},
      {slice(joined, 22, 4), image(4, 8), "SlicePad_shape(y, [0, 0, 0, 0], [0, 2, 0, 0], [1, 4, 8, 32], 0)"},
      {slice(joined, 30, 5), image(5, 8),
       "SlicePad_shape(Concat(1, y, z), [0, 0, 0, 0], [0, 10, 0, 0], [1, 5, 8, 32], 0)"},
      {Op("Concat", rows, joined, "x"), image(62, 8), "Concat(1, x, y, z, x)"},
      {Op("Concat", rows, "x"), image(20, 8), "x"},
      {Op("ForceFormat_Crouton", joined), image(42, 8),
       "Concat(1, ForceFormat_Crouton(x), ForceFormat_Crouton(y), ForceFormat_Crouton(z))"},
      {Op("Concat", gen_ConstScalar_i32(3), Op("Sum", "x"), Op("Sum", "fine")), image(20, 8, 64),
       "Concat(3, Sum(x), Sum(fine))"},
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
  Tree const grid =
      shaped(gen_Shape(1, 16, 16, 32), Op("Concat", gen_ConstScalar_i32(1), row("a", "b"), row("c", "d")));
  auto const window = [&](int h, int w, int rows, int columns) {
    return rewritten(Op("SlicePad_shape", grid, gen_Shape(0, 0, 0, 0), gen_Shape(0, h, w, 0),
                        gen_Shape(1, rows, columns, 32), gen_ConstScalar_i32(0)),
                     image(rows, columns));
  };
  EXPECT_EQ(window(9, 10, 4, 4), "SlicePad_shape(d, [0, 0, 0, 0], [0, 1, 2, 0], [1, 4, 4, 32], 0)");
  EXPECT_EQ(window(0, 8, 16, 8), "Concat(1, b, d)");
  EXPECT_EQ(window(6, 6, 4, 4),
            "SlicePad_shape(Concat(1, Concat(2, a, b), Concat(2, c, d)), [0, 0, 0, 0], "
            "[0, 6, 6, 0], [1, 4, 4, 32], 0)");
}

}  // namespace
}  // namespace rules
