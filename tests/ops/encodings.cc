// Ops that change what the elements of a tensor are: quantize, dequantize, requantize, cast, and the no-ops.
#include <numeric>
#include <set>

#include "include/op_units.h"
#include "include/rule_families.h"
#include "kernels/activations.h"
#include "tests/support/ops.h"
#include "tests/support/rewriting.h"

namespace {

using namespace cls;

// No size but the 2 images is even, and 9 and 37 lie just beyond 8 and 32, so blocks of that size
// are not filled.
constexpr coords odd = {2, 9, 5, 37};

// The fixture is itself an Ops, so tests make tensors and run ops on the one graph they share with
// its helpers.
class Encodings : public testing::Test, public test::Ops {
 protected:
  // What the op makes of these stored elements.
  template <class Out, class In>
  std::vector<Out> converted(char const* name, DType from, kernels::encoding in_codes,
                             std::vector<In> const& elements, DType to, kernels::encoding out_codes = {}) {
    // Elements are copied to and from raw memory without conversion, so In and Out must be the
    // types in which from and to are stored.
    coords const size = {1, 1, 1, uint32_t(elements.size())};
    Tensor& in = add_input(def(size, from, in_codes));
    std::ranges::copy(elements, static_cast<In*>(in.raw_data()));
    OpPtr const op = make_op(name, {&in}, {def(size, to, out_codes)});
    EXPECT_EQ(run(*op), 0);
    auto const* const out = static_cast<Out const*>(result(*op).raw_data());
    return {out, out + elements.size()};
  }

  // f(row, input, type of the output) for every implementation of these names.
  template <class F> void each_row(std::initializer_list<char const*> names, F f) {
    // Operands are made for the kind each row declares. Where a row leaves its input or output
    // open, half floats in croutons and QInt16 stand in, so f always gets definite types.
    graph.options.disable_wide_croutons = false;
    for (char const* const name : names)
      for (test::Row const& row : test::rows(name)) {
        SCOPED_TRACE(row.type->name());
        pelk::TensorKind const& in = test::input_kind(row, 0, pelk::tensor_kind<F16Crouton>);
        pelk::TensorKind const& out = test::output_kind(row);
        f(row, make(in, odd, {0x1p-6f, 100}, in.blocked() ? coords{0, 3, 1, 0} : coords{}),
          out.def ? out.dtype : DType::QInt16);
      }
  }
};

// One step of the input, 1 / 64, is four of the output's: code 101 is one step above its zero and
// becomes 120 + 4 = 124. An output of bytes reaches only from about -0.47 to 0.53.
TEST_F(Encodings, EveryImplementationKeepsTheValues) {
  each_row({"Quantize_uint8", "Quantize", "Dequantize", "Requantize", "Cast", "Nop", "*Nop", "crt_to_qu8",
            "qu8_to_crt", "crt_to_qu16", "qu16_to_crt"},
           [&](test::Row const& row, Tensor const& in, DType type) {
             // Finer than the input, so that nothing is rounded; much is cut off.
             OpPtr const op = make_op(row, {&in}, {def(odd, type, {0x1p-8f, 120})});
             ASSERT_EQ(run(*op), 0);
             test::expect_values(result(*op), [&](coords c) { return value(in, c); });
           });
}

TEST_F(Encodings, NoImplementationWritesBeyondItsOutput) {
  each_row({"Quantize_uint8", "Quantize", "Dequantize", "Requantize", "Nop", "NullRequant", "crt_to_qu8",
            "qu16_to_crt"},
           [&](test::Row const& row, Tensor const& in, DType type) {
             // The input has 5 columns. An output with room for 4 must be refused, while one with
             // room for 6 is accepted.
             EXPECT_EQ(run(*make_op(row, {&in}, {def({2, 9, 4, 37}, type)})), 255);
             EXPECT_EQ(run(*make_op(row, {&in}, {def({2, 9, 6, 37}, type)})), 0);
           });
  EXPECT_EQ(run(*make_op("Nop", {scalar(1)}, {def(odd, DType::Float32)})), 99);  // it throws for another rank
}

TEST_F(Encodings, EachQuantizeRoundsInItsOwnWay) {
  using enum DType;
  using Bytes = std::vector<uint8_t>;
  // 2.5 and 3.5 tell rounding to even from rounding up. 2.4921875 and 100.49 lie just below a tie,
  // and the last three lie below or far beyond what bytes can hold.
  std::vector<float> const real = {2.5f, 3.5f, 2.4921875f, 100.49f, -1, 1e9f, -INFINITY};
  EXPECT_EQ(converted<uint8_t>("Quantize_uint8", Float32, {}, real, QUint8),
            (Bytes{2, 4, 2, 100, 0, 255, 0}));
  // Ties go up here: 2.5 becomes 3. Just below a tie the type matters as well: 100.49 gives 101 as
  // a byte but 100 as a signed word, and 2.4921875 gives 2 and 3.
  EXPECT_EQ(converted<uint8_t>("Quantize", Float32, {}, real, QUint8), (Bytes{3, 4, 2, 101, 0, 255, 0}));
  EXPECT_EQ(converted<int16_t>("Quantize", Float32, {}, real, QInt16),
            (std::vector<int16_t>{3, 4, 3, 100, -1, 32767, -32768}));
  // NaN becomes code 0, not the output's zero of 9.
  EXPECT_EQ(converted<uint8_t>("Quantize_uint8", Float32, {}, std::vector{NAN}, QUint8, {1, 9}), Bytes{0});
  // From codes to codes all three names round to even: 101 * 0.5 = 50.5 becomes 50 and 103 * 0.5 =
  // 51.5 becomes 52. Quantize thus treats ties differently for floats and for codes.
  for (char const* const name : {"Quantize", "Requantize", "Nop"})
    EXPECT_EQ(converted<uint8_t>(name, QUint8, {0.5f, 0}, Bytes{101, 103}, QUint8), (Bytes{50, 52})) << name;
}

TEST_F(Encodings, DequantizeTakesAnyEncoding) {
  constexpr float tie = 1 + 0x1p-23f * 3;  // three times that lies between two floats, the lower of them even
  // Besides ties, the cases cover zeros that no code can reach, a step too small for a normal
  // float, a negative step, a step of 0, and a product of -2 * 2^127 that overflows to infinity.
  struct {
    kernels::encoding codes;
    uint8_t code;
    float real;
  } const cases[] = {
      {{tie, 10}, 13, 3 + 0x1p-22f * 5},  // away from zero
      {{tie, 10}, 7, -3 - 0x1p-22f * 5},
      {{tie, -3}, 0, 3 + 0x1p-22f * 4},  // to even, by the interface
      {{1, 300}, 0, -300},
      {{1, 70'000}, 1, -69'999},
      {{0x1p-140f, 0}, 3, 0x1p-140f * 3},
      {{-0.5f, 1}, 3, -1},
      {{0, 1}, 3, 0},
      {{0x1p127f, 5}, 3, -INFINITY},
  };
  for (auto const& [codes, code, real] : cases) {
    // The same code is stored once as a byte and once as a word, and both must give the same float
    // to the last bit.
    EXPECT_EQ(converted<float>("Dequantize", DType::QUint8, codes, std::vector{code}, DType::Float32)[0],
              real);
    EXPECT_EQ(
        converted<float>("Dequantize", DType::QUInt16, codes, std::vector<uint16_t>{code}, DType::Float32)[0],
        real);
  }
}

TEST_F(Encodings, CroutonsOfAnySizeAreDequantized) {
  // Sizes go over many blocks in columns and channels, and none but the 2 images and 70, 130 and
  // 2100 is even. Those three are no multiples of 8 or 32 either, so the last blocks stay partly
  // filled.
  for (coords const size : {coords{1, 9, 70, 130}, coords{2, 1, 2100, 3}})
    for (pelk::TensorKind const* kind :
         {&pelk::tensor_kind<QUint8Crouton>, &pelk::tensor_kind<QUint16Crouton>}) {
      Tensor const& in = make(*kind, size, {0.125f, 100}, {0, 5, 3, 2});
      OpPtr const op = make_op("Dequantize", {&in}, {def(size, DType::Float32)});
      ASSERT_EQ(run(*op), 0);
      test::expect_values(result(*op), [&](coords c) { return value(in, c); });
    }
}

TEST_F(Encodings, WeightsAreConvertedToo) {
  Tensor const& weights = make<SWeights>({3, 3, 5, 33});
  OpPtr const op = make_op("Dequantize", {&weights}, {def({3, 3, 5, 33}, DType::Float32)});
  ASSERT_EQ(run(*op), 0);
  // The expected number is read through the weights' own interface and address function, so the
  // check doesn't depend on how their elements are arranged.
  test::expect_values(
      result(*op), [&](coords c) { return weights.interface()->read_float(weights.element_addr(c.data())); });
}

TEST_F(Encodings, NullRequantKeepsTheCodes) {
  each_row({"NullRequant"}, [&](test::Row const& row, Tensor const& in, DType type) {
    // Only the meaning of the codes changes: 101 was (101 - 100) / 64 and is now (101 - 7) * 3 =
    // 282. That is why bits are compared and not values.
    OpPtr const op = make_op(row, {&in}, {def(odd, type, {3, 7})});
    ASSERT_EQ(run(*op), 0);
    test::expect_bits(result(*op), [&](coords c) { return test::bits_at(in, c); });
  });
}

TEST_F(Encodings, TheTableOfARequantizeIsWhatTheOpWouldGive) {
  // Code 100, for example, is 10 * 0.37 = 3.7, which is 17.6 steps of 0.21, so it becomes 130 + 18
  // = 148.
  kernels::encoding const from = {0.37f, 90}, to = {0.21f, 130};
  std::vector<uint8_t> all(256);
  // All 256 codes go through the op in one run, which leaves no entry of the table unchecked.
  std::iota(all.begin(), all.end(), 0);
  auto const expected = converted<uint8_t>("Requantize", DType::QUint8, from, all, DType::QUint8, to);
  OpPtr const op = make_op("Requant_TableGen", {scalar(from.scale), integer(from.offset)},
                           {def({1, 1, 1, 256}, DType::QUint8, to)});
  ASSERT_EQ(run(*op), 0);
  // The table is not read at the code itself but where lut_index places it.
  for (uint8_t const code : all)
    EXPECT_EQ(test::bits_at(result(*op), {0, 0, 0, kernels::lut_index(code)}), expected[code]);
}

}  // namespace

namespace rules {
namespace {

OutputDef image(DType type, float scale = 1, coords size = {1, 8, 8, 32}) {
  return test::Ops::def(size, type, {scale, 0});
}
Tree as(DType type, Tree t) { return encoded(type, 0, 1.0f, t); }

struct Case {
  Tree op;
  OutputDef output;
  std::string result;
};

// Each type has an operand of its name.
void expect_rewritten(std::vector<void (*)()> const& tables, std::vector<Case> const& cases) {
  // The five operands have the same size, step 1 and zero 0, so the rules can tell them apart by
  // type alone.
  test::Rewriting rewritten(tables);
  for (auto const& [name, type] :
       {std::pair("f", Float32), {"u8", QUint8}, {"i8", QInt8}, {"u16", QUInt16}, {"i16", QInt16}})
    rewritten.leaf(name, image(type));
  for (Case const& c : cases) EXPECT_EQ(rewritten(c.op, c.output), c.result);
}

TEST(EncodingRules, MoveIntoFastMemoryOnlyWhatCanRunThere) {
  // like() gives the copy outside fast memory the size and encoding of x, so rules that look at
  // the operand's type still find it.
  auto const flat = [](Tag x) { return like(x, Op(flats.out_of, x)); };
  auto const blocked = [](Tag x) { return like(x, Op(croutons.out_of, x)); };
  std::string const into = croutons.into, out_of = croutons.out_of;
  // Where the op can run on the type in fast memory, it changes places with the move, and its
  // result is brought out instead of its operand. Signed words and the signed bytes of a
  // Requantize stay behind the move. Bytes quantized again become a lookup in a table.
  expect_rewritten(
      {format_rules, quantize_rules, dequantize_rules, requantize_rules},
      {
          {Op("TKA_Quantize", flat("f")), image(QUint8), "flat_from_vtcm(Quantize(f))"},
          {Op("Quantize", flat("f")), image(QUInt16), "flat_from_vtcm(Quantize(f))"},
          {Op("Quantize", flat("f")), image(QInt16), "Quantize(flat_from_vtcm(f))"},
          {Op("Quantize", flat("u8")), image(QUint8, 2),
           "TableLookup(flat_from_vtcm(u8), Requant_TableGen(1, 0))"},
          {Op(into, Op("Quantize", flat("f"))), image(QUint8), "ForceFormat_Crouton(Quantize(f))"},
          {Op(into, Op("Quantize", "f")), image(QUint8), into + "(Quantize(f))"},
          {Op("TKA_Dequantize", flat("i8")), image(Float32), "flat_from_vtcm(Dequantize(i8))"},
          {Op("Dequantize", flat("i16")), image(Float32), "Dequantize(flat_from_vtcm(i16))"},
          {Op("Requantize", blocked("u16")), image(QUInt16, 2), out_of + "(Requantize(u16))"},
          {Op(into, Op("Requantize", "u16")), image(QUInt16, 2), "Requantize(" + into + "(u16))"},
          {Op("Requantize", blocked("i8")), image(QInt8, 2), "Requantize(" + out_of + "(i8))"},
          {Op("Requantize", flat("i8")), image(QInt8, 2), "Requantize(flat_from_vtcm(i8))"},
      });
}

TEST(EncodingRules, DropWhatChangesNothing) {
  // A TKA_Convert goes away or becomes a Requantize only if both of its further operands are the
  // constant 0. A 1, or an operand whose value isn't known, leaves it alone.
  Tree const no = gen_ConstScalar_i32(0), yes = gen_ConstScalar_i32(1);
  // Quantizing floats and turning them back gives plain f, although the codes would have rounded
  // it. When the inner op starts from codes, its change of encoding counts and is kept as a table.
  expect_rewritten({nop_rules, quantize_rules, requantize_rules},
                   {
                       {Op("Dequantize", as(QUint8, Op("Quantize", "f"))), image(Float32), "f"},
                       {Op("Dequantize", encoded(QUint8, 0, 2.0f, Op("Quantize", "u8"))), image(Float32),
                        "Dequantize(TableLookup(u8, Requant_TableGen(1, 0)))"},
                       {Op("TKA_Convert", "u16", no, no), image(QUInt16), "u16"},
                       {Op("TKA_Convert", "u16", no, no), image(QInt16), "Requantize(u16)"},
                       {Op("TKA_Convert", "u16", no, yes), image(QInt16), "TKA_Convert(u16, 0, 1)"},
                       {Op("TKA_Convert", "u16", "u8", no), image(QInt16), "TKA_Convert(u16, u8, 0)"},
                       {Op("Requantize", "u8"), image(QUint8, 2), "TableLookup(u8, Requant_TableGen(1, 0))"},
                       {Op("InhibitConstProp", "f"), image(Float32), "*Nop(f)"},
                   });
}

TEST(EncodingRules, PadAGraphInputBeforeItIsQuantizedOnlyWithZeros) {
  test::Rewriting rewritten(quantize_rules);
  // Builds an input that is quantized and then gets one row of padding in front, and tells whether
  // the padding was moved into the input, ahead of the Quantize.
  auto const is_folded = [&](DType from, DType to, int pad, uint32_t rows = 10) {
    Tree const size = gen_Shape(1, 8, 8, 32), zeros = gen_Shape(0, 0, 0, 0);
    Tree const codes = shaped(size, Op("Quantize", as(from, Op("*Input", zeros, size, size))));
    Tree const padded = Op("SlicePad_shape", codes, gen_Shape(0, 1, 0, 0), zeros, gen_Shape(1, rows, 8, 32),
                           gen_ConstScalar_i32(pad));
    // The output's zero is 5, so padding with code 5 is padding with the number 0. Code 0 would
    // mean -2.5.
    return rewritten(padded, test::Ops::def({1, rows, 8, 32}, to, {0.5f, 5}))
        .starts_with("flat_from_vtcm(Quantize(*InputSlicePad(");
  };
  EXPECT_TRUE(is_folded(Float32, QUint8, 5));
  EXPECT_TRUE(is_folded(Float32, QUInt16, 5));
  EXPECT_FALSE(is_folded(Float32, QUint8, 0));
  EXPECT_FALSE(is_folded(Float32, QInt16, 5));
  EXPECT_FALSE(is_folded(QUint8, QUint8, 5));
  // 7000 * 8 * 32 are 1792000 elements: as many bytes for the codes, but four times that for
  // floats.
  EXPECT_FALSE(is_folded(Float32, QUint8, 5, 7000));  // the codes would fit, but not the floats
}

TEST(EncodingRules, CutLargeTensorsIntoPieces) {
  auto const pieces = [](char const* op, DType type, coords size) {
    test::Rewriting rewritten({nop_rules, requantize_rules});
    rewritten.leaf("x", image(type, 1, size));
    // The output's step differs from the input's, so a Requantize can't be dropped as changing
    // nothing.
    rewritten(Op(op, "x"), image(type, 2, size));
    std::multiset<coords> all;
    // Walks from the result back through all inputs and notes the size of each op of this name.
    // The lambda is handed to itself because it can't call itself by name. A piece with two
    // readers would be counted twice.
    auto const collect = [&](auto const& self, OpRef x) -> void {
      OpDef const& def = *rewritten.graph->find(x);
      auto const& s = def.output.max_sizes;
      if (def.name == pelk::make_opname(op)) all.insert({s[0], s[1], s[2], s[3]});
      for (OpRef const in : def.inputs) self(self, in);
    };
    collect(collect, rewritten.result);
    return all;
  };
  using Sizes = std::multiset<coords>;
  // 300 channels are cut into 256 and 44, and 20 rows into 8, 8 and 4. NullRequant keeps the two
  // images together, while Requantize handles each by itself. Sets with repetition are compared,
  // since equal pieces occur and their order doesn't matter.
  EXPECT_EQ(pieces("NullRequant", QUint8, {2, 1, 1, 300}), (Sizes{{2, 1, 1, 256}, {2, 1, 1, 44}}));
  EXPECT_EQ(pieces("NullRequant", QUint8, {1, 20, 4, 32}),
            (Sizes{{1, 8, 4, 32}, {1, 8, 4, 32}, {1, 4, 4, 32}}));
  EXPECT_EQ(pieces("Requantize", QUInt16, {2, 8, 8, 300}),
            (Sizes{{1, 8, 8, 256}, {1, 8, 8, 256}, {1, 8, 8, 44}, {1, 8, 8, 44}}));
  EXPECT_EQ(pieces("Requantize", QUInt16, {1, 9, 8, 3}), (Sizes{{1, 8, 8, 3}, {1, 1, 8, 3}}));
}

}  // namespace
}  // namespace rules
