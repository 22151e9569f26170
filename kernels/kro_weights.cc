/*
 * Reorders dense weights into pieces of 128 bytes, scaling them to signed ones if scales are
 * given, and separately finds the extremes of byte columns. Both weight functions feed one
 * Converter and differ only in the order in which they name the taps. Its running tap count
 * decides where each lands, so every tap must be added once, in the order of the stream.
 */
#include "kernels/kro_weights.h"

#include <algorithm>

#include "kernels/lanes.h"

namespace kernels {
namespace {

class Converter {
 public:
  Converter(void* out, dense_weights const& in, bool packed, int32_t const* scales)
      : out_(static_cast<char*>(out)), in_(in), packed_(packed), scales_(scales) {}

  // Converts every `step`th row and column: rows from the first on, `columns` columns from the last one back.
  void add(uint32_t first_row, uint32_t last_column, uint32_t columns, uint32_t step) {
    for (uint32_t row = first_row; row < in_.height; row += step)
      for (uint32_t i = 0; i < columns; ++i) add_tap(row, last_column - i * step);
  }

 private:
  void add_tap(uint32_t row, uint32_t column) {
    size_t const taps = size_t(in_.height) * in_.width;  // a quad is four input channels
    size_t const quads = packed_ ? (in_.in_depth + 3) / 4 : (in_.in_depth + 31) / 32 * 8;
    size_t const together = packed_ ? quads : 8;  // quads of a tap that follow each other
    size_t const pixel = row * size_t(in_.width) + column;
    for (size_t q = 0; q < quads; ++q)
      for (size_t o = 0; o < in_.out_depth; o += 32) {
        // Counted in pieces of 128 bytes. Unpacked, with 40 input channels (16 quads) and 9 taps,
        // o = 32 and q = 9 give (16 + 8) * 9 = 216; tap 2 then lands at 216 + 2 * 8 + 1 = 233.
        size_t const slice_start = (o / 32 * quads + q / together * together) * taps;
        convert(out_ + (slice_start + tap_ * together + q % together) * 128, pixel, q * 4, o);
      }
    ++tap_;
  }

  // Four input channels by 32 output channels.
  void convert(char* out, size_t pixel, size_t in_channel, size_t out_channel) const {
    uint32_t four[32] = {};
    for (size_t i = 0; i < 4; ++i) {
      uint8_t codes[32];
      read(codes, pixel, in_channel + i, out_channel);
      if (scales_)
        for (int c = 0; c < 32; ++c) codes[c] = scaled(codes[c] - in_.zero, scales_[out_channel + c]);
      for (int c = 0; c < 32; ++c) four[c] |= uint32_t(codes[c]) << 8 * i;
    }
    std::memcpy(out, four, 128);
  }

  void read(uint8_t (&codes)[32], size_t pixel, size_t in_channel, size_t out_channel) const {
    // Channels beyond either depth keep this code, which scaling turns into 0 whatever their scale
    // is.
    std::memset(codes, in_.zero, 32);
    if (in_channel >= in_.in_depth) return;
    uint8_t const* const from = in_.codes + (pixel * in_.in_depth + in_channel) * in_.out_depth + out_channel;
    if (out_channel + 32 <= in_.out_depth)
      std::memcpy(codes, from, 32);
    else
      std::memcpy(codes, from, in_.out_depth - out_channel);
  }

  static int8_t scaled(int32_t weight, int32_t scale) {
    // The product still fits 32 bits: 255 * 2^23 is below 2^31. Even a weight of 1 gives 128 here,
    // which saturates to 127.
    int32_t const most = 1 << 23;  // makes every weight but 0 an extreme one
    return saturate<int8_t>(round_shift(weight * std::clamp(scale, -most, most) >> 15, 1));
  }

  char* out_;
  dense_weights in_;
  bool packed_;
  int32_t const* scales_;
  size_t tap_ = 0;  // how many have been converted
};

}  // namespace

void run_block_convert_rows(void* out, dense_weights const& in, bool packed, int32_t const* scales,
                            uint32_t part_width) {
  Converter converter(out, in, packed, scales);
  for (uint32_t left = in.width; left > 0;) {
    uint32_t const columns = part_width ? std::min(left, part_width) : left;
    // Width 5 with parts of 4 gives columns 4 to 1 for all rows, then column 0.
    converter.add(0, left - 1, columns, 1);
    left -= columns;
  }
}

void run_block_convert_rows_2way(void* out, dense_weights const& in, bool packed, int32_t const* scales) {
  Converter converter(out, in, packed, scales);
  // Width 5 gives columns 4, 2, 0, then 3, 1. At width 1 the odd start below wraps, but its count
  // of 0 keeps it unused.
  uint32_t const even_columns = (in.width + 1) / 2, odd_columns = in.width / 2;
  for (uint32_t first_row : {0, 1}) {
    converter.add(first_row, 2 * even_columns - 2, even_columns, 2);
    converter.add(first_row, 2 * odd_columns - 1, odd_columns, 2);
  }
}

void zel_rows_minmax_u8(uint8_t* out, uint8_t const* first, uint32_t width, uint32_t rows, ptrdiff_t stride) {
  for (uint32_t column = 0; column < width; column += sizeof(u8x64)) {
    size_t const bytes = std::min<size_t>(width - column, sizeof(u8x64));
    // Any first row replaces these; without rows they are stored as they are.
    u8x64 least = u8x64{} + 255, most = {};
    for (uint32_t r = 0; r < rows; ++r) {
      u8x64 const row = load_first<u8x64>(first + r * stride + column, bytes);
      least = row < least ? row : least;
      most = row > most ? row : most;
    }
    store_first(out + column, bytes, least);
    store_first(out + 128 + column, bytes, most);
  }
}

}  // namespace kernels
