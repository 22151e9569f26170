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
    i16x32 const gains = i16x32(load<u16x32>(gains_ + i * chunk / per_gain) - uint16_t(two));
    return {__builtin_shuffle(gains, left), __builtin_shuffle(gains, left + 1)};
  }

 private:
  static constexpr uint32_t room = image_row / per_gain + 32;
  uint16_t gains_[room];
};

// code * gain, around the code that stays.
u16x32 scaled(u16x32 code, i16x32 gain, int16_t center) {
  i16x32 const twice = (i16x32(code) - center) * 2, x = center + twice + mul_fractions(twice, gain);
  i16x32 const positive = x > 0 ? x : i16x32{};
  return u16x32(positive <= 255 ? positive : i16x32{} + 255);
}

}  // namespace

template <gain_pattern P>
void apply_gains(uint8_t* to, uint8_t const* from, gain_t const* plane, uint32_t first, uint32_t last) {
  constexpr int kinds = 2 / P.together;  // of gains in a chunk: for even and odd bytes, or one for both
  i16x32 parts[2];                       // how far each byte is from the gain on its left, in 16ths
  for (uint32_t i = 0; i < chunk; ++i)
    parts[i % 2][i / 2] = ((i + per_gain / 2) % per_gain / P.together * 2 + 1) * P.together;
  constexpr int16_t least = P.least - two;

  std::array<std::array<i16x32, kinds>, chunks> above;
  std::array<std::array<Between, kinds>, chunks> between;
  for (uint32_t row = first; row <= last; ++row) {
    Line const line(plane, row);
    for (uint32_t i = 0; i < chunks; ++i)
      for (int k = 0; k < kinds; ++k) {
        i16x32 const below = line[i].at(parts[k]);
        between[i][k] = Between(std::exchange(above[i][k], below), below);
      }
    if (row == first) continue;
    for (uint32_t step = 0; step < P.per_gain; ++step) {
      uint32_t const y = (row - 1) * P.per_gain + step - P.per_gain / 2;
      if (y >= P.rows) continue;
      int16_t const below = (2 * step + 1) * per_gain / P.per_gain;
      i16x32 const part = i16x32{} + below;
      size_t const start = P.start + size_t(y) * image_row;
      auto const one_chunk = [&](uint32_t i, size_t bytes) {
        auto const gain = [&](int k) {
          i16x32 const g = between[i][k].at(part);
          return g > least ? g : i16x32{} + least;
        };
        u16x32 const codes = load<u16x32>(from + start + i * chunk);
        u16x32 const even = scaled(codes & 255, gain(0), P.center);
        u16x32 const odd = scaled(codes >> 8, gain(kinds - 1), P.center), out = even | odd << 8;
        std::memcpy(to + start + i * chunk, &out, bytes);
      };
      for (uint32_t i = 0; i < chunks - 1; ++i) one_chunk(i, chunk);
      one_chunk(chunks - 1, P.width - (chunks - 1) * chunk);
    }
  }
}

template void apply_gains<luma>(uint8_t*, uint8_t const*, gain_t const*, uint32_t, uint32_t);
template void apply_gains<chroma>(uint8_t*, uint8_t const*, gain_t const*, uint32_t, uint32_t);

}  // namespace kernels
