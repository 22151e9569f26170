// Padding that shares the blocks of the image: its implementations, and the rules that choose it.
#include "include/op_units.h"
#include "include/rule_families.h"
#include "tests/support/ops.h"
#include "tests/support/rewriting.h"

namespace test {
namespace {

// ---- Implementations

TEST(Pads, EveryCroutonIsPaddedInPlace) {
  for (Row const& row : rows("SlicePad_shape_inplace.tcm")) {
    SCOPED_TRACE(row.type->name());
    Ops t;
    t.graph.options.disable_wide_croutons = false;
    pelk::TensorKind const& kind = input_kind(row);
    // The image starts 3 rows and 2 columns into its first blocks, so the op has to reckon with
    // padding that is already there.
    LayoutTensor const &in = t.make(kind, {2, 16, 64, 64}, {1, 7}, {0, 3, 2, 0}),
                       &zero = t.make(kind, {1, 1, 1, 32});
    // Takes the second image without its first 5 columns and first 32 channels, and puts 9 rows in
    // front: 9 + 16 = 25 rows, 64 - 5 = 59 columns.
    coords const before = {0, 9, 0, 0}, start = {1, 0, 5, 32}, size = {1, 25, 59, 20};
    OutputDef d = t.like(in);
    std::ranges::copy(size, d.max_sizes.begin());
    OpPtr const op = t.make_op(row, {&in, t.shape(before), t.shape(start), t.shape(size), &zero}, {d});
    ASSERT_TRUE(op);
    // The blocks are lent when the op is made, so nothing is left to do in a run.
    EXPECT_EQ(op->compile().run, Op::no_op_function);
    // In front of the image there is only what its own first blocks hold there.
    Tensor const& out = t.result(*op);
    // Runs over the image alone; the 9 rows of padding are left out by adding them to the output's
    // row.
    each_coords({1, 16, 59, 20}, [&](coords c) {
      EXPECT_EQ(bits_at(out, {0, c[1] + 9, c[2], c[3]}), bits_at(in, {1, c[1], c[2] + 5, c[3] + 32}));
    });
    // Both places are in row 0, well in front of the image. Equal addresses mean that the padding
    // takes no memory of its own, however wide it is.
    EXPECT_EQ(view_of(out).at<void>({}), view_of(out).at<void>({0, 0, 32, 0})) << "one block for all padding";

    // There is no room for padding among the channels, and no block beside the image.
    EXPECT_FALSE(t.make_op(row, {&in, t.shape({0, 0, 0, 32}), t.shape({}), t.shape(size), &zero}, {d}));
    // Channels 50 to 69 neither begin at a multiple of 32 nor end within the 64 that exist.
    EXPECT_FALSE(t.make_op(row, {&in, t.shape({}), t.shape({0, 0, 0, 50}), t.shape(size), &zero}, {d}));
  }
}

// The op writes into the blocks of its own input, so the test looks at `in` before and after the
// run rather than at the output.
TEST(Pads, OnlyWhatLiesBehindTheImageIsOverwritten) {
  for (char const* const name : {"Padzap", "Padzap.tcm"})
    for (Row const& row : rows(name)) {
      // Without blocks there is no room behind the image to overwrite.
      if (!input_kind(row).blocked()) continue;
      SCOPED_TRACE(row.type->name());
      Ops t;
      t.graph.options.disable_wide_croutons = false;
      LayoutTensor& in = t.make(input_kind(row), {1, 11, 37, 40}, {1, 7});
      std::vector<uint32_t> before;
      each_coords(view_of(in).size, [&](coords c) { before.push_back(bits_at(in, c)); });
      OpPtr const op = t.make_op(name, {&in}, {t.like(in)});
      ASSERT_TRUE(op);
      ASSERT_EQ(t.run(*op), 0);
      // Both walks visit the coordinates in the same order, so a running index finds the old value
      // of each element.
      size_t i = 0;
      each_coords(view_of(in).size, [&](coords c) { EXPECT_EQ(bits_at(in, c), before[i++]); });
      // These coordinates lie outside the image but inside its last blocks: the first row behind
      // 11, the first column behind 37, and channel 63, the last of the two blocks that 40
      // channels take. They must hold the encoding's offset, the code of 0.0.
      for (coords const behind : {coords{0, 11, 0, 0}, {0, 3, 37, 39}, {0, 11, 37, 63}})
        EXPECT_EQ(bits_at(in, behind), uint32_t(in.interface_offset()));
    }
}

TEST(Pads, PadValuesFillABlock) {
  // The Fill ops store the number as it is and don't clamp: 300 keeps its low 8 bits, 300 - 256 =
  // 44, and -1.7 is cut to -1, all bits set. For halves the number is itself the bit pattern,
  // 15360 = 0x3C00.
  struct {
    char const* op;
    DType type;
    float value;
    // ConvertFp16Padding encodes the value instead: 1 becomes 0x3C00, -0.0 keeps its sign, and
    // 65520, halfway between the largest half 65504 and 65536, rounds to infinity, 0x7C00.
    uint32_t bits;
  } const cases[] = {{"FillCrouton", DType::QUint8, 300, 44},
                     {"FillCrouton", DType::QUint8, NAN, 255},
                     {"FillCrouton_h", DType::QUInt16, 40000, 40000},
                     {"FillCrouton_w", DType::QInt32, -1.7f, ~0u},
                     {"FillCrouton_f16", DType::Float16, 15360, 0x3C00},
                     {"ConvertFp16Padding", DType::Int32, 1, 0x3C00},
                     {"ConvertFp16Padding", DType::Int32, -0.0f, 0x8000},
                     {"ConvertFp16Padding", DType::Int32, 65520, 0x7C00}};
  for (auto const& [name, type, x, bits] : cases) {
    Ops t;
    OpPtr const op = t.make_op(name, {t.scalar(x)}, {t.def({1, 1, 1, 1}, type)});
    ASSERT_TRUE(op) << name;
    ASSERT_EQ(t.run(*op), 0);
    EXPECT_EQ(bits_at(t.result(*op), {}), bits) << name << " of " << x;
  }
}

}  // namespace
}  // namespace test

// ---- Rules

namespace rules {
namespace {

TEST(PadRules, LendBlocksWhereNothingElseShowsInThem) {
  test::Rewriting const of_slices(aligned_slice_rules), of_formats(format_rules);  // they enter their ops
  test::Rewriting rewritten(pad_rules);
  // The offset is 5, so in the cases a value of 5 pads with 0.0 and a value of 0 with something
  // else.
  auto const image = [](coords size) { return test::Ops::def(size, QUint8, {1, 5}); };
  rewritten.leaf("x", image({1, 9, 9, 32}));
  rewritten.leaf("whole", image({1, 16, 16, 32}));
  rewritten.leaf("deep", image({1, 9, 9, 64}));
  auto const window = [](Tree x, coords before, coords start, coords size, int value = 5) {
    return Op("SlicePad_shape", x, test::shape(before), test::shape(start), test::shape(size),
              gen_ConstScalar_i32(value));
  };
  // Its blocks belong to `whole`, so what lies around it may be another's data and must not be
  // overwritten.
  auto const borrowed = like("whole", Op("AlignedSlice", "whole", test::shape({})));
  auto const flat = through("ForceFormat_Flat", borrowed);  // which may turn out to be for nothing
  std::string const in_place = "SlicePad_shape_inplace.tcm", into = croutons.into;
  // What counts is what the window shows behind the image. For x, 1 + 9 = 10 rows end with the
  // image and need no Padzap; 11 show one row more, which Padzap can fill with 5 but not with 0,
  // so then the pad comes before the move. `whole` fills its blocks, so the padding behind it has
  // blocks of its own. Channels 8 to 39 of `deep` straddle two blocks and go through the flat
  // format.
  struct {
    Tree x;
    coords before, start, size;
    int value;
    std::string begins;
  } const cases[] = {
      {"x", {0, 1, 1, 0}, {}, {1, 11, 11, 32}, 5, in_place + "(Padzap.tcm(" + into + "(x))"},
      {"x", {0, 1, 1, 0}, {}, {1, 10, 10, 32}, 0, in_place + "(" + into + "(x)"},
      {"x", {0, 1, 1, 0}, {}, {1, 11, 11, 32}, 0, into + "(SlicePad_shape_inplace(x"},
      {"whole", {0, 1, 1, 0}, {}, {1, 18, 18, 32}, 0, in_place + "(" + into + "(whole)"},
      {borrowed, {}, {0, 1, 0, 0}, {1, 4, 16, 32}, 0, in_place + "(" + into + "(AlignedSlice"},
      {borrowed, {0, 1, 0, 0}, {}, {1, 4, 16, 32}, 5, into + "(SlicePad_shape_inplace(AlignedSlice"},
      {flat, {0, 1, 0, 0}, {}, {1, 4, 16, 32}, 5, into + "(SlicePad_shape_inplace(ForceFormat_Flat"},
      {"x", {}, {0, 0, 0, 8}, {1, 9, 9, 24}, 5, in_place + "(AlignedSlice.tcm(" + into + "(x)"},
      {"x", {0, 0, 0, 8}, {}, {1, 9, 9, 32}, 5, into + "(SlicePad_shape_inplace(x"},
      {"deep", {}, {0, 0, 0, 32}, {1, 9, 9, 32}, 5, in_place + "(" + into + "(deep)"},
      {"deep",
       {},
       {0, 0, 0, 8},
       {1, 9, 9, 32},
       5,
       "ForceFormat_Crouton(SlicePad_shape_inplace(ForceFormat_Flat("},
  };
  for (auto const& c : cases) {
    std::string const made =
        rewritten(Op(croutons.into,
                     like("x", shaped(test::shape(c.size), window(c.x, c.before, c.start, c.size, c.value)))),
                  image(c.size));
    // Compares just the beginning, which shows the order of the ops; that is why the expected
    // texts leave parentheses open.
    EXPECT_TRUE(made.starts_with(c.begins)) << made << "\nnot " << c.begins;
  }
}

}  // namespace
}  // namespace rules
