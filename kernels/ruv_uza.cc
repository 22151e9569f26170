/*
 * Computes statistics of feature maps in 8-bit codes, scales features by them, and spreads
 * channels over larger maps. `channel_statistics` writes a row of eight pixels that `attend` reads
 * back, so the two must agree on its arrangement, and the statistics must be complete before
 * features are scaled. The functions on views do the arithmetic; the exported kernels at the end
 * wrap block pointers as views of fixed shapes and call them.
 */
#include "kernels/ruv_uza.h"

#include <algorithm>

#include "kernels/pixel_maps.h"

namespace kernels {

void largest_and_mean(view const& out, view const& in) {
  map_pixels(
      out,
      [](uint8_t* to, uint8_t const* x) {
        uint8_t most = 0;
        // Starting at half of 32 makes the shift by 5 round to the nearest. The sum is at most 32
        // * 255 + 16 = 8176, which gives 255.
        uint32_t sum = 16;
        for (int c = 0; c < 32; ++c) most = std::max(most, x[c]), sum += x[c];
        for (int c = 0; c < 32; c += 2) to[c] = most, to[c + 1] = uint8_t(sum >> 5);
      },
      in);
}

void channel_statistics(view const& out, view const& in, map_region const& region) {
  uint8_t most[32] = {};
  int32_t sum[32] = {};
  // The ranges begin at 0, so their coordinates hold for `in` itself; pixels outside the region
  // would distort both statistics.
  each_pixel(range(range(in, 1, 0, region.rows), 2, 0, region.columns), [&](coords c) {
    uint8_t const* const x = pixel<tall_8>(in, c);
    for (int i = 0; i < 32; ++i) most[i] = std::max(most[i], x[i]), sum[i] += x[i];
  });
  // Four copies of each statistic let `attend` choose by column modulo 4. The mean of 285 pixels
  // of code 100 is (28500 * 230 + 32768) >> 16 = 100. Both reciprocals are rounded up, yet pixels
  // that are all 255 still give 255, so the cast cuts nothing off.
  for (uint32_t column = 0; column < 8; ++column) {
    uint8_t* const to = pixel<tall_8>(out, {0, 0, column, 0});
    for (int i = 0; i < 32; ++i)
      to[i] = column < 4 ? most[i] : uint8_t((sum[i] * region.reciprocal + 32768) >> 16);
  }
}

namespace {

// out = f(in, largest + mean) for each channel. The statistics repeat after four columns.
template <class F> void attend(view const& out, view const& in, view const& statistics, F f) {
  uint8_t const *largest[4], *mean[4];
  for (uint32_t i = 0; i < 4; ++i) {
    largest[i] = pixel<tall_8>(statistics, {0, 0, i, 0});
    mean[i] = pixel<tall_8>(statistics, {0, 0, i + 4, 0});
  }
  each_pixel(out, [&](coords c) {
    uint8_t* const to = pixel<tall_8>(out, c);
    uint8_t const* const x = pixel<tall_8>(in, c);
    uint8_t const *const l = largest[c[2] % 4], *const m = mean[c[2] % 4];
    // The sum of two codes reaches 510, so it is passed on as an int and `f` has to limit it.
    for (int i = 0; i < 32; ++i) to[i] = f(x[i], l[i] + m[i]);
  });
}

}  // namespace

// Two codes around 128 add up to one around 256; taking off 128 brings it back. 200 + 150 becomes
// 222, while 250 + 200 stops at 255.
void attend_signed(view const& out, view const& in, view const& statistics) {
  attend(out, in, statistics, [](uint8_t x, int32_t attention) {
    return uint8_t(product_around_128(x, saturate<uint8_t>(attention - 128)));
  });
}
// An attention of 255 or more counts as 255/256, so it still lowers large codes a little: 200
// becomes (51000 + 128) >> 8 = 199.
void attend_unsigned(view const& out, view const& in, view const& statistics) {
  attend(out, in, statistics,
         [](uint8_t x, int32_t attention) { return uint8_t((x * std::min(attention, 255) + 128) >> 8); });
}

void gain_and_offset(view const& out, view const& in, view const& gains) {
  map_pixels(
      out,
      [](uint8_t* to, uint8_t const* x, uint8_t const* gain) {
        for (int c = 0; c < 32; c += 2) {
          // Product and offset are both around 128, so one 128 comes off. Odd channels of `x` are
          // not used, as the gains image has offsets there.
          to[c] = saturate<uint8_t>(gain[c + 1] + product_around_128(x[c], gain[c]) - 128);
          to[c + 1] = 0;
        }
      },
      in, gains);
}

// The offsets of the last five channels lie in the next pixel of four. No network reads these channels.
void five_gains_and_offsets(view const& out, view const& in, view const& gains) {
  constexpr int apart = 5;
  each_pixel(out, [&](coords c) {
    uint8_t* const to = pixel<tall_8>(out, c);
    uint8_t const *const x = pixel<tall_8>(in, c), *const gain = pixel<tall_8>(gains, c);
    coords next = c;
    // The next pixel goes round in fours: column 3 turns back to 0, column 4 goes on to 5. The
    // minimum keeps it inside when the last four columns are incomplete.
    next[2] = c[2] % 4 == 3 ? c[2] - 3 : std::min(c[2] + 1, gains.size[2] - 1);
    uint8_t const* const beyond = pixel<tall_8>(gains, next);
    for (int i = 0; i < 32; ++i) {
      // Channel 0 takes its offset from channel 5 and channel 26 from 31; channel 27 is the first
      // to need the next pixel, at its channel 0.
      int32_t const offset = i + apart < 32 ? gain[i + apart] : beyond[i + apart - 32];
      to[i] = saturate<uint8_t>(offset + product_around_128(x[i], gain[i]) - 128);
    }
  });
}

void upsize(view const& out, view const& in) {
  constexpr int channels = 8;
  each_pixel(out, [&](coords c) {
    uint8_t* const to = pixel<tall_8>(out, c);
    uint8_t const* const x = pixel<tall_8>(in, {c[0], c[1] / 2, c[2] / 2, 0});
    // Each quarter of the input's channels belongs to one of the 2 x 2 pixels, row first: output
    // pixel (5, 2) takes channels 16 to 23 of input pixel (2, 1). The other 24 channels become 0.
    std::fill_n(std::copy_n(x + channels * (c[1] % 2 * 2 + c[2] % 2), channels, to), 32 - channels, 0);
  });
}

namespace {

// Statistics are half a block row.
struct Statistics {
  // Serves as a table of one entry for the view below. A temporary is enough in the calls here,
  // since it lives until the whole call expression ends.
  void* block;
  view const at = row_of_blocks(&block, 1);
};
// Rows and columns are padded to whole blocks, while `size` keeps the real extent: 15 x 19 pixels
// lie in 16 x 24, so the table has 2 rows of 3 entries.
view grid_of_blocks(void* const* table, coords size) {
  return blocked(table, tall_8, size, {1, (size[1] + 7) & ~7u, (size[2] + 7) & ~7u, 32});
}

}  // namespace

}  // namespace kernels

using namespace kernels;

void RuvUza_Space_zel(void* const* in, void* const* out, uint32_t blocks) {
  largest_and_mean(row_of_blocks(out, blocks), row_of_blocks(in, blocks));
}
void RuvUza_Depth_zel(void* const* in, void* statistics) {
  channel_statistics(Statistics{statistics}.at, grid_of_blocks(in, {1, 15, 19, 32}), ruv_uza_region);
}
void RuvUzaV_Depth_zel(void* const* in, void* statistics) {
  // The region takes only the first 12 of the 16 columns in these two blocks.
  channel_statistics(Statistics{statistics}.at, row_of_blocks(in, 2), ruv_uza_v_region);
}
void RuvUza_Attetion_Merge_zel(void* const* in, void* statistics, void* const* out) {
  attend_signed(row_of_blocks(out, 3), row_of_blocks(in, 3), Statistics{statistics}.at);
}
void RuvUzaV_Attetion_Merge_zel(void* const* in, void* statistics, void* const* out) {
  // The output view has 6 rows, though its blocks have 8.
  attend_unsigned(grid_of_blocks(out, {1, 6, 16, 32}), row_of_blocks(in, 2), Statistics{statistics}.at);
}
void RuvUza_LastNode_zel(void* in, void* gains, void* out) {
  // The parameters' own addresses act as tables of one block.
  gain_and_offset(row_of_blocks(&out, 1), row_of_blocks(&in, 1), row_of_blocks(&gains, 1));
}
void RuvUza_LastNode_5_zel(void* in, void* gains, void* out) {
  five_gains_and_offsets(row_of_blocks(&out, 1), row_of_blocks(&in, 1), row_of_blocks(&gains, 1));
}
void RuvUza_Upsize_zel(void* const* in, void* const* out, uint32_t blocks) {
  // 16 x 16 pixels fill four blocks, so each input block advances the output table by four
  // entries.
  for (uint32_t i = 0; i < blocks; ++i)
    upsize(grid_of_blocks(out + 4 * i, {1, 16, 16, 32}), row_of_blocks(in + i, 1));
}
