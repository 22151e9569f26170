// Graph outputs: what the ops write, and which of them a graph gets.
#include <set>

#include "tests/support/client.h"
#include "tests/support/ops.h"
#include "tests/support/silence.h"

namespace {

using test::bits_at;

// Inputs and quantized outputs share this encoding, so the tests can compare stored bits without
// converting them.
constexpr kernels::encoding codes = {0.5f, 9};

class Outputs : public testing::Test, public test::Ops {
 protected:
  // An op finds its output by the depth of this shape. It picks the output added last, so call it
  // after add_output: with one output the depth is 0, with none it would wrap around.
  Tensor const* selector() { return shape({0, 0, 0, uint32_t(graph.output_tensors.size() - 1)}); }
  Tensor const& result_for(test::Row const& row, coords size, coords front) {
    pelk::TensorKind const& kind = test::input_kind(row);
    // Classes without blocks have no room for padding, so for them `front` is dropped.
    return make(kind, size, codes, kind.blocked() ? front : coords{});
  }
};

TEST_F(Outputs, OfEveryClassLoseTheirPadding) {
  for (test::Row const& row : test::rows("*Output"))
    for (uint32_t const depth : {3, 32, 33})
      for (coords const front : {coords{}, coords{0, 3, 1, 0}, coords{0, 0, 4, 5}}) {
        SCOPED_TRACE(row.type->name());
        Tensor const& in = result_for(row, {2, 9, 5, depth}, front);
        Tensor const& out = add_output(like(in));
        ASSERT_EQ(run(*make_op(row, {&in, selector()}, {})), 0);
        test::expect_bits(out, [&](coords c) { return bits_at(in, c); });
      }
}

TEST_F(Outputs, WindowsOfEveryClassLeaveTheRestAlone) {
  // An offset's depth must have no effect: the second window has 77 there and still has to land on
  // channels 0 to 32.
  constexpr coords room = {3, 12, 9, 33};
  struct {
    coords offset, size;
  } const windows[] = {
      {{1, 2, 3, 0}, {2, 9, 5, 33}}, {{0, 4, 0, 77}, {2, 8, 9, 33}}, {{2, 0, 0, 0}, {1, 12, 9, 33}}};
  for (test::Row const& row : test::rows("*OutputSlice"))
    for (auto const& w : windows) {
      SCOPED_TRACE(row.type->name());
      Tensor const& in = result_for(row, w.size, {0, 7, 1, 0});
      Tensor const& out = add_output(def(room, test::input_kind(row).dtype, codes));
      // A byte that the op leaves alone keeps this mark, and as all bytes are alike it reads the
      // same for elements of one, two or four bytes.
      std::memset(out.raw_data(), 0x55, out.total_storage_bytes());
      ASSERT_EQ(run(*make_op(row, {&in, shape(w.offset), selector()}, {})), 0);
      test::expect_bits(out, [&](coords c) {
        // Turns c into a coordinate of the input and tests both ends at once. With an offset of 2
        // and a size of 9, row 1 wraps to 4294967295 and row 11 becomes 9, so both are outside.
        for (int i = 0; i < 3; ++i)
          if ((c[i] -= w.offset[i]) >= w.size[i]) return 0x55555555u;
        return bits_at(in, c);
      });
    }
}

TEST_F(Outputs, FlatWindowsTakeOneTransferAnImageAtMost) {
  Tensor const& out = add_output(def({2, 4, 8, 16}, DType::Float32));
  auto const transfers = [&](coords size) {
    // The difference of the ids before and after a run is the number of transfers it started.
    uint32_t const before = graph.dma.next_id();
    EXPECT_EQ(run(*make_op("*OutputSlice", {&make<cls::PlainFloat>(size), shape({}), selector()}, {})), 0);
    return graph.dma.next_id() - before;
  };
  // The whole output is one stretch of memory. Three of four rows leave a gap between the two
  // images, and half the columns leave one after each row, yet each image still takes one
  // transfer. No images take none.
  EXPECT_EQ(transfers(out.get_dims_4()), 1);
  EXPECT_EQ(transfers({2, 3, 8, 16}), 2);
  EXPECT_EQ(transfers({2, 4, 4, 16}), 2);
  EXPECT_EQ(transfers({0, 4, 4, 16}), 0);
}

TEST_F(Outputs, RefuseWhatHasNoPlace) {
  Tensor const& in = make<cls::QuantUint8>({1, 4, 4, 8}, codes);
  auto const status = [&](coords offset, uint32_t index) {
    return run(*make_op("*OutputSlice", {&in, shape(offset), shape({0, 0, 0, index})}, {}));
  };
  // One spare row: 4 rows at offset 1 just fit into 5, at offset 2 they don't.
  add_output(def({1, 5, 4, 8}, DType::QUint8, codes));
  // Outputs 1 to 3 each lack something: the depth is 9 rather than 8, there is no memory, or the
  // entry is empty. Index 4 is past the end.
  add_output(def({1, 5, 4, 9}, DType::QUint8, codes));
  add_output(like(in)).set_raw_data_despite_danger(nullptr);
  graph.output_tensors.emplace_back();

  std::string const said = test::printed_by([&] {
    EXPECT_EQ(status({0, 1, 0, 0}, 0), 0);
    // The last offset is there for overflow: -1u + 4 wraps to 3, which a plain sum would take for
    // a fit.
    for (coords const offset :
         {coords{1, 0, 0, 0}, coords{0, 2, 0, 0}, coords{0, 0, 1, 0}, coords{0, -1u, 0, 0}})
      EXPECT_EQ(status(offset, 0), -1);
    for (uint32_t const index : {1, 2, 3, 4}) EXPECT_EQ(status({}, index), -1);
  });
  // The text must match as a whole, so just index 4 is reported and the other refusals are silent.
  EXPECT_EQ(said, "tarsine/ops/src/output:27:Graph does not have 5 outputs\n");
}

// The ops that a prepared graph has for its outputs: their offsets, with the output's number as the depth.
std::multiset<coords> output_windows(Graph& g) {
  // A multiset, so that a piece written twice shows up as a difference.
  std::multiset<coords> all;
  for (auto const& [id, entry] : g.opdefs)
    if (OpDef const& def = *entry.def; def.name == pelk::make_opname("*OutputSlice")) {
      auto const& offset = g.find(def.inputs[1])->output.max_sizes;
      all.insert({offset[0], offset[1], offset[2], g.find(def.inputs[2])->output.max_sizes[3]});
      EXPECT_NE(g.find(def.inputs[0])->name, pelk::make_opname("flat_from_vtcm"));
    }
  return all;
}

TEST(OutputRules, WriteEachPieceOfAJoinToItsPlaceUnlessItJoinsChannels) {
  test::Client n;
  auto const rows = [&](uint32_t h) { return n.def({1, h, 5, 40}, DType::QUint8); };
  std::vector<uint32_t> const in = n.nodes("Input", {}, {rows(2), rows(3), rows(4)});
  // The first join is along the rows, 2 + 3 + 4 = 9, the second along the channels, 40 + 40 = 80.
  // Input 1 is also an output by itself.
  n.output({in[1], n.node("Concat", {n.integer(1), in[0], in[1], in[2]}, {1, 9, 5, 40}, DType::QUint8),
            n.node("Concat", {n.integer(3), in[0], in[0]}, {1, 2, 5, 80}, DType::QUint8)});
  ASSERT_EQ(n.prepare(), 0);
  // The pieces of output 1 start at rows 0, 2 and 2 + 3 = 5. Output 2 has a single window, as its
  // channels are joined before they are written.
  EXPECT_EQ(output_windows(n.graph()),
            (std::multiset<coords>{{0, 0, 0, 0}, {0, 0, 0, 1}, {0, 2, 0, 1}, {0, 5, 0, 1}, {0, 0, 0, 2}}));
}

// The op that writes a result runs inside one that starts transfers.
TEST(OutputRules, AnOutputThatFailsFailsTheRun) {
  test::Client n;
  n.output({n.input({1, 1, 1, 4}, DType::Float32)});
  ASSERT_EQ(n.prepare(), 0);
  float image[4] = {};
  tarsine_nn_tensordef const present = {1, 1, 1, 4, image, 16, 16, 0},
                             absent = {1, 1, 1, 4, nullptr, 16, 16, 0};
  tarsine_nn_tensordef out = absent;
  EXPECT_TRUE(failed(n.graph().execute({&present, 1}, {&out, 1})));
  // With the output in place again, the missing input alone can make the next run fail.
  out = present;
  EXPECT_TRUE(failed(n.graph().execute({&absent, 1}, {&out, 1})));
}

}  // namespace
