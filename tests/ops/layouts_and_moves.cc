// Changes of layout, and moves to and from VTCM.
#include <numeric>

#include "include/op_package.h"
#include "include/op_units.h"
#include "include/rule_families.h"
#include "tests/support/client.h"
#include "tests/support/network.h"
#include "tests/support/ops.h"
#include "tests/support/rewriting.h"

namespace {

using namespace cls;
using pelk::tensor_kind;
using test::bits_at;

constexpr char const *to_flat = "ForceFormat_Flat", *to_croutons = "ForceFormat_Crouton";
constexpr char const *into = rules::croutons.into, *out_of = rules::croutons.out_of;

// ---- Implementations

TEST(LayoutsAndMoves, EveryRowKeepsEveryElement) {
  struct {
    coords size, front;  // of the input, where it is in croutons
  } const shapes[] = {{{1, 16, 32, 64}, {}},
                      {{2, 9, 35, 3}, {}},
                      {{3, 1, 1, 129}, {}},
                      {{1, 11, 5, 33}, {0, 3, 1, 0}},
                      {{2, 8, 32, 32}, {1, 8, 32, 32}},
                      {{1, 3, 6, 40}, {0, 0, 2, 5}}};
  for (char const* const name : {to_flat, to_croutons, into, out_of, "flat_to_vtcm", "flat_from_vtcm",
                                 "flatfloat16_to_weights", "weights_to_flatfloat16"}) {
    // A name without rows would otherwise let the loop below pass without testing anything.
    ASSERT_FALSE(test::rows(name).empty()) << name;
    for (test::Row const& row : test::rows(name))
      for (auto const& [size, front] : shapes) {
        SCOPED_TRACE(row.type->name() + testing::PrintToString(size));
        test::Ops t;
        t.graph.options.disable_wide_croutons = false;
        pelk::TensorKind const& kind = test::input_kind(row);
        Tensor const& in = t.make(kind, size, {0.125f, 100}, kind.blocked() ? front : coords{});
        // The output has the type and encoding of the input, so each element must keep its bits,
        // however its place in storage changes.
        OpPtr const op = t.make_op(row, {&in}, {t.like(in)});
        ASSERT_TRUE(op);
        ASSERT_EQ(t.run(*op), 0);
        test::expect_bits(t.result(*op), [&](coords c) { return bits_at(in, c); });
      }
  }
}

TEST(LayoutsAndMoves, WeightsAndBiasesMoveAsTheyAreStored) {
  for (char const* const name : {"ConvLayer.opt.weights_to_vtcm", "ConvLayer.opt.bias_to_vtcm"})
    for (test::Row const& row : test::rows(name)) {
      SCOPED_TRACE(row.type->name());
      test::Ops t;
      Tensor const& in = t.make(test::input_kind(row), {2, 2, 10, 50});
      OpPtr const op = t.make_op(name, {&in}, {t.like(in)});
      ASSERT_TRUE(op);
      // Counted in elements: 2 * 2 * 10 * 50 = 2000, so the cost is 2400 / 24 = 100 for each of
      // these rows, whatever the kind of its input.
      EXPECT_EQ(row.cost(op.get()), (2000 + 400) / 24);
      EXPECT_EQ(op->get_flag_word(), 18);
      ASSERT_EQ(t.run(*op), 0);
      // Compares raw storage rather than elements by coordinate, so a move that rearranged the
      // weights would fail.
      EXPECT_EQ(std::memcmp(t.result(*op).raw_data(), in.raw_data(), in.total_storage_bytes()), 0);
    }
}

TEST(LayoutsAndMoves, TheCheapestRowThatTheGraphAllowsIsChosen) {
  // The croutons that the graph allows. The two options set below say the opposite, namely what is
  // disabled.
  enum Allowed { tall, wide, both, neither };
  // Neighbouring cases differ in little. Depth 32 still takes the row for shallow tensors, while
  // 33 falls back to format_translate. Where both kinds of croutons are allowed, tall ones win.
  // Where neither is, bytes get no op, but QuantUint16 still gets its croutons.
  struct {
    char const* op;
    pelk::TensorKind const& in;
    uint32_t depth;
    Allowed croutons;
    char const* implementation;  // null: there is none
    pelk::TensorKind const* out = nullptr;
  } const cases[] = {
      {to_flat, tensor_kind<QUint8Crouton_TCM>, 32, tall, "crouton_flatten_le32d",
       &tensor_kind<QuantUint8_TCM>},
      {to_flat, tensor_kind<QUint8Crouton_TCM>, 33, tall, "format_translate", &tensor_kind<QuantUint8_TCM>},
      {to_flat, tensor_kind<F16Crouton>, 32, tall, "format_translate", &tensor_kind<PlainFloat16>},
      {to_flat, tensor_kind<PlainFloat>, 32, tall, "no_translate_inplace_alloc", &tensor_kind<PlainFloat>},
      {to_croutons, tensor_kind<QuantUint8>, 32, both, "format_translate", &tensor_kind<QUint8Crouton>},
      {to_croutons, tensor_kind<QuantUint8>, 32, wide, "format_translate", &tensor_kind<QUint8WideCrouton>},
      {to_croutons, tensor_kind<QuantUint8>, 32, neither, nullptr},
      {to_croutons, tensor_kind<QuantUint8_TCM>, 3, both, "flat2crouton_le32d",
       &tensor_kind<QUint8Crouton_TCM>},
      {to_croutons, tensor_kind<QuantInt8_TCM>, 3, tall, "format_translate", &tensor_kind<QInt8Crouton_TCM>},
      {to_croutons, tensor_kind<QuantUint16>, 3, neither, "format_translate", &tensor_kind<QUint16Crouton>},
      {to_croutons, tensor_kind<F16Crouton>, 3, tall, "no_translate_inplace_crouton_alloc",
       &tensor_kind<F16Crouton>},
      {to_croutons, tensor_kind<PlainFloat>, 32, both, nullptr},
      {into, tensor_kind<QuantUint8>, 32, both, "data_prepare", &tensor_kind<QUint8Crouton_TCM>},
      {into, tensor_kind<QuantUint8>, 32, wide, "data_prepare", &tensor_kind<QUint8WideCrouton_TCM>},
      {into, tensor_kind<QuantUint8>, 32, neither, nullptr},
      {"flat_to_vtcm", tensor_kind<QuantInt8>, 32, tall, nullptr},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(&c - cases);
    test::Ops t;
    t.graph.options.disable_tall_croutons = c.croutons == wide || c.croutons == neither;
    t.graph.options.disable_wide_croutons = c.croutons == tall || c.croutons == neither;
    Tensor const& in = t.make(c.in, {1, 5, 9, c.depth});
    OpPtr const op = t.make_op(c.op, {&in}, {t.like(in)});
    ASSERT_EQ(bool(op), bool(c.implementation));
    if (!op) continue;
    // The mangled type name contains the name of the implementation as plain text, so a substring
    // is enough.
    EXPECT_TRUE(std::strstr(typeid(*op).name(), c.implementation)) << typeid(*op).name();
    EXPECT_TRUE(c.out->is(&t.result(*op)));
  }
}

TEST(LayoutsAndMoves, ACopyIntoAnotherEncodingConverts) {
  // Each result is (code - 10) * 0.5 + 200. Code 11 gives 200.5 and becomes 200, 13 gives 201.5
  // and becomes 202, so halves go to the even number. Code 255 would give 322.5 and is held at
  // 255.
  uint8_t const codes[] = {0, 10, 11, 13, 15, 255}, converted[] = {195, 200, 200, 202, 202, 255};
  for (char const* const name : {"flat_to_vtcm", into, to_croutons}) {
    test::Ops t;
    auto& in = t.make<QuantUint8>({1, 1, 1, 6}, {0.5f, 10});
    std::memcpy(in.raw_data(), codes, sizeof codes);
    OpPtr const op = t.make_op(name, {&in}, {t.def({1, 1, 1, 6}, DType::QUint8, {1, 200})});
    ASSERT_EQ(t.run(*op), 0);
    test::expect_bits(t.result(*op), [&](coords c) { return converted[c[3]]; });
  }
}

// Fills the whole first block, padding included, and expects the same bytes after the move. A
// tensor of 7 by 7 pixels leaves part of the block unused, so a copy of the elements alone would
// not pass. The kind of the output is checked as well, because the op is looked up by name only.
template <class From, class To> void expect_whole_blocks(char const* move) {
  test::Ops t;
  auto& in = t.make<From>({1, 7, 7, 32}, {0.5f, 10});
  size_t const bytes = in.blocktab_blocksize_bytes();
  std::vector<uint8_t> const everything(bytes, 0x5a);
  std::memcpy(*in.blocktab_ptr(), everything.data(), bytes);
  OpPtr const op = t.make_op(move, {&in}, {t.like(in)});
  ASSERT_TRUE(op && pelk::is_exactly<To>(&t.result(*op)));
  ASSERT_EQ(t.run(*op), 0);
  EXPECT_EQ(std::memcmp(t.result(*op).raw_data(), everything.data(), bytes), 0) << move;
}

// The padding of a block may hold what a later op reads.
TEST(LayoutsAndMoves, WholeBlocksMove) {
  expect_whole_blocks<QUint8Crouton_TCM, QUint8Crouton>(out_of);
  expect_whole_blocks<QUint8Crouton, QUint8Crouton_TCM>(into);
  expect_whole_blocks<QUint16Crouton_TCM, QUint16Crouton>(out_of);
}

// Where an op would not fit there, its data stay in main memory: each of these takes nearly all of VTCM, or a
// little more.
TEST(LayoutsAndMoves, OpsThatHardlyFitIntoVtcmCanBePrepared) {
  // In the third case 16 * 34950 * 3 = 1677600 elements make 6710400 bytes of floats and 1677600
  // of codes, together 8388000, which is 608 short of 8 MiB.
  struct {
    coords size;
    DType input;
    std::vector<std::pair<char const*, DType>> ops;
    bool wide = false;
  } const cases[] = {
      {{1, 832, 832, 3}, DType::QUint8, {{"HardSwish", DType::QUint8}, {"Dequantize", DType::Float32}}},
      {{1, 1, 1, 838800}, DType::QUint8, {{"Dequantize", DType::Float32}}},
      {{1, 16, 34950, 3}, DType::Float32, {{"Quantize", DType::QUint8}, {"HardSwish", DType::QUint8}}},
      {{1, 4000, 8, 32}, DType::QUint8, {{to_croutons, DType::QUint8}}, true},
      {{1, 352, 352, 3}, DType::QUint8, {{into, DType::QUint8}, {out_of, DType::QUint8}}},
  };
  for (auto const& [size, input, ops, wide] : cases) {
    test::Client n;
    // Exactly one kind of croutons stays enabled, so the case decides on the layout.
    n.graph().options.disable_tall_croutons = wide;
    n.graph().options.disable_wide_croutons = !wide;
    uint32_t x = n.input(size, input, {0.05f, 100});
    for (auto const& [name, type] : ops) x = n.node(name, {x}, size, type, {0.05f, 100});
    n.output({x});
    EXPECT_EQ(n.prepare(), 0) << ops[0].first << testing::PrintToString(size);
  }
}

// Takes tall croutons only, as an op of a package may.
struct CountTall final : pelk::SimpleOpBase {
  uint32_t num_inputs() const override { return 1; }
  std::span<uint8_t const> output_codes() const override {
    // Static, because the returned span only points at it.
    static constexpr uint8_t crouton[] = {22};
    return crouton;
  }
  bool suits(pelk::OpIoPtrs const& io) const override {
    // An exact match, so that wide croutons and those in VTCM are turned down.
    return pelk::is_exactly<QUint8Crouton>(io.inputs[0]);
  }
  GraphStatus execute(std::span<Tensor const* const> in, std::span<TensorPtr const> out) const override {
    return assign_repeated(*out[0], *in[0]);
  }
};

// A client that names one option has chosen. Bytes need croutons of one kind, and some ops tall ones.
TEST(LayoutsAndMoves, LongRowsGetWideCroutons) {
  pelk::package_op<CountTall>("tall", "Count");
  pelk::register_package_ops("tall");
  using Options = std::vector<std::pair<char const*, char const*>>;
  // Without options, one row of 100 columns gets wide croutons and three rows get tall ones.
  // Naming an option, even with the value 0, keeps the automatic choice out, so a single row stays
  // tall. If the client disables both, wide ones remain. The last two cases are single rows again,
  // but with an op that needs tall croutons.
  struct {
    coords size;
    Options options;
    bool wide;
    std::vector<char const*> ops = {"Nop"};
  } const cases[] = {
      {{1, 1, 100, 32}, {}, true},
      {{1, 3, 100, 32}, {}, false},
      {{1, 1, 100, 32}, {{"disable_tall_croutons", "0"}}, false},
      {{1, 1, 100, 32}, {{"disable_wide_croutons", "1"}}, false},
      {{1, 3, 100, 32}, {{"disable_tall_croutons", "1"}}, true},
      {{1, 3, 100, 32}, {{"disable_tall_croutons", "1"}, {"disable_wide_croutons", "1"}}, true},
      {{1, 1, 100, 32}, {}, false, {to_croutons, "tall::Count"}},
      {{1, 1, 100, 32}, {}, false, {to_croutons, "Color_Net_1"}}};
  for (auto const& [size, options, wide, ops] : cases) {
    SCOPED_TRACE(testing::PrintToString(ops) + testing::PrintToString(options));
    test::Client n(options);
    uint32_t x = n.input(size, DType::QUint8);
    for (char const* const op : ops) x = n.node(op, {x}, size, DType::QUint8);
    n.output({x});
    EXPECT_EQ(n.prepare(), 0);
    // After preparation exactly one kind is disabled, also where the client disabled both or
    // neither.
    EXPECT_EQ(pelk::tensor_tall_crouton_disabled(n.graph()), wide);
    EXPECT_EQ(pelk::tensor_wide_crouton_disabled(n.graph()), !wide);
  }
  // Registered ops outlive the clients and would reach later tests. The checks in the loop are
  // EXPECT and not ASSERT, which would leave the function before this line.
  pelk::remove_package_ops();
}

// A stored graph may pair any two tensors.
TEST(LayoutsAndMoves, AnOutputThatIsTooSmallIsRefused) {
  for (char const* const name : {to_croutons, into, "flat_to_vtcm", "ConvLayer.opt.weights_to_vtcm"}) {
    test::Ops t;
    Tensor const& in = t.make<QuantUint8>({1, 9, 8, 32});
    // One row fewer than the input. The op may be made all the same, so the refusal has to come
    // from the run.
    OpPtr const op = t.make_op(name, {&in}, {t.def({1, 8, 8, 32}, DType::QUint8, {0.125f, 100})});
    EXPECT_EQ(t.run(*op), 255) << name;
  }
}

// Storage is shared while blocks have only their ids, and so must come out the same when they get addresses.
TEST(LayoutsAndMoves, ConversionsInPlaceShareStorageThroughAChain) {
  std::vector<float> numbers(100);
  std::iota(numbers.begin(), numbers.end(), 0.0f);
  test::Network n;
  uint32_t x = n.node("Cast", {n.constant(numbers)}, {test::Ops::def({1, 1, 1, 100}, DType::QUint8)});
  for (char const* const name : {to_croutons, to_croutons, to_croutons, to_flat, to_flat, to_flat})
    x = n.node(name, {x});
  n.make_ops();
  ASSERT_EQ(n.give_memory(), 0);
  ASSERT_EQ(n.graph.do_execute(), 0);
  EXPECT_EQ(n.values_of(x), numbers);

  // Of the six conversions only two change the layout, the first to croutons and the first to
  // flat. The other four find it right already and must give out the address of their input.
  int shared = 0, without_entry = 0;
  for (Op const* const op : n.graph.run_list) {
    shared += op->get_input_output(0, false)->raw_data() == op->get_input_output(0, true)->raw_data();
    // Of those four, the two on croutons have nothing left to do in a run. The flat ones keep an
    // entry, since they hand on the address of their input, as the next test shows.
    without_entry += op->compile().run == Op::no_op_function;
  }
  EXPECT_EQ(shared, 4);
  EXPECT_EQ(without_entry, 2) << "those of croutons";
}

TEST(LayoutsAndMoves, AFlatConversionFollowsItsInput) {
  test::Ops t;
  Tensor &in = t.make<PlainFloat>({1, 2, 3, 4}), &elsewhere = t.make<PlainFloat>({1, 2, 3, 4});
  OpPtr const op = t.make_op(to_flat, {&in}, {t.like(in)});
  // The input gets another address after the op was made. An op that remembered the old one would
  // give out the wrong storage, so it has to take the address when it runs.
  in.set_raw_data_despite_danger(elsewhere.raw_data());
  ASSERT_EQ(t.run(*op), 0);
  EXPECT_EQ(t.result(*op).raw_data(), elsewhere.raw_data());
}

}  // namespace

// ---- Rules

namespace rules {
namespace {

OutputDef image(coords size, DType type = QUint8, float scale = 1) {
  return test::Ops::def(size, type, {scale, 0});
}

TEST(FormatRules, ConvertInVtcmAndOnlyOnce) {
  test::Rewriting rewritten(format_rules);
  coords const size = {1, 8, 8, 32};
  rewritten.leaf("x", image(size));
  rewritten.leaf("fine", image(size, QUint8, 0.5f));
  rewritten.leaf("real", image(size, Float32));
  Tree const x = "x";
  // The root gets scale 1, as x has. Over the leaf fine, with 0.5, the same trees therefore change
  // the encoding, which the rules have to notice.
  auto const text = [&](Tree const& t, DType type = QUint8) { return rewritten(t, image(size, type)); };
  auto const call = [](std::string const& op, std::string const& operand) {
    return op + "(" + operand + ")";
  };

  // The conversion goes ahead of the transfer, so it works in VTCM and only its result moves to
  // main memory.
  EXPECT_EQ(text(Op(to_flat, Op(out_of, x))), "flat_from_vtcm(ForceFormat_Flat(x))");
  EXPECT_EQ(text(Op(to_flat, Op("flat_from_vtcm", x))), "flat_from_vtcm(ForceFormat_Flat(x))");
  // Here the transfer goes first: x moves as croutons and is flattened in VTCM.
  EXPECT_EQ(text(Op("flat_to_vtcm", Op(to_flat, x))), call(to_flat, call(into, "x")));
  EXPECT_EQ(text(Op(to_croutons, Op("flat_from_vtcm", x))), call(out_of, "ForceFormat_Crouton(x)"));
  EXPECT_EQ(text(Op(to_croutons, Op(out_of, x))), call(out_of, "ForceFormat_Crouton(x)"));
  // The trip to main memory and back drops out, and only the change of layout is left.
  EXPECT_EQ(text(Op(into, Op("flat_from_vtcm", x))), "ForceFormat_Crouton(x)");
  EXPECT_EQ(text(Op(to_flat, Op(to_croutons, x))), "ForceFormat_Flat(x)");
  EXPECT_EQ(text(Op(to_croutons, Op(to_flat, x))), "ForceFormat_Crouton(x)");

  // Floats have no croutons, and what stays in place converts no codes.
  EXPECT_EQ(text(Op("flat_to_vtcm", Op(to_flat, "real")), Float32), "flat_to_vtcm(ForceFormat_Flat(real))");
  // The scale goes from 0.5 to 1 here, so both ops have to stay.
  EXPECT_EQ(text(Op(to_flat, Op(to_croutons, "fine"))), "ForceFormat_Flat(ForceFormat_Crouton(fine))");
  EXPECT_EQ(text(Op(to_flat, Op("flat_from_vtcm", "fine"))), "ForceFormat_Flat(flat_from_vtcm(fine))");
}

TEST(FormatRules, AJoinOfAnotherEncodingDoesNotRelabelWhatStaysInPlace) {
  // The join has scale 1, but this leaf 0.5. Giving the scale of the join to an op that merely
  // passes codes on would change their meaning: code 100 stands for 50 and would be read as 100.
  // So Requantize has to go around the op, while Sum, already at scale 1, stays bare.
  test::Rewriting rewritten({concat_rules, format_rules, vtcm_move_rules});
  rewritten.leaf("fine", image({1, 4, 8, 32}, QUint8, 0.5f));
  rewritten.leaf("y", image({1, 4, 8, 32}));
  for (std::string const op : {to_flat, out_of}) {
    Tree const join =
        Op("Concat", gen_ConstScalar_i32(1), like("fine", Op(op, "fine")), like("y", Op("Sum", "y")));
    EXPECT_EQ(rewritten(join, image({1, 8, 8, 32})), "Concat(1, Requantize(" + op + "(fine)), Sum(y))");
  }
}

TEST(FormatRules, FlattenLargeTensorsInPieces) {
  // Each image is flattened on its own, so a batch of 3 gives 3 pieces though it is small. The
  // image of 11 rows is split in two at depth 256 and in four at 257, while 10 rows stay whole
  // even at depth 512.
  struct {
    coords size;
    size_t pieces;
  } const cases[] = {{{1, 10, 8, 512}, 1}, {{3, 8, 8, 32}, 3}, {{1, 11, 8, 256}, 2}, {{1, 11, 8, 257}, 4}};
  for (auto const& [size, pieces] : cases) {
    test::Rewriting rewritten(format_rules);
    rewritten.leaf("x", image(size));
    // Each piece has a conversion of its own, so the name of the op occurs once for each in the
    // printed tree.
    EXPECT_EQ(test::occurrences(rewritten(Op(to_flat, "x"), image(size)), to_flat), pieces) << size[3];
  }
}

}  // namespace
}  // namespace rules
