// Fixed-point products, detection, glimpses, and the ops that only help to debug a network.
#include <malloc.h>

#include <cmath>

#include "include/rule_families.h"
#include "tests/support/ops.h"
#include "tests/support/silence.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// ---- Products

int product(int a, int b, int zero_a, int zero_b) { return (a - zero_a) * (b - zero_b); }
// Adds half a step before the shift, so a tie rounds up. Two signed factors lose 7 bits, other
// pairs 8. For -128 * -128 = 16384, (16384 + 64) >> 7 is 128, which the clamp brings to 127 and
// the offset stores as 255. With no signed factor the product cannot be negative, so it only needs
// the upper limit.
int rounded(int product, bool both_signed, bool none_signed) {
  int const bits = both_signed ? 7 : 8, code = (product + (1 << (bits - 1))) >> bits;
  return none_signed ? std::min(code, 255) : std::clamp(code, -128, 127) + 128;
}

TEST(QsMult, MultipliesFractions) {
  Ops t;
  coords const size = {2, 9, 5, 37}, row = {2, 1, 5, 37};
  auto& a = t.make<cls::QUint8Crouton>(size);
  auto& b = t.make<cls::QUint8Crouton>(row, {1, 0}, {0, 3, 1, 0});  // one row serves all
  auto& c = t.make<cls::QUint8Crouton>(size);
  auto& zeros = t.make<cls::QuantInt32>({1, 1, 1, 2});
  OutputDef const def = t.def(size, DType::QUint8);
  // The cases are both signed, only a signed, only b signed, and zero points that are neither 0
  // nor 128.
  for (auto const& [za, zb] : {std::pair(128, 128), {128, 0}, {0, 128}, {5, 7}}) {
    set<int32_t>(zeros, {za, zb});
    // A zero point of 128 counts only if the other one is 0 or 128. With 5 and 7 both become 0, so
    // the expected products are those of the raw codes.
    int const x0 = za == 128 && (zb == 128 || zb == 0) ? 128 : 0,
              y0 = zb == 128 && (za == 128 || za == 0) ? 128 : 0;
    bool const both = x0 && y0, none = !x0 && !y0;
    // The exact product before rounding. Row 0 of b is read for all of p[1], which is how the
    // single row spreads over the 9 rows of a.
    auto const at = [&](coords p) {
      return product(bits_at(a, p), bits_at(b, {p[0], 0, p[2], p[3]}), x0, y0);
    };
    OpPtr const plain = t.make_op("QsMult", {&a, &b, &zeros}, {def});
    ASSERT_EQ(t.run(*plain), 0);
    expect_bits(t.result(*plain), [&](coords p) { return rounded(at(p), both, none); });

    OpPtr const sums = t.make_op("QsMultAdd_2", {&a, &b, &zeros}, {def});
    ASSERT_EQ(t.run(*sums), 0);
    // Depths work in pairs: an even depth holds its own product plus that of the next depth, an
    // odd depth only its own.
    expect_bits(t.result(*sums), [&](coords p) {
      // Depth 36 is the last of 37, so its partner would be depth 37, outside the tensor.
      // Comparing the result with itself leaves this code unchecked.
      if (p[3] == 36) return int(bits_at(t.result(*sums), p));  // its partner is padding
      int sum = at(p);
      if (p[3] % 2 == 0) sum += at({p[0], p[1], p[2], p[3] + 1});
      // The sum saturates to 16 bits before it is rounded. Two unsigned products can reach 2 *
      // 65025 = 130050, which becomes 65535 and then code 255; signed sums stop at -32768 and
      // 32767.
      return rounded(none ? std::min(sum, 65535) : std::clamp(sum, -32768, 32767), both, none);
    });
  }
  // zeros still holds 5 and 7 from the last pass of the loop, yet the values expected here take a
  // as unsigned and b as signed around 128.
  OpPtr const added = t.make_op("QsMultAdd_2_tnt", {&a, &b, &zeros, &c}, {def});
  ASSERT_EQ(t.run(*added), 0);
  expect_bits(t.result(*added), [&](coords p) {
    if (p[3] == 36) return int(bits_at(t.result(*added), p));
    auto const at = [&](coords q) {
      return product(bits_at(a, q), bits_at(b, {q[0], 0, q[2], q[3]}), 0, 128);
    };
    int sum = at(p);
    // Only the sum of a pair needs the limit: a lone product is at most 255 * 128 = 32640 in
    // magnitude and fits 16 bits.
    if (p[3] % 2 == 0) sum = std::clamp(sum + at({p[0], p[1], p[2], p[3] + 1}), -32768, 32767);
    // rounded() returns a code with 128 added. Taking that off again gives a signed step of -128
    // to 127, which moves the code of c and saturates at 0 and 255.
    return std::clamp(int(bits_at(c, p)) + rounded(sum, false, false) - 128, 0, 255);
  });

  auto& other = t.make<cls::QUint8Crouton>({2, 9, 5, 36});
  // Depths 36 and 37 do not fit together, on either side of the product, so the runs must end with
  // 255.
  EXPECT_EQ(t.run(*t.make_op("QsMult", {&a, &other, &zeros}, {def})), 255);
  EXPECT_EQ(t.run(*t.make_op("QsMultAdd_2", {&other, &b, &zeros}, {def})), 255);
}

// ---- Scores

TEST(ScoreFilter, PicksScoresInVtcm) {
  Ops t;
  // Builds and runs one filter. The room is the size of the first output, whose depth may exceed
  // that of the scores.
  auto const run = [&](Tensor const& scores, float threshold, coords room) {
    auto& least = t.make<cls::PlainFloat>({1, 1, 1, 1});
    set<float>(least, {threshold});
    auto const def = [&](coords size, DType type) { return t.def(size, type, {0.5f, 0}); };
    OpPtr op = t.make_op("ScoreFilter", {&scores, &least},
                         {def(room, DType::QInt32), def({1, 1, 2, 3}, DType::Int32),
                          def({1, 1, 1, 1}, DType::Int32), def({1, 1, 1, 1}, DType::QUint8)});
    // The op goes back with the status because its outputs are read afterwards. std::move is only
    // a cast here; the pair takes the pointer after both arguments are evaluated, so the run still
    // sees the op.
    return std::pair(t.run(*op), std::move(op));
  };
  coords const size = {1, 2, 3, 150};
  auto& scores = t.make<cls::QuantUint8_TCM>(size, {0.5f, 10});
  // With a step of 0.5 and zero at code 10, a score of 50 is code 50 / 0.5 + 10 = 110, and that
  // code itself still passes.
  auto const [status, op] = run(scores, 50, {1, 2, 3, 151});  // codes from 110 on
  ASSERT_EQ(status, 0);
  Tensor const &entries = *op->get_input_output(0, false), &counts = *op->get_input_output(1, false);
  for (uint32_t h = 0; h < 2; ++h)
    for (uint32_t w = 0; w < 3; ++w) {
      std::vector<uint32_t> expected, got;
      // An entry packs the depth above the 8 bits of the score, in order of rising depth: code 200
      // at depth 3 is 3 << 8 | 200 = 968.
      for (uint32_t d = 0; d < 150; ++d)
        if (uint32_t const score = bits_at(scores, {0, h, w, d}); score >= 110)
          expected.push_back(d << 8 | score);
      EXPECT_EQ(bits_at(counts, {0, 0, h, w}), expected.size());
      // The rest of a row must be zeros. The room of 151 is one more than the depth, so at least
      // one such entry is left in each row.
      expected.resize(151);
      for (uint32_t d = 0; d < 151; ++d) got.push_back(bits_at(entries, {0, h, w, d}));
      EXPECT_EQ(got, expected);
    }
  // This output tells the two outcomes apart: 0 when the scores were filtered, 1 below, where they
  // are passed on whole.
  EXPECT_EQ(bits_at(*op->get_input_output(2, false), {}), 0u);
  EXPECT_EQ(bits_at(*op->get_input_output(3, false), {}), 220u);

  auto& others = t.make<cls::QuantUint8>(size, {0.5f, 10});
  auto const [unfiltered_status, unfiltered] = run(others, 50, {1, 2, 3, 151});
  ASSERT_EQ(unfiltered_status, 0);
  EXPECT_EQ(bits_at(*unfiltered->get_input_output(2, false), {}), 1u);
  Tensor const &codes = t.result(*unfiltered), &none = *unfiltered->get_input_output(1, false);
  // The outputs are filled with ones and the op runs again, so zeros found afterwards were written
  // by the op and not left from earlier.
  for (Tensor const* x : {&codes, &none}) std::memset(x->raw_data(), 0xFF, x->total_storage_bytes());
  ASSERT_EQ(unfiltered->execute(), 0);
  // Unfiltered entries are bare codes without a depth, and the spare entry at depth 150 is zero.
  // The counts are zero too.
  expect_bits(codes, [&](coords c) { return c[3] < 150 ? bits_at(others, c) : 0; });
  expect_bits(none, [](coords) { return 0u; });

  // Refused are a threshold that is negative or not a number, a room with fewer depths than the
  // scores, a room with another height, and scores with a size of 0.
  EXPECT_EQ(run(scores, -1, size).first, 255);
  EXPECT_EQ(run(scores, NAN, size).first, 255);
  EXPECT_EQ(run(scores, 1, {1, 2, 3, 149}).first, 255);
  EXPECT_EQ(run(scores, 1, {1, 1, 3, 150}).first, 255);
  EXPECT_EQ(run(t.make<cls::QuantUint8_TCM>({0, 2, 3, 150}), 1, size).first, 255);
}

// They follow each other into VTCM, where it chooses. Its rows may have room for more.
TEST(ScoreFilter, TakesScoresInAnyLayout) {
  coords const size = {1, 1, 4, 5}, room = {1, 1, 4, 7};
  constexpr kernels::encoding codes = {1, 0};
  for (std::vector<char const*> const& ways : {std::vector<char const*>{},
                                               {"ForceFormat_Crouton"},
                                               {rules::flats.into, rules::flats.out_of},
                                               {rules::croutons.into, rules::croutons.out_of}}) {
    SCOPED_TRACE(testing::PrintToString(ways));
    Client n;
    uint32_t x = n.input(size, DType::QUint8, codes);
    // Each node takes the output of the one before, so the filter sees the scores after the whole
    // chain. The empty list hands it the graph's input directly.
    for (char const* const way : ways) x = n.node(way, {x}, size, DType::QUint8, codes);
    uint32_t const least = n.constant<float>(Client::def({1, 1, 1, 1}, DType::Float32), {100});
    n.output(
        n.nodes("ScoreFilter", {x, least},
                {Client::def(room, DType::QInt32, codes), Client::def({1, 1, 1, 4}, DType::Int32),
                 Client::def({1, 1, 1, 1}, DType::Int32), Client::def({1, 1, 1, 1}, DType::QUint8, codes)}));
    Bytes scores(20);
    // With 5 scores in a row, byte 7 is depth 2 of row 1.
    scores[7] = std::byte(200);
    std::vector<Bytes> const got = n.run({scores});
    // The output rows are 7 long, so row 1 starts at entry 7. It holds depth 2 and score 200,
    // which is 2 << 8 | 200 = 712.
    EXPECT_EQ(record_of<int32_t>(got[0], 7), 2 << 8 | 200);
    EXPECT_EQ(record_of<int32_t>(got[1], 1), 1);
    EXPECT_EQ(record_of<int32_t>(got[2]), 0);
  }
}

// ---- Proposals

struct Proposals {
  Ops t;
  // Two images of 2 x 1 cells, 10 apart, with one anchor.
  std::vector<float> scores = {0.5f, 0.9f, NAN, 0.1f}, deltas = std::vector<float>(16),
                     sizes = {20, 20, 20, 20};
  std::vector<float> anchor = {0, 0, 8, 8};
  // The most boxes to keep for each image before and after overlapping ones are dropped. For pre,
  // 0 sets no limit; for post, -1 sets none and 0 keeps nothing.
  int32_t pre = 0, post = -1;
  // A box goes if it shares more than iou of its joint area with a better one.
  float iou = 0.5f, least = 1;
  // The number of boxes the outputs can hold. A run that finds more must fail.
  uint32_t room = 4;

  // Builds a new op from the present fields, so a test can change one field and run again. Returns
  // the boxes without the zero rows at the end.
  std::vector<std::array<float, 6>> run(GraphStatus expected = 0) {  // score, box, image
    auto const floats = [&](std::vector<float> const& x, coords size) {
      auto& made = t.make<cls::PlainFloat>(size);
      set(made, x);
      return &made;
    };
    auto const integer = [&](int32_t x) {
      auto& made = t.make<cls::Int32>({1, 1, 1, 1});
      set<int32_t>(made, {x});
      return &made;
    };
    coords const one = {1, 1, 1, 1};
    OpPtr const op =
        t.make_op("Proposal",
                  {floats(scores, {2, 2, 1, 1}), floats(deltas, {2, 2, 1, 4}), floats(anchor, {1, 1, 1, 4}),
                   floats(sizes, {1, 1, 2, 2}), floats({10}, one), floats({10}, one), integer(pre),
                   integer(post), floats({iou}, one), floats({least}, one)},
                  {t.def({1, 1, 1, room}, DType::Float32), t.def({1, 1, room, 4}, DType::Float32),
                   t.def({1, 1, 1, room}, DType::Int32)});
    // All ones read as NaN for a float and -1 for an image, so an entry that the op leaves
    // untouched is not mistaken for empty room, which must be zeros.
    for (int i = 0; i < 3; ++i) {
      auto& out = const_cast<Tensor&>(*op->get_input_output(i, false));
      std::memset(out.raw_data(), 0xFF, out.total_storage_bytes());
    }
    EXPECT_EQ(t.run(*op), expected);
    // The second run starts with the outputs of the first, and its results are the ones read
    // below.
    EXPECT_EQ(op->execute(), expected);
    std::vector<std::array<float, 6>> all;
    for (uint32_t i = 0; i < room; ++i) {
      int32_t const image = int32_t(bits_at(*op->get_input_output(2, false), {0, 0, 0, i}));
      auto const box = [&](uint32_t d) { return value(*op->get_input_output(1, false), {0, 0, i, d}); };
      all.push_back({value(*op->get_input_output(0, false), {0, 0, 0, i}), box(0), box(1), box(2), box(3),
                     float(image)});
    }
    while (!all.empty() && all.back() == std::array<float, 6>{}) all.pop_back();  // room that is left
    return all;
  }
};

TEST(Proposal, KeepsTheBestBoxes) {
  using Boxes = std::vector<std::array<float, 6>>;
  Proposals p;
  Boxes all = p.run();
  ASSERT_EQ(all.size(), 4u);
  EXPECT_TRUE(std::isnan(all[3][0]));  // comes last
  // NaN is unequal even to itself, so this box has to go before the lists can be compared.
  all.pop_back();
  // Images come in order, and within each the scores fall. The second cell moves the anchor by 10
  // in its second and fourth numbers, from 0, 0, 8, 8 to 0, 10, 8, 18.
  EXPECT_EQ(all, (Boxes{{0.9f, 0, 10, 8, 18, 0}, {0.5f, 0, 0, 8, 8, 0}, {0.1f, 0, 10, 8, 18, 1}}));

  // One box for each image: 0.9 beats 0.5, and 0.1 beats NaN.
  p.pre = 1;
  EXPECT_EQ(p.run(), (Boxes{{0.9f, 0, 10, 8, 18, 0}, {0.1f, 0, 10, 8, 18, 1}}));
  p.pre = 0;
  p.post = 0;
  EXPECT_EQ(p.run(), Boxes());
  p.post = -1;
  p.scores[2] = 0;
  p.deltas[1] = 1;  // the first box moves down by 8, onto the second: 6 of 10 rows are common
  EXPECT_EQ(p.run().size(), 3u);
  // The boxes span rows 8 to 16 and 10 to 18, so they share 6 / 10 = 0.6. That is above 0.5, which
  // cost one box, but below 0.61, which keeps all four.
  p.iou = 0.61f;
  EXPECT_EQ(p.run().size(), 4u);
  p.room = 3;
  p.run(-1);
  p.room = 4;
  // The second box spans rows 10 to 18, so its centre is at 14, just the height that the first
  // image now has.
  p.sizes = {14, 20, 20, 20};  // the centre of the second box lies on the edge
  EXPECT_EQ(p.run().size(), 3u);
  // The second and fourth numbers are equal, so the anchor has no height, which must be refused.
  p.anchor = {0, 8, 8, 8};
  p.run(-1);
}

// A few words may describe a picture with boxes for all of the memory, which other graphs need too.
TEST(Proposal, KeepsNoRoomForVeryManyBoxes) {
  Ops t;
  // 2048 * 1024 cells make 2097152 boxes, and four floats for each would take 32 MiB.
  coords const one = {1, 1, 1, 1}, cells = {1, 2048, 1024, 1};
  auto const floats = [&](std::vector<float> const& x) {
    auto& made = t.make<cls::PlainFloat>({1, 1, 1, uint32_t(x.size())});
    set(made, x);
    return &made;
  };
  // Serves as both limits, so a single box is asked for out of two million.
  auto& best = t.make<cls::Int32>(one);
  set<int32_t>(best, {1});
  OpPtr const op = t.make_op(
      "Proposal",
      {&t.make<cls::PlainFloat>(cells), &t.make<cls::PlainFloat>({1, 2048, 1024, 4}), floats({0, 0, 8, 8}),
       floats({20, 20}), floats({10}), floats({10}), &best, &best, floats({0.5f}), floats({1})},
      {t.def(one, DType::Float32), t.def({1, 1, 1, 4}, DType::Float32), t.def(one, DType::Int32)});
  ASSERT_TRUE(op);
  // Large blocks are mapped outside the heap and counted in hblkhd, so uordblks alone would miss
  // them.
  auto const in_use = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  // Taken after the inputs and the op are made, so their memory does not count. What the op still
  // holds after the run must stay below 1 MiB.
  size_t const before = in_use();
  EXPECT_EQ(t.run(*op), 0);
  EXPECT_LT(in_use(), before + (1 << 20));
}

// What it says about each pair of boxes would fill a disk.
TEST(Proposal, ExplainsItselfOnlyToThoseWhoDebug) {
  for (char const* const op_debug : {"0", "1"}) {
    Client n(CheckedNetwork::Options{{"op_debug", op_debug}});
    auto const floats = [&](std::vector<float> const& x) {
      return n.constant(Client::def({1, 1, 1, uint32_t(x.size())}, DType::Float32), x);
    };
    auto const integer = [&](int32_t x) {
      return n.constant(Client::def({1, 1, 1, 1}, DType::Int32), std::vector{x});
    };
    uint32_t const scores = n.input({1, 2, 1, 1}, DType::Float32);
    uint32_t const deltas = n.constant(Client::def({1, 2, 1, 4}, DType::Float32), std::vector<float>(8));
    n.output(n.nodes("TKA_GenerateProposals",
                     {scores, deltas, floats({0, 0, 8, 8}), floats({20, 20}), floats({10, 10}), floats({1}),
                      integer(0), integer(-1), floats({0.5f})},
                     {Client::def({1, 1, 1, 2}, DType::Float32), Client::def({1, 1, 2, 4}, DType::Float32),
                      Client::def({1, 1, 1, 2}, DType::Int32)}));
    // Preparing comes before the capture, so only what the run prints is searched.
    ASSERT_EQ(n.prepare(), 0);
    std::string const printed = printed_by([&] { n.run({bytes_of(std::vector<float>{0.5f, 0.9f})}); });
    // The comparison yields 0 or 1 and serves as the expected count: the line appears once with
    // the option on, and not at all with it off.
    EXPECT_EQ(occurrences(printed, "Roi 1 is 0.000000  and Roi 2 is 0.000000"), *op_debug == '1') << printed;
  }
}

// ---- Glimpses

TEST(ExtractGlimpse, CutsAWindowOutOfEachImage) {
  auto const window = [](Nodes const& in, coords c) {
    // The corner is the centre less half the size, rounded down: 2 - 1 = 1 and 1 - 1 = 0 for the
    // first image, 0 - 1 = -1 and 6 - 1 = 5 for the second.
    int const top[] = {1, -1}, left[] = {0, 5};  // 2 x 3 windows around (2, 1) and (0, 6)
    // A row of -1 wraps to a huge unsigned number, so the single comparison with the size rejects
    // positions on both sides of the image.
    uint32_t const y = top[c[0]] + int(c[1]), x = left[c[0]] + int(c[2]);
    return y < 6 && x < 7 ? in[0].at({c[0], y, x, c[3]}) : 0.0f;
  };
  coords const images = {2, 6, 7, 5}, glimpses = {2, 2, 3, 5};
  // Zero has an exact code in both formats, so the fill outside the image can be compared
  // directly.
  for (Format const& f : {floats, Format{DType::QUint8, {0.125f, 0}}})
    expect_right_everywhere({"TKA_ExtractGlimpse",
                             {data(images, f, 0, 8), constant({1, 1, 2, 2}, floats, {2, 1, 0, 6.5f}),
                              constant({1, 1, 1, 2}, integers, {2, 3}), integer(0), integer(0), integer(0)},
                             {{glimpses, f, window}}});
}

TEST(ExtractGlimpse, FillsWithNoiseLikeTheImage) {
  Ops t;
  auto& image = t.make<cls::PlainFloat>({2, 8, 8, 4});
  // 512 values are two images of 8 x 8 x 4. The index is taken modulo 256 first, so both images
  // hold the same values, from 100 to 110.
  std::vector<float> codes(512);
  for (size_t i = 0; i < codes.size(); ++i) codes[i] = float(i % 256 % 11) + 100;
  set(image, codes);
  auto& size = t.make<cls::Int32>({1, 1, 1, 2});
  set<int32_t>(size, {8, 8});
  auto& offsets = t.make<cls::PlainFloat>({1, 1, 2, 2});
  // The first window lies wholly outside its image, so it is all fill. NaN and infinity for the
  // second must not make the run fail; its content is not checked.
  set<float>(offsets, {-100, 1e30f, NAN, -INFINITY});
  auto const run = [&](int mode) {
    OpPtr op =
        t.make_op("ExtractGlimpse", {&image, &size, &offsets, t.integer(0), t.integer(0), t.integer(mode)},
                  {t.like(image)});
    EXPECT_EQ(t.run(*op), 0);
    return op;
  };
  // Looks at the first glimpse only, 256 values. The mean of 256 independent values spreads by a
  // sixteenth of what one value does, hence the 16 in the bound for normal noise, where 3 * 51 /
  // 16 is 9 in integers.
  auto const statistics = [&](Op const& op) {
    float low = INFINITY, high = -INFINITY, sum = 0;
    kernels::each_coords({1, 8, 8, 4}, [&](coords c) {
      float const x = value(t.result(op), c);
      low = std::min(low, x);
      high = std::max(high, x);
      sum += x / 256;
    });
    return std::array{low, high, sum};
  };
  // Noise of mode 1 stays between the least and the greatest value of the image, with a mean near
  // the middle.
  auto const [low, high, mean] = statistics(*run(1));
  EXPECT_GE(low, 100);
  EXPECT_LE(high, 110);
  EXPECT_NEAR(mean, 105, 1);
  // Normal noise has the mean of the image; its spread is that of all values together.
  EXPECT_NEAR(statistics(*run(2))[2], 105, 3 * 51 / 16);
  EXPECT_EQ(statistics(*run(3)), (std::array{0.0f, 0.0f, 0.0f}));
  // Mode 9 gives zeros like mode 3, and no error.
  EXPECT_EQ(statistics(*run(9)), (std::array{0.0f, 0.0f, 0.0f}));

  // A window of 8 x 9 does not fit the output of 8 x 8.
  set<int32_t>(size, {8, 9});
  EXPECT_EQ(
      t.run(*t.make_op("ExtractGlimpse", {&image, &size, &offsets, t.integer(0), t.integer(0), t.integer(0)},
                       {t.like(image)})),
      255);
}

// ---- For debugging

TEST(PPrint, ShowsATensor) {
  Ops t;
  auto& x = t.make<cls::PlainFloat>({1, 1, 1, 2});
  set<float>(x, {1, 10});
  auto& control = t.make<cls::Int32>({1, 1, 1, 4});
  // In the control, the first number is the tag after the #, a 1 in the second silences the op, a
  // 1 in the third puts each value on its own line, and the fourth is the count of decimals.
  auto const printed = [&](std::vector<int32_t> const& c) {
    set(control, c);
    OpPtr const op = t.make_op("PPrint_id", {&x, &control}, {});
    testing::internal::CaptureStdout();
    EXPECT_EQ(t.run(*op), 0);
    // Pushes the text that stdio still buffers to the descriptor that the capture reads.
    std::fflush(stdout);
    return testing::internal::GetCapturedStdout();
  };
  std::string const header = "tarsine/ops/src/pprint:47:printing #5 (rank=4 1x1x1x2)\n";
  EXPECT_EQ(printed({5, 0, 0, 2}), header + "\n[\n  [\n       1.00  10.00\n  ]\n]\n\n");
  EXPECT_EQ(printed({5, 0, 1, 0}), header + "\n[\n  [\n    [\n         1\n        10\n    ]\n  ]\n]\n\n");
  EXPECT_EQ(printed({5, 1, 0, 2}), "");

  auto& many = t.make<cls::QuantUint8>({1, 1, 1, 400'000});  // more than it holds at a time
  std::memset(many.raw_data(), 0, many.total_storage_bytes());
  OpPtr const op = t.make_op("PPrint", {&many}, {});
  std::string const all = printed_by([&] { t.run(*op); });
  // Each value is printed with one decimal point, so the points count the values.
  EXPECT_EQ(occurrences(all, "."), 400'000);
}

TEST(QuantizeForTest, ShowsWhatAnEncodingKeeps) {
  Ops t;
  auto& x = t.make<cls::PlainFloat>({1, 2, 3, 4});
  OpPtr const op =
      t.make_op("QuantizeForTest", {&x},
                {t.def({1, 2, 3, 4}, DType::QUint8, {0.5f, 3}), t.def({1, 2, 3, 4}, DType::Float32)});
  ASSERT_EQ(t.run(*op), 0);
  expect_values(t.result(*op), [&](coords c) { return value(x, c); });
  // The second output is compared with the codes of the first and not with x, so it carries the
  // loss of the encoding.
  expect_values(*op->get_input_output(1, false), [&](coords c) { return value(t.result(*op), c); });
}

TEST(LstmFail, FailsOnlyWhenItRuns) {
  Client n;
  uint32_t const x = n.input({1, 1, 1, 4}, DType::Float32);
  OutputDef const def = Client::def({1, 1, 1, 4}, DType::Float32);
  n.output(n.nodes("TKA_LSTM_FAIL", {x, x, x}, {def, def, def}));
  // Preparing must succeed; the failure may come only from execute.
  ASSERT_EQ(n.prepare(), 0);
  // One buffer of 4 floats serves the input and all three outputs, since only the status is looked
  // at.
  Bytes data(16);
  std::vector<tarsine_nn_tensordef> const in = {{0, 0, 0, 0, data.data(), 16, 16, 0}};
  std::vector<tarsine_nn_tensordef> out(3, {0, 0, 0, 0, data.data(), 16, 0, 0});
  EXPECT_EQ(n.graph().execute(in, out), 7);
}

}  // namespace
}  // namespace test
