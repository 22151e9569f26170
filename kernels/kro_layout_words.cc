// Both directions stand side by side: first the builders that callers use, then the readers of the kernels.
#include "kernels/kro_layout_words.h"

#include <algorithm>

#include "kernels/kro_footprint.h"

namespace kernels {
namespace {

uint32_t rows_of(layout const& l) { return 1u << l.bits[1]; }
uint32_t columns_of(layout const& l) { return 1u << l.bits[2]; }

// A pixel's byte offset in its block, whose rows and columns count around; and back.
uint32_t offset(layout const& l, uint32_t row, uint32_t column) {
  return l.bytes * l.at({0, row % rows_of(l), column % columns_of(l), 0});
}
uint32_t offset_of_channel(layout const& l, uint32_t channel) { return l.bytes * l.at({0, 0, 0, channel}); }
uint32_t row_at(layout const& l, uint32_t offset) { return offset / l.bytes / l.step[1] % rows_of(l); }
uint32_t column_at(layout const& l, uint32_t offset) {
  uint32_t const element = offset / l.bytes % l.step[1], mixed = l.mixed_cols;
  return element / (l.step[2] * mixed) * mixed + element % mixed;
}

// The taps of a dilated filter tell rows in shorter units.
uint32_t row_shift(layout const& l) { return l.bytes == 1 ? 5 : 8; }

// Groups of four input channels, with a weight of 128 bytes for every tap.
uint32_t quads_of(kro_filter const& f) { return f.depth > 31 ? 8 : (f.depth + 3) / 4; }

// The output's start word tells `last`, the input column under the first output pixel and a row's last tap.
void set_output(kro_layout_words& words, kro_filter const& f, uint32_t last) {
  words.out_start = offset(f.blocks, 0, -last);
  words.out_range = offset(f.blocks, rows_of(f.blocks) - 1, 0);
}

// The last row of a block, and the last channel that is used.
uint32_t range(kro_filter const& f, uint32_t quads) {
  return offset(f.blocks, rows_of(f.blocks) - 1, 0) | offset_of_channel(f.blocks, quads * 4 - 1);
}

// The last byte of the pixel in the last row and column of a part, which may have none of either.
uint32_t end(kro_filter const& f, uint32_t rows, uint32_t columns) {
  return offset(f.blocks, rows - 1, columns - 1) + f.blocks.bytes - 1;
}
uint32_t length(kro_filter const& f, uint32_t rows, uint32_t columns) {
  return rows * columns * quads_of(f) * 128 - 1;
}

}  // namespace

void kro_act_layout_words(kro_layout_words& words, kro_filter const& f) {
  uint32_t const quads = (f.depth + 31) / 4 % 8 + 1;  // of the last slice
  set_output(words, f, f.front_columns);
  words.start0 = end(f, f.front_rows + 1, 1);
  words.range0 = range(f, quads);
  words.length0 = quads * 128 - 1;
  words.flags = f.flags;
}

void kro_act_layout_words_general(kro_layout_words& words, kro_filter const& f) {
  uint32_t const columns = f.blocks.bytes == 2 ? std::min(f.width, 4u) : f.width, others = f.width - columns;
  uint32_t const first = f.front_rows % rows_of(f.blocks), above = first ? rows_of(f.blocks) - first : 0;
  set_output(words, f, f.front_columns + f.width - 1);
  words.start0 = end(f, f.height - above, columns);
  words.range0 = range(f, quads_of(f));
  words.length0 = length(f, f.height - above, columns);
  if (others) {
    words.start2 = end(f, f.height - above, others);
    words.length2 = length(f, f.height - above, others);
  }
  words.flags = f.flags;
  if (!first) return;
  words.flags |= kro_inside_block;
  words.start1 = end(f, first + 1, columns);
  words.range1 = words.range0;
  words.length1 = length(f, above, columns);
  if (others) {
    words.start3 = end(f, first + 1, others);
    words.length3 = length(f, above, others);
  }
}

void kro_act_layout_words_pair(kro_layout_words& words, kro_filter const& f) {
  set_output(words, f, f.front_columns + f.width - 1);
  words.start0 = end(f, f.front_rows + 1, f.width);
  words.range0 = range(f, quads_of(f));
  words.length0 = length(f, 1, f.width);
  words.flags = f.flags;
}

void kro_act_layout_words_s2(kro_layout_words& words, kro_filter const& f) {
  uint32_t const rows[] = {(f.height + 1) / 2, f.height / 2}, columns[] = {(f.width + 1) / 2, f.width / 2};
  set_output(words, f, (f.width - 1) / 2);
  words.start0 = end(f, rows[0], columns[0]);
  words.start1 = end(f, rows[0], columns[1]);
  words.start2 = end(f, rows[1], columns[0]);
  words.start3 = end(f, rows[1], columns[1]);
  words.range0 = words.range1 = range(f, quads_of(f));
  words.length0 = length(f, rows[0], columns[0]);
  words.length1 = length(f, rows[0], columns[1]);
  words.length2 = length(f, rows[1], columns[0]);
  words.length3 = length(f, rows[1], columns[1]);
  words.flags = f.flags;
}

void kro_act_layout_words_b(kro_layout_words& words, kro_filter const& f) {
  set_output(words, f, (f.width - 1) / 2);
  words.start0 = end(f, 1, (f.width + 1) / 2);
  words.start1 = end(f, 1, f.width / 2);
  words.range0 = words.range1 = range(f, quads_of(f));
  words.length0 = length(f, 1, (f.width + 1) / 2);
  words.length1 = length(f, 1, f.width / 2);
  words.flags = f.flags;
}

void kro_weight_layout_words(kro_layout_words& words, dil_tap_table& table, kro_filter const& f,
                             block_view const& in, uint32_t row_dilation, uint32_t column_dilation) {
  layout const& l = f.blocks;
  uint32_t const front_y = f.front_rows % rows_of(l), front_x = f.front_columns % columns_of(l);
  uint32_t largest = 0;  // of the taps' columns in their blocks
  for (uint32_t i = 0; i < f.width; ++i)
    largest = std::max(largest, (front_x + i * column_dilation) % columns_of(l));

  table.columns = f.width;
  table.rows = f.height;
  // With 8 bits a column tells only the bits in which its place differs from the one before.
  for (uint32_t i = 0, before = 0; i < f.width; ++i) {
    uint32_t const x = front_x + (f.width - 1 - i) * column_dilation, place = offset(l, 0, largest - x);
    table.taps[i] = {x / columns_of(l) * in.depth_blocks, l.bytes == 1 ? place ^ before : place};
    before = place;
  }
  for (uint32_t i = 0; i < f.height; ++i) {
    uint32_t const y = front_y + i * row_dilation;
    table.taps[f.width + i] = {y / rows_of(l) * in.row_blocks, offset(l, y, 0) >> row_shift(l)};
  }

  set_output(words, f, largest);
  words.start0 = 0;
  words.range0 = range(f, quads_of(f));
  words.length0 = length(f, f.height, f.width);
  words.flags = f.flags;
}

// ---- Reading ----

namespace {

Footprint common(layout const& l, kro_layout_words const& words) {
  Footprint f;
  f.quads = words.range0 / offset_of_channel(l, 4) % 8 + 1;
  f.own_slice = words.flags & kro_own_slice;
  return f;
}

// The input column under the last of a row of taps. The first of them lies in the first block.
uint32_t last_column(layout const& l, kro_layout_words const& words, uint32_t columns) {
  return (1 - columns - column_at(l, words.out_start)) % columns_of(l) + columns - 1;
}

uint32_t taps_in(Footprint const& f, uint32_t length) { return (length + 1) / (f.quads * 128); }

// With stride 2 the even and the odd rows and columns of the input are images of their own, one after the
// other in the depth. A filter of one column needs no odd columns, unless it has only one row too.
void add_phases(Footprint& f, uint32_t rows, uint32_t columns) {
  uint32_t const by_rows = rows > 1 ? 2 : 1, by_columns = columns > 1 || rows == 1 ? 2 : 1;
  f.entries = by_rows * by_columns;
  for (uint32_t i = 0; i < f.entries; ++i) {
    uint32_t const odd_row = i / by_columns, odd_column = i % by_columns;
    f.add({i, 0, (columns - 1) / 2}, (rows + 1 - odd_row) / 2, (columns + 1 - odd_column) / 2);
  }
}

}  // namespace

Footprint single_tap(layout const& l, kro_layout_words const& words) {
  Footprint f = common(l, words);
  f.add({0, row_at(l, words.start0), last_column(l, words, 1)}, 1, 1);
  return f;
}

Footprint stride1(layout const& l, kro_layout_words const& words, bool two_parts) {
  Footprint f = common(l, words);
  bool const inside = words.flags & kro_inside_block;
  uint32_t const columns = column_at(l, words.start0) + 1;
  uint32_t const others = two_parts ? column_at(l, words.start2) + 1 : 0;
  // Where the filter ends in the first block, the first length wraps below 0. Together they are still right.
  uint32_t const length = words.length0 + (inside ? words.length1 + 1 : 0);
  uint32_t const rows = taps_in(f, length) / columns, first = inside ? row_at(l, words.start1) : 0;
  uint32_t const last = last_column(l, words, columns + others);
  f.add({0, first, last}, rows, columns);
  f.add({0, first, last - columns}, rows, others);
  return f;
}

Footprint wide_stride1(kro_layout_words const& words, uint32_t rows) {
  Footprint f = common(wide_8, words);
  uint32_t const columns = column_at(wide_8, words.start0) + 1;
  f.add({0, row_at(wide_8, words.start0), last_column(wide_8, words, columns)}, rows, columns);
  return f;
}

Footprint stride2(layout const& l, kro_layout_words const& words) {
  Footprint f = common(l, words);
  // Only the rows can be read from a start: with 16 bits the columns count around after four.
  uint32_t const even_rows = row_at(l, words.start0) + 1;
  uint32_t const columns = (taps_in(f, words.length0) + taps_in(f, words.length1)) / even_rows;
  uint32_t const odd_rows = taps_in(f, words.length2) / ((columns + 1) / 2);
  add_phases(f, even_rows + odd_rows, columns);
  return f;
}

Footprint wide_stride2(kro_layout_words const& words, uint32_t rows) {
  Footprint f = common(wide_8, words);
  add_phases(f, rows, taps_in(f, words.length0) + taps_in(f, words.length1));
  return f;
}

Footprint dilated(layout const& l, kro_layout_words const& words, block_view const& in,
                  dil_tap_table const& table) {
  Footprint f = common(l, words);
  uint32_t const largest = -column_at(l, words.out_start);
  uint32_t x[dil_tap_table::most], place = 0;
  for (uint32_t i = 0; i < table.columns; ++i) {
    auto const& tap = table.taps[i];
    place = l.bytes == 1 ? place ^ tap.place : tap.place;
    x[i] = tap.entry / in.depth_blocks * columns_of(l) + (largest - column_at(l, place)) % columns_of(l);
  }
  for (uint32_t i = 0; i < table.rows; ++i) {
    auto const& tap = table.taps[table.columns + i];
    uint32_t const y = tap.entry / in.row_blocks * rows_of(l) + row_at(l, tap.place << row_shift(l));
    for (uint32_t j = 0; j < table.columns; ++j) f.taps[f.count++] = {{0, y, x[j]}, 8};
  }
  return f;
}

}  // namespace kernels
