// Look-ups, the tables of activations, and clamps.
#include <numeric>

#include "include/op_units.h"
#include "include/rule_families.h"
#include "tests/support/client.h"
#include "tests/support/ops.h"
#include "tests/support/rewriting.h"

namespace {

using namespace cls;
using kernels::encoding;
using test::bits_at;

// The entry of a code in a stored table. Each half interleaves its first 64 codes with its other 64.
uint8_t entry(Tensor const& table, uint32_t code) {
  // Code 65 is at 0 + 1 * 2 + 1 = 3, and code 200 at 128 + 8 * 2 + 1 = 145.
  return bits_at(table, {0, 0, 0, code / 128 * 128 + code % 64 * 2 + code % 128 / 64});
}

struct Image {
  coords size, front;  // of the input, where it is in croutons
};
constexpr Image images[] = {
    {{1, 1, 1, 1}, {}}, {{2, 8, 32, 64}, {}}, {{1, 5, 13, 2}, {}}, {{1, 9, 7, 37}, {0, 3, 2, 0}}};

// An input for a row; for one that takes any class, flat signed bytes.
Tensor const& input_for(test::Ops& t, test::Row const& row, Image const& image, encoding e) {
  t.graph.options.disable_wide_croutons = false;
  pelk::TensorKind const& kind = test::input_kind(row, 0, pelk::tensor_kind<QuantInt8>);
  // Only blocked kinds are given a front; for flat ones it stays at zero.
  return t.make(kind, image.size, e, kind.blocked() ? image.front : coords{});
}

// ---- Tables

TEST(TableLookup, EveryRowMapsEveryCode) {
  // The number is pinned because the loop below would also pass with no rows at all.
  ASSERT_EQ(test::rows("TableLookup").size(), 8);
  for (test::Row const& row : test::rows("TableLookup"))
    for (Image const& image : images) {
      SCOPED_TRACE(row.type->name() + testing::PrintToString(image.size));
      test::Ops t;
      Tensor const &in = input_for(t, row, image, {}), &table = t.make<QuantUint8>({1, 1, 1, 256});
      OpPtr const op = t.make_op(row, {&in, &table}, {t.like(in)});
      ASSERT_EQ(t.run(*op), 0);
      // Codes are compared, not the numbers they stand for, so one default encoding will do for
      // every row.
      test::expect_bits(t.result(*op), [&](coords c) { return entry(table, bits_at(in, c)); });
    }
}

TEST(TableLookup, AMergedTableDoesWhatBothDoInTurn) {
  test::Ops t;
  Tensor const &inner = t.make<QuantUint8>({1, 1, 1, 256}),
               &outer = t.make<QuantUint8>({1, 1, 1, 256}, {3, 7});
  // The table that is applied first comes first, and the result takes the encoding of the second.
  OpPtr const op = t.make_op("Merge_TableGen", {&inner, &outer}, {t.like(outer)});
  ASSERT_EQ(t.run(*op), 0);
  for (uint32_t code = 0; code < 256; ++code)
    ASSERT_EQ(entry(t.result(*op), code), entry(outer, entry(inner, code))) << code;
}

// A stored graph may hold tensors of any size.
TEST(TableLookup, ShortTablesAndOtherExtentsAreRefused) {
  test::Ops t;
  // `cut` lacks one entry of the 256. Each call below has it in just one position, as an input, a
  // table or the output, and has to end with status 255, where a run that works gives 0.
  Tensor const *const whole = &t.make<QuantUint8>({1, 1, 1, 256}), *const cut =
                                                                       &t.make<QuantUint8>({1, 1, 1, 255});
  auto const status = [&](char const* op, std::vector<Tensor const*> const& in, Tensor const* out) {
    return t.run(*t.make_op(op, in, {t.like(*out)}));
  };
  EXPECT_EQ(status("TableLookup", {whole, cut}, whole), 255);
  EXPECT_EQ(status("TableLookup", {whole, whole}, cut), 255);
  EXPECT_EQ(status("TableLookup", {cut, whole}, whole), 255);
  EXPECT_EQ(status("Merge_TableGen", {whole, cut}, whole), 255);
  EXPECT_EQ(status("Merge_TableGen", {whole, whole}, cut), 255);
  EXPECT_EQ(status("Floor_TableGen", {t.scalar(1), t.integer(0)}, cut), 255);
  EXPECT_EQ(status("Relu", {whole}, cut), 255);
  EXPECT_EQ(status("Relu", {cut}, whole), 255);
  EXPECT_EQ(status("ReluMinMax", {whole, t.scalar(0), t.scalar(6)}, cut), 255);
}

TEST(TableGenerators, EncodeTheirFunctions) {
  struct {
    char const* op;
    // What follows scale and offset: a slope, or a lower and an upper limit. NAN as the lower
    // limit means none, so that -5 passes; as a slope it sends negative numbers to code 0. With
    // the limits 6 and 1 the lower one wins, and all codes become 10 + 6 = 16.
    std::vector<float> parameters;
    encoding in, out;
    // From input code to output code. For Floor_TableGen, code 99 is -0.25, whose floor of -1 is
    // code 50 - 1 = 49; code 255 is 38.75, so 38 and code 88.
    std::map<uint32_t, int> entries;
  } const cases[] = {
      {"Floor_TableGen", {}, {0.25f, 100}, {1, 50}, {{99, 49}, {100, 50}, {103, 50}, {104, 51}, {255, 88}}},
      {"Ceil_TableGen", {}, {0.25f, 100}, {1, 50}, {{96, 49}, {97, 50}, {101, 51}}},
      // 1 / 0 counts as 255.
      {"Recip_TableGen", {}, {0.125f, 100}, {2, 10}, {{100, 138}, {101, 14}, {99, 6}}},
      {"exp.tablegen", {}, {1, 100}, {0.125f, 0}, {{0, 0}, {100, 8}, {101, 22}, {104, 255}, {255, 255}}},
      {"gelu_TableGen", {}, {1, 100}, {0.01f, 20}, {{100, 20}, {101, 104}, {99, 4}, {0, 20}}},
      {"HardSwish_TableGen", {}, {0.5f, 100}, {0.125f, 10}, {{94, 10}, {97, 7}, {106, 34}, {110, 50}}},
      // Halves go to the even code.
      {"LeakyRelu_TableGen", {0.5f}, {1, 100}, {1, 10}, {{105, 15}, {99, 10}, {97, 8}, {95, 8}, {0, 0}}},
      {"LeakyRelu_TableGen", {NAN}, {1, 100}, {1, 10}, {{100, 10}, {99, 0}}},
      {"Relu_TableGen", {-1, 6}, {0.5f, 100}, {0.25f, 10}, {{0, 6}, {99, 8}, {111, 32}, {255, 34}}},
      {"Relu_TableGen", {NAN, 6}, {1, 100}, {1, 10}, {{95, 5}, {255, 16}}},
      {"Relu_TableGen", {6, 1}, {1, 100}, {1, 10}, {{0, 16}, {255, 16}}},
  };
  for (auto const& c : cases) {
    test::Ops t;
    std::vector<Tensor const*> in = {t.scalar(c.in.scale), t.integer(c.in.offset)};
    for (float const parameter : c.parameters) in.push_back(t.scalar(parameter));
    OpPtr const op = t.make_op(c.op, in, {t.def({1, 1, 1, 256}, DType::QUint8, c.out)});
    ASSERT_EQ(t.run(*op), 0) << c.op;
    for (auto const& [code, expected] : c.entries)
      EXPECT_EQ(entry(t.result(*op), code), expected) << c.op << " of code " << code;
  }
}

TEST(TableGenerators, AreWorkedOutWhileTheGraphIsPrepared) {
  // Room for 8 * 32 = 256 elements, one for each code.
  coords const size = {1, 1, 8, 32};
  test::Client n;
  uint32_t x = n.input(size, DType::QUint8, {0.25f, 128});
  x = n.node("TKA_ElementWiseFloor", {x}, size, DType::QUint8, {1, 100});
  x = n.node("TKA_Relu6", {x}, size, DType::QUint8, {0.5f, 3});
  n.output({x});
  Bytes codes(256), expected(256);
  for (int code = 0; code < 256; ++code) {
    codes[code] = std::byte(code);
    // Code 141 is 3.25, its floor 3, and that is code 3 + 3 / 0.5 = 9. The shift rounds down for
    // negative numbers too, as a floor must.
    expected[code] = std::byte(3 + 2 * std::clamp((code - 128) >> 2, 0, 6));
  }
  EXPECT_EQ(n.run({codes})[0], expected);

  Bytes const stored = n.graph().stored();
  // The stored graph is searched for op names as if it were text. One look-up is left for both
  // activations, and nothing that makes or merges tables, so that work was done before the graph
  // was stored.
  std::string_view const names(reinterpret_cast<char const*>(stored.data()), stored.size());
  EXPECT_EQ(test::occurrences(names, "table_lookup_impl_zel"), 1);
  EXPECT_EQ(test::occurrences(names, "tablegen") + test::occurrences(names, "merge"), 0);
}

// ---- Clamps

TEST(Relu, EveryRowClampsNumbers) {
  for (test::Row const& row : test::rows("ReluMinMax"))
    for (Image const& image : images)
      for (encoding const e : {encoding{0.125f, 100}, encoding{0.0625f, 30}}) {
        SCOPED_TRACE(row.type->name() + testing::PrintToString(image.size));
        test::Ops t;
        Tensor const& in = input_for(t, row, image, {0.125f, 100});
        // The output is encoded like the input or more finely, and then the clamp has to rescale
        // as well: 3 is code 100 + 24 = 124 in the first and 30 + 48 = 78 in the second.
        OutputDef const out = t.def(image.size, t.like(in).dtype, e);
        // One limit is a float and the other an integer tensor, so both kinds have to be read.
        OpPtr const op = t.make_op(row, {&in, t.scalar(-1.5f), t.integer(3)}, {out});
        ASSERT_EQ(t.run(*op), 0);
        test::expect_values(t.result(*op), [&](coords c) { return std::clamp(value(in, c), -1.5f, 3.0f); });
      }
}

TEST(Relu, LimitsBecomeTheNearestCodes) {
  // The codes run from -5 to 7.75. A limit between two codes takes one of them: 0.025 is 100.5 and
  // becomes 100, 0.075 is about 101.5 and becomes 102. Where both limits lie beyond one end, such
  // as 10 and 20, every input gets the same code.
  struct {
    float min, max;
    uint32_t lowest, highest;
  } const cases[] = {{0, 6, 100, 220},
                     {0.025f, INFINITY, 100, 255},
                     {-INFINITY, 0.075f, 0, 102},
                     {10, 20, 255, 255},
                     {-20, -10, 0, 0}};
  for (auto const& c : cases) {
    test::Ops t;
    auto& in = t.make<QuantUint8>({1, 1, 1, 256}, {0.05f, 100});
    // Each code sits at its own index, so that at[3] below is also the input's code.
    std::iota(static_cast<uint8_t*>(in.raw_data()), static_cast<uint8_t*>(in.raw_data()) + 256, 0);
    OpPtr const op = t.make_op("ReluMinMax", {&in, t.scalar(c.min), t.scalar(c.max)}, {t.like(in)});
    ASSERT_EQ(t.run(*op), 0);
    test::expect_bits(t.result(*op), [&](coords at) { return std::clamp(at[3], c.lowest, c.highest); });
  }
}

TEST(Relu, MindsNansAndTheSignsOfZeros) {
  using Five = std::array<float, 5>;
  Five const numbers = {NAN, -0.0f, 0.0f, -INFINITY, 7};
  struct {
    std::vector<float> limits;  // none: "Relu"
    // A NaN becomes the lower limit. Zeros keep their sign, unless the lower limit is 0.0, which
    // turns -0.0 into 0.0.
    Five results;
  } const cases[] = {{{}, {0, 0, 0, 0, 7}},
                     {{0, 6}, {0, 0, 0, 0, 6}},
                     {{-0.0f, 6}, {-0.0f, -0.0f, 0, -0.0f, 6}},
                     {{-1, 0}, {-1, -0.0f, 0, -1, 0}}};
  for (auto const& c : cases)
    for (test::Row const& row : test::rows(c.limits.empty() ? "Relu" : "ReluMinMax").first(2)) {
      test::Ops t;
      std::vector<Tensor const*> in = {&t.make<PlainFloat>({1, 1, 1, 5})};
      std::memcpy(in[0]->raw_data(), numbers.data(), sizeof numbers);
      for (float const limit : c.limits) in.push_back(t.scalar(limit));
      OpPtr const op = t.make_op(row, in, {t.like(*in[0])});
      ASSERT_EQ(t.run(*op), 0);
      // Bits are compared, since -0.0 == 0.0 would hide a wrong sign.
      test::expect_bits(t.result(*op), [&](coords at) { return std::bit_cast<uint32_t>(c.results[at[3]]); });
    }
}

TEST(Relu, RefusesLimitsWithNothingBetweenThem) {
  test::Ops t;
  Tensor const& in = t.make<QuantUint8>({1, 1, 1, 5});
  auto const clamp = [&] {
    // The upper limit has to be strictly above the lower one of 2, so an equal one is refused too,
    // and so is NAN, for which each comparison is false.
    for (float const max : {2.0f, 1.0f, NAN})
      EXPECT_EQ(t.run(*t.make_op("ReluMinMax", {&in, t.scalar(2), t.scalar(max)}, {t.like(in)})), -1);
  };
  EXPECT_EQ(test::printed_by(clamp),
            "tarsine/ops/src/relu:64:reluXY limit 2.000000 not > 2.000000\n"
            "tarsine/ops/src/relu:64:reluXY limit 1.000000 not > 2.000000\n"
            "tarsine/ops/src/relu:64:reluXY limit nan not > 2.000000\n");
}

}  // namespace

// ---- Rules

namespace rules {
namespace {

constexpr coords small = {1, 8, 8, 32};

TEST(ActivationRules, ChooseAFormByTheEncodings) {
  // `bytes` reaches from -5 to 122.5 and `positive` from 0 to 255, which decides below which
  // clamps change nothing.
  OutputDef const bytes = test::Ops::def(small, QUint8, {0.5f, 10}), positive = test::Ops::def(small, QUint8);
  OutputDef const words = test::Ops::def(small, QUInt16), real = test::Ops::def(small, Float32);
  test::Rewriting rewritten({table_activation_rules, table_lookup_rules, relu_rules});
  rewritten.leaf("x", bytes);
  rewritten.leaf("positive", positive);
  rewritten.leaf("words", words);
  rewritten.leaf("real", real);
  rewritten.leaf("slope", test::Ops::def({1, 1, 1, 1}, Float32));
  // A table has one entry for each code, whatever the channel, so it can take in a single slope
  // but not these 32.
  rewritten.leaf("slopes", test::Ops::def({1, 1, 1, 32}, Float32));
  auto const number = [](float x) { return gen_ConstScalar_f32(x); };
  struct {
    Tree op;
    OutputDef output;
    // The rewritten tree as text. It depends on the output's encoding as much as on the op:
    // TKA_Relu6 of x stays a clamp where both sides are encoded alike and becomes a table where
    // they aren't. A clamp of x from -5 to 122.5 leaves just x, since no code lies outside.
    char const* result;
  } const cases[] = {
      {Op("TKA_ElementWiseFloor", "x"), bytes, "TableLookup(x, Floor_TableGen(0.5, 10))"},
      {Op("TKA_ElementWiseFloor", "x"), words, "Floor(x)"},
      {Op("Ceiling", "x"), bytes, "TableLookup(x, Ceil_TableGen(0.5, 10))"},
      {Op("Reciprocal", "x"), bytes, "TableLookup(x, Recip_TableGen(0.5, 10))"},
      {Op("TKA_HardSwish", Op("TKA_Gelu", "x")), positive,
       "TableLookup(x, Merge_TableGen(gelu_TableGen(0.5, 10), HardSwish_TableGen(1, 0)))"},
      {Op("Quantize", like("real", Op("LeakyRelu", "x", "slope"))), bytes,
       "TableLookup(x, LeakyRelu_TableGen(0.5, 10, slope))"},
      {Op("LeakyRelu", "x", "slopes"), bytes, "PRelu(x, slopes)"},
      {Op("LeakyRelu", "words", "slope"), words, "PRelu(words, slope)"},

      {Op("TKA_Relu", "real"), real, "Relu(real)"},
      {Op("TKA_Relu", "words"), words, "words"},
      {Op("TKA_Relu6", "words"), words, "ReluMinMax(words, 0, 6)"},
      {Op("TKA_Relu1", "real"), real, "ReluMinMax(real, -1, 1)"},
      {Op("TKA_Relu6", "x"), bytes, "ReluMinMax(x, 0, 6)"},
      {Op("TKA_Relu6", "x"), positive, "TableLookup(x, Relu_TableGen(0.5, 10, 0, 6))"},
      {Op("TKA_Relu", "positive"), positive, "positive"},
      {Op("TKA_ReluMinMax", "x", number(-5), number(122.5f)), bytes, "x"},
      {Op("ReluX", "positive", number(254)), positive, "ReluMinMax(positive, 0, 254)"},  // 255 becomes 254
      {Op("ReluX", "positive", "slope"), positive, "ReluMinMax(positive, 0, slope)"},
  };
  for (auto const& c : cases) EXPECT_EQ(rewritten(c.op, c.output), c.result);
}

TEST(ActivationRules, FollowTheDataIntoVtcmWhereTheyHaveAFormThere) {
  struct {
    char const* op;
    Trees parameters;
    DType type;
    // Whether the op changes places with croutons.into and croutons.out_of, and whether it does
    // with flats.out_of.
    bool in_croutons, flat;
  } const cases[] = {
      {"TableLookup", {"p"}, QUint8, true, true},
      {"ReluMinMax", {"p", "p"}, QUint8, true, true},
      {"ReluMinMax", {gen_ConstScalar_f32(0.0f), gen_ConstScalar_f32(6.0f)}, QUInt16, true, true},
      {"ReluMinMax", {"p", "p"}, Float16, false, false}};
  for (auto const& c : cases) {
    SCOPED_TRACE(&c - cases);
    OutputDef const image = test::Ops::def(small, c.type);
    test::Rewriting rewritten({table_lookup_rules, relu_rules});
    rewritten.leaf("x", image);
    // The size is that of a whole table; as a limit of ReluMinMax, `p` is merely something other
    // than a constant.
    rewritten.leaf("p", test::Ops::def({1, 1, 1, 256}, QUint8));
    auto const op = [&](Tree const& x) { return Op(c.op, x, c.parameters); };
    // The outermost op comes first in the text, so c.op in front means that the move has gone
    // inside, to the input.
    EXPECT_EQ(rewritten(Op(croutons.into, op("x")), image).starts_with(c.op), c.in_croutons);
    // Here the move starts out inside, on the input, and has to end up around the op.
    EXPECT_EQ(rewritten(op(Op(croutons.out_of, "x")), image).starts_with(croutons.out_of), c.in_croutons);
    EXPECT_EQ(rewritten(op(Op(flats.out_of, "x")), image).starts_with(flats.out_of), c.flat);
  }
}

TEST(ActivationRules, CutLargeTensors) {
  struct {
    char const* op;
    Trees parameters;
    DType type;
    // All cuts together make 2 * 3 * 2 = 12; with 1 the op stays whole.
    size_t pieces;  // of 2 images, 3 bands of rows and 2 of channels
  } const cases[] = {{"TableLookup", {"p"}, QUint8, 12},
                     {"ReluMinMax", {"p", "p"}, Float16, 12},
                     {"Relu", {}, Float16, 6},
                     {"Relu", {}, Float32, 1}};  // which stays in main memory
  for (auto const& c : cases) {
    OutputDef const image = test::Ops::def({2, 20, 4, 300}, c.type);
    test::Rewriting rewritten({table_lookup_rules, relu_rules});
    rewritten.leaf("x", image);
    rewritten.leaf("p", test::Ops::def({1, 1, 1, 256}, QUint8));
    // Each piece has an op of its own, so counting the name counts the pieces.
    EXPECT_EQ(test::occurrences(rewritten(Op(c.op, "x", c.parameters), image), c.op), c.pieces) << c.op;
  }
}

}  // namespace
}  // namespace rules
