// A short and blind round of what the fuzzer does, the same in every run.
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <csetjmp>
#include <csignal>
#include <set>

#include "include/op_registry.h"
#include "src/graph/client_ops.h"
#include "src/transfers/background_ops.h"
#include "tests/fuzz/targets.h"
#include "tests/support/client.h"
#include "tests/support/ops.h"
#include "tests/support/silence.h"

namespace {

using kernels::coords;

class BadInput : public testing::TestWithParam<fuzz::Target const*> {};

TEST_P(BadInput, EndsInAStatus) {
  fuzz::Target const& target = *GetParam();
  std::vector<Bytes> const seeds = target.seeds();
  for (Bytes const& seed : seeds) ASSERT_TRUE(target.take(seed)) << "seed " << &seed - seeds.data();

  constexpr uint32_t tries = 1000;
  uint32_t sound = 0;
  {
    test::Silence const quiet;
    for (uint32_t i = 0; i < tries; ++i) sound += target.take(fuzz::damaged(seeds[i % seeds.size()], i));
  }
  EXPECT_GT(sound, 0) << "no damage got past the first checks";
  EXPECT_LT(sound, tries);
}
INSTANTIATE_TEST_SUITE_P(, BadInput, testing::ValuesIn(fuzz::targets),
                         [](auto const& info) { return info.param->name; });

// Each once allocated without end, overflowed, read where no memory was, or left old bytes in a result.
TEST(BadInputOfClients, WrongDescriptionsDoNoHarm) {
  using enum DType;
  constexpr coords size = {1, 2, 3, 4}, longer = {1, 5, 3, 4};
  constexpr uint32_t too_much = 0x80000000;
  auto const ints = [](test::Client& n, coords extents, std::vector<int32_t> const& x) {
    return n.constant(test::Client::def(extents, Int32), x);
  };
  auto const expect_harmless = [](auto build) {
    test::Client n;
    n.output({build(n)});
    test::Silence const quiet;
    fuzz::prepare_and_run(n.graph());
  };
  expect_harmless([&](test::Client& n) {
    constexpr coords block = {1, 8, 8, 32};
    auto const in =
        n.nodes("Input", {}, {test::Client::def(block, QUint8), test::Client::def({1, 1, 1, 1}, Int32)});
    uint32_t const x = n.node("ForceFormat_Crouton", {in[0]}, block, QUint8);
    return n.node("Concat", {in[1], x, x}, {1, 16, 8, 32}, QUint8);  // along an axis that is still to come
  });
  expect_harmless([&](test::Client& n) {
    uint32_t const x = n.input(size, QUint8);
    return n.node("Concat", {n.integer(1), x, x}, longer, QUint8);
  });
  expect_harmless([&](test::Client& n) {
    return n.node("ConvLayer.opt.weights_to_vtcm", {n.input(size, QUint8)}, longer, QUint8);
  });
  expect_harmless([&](test::Client& n) { return n.node("Nop", {n.shape(size)}, size, QUInt16); });
  expect_harmless([&](test::Client& n) {
    return n.node(
        "DLFL_maxpool",
        {n.node("ForceFormat_Crouton", {n.input({1, 4, 4, 1024}, QUint8)}, {1, 4, 4, 1024}, QUint8)},
        {1, 1, 1, 1500}, QUint8);
  });
  expect_harmless([&](test::Client& n) {  // weights for channels that the image doesn't have
    uint32_t const ones = ints(n, {1, 1, 1, 2}, {1, 1}), pad = ints(n, {1, 1, 2, 2}, {0, 0, 0, 0});
    uint32_t const weights = n.constant(test::Client::def({1, 1, 4, 8}, QUint8), std::vector<uint8_t>(32, 9)),
                   bias = n.constant(test::Client::def({1, 1, 1, 8}, QInt32), std::vector<int32_t>(8));
    coords const image = {1, 8, 8, 1}, result = {1, 8, 8, 8};
    return n.node("TKA_Conv2d", {n.input(image, QUInt16), weights, bias, ones, pad, n.integer(1), ones},
                  result, QUInt16);
  });
  expect_harmless([&](test::Client& n) {
    uint32_t const nothing = ints(n, {1, 1, 4, 2}, std::vector(8, 0));
    return n.node("TKA_Pad", {n.input(size, Float32), n.integer(0), nothing, n.scalar(0)}, longer, Float32);
  });
  expect_harmless([&](test::Client& n) {
    uint32_t const last = ints(n, {1, 1, 1, 3}, {-1, 0, 1});
    return n.node("TKA_StridedSlice", {n.input({1, 1, 2, too_much}, QUint8), last}, size, QUint8);
  });
  expect_harmless([&](test::Client& n) {
    uint32_t const weights = n.constant(test::Client::def({1, 1, 4, 1}, QUint8), std::vector<uint8_t>(4)),
                   bias = n.constant(test::Client::def({1, 1, 1, 1}, QInt32), std::vector<int32_t>(1)),
                   ones = ints(n, {1, 1, 1, 2}, {1, 1}), pad = ints(n, {1, 1, 2, 2}, {0, 0, 0, 0});
    return n.node("TKA_Conv2d", {n.input(size, QUint8), weights, bias, ones, pad, n.integer(1), ones},
                  {1, 2, 3, too_much}, QUint8);
  });
}

// Between a spill and its fill a tensor lacks blocks. No other op may be handed such a one, nor words that
// lie at an odd address.
TEST(BadInputOfStoredNetworks, AnOpWithBlocksThatHoldNothingIsRefused) {
  coords const size = {1, 8, 8, 64};
  for (bool const absent : {true, false}) {
    test::Client n;
    n.output({n.node("ForceFormat_Crouton", {n.input(size, DType::QUInt16)}, size, DType::QUInt16)});
    ASSERT_EQ(n.prepare(), 0);
    ASSERT_TRUE(fuzz::stored_networks.take(n.graph().stored()));

    pelk::MemBlockEnumWrapper damage([&](Tensor const*, MemoryClass, std::span<void* const> blocks) {
      void*& first = const_cast<void*&>(blocks[0]);
      if (blocks.size() > 1) first = absent ? pelk::absent_block : static_cast<char*>(first) + 1;
    });
    for (Op const* const op : n.graph().run_list)
      for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i)
        op->get_input_output(i, false)->enum_memory_blocks(damage);
    EXPECT_FALSE(fuzz::stored_networks.take(n.graph().stored())) << absent;
  }
}

// The op that moves its input there is listed, but doesn't run.
TEST(BadInputOfStoredNetworks, FastMemoryThatIsNeverWrittenTellsNothingOfOthers) {
  coords const size = {1, 1, 1, 16384};
  test::Client n;
  uint32_t const moved = n.node("flat_to_vtcm", {n.input(size, DType::Float32)}, size, DType::Float32);
  n.output({n.node("flat_from_vtcm", {moved}, size, DType::Float32)});
  Bytes const secret(4 * 16384, std::byte(7)), nothing(secret.size());
  ASSERT_EQ(n.run({secret})[0], secret);

  Bytes stored = n.graph().stored();
  uint32_t const ops[] = {uint32_t(n.graph().op_map.size()), uint32_t(n.graph().run_list.size())};
  auto const counts = std::ranges::search(stored, std::as_bytes(std::span(ops)));
  ASSERT_FALSE(counts.empty());
  for (uint32_t running = ops[1]; running-- > 1;) {
    std::memcpy(&counts[sizeof running], &running, sizeof running);
    pelk::Deserializer d(stored.data(), stored.size());
    Graph other(7, d, true);
    ASSERT_EQ(other.get_status(), 0);
    ASSERT_EQ(test::Client::execute(n.graph(), {secret})[0], secret);
    EXPECT_EQ(test::Client::execute(other, {nothing})[0], nothing) << running << " ops run";
  }
}

// A reshape lends its result the place of its input, in each run anew. Where that is the graph's own input,
// and the op that reads the result runs before, this one finds the buffer of the run before.
TEST(BadInputOfStoredNetworks, NoOpTakesAGraphInputForItsOwn) {
  coords const size = {1, 1, 4, 64}, other = {1, 4, 1, 64};
  test::Client n;
  uint32_t x = n.input(size, DType::Float32);
  x = n.node("Relu", {x}, size, DType::Float32);
  x = n.node("Reshape", {x}, other, DType::Float32);
  n.output({n.node("Relu6", {x}, other, DType::Float32)});
  ASSERT_EQ(n.prepare(), 0);
  auto& ops = n.graph().run_list;
  auto const reshape = std::ranges::find_if(ops, [](Op const* op) {
    return std::string_view(op->true_name()).find("reshape") != std::string::npos;
  });
  ASSERT_LT(reshape + 1, ops.end());
  ASSERT_TRUE((*reshape)->set_input(0, n.graph().input_tensors[0].get()));
  std::iter_swap(reshape, reshape + 1);

  Bytes stored = n.graph().stored();
  uint32_t const no_place[] = {1, 0x1337BEEF}, start_of_fast_memory = 1 << 22 | 1;
  auto const place = std::ranges::search(stored, std::as_bytes(std::span(no_place)));
  ASSERT_FALSE(place.empty());
  EXPECT_FALSE(fuzz::stored_networks.take(stored));
  std::memcpy(place.data(), &start_of_fast_memory, sizeof start_of_fast_memory);
  EXPECT_FALSE(fuzz::stored_networks.take(stored));
}

// An op that looks at its operands when it is read, and not when it runs, sees what others have left there.
TEST(BadInputOfStoredNetworks, ReadingANetworkReadsNoFastMemory) {
  using enum DType;
  constexpr kernels::encoding e = {1, 0};
  constexpr uint32_t depth = 32;
  test::Client n, other;
  n.graph().options.vtcm_mb = other.graph().options.vtcm_mb = 1;
  auto const ints = [&](coords size, std::vector<int32_t> const& x) {
    return n.constant(test::Client::def(size, Int32), x);
  };
  uint32_t const weights = n.constant(test::Client::def({3, 3, depth, depth}, QUint8, {1 / 256.0f, 0}),
                                      std::vector<uint8_t>(9 * depth * depth, 1)),
                 bias = n.constant(test::Client::def({1, 1, 1, depth}, QInt32, {1 / 256.0f, 0}),
                                   std::vector<int32_t>(depth)),
                 ones = ints({1, 1, 1, 2}, {1, 1}), twos = ints({1, 1, 1, 2}, {2, 2}),
                 pad = ints({1, 1, 2, 2}, {0, 0, 0, 0});
  coords const size = {1, 16, 16, depth};
  n.output({n.node("TKA_Conv2d", {n.input(size, QUint8, e), weights, bias, ones, pad, n.integer(1), twos},
                   {1, 12, 12, depth}, QUint8, e)});
  ASSERT_EQ(n.prepare(), 0);
  uint32_t damaged = 0;
  for (Op* const op : n.graph().run_list)
    if (std::string_view(op->true_name()).find("conv_dilated_layer_quant") != std::string::npos)
      damaged += op->set_input(3, op->get_input_output(0, true));  // how far its taps lie apart
  ASSERT_GT(damaged, 0);
  Bytes const stored = n.graph().stored();

  coords const all = {1, 1, 1, 1 << 20};
  other.output({other.node(
      "flat_from_vtcm", {other.node("flat_to_vtcm", {other.input(all, QUint8)}, all, QUint8)}, all, QUint8)});
  Bytes image(16 * 16 * depth);
  for (size_t i = 0; i < image.size(); ++i) image[i] = std::byte(i < 2 * depth ? 2 : i * i >> 7 & 15);
  auto const result_beside = [&](int secret) {
    other.run({Bytes(all[3], std::byte(secret))});
    pelk::Deserializer d(stored.data(), stored.size());
    Graph g(7, d, true);
    EXPECT_EQ(g.get_status(), 0);
    return test::Client::execute(g, {image})[0];
  };
  EXPECT_EQ(result_beside(1), result_beside(200));
}

// A result may lie over numbers that its op still has to read, and to find elements by.
TEST(BadInputOfStoredNetworks, NumbersThatAnOpOverwritesLeadNowhere) {
  test::Ops t;
  auto const ints = [&](std::vector<int32_t> x) -> LayoutTensor* {
    x.resize(256);  // room for the results
    LayoutTensor& list = t.make<cls::Int32>({1, 1, 1, uint32_t(x.size())});
    std::ranges::copy(x, static_cast<int32_t*>(list.raw_data()));
    return &list;
  };
  LayoutTensor& image = t.make<cls::QuantUint8>({1, 1, 4, 64});
  std::memset(image.raw_data(), 0x41, image.total_storage_bytes());
  OutputDef rows = test::Ops::like(image), half = rows;
  rows.max_sizes[2] = 16;
  half.max_sizes[3] = 32;
  LayoutTensor *const indices = ints({}), *const starts = ints({});
  struct {
    OpPtr op;
    LayoutTensor const* numbers;
  } const cases[] = {
      {t.make_op("Gather", {&image, ints({2}), indices, ints({16, 64, 1, 256, 1024, 0})}, {rows}), indices},
      {t.make_op("Split", {&image, ints({3}), starts}, {half, half}), starts}};
  for (auto const& [op, numbers] : cases) {
    ASSERT_TRUE(op);
    EXPECT_EQ(t.run(*op), 0);
    const_cast<Tensor&>(t.result(*op)).set_raw_data_despite_danger(numbers->raw_data());
    EXPECT_NE(t.run(*op), 0);
  }
}

// A result that is written in pieces may come with one of them at the place of another.
TEST(BadInputOfStoredNetworks, APartOfAResultThatNobodyWritesHoldsNoOldBytes) {
  coords const half = {1, 2, 3, 4}, second = {0, 2, 0, 0};
  test::Client n;
  std::vector<uint32_t> halves;
  for (uint32_t const x : n.nodes("Input", {}, {2, test::Client::def(half, DType::QUint8)}))
    halves.push_back(n.node("Relu6", {x}, half, DType::QUint8));
  n.output({n.node("Concat", {n.integer(1), halves[0], halves[1]}, {1, 4, 3, 4}, DType::QUint8)});
  ASSERT_EQ(n.prepare(), 0);
  uint32_t moved = 0;
  for (Op const* const op : n.graph().run_list)
    for (uint32_t i = 0; i < op->num_inputs_outputs().inputs; ++i)
      if (auto const* const place = dynamic_cast<TensorShape<4> const*>(op->get_input_output(i, true));
          place && place->dims == second)
        const_cast<TensorShape<4>*>(place)->dims = {}, ++moved;
  ASSERT_GT(moved, 0);
  n.graph().compile();
  EXPECT_FALSE(fuzz::leaves_old_bytes(n.graph()));
  test::Client::execute(n.graph(), {Bytes(24), Bytes(24)});
}

// While it lives, no op runs ahead of time: what is stored then has those too that only work on constants.
class NothingIsFolded {
 public:
  NothingIsFolded() {
    for (pelk::string_tag_t const name : pelk::registered_op_names())
      for (pelk::op_reg_parms const& row : pelk::registered_ops(name)) {
        auto& flags = const_cast<uint64_t&>(pelk::op_info_map_lookup(*row.type)->flags);
        if (!(flags & pelk::no_fold)) changed_.push_back(&flags);
        flags |= pelk::no_fold;
      }
  }
  ~NothingIsFolded() {
    for (uint64_t* const flags : changed_) *flags &= ~uint64_t(pelk::no_fold);
  }

 private:
  std::vector<uint64_t*> changed_;
};

sigjmp_buf before_fault;

// The signal that ends a run of the op, or 0.
int fault_of(Op const& op) {
  int const signal = sigsetjmp(before_fault, 1);
  if (signal != 0) return signal;
  pelk::RunItem const item = op.compile();
  item.run(item.argument, &op.graph());
  op.graph().dma.wait_all();
  return 0;
}

// Lets an op read or write another tensor, and returns the one before. Neither becomes its own.
Tensor* exchange(Op& op, uint32_t operand, Tensor* t) {
  uint32_t const inputs = op.num_inputs_outputs().inputs;
  if (operand >= inputs) {
    TensorPtr before = op.steal_output(operand - inputs);
    op.install_output(operand - inputs, TensorPtr(t, pelk::DeleterWithDisable<Tensor>(true)));
    return before.release();
  }
  Tensor const* const before = op.get_input_output(operand, true);
  op.set_input(operand, t);
  return const_cast<Tensor*>(before);
}

// Runs an op on every set of operands of which one extent is 0, and whose storage begins at `nowhere`. Adds
// those that end in a fault.
void run_without_elements(Op& op, void* nowhere, std::set<std::string>& faults) {
  auto const [inputs, outputs] = op.num_inputs_outputs();
  for (int axis = 0; axis < 4; ++axis) {
    std::vector<std::unique_ptr<Tensor>> empty;
    std::vector<Tensor*> others;
    for (uint32_t i = 0; i < inputs + outputs; ++i) {
      bool const is_input = i < inputs;
      uint32_t const index = is_input ? i : i - inputs;
      OutputDef d = op.get_input_output(index, is_input)->gen_output_def();
      d.max_sizes[axis] = 0;
      auto* const make = op.signature()->kind(index, is_input)->make;
      empty.push_back(make ? make(d, op.graph()) : nullptr);  // numbers have no extents
      if (empty[i]) empty[i]->set_raw_data_despite_danger(nowhere);
      others.push_back(empty[i].get());
    }
    // One operand changes at a time. In the end, all are as before.
    for (uint32_t step = 1; step <= 1u << others.size(); ++step) {
      uint32_t const i = std::min<uint32_t>(std::countr_zero(step), others.size() - 1);
      if (others[i]) others[i] = exchange(op, i, others[i]);
      if (int const signal = fault_of(op))
        faults.insert(pelk::op_name(op) + " without axis " + std::to_string(axis) + ": " + strsignal(signal));
    }
  }
}

// An op checks some extents of an operand and works along the others. Where one that it doesn't look at is 0,
// the operand has no storage, and what lies there belongs to others.
TEST(BadInputOfStoredNetworks, OperandsWithoutElementsAreNotTouched) {
  constexpr size_t far = size_t(1) << 32;
  void* const nowhere = mmap(nullptr, far, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(nowhere, MAP_FAILED);
  std::vector<Bytes> const networks = [] {
    NothingIsFolded const all_ops_run;
    return fuzz::stored_networks.seeds();
  }();
  for (int const signal : {SIGSEGV, SIGFPE})
    std::signal(signal, [](int fault) { siglongjmp(before_fault, fault); });
  std::set<std::string> faults;
  auto quiet = std::make_optional<test::Silence>();
  Bytes buffer(1 << 20);
  for (Bytes const& stored : networks) {
    pelk::Deserializer d(stored.data(), stored.size());
    Graph g(7, d, true);
    for (auto const* const tensors : {&g.input_tensors, &g.output_tensors})
      for (TensorPtr const& t : *tensors) t->set_raw_data_despite_danger(buffer.data());
    for (Op* const step : g.run_list) {
      auto const* const start = dynamic_cast<pelk::StartOp const*>(step);
      Op& op = start ? const_cast<Op&>(start->bundle().worker()) : *step;
      if (op.signature()) run_without_elements(op, nowhere, faults);
    }
  }
  for (int const signal : {SIGSEGV, SIGFPE}) std::signal(signal, SIG_DFL);
  munmap(nowhere, far);
  quiet.reset();
  EXPECT_EQ(faults, std::set<std::string>());
}

}  // namespace
