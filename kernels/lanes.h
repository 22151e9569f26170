// What happens to one element, and the loop that does it to many.
//
// A lane is a small function object from elements to an element. It is the definition of an operation; `run`
// makes it fast. A lane on bytes may add `wide`, for 64 of them at once. The number rules come first.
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

template <class T, class I> T saturate(I x) {
  using limits = std::numeric_limits<T>;
  return T(std::clamp<I>(x, limits::min(), limits::max()));
}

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

// A positive factor in fixed point: mantissa * 2^(exponent - 15), the mantissa of 15 bits.
struct fixed {
  int mantissa, exponent;
};
inline fixed fixed_of(float x) {
  uint32_t const bits = std::bit_cast<uint32_t>(x) + 0x100;
  return {int((bits >> 9 & 0x3FFF) | 0x4000), int(bits >> 23 & 255) - 126};
}

// How the vector unit scales a sum: up by `left`, times the mantissa, down by `right`. A small factor gains
// accuracy from a larger `left`; `most_left` and `threshold` say how far the sum leaves room for it.
struct scaling {
  int multiplier, left, right;
  scaling(float factor, int most_left, int threshold) {
    auto const [mantissa, exponent] = fixed_of(factor);
    multiplier = mantissa;
    left = exponent >= 0 ? std::min(exponent, 31) : std::clamp(exponent + 126 - threshold, 0, most_left);
    right = std::clamp(left - exponent, 0, 62);
  }
  int64_t operator()(int64_t x) const { return round_shift(before_shift(x), right); }
  int64_t before_shift(int64_t x) const {
    int64_t const most = (int64_t(1) << 46) >> left;  // far beyond any element
    return ((std::clamp(x, -most, most) << left) * multiplier + (1 << 14)) >> 15;
  }
};

// out[i] = f(in[i]...) for n elements. `out` may be one of the inputs, but must not overlap them otherwise.
template <class F, class Out, class... In> void run(F const f, size_t n, Out* out, In const*... in) {
  size_t i = 0;
  if constexpr (requires(u8x64 v) { f.wide((void(in), v)...); }) {
    auto const load = [](auto const* p) {
      u8x64 v;
      return std::memcpy(&v, p, 64), v;
    };
#pragma GCC unroll 4
    for (; i + 64 <= n; i += 64) {
      u8x64 const v = f.wide(load(in + i)...);
      std::memcpy(out + i, &v, 64);
    }
  }
#pragma GCC ivdep
  for (size_t j = i; j < n; ++j) out[j] = f(in[j]...);
}

// Any function of one byte, as a table.
struct tabulated {
  union {
    uint8_t at[256];
    u8x64 part[4];
  };
  explicit tabulated(auto f) {
    for (int code = 0; code < 256; ++code) at[code] = f(uint8_t(code));
  }
  uint8_t operator()(uint8_t code) const { return at[code]; }
  u8x64 wide(u8x64 code) const {
    return code < 128 ? __builtin_shuffle(part[0], part[1], code) : __builtin_shuffle(part[2], part[3], code);
  }
};

}  // namespace kernels
