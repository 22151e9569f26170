/*
 * Checks how numbers become stored codes and come back. Each bulk conversion is held against a
 * one-number encode and decode supplied by the caller, at many lengths. Separate tests cover how
 * two encodings compare and how a graph hands out one object for equal encodings.
 */
#include "include/interface.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "include/graph.h"

namespace {

// Awkward values come first: ties, both zeros, out-of-range numbers, infinities, NaN and a
// subnormal. The rest have magnitudes from 2^-20 to 2^20, and the fixed seed makes a failure
// repeatable.
std::vector<float> any_floats(size_t n) {
  std::vector<float> all = {0, -0.0f, 0.5, 1.5, 2.5, -2.5, 3e9, -3e9, 1e30, INFINITY, -INFINITY, NAN, 1e-40f};
  std::mt19937 random(1);
  std::uniform_real_distribution<float> exponent(-20, 20);
  while (all.size() < n) all.push_back((random() % 2 ? 1 : -1) * std::exp2(exponent(random)));
  return all;
}

// Bulk forms of every length against what a number or a code stands for.
template <class T, class Encode, class Decode>
void expect_codes(Interface const& interface, Encode encode, Decode decode) {
  EXPECT_EQ(interface.element_size(), sizeof(T));
  std::vector<float> const real = any_floats(3000);
  // Lengths run 0, 1, 2, 3, 4, 6, 8, 11, 14 and so on, covering empty input and many remainders.
  for (size_t n = 0; n < real.size(); n = n * 5 / 4 + 1) {
    std::vector<T> codes(n);
    std::vector<float> back(n);
    interface.write_floats(codes.data(), real.data(), n);
    interface.read_floats(back.data(), codes.data(), n);
    for (size_t i = 0; i < n; ++i) {
      T const code = encode(real[i]);
      // Bytes are compared because == would take -0 for 0 and reject identical NaNs.
      ASSERT_EQ(std::memcmp(&codes[i], &code, sizeof(T)), 0) << real[i];
      float const value = decode(code);
      ASSERT_TRUE(back[i] == value || std::isnan(value)) << real[i];
    }
  }
}

template <class T> T nearest(float x) {
  using limits = std::numeric_limits<T>;
  if (std::isnan(x)) return limits::min() ? -1 : 0;
  // In the default rounding mode ties go to even, so 2.5 gives 2. Clamping in double keeps the
  // int32_t limits exact, which float cannot.
  return T(std::clamp(std::nearbyint(double(x)), double(limits::min()), double(limits::max())));
}

template <class T> void expect_quantized() {
  for (auto const& [offset, scale] : {std::pair(0, 1.0f), {128, 0.5f}, {-7, 0.013f}, {1 << 30, 300.0f}}) {
    ScaleOffsetInterface<T> const interface(offset, scale);
    expect_codes<T>(
        interface, [&](float x) { return nearest<T>(float(x * (1 / scale)) + float(offset)); },
        [&](T code) {
          // A 32-bit difference could overflow, so both sides become float first. Narrower codes
          // subtract exactly: code 131, offset 128 and scale 0.5 give 1.5.
          if (sizeof(T) == 4) return scale * (float(code) - float(offset));
          return scale * float(code - offset);
        });
  }
}

}  // namespace

TEST(Interface, ConvertsManyAsOne) {
  expect_quantized<uint8_t>();
  expect_quantized<int8_t>();
  expect_quantized<uint16_t>();
  expect_quantized<int16_t>();
  expect_quantized<int32_t>();
  expect_codes<float>(
      PlainInterface<float>(), [](float x) { return x; }, [](float x) { return x; });
  expect_codes<int32_t>(PlainInterface<int32_t>(), nearest<int32_t>, [](int32_t x) { return float(x); });
  expect_codes<Float16>(PlainInterface<Float16>(), Float16::saturated, [](Float16 x) { return float(x); });
}

TEST(Interface, ComparesEncodings) {
  using Soi = ScaleOffsetInterface<uint8_t>;
  PlainInterface<float> const real;
  EXPECT_TRUE(real.compare_equal(PlainInterface<float>()));
  EXPECT_FALSE(real.compare_equal(PlainInterface<int32_t>()));
  EXPECT_TRUE(Soi(3, 0.5f).compare_equal(Soi(3, 0.5f)));
  EXPECT_FALSE(Soi(3, 0.5f).compare_equal(ScaleOffsetInterface<int8_t>(3, 0.5f)));
  EXPECT_FALSE(Soi(3, NAN).compare_equal(Soi(3, NAN)));
  // Offsets decide first and yield their difference, 1 - 3 = -2; only equal offsets let the scales
  // decide.
  EXPECT_EQ(Soi(1, 2).compare(Soi(3, 1)), -2);
  EXPECT_EQ(Soi(1, 1).compare(Soi(1, 2)), -1);
  EXPECT_EQ(Soi(1, 2).compare(Soi(1, 1)), 1);
  EXPECT_EQ(Soi(0, 1).interface_hash(), 0x7F000000);
}

TEST(Interface, IsOneForEachEncodingOfAGraph) {
  Graph g(1);
  auto const made = [&](DType t, int32_t offset, float scale) {
    return pelk::make_interface(g, t, {4, t, {}, offset, scale});
  };
  Interface const* const first = made(DType::QUint8, 3, 0.25f);
  EXPECT_EQ(made(DType::QUint8, 3, 0.25f), first);
  EXPECT_NE(made(DType::QUint8, 3, 0.5f), first);
  EXPECT_NE(made(DType::QInt8, 3, 0.25f), first);
  EXPECT_EQ(made(DType::Float32, 3, 0.25f), made(DType::Float32, 0, 1));
  EXPECT_EQ(first->get_offset(), 3);
  EXPECT_EQ(first->get_scale_recip(), 4);
}
