// Sums of products of floats, the core of convolutions in real numbers: a tile of neighbouring pixels by some
// output channels stays in registers while the weights stream by.
#pragma once
#include <cstddef>

#include "kernels/vectors.h"

namespace kernels {

// Steps count in floats.
struct float_tile {
  static constexpr uint32_t most_outputs = 2 * per_register<float>, most_pixels = (registers - 4) / 2;

  uint32_t pixels = 0, outputs = 0;
  bool depthwise = false;  // whether output i sees the input that lies i further on, and no other

  // What the sums begin with: the same for all pixels, or one row for each.
  float const* start = nullptr;
  ptrdiff_t next_start = 0;

  // Each pixel sees `inputs` neighbours in each row and column of the filter.
  uint32_t rows = 0, columns = 0, inputs = 0;
  struct {
    float const* first;
    ptrdiff_t next_pixel, row, column;
  } image = {};
  struct {
    float const* first;
    ptrdiff_t row, column, input;
    ptrdiff_t ahead = 0;  // how far from there those lie that are needed next: the cache gets them meanwhile
  } weights = {};

  // What becomes of the sums: they are multiplied by a factor for each output, if there are any; and then at
  // least 0, and at most that.
  float const* scale = nullptr;
  bool rectified = false;
  float most = 0;

  // Each product and each sum rounds on its own, in the order of filter row, filter column, input.
  void compute(float* to, ptrdiff_t next_pixel) const;
};

}  // namespace kernels
