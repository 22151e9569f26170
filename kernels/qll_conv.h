// A 3 x 3 convolution of one image network: 32 channels to four numbers of 16 bits, which have scales of
// their own above and below 0. Weights, biases and scales are given for each of 32 neighbouring pixels.
#pragma once
#include <cstdint>

namespace kernels {

constexpr uint32_t qll_pixels = 32;                     // of a row, that are done at once
constexpr uint32_t qll_weight_bytes = 9 * 8 * 3 * 128;  // [tap][4 channels][result] of 32 pixels
constexpr uint32_t qll_results = 4 * qll_pixels;        // biases; pairs of scales; numbers

struct qll_parameters {
  int8_t const* weights;
  int32_t const* bias;     // [result][pixel]; the fourth result is nothing but its bias
  uint16_t const* scales;  // pairs for sums above 0 and, signed, below
};

// `pixels` are the three rows under the filter, each from the pixel before the first to that behind the last.
void qll_conv(uint8_t const* const (&pixels)[3][qll_pixels + 2], int16_t* out, qll_parameters const&);

}  // namespace kernels

extern "C" {
#pragma GCC visibility push(default)
// `rows` has six block rows for each row of the filter: those of the 32 pixels, the one before, the one
// behind.
void QLL_conv_ZEL(void const* const* rows, void* out, void const* weights, void const* bias,
                  void const* scales);
#pragma GCC visibility pop
}
