// The lanes against the integer steps of the vector unit, one by one.
#include "kernels/quantize.h"

#include "tests/support/images.h"

namespace kernels {
namespace {

using test::random_number;
using test::up_to;

uint32_t bits(float x) { return std::bit_cast<uint32_t>(x); }

// Positive, with an exponent field in this range; often with few digits, so that there are ties.
float any_scale(uint32_t lowest, uint32_t highest) {
  // Shifting random digits left leaves few of them, and one case in four is a run of ones followed
  // by zeros.
  uint32_t const digits = up_to(3) ? random_number() << up_to(23) : ~0u << up_to(4);
  return std::bit_cast<float>((lowest + up_to(highest - lowest)) << 23 | (digits & 0x7FFFFF));
}

// The exact product of the digits, rounded half up to 24 of them.
uint32_t plain_dequantize(int steps, float scale) {
  if (steps == 0) return 0;
  uint64_t const product = uint64_t(std::abs(steps)) * ((bits(scale) & 0x7FFFFF) | 0x800000);
  // Both factors are at least 1 and the scale has 24 digits, so this is never negative. For 3
  // steps of 1.0 the product has 25 bits and one is dropped.
  int const dropped = std::bit_width(product) - 24;
  uint64_t const digits = round_shift(product, dropped);  // a carry goes on into the exponent
  // The digits still hold their leading one, which adds 1 to the exponent field; hence the - 1.
  // For 3 x 1.0 the field is 127 + 1 - 1, and adding 0xC00000 gives 0x40400000, which is 3.
  uint64_t const size = (uint64_t((bits(scale) >> 23) + dropped - 1) << 23) + digits;
  // Whatever passes the largest float becomes infinity.
  return uint32_t(steps < 0) << 31 | uint32_t(std::min<uint64_t>(size, 0x7F800000));
}

template <class Code> void expect_plain_floats(uint32_t highest_exponent) {
  std::vector<Code> codes(1000);
  std::vector<float> real(codes.size());
  for (int round = 0; round < 300; ++round) {
    // A third of the rounds stays near the highest exponent, a third near the lowest, and a third
    // takes the whole range.
    uint32_t const lowest = round % 3 == 0 ? highest_exponent - 10 : 1;
    encoding const e = {any_scale(lowest, round % 3 == 1 ? 5 : highest_exponent), Code(random_number())};
    ASSERT_TRUE(dequantize<Code>::takes(e));
    // The signed shift gives distances from the offset of any magnitude, including 0 and -1,
    // before the cast wraps them into the code type.
    for (Code& q : codes) q = Code(e.offset + (int32_t(random_number()) >> up_to(31)));
    run(dequantize<Code>(e), codes.size(), real.data(), codes.data());
    for (size_t i = 0; i < codes.size(); ++i)
      ASSERT_EQ(bits(real[i]), plain_dequantize(codes[i] - e.offset, e.scale))
          << codes[i] - e.offset << " x " << e.scale;
  }
}

// Steps of 8-bit codes stay below 2^8, so an exponent field of 246 ends at 254 at most and the
// result is finite. The 16-bit codes also reach infinity.
TEST(Dequantize, RoundsTiesAwayFromZeroAtAnyScale) {
  expect_plain_floats<uint8_t>(246);
  expect_plain_floats<int8_t>(246);
  expect_plain_floats<uint16_t>(254);
  expect_plain_floats<int16_t>(254);
}

template <class Code> void expect_plain_images() {
  for (int round = 0; round < 200; ++round) {
    // Rows, columns and channels may be 0. One round in four takes a multiple of 16 channels, the
    // others any number up to 70.
    coords const size = {1 + up_to(1), up_to(18), up_to(40), up_to(3) ? up_to(70) : 16 * up_to(4)};
    auto const in = test::any_image(sizeof(Code), size);
    // The output is larger by as much as the view may be moved, so the part always fits.
    auto const out = test::any_image(sizeof(float), {size[0], size[1] + 1, size[2] + 2, size[3] + 3});
    view const to = part(out->elements, {0, up_to(1), up_to(2), up_to(3)}, size);
    encoding const e = {any_scale(100, 150), Code(random_number())};
    ASSERT_NO_FATAL_FAILURE(test::expect_same<uint32_t>(
        *out, to, [&] { dequantize_image(to, dequantize<Code>(e), in->elements); },
        [&](coords c) { return plain_dequantize(*in->elements.at<Code>(c) - e.offset, e.scale); }));
  }
}

TEST(Dequantize, ImagesInAnyLayout) {
  expect_plain_images<uint8_t>();
  expect_plain_images<int8_t>();
  expect_plain_images<uint16_t>();
  expect_plain_images<int16_t>();
}

// What a stored graph may hold gives codes without meaning, and nothing for the sanitizers.
template <class Lane> void expect_any_parameters() {
  for (int round = 0; round < 10'000; ++round) {
    auto const anything = [] { return std::bit_cast<float>(test::anything()); };
    // Writing to a volatile keeps the calls from being dropped although nothing reads the result.
    [[maybe_unused]] auto const volatile q = Lane(anything(), test::anything())(anything());
  }
}

TEST(QuantizeTo8Bits, GoesThroughHalfPrecision) {
  // Halves go up after the offset is added: 1.25 / 0.5 + 10 = 12.5 gives 13, and -1.25 gives 7.5
  // and then 8. Between 64 and 128 half precision has steps of 1/16, which turns 100.48 into
  // 100.5.
  quantize_f_to_b const f(0.5f, 10);
  struct {
    float x;
    int code;
  } const cases[] = {{1.25f, 13}, {-1.25f, 8},    {50.24f, 111} /* 100.48 is 100.5 there */,
                     {1e9f, 255}, {-1e9f, 0},     {INFINITY, 255},
                     {NAN, 255},  {-INFINITY, 0}, {-0.1f, 10}};
  for (auto const& c : cases) EXPECT_EQ(f(c.x), c.code) << c.x;
  expect_any_parameters<quantize_f_to_b>();
}

// To an unsigned code.
uint16_t plain_quantize(float x, float scale, int32_t offset) {
  // The largest size that matters: beyond it the code is at an end anyway.
  uint32_t const largest = bits(scale * float(std::max(offset, 65535 - offset)));
  float const reciprocal = 1 / std::bit_cast<float>(0x3F000000 | (bits(scale) & 0x807FFFFF));
  // The reciprocal covers only the digits of the scale. This power of two makes up for the
  // exponents, and its extra 2^6 leaves the result in 64ths.
  float const power = std::bit_cast<float>((largest + 0x42800000 - (bits(scale) & 0x7F800000)) & 0x7F800000);
  // As bits, infinity and NaN are larger than a finite limit, so they are cut to it and keep only
  // their sign.
  uint32_t const size = std::min(bits(x) & 0x7FFFFFFF, largest);
  int32_t const digits = 0x40000000 + ((size & 0x7FFFFF) << 7);
  // Brings x to the exponent of the limit. Zeros and subnormals have field 0 and are shifted out
  // by 31.
  uint32_t const down = size >> 23 ? std::min((largest >> 23) - (size >> 23), 31u) : 31;
  int64_t const fixed = (std::signbit(x) ? -digits : digits) >> down;
  // For x = 2.5, scale 1 and offset 100, fixed is 81920 and the multiplier 2^22, which gives 160
  // and with the offset 6560. Then 6560 / 64 = 102.5 rounds to 103.
  int64_t const sixty_fourths = round_shift(fixed * to_int(reciprocal * power), 31) + offset * 64;
  return saturate<uint16_t>(round_shift(sixty_fourths, 6));
}

TEST(QuantizeTo16Bits, FollowsTheFixedPointSteps) {
  std::vector<float> real(1000);
  std::vector<uint16_t> codes(real.size());
  std::vector<int16_t> signed_codes(real.size());
  for (int round = 0; round < 300; ++round) {
    float const scale = round % 8 ? any_scale(100, 140) : any_scale(1, 230);
    int32_t const offset = round % 4 ? up_to(65535) : int32_t(up_to(400'000)) - 200'000;
    for (float& x : real) {  // anything, or close to where the code changes
      // Adds 56 to 68 parts of 128, just around one half, where a small error changes the code.
      float const steps = float(int32_t(up_to(65535)) - offset) + float(up_to(12) + 56) / 128;
      x = up_to(9) ? steps * scale : std::bit_cast<float>(uint32_t(random_number()));
    }
    run(quantize_f_to_x16<uint16_t>(scale, offset), real.size(), codes.data(), real.data());
    // Lowering the offset by 32768 must lower each code by as much, so the signed form needs no
    // plain version of its own.
    run(quantize_f_to_x16<int16_t>(scale, offset - 32768), real.size(), signed_codes.data(), real.data());
    for (size_t i = 0; i < real.size(); ++i) {
      ASSERT_EQ(codes[i], plain_quantize(real[i], scale, offset))
          << real[i] << " / " << scale << " + " << offset;
      ASSERT_EQ(signed_codes[i], codes[i] - 32768);
    }
  }
}

TEST(QuantizeTo16Bits, EndsAtTheEndsOfTheCodes) {
  quantize_f_to_x16<uint16_t> const code(1, 100);
  // Rounding happens twice: 2.495 is 159.68 of 64ths, becomes 160 and so 2.5, and goes up. 2.49
  // becomes 159 and goes down.
  std::pair<float, int> const cases[] = {{2.5f, 103},       {2.495f, 103},  {2.49f, 102}, {-2.5f, 98},
                                         {-0.0f, 100},      {-1e-40f, 100}, {-101, 0},    {1e9f, 65535},
                                         {INFINITY, 65535}, {-INFINITY, 0}, {NAN, 65535}, {-NAN, 0}};
  for (auto const& [x, expected] : cases) EXPECT_EQ(code(x), expected) << x;
  expect_any_parameters<quantize_f_to_x16<int16_t>>();
}

}  // namespace
}  // namespace kernels
