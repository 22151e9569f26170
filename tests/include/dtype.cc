#include "include/dtype.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace {

// x as the processor rounds it: to 11 digits, ties to even, then cut off to a multiple of the smallest
// number.
uint16_t plain_half(double x) {
  uint16_t const sign = std::signbit(x) ? 0x8000 : 0;
  if (std::isnan(x)) return 0x7E00;
  if (std::isinf(x)) return sign | 0x7C00;
  if (x == 0) return sign;
  double const last_digit = std::ldexp(1, std::ilogb(x) - 10);
  double const rounded = std::nearbyint(std::fabs(x) / last_digit) * last_digit;
  if (rounded >= 65536) return sign | 0x7C00;
  if (rounded < 0x1p-14) return sign | uint16_t(std::floor(rounded * 0x1p24));
  int const e = std::ilogb(rounded);
  return sign | uint16_t((e + 14) * 1024 + rounded * std::ldexp(1, 10 - e));
}

double plain_value(uint16_t half) {
  int const e = half >> 10 & 31, digits = half & 1023;
  double const sign = half & 0x8000 ? -1 : 1;
  if (e == 31) return digits ? NAN : sign * INFINITY;
  return sign * std::ldexp(e ? 1024 + digits : digits, std::max(e, 1) - 25);
}

bool is_nan(uint16_t half) { return (half & 0x7FFF) > 0x7C00; }

}  // namespace

TEST(Float16, ConvertsEveryHalfAndItsNeighbours) {
  for (uint32_t half = 0; half < 65536; ++half) {
    float const x(Float16::from_bits(half));
    if (is_nan(half)) {
      EXPECT_TRUE(std::isnan(x));
      continue;
    }
    ASSERT_EQ(x, plain_value(half)) << half;
    ASSERT_EQ(std::signbit(x), half >> 15);
    ASSERT_EQ(Float16(x).bits, half);
    float const next = plain_value(half + (half % 0x8000 < 0x7BFF)), halfway = (x + next) / 2;
    for (float const y : {halfway, std::nextafter(halfway, x), std::nextafter(halfway, next), x * 1.0001f})
      ASSERT_EQ(Float16(y).bits, plain_half(y)) << y;
  }
}

TEST(Float16, ConvertsAnyFloat) {
  std::mt19937 random(1);
  for (int i = 0; i < 1 << 20; ++i) {
    float const x = std::bit_cast<float>(uint32_t(random()));
    if (std::isnan(x)) continue;
    ASSERT_EQ(Float16(x).bits, plain_half(x)) << x;
  }
  EXPECT_EQ(Float16(std::bit_cast<float>(0xFFC00000)).bits, 0x7E00);
  EXPECT_EQ(Float16(std::bit_cast<float>(0xFF800001)).bits, 0x7D00);
  EXPECT_EQ(Float16(1e-40f).bits, 0);
  EXPECT_EQ(Float16(-1e-40f).bits, 0x8000);

  EXPECT_EQ(Float16::saturated(70000).bits, 0x7BFF);
  EXPECT_EQ(Float16::saturated(INFINITY).bits, 0x7BFF);
  EXPECT_EQ(Float16::saturated(-INFINITY).bits, 0xFBFF);
  EXPECT_EQ(Float16::saturated(NAN).bits, 0x7E00);
  EXPECT_EQ(Float16::saturated(-1.5f).bits, 0xBE00);
}

TEST(Float16, Packs) {
  struct {
    int sign, exponent, mantissa;
    uint16_t half;
  } const cases[] = {{0, 0, 1024, 0x3C00},  {0, 15, 2047, 0x7BFF},     {0, 15, 2048, 0x7C00},
                     {1, 16, 1024, 0xFC00}, {0, 0, 2049, 0x4000},      {0, 0, 2051, 0x4002},
                     {0, 0, 2050, 0x4001},  {0, -24, 1024, 0x0001},    {0, -16, 2048, 0x0200},
                     {0, -25, 1024, 0},     {1, 3, 0, 0x8000},         {0, -5, 1, 0x0200},
                     {0, 10, 1, 0x3C00},    {1, -60, 1 << 30, 0x8000}, {0, 0, 4095, 0x4400}};
  for (auto const& c : cases)
    EXPECT_EQ(Float16::make(c.sign, c.exponent, c.mantissa).bits, c.half) << c.exponent << ' ' << c.mantissa;
}

TEST(Float16, Calculates) {
  std::mt19937 random(1);
  for (int i = 0; i < 1 << 20; ++i) {
    Float16 const a = Float16::from_bits(random()),
                  b = Float16::from_bits(i % 2 ? a.bits + random() % 8192 : random());
    double const x = plain_value(a.bits), y = plain_value(b.bits);
    uint16_t sum = plain_half(x + y), product = plain_half(x * y);
    if (std::isfinite(x) && std::isfinite(y)) {
      int const distance = x && y ? std::ilogb(x) - std::ilogb(y) : 0;
      if (std::abs(distance) > 11) sum = distance > 0 ? a.bits : b.bits;
      if (x == 0)
        sum = b.bits;
      else if (y == 0)
        sum = a.bits;
      // The product of the digits is rounded to 11 or 12 places, and these again, but for small numbers.
      double const place = std::ldexp(1, x * y != 0 ? std::ilogb(x) + std::ilogb(y) - 10 : 0);
      double const once = std::nearbyint(x * y / place) * place;
      product =
          std::fabs(once) < 0x1p-14 ? (product & 0x8000) + int(std::fabs(once) * 0x1p24) : plain_half(once);
    }
    if (is_nan(a.bits) || is_nan(b.bits)) sum = product = is_nan(a.bits) ? a.bits : b.bits;
    ASSERT_EQ((a + b).bits, sum) << x << " + " << y;
    ASSERT_EQ((a * b).bits, product) << x << " * " << y;
    ASSERT_EQ((a - b).bits, (a + -b).bits);
  }
}

TEST(Float16, HasAnAlternativeTopExponent) {
  struct {
    float x;
    uint16_t half;
  } const cases[] = {{65520, 0x7C00},  {65536, 0x7C00},   {65568, 0x7C00},  {65600, 0x7C01}, {131008, 0x7FFF},
                     {131040, 0x7FFF}, {-200000, 0xFFFF}, {-65600, 0xFC01}, {-NAN, 0x7FFF},  {1.5, 0x3E00}};
  for (auto const& c : cases) EXPECT_EQ(Float16::from_float_alt(c.x).bits, c.half) << c.x;
  EXPECT_EQ(Float16::from_bits(0x7C00).to_float_alt(), 65536);
  EXPECT_EQ(Float16::from_bits(0xFFFF).to_float_alt(), -131008);
  EXPECT_EQ(Float16::from_bits(0x8001).to_float_alt(), -0x1p-24);
}

TEST(DType, HasNamesAndSizes) {
  EXPECT_STREQ(DType_name(DType::QUInt16), "QUInt16");
  EXPECT_STREQ(DType_name(DType::Multi), "Multi");
  EXPECT_STREQ(DType_name(DType::None), "Bad_DType");
  EXPECT_STREQ(DType_name(DType(9)), "Bad_DType");
  EXPECT_EQ(DType_info(DType::Float16), 0x202);
  EXPECT_EQ(DType_info(DType(9)) + DType_info(DType::Multi) + DType_info(DType::UNKNOWN), 0);
}
