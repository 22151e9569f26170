// Arithmetic on the codes of quantized images, as lanes for `each` and `run`.
//
//   each(out, elementwise_add_u8{scale_a, scale_b, {offset, shift}}, a, b);
//
// All is fixed-point, with factors that were worked out when the network was prepared. They may come from a
// file: any value is safe, one out of its range only gives codes without meaning.
#pragma once
#include <cstdlib>
#include <optional>

#include "kernels/dot.h"
#include "kernels/lanes.h"

namespace kernels {

// How most of it ends: (x + offset) / 2^shift, rounded to the nearest integer. The shift is 15 at most.
struct last_shift {
  int by;
  int32_t addend;
  last_shift(int32_t offset, int shift)
      : by(std::clamp(shift, 0, 15)), addend(int32_t(uint32_t(offset) + (1u << by >> 1))) {}
  int32_t operator()(int32_t x) const { return int32_t(uint32_t(x) + uint32_t(addend)) >> by; }
};

// (a * scale_a + b * scale_b) / 256, then the last shift. For a difference, scale_b is negative. The shift
// is 7 at most.
struct elementwise_add_u8 {
  int16_t scale_a, scale_b;
  last_shift last;

  uint8_t operator()(uint8_t a, uint8_t b) const {
    return saturate<uint8_t>(last((a * scale_a + b * scale_b) >> 8));
  }

  // Each a beside its b is a pair for dot2, and one shift does both divisions. Packing undoes the order that
  // zipping made, and saturates.
  vec<uint8_t> wide(vec<uint8_t> a, vec<uint8_t> b) const {
    constexpr int far = 1 << 22;  // an addend beyond this saturates with any shift up to 7, as this does
    using codes = vec<uint8_t>;
    auto const start = vec<int32_t>{} + std::clamp(last.addend, -far, far) * 256;
    auto const scales = vec<int16_t>(vec<int32_t>{} + (scale_b * 65536 | uint16_t(scale_a)));
    auto const sums = [&](codes pairs) { return dot2(start, vec<int16_t>(pairs), scales) >> (last.by + 8); };
    auto const scaled = [&](codes pairs) {
      return pack(sums(zip_low(pairs, codes{})), sums(zip_high(pairs, codes{})));
    };
    return pack_codes(scaled(zip_low(a, b)), scaled(zip_high(a, b)));
  }
};

// (a * scale_a + b * scale_b) / 2, then the last shift. For a difference, `flip` is 0xFFFF: b counts down.
// The scales are below 2^15.
struct elementwise_add_u16 {
  uint16_t scale_a, scale_b, flip;
  last_shift last;

  uint16_t operator()(uint16_t a, uint16_t b) const {
    int32_t const sum = (uint32_t(a) * scale_a + uint32_t(b ^ flip) * scale_b) >> 1;
    int32_t const most = INT32_MAX - std::max(last.addend, 0);  // gives 65535, as more would
    return saturate<uint16_t>(last(std::min(sum, most)));
  }
};

// For signed codes around 0: (a * scale_a + b * scale_b) / 2^shift, cut off.
struct elementwise_add_s16 {
  int scale_a, scale_b, shift;
  elementwise_add_s16(int16_t a, int16_t b, int shift)
      : scale_a(std::max<int>(a, -INT16_MAX)),
        scale_b(std::max<int>(b, -INT16_MAX)),
        shift(std::clamp(shift, 0, 15)) {}
  int16_t operator()(int16_t a, int16_t b) const {
    return saturate<int16_t>((a * scale_a + b * scale_b) >> shift);
  }
};

// (a * b - a * zero_b - b * zero_a + centre) * multiplier / 2^15, then the last shift. The centre keeps the
// product within 16 bits. `half` rounds ties up; one less, down. For a factor of exactly 1 take 32767
// as the multiplier and no shift: a negative one counts as 0.
struct elementwise_mul_u8 {
  int16_t multiplier, centre;
  uint8_t zero_a, zero_b;
  last_shift last;
  int half = 1 << 14;

  uint8_t operator()(uint8_t a, uint8_t b) const {
    int const product = int16_t((a - zero_a) * (b - zero_b) + int16_t(centre - zero_a * zero_b));
    return saturate<uint8_t>(last((product * multiplier + half) >> 15));
  }
};

// The same with a multiplier over 2^31, and a last shift of 3.
struct elementwise_mul_u16 {
  int32_t multiplier, centre;
  uint16_t zero_a, zero_b;
  int32_t offset;

  uint16_t operator()(uint16_t a, uint16_t b) const {
    int32_t const product =
        uint32_t(a - zero_a) * uint32_t(b - zero_b) + (centre - uint32_t(zero_a) * zero_b);
    int64_t const scaled = (int64_t(product) * multiplier + (1 << 30)) >> 31;
    return saturate<uint16_t>((scaled + offset + 4) >> 3);
  }
};

// For signed codes around 0: a * b * multiplier / 2^31.
struct elementwise_mul_s16 {
  int32_t multiplier;
  int half = 1 << 30;

  int16_t operator()(int16_t a, int16_t b) const {
    return saturate<int16_t>((int64_t(a * b) * multiplier + half) >> 31);
  }
};

// The larger of two codes, or the smaller, in the encoding of the output: a table for each operand.
template <bool minimum> struct elementwise_extreme_u8 {
  tabulated to_out_a, to_out_b;

  uint8_t operator()(uint8_t a, uint8_t b) const {
    uint8_t const x = to_out_a(a), y = to_out_b(b);
    return (x < y) == minimum ? x : y;
  }
#ifdef __AVX512VBMI__
  u8x64 wide(u8x64 a, u8x64 b) const {
    u8x64 const x = to_out_a.wide(a), y = to_out_b.wide(b);
    return (minimum ? x < y : x > y) ? x : y;
  }
#endif
};

// From one encoding of 16 bits to another: (x * multiplier / 2^15 + offset) / 8, to the nearest code, for an
// x that counts from 32768.
//
// Products have more than 32 bits: so the multiplier's upper digits and its lower ones have each their own.
class requant_u16 {
 public:
  requant_u16(int32_t multiplier, int32_t offset) : upper_(multiplier >> 15), lower_(multiplier & 0x7FFF) {
    int64_t const addend = int64_t(offset) + 4;
    addend_ = saturate<int32_t>(addend);
    least_ = saturate<int32_t>(-addend);
    most_ = saturate<int32_t>(8 * UINT16_MAX + 7 - addend);
  }
  uint16_t operator()(int32_t x) const {
    int32_t const scaled = int32_t(uint32_t(upper_) * uint32_t(x) + uint32_t((lower_ * x) >> 15));
    return uint16_t((lesser_of(greater_of(scaled, least_), most_) + addend_) >> 3);
  }

 private:
  int32_t upper_, lower_, addend_, least_, most_;  // what lies beyond the last two has no code
};

// The operand whose real number is larger, in the encoding of the output. `compare_a` and `compare_b` are in
// the ratio of the step sizes; negative ones choose the smaller number.
struct elementwise_extreme_u16 {
  requant_u16 to_out_a, to_out_b;
  int16_t compare_a, compare_b;
  int32_t compare_offset;

  uint16_t operator()(uint16_t a, uint16_t b) const {
    int32_t const x = a - 32768, y = b - 32768;
    int32_t const difference = int32_t(uint32_t(x * compare_a) - uint32_t(y * compare_b));
    uint16_t const code_a = to_out_a(x), code_b = to_out_b(y);
    return difference > -greater_of(compare_offset, -INT32_MAX) ? code_a : code_b;
  }
};

// ratio * (a - zero_a) / (b - zero_b) + zero_out, rounded. A division by zero gives 255, or 0 for a negative
// dividend.
//
// Dividend and divisor are normalized to 15 bits, so that a quotient is a product and a shift. Both depend on
// one code only and come from tables; a divisor's reciprocal is interpolated between 32 points.
class q_div_b {
 public:
  q_div_b(float ratio, int zero_a, int zero_b, int zero_out)
      : zero_b_(uint8_t(zero_b)), twice_zero_out_(int16_t(2 * zero_out)) {
    auto const [mantissa, exponent] = fixed_of(ratio);
    for (int code = 0; code < 256; ++code) {
      int const a = code - uint8_t(zero_a), b = code - zero_b_;
      dividend_[code] = scaled(a, mantissa);
      dividend_[code + 256] = scaled(-a, mantissa);
      divisor_[code] = reciprocal(std::abs(b), exponent - 12);
    }
#ifdef __AVX512VBMI__
    by_byte_.emplace(dividend_, divisor_);
#endif
  }
  uint8_t operator()(uint8_t a, uint8_t b) const {
    int const dividend = dividend_[a + (b < zero_b_ ? 256 : 0)], divisor = divisor_[b];
    int const quotient = round_shift(mantissa_of(dividend) * mantissa_of(divisor), 15);
    int const up = shift_of(divisor) - shift_of(dividend);
    int const shifted = (quotient >> std::clamp(-up, 0, 15)) * (1 << std::clamp(up, 0, 16));
    int const infinity = dividend < 0 ? INT16_MIN : INT16_MAX;
    int const halves = up < -15 ? 0 : mantissa_of(divisor) == 0 ? infinity : shifted;
    return saturate<uint8_t>(round_shift(halves + twice_zero_out_, 1));
  }
#ifdef __AVX512VBMI__
  // The same in lanes of 16 bits.
  u8x64 wide(u8x64 a, u8x64 b) const {
    auto const below = b < uint8_t(zero_b_);
    entries const positive = by_byte_->dividend.at(a), negative = by_byte_->negative.at(a),
                  divisor = by_byte_->divisor.at(b);
    entries const dividend = {below ? negative.low : positive.low, below ? negative.high : positive.high,
                              below ? negative.shift : positive.shift};
    u8x64 const up = divisor.shift - dividend.shift;
    return pack_codes(quotients(zip_low(dividend.low, dividend.high), zip_low(divisor.low, divisor.high),
                                zip_low(u8x64{}, up)),
                      quotients(zip_high(dividend.low, dividend.high), zip_high(divisor.low, divisor.high),
                                zip_high(u8x64{}, up)));
  }
#endif

 private:
  // An entry of the tables is one word, so that one gather fetches it: a mantissa and the shift that
  // normalized it.
  static int pack(int mantissa, int shift) { return mantissa * 256 + std::clamp(shift, -63, 63) + 64; }
  static int mantissa_of(int entry) { return entry >> 8; }
  static int shift_of(int entry) { return (entry & 255) - 64; }

  static int room(int x) { return __builtin_clrsb(x) - 16; }  // the shift that makes it 15 bits long
  static int scaled(int x, int mantissa) {
    return pack(round_shift(x * (1 << room(x)) * mantissa, 15), room(x));
  }
  static int reciprocal(int x, int exponent) {
    if (x == 0) return pack(0, room(x) + exponent);
    int const normal = x << room(x), point = normal / 512, beyond = normal % 512;
    int const slope = (1 << 25) / (point * (point + 1));
    return pack((1 << 19) / point - round_shift(slope * beyond, 15), room(x) + exponent);
  }

  int zero_b_, twice_zero_out_;
  int dividend_[512], divisor_[256];  // the second half is for divisors below zero

#ifdef __AVX512VBMI__
  // Where tables fit into registers, each byte of the entries has its own.
  struct entries {
    u8x64 low, high, shift;
  };
  struct table {
    tabulated low, high, shift;
    explicit table(int const* of)
        : low([=](uint8_t code) { return uint8_t(mantissa_of(of[code])); }),
          high([=](uint8_t code) { return uint8_t(mantissa_of(of[code]) >> 8); }),
          shift([=](uint8_t code) { return uint8_t(shift_of(of[code])); }) {}
    entries at(u8x64 codes) const { return {low.wide(codes), high.wide(codes), shift.wide(codes)}; }
  };
  struct tables {
    table dividend, negative, divisor;
    tables(int const* dividends, int const* divisors)
        : dividend(dividends), negative(dividends + 256), divisor(divisors) {}
  };
  std::optional<tables> by_byte_;

  // `shifts` are the upper bytes of their lanes.
  vec<int16_t> quotients(u8x64 dividends, u8x64 divisors, u8x64 shifts) const {
    using words = vec<int16_t>;
    words const up = words(shifts) >> 8, quotient = mul_fractions(words(dividends), words(divisors));
    words const left = up < 0 ? words{} : up > 15 ? words{} + 15 : up;
    words const smaller = quotient >> (up > 0 ? words{} : up < -15 ? words{} + 15 : -up);
    words const shifted = smaller << left, infinity = (words(dividends) >> 15) ^ INT16_MAX;
    auto const is_infinite = (words(divisors) == 0) | ((shifted >> left) != smaller);
    words const halves = up < -15 ? words{} : is_infinite ? infinity : shifted;
    words const offset = words{} + int16_t(twice_zero_out_ + 1);
    return words(_mm512_adds_epi16(__m512i(halves), __m512i(offset))) >> 1;  // far from all codes if cut off
  }
#endif
};

// gain * sqrt(code - zero_in) + zero_out, to the nearest code, ties up. What lies below zero_in counts as
// that.
struct sqrt_u16 {
  float gain;
  int zero_in, zero_out;

  uint16_t operator()(uint16_t code) const {
    constexpr float most = UINT16_MAX;
    float const above = greater_of(float(code) - float(zero_in), 0.0f);
    float const root = gain * std::sqrt(above) + float(zero_out);
    return uint16_t(int(root > 0 ? lesser_of(root, most) + 0.5f : 0.5f));
  }
};

// The smaller and the larger of two real numbers. Beside a NaN it is the other one, and -0 lies below +0. Of
// equal numbers only the zeros differ in their bits, and those of -0 are the smaller integer. With || or &&
// there would be a branch.
inline bool is_below(float a, float b) {
  return (a < b) | ((a == b) & (std::bit_cast<int32_t>(a) < std::bit_cast<int32_t>(b)));
}
inline float minimum_of(float a, float b) { return is_below(a, b) | (b != b) ? a : b; }
inline float maximum_of(float a, float b) { return is_below(b, a) | (b != b) ? a : b; }
// The same in each lane; but of a signalling NaN, which no op makes, comes a quiet one.
inline vec<float> maximum_of(vec<float> a, vec<float> b) {
#ifdef __AVX512DQ__
  constexpr int larger_with_its_sign = 5;
  return vec<float>(_mm512_range_ps(__m512(a), __m512(b), larger_with_its_sign));
#else
  auto const is_lower = vec<int32_t>(a) < vec<int32_t>(b);  // as for the zeros
  return (a < b) | ((a == b) & is_lower) | (a != a) ? b : a;
#endif
}

// Between 8 and 16 bits, with the same codes or 256 steps for one.
inline constexpr auto convert_same_quant_h = [](uint8_t code) -> uint16_t { return code; };
inline constexpr auto convert_same_quant_b = [](uint16_t code) { return saturate<uint8_t>(code); };
inline constexpr auto convert_256_h = [](uint8_t code) -> uint16_t { return code << 8; };
inline constexpr auto convert_256_b = [](uint16_t code) { return saturate<uint8_t>((code + 128) >> 8); };

}  // namespace kernels
