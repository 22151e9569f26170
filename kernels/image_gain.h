// Scales an image by planes of gains, which are coarser than it: the end of the image network.
//
// All sizes are fixed, and no buffer needs an alignment. An image is a luma plane of 1296 rows and, behind
// it, 648 rows of chroma pairs, each of 2432 bytes. Gains have 16 bits, of which 14 are a fraction: 16384
// leaves a byte as it is.
#pragma once
#include <cstddef>
#include <cstdint>

namespace kernels {

constexpr uint32_t image_row = 2432, luma_rows = 1296, chroma_rows = 648;
constexpr size_t luma_bytes = size_t(luma_rows) * image_row,
                 image_bytes = luma_bytes + chroma_rows * image_row;

constexpr uint32_t gain_rows = 164, gain_row = 292;  // of a plane, whose first and last column are its border
constexpr size_t gain_plane_bytes = gain_rows * gain_row * 2;
constexpr uint32_t gain_table_row = gain_row - 2;
constexpr size_t gain_tables_bytes = 2 * gain_rows * gain_table_row * 2;  // both

using gain_t [[gnu::aligned(1), gnu::may_alias]] = uint16_t;

// Brings each gain g of `plane` nearer to 1, by a factor from each of two tables: 1 + (g - 1) * factor /
// 65536. The first table changes the plane itself, the second one fills `second`; their borders stay.
void modulate_gains(gain_t* plane, gain_t* second, gain_t const* tables);

// Which bytes of an image lie between the same four gains. Those are 8 neighbours in a row, always.
struct gain_pattern {
  size_t start;       // in the image
  uint32_t rows;      // of this part of the image
  uint32_t width;     // bytes of a row that are written
  uint32_t per_gain;  // rows from one row of gains to the next
  uint32_t together;  // neighbours that get the same gain
  int16_t center;     // the code that no gain changes
  uint16_t least;     // smaller gains count as this one
};
constexpr gain_pattern luma = {0, luma_rows, image_row - 4, 8, 1, 0, 0},
                       chroma = {luma_bytes, chroma_rows, image_row, 4, 2, 128, 16384};

// Scales the image rows between the gain rows `first` and `last`; there are 163 such steps. `to` and `from`
// are whole images.
template <gain_pattern P>  // luma or chroma
void apply_gains(uint8_t* to, uint8_t const* from, gain_t const* plane, uint32_t first, uint32_t last);

}  // namespace kernels
