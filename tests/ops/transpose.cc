/*
 * Tests transposing on three levels: plans that are made and run on plain bytes, plans that reach
 * an op as words in a tensor, and the whole op in networks. The first level compares with a slow
 * transpose that finds the source of each element by division, the others with the input read at
 * permuted coordinates. At each level, orders, plans or extents that do not fit have to be refused
 * with an error, not run. Maps and orders have one meaning throughout: entry i names the input
 * axis that becomes axis i of the result.
 */
#include "internal_includes/gentranspose.h"
#include "tests/support/checked_network.h"
#include "tests/support/ops.h"

namespace {

using Numbers = std::vector<uint32_t>;

// One that permutes tensors of any rank element by element.
Bytes transposed(Bytes const& in, uint32_t element, Numbers const& dims, Numbers const& map) {
  size_t const n = dims.size();
  Numbers strides(n, element);
  // Strides are in bytes. Dims {2, 3, 4} with elements of 2 bytes give {24, 8, 2}.
  for (size_t i = n - 1; i-- > 0;) strides[i] = strides[i + 1] * dims[i + 1];
  Bytes out;
  for (size_t item = 0; item < in.size() / element; ++item) {
    // Splits the index of an output element into coordinates, last axis first, and walks the input
    // with the stride of the axis each comes from. For dims {2, 3}, map {1, 0} and 1 byte, item 1
    // is 1 % 2 = 1 along input axis 0, so it comes from byte 3.
    size_t rest = item, from = 0;
    for (size_t i = n; i-- > 0;) {
      from += rest % dims[map[i]] * strides[map[i]];
      rest /= dims[map[i]];
    }
    out.insert(out.end(), in.begin() + from, in.begin() + from + element);
  }
  return out;
}

TEST(Transpose, PlansAreStoredAndRun) {
  // The last number pins the strategy that setup has to choose, so a changed choice fails even if
  // the bytes come out right. Extents and element size both matter: {4, 3} and {3, 4} differ, as
  // do 96 and 128 bytes.
  struct {
    uint32_t element;
    Numbers dims, map;
    uint32_t strategy;
  } const cases[] = {
      {1, {2, 3, 4, 5}, {0, 1, 2, 3}, 1},
      {2, {1, 7, 1, 5}, {2, 1, 0, 3}, 1},
      {1, {3, 9, 7, 1}, {0, 2, 1, 3}, 4},
      {1, {3, 2, 7, 1}, {0, 2, 1, 3}, 6},
      {1, {3, 7, 3, 1}, {0, 2, 1, 3}, 5},
      {4, {4, 3}, {1, 0}, 6},
      {4, {3, 4}, {1, 0}, 5},
      {1, {40, 33}, {1, 0}, 4},
      {2, {3, 20, 33}, {0, 2, 1}, 4},
      {4, {20, 33}, {1, 0}, 4},
      {3, {5, 7}, {1, 0}, 2},
      {96, {5, 7}, {1, 0}, 2},
      {128, {5, 7}, {1, 0}, 3},
      {512, {20, 5}, {1, 0}, 3},
      {4, {2, 5, 6, 7}, {3, 1, 0, 2}, 4},
      {2, {5, 6, 7, 8}, {3, 0, 2, 1}, 4},
      {1, {3, 2, 3, 4, 5}, {3, 1, 0, 2, 4}, 2},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.dims) + " by " + testing::PrintToString(c.map));
    TransposePlan plan = {};
    // Setup writes the extents of the result through a bare pointer, so there must be room for one
    // per axis.
    Numbers extents(c.dims.size());
    ASSERT_EQ(gentranspose_setup(plan, c.element, c.dims, c.map, extents.data()), 0);
    EXPECT_EQ(plan.strategy, c.strategy);
    for (size_t i = 0; i < extents.size(); ++i) EXPECT_EQ(extents[i], c.dims[c.map[i]]);

    // Starts with the bytes of one element and grows by each extent: 2 * 3 * 4 * 5 elements of 1
    // byte make 120.
    Bytes in(c.element);
    for (uint32_t const d : c.dims) in.resize(in.size() * d);
    std::ranges::generate(in, [] { return std::byte(test::random_number()); });
    Bytes out(in.size());
    ASSERT_TRUE(fits(plan, out.size(), in.size()));
    // An output one byte too long and an input one byte too short must both be refused, as running
    // a plan is given no sizes.
    EXPECT_FALSE(fits(plan, out.size() + 1, in.size()));
    EXPECT_FALSE(fits(plan, out.size(), in.size() - 1));
    ASSERT_EQ(execute_transpose(plan, out.data(), in.data()), 0);
    EXPECT_TRUE(out == transposed(in, c.element, c.dims, c.map));
  }

  TransposePlan plan;
  Numbers const large(4, 1 << 10);
  // In turn: one axis, seven axes, an axis named twice, an axis that does not exist, six axes in
  // full reverse, and 2^40 bytes, which 32 bits can't count.
  std::pair<Numbers, Numbers> const impossible[] = {
      {{5}, {0}},       {{2, 2, 2, 2, 2, 2, 2}, {0, 1, 2, 3, 4, 5, 6}}, {{2, 3}, {1, 1}},
      {{2, 3}, {0, 2}}, {{2, 3, 4, 5, 6, 7}, {5, 4, 3, 2, 1, 0}},       {large, {3, 2, 1, 0}},
  };
  for (auto const& [dims, map] : impossible) {
    EXPECT_EQ(gentranspose_setup(plan, 1, dims, map), 255) << testing::PrintToString(dims);
    // A refused setup must leave strategy 0 behind, also in a plan that was never initialized.
    EXPECT_EQ(plan.strategy, 0u);
  }
}

TEST(Transpose, StoredPlansMustFitTheTensors) {
  test::Ops t;
  auto& in = t.make<cls::QuantUint8>({1, 6, 4, 8}, {0.5f, 0});
  using Words = std::array<uint32_t, 21>;
  auto const run = [&](Words const& plan, coords size) {
    auto& stored = t.make<cls::Int32>({1, 1, 1, 25});
    // The plan fills 21 of the 25 words in the tensor. The bit_cast below compiles only if a plan
    // has exactly these 84 bytes.
    std::memcpy(stored.raw_data(), &plan, sizeof plan);
    OpPtr const op =
        t.make_op("Transpose_impl", {&in, &stored, t.integer(0)}, {t.def(size, DType::QUint8, {0.25f, 10})});
    GraphStatus const status = t.run(*op);
    if (status == 0)  // the result has codes of its own
      test::expect_values(t.result(*op), [&](coords c) { return value(in, {0, c[2], c[1], c[3]}); });
    // Values are compared as real numbers: input code 4 is 4 * 0.5 = 2 and has to become code 18,
    // as (18 - 10) * 0.25 = 2.
    return status;
  };
  TransposePlan plan = {};
  gentranspose_setup(plan, 1, Numbers{1, 6, 4, 8}, Numbers{0, 2, 1, 3});
  auto words = std::bit_cast<Words>(plan);
  EXPECT_EQ(run(words, {1, 4, 6, 8}), 0);
  // The plan makes 4 * 6 * 8 = 192 bytes, so a result with one column more or less does not fit
  // it.
  EXPECT_EQ(run(words, {1, 4, 7, 8}), 255);
  EXPECT_EQ(run(words, {1, 4, 5, 8}), 255);
  size_t refused = 0;
  // Inverts one word at a time and puts it back, so each run sees a single wrong word. A plan that
  // is still accepted has to give the right values, as run() checks them whenever the status is 0.
  for (uint32_t& word : words) {
    word = ~word;
    refused += run(words, {1, 4, 6, 8}) == 255;
    word = ~word;
  }
  EXPECT_GE(refused, 8u);  // the strategy, the outer loop, three records
}

TEST(Transpose, TakesAnyTensorAndOrder) {
  using test::Format;
  coords const size = {2, 5, 9, 37};
  coords const orders[] = {{0, 1, 2, 3}, {3, 0, 1, 2}, {1, 2, 3, 0}, {0, 2, 1, 3}, {3, 2, 1, 0}};
  std::pair<Format, Format> const formats[] = {{test::floats, test::floats},
                                               {test::bytes, test::finer_bytes},
                                               {test::words, test::words},
                                               {test::halves, test::halves},
                                               {test::signed_bytes, test::signed_bytes}};
  for (coords const& order : orders)
    for (auto const& [from, to] : formats) {
      test::CheckedNetwork n;
      test::Node const in = n.inputs({{size, from}})[0];
      // Only the unsigned bytes are brought into croutons first, the other formats go in as they
      // are.
      test::Node const x = from.type == DType::QUint8 ? n.pass("ForceFormat_Crouton", in) : in;
      uint32_t const axes =
          n.client.constant<int32_t>({4, DType::Int32, {1, 1, 1, 4}}, {order.begin(), order.end()});
      coords extents;
      for (int i = 0; i < 4; ++i) extents[i] = size[order[i]];
      // Goes from the result back to the input. Order {3, 0, 1, 2} gives extents {37, 2, 5, 9},
      // and the result at {36, 1, 4, 8} is the input at {1, 4, 8, 36}.
      n.expect_results({n.node("Transpose", {x.id, axes}, extents, to, [&](coords c) {
        coords source;
        for (int i = 0; i < 4; ++i) source[order[i]] = c[i];
        // The codes of the result may cover less than those of the input, so the expected value is
        // clipped to the range from code 0 to code 255.
        float const most = 255 * to.codes.scale;
        return to.type != DType::QUint8 ? x.at(source)
                                        : std::clamp(x.at(source), -to.codes.offset * to.codes.scale,
                                                     most - to.codes.offset * to.codes.scale);
      })});
    }

  test::Ops t;
  auto& in = t.make<cls::PlainFloat>({1, 2, 3, 4});
  auto& order = t.make<cls::Int32>({1, 1, 1, 4});
  // An axis twice, one beyond the last, and -1, which is not taken as counting from the end. The
  // last order is a good one, but it needs a result of {1, 3, 2, 4} and gets one shaped like the
  // input.
  for (coords const axes : {coords{0, 1, 1, 3}, {0, 1, 2, 4}, {0, ~0u, 2, 3}, {0, 2, 1, 3}}) {
    std::memcpy(order.raw_data(), axes.data(), sizeof axes);
    EXPECT_EQ(t.run(*t.make_op("Transpose", {&in, &order}, {t.like(in)})), 255);
  }
}

}  // namespace
