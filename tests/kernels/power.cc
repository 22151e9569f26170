/*
 * Compares powers of floats with std::pow in double precision, for a fixed exponent and for a
 * fixed base. Each pair of numbers goes through expect_powers, which picks the forms that accept
 * it and passes their results to expect_near. The pairs come from a list of extreme floats and
 * from random bits. The form for whole arrays is held against the same function called one number
 * at a time.
 */
#include "kernels/power.h"

#include <gtest/gtest.h>

#include "tests/support/images.h"

using namespace kernels;

namespace {

// Within one unit of the last place, and the same where no number is nearest.
void expect_near(float got, double exact, float x, float y) {
  // Equality cannot tell 0 from -0, so the signs are compared too, except for NaN.
  if (float(exact) == got || (exact != exact && got != got)) {
    EXPECT_EQ(std::signbit(got), exact == exact ? std::signbit(exact) : std::signbit(got)) << x << " ^ " << y;
  } else {
    float const nearest = float(exact);
    // Beside infinity the largest float also passes, as its neighbour.
    EXPECT_TRUE(got == std::nextafter(nearest, INFINITY) || got == std::nextafter(nearest, -INFINITY))
        << x << " ^ " << y << " is " << exact << ", not " << got;
  }
}

void expect_powers(float x, float y) {
  double const exact = std::pow(double(x), double(y));
  // A fixed exponent must be finite and not 0; a fixed base must be positive, finite and not 1.
  if (std::isfinite(y) && y != 0) expect_near(to_the_power(y)(x), exact, x, y);
  if (x > 0 && x < INFINITY && x != 1) expect_near(powers_of(x)(y), exact, x, y);
}

TEST(Power, KnowsTheEndsOfTheFloats) {
  constexpr float most = std::numeric_limits<float>::max();
  for (float const x :
       {0.0f, 0x1p-149f, 0x1p-126f, 0.5f, 1 - 0x1p-24f, 1.0f, 1 + 0x1p-23f, 2.0f, most, INFINITY, NAN})
    for (float const y :
         {0.0f, 0x1p-149f, 0.01f, 0.5f, 1.0f, 2.0f, 3.0f, 0x1p23f + 1, 0x1p24f, most, INFINITY, NAN})
      for (float const a : {x, -x})
        for (float const b : {y, -y}) expect_powers(a, b);
}

TEST(Power, HasAllDigits) {
  for (int i = 0; i < 1000000; ++i) {
    float const x = std::bit_cast<float>(uint32_t(test::random_number())), size = std::abs(x);
    expect_powers(x, std::bit_cast<float>(uint32_t(test::random_number())));
    if (!(size > 0 && size < INFINITY && size != 1)) continue;
    // One that leads to a float.
    float const result = float(test::up_to(280000)) / 1000 - 150, y = result / float(std::log2(double(size)));
    expect_powers(size, y);
    // A whole exponent gives negative bases a real power.
    expect_powers(x, std::trunc(y));
  }
}

TEST(Power, OfManyIsThatOfEach) {
  for (size_t const n : {0, 1, 256, 1000}) {
    // The extra element must keep its -1, which shows a write past the end, even for n = 0.
    std::vector<float> x(n), all(n + 1, -1);
    for (float& number : x) number = std::bit_cast<float>(uint32_t(test::random_number()));
    to_the_power const cube(3), root(0.5f);
    for (to_the_power const& f : {cube, root}) {
      run(f, n, all.data(), x.data());
      for (size_t i = 0; i < n; ++i)
        ASSERT_TRUE(all[i] == f(x[i]) || (all[i] != all[i] && f(x[i]) != f(x[i]))) << x[i];
    }
    EXPECT_EQ(all[n], -1);
  }
}

}  // namespace
