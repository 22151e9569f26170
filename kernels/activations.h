// Functions of single elements, as lanes for `each` and `run`; parameters of one channel each are operands:
//
//   each(out, table_lookup(table), in);
//   each(out, batchnorm_w1<uint8_t>(scale), in, weights, biases);
//
// Parameters may come from a file: any value is safe, one out of its range gives codes without meaning. But
// an operand that lacks channels is repeated, not refused: check first that it has the depth of the image.
#pragma once
#include <array>

#include "kernels/lanes.h"

namespace kernels {

// Where a stored table of 256 codes keeps the entry of a code.
constexpr uint8_t lut_index(uint8_t code) { return (code & 128) | (code << 1 & 126) | (code >> 6 & 1); }

// The lane that looks codes up in a stored table. The entries are put in the order of their codes first, by
// looking up their places.
inline tabulated table_lookup(uint8_t const* stored) {
  static constexpr auto places = [] {
    std::array<uint8_t, 256> of_code;
    for (int code = 0; code < 256; ++code) of_code[code] = lut_index(code);
    return of_code;
  }();
  uint8_t entries[256];
  run(tabulated([=](uint8_t place) { return stored[place]; }), 256, entries, places.data());
  return tabulated([&](uint8_t code) { return entries[code]; });
}

// Codes above zero_in are scaled by the multiplier `above` / 2^31 * 2^above_shift, those below also by their
// channel's slope. The fields are stored in this order: don't change it.
struct prelu_u8 {
  int32_t above, below, above_shift, below_shift, zero_in, zero_out, zero_slope;

  uint8_t operator()(uint8_t x, uint8_t slope) const {
    int const d = x - uint8_t(zero_in), sloped = d * by_sign(d, slope - uint8_t(zero_slope), 1);
    // After 14 places up, all but 0 saturates anyway.
    int const shift = by_sign(d, std::clamp(below_shift, -31, 14), std::clamp(above_shift, -31, 14));
    int const up = greater_of(shift, 0), shifted = sloped >> (up - shift) << up;
    int const scaled = int((int64_t(shifted) * by_sign(d, below, above) + (1 << 30)) >> 31);
    return saturate<uint8_t>(scaled + uint8_t(zero_out));
  }

  // d < 0 ? negative : otherwise. A branch would be slower.
  static int by_sign(int d, int negative, int otherwise) {
    return otherwise ^ ((otherwise ^ negative) & d >> 31);
  }
};

// The low half of `scales` is the factor of codes above zero_in, the high half that of codes below, which is
// signed and counts downwards; both are over 2^shift.
struct prelu_u16 {
  int32_t shift;
  uint16_t zero_in, zero_out;

  uint16_t operator()(uint16_t x, uint32_t scales) const {
    constexpr uint32_t largest_product = 65535 << 15;  // gives the largest code, as more would
    int const by = std::clamp(shift, 0, 15);
    uint16_t const larger = greater_of(x, zero_in), above = larger - zero_in, below = larger - x;  // one is 0
    int const product =
        int(lesser_of(above * (scales & 0xFFFF), largest_product)) + below * (int32_t(scales) >> 16);
    int const steps = (product + (1 << by >> 1)) >> by;
    return uint16_t(lesser_of(greater_of(steps, -zero_out), 65535 - zero_out) + zero_out);
  }
};

// The same as prelu_u8 for 16 bits, with a slope for each element. The fields are stored in this order: don't
// change it.
struct prelu_u16_each {
  int32_t above, below, above_shift, unused = 0, zero_in, zero_out, zero_slope;
  // The product of a code and its slope takes 33 bits. Moved by `centre` it has 32, from which `start` brings
  // it back; so `below` counts in eighths of a code, of which `end` is the zero.
  int32_t start, end;

  prelu_u16_each() = default;
  prelu_u16_each(int32_t m_above, int32_t m_below, int32_t shift, int32_t in, int32_t out, int32_t slope)
      : above(m_above), below(m_below), above_shift(shift), zero_in(in), zero_out(out), zero_slope(slope) {
    int32_t const centre = 32768 - in - (2 * in - 65535) * (slope - 32768);
    start = int32_t(uint32_t(centre) + uint32_t(slope) * uint32_t(in));
    end = int32_t(8 * uint32_t(out) - uint32_t(times(centre, below)));
  }
  uint16_t operator()(uint16_t x, uint16_t slope) const {
    uint32_t const zero = uint16_t(zero_in), zeros = uint16_t(zero_slope);
    int32_t const product = int32_t(x * uint32_t(slope) + uint32_t(start) - (x * zeros + slope * zero));
    int64_t const eighths = times(product, below) + end;
    int const d = greater_of(int(x) - int(zero), 0), shift = std::clamp(above_shift, 0, 15);
    int64_t const up = times(d << shift, above) + uint16_t(zero_out);
    int64_t const code = x >= zero ? up : (eighths + 4) >> 3;
    return uint16_t(lesser_of(greater_of(code, int64_t(0)), int64_t(65535)));
  }

 private:
  static int64_t times(int32_t x, int32_t factor) { return (int64_t(x) * factor + (1 << 30)) >> 31; }
};

// (x * weight + bias) * scale. Where weights are stored twice for each channel, every second will do:
// range(weights, 3, 0, depth, 2).
template <class T> class batchnorm_w1 {
 public:
  explicit batchnorm_w1(scaling const& scale)
      : factor_(std::min<int64_t>(int64_t(scale.multiplier) << scale.left, INT32_MAX)),
        shift_(std::min(scale.right, 46) + 15),
        start_((1 << 14) + (scale.right ? int64_t(1) << (shift_ - 1) : 0)) {}

  T operator()(T x, int16_t weight, int32_t bias) const {
    int32_t const sum = uint32_t(x * weight) + uint32_t(bias);
    return saturate<T>((int64_t(sum) * factor_ + start_) >> shift_);
  }

 private:
  int32_t factor_;
  int shift_;
  int64_t start_;  // rounds, first to the units of `factor_`
};

}  // namespace kernels
