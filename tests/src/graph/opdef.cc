/*
 * Checks how a node definition gets its flags, how it is written as 32-bit words and read back,
 * what the reader refuses and how definitions compare. The fixture builds a definition in memory,
 * words_of() turns it into words, and read() makes a new definition from them. Tests that want a
 * damaged record change a word in between, so they depend on the layout that IsWrittenAndReadBack
 * spells out.
 */
#include "include/opdef.h"

#include "tests/support/ops.h"
#include "tests/support/words.h"

using pelk::OpDef_Const;
using pelk::OpDef_Shape;
using test::Words;
using test::words_of;

namespace {

class OpDefTest : public testing::Test {
 protected:
  OpDef def(char const* name, std::vector<OpRef> in, OutputDef const* out) {
    return OpDef(graph, {7}, pelk::string_tag_t::map_str(name), std::move(in), out);
  }
  template <class D = OpDef> D read(Words const& words) {
    pelk::Deserializer d(words.data(), words.size() * 4, &graph);
    return D(graph, d);
  }

  Graph graph{1};
  OutputDef const image = {4, DType::QUint8, {1, 2, 3, 4}, 5, 0.5f};
};

}  // namespace

TEST_F(OpDefTest, KnowsItsKindByItsName) {
  uint16_t const sink = opdef_flag_sink | opdef_flag_no_fold;
  struct {
    char const* name;
    bool inputs, output;
    // The flags follow from the name, the inputs and the output. A node without inputs or without
    // output may not be folded, except that a # name gets the const flag alone. $Out counts only
    // without a prefix, and "k::" has no character left to look at, so both "k::$Out" and "k::"
    // give 0.
    uint16_t flags;
  } const cases[] = {
      {"k::Add", true, true, 0},
      {"k::Add", false, true, opdef_flag_no_fold},
      {"k::*Input", true, true, opdef_flag_no_fold},
      {"k::*Input", true, false, sink},
      {"k::#Table", true, false, opdef_flag_const},
      {"$Out", true, true, opdef_flag_out | opdef_flag_sink},
      {"k::$Out", true, true, 0},
      {"k::", true, true, 0},
  };
  for (auto const& [name, inputs, output, flags] : cases) {
    std::vector<OpRef> in;
    if (inputs) in = {{1}, {2}};
    OpDef const d = def(name, in, output ? &image : nullptr);
    EXPECT_EQ(d.flags, flags) << name;
    EXPECT_EQ(read(words_of(d)).flags, flags) << name;
  }
}

TEST_F(OpDefTest, IsWrittenAndReadBack) {
  OpDef d = def("k::Add", {{1}, {uint64_t(3) << 32 | 2}}, &image);
  // These two flags are not part of the record: its first word is 0, and the definition read back
  // still compares equal.
  d.flags |= opdef_flag_in_const_table | opdef_flag_replaced;
  Words const words = words_of(d);
  // After flags and name hash come the id, low half first, the name's length 6 with its characters
  // padded to two words, and the number of inputs. An input takes two words, so 3 << 32 | 2 is
  // written as 2, 3. The output ends the record.
  EXPECT_EQ(words, (Words{0,      pelk::string_tag_t::map_str("k::Add").hash(),
                          7,      0,
                          6,      0x413A3A6B,
                          0x6464, 2,
                          1,      0,
                          2,      3,
                          4,      1,
                          1,      2,
                          3,      4,
                          5,      0x3F000000}));
  EXPECT_TRUE(OpDef::compare_eq(read(words), d));

  uint8_t const bytes[24] = {1, 2, 3};
  float const number = 2.5f;
  OutputDef const scalar = {0, DType::Float32};
  OpDef_Const const table(graph, {8}, image, bytes, 24), one(graph, {9}, scalar, &number, 4);
  OpDef_Shape const shape(graph, {10}, image);
  EXPECT_TRUE(OpDef::compare_eq(read<OpDef_Const>(words_of(table)), table));
  EXPECT_EQ(value(*read<OpDef_Const>(words_of(one)).get_tensor()), 2.5f);
  EXPECT_TRUE(OpDef::compare_eq(read<OpDef_Shape>(words_of(shape)), shape));
}

TEST_F(OpDefTest, IsRefusedWhereItCouldNotBeUsed) {
  OpDef const op = def("k::Add", {{1}, {2}}, &image);
  Words words = words_of(op);
  words[0] = opdef_flag_constbase;  // what flags say is not believed
  EXPECT_FALSE(read(words).has(opdef_flag_constbase));
  // Word 7 is the number of inputs. At 8 bytes each, 0x20000000 of them make 2^32 bytes, which is
  // 0 in 32 bits, so the length has to be checked without that overflow.
  words[7] = 0x20000000;  // inputs
  EXPECT_THROW(read(words), std::length_error);
  OutputDef const several = {0, DType::Multi, {}, 2};
  EXPECT_THROW(read(words_of(def("$Out", {{1}}, &image))), std::runtime_error);
  EXPECT_THROW(read(words_of(def("$Out", {{1}, {2}}, &several))), std::runtime_error);
  for (OpDef const& no_shape :
       {def("k::Add", {}, &image), def("$Shape", {{1}}, &image), def("$Shape", {}, &several)})
    EXPECT_THROW(read<OpDef_Shape>(words_of(no_shape)), std::runtime_error);
  words = words_of(op);
  words[3] = ~0u;  // an id that would leave the graph none of its own
  EXPECT_THROW(read(words), std::runtime_error);

  uint8_t const bytes[100] = {};
  words = words_of(OpDef_Const(graph, {8}, image, bytes, 24));
  words[0] = 0;
  EXPECT_TRUE(read<OpDef_Const>(words).has(opdef_flag_constbase));
  // The data is last and takes 24 / 4 = 6 words, so the seventh word from the end is its byte
  // count.
  words.end()[-1 - 24 / 4] = 0x7FFFFFFF;  // bytes
  EXPECT_THROW(read<OpDef_Const>(words), std::length_error);
  OutputDef const cube = {3, DType::QUint8, {2, 3, 4}},
                  huge = {4, DType::Float32, {1u << 31, 1u << 31, 4, 1}};
  OutputDef const code = {0, DType::QUint8}, number = {0, DType::Int32};
  // 23 bytes are one short of what image needs, and 3 one short of an Int32. The cube has its 24
  // bytes but rank 3. The extents of huge multiply to 2^64, which wraps to 0 in 64 bits and would
  // then seem to fit.
  for (auto const& [d, n] : {std::pair(&image, 23), {&cube, 24}, {&huge, 100}, {&code, 1}, {&number, 3}})
    EXPECT_THROW(OpDef_Const(graph, {8}, *d, bytes, n), std::runtime_error);
}

TEST_F(OpDefTest, KeepsEightExtentsOfAHigherRank) {
  // Rank 12 is kept beside eight extents; a reader that took twelve words for them would lose the
  // 9 and the 10 that follow.
  OutputDef const deep = {12, DType::Int32, {1, 2, 3, 4, 5, 6, 7, 8}, 9, 10};
  EXPECT_TRUE(pelk::compare_eq(read(words_of(def("k::Add", {}, &deep))).output, deep));
}

// Its record could not tell how the elements lie.
TEST(FoldedConstant, IsStoredOnlyWhereItIsFlat) {
  test::Tensors t;
  for (auto const& [kind, stored] : {std::pair(&pelk::tensor_kind<cls::QuantInt8>, true),
                                     {&pelk::tensor_kind<cls::QInt8Crouton>, false},
                                     {&pelk::tensor_kind<cls::SWeights>, false}}) {
    OpDef_Const const folded(t.graph, {1},
                             t.make(*kind, {1, 9, 9, 33}).persistent_clone(t.graph.allocator.get()));
    pelk::NullSerializer s;
    folded.serialize(s);
    EXPECT_EQ(s.error_text == nullptr, stored);
  }
}

// Sorting brings equal nodes together, and constants to the front.
TEST_F(OpDefTest, HasAnOrder) {
  OutputDef other = image, nan = image;
  other.max_sizes[3] = 5;
  nan.stepsize = NAN;
  uint8_t const a[24] = {1}, b[24] = {2};
  OpDef_Const const const_a(graph, {1}, image, a, 24), const_b(graph, {2}, image, b, 24);
  OpDef_Const const again(graph, {3}, image, a, 24);
  OpDef_Shape const shape(graph, {4}, image);
  OpDef const add = def("k::Add", {{1}, {2}}, &image), same = def("k::Add", {{1}, {2}}, &image);
  OpDef const turned = def("k::Add", {{2}, {1}}, &image), wider = def("k::Add", {{1}, {2}}, &other);
  OpDef const three = def("k::Add", {{1}, {2}, {3}}, &image), sink = def("k::Add", {{1}, {2}}, nullptr);
  std::vector<OpDef const*> const all = {&const_a, &const_b, &again, &shape, &add,
                                         &same,    &turned,  &wider, &three, &sink};
  // minmax() puts the pointers in address order, so a pair matches whichever way round x and y
  // come. It returns references, here to temporaries too, so both sides must be compared within
  // one expression.
  auto const equal = [&](OpDef const* x, OpDef const* y) {
    return x == y || std::minmax(x, y) == std::minmax<OpDef const*>(&const_a, &again) ||
           std::minmax(x, y) == std::minmax<OpDef const*>(&add, &same);
  };
  for (OpDef const* x : all)
    for (OpDef const* y : all) {
      EXPECT_EQ(OpDef::compare_eq(*x, *y), equal(x, y));
      // Of two unequal definitions exactly one is less, so the sum is 1; for equal ones it is 0.
      // Ids take no part, as const_a and again differ in theirs.
      EXPECT_EQ(OpDef::compare_less(*x, *y) + OpDef::compare_less(*y, *x), !equal(x, y));
    }
  for (OpDef const* c : {&const_a, &const_b}) EXPECT_TRUE(OpDef::compare_less(*c, add));
  // The number of inputs is compared before their ids: {2, 1} comes before {1, 2, 3}.
  EXPECT_TRUE(OpDef::compare_less(add, turned) && OpDef::compare_less(turned, three));
  EXPECT_TRUE(OpDef::compare_less(sink, add) && OpDef::compare_less(add, wider));

  OpDef const unknown = def("k::Add", {{1}, {2}}, &nan), unknown2 = def("k::Add", {{1}, {2}}, &nan);
  // NaN does not equal itself, so a definition that holds one is equal to itself by identity
  // alone; its twin is neither equal nor less.
  EXPECT_TRUE(OpDef::compare_eq(unknown, unknown));
  EXPECT_FALSE(OpDef::compare_eq(unknown, unknown2) || OpDef::compare_less(unknown, unknown2));
}

TEST_F(OpDefTest, DescribesOutputsLikeOthers) {
  OutputDef const floats = {2, DType::Float32, {8, 9}};
  OpDef const d = def("k::Add", {{1}, {2}}, &image), sink = def("k::Add", {{1}, {2}}, nullptr);
  OutputDef const mixed = {2, DType::QUint8, {8, 9}, 5, 0.5f};
  // Rank and extents come from floats, the rest from the output of d.
  EXPECT_TRUE(pelk::compare_eq(d.make_output_exemplar(&floats, nullptr).output, mixed));
  EXPECT_TRUE(pelk::compare_eq(d.make_output_exemplar(nullptr, nullptr).output, image));
  EXPECT_THROW(sink.make_output_exemplar(&floats, nullptr), std::length_error);
}
