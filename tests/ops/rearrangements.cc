// Exchanges between space and depth, or space and batch.
#include <climits>

#include "include/rule_families.h"
#include "tests/support/client.h"
#include "tests/support/ops.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// Compares the ops that trade the rows and columns of a cell for channels or images with small
// reference functions. Given the operands and a place in the result, such a function fetches the
// input element that belongs there; an OpCase takes it, with operands and result size, to
// expect_right_everywhere. The references check no sizes, so their cases must divide evenly. Other
// tests read the names of the ops in a graph, or the status of an op or of prepare for sizes that
// contradict each other.
Operand block(float rows, float columns) { return constant({1, 1, 1, 2}, integers, {rows, columns}); }
// What is cut off or added: above, below, to the left, to the right.
Operand sides(std::vector<float> const& four) { return constant({1, 1, 2, 2}, integers, four); }

using Size = std::array<uint32_t, 2>;  // of a cell

// Where an element comes from, if the first rows and columns are cut off.
auto depth_to_space(Size of, Size cut = {}) {
  return [=](Nodes const& in, coords c) {
    // The cut is added before anything is divided, as the place in a cell is counted in the uncut
    // image. Channels are shared among the places: 12 of them and a 2 x 2 cell leave a depth of 3.
    uint32_t const y = c[1] + cut[0], x = c[2] + cut[1], depth = in[0].size[3] / (of[0] * of[1]);
    // Places are counted row by row, and each owns a run of neighbouring channels. With a 2 x 2
    // cell and depth 3, {0, 3, 4, 1} is at place 2 of its cell and comes from {0, 1, 2, 7}.
    return in[0].at({c[0], y / of[0], x / of[1], (y % of[0] * of[1] + x % of[1]) * depth + c[3]});
  };
}
auto batch_to_space(Size of, Size cut = {}) {
  return [=](Nodes const& in, coords c) {
    uint32_t const y = c[1] + cut[0], x = c[2] + cut[1], images = in[0].size[0] / (of[0] * of[1]);
    // Here a place owns a run of images: of 12 with a 2 x 3 cell, image 1 at place 4 is input
    // image 4 * 2 + 1 = 9.
    return in[0].at({(y % of[0] * of[1] + x % of[1]) * images + c[0], y / of[0], x / of[1], c[3]});
  };
}
auto space_to_depth(Size of) {
  return [=](Nodes const& in, coords c) {
    uint32_t const depth = in[0].size[3], place = c[3] / depth;
    // With depth 5 and a 2 x 3 cell, channel 22 is place 4, that is row 1 and column 1 of the
    // cell, and channel 2 there.
    return in[0].at({c[0], c[1] * of[0] + place / of[1], c[2] * of[1] + place % of[1], c[3] % depth});
  };
}
auto space_to_batch(Size of, Size padded = {}) {
  return [=](Nodes const& in, coords c) {
    uint32_t const place = c[0] / in[0].size[0];
    // The subtraction is unsigned: above or left of the image it wraps to a huge number, so one
    // comparison with the size finds padding on both sides. With one padded column, 0 - 1 is
    // 4294967295.
    uint32_t const y = c[1] * of[0] + place / of[1] - padded[0], x = c[2] * of[1] + place % of[1] - padded[1];
    bool const inside = y < in[0].size[1] && x < in[0].size[2];
    return inside ? in[0].at({c[0] % in[0].size[0], y, x, c[3]}) : 0.0f;
  };
}

TEST(Rearrangements, AreRightEverywhere) {
  auto const to_space = [](coords in, Format from, Format to, Size of, coords out) {
    return OpCase{"TKA_DepthToSpace", {data(in, from), block(of[0], of[1])}, {{out, to, depth_to_space(of)}}};
  };
  auto const to_depth = [](coords in, Format from, Format to, Size of, coords out) {
    return OpCase{"TKA_SpaceToDepth", {data(in, from), block(of[0], of[1])}, {{out, to, space_to_depth(of)}}};
  };
  auto const from_batch = [](coords in, Format f, Size of, Size cut, coords out) {
    // One row is cut below and no column at the right; the reference learns of it through the
    // result's size alone: 3 * 2 rows, less 1 above and 1 below, are 4.
    return OpCase{"TKA_BatchToSpace",
                  {data(in, f), block(of[0], of[1]), sides({float(cut[0]), 1, float(cut[1]), 0})},
                  {{out, f, batch_to_space(of, cut)}}};
  };
  auto const into_batch = [](coords in, Format f, Size of, Size padded, coords out) {
    // With the row added below, the padded size must be a multiple of the cell: 5 + 0 + 1 rows are
    // 3 cells of 2, and 9 + 1 columns are 5.
    return OpCase{"TKA_SpaceToBatch",
                  {data(in, f), block(of[0], of[1]), sides({float(padded[0]), 1, float(padded[1]), 0})},
                  {{out, f, space_to_batch(of, padded)}}};
  };
  for (OpCase const& c : {
           to_space({1, 5, 7, 12}, bytes, finer_bytes, {2, 2}, {1, 10, 14, 3}),
           to_space({2, 5, 7, 27}, bytes, bytes, {3, 3}, {2, 15, 21, 3}),
           to_space({1, 5, 7, 24}, words, words, {2, 2}, {1, 10, 14, 6}),
           to_space({1, 5, 7, 128}, bytes, bytes, {2, 2}, {1, 10, 14, 32}),
           to_space({1, 5, 7, 8}, halves, halves, {2, 2}, {1, 10, 14, 2}),
           to_space({1, 5, 7, 96}, words, finer_words, {1, 3}, {1, 5, 21, 32}),
           to_space({1, 5, 7, 36}, bytes, finer_bytes, {2, 3}, {1, 10, 21, 6}),
           to_space({1, 5, 7, 12}, floats, floats, {2, 3}, {1, 10, 21, 2}),
           to_space({1, 5, 7, 12}, signed_bytes, bytes, {2, 2}, {1, 10, 14, 3}),
           to_space({1, 24, 9, 12}, bytes, bytes, {2, 2}, {1, 48, 18, 3}),  // in bands
           to_space({1, 3, 200, 9}, bytes, bytes, {3, 3}, {1, 9, 600, 1}),  // in columns
           to_depth({1, 6, 9, 5}, bytes, finer_bytes, {2, 3}, {1, 3, 3, 30}),
           to_depth({2, 20, 6, 3}, words, words, {2, 2}, {2, 10, 3, 12}),
           to_depth({1, 6, 9, 5}, halves, halves, {3, 1}, {1, 2, 9, 15}),
           to_depth({1, 6, 9, 5}, floats, floats, {3, 1}, {1, 2, 9, 15}),
           to_depth({1, 6, 9, 5}, signed_bytes, bytes, {3, 1}, {1, 2, 9, 15}),
           from_batch({4, 3, 5, 37}, bytes, {2, 2}, {1, 0}, {1, 4, 10, 37}),
           from_batch({12, 3, 5, 5}, words, {2, 3}, {0, 2}, {2, 5, 13, 5}),
           from_batch({4, 3, 5, 5}, floats, {4, 1}, {1, 0}, {1, 10, 5, 5}),
           from_batch({4, 12, 5, 300}, bytes, {2, 2}, {1, 0}, {1, 22, 10, 300}),
           into_batch({1, 39, 9, 70}, bytes, {2, 2}, {0, 1}, {4, 20, 5, 70}),
           into_batch({1, 5, 9, 37}, bytes, {2, 2}, {0, 1}, {4, 3, 5, 37}),
           into_batch({2, 6, 9, 5}, words, {3, 1}, {2, 0}, {6, 3, 9, 5}),
           into_batch({1, 5, 9, 5}, floats, {2, 2}, {0, 1}, {4, 3, 5, 5}),
           into_batch({1, 5, 9, 5}, halves, {2, 2}, {0, 1}, {4, 3, 5, 5}),
       })
    expect_right_everywhere(c);
}

// Where their data are there already, or their result is wanted there.
TEST(Rearrangements, StayInFastMemory) {
  auto const expect_no_way_back = [](OpCase const& c) {
    for (Place const place : {Place::vtcm, Place::croutons})
      for (std::string const& op : ops_made(c, place))
        EXPECT_FALSE(op.ends_with("from_vtcm")) << op << " beside " << c.op << " " << name_of(place);
  };
  // Pairs with equally many elements for a 2 x 2 cell: 16 * 16 * 32 is 8 * 8 * 128, and 16 * 16 *
  // 3 is 8 * 8 * 12.
  coords const image = {1, 16, 16, 32}, cells = {1, 8, 8, 128}, small = {1, 16, 16, 3}, few = {1, 8, 8, 12};
  Size const two = {2, 2};
  expect_no_way_back(
      {"TKA_SpaceToDepth", {data(image, floats), block(2, 2)}, {{cells, floats, space_to_depth(two)}}});
  for (Format const& f : {bytes, words})
    for (OpCase const& c : {
             OpCase{"TKA_SpaceToDepth", {data(image, f), block(2, 2)}, {{cells, f, space_to_depth(two)}}},
             OpCase{"TKA_SpaceToDepth", {data(small, f), block(2, 2)}, {{few, f, space_to_depth(two)}}},
             OpCase{"TKA_DepthToSpace", {data(cells, f), block(2, 2)}, {{image, f, depth_to_space(two)}}},
             OpCase{"TKA_DepthToSpace", {data(few, f), block(2, 2)}, {{small, f, depth_to_space(two)}}},
             OpCase{"TKA_BatchToSpace",
                    {data({4, 8, 8, 32}, f), block(2, 2), sides({0, 0, 0, 0})},
                    {{image, f, batch_to_space(two)}}},
         })
      expect_no_way_back(c);

  // Behind an op that knows no fast memory, the data are moved, not the result.
  Client n;
  uint32_t const x = n.node("Nop", {n.input(image, DType::QUint8)}, image, DType::QUint8),
                 cell = n.constant<int32_t>(Client::def({1, 1, 1, 2}, DType::Int32), {2, 2});
  uint32_t const cut = n.node("TKA_SpaceToDepth", {x, cell}, cells, DType::QUint8);
  n.output({n.node(rules::croutons.into, {cut}, cells, DType::QUint8)});
  ASSERT_EQ(n.prepare(), 0);
  std::vector<std::string> const ops = ops_of(n.graph());
  // The names are compared by where they first appear: the move into croutons has to come before
  // the transpose. If the result were moved instead, it would come after.
  EXPECT_LT(std::ranges::find(ops, rules::croutons.into), std::ranges::find(ops, "Transpose_impl"));
}

// Sizes from a client or a stored graph.
TEST(Rearrangements, RefuseWhatDoesNotFit) {
  Ops t;
  // Each op is run by itself and its status compared. Cells whose product is 2^32, as 1 << 16
  // twice, or INT_MIN times 2, would count as 0 in 32 bits, so the extents must be refused before
  // such a product is trusted.
  struct {
    char const* op;
    coords in, out;
    int32_t rows, columns;
    GraphStatus status;
  } const cases[] = {
      {"DepthToSpace", {1, 3, 4, 12}, {1, 6, 8, 3}, 2, 2, 0},
      {"DepthToSpace", {1, 3, 4, 12}, {1, 6, 8, 4}, 2, 2, -1},
      {"DepthToSpace", {1, 3, 4, 12}, {2, 6, 8, 3}, 2, 2, -1},
      {"DepthToSpace", {1, 3, 4, 12}, {1, 3, 4, 12}, 0, 2, -1},
      {"DepthToSpace", {1, 3, 4, 12}, {1, 3, 4, 12}, 1 << 16, 1 << 16, -1},
      {"BatchToSpace", {4, 3, 4, 5}, {1, 6, 8, 5}, 2, 2, 0},
      {"BatchToSpace", {4, 3, 4, 5}, {0, 6, 8, 5}, 2, 2, -1},
      {"BatchToSpace", {4, 3, 4, 5}, {1, 6, 8, 5}, 3, 1, -1},
      {"BatchToSpace", {4, 3, 4, 5}, {1, 6, 8, 5}, 1 << 16, 1 << 16, -1},
      {"SpaceToBatch", {1, 6, 8, 5}, {4, 3, 4, 5}, 2, 2, 0},
      {"SpaceToBatch", {1, 6, 8, 5}, {4, 3, 4, 5}, 4, 1, -1},
      {"SpaceToBatch", {1, 6, 8, 5}, {5, 3, 4, 5}, 2, 2, -1},
      {"SpaceToBatch", {1, 6, 8, 5}, {4, 3, 4, 5}, INT_MIN, 2, -1},
      {"SpaceToDepth", {1, 6, 8, 5}, {1, 3, 4, 20}, 2, 2, 0},
      {"SpaceToDepth", {1, 6, 8, 5}, {1, 3, 4, 19}, 2, 2, 255},
      {"SpaceToDepth", {1, 6, 8, 5}, {2, 3, 4, 20}, 2, 2, 255},
      {"SpaceToDepth", {1, 6, 8, 5}, {1, 3, 4, 20}, 2, 0, 255},
  };
  for (auto const& c : cases) {
    auto& size = t.make<cls::Int32>({1, 1, 1, 2});
    int32_t const cell[] = {c.rows, c.columns};
    std::memcpy(size.raw_data(), cell, sizeof cell);
    std::vector<Tensor const*> operands = {&t.make<cls::QUint8Crouton>(c.in), &size};
    // SpaceToBatch has its padding as a third operand, here a single 0 for none. One side is a
    // std::string because two char const* would be compared by address.
    if (c.op == std::string("SpaceToBatch")) operands.push_back(t.integer(0));
    OpPtr const op = t.make_op(c.op, operands, {t.def(c.out, DType::QUint8)});
    EXPECT_EQ(t.run(*op), c.status) << c.op << " case " << &c - cases;
  }
  // One number is for both sides.
  auto& in = t.make<cls::PlainFloat>({1, 3, 4, 12});
  EXPECT_EQ(t.run(*t.make_op("DepthToSpace", {&in, t.integer(2)}, {t.def({1, 6, 8, 3}, DType::Float32)})), 0);
}

// The rest of it would only fill memory: gigabytes, if a client likes.
TEST(SpaceToBatch, ImagesArePaddedNoFurtherThanTheResultHolds) {
  // The result's 3 rows in cells of 2 hold 6 rows of the padded image, so 2 below the 4 fit
  // exactly. With 4 below there would be 8 rows, or 4 per image, and 4 + INT32_MAX does not even
  // fit in an int32_t. prepare has to tell; nothing is run.
  auto const is_taken = [](int32_t below) {
    Client n;
    auto const integers = [&](coords size, std::vector<int32_t> const& x) {
      return n.constant(Client::def(size, DType::Int32), x);
    };
    uint32_t const x = n.input({1, 4, 4, 1}, DType::QUint8), cell = integers({1, 1, 1, 2}, {2, 2});
    n.output({n.node("TKA_SpaceToBatch", {x, cell, integers({1, 1, 2, 2}, {0, below, 0, 0})}, {4, 3, 2, 1},
                     DType::QUint8)});
    return !failed(n.prepare());
  };
  EXPECT_TRUE(is_taken(2));
  EXPECT_FALSE(is_taken(4));
  EXPECT_FALSE(is_taken(INT32_MAX));
}

}  // namespace
}  // namespace test
