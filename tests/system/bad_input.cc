// A short and blind round of what the fuzzer does, the same in every run.
#include <gtest/gtest.h>

#include "tests/fuzz/targets.h"
#include "tests/support/client.h"
#include "tests/support/silence.h"

namespace {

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

// Between a spill and its fill a tensor lacks blocks. No other op may be handed such a one.
TEST(BadInputOfStoredNetworks, AnOpWithAnAbsentBlockIsRefused) {
  coords const size = {1, 8, 16, 32};
  test::Client n;
  n.output({n.node("ForceFormat_Crouton", {n.input(size, DType::QUint8)}, size, DType::QUint8)});
  ASSERT_EQ(n.prepare(), 0);
  ASSERT_TRUE(fuzz::stored_networks.take(n.graph().stored()));

  pelk::MemBlockEnumWrapper spill([](Tensor const*, MemoryClass, std::span<void* const> blocks) {
    if (blocks.size() == 2) const_cast<void*&>(blocks[1]) = pelk::absent_block;
  });
  for (Op const* const op : n.graph().run_list)
    for (uint32_t i = 0; i < op->num_inputs_outputs().outputs; ++i)
      op->get_input_output(i, false)->enum_memory_blocks(spill);
  EXPECT_FALSE(fuzz::stored_networks.take(n.graph().stored()));
}

}  // namespace
