// Which input pixels a filter covers, read from the words that describe the convolution.
#pragma once
#include "kernels/kro_layout_words.h"

namespace kernels {

struct Place {
  uint32_t entry;  // table entry, among those of an input slice, that holds its pixels
  uint32_t y, x;   // input row and column under it, for the first output pixel
};
struct Tap : Place {
  uint32_t quads;  // groups of four channels that count, of the 8 in an input slice
};

struct Footprint {
  Tap taps[1024];  // in the order of their weights; a dilated filter has up to 31 x 32
  uint32_t count = 0;
  uint32_t entries = 1;  // table entries per input slice
  uint32_t quads;        // groups of four channels in the last input slice
  bool own_slice;        // 32 output channels see only the input slice of the same index

  // Adds rows x columns taps: row by row, and in each row from the last column back to the first.
  void add(Place const& last, uint32_t rows, uint32_t columns) {
    for (uint32_t r = 0; r < rows; ++r)
      for (uint32_t c = 0; c < columns; ++c) taps[count++] = {{last.entry, last.y + r, last.x - c}, 8};
  }
};

// One reader for each way in which the words are built. `rows` is the height of the filter.
Footprint single_tap(layout const& blocks, kro_layout_words const& words);
Footprint stride1(layout const& blocks, kro_layout_words const& words, bool two_parts = false);
Footprint wide_stride1(kro_layout_words const& words, uint32_t rows);
Footprint stride2(layout const& blocks, kro_layout_words const& words);
Footprint wide_stride2(kro_layout_words const& words, uint32_t rows);
Footprint dilated(layout const& blocks, kro_layout_words const& words, block_view const& in,
                  dil_tap_table const& taps);

}  // namespace kernels
