// Products of codes that stand for fractions, as lanes: a signed code is (code - 128) / 128, an unsigned one
// code / 256. A result is unsigned if both factors are.
#pragma once
#include <type_traits>

#include "kernels/blocks.h"
#include "kernels/dot.h"
#include "kernels/lanes.h"

namespace kernels {

template <bool signed_a, bool signed_b> struct QsMult {
  static constexpr bool is_signed = signed_a || signed_b;
  static constexpr int bits = signed_a && signed_b ? 7 : 8;
  using wider = std::conditional_t<is_signed, int16_t, uint16_t>;
  using codes = vec<uint8_t>;

  static wider product(uint8_t a, uint8_t b) { return wider((a - zero<signed_a>)*(b - zero<signed_b>)); }
  static uint8_t code(wider product) {
    return saturate<uint8_t, wider>(wider((product + (1 << (bits - 1))) >> bits) + zero<is_signed>);
  }
  uint8_t operator()(uint8_t a, uint8_t b) const { return code(product(a, b)); }

  // The even and the odd bytes, each in the lanes of 16 bits that they share.
  codes wide(codes a, codes b) const {
    auto const of_upper_bytes = [](vec<int16_t> x, vec<int16_t> y) {
      vec<int16_t> const rounded =
          mul_fractions(upper_byte<signed_a>(x), upper_byte<signed_b>(y) << (15 - bits));
      vec<int16_t> const largest = vec<int16_t>{} + INT8_MAX;  // only -1 times -1 is beyond its range
      return signed_a && signed_b ? (rounded < largest ? rounded : largest) : rounded;
    };
    vec<int16_t> const x = vec<int16_t>(a ^ zero<signed_a>), y = vec<int16_t>(b ^ zero<signed_b>);
    return codes((of_upper_bytes(x << 8, y << 8) & 255) | of_upper_bytes(x, y) << 8) ^ zero<is_signed>;
  }

 private:
  template <bool has_sign> static constexpr uint8_t zero = has_sign ? 128 : 0;
  template <bool has_sign> static vec<int16_t> upper_byte(vec<int16_t> x) {
    return has_sign ? x >> 8 : vec<int16_t>(vec<uint16_t>(x) >> 8);
  }
};

// Neighbouring channels of plain 8-bit croutons as one element, the even one in its low byte. The first
// channel must be an even one; an odd depth takes in a channel of padding.
inline view channel_pairs(view v) {
  v.order.bytes *= 2;
  v.order.bits[3] -= 1;
  for (int i = 1; i < 3; ++i) v.order.step[i] /= 2;
  v.first[3] /= 2;
  v.size[3] = (v.size[3] + 1) / 2;
  return v;
}

// For `channel_pairs`: the even channel becomes the sum of both products, the odd one its own.
template <bool signed_a, bool signed_b> struct QsMultAdd_2 {
  using one = QsMult<signed_a, signed_b>;
  uint16_t operator()(uint16_t a, uint16_t b) const {
    int const even = one::product(uint8_t(a), uint8_t(b)), odd = one::product(a >> 8, b >> 8);
    return one::code(saturate<typename one::wider>(even + odd)) | one::code(odd) << 8;
  }
};

// The same of a signed a and an unsigned b, added to c.
struct QsMultAdd_2_tnt {
  uint16_t operator()(uint16_t a, uint16_t b, uint16_t c) const {
    uint16_t const sum = QsMultAdd_2<true, false>()(a, b);
    int const even = (c & 255) + (sum & 255) - 128, odd = (c >> 8) + (sum >> 8) - 128;
    return saturate<uint8_t>(even) | saturate<uint8_t>(odd) << 8;
  }
};

}  // namespace kernels
