/*
 * Names element types and does arithmetic on 16-bit floats. Sums and products are worked out on
 * the operands widened to float, which holds every half exactly. A product is then packed by
 * Float16::make from its sign, exponent and integer digits, while a sum goes through the ordinary
 * conversion. Addition and multiplication return a NaN operand with its bits unchanged.
 */
#include "include/dtype.h"

#include <cmath>
#include <iterator>

char const* DType_name(DType t) {
  static constexpr char const* names[] = {"UNKNOWN", "QUint8", "QUInt16", "QInt16", "Float32",
                                          "Int32",   "QInt32", "QInt8",   "Float16"};
  if (t == DType::Multi) return "Multi";
  return uint32_t(t) < std::size(names) ? names[uint32_t(t)] : "Bad_DType";
}

// The value packed is mantissa * 2^(exponent - 10): make(0, 0, 0x400) gives 0x3800 + 0x400 =
// 0x3C00, which is 1. A mantissa of 0 skips the first two branches and gives a signed zero.
Float16 Float16::make(int sign, int exponent, int mantissa) {
  uint32_t const m = mantissa;
  int const top = std::bit_width(m) - 1, extra = top - 10;
  uint32_t bits = 0;
  if (m != 0 && exponent + extra > 15)
    bits = 0x7C00;
  else if (m != 0 && exponent + extra > -15) {
    // Ties go to the even neighbour: with one extra digit, 2049 becomes 1024 and 2051 becomes
    // 1026.
    uint32_t const half = extra > 0 ? (1u << (extra - 1)) - 1 + (m >> extra & 1) : 0;
    uint32_t const digits = extra > 0 ? (m + half) >> extra : m << -extra;
    bits = ((exponent + extra + 14) << 10) + digits;  // the top digit, and a carry, count up the exponent
  } else if (exponent + 14 >= 0)
    bits = m << (exponent + 14);
  else if (exponent + 14 > -32)
    bits = m >> -(exponent + 14);
  return from_bits(sign << 15 | bits);
}

Float16 Float16::from_float_alt(float x) {
  float const magnitude = std::fabs(x);
  if (magnitude < 65520) return Float16(x);
  uint16_t const sign = x < 0 ? 0x8000 : 0;
  // NaN fails every comparison, so it lands here together with values that are too large.
  if (!(magnitude <= 131008)) return from_bits(sign | 0x7FFF);
  uint32_t digits = uint32_t((magnitude + 32) * 0.015625f);
  // A tie was rounded up to an odd number: 65568 gives 1025 and goes back to 1024.
  if (digits % 2 == 1 && float(digits * 64) == magnitude + 32) --digits;
  return from_bits(sign | 0x7C00 | digits);
}

namespace {

bool is_nan(Float16 x) { return (x.bits & 0x7FFF) > 0x7C00; }
int exponent(float x) { return int(std::bit_cast<uint32_t>(x) >> 23 & 255) - 127; }
int mantissa(float x) { return int(std::bit_cast<uint32_t>(x) >> 13 & 0x3FF) | 0x400; }

}  // namespace

Float16 operator-(Float16 x) { return Float16::from_bits(x.bits ^ 0x8000); }
Float16 operator-(Float16 a, Float16 b) { return a + -b; }

Float16 operator+(Float16 a, Float16 b) {
  float const x(a), y(b);
  if (is_nan(a) || y == 0) return x == 0 ? b : a;
  if (is_nan(b) || x == 0) return b;
  int const distance = exponent(x) - exponent(y);
  // Up to a distance of 11 the digits of both operands, with a carry, span at most 23 bits and fit
  // the 24 of a float.
  if (std::abs(distance) > 11) return distance > 0 ? a : b;
  return Float16(x + y);  // the sum is exact
}

Float16 operator*(Float16 a, Float16 b) {
  if (is_nan(a)) return a;
  if (is_nan(b)) return b;
  float const x(a), y(b), product = x * y;
  // Zero, infinity and NaN have no digits that mantissa() could extract.
  if (product == 0 || !std::isfinite(product)) return Float16(product);
  // Rounded twice where the product has one digit more.
  int const p = mantissa(x) * mantissa(y);
  return Float16::make(product < 0, exponent(x) + exponent(y), (p + 511 + (p >> 10 & 1)) >> 10);
}
