/*
 * Checks a fixed-point rescaling of sums to 8 and 16 bits against fixed results, with saturation
 * at both ends.
 */
#include "kernels/requant.h"

#include <gtest/gtest.h>

using namespace kernels;

namespace {

// With this bit 2.5 becomes 3 instead of 2; in 16 bits it is 640 either way.
constexpr uint32_t rounds = 1 << 22;
// The scale is (1 + fraction / 1024) * 2^(shift - 24): word(24, 0) keeps 120 as it is.
constexpr uint32_t word(uint32_t shift, uint32_t fraction) { return shift << 10 | fraction; }

TEST(Requant, ScalesRoundsAndSaturates) {
  struct {
    int32_t sum, bias;
    uint32_t word;
    int u8, u16;  // the 16-bit form of sum * 256
  } const cases[] = {
      {100, 20, word(24, 0), 120, 30720},
      {100, 20, word(16, 0), 0, 120},
      {3 << 20, 0, word(3, 512), 2, 576},  // 3 * 2^20 * 1.5 * 2^-21 = 2.25
      {3 << 20, 1 << 19, word(3, 0) | rounds, 2, 448},
      {5 << 20, 0, word(3, 0), 2, 640},
      {5 << 20, 0, word(3, 0) | rounds, 3, 640},
      {-5, 0, word(31, 0), 0, 0},
      {INT32_MAX, INT32_MAX, word(31, 1023), 255, 65535},
      {INT32_MIN, INT32_MIN, word(31, 1023), 0, 0},
      {(1 << 20) - 1, 0, word(0, 0), 0, 15},
  };
  for (auto const& c : cases) {
    EXPECT_EQ(requant_packed_u8(c.sum, c.bias, c.word), c.u8) << c.sum << ' ' << c.word;
    EXPECT_EQ(requant_packed_u16(int64_t(c.sum) * 256, c.bias, c.word), c.u16) << c.sum << ' ' << c.word;
  }
}

}  // namespace
