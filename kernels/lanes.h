// What happens to one element, and the loop that does it to many.
//
// A lane is a small function object from elements to an element. It is the definition of an operation; `run`
// makes it fast. A lane on bytes may add `wide`, for a register full of them. The number rules come first.
#pragma once
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <limits>

#include "kernels/vectors.h"

namespace kernels {

// To the nearest integer, ties to even; beyond the range, its end; a NaN gives -1, or all ones.
inline int32_t to_int(float x) {
  constexpr float low = -0x1p31f, high = 0x1p31f - 128;  // the ends of what fits
  int32_t const nearest = int32_t(std::nearbyint(x > low ? (x < high ? x : high) : low));
  return x != x ? -1 : x > high ? std::numeric_limits<int32_t>::max() : nearest;
}
inline uint32_t to_uint(float x) {
  return x != x || x >= 0x1p32f ? ~0u : x <= 0 ? 0 : uint32_t(std::nearbyint(x));
}

// The nearest value that a T holds.
template <class T, class I> T saturate(I x) {
  using limits = std::numeric_limits<T>;
  return T(std::clamp<I>(x, limits::min(), limits::max()));
}

// For lanes. What std::min and std::max do, the compiler takes for a branch, and may then work out both sides
// of all that follows.
template <class T> constexpr T lesser_of(T a, T b) { return a < b ? a : b; }
template <class T> constexpr T greater_of(T a, T b) { return a > b ? a : b; }

// x / 2^s to the nearest integer, ties up.
template <class I> I round_shift(I x, int s) { return s > 0 ? (x + (I(1) << (s - 1))) >> s : x; }

// The codes of a quantized tensor: real = scale * (code - offset).
struct encoding {
  float scale = 1;
  int32_t offset = 0;
  float steps_per_unit = 1 / scale;
  template <class T> float decode(T code) const {  // any offset will do
    if constexpr (sizeof(T) == 4) return scale * (float(code) - float(offset));
    return scale * float(int32_t(uint32_t(code) - uint32_t(offset)));
  }
  template <class T> T encode(float real) const {
    float const code = real * steps_per_unit + float(offset);
    if constexpr (sizeof(T) == 4) return to_int(code);
    // Cut off before it becomes an integer, which takes fewer steps than after it.
    constexpr float low = std::numeric_limits<T>::min(), high = std::numeric_limits<T>::max();
    float const inside = code > low ? (code < high ? code : high) : low;
    return T(low < 0 && code != code ? -1 : int32_t(std::nearbyint(inside)));
  }
  bool operator==(encoding const&) const = default;
};

// The least e with |x| < 2^e; -126 for 0, 129 for what is not finite.
inline int exponent_of(float x) { return int(std::bit_cast<uint32_t>(x) >> 23 & 255) - 126; }

// A positive factor in fixed point: mantissa * 2^(exponent - 15), the mantissa of 15 bits.
struct fixed {
  int mantissa, exponent;
};
inline fixed fixed_of(float x) {
  constexpr uint32_t dropped = 23 - 14, leading_one = 1 << 14;  // of the fraction of a float, 14 bits stay
  uint32_t const bits = std::bit_cast<uint32_t>(x) + (1 << (dropped - 1));  // rounds, also into the exponent
  return {int(bits >> dropped & (leading_one - 1)) | int(leading_one), int(bits >> 23 & 255) - 126};
}

// The same with all its digits: fraction * 2^(up - 31). Only a factor above 1 is shifted up, by `most_up` at
// most.
struct long_fixed {
  int up;
  int32_t fraction;
};
inline long_fixed long_fixed_of(float x, int most_up = 128) {
  int const up = x > 1 ? std::min(exponent_of(x), most_up) : 0;
  return {up, to_int(std::round(std::ldexp(x, 31 - up)))};
}

// How the vector unit scales a sum: up by `left`, times the mantissa, down by `right`. A small factor gains
// accuracy from a larger `left`, as far as the sum leaves room for it: so what it is the sum of counts.
class scaling {
 public:
  int multiplier, left, right;

  // Of one code.
  static scaling of_code(float factor) { return {factor, 6, 119}; }
  // Of a code times a weight, with a bias.
  template <class Code> static scaling of_product(float factor) {
    return {factor, sizeof(Code) == 1 ? 5 : 3, 95};
  }
  // Of n codes.
  template <class Code> static scaling of_sum(float factor, uint32_t n) {
    return {factor, std::countl_zero(n) - (sizeof(Code) == 1 ? 9 : 17), 95};
  }
  // The same for the kernels of certain windows: 2 x 2 and 3 x 3, 5 x 5, and those that lie side by side.
  static scaling of_small_window(float factor) { return {factor, 3, 119}; }
  static scaling of_5x5_window(float factor) { return {factor, 2, 119}; }
  static scaling of_adjoining_windows(float factor, uint32_t n) {
    return {factor, std::countl_zero(n) - 9, 111};
  }

  int64_t operator()(int64_t x) const { return round_shift(before_shift(x), right); }
  int64_t before_shift(int64_t x) const {
    int64_t const most = (int64_t(1) << 46) >> left;  // far beyond any element
    return ((std::clamp(x, -most, most) << left) * multiplier + (1 << 14)) >> 15;
  }

 private:
  // `threshold` is the exponent, as a float stores it, up to which nothing is gained. Large sums leave less
  // than no room.
  scaling(float factor, int most_left, int threshold) {
    auto const [mantissa, exponent] = fixed_of(factor);
    multiplier = mantissa;
    left = exponent >= 0 ? std::min(exponent, 31)
                         : std::clamp(exponent + 126 - threshold, 0, std::max(most_left, 0));
    right = std::clamp(left - exponent, 0, 62);
  }
};

// out[i] = f(in[i]...) for n elements. `out` may be one of the inputs, but must not overlap them otherwise.
template <class F, class Out, class... In> void run(F const& f, size_t n, Out* out, In const*... in) {
  std::decay_t<F> const lane = f;  // no store can change a copy, so its parameters stay in registers
  using codes = vec<uint8_t>;
  if constexpr (requires { f.wide(load<codes>(in)...); }) {
    size_t const whole = n - n % sizeof(codes);
#pragma GCC unroll 4
    for (size_t i = 0; i < whole; i += sizeof(codes)) store(out + i, lane.wide(load<codes>(in + i)...));
    for (size_t i = whole; i < n; ++i) out[i] = f(in[i]...);
  } else {
#pragma GCC ivdep
    for (size_t i = 0; i < n; ++i) out[i] = lane(in[i]...);
  }
}

// Any function of one byte, as a table. Where the machine has a shuffle that picks from two registers of 64
// bytes by the low 7 bits of a code, four of them hold it.
class tabulated {
 public:
  explicit tabulated(auto f) {
    uint8_t entries[256];
    for (int code = 0; code < 256; ++code) entries[code] = f(uint8_t(code));
    std::memcpy(quarters_, entries, sizeof quarters_);
  }

  uint8_t operator()(uint8_t code) const { return reinterpret_cast<uint8_t const*>(quarters_)[code]; }
#ifdef __AVX512VBMI__
  u8x64 wide(u8x64 codes) const {
    u8x64 const low = __builtin_shuffle(quarters_[0], quarters_[1], codes);
    u8x64 const high = __builtin_shuffle(quarters_[2], quarters_[3], codes);
    return codes < 128 ? low : high;
  }
#endif

 private:
  u8x64 quarters_[4];
};

}  // namespace kernels
