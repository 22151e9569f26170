// Graph inputs: what the ops read, and which of them a graph gets.
#include <optional>

#include "include/op_units.h"
#include "tests/support/ops.h"
#include "tests/support/rewriting.h"
#include "tests/support/silence.h"

namespace {

using test::bits_at;

// Four different sizes, so that mixed up dimensions show.
constexpr coords extents = {2, 6, 7, 3};
constexpr kernels::encoding codes = {0.5f, 9};

// A part of the input with padding around it. Only the difference of start and before counts:
// before 1 and start 3 make output column 0 read input column 2, with no padding on the left.
struct Window {
  coords before, start, size;

  // Where c lies in the input, if it does.
  std::optional<coords> source(coords c) const {
    // Unsigned arithmetic makes one comparison do: with before 2 and start 0, output row 1 wraps
    // round and has no source, and row 8 gives 6, just beyond the last row.
    for (int i = 0; i < 4; ++i)
      if ((c[i] += start[i] - before[i]) >= extents[i]) return std::nullopt;
    return c;
  }
};
constexpr Window whole = {{}, {}, extents};

class Inputs : public testing::Test, public test::Ops {
 protected:
  // The operands in front, then those that name a graph input.
  std::vector<Tensor const*> operands(std::vector<Tensor const*> all, uint32_t index,
                                      coords read_as = extents) {
    // The index travels as the last coordinate of a shape. Then come the extents that the graph
    // input should have and those it is read under.
    all.insert(all.end(), {shape({0, 0, 0, index}), shape(extents), shape(read_as)});
    return all;
  }
  // These go in front of what operands() adds. Without a pad the list suits *InputSlice, with one
  // *InputSlicePad.
  std::vector<Tensor const*> window(Window const& w, Tensor const* pad = nullptr) {
    std::vector<Tensor const*> all = {shape(w.before), shape(w.start), shape(w.size)};
    if (pad) all.push_back(pad);
    return all;
  }
  // Needs at least one input, or the subtraction wraps. Tests that loop on one graph pile up
  // inputs, so a fixed index would name an old one.
  uint32_t last_input() const { return graph.input_tensors.size() - 1; }
};

TEST_F(Inputs, ArriveBitByBitAndInOrderUnderOtherExtents) {
  for (DType const type : {DType::QUint8, DType::QInt8, DType::QUInt16, DType::QInt16, DType::QInt32,
                           DType::Int32, DType::Float32, DType::Float16}) {
    SCOPED_TRACE(DType_name(type));
    Tensor& in = add_input(def(extents, type, codes));
    // 2^24 + 1 would become 16777216 on a detour through float, so an op that converts 32-bit
    // integers instead of copying them is caught.
    uint32_t const no_float_holds_it = 16777217;
    std::memcpy(in.raw_data(), &no_float_holds_it, 4);
    coords const reshaped = {1, 21, 1, 12};
    OpPtr const op = make_op("*Input", operands({}, last_input(), reshaped), {def(reshaped, type, codes)});
    ASSERT_EQ(run(*op), 0);
    EXPECT_EQ(std::memcmp(result(*op).raw_data(), in.raw_data(), in.total_storage_bytes()), 0);
  }
}

TEST_F(Inputs, AreConvertedWhereTheEncodingsDiffer) {
  Tensor const& in = add_input(def(extents, DType::QUint8, codes));
  OutputDef const finer = def(extents, DType::QUInt16, {0.25f, 1000});
  for (OpPtr const& op : {make_op("*Input", operands({}, 0), {finer}),
                          make_op("*InputSlice", operands(window(whole), 0), {finer}),
                          make_op("*InputSlicePad", operands(window(whole, integer(0)), 0), {finer})}) {
    ASSERT_EQ(run(*op), 0);
    // Halving the scale doubles the distance from the offset: code 11 stands for 1.0 and becomes
    // (11 - 9) * 2 + 1000 = 1004.
    test::expect_bits(result(*op), [&](coords c) { return (bits_at(in, c) - 9) * 2 + 1000; });
  }
}

TEST_F(Inputs, BandsOfRowsGoByDma) {
  // The windows keep all columns and channels, so the data they take are one unbroken stretch. The
  // last window reaches one row above the image and two below it.
  for (test::Row const& row : test::rows("*InputSlice"))
    for (Window const& w :
         {whole, Window{{}, {1, 2, 0, 0}, {1, 3, 7, 3}}, Window{{0, 2, 0, 0}, {0, 1, 0, 0}, {1, 9, 7, 3}}}) {
      DType const type = test::output_kind(row).dtype;
      Tensor const& in = add_input(def(extents, type, codes));
      OpPtr const op = make_op(row, operands(window(w), last_input()), {def(w.size, type, codes)});
      // A pattern other than the expected padding, so that padding passes only if the op writes
      // it.
      std::memset(result(*op).raw_data(), 0x55, result(*op).total_storage_bytes());
      uint32_t const transfers = graph.dma.next_id();
      ASSERT_EQ(run(*op), 0);
      // One transfer has to carry the whole band, padded or not.
      EXPECT_EQ(graph.dma.next_id(), transfers + 1);
      // The padding is the encoded 0.0, not zero bits: with offset 9 a byte holds 9. The variable
      // starts cleared, as narrow types write only some of its four bytes.
      uint32_t zero = 0;
      result(*op).interface()->write_float(&zero, 0);
      test::expect_bits(result(*op),
                        [&](coords c) { return w.source(c) ? bits_at(in, *w.source(c)) : zero; });
    }
}

TEST_F(Inputs, WindowsArePaddedWhereTheyReachBeyondTheData) {
  Window const windows[] = {
      whole,
      {{0, 2, 0, 0}, {}, {1, 8, 7, 3}},             // rows on top
      {{0, 1, 1, 0}, {1, 0, 3, 0}, {1, 10, 9, 3}},  // columns cut off on the left, added on the right
      {{0, 0, 2, 0}, {0, 2, 0, 0}, {2, 3, 4, 3}},   // both images
      {{0, 10, 0, 0}, {}, {1, 8, 7, 3}},            // above the data
      {{}, {0, 0, 9, 0}, {1, 6, 2, 3}},             // beside them
  };
  // A pad is taken as a code and does not pass through the encoding: 3.7 is cut to 3, while as a
  // real number it would be near code 16. Likewise -3.7 is cut towards zero to -3, which is 0xFD.
  // NaN sets all bits, and for floats the integer 5 becomes 5.0.
  struct {
    DType type;
    Tensor const* pad;
    uint32_t bits;
  } const pads[] = {
      {DType::QUint8, scalar(3.7f), 3},           {DType::QUint8, scalar(NAN), 0xFF},
      {DType::QInt8, scalar(-3.7f), 0xFD},        {DType::QUInt16, integer(40000), 40000},
      {DType::QInt16, integer(-2), 0xFFFE},       {DType::Float32, integer(5), 0x40A00000},
      {DType::Float32, scalar(0.5f), 0x3F000000}, {DType::Float32, scalar(NAN), 0xFFFFFFFF},
      {DType::Float16, scalar(-1.5f), 0xBE00},    {DType::Float16, scalar(0), 0},
  };
  for (auto const& [type, pad, bits] : pads)
    for (Window const& w : windows) {
      SCOPED_TRACE(DType_name(type));
      Tensor const& in = add_input(def(extents, type, codes));
      OpPtr const op =
          make_op("*InputSlicePad", operands(window(w, pad), last_input()), {def(w.size, type, codes)});
      ASSERT_EQ(run(*op), 0);
      // bits = bits makes a plain variable, as not every compiler lets a lambda capture a
      // structured binding.
      test::expect_bits(
          result(*op), [&, bits = bits](coords c) { return w.source(c) ? bits_at(in, *w.source(c)) : bits; });
    }
}

TEST_F(Inputs, ATensorOfWholeNumbersPadsFloatsWithItsBits) {
  add_input(def(extents, DType::Float32));
  // The four bytes are those of 0.1f under an integer type. Converted as a number, they would pad
  // with about 1.04e9.
  auto& pad = make<cls::Int32>({1, 1, 1, 1});
  *static_cast<float*>(pad.raw_data()) = 0.1f;
  // Row 6 is the first beyond the data, so this window is padding alone.
  Window const below = {{}, {0, 6, 0, 0}, {1, 1, 7, 3}};
  OpPtr const op =
      make_op("*InputSlicePad", operands(window(below, &pad), 0), {def(below.size, DType::Float32)});
  ASSERT_EQ(run(*op), 0);
  test::expect_values(result(*op), [](coords) { return 0.1f; });
}

TEST_F(Inputs, FailWithoutTheirGraphInput) {
  OutputDef const d = def(extents, DType::QUint8, codes);
  // Index 0 is an empty entry, index 1 a tensor without data, and index 2 lies past the end. All
  // three fail with 255, but only the last prints a message.
  graph.input_tensors.emplace_back();
  add_input(d).set_raw_data_despite_danger(nullptr);
  for (uint32_t const index : {0, 1, 2})
    for (OpPtr const& op : {make_op("*Input", operands({}, index), {d}),
                            make_op("*InputSlice", operands(window(whole), index), {d}),
                            make_op("*InputSlicePad", operands(window(whole, integer(0)), index), {d})}) {
      EXPECT_EQ(test::printed_by([&] { EXPECT_EQ(run(*op), 255); }),
                index == 2 ? "tarsine/ops/src/input:27:Graph does not have 3 inputs\n" : "");
    }
}

TEST_F(Inputs, RefuseExtentsThatTheTensorsDoNotHave) {
  OutputDef const d = def(extents, DType::QUint8, codes), shorter = def({2, 5, 7, 3}, DType::QUint8, codes);
  add_input(d);
  EXPECT_EQ(run(*make_op("*Input", operands({}, 0), {shorter})), 255);
  // Asks for images 1 and 2, where the input has only 0 and 1.
  EXPECT_EQ(run(*make_op("*InputSlice", operands(window({{}, {1, 0, 0, 0}, extents}), 0), {d})), 255);
  for (auto const& [name, pad] :
       {std::pair<char const*, Tensor const*>("*InputSlice", nullptr), {"*InputSlicePad", integer(0)}}) {
    EXPECT_EQ(run(*make_op(name, operands(window(whole, pad), 0), {shorter})), 255);
    EXPECT_EQ(run(*make_op(name, operands(window(whole, pad), 0, {2, 7, 7, 3}), {d})), 255);
    // 65536^4 is 2^64, which wraps to 0 in 64 bits, so a check that just multiplies the extents
    // could take this for an empty tensor.
    EXPECT_EQ(run(*make_op(name, operands(window(whole, pad), 0, {65536, 65536, 65536, 65536}), {d})), 255);
    // A window without elements succeeds, even though the output has other extents.
    EXPECT_EQ(run(*make_op(name, operands(window({{}, {}, {0, 6, 7, 3}}, pad), 0), {d})), 0);  // no image
  }
}

}  // namespace

namespace rules {
namespace {

using test::Ops;
using test::shape;

Tree input(coords size, DType type, float scale = 1) {
  return encoded(type, 0, scale, shaped(shape(size), Op("Input")));
}
Tree window(Tree in, Window const& w) {
  return Op("SlicePad_shape", in, shape(w.before), shape(w.start), shape(w.size), gen_ConstScalar_i32(7));
}

TEST(InputRules, ReadStraightIntoFastMemoryWhatFitsThere) {
  test::Rewriting rewritten(input_rules);
  coords const small = {1, 6, 7, 3}, large = {1, 1080, 1920, 3};
  Window const rows = {{0, 1, 0, 0}, {0, 0, 2, 0}, {1, 4, 5, 3}},
               channels = {{0, 1, 0, 0}, {0, 0, 0, 1}, {1, 4, 7, 2}};
  // The expected operands follow the order of Inputs::operands(): window and pad first, then
  // index, extents and the extents read under. In the last case the input op takes care of rows
  // and columns, but reads all 3 channels; the SlicePad_shape that remains cuts them to 2.
  struct {
    Tree op;
    OutputDef output;
    char const* result;
  } const cases[] = {
      {Op("Input"), Ops::def(small, Float16),
       "flat_from_vtcm(*InputSlice([0, 0, 0, 0], [0, 0, 0, 0], [1, 6, 7, 3], [0, 0, 0, 0], [1, 6, 7, 3], [1, "
       "6, 7, 3]))"},
      {Op("Input"), Ops::def(small, Int32), "*Input([0, 0, 0, 0], [1, 6, 7, 3], [1, 6, 7, 3])"},
      {Op("Input"), Ops::def(large, Float32), "*Input([0, 0, 0, 0], [1, 1080, 1920, 3], [1, 1080, 1920, 3])"},
      // Reshapes, but not of another number of elements or to another encoding.
      {Op("Reshape", input(small, QInt32)), Ops::def({1, 1, 1, 126}, QInt32),
       "*Input([0, 0, 0, 0], [1, 6, 7, 3], [1, 1, 1, 126])"},
      {Op("Reshape", input(small, QInt32)), Ops::def({1, 1, 1, 125}, QInt32),
       "Reshape(*Input([0, 0, 0, 0], [1, 6, 7, 3], [1, 6, 7, 3]))"},
      {Op("Reshape", input(small, QInt32, 2)), Ops::def({1, 1, 1, 126}, QInt32),
       "Reshape(*Input([0, 0, 0, 0], [1, 6, 7, 3], [1, 6, 7, 3]))"},
      // Windows: only they have to fit.
      {window(input(large, Float32), rows), Ops::def(rows.size, Float32),
       "flat_from_vtcm(*InputSlicePad([0, 1, 0, 0], [0, 0, 2, 0], [1, 4, 5, 3], 7, [0, 0, 0, 0], [1, 1080, "
       "1920, 3], [1, 1080, 1920, 3]))"},
      {window(input(small, QInt8), channels), Ops::def(channels.size, QInt8),
       "SlicePad_shape(flat_from_vtcm(*InputSlicePad([0, 1, 0, 0], [0, 0, 0, 0], [1, 4, 7, 3], 7, [0, 0, 0, "
       "0], [1, 6, 7, 3], [1, 6, 7, 3])), [0, 0, 0, 0], [0, 0, 0, 1], [1, 4, 7, 2], 7)"},
  };
  for (auto const& c : cases) EXPECT_EQ(rewritten(c.op, c.output), c.result);

  auto const is_folded = [&](Tree in, Window const& w, DType type) {
    return rewritten(window(in, w), Ops::def(w.size, type)).find("*InputSlicePad") != std::string::npos;
  };
  // Folding is refused for another scale, another type and a window that is too large. In the last
  // line it is the channels: as they are read whole, 64 * 64 * 4096 floats take 64 MiB, however
  // small the window.
  EXPECT_FALSE(is_folded(input(small, QInt8, 2), rows, QInt8));
  EXPECT_FALSE(is_folded(input(small, QUint8), rows, Int32));
  EXPECT_FALSE(is_folded(input(small, Float32), {{}, {}, large}, Float32));
  EXPECT_FALSE(is_folded(input({1, 64, 64, 4096}, Float32), {{}, {}, {1, 64, 64, 1}}, Float32));
}

}  // namespace
}  // namespace rules
