// Between four gains, that of a byte is interpolated first along the row and then across. A row of the plane
// is spread to the width of the image once, for all image rows between it and its neighbours; each byte then
// costs three multiplications in lanes of 16 bits.
#include "kernels/image_gain.h"

#include <algorithm>
#include <array>
#include <utility>

#include "kernels/dot.h"

namespace kernels {

void modulate_gains(gain_t* plane, gain_t* second, gain_t const* tables) {
  constexpr uint32_t one = 16384, all = 65536;
  gain_t const *a = tables, *b = tables + gain_rows * gain_table_row;
  for (uint32_t row = 0; row < gain_rows; ++row, a += gain_table_row, b += gain_table_row) {
    gain_t *const p = plane + row * gain_row + 1, *const q = second + row * gain_row + 1;
    for (uint32_t i = 0; i < gain_table_row; ++i) {
      uint32_t const gain = p[i];
      q[i] = (gain * b[i] + one * (all - b[i])) >> 16;
      p[i] = (gain * a[i] + one * (all - a[i])) >> 16;
    }
  }
}

namespace {

using u16x32 = uint16_t __attribute__((vector_size(64)));

// What lies between a and b: a + (b - a) * part / 16, to the nearest. Their difference may need 17 bits, so
// it is kept in two pieces.
struct Between {
  i16x32 a, difference, rest;

  Between() = default;
  Between(i16x32 a, i16x32 b) : a(a), difference((b >> 4) - (a >> 4)), rest((b & 15) - (a & 15)) {}
  i16x32 at(i16x32 part) const {
    return i16x32(u16x32(a) + u16x32(difference) * u16x32(part) + u16x32((rest * part + 8) >> 4));
  }
};

constexpr uint32_t chunk = 64, chunks = image_row / chunk;  // bytes of an image row that are done at once
constexpr uint32_t per_gain = 8;                            // bytes from one gain to the next
constexpr int two = 32768;                                  // as a gain

// Something for each byte of a chunk: for the even ones, and for the odd ones.
template <class T> using Pair = std::array<T, 2>;

// A row of the plane, spread to the bytes of an image row. From here on gains are less 2, which fits signed
// lanes.
class Line {
 public:
  Line(gain_t const* plane, uint32_t row) {
    // The last columns lie behind the row, in the next one; behind the plane, its last gain goes on.
    uint32_t const first = row * gain_row + 1, there = std::min<uint32_t>(gain_rows * gain_row - first, room);
    std::memcpy(gains_, plane + first, there * sizeof(gain_t));
    std::fill(gains_ + there, gains_ + room, gains_[there - 1]);
  }
  Between operator[](uint32_t i) const {
    // The first gain belongs to the byte in the middle of its 8.
    constexpr i16x32 left = {0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4,
                             4, 4, 5, 5, 5, 5, 6, 6, 6, 6, 7, 7, 7, 7, 8, 8};
    i16x32 const gains = load<i16x32>(gains_ + i * chunk / per_gain) - int16_t(two);
    return {__builtin_shuffle(gains, left), __builtin_shuffle(gains, left + 1)};
  }

 private:
  static constexpr uint32_t room = image_row / per_gain + 32;
  uint16_t gains_[room];
};

// How far each byte is from the gain on its left, in 16ths.
Pair<i16x32> parts_of(gain_pattern const& pattern) {
  Pair<i16x32> parts;
  for (uint32_t i = 0; i < chunk; ++i)
    parts[i % 2][i / 2] = ((i + per_gain / 2) % per_gain / pattern.together * 2 + 1) * pattern.together;
  return parts;
}

// code * gain, around the code that stays.
u16x32 scaled(u16x32 code, i16x32 gain, i16x32 center) {
  i16x32 const twice = (i16x32(code) - center) * 2, x = center + twice + mul_fractions(twice, gain);
  i16x32 const positive = x > 0 ? x : i16x32{};
  return u16x32(positive <= 255 ? positive : i16x32{} + 255);
}

}  // namespace

void apply_gains(gain_pattern const& pattern, uint8_t* to, uint8_t const* from, gain_t const* plane,
                 uint32_t first, uint32_t last) {
  Pair<i16x32> const parts = parts_of(pattern);
  i16x32 const center = i16x32{} + pattern.center;
  i16x32 const least = i16x32{} + int16_t(pattern.least - two);

  std::array<Pair<i16x32>, chunks> above;
  std::array<Pair<Between>, chunks> between;
  for (uint32_t row = first; row <= last; ++row) {
    Line const line(plane, row);
    for (uint32_t i = 0; i < chunks; ++i)
      for (int odd = 0; odd < 2; ++odd) {
        i16x32 const below = line[i].at(parts[odd]);
        between[i][odd] = Between(std::exchange(above[i][odd], below), below);
      }
    if (row == first) continue;
    for (uint32_t k = 0; k < pattern.per_gain; ++k) {
      uint32_t const y = (row - 1) * pattern.per_gain + k - pattern.per_gain / 2;
      if (y >= pattern.rows) continue;
      int16_t const below = (2 * k + 1) * per_gain / pattern.per_gain;
      i16x32 const part = i16x32{} + below;
      size_t const start = pattern.start + size_t(y) * image_row;
      auto const one_chunk = [&](uint32_t i, size_t bytes) {
        auto const half = [&](int odd, u16x32 codes) {
          i16x32 const gain = between[i][odd].at(part);
          return scaled(codes, gain > least ? gain : least, center);
        };
        u16x32 const codes = load<u16x32>(from + start + i * chunk);
        u16x32 const out = half(0, codes & 255) | half(1, codes >> 8) << 8;
        std::memcpy(to + start + i * chunk, &out, bytes);
      };
      for (uint32_t i = 0; i < chunks - 1; ++i) one_chunk(i, chunk);
      one_chunk(chunks - 1, pattern.width - (chunks - 1) * chunk);
    }
  }
}

}  // namespace kernels
