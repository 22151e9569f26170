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
constexpr size_t luma_bytes = size_t(luma_rows) * image_row;
constexpr size_t image_bytes = luma_bytes + chroma_rows * image_row;

constexpr uint32_t gain_rows = 164, gain_row = 292;  // of a plane, whose first and last column are its border
constexpr size_t gain_plane_bytes = gain_rows * gain_row * 2;
constexpr uint32_t gain_table_row = gain_row - 2;
constexpr size_t gain_tables_bytes = 2 * gain_rows * gain_table_row * 2;  // both

using gain_t [[gnu::aligned(1), gnu::may_alias]] = uint16_t;

// Brings each gain g of `plane` nearer to 1, by a factor from each of two tables: 1 + (g - 1) * factor /
// 65536. The first table changes the plane itself, the second one fills `second`; their borders stay.
void modulate_gains(gain_t* plane, gain_t* second, gain_t const* tables);

// What one pass over an image reads and writes. `source` and `result` are whole images.
struct gain_planes {
  uint8_t const* source;
  gain_t const* gains;  // a plane
  uint8_t* result;
};

// Each scales one half of the rows, and writes nothing else; so the halves may be done at the same time.
//
// Luma has a gain for every 8 x 8 bytes, and the last 4 bytes of each row are not written. Chroma has one for
// every 4 x 4 pairs; its distance from 128 is scaled, and never by less than 1.
void zel_gain_apply_luma_top(gain_planes const&);       // rows 0 to 651
void zel_gain_apply_luma_bottom(gain_planes const&);    // the others
void zel_gain_apply_chroma_top(gain_planes const&);     // rows 0 to 325
void zel_gain_apply_chroma_bottom(gain_planes const&);  // the others

}  // namespace kernels
