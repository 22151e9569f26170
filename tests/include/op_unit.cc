#include "include/op_unit.h"

#include <cxxabi.h>

#include <regex>

#include "tests/support/ops.h"
#include "tests/support/toy_ops.h"

using namespace cls;
using test::expect_values;

// Rows of one name that all accept, told apart by what they write.
template <int N> int choice_impl(PlainFloat& out, PlainFloat const&) {
  return pointwise(
      out, [](float) { return float(N); }, out);
}
int throwing_impl(PlainFloat&, PlainFloat const&, Graph& g) { throw g.get_id(); }

struct scale_by_depth {
  kernels::view out, in;
  float depth;
  static int run(void const* p, Graph*) {
    auto const& [out, in, depth] = *static_cast<scale_by_depth const*>(p);
    each(
        out, [f = depth](float x) { return f * x; }, in);
    return 0;
  }
  pelk::RunFn fill(PlainFloat& o, PlainFloat const& i) {
    *this = {view_of(o), view_of(i), float(view_of(i).size[3])};
    return depth > 1 ? run : nullptr;
  }
};

namespace {

void rows() {
  op<choice_impl<1>>("Cheapest");
  op<choice_impl<2>>("Cheapest", NAN);
  op<choice_impl<3>>("Cheapest", SNAIL);
  op<choice_impl<4>>("Cheapest", SNAIL);
  op<choice_impl<5>>("BySize", {output_elements, 2});
  op<choice_impl<6>>("BySize", 100);
  op<throwing_impl>("Throwing");
  compiled<toy_negate_impl<PlainFloat>, scale_by_depth>("Compiled");
}

class OpUnit : public test::Ops, public testing::Test {
 protected:
  OpUnit() {
    toy_ops();
    test::register_once<rows>();
  }
  Tensor const& floats(coords size = {1, 5, 9, 3}) { return make<PlainFloat>(size); }
  static Tensor const& output(OpPtr const& op, uint32_t i = 0) { return *op->get_input_output(i, false); }
};

}  // namespace

TEST_F(OpUnit, RunsAFunctionOnItsOperands) {
  Tensor const &a = floats(), &b = floats(), &codes = make<QUint8Crouton>({1, 5, 9, 3});
  OutputDef const image = like(a), channel = like(floats({1, 5, 9, 1}));
  struct {
    char const* name;
    std::vector<Tensor const*> in;
    std::vector<OutputDef> out;
    std::function<float(uint32_t, coords)> expected;  // of an output
  } const cases[] = {
      {"ToyAdd", {&codes, &b}, {image}, [&](uint32_t, coords c) { return value(codes, c) + value(b, c); }},
      {"ToySort",
       {&a, &b},
       {image, image},
       [&](uint32_t i, coords c) {
         return i ? std::max(value(a, c), value(b, c)) : std::min(value(a, c), value(b, c));
       }},
      {"ToySum", {&a}, {image}, [&](uint32_t, coords c) { return value(a, c); }},
      {"ToySum", {&a, &b, &b}, {image}, [&](uint32_t, coords c) { return value(a, c) + 2 * value(b, c); }},
      {"ToySplit",
       {&a},
       {channel, channel, channel},
       [&](uint32_t i, coords c) {
         return value(a, {c[0], c[1], c[2], i});
       }},
      {"Cheapest", {&a}, {image}, [](uint32_t, coords) { return 3; }},
      {"BySize", {&a}, {image}, [](uint32_t, coords) { return 6; }},
      {"BySize", {&a}, {channel}, [](uint32_t, coords) { return 5; }},
      {"Compiled", {&a}, {image}, [&](uint32_t, coords c) { return 3 * value(a, c); }},
  };
  for (auto const& [name, in, out, expected] : cases) {
    SCOPED_TRACE(name);
    OpPtr const op = make_op(name, in, out);
    ASSERT_TRUE(op);
    ASSERT_EQ(run(*op), 0);
    for (uint32_t i = 0; i < out.size(); ++i)
      expect_values(output(op, i), [&](coords c) { return expected(i, c); });
  }
}

TEST_F(OpUnit, TakesOnlyWhatItsSignatureSays) {
  Tensor const &a = floats(), &codes = make<QuantUint8>({1, 5, 9, 3});
  OutputDef const image = like(a), cube = {3, DType::Float32, {5, 9, 3}};
  struct {
    char const* name;
    std::vector<Tensor const*> in;
    std::vector<OutputDef> out;
  } const refused[] = {
      {"ToyNegate", {&codes}, {image}},  {"ToyNegate", {&a}, {like(codes)}},
      {"ToyNegate", {&a, &a}, {image}},  {"ToyNegate", {&a}, {image, image}},
      {"ToyNegate", {}, {image}},        {"ToyNegate", {nullptr}, {image}},
      {"ToyNegate", {&a}, {cube}},       {"ToySum", {}, {image}},
      {"ToySum", {&a, &codes}, {image}}, {"ToySplit", {&a}, {image, like(codes)}},
      {"ToyUnknown", {&a}, {image}},
  };
  for (auto const& [name, in, out] : refused)
    EXPECT_FALSE(make_op(name, in, out)) << name << " of " << in.size() << " inputs";
}

TEST_F(OpUnit, IsNotRunWhilePreparingWithOutputsInFastMemory) {
  OutputDef const floats = {4, DType::Float32, {1, 1, 1, 8}}, codes = {4, DType::QUint8, {1, 1, 1, 8}, 0, 1};
  for (auto const& [in, def, status] :
       {std::tuple<Tensor*, OutputDef const*, GraphStatus>(&make<PlainFloat>({1, 1, 1, 8}), &floats, 0),
        {&make<QuantUint8_TCM>({1, 1, 1, 8}), &codes, 5}}) {
    pelk::OpIoPtrs const io(graph, 7, {in}, {def});
    OpPtr const op = pelk::op_factory_generate(io, pelk::make_opname("ToyNegate"));
    ASSERT_TRUE(op);
    EXPECT_EQ(output(op).raw_data(), nullptr);  // candidates take no memory
    EXPECT_EQ(op->prepare(io, false), status);
    EXPECT_EQ(op->prepare(io, true), 0);
    EXPECT_NE(output(op).raw_data(), nullptr);
  }
}

TEST_F(OpUnit, CompilesToOneFunction) {
  Tensor const &a = floats(), &thin = floats({1, 5, 9, 1});
  OpPtr const same = make_op("ToySame", {&a}, {like(a)});
  EXPECT_EQ(output(same).raw_data(), a.raw_data());
  EXPECT_EQ(same->compile().run, pelk::Executable::no_op_function);
  EXPECT_EQ(run(*make_op("Throwing", {&a}, {like(a)})), 99);
  OpPtr const ordinary = make_op("Compiled", {&thin}, {like(thin)});  // its parameters want no other way
  EXPECT_EQ(run(*ordinary), 0);
  expect_values(output(ordinary), [&](coords c) { return -value(thin, c); });
}

TEST_F(OpUnit, ClonesWithOrWithoutStorage) {
  Tensor const& a = floats();
  OpPtr const op = make_op("ToyNegate", {&a}, {like(a)}), same = make_op("ToySame", {&a}, {like(a)});
  for (OpPtr const& copy : {op->clone(100), op->clone(101, Op::with_storage)}) {
    ASSERT_TRUE(copy);
    EXPECT_NE(output(copy).raw_data(), output(op).raw_data());
    ASSERT_EQ(run(*copy), 0);
    expect_values(output(copy), [&](coords c) { return -value(a, c); });
  }
  EXPECT_EQ(output(op->clone(102, Op::without_storage)).raw_data(), output(op).raw_data());
  EXPECT_EQ(output(same->clone(103)).raw_data(), a.raw_data());
  EXPECT_EQ(op->clone(104)->id(), 104);

  TensorPtr taken = op->steal_output(0);
  EXPECT_TRUE(taken);
  EXPECT_FALSE(op->steal_output(0));
  EXPECT_FALSE(op->install_output(1, std::move(taken)));
  EXPECT_TRUE(op->install_output(0, std::move(taken)));
  EXPECT_FALSE(op->install_output(0, make_op("ToyNegate", {&a}, {like(a)})->steal_output(0)));
}

namespace {

// An op in a stored graph, followed by its inputs.
struct StoredOp {
  std::vector<uint32_t> words = std::vector<uint32_t>(1000);
  std::vector<TensorPtr> inputs;

  explicit StoredOp(Op const& op, pelk::Allocator& a) {
    pelk::Serializer s(words.data(), words.size() * 4, &a);
    op.serialize(s);
    for (uint32_t i = 0; i < op.num_inputs_outputs().inputs; ++i) op.get_input_output(i, true)->serialize(s);
    s.finish_refs();
    words.resize(s.total_bytes() / 4);
  }
  OpPtr read(Graph& g, pelk::Allocator& a) {
    pelk::Deserializer d(words.data(), words.size() * 4, &g);
    d.allocator = &a;
    OpPtr op = d.deserialize_op(g);
    for (uint32_t i = 0; i < op->num_inputs_outputs().inputs; ++i) inputs.push_back(d.deserialize_tensor(g));
    d.finish_refs();
    return op;
  }
};

}  // namespace

TEST_F(OpUnit, IsWrittenAndReadBack) {
  Tensor const &a = floats(), &b = floats(), &c = floats();
  for (auto const& [name, in] :
       {std::pair<char const*, std::vector<Tensor const*>>{"ToyAdd", {&a, &b}}, {"ToySum", {&a, &b, &c}}}) {
    OpPtr const op = make_op(name, in, {like(a)});
    ASSERT_EQ(run(*op), 0);
    StoredOp stored(*op, memory);
    OpPtr const copy = stored.read(graph, memory);
    EXPECT_EQ(copy->id(), op->id());
    EXPECT_TRUE(copy->operands_fit());
    for (size_t i = 0; i < in.size(); ++i) {
      stored.inputs[i]->allocate_func(memory);
      pelk::tensor_copy(*stored.inputs[i], *in[i]);
    }
    copy->allocate();
    ASSERT_EQ(run(*copy), 0);
    expect_values(output(copy), [&](coords c) { return value(output(op), c); });
  }
}

TEST_F(OpUnit, IsRefusedWithOperandsOfAnotherKindOrNumber) {
  Tensor const &a = floats(), &codes = make<QuantUint8>({1, 5, 9, 3});
  OpPtr const op = make_op("ToyNegate", {&a}, {like(a)}), sum = make_op("ToySum", {&a}, {like(a)});
  op->set_input(0, &codes);
  EXPECT_FALSE(StoredOp(*op, memory).read(graph, memory)->operands_fit());
  EXPECT_THROW(op->set_input(1, &a), std::out_of_range);

  for (uint32_t const counts : {0x00010000u, 0x00000001u, 0x0001FFFFu, 0xFFFF0001u}) {
    StoredOp stored(*sum, memory);
    std::replace(stored.words.begin(), stored.words.end(), 0x00010001u, counts);
    EXPECT_THROW(stored.read(graph, memory), std::runtime_error) << counts;
  }
}

// Stored graphs name the implementations so.
TEST_F(OpUnit, KeepsTheNamesOfImplementations) {
  using Negate = pelk::OpOf<toy_negate_impl<PlainFloat>>;
  using Same = PlacementOp<pelk::OpOf<toy_same_impl<PlainFloat>>, toy_same_place<PlainFloat>>;
  struct {
    std::type_info const& type;
    char const* name;
  } const names[] = {
      {typeid(Negate),
       "N4pelk9TypicalOpIXadL_Z15toy_negate_implI14ConcreteTensorIN5Tdefs10PlainFloatEEEiRT_RKS6_EEEE"},
      {typeid(pelk::OpOf<toy_sum_impl<PlainFloat>>),
       "N4pelk10VariadicOpIXadL_Z12toy_sum_implI14ConcreteTensorIN5Tdefs10PlainFloatEEEiRT_RKS6_"
       "RK6VectorIPS8_EEEEE"},
      {typeid(Same),
       "11PlacementOpIN4pelk9TypicalOpIXadL_Z13toy_same_implI14ConcreteTensorIN5Tdefs10PlainFloatEEEiRT_"
       "RKS7_EEEEXadL_Z14toy_same_placeIS6_EiS8_SA_EEE"},
      {typeid(pelk::TypicalOpWithCompiler<toy_negate_impl<PlainFloat>, scale_by_depth>),
       "N4pelk21TypicalOpWithCompilerIXadL_Z15toy_negate_implI14ConcreteTensorIN5Tdefs10PlainFloatEEEiRT_"
       "RKS6_EE14scale_by_depthEE"},
  };
  for (auto const& [type, name] : names) EXPECT_STREQ(type.name(), name);
}

// One of each family whose functions take more than classes as template arguments, or have odd names.
TEST_F(OpUnit, KeepsTheNamesOfOps) {
  struct {
    char const* op;
    size_t row;
    std::string implementation;
  } const cases[] = {
      {"Max", 0, "TypicalOp<reduce_impl<Tensor, Tensor, Max_operation<float>>"},
      {"Min", 1, "TypicalOp<reduce_impl<PlainFloat, PlainFloat, Min_operation<float>>"},
      {"Sum", 1, "TypicalOp<reduce_impl<PlainFloat, PlainFloat, Sum_operation<float const>>"},
      {"Mean", 0, "TypicalOp<reduce_impl<Tensor, Tensor, Mean_operation<float const>>"},
      {"Prod", 0, "TypicalOp<reduce_impl<Tensor, Tensor, Prod_operation<float>>"},
      {"SumSquared", 0, "TypicalOp<reduce_impl<Tensor, Tensor, SumSquared_operation<float const>>"},
      {"reduce_sum_inner", 0, "TypicalOp<reduce_sum_test("},
      {"Moments_inner", 0, "TypicalOp<moments_inner_impl<PlainFloat, PlainFloat, PlainFloat>"},
      {"reduce.Sum.rescale", 0, "TypicalOp<rescale_opt<Sum_scale, QuantUint8, QuantInt32>"},
      {"reduce.Mean.rescale", 1, "TypicalOp<rescale_opt<Mean_scale, QUint8Crouton, QInt32Crouton>"},
      {"reduce.Min.exe", 0, "TypicalOp<reduce_minmax_opt<functor_min_Vub, QuantUint8>"},
      {"reduce.Max.exe", 1, "TypicalOp<reduce_minmax_opt<functor_max_Vub, QuantUint8_TCM>"},
      {"reduce.Max.crouton.exe", 0, "TypicalOp<max_impl<functor_max_Vub, QUint8Crouton_TCM>"},
      {"Add.tcm", 0, "TypicalOpWithCompiler<zel_add<QUint8Crouton_TCM>"},
      {"WeightedSum", 0, "TypicalOp<zel_wsum<QuantUint8, add_operation<float>>"},
      {"Proposal", 0, "TypicalOp<generateProposals("},
      {"TKA_LSTM_FAIL", 0,
       "VariadicOp<tka_lstm_bad_config<Tensor>(Tensor&, Tensor&, Vector<Tensor*> const&)"}};
  for (auto const& [op, row, implementation] : cases) {
    std::unique_ptr<char, decltype(&std::free)> const name(
        abi::__cxa_demangle(test::rows(op)[row].type->name(), nullptr, nullptr, nullptr), std::free);
    std::string const text = std::regex_replace(
        name.get(), std::regex("pelk::|ConcreteTensor<Tdefs::(\\w+)>|&\\(|int | (?=>)"), "$1");
    EXPECT_TRUE(text.starts_with(implementation)) << text;
  }
}
