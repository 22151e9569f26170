/*
 * Converts whole arrays between floats and 16-bit halves and compares them with the functions for
 * single numbers, over a wide range of random floats and every possible half.
 */
#include "kernels/halves.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <vector>

namespace {

TEST(Halves, AreThoseOfSingleNumbers) {
  std::mt19937 random(1);
  std::vector<float> from;
  for (uint32_t exponent = 90; exponent < 255; ++exponent)  // of all sizes, and halfway between two halves
    for (uint32_t i = 0; i < 1001; ++i) {
      // A half keeps 10 of the 23 fraction bits. Clearing the low 13 and setting 0x1000 gives a
      // tie, where the rounding rule decides.
      uint32_t const digits = random() & 0x7FFFFF, cut = i % 2 ? digits : (digits & ~0x1FFFu) | 0x1000;
      from.push_back(std::bit_cast<float>(uint32_t(random()) << 31 | exponent << 23 | cut));
    }
  // Placed 500 before the end, so that ordinary numbers surround the special ones.
  from.insert(from.end() - 500, {0.0f, -0.0f, INFINITY, -INFINITY, 1e-45f, NAN, -NAN});
  std::vector<uint16_t> to(from.size());
  kernels::floats_to_halves(to.data(), from.data(), from.size());
  for (size_t i = 0; i < to.size(); ++i)
    ASSERT_EQ(to[i], kernels::float_to_half_saturated(from[i])) << from[i];

  std::vector<uint16_t> all(0x10000);
  std::iota(all.begin(), all.end(), uint16_t(0));
  std::vector<float> back(all.size());
  kernels::halves_to_floats(back.data(), all.data(), all.size());
  for (uint16_t const half : all) {
    float const wanted = kernels::half_to_float(half);
    // A NaN equals nothing, so two of them count as a match whatever their bits.
    ASSERT_TRUE(back[half] == wanted || (back[half] != back[half] && wanted != wanted)) << half;
  }
}

}  // namespace
