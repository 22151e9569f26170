/*
 * Checks lane-by-lane addition, subtraction, multiplication, division and maximum on quantised
 * codes. Parameters worked out from real steps and zeros are tried first, on all pairs of 8-bit
 * codes or on a few wide ones. `expect_lane` then runs random codes through whole buffers and
 * compares them with a formula in 64 bits, or with the lane called on single codes. Further tests
 * take arbitrary parameters without comparing results, convert 16 bits to 8, and multiply codes
 * that stand for fractions, alone and summed over pairs of channels.
 */
#include "kernels/elementwise.h"

#include "kernels/each.h"
#include "kernels/qs_mult.h"
#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

// Calls f(a, b) for all pairs of codes.
template <class F> void each_pair(F f) {
  // Stops at the first pair for which `f` fails fatally, since a failed ASSERT inside `f` would
  // only end that one call.
  for (int a = 0; a < 256; ++a)
    for (int b = 0; b < 256; ++b) ASSERT_NO_FATAL_FAILURE(f(a, b)) << a << ", " << b;
}

TEST(Elementwise, AddsAndSubtracts) {
  // Steps of 0.05 and 0.1 into 0.2, zeros at 128, 100 and 120.
  elementwise_add_u8 const sum = {4096, 8192, {2432, 6}}, difference = {4096, -8192, {8832, 6}};
  // 4096 / 2^8 = 16 for either input, and the last shift of 4 takes the 16 away again, so the sum
  // is a + b with -1600 / 16 = -100 added.
  elementwise_add_u8 const same_codes = {4096, 4096, {-16 * 100, 4}};
  each_pair([&](int a, int b) {
    // The offset holds all three zeros at once: 120 - 128 * 0.25 - 100 * 0.5 = 38, and 38 * 2^6 =
    // 2432. For the difference it is 120 - 32 + 50 = 138, or 8832.
    double const x = (a - 128) * 0.25, y = (b - 100) * 0.5;
    ASSERT_NEAR(sum(a, b), std::clamp(x + y + 120, 0., 255.), 0.51);
    ASSERT_NEAR(difference(a, b), std::clamp(x - y + 120, 0., 255.), 0.51);
    ASSERT_EQ(same_codes(a, b), std::clamp(a + b - 100, 0, 255));
  });
}

// `run` gives plain(a, b) for any number of random codes, and writes no more.
template <class T> void expect_lane(auto const& lane, auto plain) {
  // Lengths from 0 to 300 include empty runs and remainders shorter than a register. The extra
  // element holds 99 and must still do so afterwards.
  size_t const n = up_to(300);
  std::vector<T> a(n), b(n), out(n + 1, 99);
  // About one code in ten is 0 or, from -1, the largest code, so that the ends of the range turn
  // up often.
  for (std::vector<T>* codes : {&a, &b})
    for (T& x : *codes) x = up_to(9) ? random_number() : -up_to(1);
  run(lane, n, out.data(), a.data(), b.data());
  for (size_t i = 0; i < n; ++i)
    ASSERT_EQ(out[i], saturate<T>(plain(int64_t(a[i]), int64_t(b[i])))) << +a[i] << ", " << +b[i];
  ASSERT_EQ(out[n], 99);
}

// Zeros have signs, and a NaN counts less than any number.
TEST(Elementwise, TakesTheLargerNumberInEachLane) {
  float const numbers[] = {0.0f, -0.0f, 1, -1, 0x1p-140f, INFINITY, -INFINITY, NAN};
  for (float const a : numbers)
    for (float const b : numbers) {
      vec<float> all_a, all_b;
      for (int i = 0; i < per_register<float>; ++i) all_a[i] = a, all_b[i] = b;
      // The bits are compared, not the numbers: 0.0 equals -0.0 and a NaN doesn't equal itself, so
      // a plain comparison would miss a wrong sign and reject a right NaN.
      vec<float> const larger = maximum_of(all_a, all_b);
      for (int i = 0; i < per_register<float>; ++i)
        EXPECT_EQ(std::bit_cast<uint32_t>(larger[i]), std::bit_cast<uint32_t>(maximum_of(a, b)))
            << a << ", " << b;
    }
}

TEST(Elementwise, SumsAndProductsAreThoseOf64Bits) {
  for (int i = 0; i < 300 && !HasFatalFailure(); ++i) {
    int16_t const p = random_number(), q = random_number();
    int const offset = int(up_to(200000)) - 100000, shift = up_to(7);
    // The low 8 bits of the sum are dropped before the offset comes in, and only the last shift
    // rounds. Adding the offset earlier would give other codes.
    expect_lane<uint8_t>(elementwise_add_u8{p, q, {offset, shift}}, [&](int64_t a, int64_t b) {
      return round_shift(((a * p + b * q) >> 8) + offset, shift);
    });

    // b ^ 0xFFFF is 65535 - b, so a flip turns the addition into a subtraction although both
    // factors stay positive.
    uint16_t const u = up_to(32767), v = up_to(32767), flip = up_to(1) * 0xFFFF;
    int const long_offset = int32_t(random_number()) >> (1 + up_to(20)), long_shift = up_to(15);
    expect_lane<uint16_t>(elementwise_add_u16{u, v, flip, {long_offset, long_shift}},
                          [&](int64_t a, int64_t b) {
                            return round_shift(((a * u + (b ^ flip) * v) >> 1) + long_offset, long_shift);
                          });

    uint8_t const za = random_number(), zb = random_number();
    // The inner sum wraps at 16 bits, as the cast shows. `q` stands where the product of the two
    // zeros belongs, which completes (a - za) * (b - zb). Rounding happens twice, after the
    // multiplier and after the last shift.
    expect_lane<uint8_t>(elementwise_mul_u8{p, q, za, zb, {offset / 16, shift}}, [&](int64_t a, int64_t b) {
      int64_t const t = int16_t(q + a * b - a * zb - b * za);
      return round_shift(round_shift(t * p, 15) + offset / 16, shift);
    });

    int32_t const multiplier = random_number() >> (1 + up_to(15)), centre = random_number();
    // The sum wraps at 32 bits here, and the last shift is always 3, so the offset counts in
    // eighths of a code.
    expect_lane<uint16_t>(elementwise_mul_u16{multiplier, centre, u, v, offset}, [&](int64_t a, int64_t b) {
      int64_t const t = int32_t(centre + a * b - a * v - b * u);
      return round_shift(round_shift(t * multiplier, 31) + offset, 3);
    });
  }
}

TEST(Elementwise, AddsAndSubtracts16Bits) {
  // Steps of 0.001 and 0.002 into 0.004, zeros at 32768, 30000 and 32768.
  elementwise_add_u16 const sum = {8192, 16384, 0, {156893184, 14}};
  // The flip puts 65535 - b in place of b, and the offset has to take that back: 32768 - 8192 +
  // 15000 - 32767.5 = 6808.5, and times 2^14 that is 111550464.
  elementwise_add_u16 const difference = {8192, 16384, 0xFFFF, {111550464, 14}};
  EXPECT_EQ(sum(33768, 30500), 33268);
  EXPECT_EQ(difference(33768, 30500), 32768);
  // The halved sum is 2147385345 and the offset 2147463647; together they pass INT32_MAX, and only
  // then does the shift bring them down.
  elementwise_add_u16 const far = {32767, 32767, 0, {INT32_MAX - 20000, 15}};
  EXPECT_EQ(far(65535, 65535), 65535) << "saturates instead of wrapping";
}

TEST(Elementwise, Multiplies) {
  // Steps of 0.05 and 0.1 into 0.02, zeros at 128, 100 and 10.
  elementwise_mul_u8 const f = {16384, 12800, 128, 100, {20, 1}};
  each_pair([&](int a, int b) {
    int const product = (a - 128) * (b - 100);
    // The first rounding is off by up to 0.5, which the last shift halves to 0.25; the second adds
    // up to 0.5 more. Together that is 0.75.
    ASSERT_NEAR(f(a, b), std::clamp(product * 0.25 + 10, 0., 255.), 0.76);
  });
  elementwise_mul_u8 const by_one = {32767, 0, 0, 0, {0, 0}};
  EXPECT_EQ(by_one(101, 1), 101);
  // 65025 becomes -511 in 16 bits, and a result below zero saturates to 0.
  EXPECT_EQ(by_one(255, 255), 0) << "products beyond 16 bits wrap";
  elementwise_mul_u8 half = {16384, 0, 0, 0, {0, 0}};
  EXPECT_EQ(half(3, 1), 2);
  // `half` is what gets added before the first shift. 3 * 16384 + 16384 is 65536, just enough for
  // 2 after a shift by 15; one less gives 1.
  half.half -= 1;
  EXPECT_EQ(half(3, 1), 1);

  // 0.25 * (a - 1000) * (b - 2000) / 2^14 + 500
  elementwise_mul_u16 const wide = {1 << 18, 2000000, 1000, 2000, 8 * 500};
  // 8192 * 8192 = 2^26, times 2^18 / 2^31 is 8192, and (8192 + 4000 + 4) >> 3 = 1524.
  EXPECT_EQ(wide(9192, 10192), 500 + 1024);
  EXPECT_EQ(wide(0, 65535), 0);
}

TEST(Elementwise, Divides) {
  q_div_b const plain(1, 0, 0, 0), other(0.5f, 100, 50, 128);
  each_pair([&](int a, int b) {
    // Rounds a / b with halves going up: 5 / 2 gives (10 + 2) / 4 = 3. A divisor of 0 gives 255,
    // even for 0 / 0.
    ASSERT_EQ(plain(a, b), b ? std::min(255, (2 * a + b) / (2 * b)) : 255);
    // At the zero of `b` the divisor is 0 and the formula below has no value; the two checks after
    // the loop cover that case.
    if (b == 50) return;
    ASSERT_NEAR(other(a, b), std::clamp(0.5 * (a - 100) / (b - 50) + 128, 0., 255.), 0.51);
  });
  EXPECT_EQ(other(100, 50), 255);
  EXPECT_EQ(other(99, 50), 0);
  for (int i = 0; i < 1000 && !HasFatalFailure(); ++i) {
    q_div_b const any(std::ldexp(1.0f + float(up_to(999)) / 1000, int(up_to(40)) - 20), up_to(255),
                      up_to(255), up_to(255));
    // There is no second formula here: the lane on single codes, checked above, says what whole
    // registers must give.
    expect_lane<uint8_t>(any, [&](int64_t a, int64_t b) { return int64_t(any(uint8_t(a), uint8_t(b))); });
  }
}

TEST(Elementwise, ChoosesWordsInAnyEncoding) {
  for (int i = 0; i < 300 && !HasFatalFailure(); ++i) {
    int32_t const by_a = int32_t(random_number() >> (1 + up_to(20))),
                  by_b = int32_t(random_number() >> (1 + up_to(20))), offset_a = anything(),
                  offset_b = anything(), compare = anything();
    int16_t const step_a = int16_t(up_to(65278) - 32639), step_b = int16_t(up_to(65278) - 32639);
    elementwise_extreme_u16 const lane = {{by_a, offset_a}, {by_b, offset_b}, step_a, step_b, compare};
    expect_lane<uint16_t>(lane, [&](int64_t a, int64_t b) {
      // Decides in 64 bits which input is larger; a tie goes to `b`. The steps may be negative,
      // which turns the order round, so the smaller number can be chosen as well.
      bool const is_a = compare + (a - 32768) * step_a > (b - 32768) * step_b;
      int64_t const scaled =
          is_a ? ((a - 32768) * by_a >> 15) + offset_a : ((b - 32768) * by_b >> 15) + offset_b;
      // Both offsets count in eighths of a code, and adding 4 rounds to the nearest.
      return (scaled + 4) >> 3;
    });
  }
}

// Under the sanitizers: the parameters may come from a file.
TEST(Elementwise, TakesAnyParameters) {
  static uint8_t a[100], b[100], out[100];
  static uint16_t wide_a[100], wide_b[100], wide_out[100];
  for (int i = 0; i < 100; ++i) {
    // The products wrap at 256, and `b` is `a` read backwards, so the pairs mix small and large
    // codes.
    a[i] = b[99 - i] = i * 5;
    wide_a[i] = wide_b[99 - i] = i * 1000;
  }
  for (int i = 0; i < 10000; ++i) {
    last_shift const last(anything(), anything());
    int16_t const x = anything(), y = anything();
    uint16_t const z = anything();
    run(elementwise_add_u8{x, y, last}, 100, out, a, b);
    run(elementwise_mul_u8{x, y, uint8_t(z), uint8_t(x), last}, 100, out, a, b);
    run(elementwise_add_u16{uint16_t(x), uint16_t(y), z, last}, 100, wide_out, wide_a, wide_b);
    run(elementwise_mul_u16{anything(), anything(), uint16_t(x), z, anything()}, 100, wide_out, wide_a,
        wide_b);
    if (i < 1000)
      run(q_div_b(std::bit_cast<float>(anything()), anything(), anything(), anything()), 100, out, a, b);
  }
}

TEST(Elementwise, ConvertsBetweenWidths) {
  image const in(&tall_16, 2, {1, 9, 9, 40}, {0, 1, 1, 0});
  image out(&tall_8, 1, {1, 9, 9, 40});
  // The upper limit matters: 65535 + 128 divided by 256 is 256, which no longer fits in a byte.
  expect_same<uint8_t>(
      out, out.elements, [&] { each(out.elements, convert_256_b, in.elements); },
      [&](coords c) { return std::min(255, (*in.elements.at<uint16_t>(c) + 128) / 256); });
}

template <bool signed_a, bool signed_b> void check_fractions() {
  auto const fraction = [](int code, bool has_sign) { return has_sign ? (code - 128) / 128. : code / 256.; };
  QsMult<signed_a, signed_b> const lane;
  each_pair([&](uint8_t a, uint8_t b) {
    double const product = fraction(a, signed_a) * fraction(b, signed_b);
    double const code = signed_a || signed_b ? product * 128 + 128 : product * 256;
    // Only the upper end needs a limit. Signed codes 0 and 0 mean -1 * -1 = 1, which would be code
    // 256, while the lowest signed product still gives code 1.
    int const expected = std::min(int(std::floor(code + 0.5)), 255);
    vec<uint8_t> const many = lane.wide(vec<uint8_t>{} + a, vec<uint8_t>{} + b);
    ASSERT_EQ(lane(a, b), expected);
    ASSERT_EQ(many[0], expected);
    ASSERT_EQ(many[1], expected);
  });
  expect_lane<uint8_t>(lane, [&](int64_t a, int64_t b) { return int(lane(a, b)); });
}

TEST(QsMult, MultipliesFractions) {
  check_fractions<true, true>();
  check_fractions<true, false>();
  check_fractions<false, true>();
  check_fractions<false, false>();
}

TEST(QsMult, AddsTheProductsOfNeighbouringChannels) {
  coords const size = {2, 9, 10, 40}, front = {0, 3, 2, 0};
  image const a(&tall_8, 1, size, front), b(&tall_8, 1, size, front), c(&tall_8, 1, size);
  image out(&tall_8, 1, size, front);
  auto const code = [](image const& from, coords c) { return int(*from.elements.at<uint8_t>(c)); };
  // `half`, `bits` and `offset` describe how the sum is rounded and moved. `in` holds pointers,
  // and their number tells whether a third image is added in place of the offset.
  auto const check = [&](auto f, auto product, int half, int bits, int offset, auto... in) {
    expect_same<uint8_t>(
        out, out.elements, [&] { each(channel_pairs(out.elements), f, channel_pairs(in->elements)...); },
        [&](coords at) {
          int sum = product(code(a, at), code(b, at));
          coords const next = {at[0], at[1], at[2], at[3] + 1};
          // An even channel gets the sum of its own product and that of the next channel, an odd
          // one its own product only. The number of channels must be even, or `next` would lie
          // outside.
          if (at[3] % 2 == 0) sum += product(code(a, next), code(b, next));
          int const scaled = (sum + half) >> bits;
          // With a third image the scaled sum is limited to a signed byte before `c` is added: 200
          // and a code of 10 give 127 + 10 = 137, not 210.
          if (sizeof...(in) == 3) return saturate<uint8_t>(std::clamp(scaled, -128, 127) + code(c, at));
          return saturate<uint8_t>(scaled + offset);
        });
  };
  auto const s_s = [](int a, int b) { return (a - 128) * (b - 128); };
  auto const s_u = [](int a, int b) { return (a - 128) * b; };
  auto const u_u = [](int a, int b) { return a * b; };
  check(QsMultAdd_2<true, true>(), s_s, 64, 7, 128, &a, &b);
  check(QsMultAdd_2<true, false>(), s_u, 128, 8, 128, &a, &b);
  check(QsMultAdd_2<false, false>(), u_u, 128, 8, 0, &a, &b);
  check(QsMultAdd_2_tnt(), s_u, 128, 8, 0, &a, &b, &c);
}

}  // namespace
