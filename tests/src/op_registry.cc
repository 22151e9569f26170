/*
 * Takes an op of a package through its life: entered with package_op, it can be made only once
 * register_package_ops has run, and is then executed, written and read back. CountUp decides
 * through suits and num_inputs which nodes it accepts. Two shorter tests check the split of op
 * names and the order of plain costs by tables.
 */
#include "include/op_package.h"
#include "include/op_unit.h"
#include "tests/support/ops.h"

using namespace pelk;

// An op as a package brings it: one more than the input.
struct CountUp final : SimpleOpBase {
  // Refuses a batch of 2, which is why the make_op with a {2, 1, 3, 4} output fails below.
  bool suits(OpIoPtrs const& io) const override { return io.outputs[0]->max_sizes[0] == 1; }
  uint32_t num_inputs() const override { return 1; }
  std::span<uint8_t const> output_codes() const override {
    static constexpr uint8_t plain_float[] = {2};
    return plain_float;
  }
  bool check(OpIoPtrs const&) const override { return true; }
  GraphStatus execute(std::span<Tensor const* const> in, std::span<TensorPtr const> out) const override {
    return pointwise(
        *out[0], [](float x) { return x + 1; }, *in[0]);
  }
};

TEST(OpRegistry, KnowsThePackageOfAName) {
  struct {
    char const* name;
    std::optional<std::string> package;
  } const cases[] = {{"Add", ""}, {"k::Add", "k"}, {"::Add", {}},
                     {"k::", {}}, {"a::b::c", {}}, {"k::::", {}}};
  for (auto const& [name, package] : cases) EXPECT_EQ(package_of_op_name(name), package) << name;
}

TEST(OpRegistry, ComparesPlainCosts) {
  cost_function_t const one = 1, two = 2, computed = {output_elements, 1};
  EXPECT_EQ(one.compare(two), -1);
  EXPECT_EQ(two.compare(one), 1);
  EXPECT_EQ(one.compare(NAN), 0);
  EXPECT_EQ(one.compare(computed), std::nullopt);
  struct {
    char const* text;
    float cost;
  } const names[] = {{"FAST", FAST}, {"FREE", FREE}, {"SNAIL", SNAIL}, {"fast", DEFAULT}, {"", DEFAULT}};
  for (auto const& [text, cost] : names) EXPECT_EQ(cost_func_from_str(text).value, cost) << text;
}

TEST(OpRegistry, TakesOpsFromPackages) {
  test::Ops t;
  package_op<CountUp>("toys", "CountUp", FAST, uses_zel);
  // A name that carries another package is reported and skipped when the package is registered;
  // the other op of `toys` still goes in.
  package_op<CountUp>("toys", "other::CountUp");
  Tensor const& in = t.make<cls::PlainFloat>({1, 2, 3, 4});
  EXPECT_FALSE(t.make_op("toys::CountUp", {&in}, {t.like(in)}));
  EXPECT_FALSE(find_op_package("toys"));
  testing::internal::CaptureStdout();
  register_package_ops("toys");
  EXPECT_EQ(
      testing::internal::GetCapturedStdout(),
      "tarsine/src/op_package_ops_opts_registration:27:Invalid op definition other::CountUp for package "
      "toys. Skipping this op registration.\n");
  EXPECT_TRUE(find_op_package("toys"));

  OpPtr const op = t.make_op("toys::CountUp", {&in}, {t.like(in)});
  ASSERT_TRUE(op);
  EXPECT_EQ(op->cost(), FAST);
  EXPECT_EQ(op->get_flag_word(), uses_zel);
  EXPECT_STREQ(op->true_name(), "7CountUp");
  EXPECT_FALSE(op->clone(9));
  ASSERT_EQ(t.run(*op), 0);
  test::expect_values(*op->get_input_output(0, false), [&](coords c) { return value(in, c) + 1; });
  OpIoPtrs const io(t.graph, 9, {&in}, {});
  EXPECT_EQ(op->prepare(io, false), 5);
  EXPECT_FALSE(t.make_op("toys::CountUp", {&in}, {{4, DType::Float32, {2, 1, 3, 4}}}));
  EXPECT_FALSE(t.make_op("toys::CountUp", {&in, &in}, {t.like(in)}));

  std::vector<uint32_t> words(1000);
  Serializer s(words.data(), 4000, &t.memory);
  // The input goes first, so that the reference of the op finds a stored tensor. Reading must keep
  // this order, and the op read back must point to the tensor read just before it, not to the
  // original.
  in.serialize(s);
  op->serialize(s);
  s.finish_refs();
  Deserializer d(words.data(), s.total_bytes(), &t.graph);
  d.allocator = &t.memory;
  TensorPtr const stored = d.deserialize_tensor(nullptr, t.graph);
  OpPtr const read = d.deserialize_op(t.graph);
  EXPECT_STREQ(read->true_name(), "7CountUp");
  EXPECT_EQ(read->get_input_output(0, true), stored.get());
  EXPECT_TRUE(read->operands_fit());
}
