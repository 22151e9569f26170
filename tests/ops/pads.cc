// Slices and pads, which in VTCM mostly share the blocks of their input.
#include "include/rule_families.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// x(c - before), and `pad` outside.
auto padded(coords before, float pad) {
  // Captures by value, because the function is called long after `padded` has returned.
  return [=](Nodes const& in, coords c) {
    // Coordinates are unsigned, so one comparison covers both sides. With 1 row before an image of
    // 9, row 0 wraps to a huge number and row 10 becomes 9: both are padding.
    for (int i = 0; i < 4; ++i)
      if ((c[i] -= before[i]) >= in[0].size[i]) return pad;
    return in[0].at(c);
  };
}

TEST(Pads, AreRightEverywhere) {
  // Rows: 1 + 9 + 2 = 12. Columns: 7 + 1 = 8, since the -3 in front counts as 0 and cuts nothing
  // off.
  coords const image = {1, 9, 7, 37}, larger = {1, 12, 8, 37};
  auto const amounts = constant({1, 1, 4, 2}, integers, {0, 0, 1, 2, -3, 1, 0, 0});  // less than 0 is 0
  for (Format const& f : {bytes, words, floats, halves, integers, signed_bytes, signed_words, wide_codes})
    for (float const pad : {0.0f, 3.0f})
      expect_right_everywhere({"TKA_Pad",
                               {data(image, f), integer(0), amounts, scalar(pad)},
                               {{larger, f, padded({0, 1, 0, 0}, pad)}}});
  // The same pad with its value given as an integer, for an image of floats.
  expect_right_everywhere({"TKA_Pad",
                           {data(image, floats), integer(0), amounts, integer(3)},
                           {{larger, floats, padded({0, 1, 0, 0}, 3)}}});
}

TEST(Pads, OfWindowsAreNoLessThanNothing) {
  // With negative amounts taken as 0, the rows are 9 + 1 - 2 + 1 = 9 and the columns 7 - 2 + 1 =
  // 6.
  coords const image = {1, 9, 7, 37}, result = {1, 9, 6, 37};
  auto const pair = [](float a, float b) { return constant({1, 1, 1, 2}, integers, {a, b}); };
  auto const most = [](Nodes const& in, coords c) {  // of 2 x 2 elements
    float most = -INFINITY;
    // The last window has one row in the padding, which must not take part in the maximum. Columns
    // need no such limit: the last window covers 5 and 6 of 7.
    for (uint32_t y = c[1]; y < std::min(c[1] + 2, 9u); ++y)
      for (uint32_t x = c[2]; x < c[2] + 2; ++x) most = std::max(most, in[0].at({0, y, x, c[3]}));
    return most;
  };
  auto const pads = constant({1, 1, 2, 2}, integers, {-1, 1, 0, -2});
  for (Format const& f : {bytes, words, floats})
    expect_right_everywhere(
        {"TKA_PoolMax2d", {data(image, f), pair(2, 2), pair(1, 1), pads}, {{result, f, most}}});
}

TEST(Pads, TakeTheirValueIntoOtherEncodings) {
  auto const amounts = constant({1, 1, 4, 2}, integers, {0, 0, 1, 2, 0, 1, 0, 0});
  // The value 3 has to be encoded anew for the result: as 3 / 0.25 - 5 = 7 in these bytes and 3 *
  // 256 + 100 = 868 in these words. Rounding may cost one step, hence the tolerance below.
  Format const coarse_bytes = {DType::QInt8, {0.25f, -5}}, coarse_words = {DType::QInt16, {0x1p-8f, 100}};
  for (auto const& [from, to] : {std::pair(bytes, finer_bytes),
                                 {signed_bytes, coarse_bytes},
                                 {signed_words, coarse_words},
                                 {bytes, words},
                                 {bytes, floats},
                                 {halves, signed_bytes},
                                 {integers, words}})
    expect_right_everywhere({"TKA_Pad",
                             {data({1, 9, 7, 37}, from), integer(0), amounts, scalar(3)},
                             {{{1, 12, 8, 37}, to, padded({0, 1, 0, 0}, 3)}},
                             {.tolerance = 1}});
}

// Windows of windows of one tensor in VTCM. Those that lend its blocks must leave it as it is.
TEST(Pads, ChainsOfWindowsShareBlocksSafely) {
  // Default seed, so each run of the test draws the same chains.
  std::minstd_rand random;
  std::map<std::string_view, int> made;
  // From 0 to n - 1; n must not be 0, which holds below because sizes stay at least 1.
  auto const any = [&](uint32_t n) { return uint32_t(random() % n); };
  for (int round = 0; round < 100 && !testing::Test::HasFailure(); ++round) {
    Format const formats[] = {bytes, words, halves};
    Format const f = formats[round % 3];
    // One of the two options is on in every round, never both and never neither.
    char const *const wide = any(2) ? "1" : "0", *const tall = *wide == '1' ? "0" : "1";
    CheckedNetwork n({{"disable_wide_croutons", wide}, {"disable_tall_croutons", tall}});
    Node const image = n.inputs({{{1, 5 + any(14), 5 + any(14), 1 + any(70)}, f}})[0];
    rules::Moves const moves = any(2) ? rules::croutons : rules::flats;
    auto const through_vtcm = [&](Node const& x) { return n.pass(moves.out_of, n.pass(moves.into, x)); };
    std::vector<Node> all = {through_vtcm(image)};
    for (int i = 0; i < 4; ++i) {
      // A reference into `all`, good only until the push_back below, which may move the elements.
      // Any earlier window can be drawn, so chains branch as well as grow.
      Node const& from = all[any(all.size())];
      coords before = {}, start = {}, size = from.size;
      bool const only_cuts_rows = any(4) == 0;
      // The start is less than the number of rows, so at least one is left: 9 rows from row 4 on
      // are 5.
      if (only_cuts_rows) size[1] -= start[1] = any(from.size[1]);
      for (int axis = 1; axis < 3 && !only_cuts_rows; ++axis) {
        before[axis] = any(3) == 0 ? any(10) : 0;
        start[axis] = any(2) ? any(from.size[axis]) : 0;
        // May be smaller than the input or reach up to 9 beyond it, which makes padding behind the
        // image.
        size[axis] = 1 + any(from.size[axis] + 9);
      }
      if (!only_cuts_rows && any(3) == 0) {  // some of the channels, or more of them
        start[3] = any(from.size[3]);
        // Usually stays within the input: of 40 channels from 8 on, at most 32. With the 9 added
        // it can run past the end.
        size[3] = 1 + any(from.size[3] - start[3] + (any(3) == 0 ? 9 : 0));
      }
      Node const window = n.window(from, before, start, size, any(2) ? 0 : 2);
      all.push_back(any(3) ? window : through_vtcm(window));
    }
    std::vector<Node> results;
    // Reads every tensor of the chain at the end, not just the last, so that a window which
    // overwrote blocks it shares shows up in its relatives.
    for (Node const& x : all) results.push_back(through_vtcm(x));
    n.expect_results(results);
    for (auto const& [id, node] : n.client.graph().opdefs) ++made[pelk::without_package(node.def->name)];
  }
  // Guards the test itself: if the draws never led to one of these ops, the rounds above would
  // prove nothing about it.
  for (char const* const name : {"SlicePad_shape_inplace.tcm", "Padzap.tcm", "SlicePad_shape_inplace",
                                 "Slice_inplace.tcm", "AlignedSlice"})
    EXPECT_GT(made[name], 0) << name;
}

}  // namespace
}  // namespace test
