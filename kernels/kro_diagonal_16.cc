// A word of the image holds two neighbouring pixels of a channel, and a dot product multiplies both by
// weights of their own. A word of the result is two pixels as well, so each word under the filter meets two
// pairs of weights: one for the left pixel, and one for the right, whose filter lies a column further on.
//
//   filter  a b c        left  (a b) (c 0)        right  (0 a) (b c)
//
// Nothing is rearranged for that. The rows under the filter are only copied to where they lie side by side,
// less 32768, since these products are signed; the sums begin with what makes up for it.
#include "kernels/dot.h"
#include "kernels/kro_diagonal.h"
#include "kernels/kro_diagonal_weights.h"

namespace kernels {
namespace {

using sums = vec<int32_t>;

constexpr layout const& order = tall_16;
constexpr uint32_t parts = diagonal_weights::parts;
constexpr uint32_t band = 16;                 // words of a row of the result that share the lines
constexpr uint32_t together = registers / 4;  // of these, whose sums are kept together

struct Word {  // two pixels of 32 channels
  vec<int16_t> part[parts];
};

// The filters of 32 channels.
struct Filter {
  static constexpr uint32_t most_taps = INT32_MAX / (UINT16_MAX * 128);  // their sums have room in 32 bits
  static constexpr uint32_t most_columns = 64, most_words = 128, most_in_lines = 640;

  uint32_t top, rows, gap;        // image rows under it, for the first row of the result
  uint32_t columns = 0;           // words in a row of it
  uint32_t column[most_columns];  // the image's word under each, for the first word of the result
  uint32_t place[most_columns];   // and where that is in a line
  uint32_t length;                // of a line
  Word left[most_words], right[most_words];
  sums start[parts];

  // Finds out what lies under it. Returns whether there is room.
  bool cover(Footprint const& f) {
    if (f.count > most_taps) return false;
    top = f.taps[0].y;
    gap = 1;
    for (uint32_t i = f.count; i-- > 0;) {
      uint32_t const x = f.taps[i].x, y = f.taps[i].y;
      if (y != top) {
        gap = y - top;  // last of the second row
      } else if (columns + 2 <= most_columns) {
        add_column(x / 2);
        add_column((x + 1) / 2);
      } else {
        return false;
      }
    }
    rows = (f.taps[f.count - 1].y - top) / gap + 1;
    place[0] = 0;
    for (uint32_t i = 1; i < columns; ++i)
      place[i] = place[i - 1] + std::min(column[i] - column[i - 1], band);
    length = place[columns - 1] + band;
    return rows * columns <= most_words && rows * length <= most_in_lines;
  }

  // Takes the diagonal out of the weights. Returns whether all others are 0.
  bool read(int8_t const* weights, Footprint const& f) {
    std::fill_n(left, rows * columns, Word{});
    std::fill_n(right, rows * columns, Word{});
    std::fill_n(start, parts, sums{});
    diagonal_weights diagonal(weights, f.quads);
    for (Tap const* tap = f.taps; tap != f.taps + f.count; ++tap) {
      diagonal_weights::words bytes[parts];
      diagonal.next(bytes);
      if (!diagonal.are_all()) return false;
      uint32_t const first = (tap->y - top) / gap * columns, x = tap->x;
      for (uint32_t p = 0; p < parts; ++p) {
        sums const weight = sums(bytes[p] << 24) >> 24;
        start[p] += weight << 15;
        add(left[first + index_of(x / 2)].part[p], weight, x % 2);
        add(right[first + index_of((x + 1) / 2)].part[p], weight, (x + 1) % 2);
      }
    }
    return true;
  }

 private:
  uint32_t index_of(uint32_t word) const {
    return uint32_t(std::lower_bound(column, column + columns, word) - column);
  }
  void add_column(uint32_t word) {
    uint32_t const i = index_of(word);
    if (i < columns && column[i] == word) return;
    std::copy_backward(column + i, column + columns, column + columns + 1);
    column[i] = word;
    ++columns;
  }
  static void add(vec<int16_t>& pair, sums weight, uint32_t place) {
    pair |= vec<int16_t>(place ? weight << 16 : weight & UINT16_MAX);
  }
};

using Slice = pixels_of_slice<order>;

// Copies what `count` words of the result see of an image row, from a word on. There is none behind `last`.
void fill(Word* line, Filter const& f, Slice const& in, uint32_t y, uint32_t first, uint32_t count,
          uint32_t last) {
  for (uint32_t i = 0; i < f.columns; ++i) {
    uint32_t const more = i ? std::min(f.column[i] - f.column[i - 1], count) : count;  // than before
    for (uint32_t k = count - more; k < count; ++k) {
      uint8_t const* const from = in.at(y, 2 * std::min(first + f.column[i] + k, last));
      for (uint32_t p = 0; p < parts; ++p)
        line[f.place[i] + k].part[p] = load<vec<int16_t>>(from + p * register_bytes) ^ INT16_MIN;
    }
  }
}

// The sums of the words from x on in a row of the result, for a register of channels.
[[gnu::always_inline]] inline void multiply(sums (&sum)[together][2], Filter const& f, Word const* lines,
                                            uint32_t first_line, uint32_t x, uint32_t p) {
  unrolled<2 * together>([&](auto i) { sum[i / 2][i % 2] = f.start[p]; });
  Word const *left = f.left, *right = f.right;
  for (uint32_t i = 0; i < f.rows; ++i) {
    Word const* const line = lines + (first_line + i) % f.rows * f.length + x;
    for (uint32_t c = 0; c < f.columns; ++c, ++left, ++right) {
      Word const* const words = line + f.place[c];
      unrolled<together>([&](auto k) {
        sum[k][0] = dot2(sum[k][0], words[k].part[p], left->part[p]);
        sum[k][1] = dot2(sum[k][1], words[k].part[p], right->part[p]);
      });
    }
  }
}

// As codes to so many words of the result, of a row that is `width` pixels long.
[[gnu::always_inline]] inline void store_codes(sums const (&sum)[together][2], sum_scale const& scale,
                                               Slice const& out, uint32_t y, uint32_t word, uint32_t count,
                                               uint32_t width, uint32_t p) {
  unrolled<together>([&](auto k) {
    if (k >= count) return;
    sums const left = to_words(scale(sum[k][0] & ~255)), right = to_words(scale(sum[k][1] & ~255));
    bool const has_both = 2 * (word + k) + 1 < width;  // a last pixel without a partner fills both places
    store(out.at(y, 2 * (word + k)) + p * register_bytes, left | (has_both ? right : left) << 16);
  });
}

}  // namespace

template <>
bool convolve_diagonal<tall_16>(block_view const& out, block_view const& in, uint32_t g,
                                int8_t const* weights, channel_scales const& scales,
                                Footprint const& footprint) {
  sum_scale scale[parts];
  for (uint32_t p = 0; p < parts; ++p) {
    scale[p] = long_scale(scales, p * per_register<int32_t>, 8);
    if (!scale[p].usual) return false;
  }
  Filter f;
  if (!f.cover(footprint) || !f.read(weights, footprint)) return false;

  Slice const from(in, g), to(out, g);
  uint32_t const words = (out.width + 1) / 2, last = (out.width - 1 + footprint.taps[0].x) / 2;
  Word lines[Filter::most_in_lines];
  for (uint32_t first = 0; first < words; first += band) {
    uint32_t const count = std::min(band, words - first);
    // Of two rows that are as far apart as those of the filter, the second needs but one new line.
    for (uint32_t top = 0; top < std::min(f.gap, out.height); ++top)
      for (uint32_t y = top, row = 0, next = 0; y < out.height; y += f.gap, ++row) {
        for (; next < row + f.rows; ++next)
          fill(lines + next % f.rows * f.length, f, from, f.top + top + next * f.gap, first, count, last);
        for (uint32_t p = 0; p < parts; ++p)
          for (uint32_t x = 0; x < count; x += together) {
            sums sum[together][2];
            multiply(sum, f, lines, row, x, p);
            store_codes(sum, scale[p], to, y, first + x, count - x, out.width, p);
          }
      }
  }
  return true;
}

}  // namespace kernels
