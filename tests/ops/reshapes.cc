// Ops that only rearrange: reshapes, slices with strides, look-ups, tiles, splits.
#include "tests/support/ops.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// Checks ops that move, pick or repeat elements. Tests of right results hand over a lambda that
// finds the input element for a place in the result, and many go through several formats, since an
// op may treat them differently. A few run a single op or a small network on values chosen by
// hand. The last test builds graphs whose operands and results contradict each other and wants
// prepare or execute to fail, with some fitting ones in between as a counter-check. index_of
// numbers elements with the channel running fastest, the order that a reshape keeps.
size_t index_of(coords size, coords c) { return ((c[0] * size[1] + c[1]) * size[2] + c[2]) * size[3] + c[3]; }

TEST(Reshapes, KeepTheOrderOfElements) {
  struct {
    char const* op;
    coords from, to;
  } const cases[] = {{"TKA_Reshape", {1, 9, 7, 6}, {1, 7, 27, 2}},
                     {"TKA_Reshape", {1, 9, 7, 37}, {1, 1, 1, 9 * 7 * 37}},
                     {"TKA_Squeeze", {2, 5, 1, 40}, {1, 2, 5, 40}},
                     {"TKA_Reshape", {22, 1, 1, 33}, {2, 1, 11, 33}},  // pixels that become columns
                     {"TKA_Reshape", {1, 3, 17, 8}, {3, 17, 2, 4}},    // columns that become rows
                     {"TKA_Reshape", {3, 4, 5, 6}, {1, 3, 10, 12}}};   // images that become rows
  for (auto const& [op, from, to] : cases) {
    SCOPED_TRACE(&op - &cases[0].op);
    // The place in the result becomes a number, and the input's values are read by that number, so
    // both sizes must have equally many elements. From {1, 9, 7, 6} to {1, 7, 27, 2}, place {0, 0,
    // 3, 1} is number 7, the input's {0, 0, 1, 1}.
    auto const plain = [to = to](Nodes const& in, coords c) { return in[0].values[index_of(to, c)]; };
    for (Format const& f : {bytes, words, floats, halves, integers, signed_bytes, signed_words, wide_codes})
      expect_right_everywhere({op, {data(from, f)}, {{to, f, plain}}});
    expect_right_everywhere({op, {data(from, bytes)}, {{to, finer_bytes, plain}}, {.tolerance = 1}});
  }
}

TEST(Splits, TakeTheirPart) {
  coords const image = {1, 5, 7, 12};
  // 4 and 7 are where parts begin, not their sizes: 12 channels become 4, 3 and 5, and a part
  // reads on from its beginning.
  auto const from = [](uint32_t channel) {
    return [=](Nodes const& in, coords c) { return in[0].at({c[0], c[1], c[2], c[3] + channel}); };
  };
  for (Format const& f : {bytes, words, floats, halves, integers, signed_bytes})
    expect_right_everywhere(
        {"TKA_Split",
         {data(image, f), integer(-1), constant({1, 1, 1, 2}, integers, {4, 7})},
         {{{1, 5, 7, 4}, f, from(0)}, {{1, 5, 7, 3}, f, from(4)}, {{1, 5, 7, 5}, f, from(7)}}});
}

// Ranges {begin, end, stride}, and what they are after all.
TEST(StridedSlices, TakeTheElementsOfTheirRanges) {
  struct {
    // A set bit in a mask sets aside the begin or end of its axis: with 2 and 10, rows {5, 3, 2}
    // run from 0 to the end, and channels reach 40 although their end is 0. Negative numbers count
    // from the end, so columns -3 to -1 of 8 are 5 and 6. An end of 100 is cut to the image. With
    // shrink 2, row 4 is taken alone, whatever its end and stride.
    std::vector<float> ranges;
    int begin_mask, end_mask, shrink;
    coords size, start;
    std::array<int, 4> step;
  } const cases[] = {
      {{0, 1, 1, 1, 9, 2, 0, 8, 3, 0, 40, 1}, 0, 0, 0, {1, 4, 3, 40}, {0, 1, 0, 0}, {1, 2, 3, 1}},
      {{0, 1, 1, 1, 9, 2, 0, 8, 2, 0, 40, 1}, 0, 0, 0, {1, 4, 4, 40}, {0, 1, 0, 0}, {1, 2, 2, 1}},
      {{0, 1, 1, 0, 9, 2, 0, 8, 2, 0, 40, 1}, 0, 0, 0, {1, 5, 4, 40}, {0, 0, 0, 0}, {1, 2, 2, 1}},
      {{0, 1, 1, 3, 9, 1, 1, 8, 1, 0, 40, 1}, 0, 0, 0, {1, 6, 7, 40}, {0, 3, 1, 0}, {1, 1, 1, 1}},
      {{0, 1, 1, 8, 9, 1, 0, 8, 1, 5, 40, 7}, 0, 0, 0, {1, 1, 8, 5}, {0, 8, 0, 5}, {1, 1, 1, 7}},
      {{0, 1, 1, -1, 0, -1, 0, 100, 2, 0, 40, 1}, 0, 2, 0, {1, 9, 4, 40}, {0, 8, 0, 0}, {1, -1, 2, 1}},
      {{0, 1, 1, 5, 3, 2, -3, -1, 1, 0, 0, 1}, 2, 10, 0, {1, 5, 2, 40}, {0, 0, 5, 0}, {1, 2, 1, 1}},
      {{0, 1, 1, 4, 0, 5, 0, 8, 1, 0, 40, 1}, 0, 0, 2, {1, 1, 8, 40}, {0, 4, 0, 0}, {1, 1, 1, 1}},
      {{0, 1, 1, 0, 9, 1, 0, 8, 1, 0, 40, 1}, 0, 0, 0, {1, 9, 8, 40}, {}, {1, 1, 1, 1}},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(&c - cases);
    auto const plain = [&](Nodes const& in, coords at) {
      // A step may be -1 while places are unsigned: the product wraps, and the sum wraps back, so
      // place 3 from a start of 8 is 5.
      for (int i = 0; i < 4; ++i) at[i] = c.start[i] + at[i] * c.step[i];
      return in[0].at(at);
    };
    auto const expect_right = [&](Format const& from, Format const& to) {
      expect_right_everywhere({"TKA_StridedSlice",
                               {data({1, 9, 8, 40}, from), constant({1, 1, 4, 3}, integers, c.ranges),
                                integer(c.begin_mask), integer(c.end_mask), integer(c.shrink)},
                               {{c.size, to, plain}}});
    };
    for (Format const& f : {bytes, words, floats, halves, integers, signed_bytes, signed_words, wide_codes})
      expect_right(f, f);
    expect_right(signed_words, floats);
    expect_right(halves, floats);
  }
}

TEST(StridedSlices, OfSlicesMayHaveAnyStep) {
  CheckedNetwork n;
  coords const one = {1, 1, 1, 1};
  Node const x = n.inputs({{{1, 1, 1, 8}, floats}})[0];
  auto const first_from = [&](Node const& from, float begin) {
    // The end is the input's size and the stride reaches far past it, so the element at begin is
    // the one that remains. The second slice then reads a tensor of one element with that same
    // stride.
    Node const ranges = n.constant(Node{0, {1, 1, 1, 3}, integers, {begin, float(from.size[3]), 100000}});
    return n.node("TKA_StridedSlice", {from.id, ranges.id}, one, floats, [&](coords) {
      return from.at({0, 0, 0, uint32_t(begin)});
    });
  };
  n.expect_results({first_from(first_from(x, 5), 0)});
}

TEST(LookUps, TakeWhatTheIndicesName) {
  auto const indices = constant({1, 1, 1, 3}, integers, {3, 0, 3});
  uint32_t const chosen[] = {3, 0, 3};
  for (int const axis : {1, 2, 3, -1})
    expect_right_everywhere({"TKA_Gather",
                             {data({2, 4, 5, 6}, bytes), indices, integer(axis)},
                             {{{2, axis == 1 ? 3u : 4u, axis == 2 ? 3u : 5u, axis & 1 && axis != 1 ? 3u : 6u},
                               bytes,
                               [=](Nodes const& in, coords c) {
                                 // axis & 3 turns -1 into 3 and leaves 1 to 3 as they are. Index 3
                                 // is named twice, so elements have to be repeated and not just
                                 // reordered.
                                 c[axis & 3] = chosen[c[axis & 3]];
                                 return in[0].at(c);
                               }}}});

  auto const row = [](Nodes const& in, coords c) {
    // The keys sought are 5, 7 and 2, the table's are 2, 5 and 9: 5 is in row 1, 7 is missing and
    // gives zeros, 2 is in row 0. The second result marks them 1, 0, 1.
    float const rows[] = {1, -1, 0};  // -1: there is no such key
    return rows[c[0]] < 0 ? 0 : in[2].at({uint32_t(rows[c[0]]), 0, 0, c[3]});
  };
  // The scales differ by a factor of two, so where a case goes from one to the other, its codes
  // cannot be copied as they are.
  Format const codes = {DType::QUint8, {0.125f, 0}}, others = {DType::QUint8, {0.25f, 0}};
  for (auto const& [f, result] :
       {std::pair(floats, floats), {integers, integers}, {codes, codes}, {codes, others}})
    expect_right_everywhere(
        {"Hashtable_lookup",
         {constant({1, 1, 1, 3}, integers, {5, 7, 2}), constant({1, 1, 1, 3}, integers, {2, 5, 9}),
          data({3, 1, 1, 4}, f, 0, 8)},
         {{{3, 1, 1, 4}, result, row},
          {{1, 1, 1, 3}, {DType::QUint8, {1, 0}}, [](Nodes const&, coords c) { return float(c[3] != 1); }}}});
}

// Words come as hashes of 32 bits, which floats don't tell apart.
TEST(LookUps, CompareEachBitOfAKey) {
  Ops t;
  auto const integers_of = [&](std::vector<int32_t> const& numbers) {
    auto& x = t.make<cls::Int32>({1, 1, 1, uint32_t(numbers.size())});
    set(x, numbers);
    return &x;
  };
  auto& values = t.make<cls::PlainFloat>({2, 1, 1, 1});
  set<float>(values, {10, 20});
  // Near 10^9 floats are 64 apart, so these three numbers would all become 1000000000. As
  // integers, 1000000030 is the second key, with the value 20, and 1000000015 is missing, though
  // as a float it would match the first.
  OpPtr const op =
      t.make_op("Hashtable_lookup",
                {integers_of({1000000030, 1000000015}), integers_of({1000000001, 1000000030}), &values},
                {t.def({2, 1, 1, 1}, DType::Float32), t.def({1, 1, 1, 2}, DType::QUint8)});
  ASSERT_EQ(t.run(*op), 0);
  expect_values(t.result(*op), [](coords c) { return c[0] == 0 ? 20 : 0; });
  expect_values(*op->get_input_output(1, false), [](coords c) { return c[3] == 0 ? 1 : 0; });
}

TEST(LookUps, RefuseATableWithoutItsKeys) {
  Ops t;
  auto const integers_of = [&](coords size) { return &t.make<cls::Int32>(size); };
  auto& values = t.make<cls::PlainFloat>({3, 1, 1, 4});
  // Three rows of values go with three keys; an extent of 0 leaves the table without any.
  for (auto const& [keys, status] : {std::pair(coords{1, 1, 1, 3}, 0), {coords{0, 1, 1, 3}, 255}})
    EXPECT_EQ(t.run(*t.make_op("Hashtable_lookup", {integers_of({1, 1, 1, 2}), integers_of(keys), &values},
                               {t.def({2, 1, 1, 4}, DType::Float32), t.def({1, 1, 1, 2}, DType::QUint8)})),
              status);
}

TEST(Tiles, RepeatTheImage) {
  auto const plain = [](Nodes const& in, coords c) {
    // The remainder starts a repeated axis again, and is 0 throughout for an extent of 1, as
    // Broadcast needs. Three multiples belong to the last three axes: {2, 1, 3} makes {1, 4, 5, 7}
    // into {1, 8, 5, 21}.
    for (int i = 0; i < 4; ++i) c[i] %= in[0].size[i];
    return in[0].at(c);
  };
  for (Format const& f : {bytes, words, floats, halves, integers, signed_bytes, wide_codes}) {
    expect_right_everywhere({"TKA_Tile",
                             {data({1, 4, 5, 7}, f), constant({1, 1, 1, 3}, integers, {2, 1, 3})},
                             {{{1, 8, 5, 21}, f, plain}}});
    expect_right_everywhere({"Broadcast", {data({1, 4, 1, 7}, f)}, {{{2, 4, 6, 7}, f, plain}}});
  }
  // One pixel for a whole image, which leaves the graph.
  OpCase const all_over = {"TKA_Tile",
                           {data({1, 1, 1, 7}, bytes), constant({1, 1, 1, 4}, integers, {1, 60, 50, 1})},
                           {{{1, 60, 50, 7}, bytes, plain}}};
  expect_right_everywhere(all_over);
  // The 60 * 50 copies of the pixel must not turn into nearly as many ops.
  EXPECT_LE(ops_made(all_over, Place::alone).size(), 10);
}

TEST(MirrorPads, RepeatTheEdge) {
  coords const before = {0, 2, 1, 0}, size = {1, 9, 7, 37};
  // A pair for each axis, before and after: 2 + 9 + 3 rows and 1 + 7 + 6 columns make 14 by 14.
  // The first numbers of the pairs must agree with before.
  auto const amounts = constant({1, 1, 4, 2}, integers, {0, 0, 2, 3, 1, 6, 0, 0});
  for (int const scheme : {1, 2}) {
    auto const plain = [=](Nodes const& in, coords c) {
      for (int i = 0; i < 4; ++i) {
        // Scheme 1 repeats the edge itself, scheme 2 leaves it out. With 7 columns, -1 reads
        // column 0 or 1, and 7 reads column 6 or 5. At 12, the last one here, scheme 2 arrives at
        // column 0, so 6 is the most it can add to 7.
        int const n = size[i], at = int(c[i]) - int(before[i]), edge = scheme == 1;
        c[i] = at < 0 ? -at - edge : at >= n ? 2 * n - 2 - at + edge : at;
      }
      return in[0].at(c);
    };
    for (Format const& f : {bytes, words, floats, halves, integers, signed_bytes})
      expect_right_everywhere(
          {"TKA_Pad", {data(size, f), integer(scheme), amounts, scalar(0)}, {{{1, 14, 14, 37}, f, plain}}});
    expect_right_everywhere({"TKA_Pad",
                             {data(size, bytes), integer(scheme), amounts, scalar(0)},
                             {{{1, 14, 14, 37}, floats, plain}}});
    expect_right_everywhere({"TKA_Pad",
                             {data(size, bytes), integer(scheme), amounts, scalar(0)},
                             {{{1, 14, 14, 37}, bytes, plain}},
                             {.options = {{"disable_wide_croutons", "0"}, {"disable_tall_croutons", "1"}}}});
  }
}

// What does not fit together ends with a status: nothing is read or written beside the tensors.
TEST(Reshapes, RefuseOperandsThatDoNotFit) {
  using Ids = std::vector<uint32_t>;
  coords const small = {1, 8, 8, 1};
  auto const integers_of = [](Client& n, coords size, std::vector<int32_t> const& x) {
    return n.constant(Client::def(size, DType::Int32), x);
  };
  // True if prepare or execute reports a failure, so a case does not tell which of them noticed.
  // The buffers are as large as the graph's own tensors, whose sizes are read after prepare has
  // succeeded.
  auto const refuses = [&](char const* op, DType type, auto operands, coords result) {
    Client n;
    uint32_t const x = n.input(small, type);
    n.output({n.node(op, operands(n, x), result, type)});
    if (failed(n.prepare())) return true;
    Bytes in(n.graph().input_tensors[0]->total_storage_bytes(), std::byte(9));
    Bytes out(n.graph().output_tensors[0]->total_storage_bytes());
    tarsine_nn_tensordef const from = {0, 0, 0, 0, in.data(), uint32_t(in.size()), uint32_t(in.size()), 0};
    tarsine_nn_tensordef to = {0, 0, 0, 0, out.data(), uint32_t(out.size()), 0, 0};
    return failed(n.graph().execute({&from, 1}, {&to, 1}));
  };
  auto const bytes = DType::QUint8, numbers = DType::Int32;
  // The inner lambda copies what it needs, since last is gone once the outer call has returned.
  // The builders below that take numbers copy them for the same reason.
  auto const ranges = [&](std::vector<int32_t> last) {
    return [=](Client& n, uint32_t x) { return Ids{x, integers_of(n, {1, 1, 1, 3}, last)}; };
  };
  auto const alone = [](Client&, uint32_t x) { return Ids{x}; };
  auto const pads = [&](int32_t rows, int scheme) {
    return [=](Client& n, uint32_t x) {
      return Ids{x, n.integer(scheme), integers_of(n, {1, 1, 4, 2}, {0, 0, rows, 0, 0, 0, 0, 0}),
                 n.integer(0)};
    };
  };
  auto const tiles = [&](std::vector<int32_t> times) {
    return [=](Client& n, uint32_t x) {
      return Ids{x, integers_of(n, {1, 1, 1, uint32_t(times.size())}, times)};
    };
  };
  auto const gather = [&](int axis) {
    return [=](Client& n, uint32_t x) { return Ids{x, integers_of(n, {1, 1, 1, 1}, {8}), n.integer(axis)}; };
  };
  auto const cell = [&](int32_t rows, int32_t columns) {
    return [=](Client& n, uint32_t x) { return Ids{x, integers_of(n, {1, 1, 1, 2}, {rows, columns})}; };
  };
  auto const uncropped = [&](int32_t rows, int32_t columns) {
    return [=](Client& n, uint32_t x) {
      return Ids{x, integers_of(n, {1, 1, 1, 2}, {rows, columns}),
                 integers_of(n, {1, 1, 2, 2}, {0, 0, 0, 0})};
    };
  };
  auto const joined = [](Client& n, uint32_t x) { return Ids{x, x, n.integer(1)}; };
  // Two rows from row 6 end at 8 and just fit; from row 7 they would end at 9.
  auto const two_rows = [](uint32_t from) {
    return [=](Client& n, uint32_t x) { return Ids{x, n.shape({0, from, 0, 0}), n.shape({1, 2, 8, 1})}; };
  };
  auto const clamped = [](Client& n, uint32_t x) { return Ids{x, n.scalar(0), n.scalar(1)}; };
  auto const resized = [](Client& n, uint32_t x) { return Ids{x, n.integer(0), n.integer(0)}; };
  for (DType const type : {bytes, numbers, DType::Float32}) {
    SCOPED_TRACE(int(type));
    EXPECT_TRUE(refuses("TKA_Reshape", type, alone, {1, 8, 8, 2}));
    EXPECT_TRUE(refuses("TKA_Reshape", type, alone, {1, 1, 1, 65}));
    EXPECT_TRUE(refuses("TKA_Pad", type, pads(100, 0), small));
    // The result has the right size here and in the next case, but there are too few rows to
    // mirror: from 8 rows, scheme 1 can add 8, and scheme 2 just 7, as it leaves out the edge.
    EXPECT_TRUE(refuses("TKA_Pad", type, pads(9, 1), {1, 17, 8, 1}));
    EXPECT_TRUE(refuses("TKA_Pad", type, pads(8, 2), {1, 16, 8, 1}));
    // A stride of 0 would make no headway, and in the next case a begin of 1 lies past the single
    // channel.
    EXPECT_TRUE(refuses("TKA_StridedSlice", type, ranges({0, 1, 0}), {1, 1, 1, 1}));
    EXPECT_TRUE(refuses("TKA_StridedSlice", type, ranges({1, 2, 1}), {1, 1, 1, 1}));
    EXPECT_TRUE(refuses("TKA_Tile", type, tiles({1, 1, 1, 1, 2}), {1, 8, 8, 2}));
    EXPECT_TRUE(refuses("TKA_Tile", type, tiles({INT32_MAX}), {1, 8, 8, 2}));
    EXPECT_TRUE(refuses("TKA_Tile", type, tiles({2}), {1, 8, 8, 3}));
    // Larger than what is made: the rest of the result would be anything.
    EXPECT_FALSE(refuses("TKA_Concat", type, joined, {1, 16, 8, 1}));
    EXPECT_TRUE(refuses("TKA_Concat", type, joined, {1, 16, 9, 1}));
    EXPECT_TRUE(refuses("TKA_Tile", type, tiles({2, 1, 1}), {1, 16, 9, 1}));
    EXPECT_TRUE(refuses("TKA_Tile", type, tiles({1}), {1, 8, 9, 1}));
    EXPECT_TRUE(refuses("TKA_Pad", type, pads(1, 0), {1, 9, 9, 1}));
    EXPECT_FALSE(refuses("TKA_SpaceToDepth", type, cell(2, 2), {1, 4, 4, 4}));
    EXPECT_TRUE(refuses("TKA_SpaceToDepth", type, cell(2, 2), {1, 3, 4, 4}));
    EXPECT_TRUE(refuses("TKA_SpaceToDepth", type, cell(1 << 16, 1 << 16), small));
    EXPECT_TRUE(refuses("TKA_DepthToSpace", type, cell(1, 1), {2, 8, 8, 1}));
    EXPECT_FALSE(refuses("TKA_BatchToSpace", type, uncropped(1, 1), small));
    EXPECT_TRUE(refuses("TKA_BatchToSpace", type, uncropped(1, 1), {1, 8, 9, 1}));
    EXPECT_TRUE(refuses("TKA_BatchToSpace", type, uncropped(0, 0), small));
    EXPECT_FALSE(refuses("Clamp", type, clamped, small));
    EXPECT_TRUE(refuses("Clamp", type, clamped, {1, 8, 9, 1}));
    EXPECT_FALSE(refuses("Slice_shape", type, two_rows(6), {1, 2, 8, 1}));
    EXPECT_TRUE(refuses("Slice_shape", type, two_rows(7), {1, 2, 8, 1}));
    // Resizing changes rows and columns; these results want two images from one, or 40 or 300
    // channels from one.
    for (char const* const op : {"TKA_ResizeBilinear", "TKA_ResizeNearestNeighbor"})
      for (coords const& size : {coords{2, 8, 8, 1}, {2, 16, 16, 1}, {1, 8, 8, 40}, {1, 16, 16, 300}})
        EXPECT_TRUE(refuses(op, type, resized, size)) << op << testing::PrintToString(size);
  }
  EXPECT_TRUE(refuses("TKA_Gather", bytes, gather(1), {1, 1, 8, 1})) << "there are 8 rows";
  EXPECT_TRUE(refuses("TKA_Gather", bytes, gather(9), {1, 1, 8, 1}));
}

}  // namespace
}  // namespace test
