// Each row is laid out anew, four channels of one pixel after the same four of its neighbour. A vector then
// holds 16 pixels, and its weights are stored in just that order.
#include "kernels/qll_conv.h"

#include <algorithm>

#include "kernels/dot.h"

namespace kernels {

namespace {

// `scale` counts in 65536ths.
int64_t scaled(int64_t x, int64_t scale) { return (x * scale) >> 16; }

// Two shifts of 16 divide by 2^32 in all: x = 2^20 with a scale of 32768 becomes 524288, then 8.
int16_t result_of(int32_t sum, int32_t bias, uint16_t const* scales) {
  int64_t const x = std::clamp<int64_t>(int64_t(sum) + bias, INT32_MIN, INT32_MAX);
  // The first scale is read as unsigned, the second as signed, so 0xFFFF is -1 here and turns a
  // negative sum positive.
  int64_t const v = x > 0 ? scaled(x, scales[0]) : scaled(x, int16_t(scales[1]));
  return int16_t(std::clamp<int64_t>((v + 32768) >> 16, -512, 511));
}

}  // namespace

void qll_conv(uint8_t const* const (&pixels)[3][qll_pixels + 2], int16_t* out, qll_parameters const& p) {
  constexpr int quads = 8, vectors = qll_pixels / 16;
  // The two extra pixels let the last load, at 2 + 16, end exactly at the array's end.
  uint32_t channels[3][quads][qll_pixels + 2];
  for (int row = 0; row < 3; ++row)
    for (uint32_t x = 0; x < qll_pixels + 2; ++x)
      for (int q = 0; q < quads; ++q) std::memcpy(&channels[row][q][x], pixels[row][x] + 4 * q, 4);

  i32x16 sums[3][vectors] = {};
  int8_t const* weights = p.weights;
  // The weights are read straight through, so the nesting of these loops is their storage order:
  // row, column, quad, result, vector.
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column)
      for (int q = 0; q < quads; ++q)
        for (auto& result : sums)
          for (int v = 0; v < vectors; ++v, weights += sizeof(i8x64))
            result[v] =
                dot4(result[v], load<u8x64>(&channels[row][q][column + 16 * v]), load<i8x64>(weights));

  for (uint32_t i = 0; i < qll_pixels; ++i)
    for (uint32_t o = 0; o < 4; ++o) {
      // Biases and scales go result by result, the output pixel by pixel: for pixel 5, result 2,
      // `at` is 69, the scales are 138 and 139, and the number goes to out[22].
      uint32_t const at = o * qll_pixels + i;
      out[4 * i + o] = result_of(o < 3 ? sums[o][i / 16][i % 16] : 0, p.bias[at], p.scales + 2 * at);
    }
}

}  // namespace kernels

using namespace kernels;

void QLL_conv_ZEL(void const* const* rows, void* out, void const* weights, void const* bias,
                  void const* scales) {
  constexpr uint32_t pixel_bytes = 32, before = 4, behind = 5;  // of the six block rows
  uint8_t const* pixels[3][qll_pixels + 2];
  for (uint32_t row = 0; row < 3; ++row) {
    auto const pixel = [&](uint32_t block, uint32_t column) {
      return static_cast<uint8_t const*>(rows[6 * row + block]) + column * pixel_bytes;
    };
    pixels[row][0] = pixel(before, 7);
    // Blocks 0 to 3 hold eight pixels each: pixel 13 is column 5 of block 1, 160 bytes in.
    for (uint32_t x = 0; x < qll_pixels; ++x) pixels[row][x + 1] = pixel(x / 8, x % 8);
    pixels[row][qll_pixels + 1] = pixel(behind, 0);
  }
  qll_conv(pixels, static_cast<int16_t*>(out),
           {static_cast<int8_t const*>(weights), static_cast<int32_t const*>(bias),
            static_cast<uint16_t const*>(scales)});
}
