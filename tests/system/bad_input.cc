// A short and blind round of what the fuzzer does, the same in every run.
#include <gtest/gtest.h>

#include "tests/fuzz/targets.h"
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

}  // namespace
