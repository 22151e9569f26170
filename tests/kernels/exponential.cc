/*
 * Compares the float exponential and logarithm with those of the standard library in double, then
 * checks zero, infinities, NaN and very small results.
 */
#include "kernels/exponential.h"

#include <gtest/gtest.h>

namespace {

using kernels::exponential, kernels::logarithm;

TEST(Exponential, HasAllDigits) {
  for (float x = -87; x < 88.7f; x += 0.0137f)
    ASSERT_NEAR(exponential(x) / std::exp(double(x)), 1, 0x1p-22) << x;
  // The error is relative, but never below 0.01 * 2^-22, because the logarithm itself vanishes
  // near 1.
  for (float x = 0x1p-126f; x < 0x1p127f; x *= 1.0137f)
    ASSERT_NEAR(logarithm(x), std::log(double(x)), 0x1p-22 * std::max(std::abs(std::log(double(x))), 0.01))
        << x;
}

TEST(Exponential, EndsWhereFloatsEnd) {
  // The result is subnormal, so one step of 2^-149 is allowed, which is 2^-9 after scaling.
  EXPECT_NEAR(exponential(-100) * 0x1p+140, std::exp(-100.0) * 0x1p+140, 0x1p-9);
  EXPECT_EQ(exponential(-1e30f), 0);
  EXPECT_EQ(exponential(-INFINITY), 0);
  EXPECT_EQ(exponential(0), 1);
  EXPECT_EQ(exponential(INFINITY), INFINITY);
  EXPECT_TRUE(std::isnan(exponential(NAN)));
  EXPECT_EQ(logarithm(1), 0);
}

}  // namespace
