#include "include/op_package.h"

#include "include/op_unit.h"
#include "include/rule.h"
#include "tests/support/ops.h"
#include "tests/support/silence.h"

using namespace pelk;

// An op as a package brings it: one more than the input, in a tensor of the class with this number.
template <uint8_t code> struct CountUp final : SimpleOpBase {
  bool suits(OpIoPtrs const& io) const override { return io.outputs[0]->max_sizes[0] == 1; }
  uint32_t num_inputs() const override { return 1; }
  std::span<uint8_t const> output_codes() const override {
    static constexpr uint8_t codes[] = {code};
    return codes;
  }
  bool check(OpIoPtrs const&) const override { return true; }
  GraphStatus execute(std::span<Tensor const* const> in, std::span<TensorPtr const> out) const override {
    auto const next = [](float x) { return x + 1; };
    return pointwise(*out[0], next, *in[0]);
  }
};

namespace rules {
static void counting_rules() {
  rule(1000, Op("counting::Twice", "In"), ALWAYS, Op("counting::Once", Op("counting::Once", "In")));
}
}  // namespace rules

namespace {

constexpr uint8_t plain_float = 2, crouton_4x1 = 26, no_class = 200;

class OpPackage : public test::Ops, public testing::Test {
 protected:
  ~OpPackage() override { remove_package_ops(); }
  Tensor const& in = make<cls::PlainFloat>({1, 2, 3, 4});
};

}  // namespace

TEST_F(OpPackage, BringsItsOpsWhenItIsRegistered) {
  package_op<CountUp<plain_float>>("toys", "CountUp", FAST, uses_zel);
  package_op<CountUp<plain_float>>("toys", "other::CountUp");
  package_op<CountUp<no_class>>("toys", "Vague");
  EXPECT_FALSE(make_op("toys::CountUp", {&in}, {like(in)}));
  EXPECT_FALSE(find_op_package("toys"));
  EXPECT_EQ(
      test::printed_by([&] { register_package_ops("toys"); }),
      "tarsine/src/op_package_ops_opts_registration:27:Invalid op definition other::CountUp for package "
      "toys. Skipping this op registration.\n"
      "tarsine/src/op_package_ops_opts_registration:30:Invalid op definition toys::Vague with undefined "
      "tensor types for package toys. Skipping this op registration.\n");
  EXPECT_TRUE(find_op_package("toys"));

  OpPtr op = make_op("toys::CountUp", {&in}, {like(in)});
  ASSERT_TRUE(op);
  EXPECT_EQ(op->cost(), FAST);
  EXPECT_EQ(op->get_flag_word(), uses_zel);
  EXPECT_FALSE(op->clone(9));
  ASSERT_EQ(run(*op), 0);
  test::expect_values(*op->get_input_output(0, false), [&](coords c) { return value(in, c) + 1; });
  EXPECT_EQ(op->prepare(OpIoPtrs(graph, 9, {&in}, {}), false), 5);
  EXPECT_FALSE(make_op("toys::CountUp", {&in}, {{4, DType::Float32, {2, 1, 3, 4}}}));
  EXPECT_FALSE(make_op("toys::CountUp", {&in, &in}, {like(in)}));

  op.reset();
  remove_package_ops();
  EXPECT_FALSE(make_op("toys::CountUp", {&in}, {like(in)}));
  EXPECT_FALSE(find_op_package("toys"));
  EXPECT_TRUE(find_op_package("k") && graph.is_opname_registered("k::Nop"));
}

TEST_F(OpPackage, BringsNothingThatWasWithdrawn) {
  package_op<CountUp<plain_float>>("toys", "CountUp");
  unregister_package("toys");
  register_package_ops("toys");
  EXPECT_FALSE(graph.is_opname_registered("toys::CountUp"));
}

// No built-in op makes a tensor of this class.
TEST_F(OpPackage, IsReadBackWithItsOutputs) {
  package_op<CountUp<crouton_4x1>>("toys", "CountUp");
  register_package_ops("toys");
  OpPtr const op = make_op("toys::CountUp", {&in}, {{4, DType::QUint8, {1, 2, 3, 4}, 0, 1}});
  ASSERT_TRUE(op);

  std::vector<uint32_t> words(1000);
  Serializer s(words.data(), 4000, &memory);
  in.serialize(s);
  op->serialize(s);
  s.finish_refs();
  Deserializer d(words.data(), s.total_bytes(), &graph);
  d.allocator = &memory;
  TensorPtr const stored = d.deserialize_tensor(graph);
  OpPtr const read = d.deserialize_op(graph);
  EXPECT_STREQ(read->true_name(), "7CountUpILh26EE");
  EXPECT_EQ(read->get_input_output(0, true), stored.get());
  EXPECT_TRUE(read->operands_fit());
}

TEST_F(OpPackage, BringsItsRules) {
  add_package_rules("counting", rules::counting_rules);
  register_package_ops("counting");
  std::array const floats = {like(in)};
  ASSERT_EQ(graph.append_node("counting::Zero", 1, {}, floats), 0);
  ASSERT_EQ(graph.append_node("counting::Twice", 2, std::array{InputDef{1, 0}}, floats), 0);
  ASSERT_EQ(graph.append_node("counting::Show", 3, std::array{InputDef{2, 0}}, {}), 0);
  ASSERT_EQ(graph.run_optimize_passes(), 0);
  EXPECT_EQ(graph.find(graph.find({3})->inputs[0])->name, "counting::Once");
}

TEST_F(OpPackage, DescribesTheParametersOfAnOpOnce) {
  ParamMap all;
  add_to_param_map(all, "toys::CountUp")->push_back({"step", false, nullptr});
  EXPECT_EQ(add_to_param_map(all, "toys::CountUp"), nullptr);
  EXPECT_EQ(all.at("toys::CountUp").size(), 1);
}
