// What the elements of a tensor are.
#pragma once
#include <cstdint>

#include "kernels/half.h"

// Persisted, don't change: the codes, and the place and name of the type.
enum class DType : uint32_t {
  UNKNOWN,
  QUint8,
  QUInt16,
  QInt16,
  Float32,
  Int32,
  QInt32,
  QInt8,
  Float16,
  None = 254,  // of a node without output
  Multi = 255  // of one with several
};

// "Bad_DType" for an unknown code.
char const* DType_name(DType);

// Bits 0 to 7: bytes of an element; 0x100: has a scale and an offset; 0x200: floating point; 0x400: signed.
constexpr uint32_t DType_info(DType t) {
  constexpr uint32_t info[] = {0, 0x101, 0x102, 0x502, 0x604, 0x404, 0x504, 0x501, 0x202};
  return uint32_t(t) < 9 ? info[uint32_t(t)] : 0;
}
constexpr uint32_t element_size(DType t) { return DType_info(t) & 255; }
constexpr bool is_quantized(DType t) { return DType_info(t) & 0x100; }

// The codes that a quantized type has.
struct CodeRange {
  int64_t least, most;
};
constexpr CodeRange codes_of(DType t) {
  int64_t const n = int64_t(1) << 8 * element_size(t), least = DType_info(t) & 0x400 ? -n / 2 : 0;
  return {least, least + n - 1};
}

// A half-precision number, with the arithmetic of the processor: results below the normal range are cut off,
// not rounded.
struct Float16 {
  uint16_t bits = 0;

  Float16() = default;
  explicit Float16(float x) : bits(kernels::float_to_half(x)) {}  // too large a number becomes infinite
  explicit operator float() const { return kernels::half_to_float(bits); }
  static Float16 from_bits(uint32_t b) {
    Float16 x;
    x.bits = uint16_t(b);
    return x;
  }

  // +-mantissa * 2^(exponent - 10).
  static Float16 make(int sign, int exponent, int mantissa);
  // Too large a number becomes the largest finite one: how a tensor's elements are written.
  static Float16 saturated(float x) { return from_bits(kernels::float_to_half_saturated(x)); }
  // The largest exponent taken as an ordinary one: no infinities and no NaNs, up to 131008.
  float to_float_alt() const { return kernels::half_to_float(bits, true); }
  static Float16 from_float_alt(float);

  friend Float16 operator-(Float16);
  friend Float16 operator+(Float16, Float16);
  friend Float16 operator-(Float16, Float16);
  friend Float16 operator*(Float16, Float16);
};
