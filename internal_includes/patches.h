// Images in pieces that fit into a buffer.
#pragma once
#include <algorithm>

#include "kernels/blocks.h"

// f(start, size) for parts of at most so many pixels, which make up a tensor of this size: whole rows, where
// they fit. Each part has all channels.
template <class F> void each_patch(kernels::coords size, uint32_t pixels, F f) {
  auto const [images, rows, columns, depth] = size;
  uint32_t const across = std::clamp(columns, 1u, pixels), down = pixels / across;
  for (uint32_t image = 0; image < images; ++image)
    for (uint32_t h = 0; h < rows; h += down)
      for (uint32_t w = 0; w < columns; w += across)
        f(kernels::coords{image, h, w, 0},
          kernels::coords{1, std::min(down, rows - h), std::min(across, columns - w), depth});
}
