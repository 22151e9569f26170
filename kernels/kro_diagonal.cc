// The dot product sums four neighbouring bytes, which here are four rows of one channel. Zipping four rows of
// pixels makes words of them, and a line of such words serves every column of the filter, at any distance:
// one dot product for each column and four rows, where the full weights take eight for each tap.
//
// Zipping stays within 16 bytes, so a pixel's words come in quarters: the first has channels 0 to 3 and 16 to
// 19. Weights and scales are laid out alike, and packing the results brings back the order of the channels. A
// register with room for two pixels takes them from neighbouring rows, so that columns never share one.
#include "kernels/kro_diagonal.h"

#include "kernels/dot.h"
#include "kernels/kro_diagonal_weights.h"

namespace kernels {
namespace {

using codes = vec<uint8_t>;
using sums = vec<int32_t>;

constexpr uint32_t most_rows = 8, most_columns = 62;     // of a filter
constexpr uint32_t most_span = 96;                       // columns from its first to its last
constexpr uint32_t band = 32;                            // output columns that share a line
constexpr uint32_t together = registers / 8;             // output columns whose sums are kept together
constexpr uint32_t rows_together = register_bytes / 32;  // output rows in a register
constexpr uint32_t parts = 128 / register_bytes;         // registers for a word of each channel
constexpr uint32_t groups = register_bytes / 16;         // groups of 16 bytes in a register

// Words by channel, as quarter q has them; for every row of a register anew.
template <class V> V quarter_of(V const (&by_channel)[parts], uint32_t q) {
  static constexpr auto orders = [] {
    constexpr int lanes = per_register<int32_t>;
    std::array<std::array<int32_t, lanes>, groups> of = {};
    for (int group = 0; group < int(groups); ++group)
      for (int i = 0; i < lanes; ++i) of[group][i] = i / 4 % 2 * lanes + group * 4 + i % 4;
    return of;
  }();
  return __builtin_shuffle(by_channel[q / groups], by_channel[(q + 4) / groups],
                           load<sums>(&orders[q % groups]));
}

// The filters of 32 channels.
struct Filter {
  uint32_t rows, columns;
  uint32_t y[most_rows], x[most_columns];  // input rows and columns under them, for the first output pixel
  sums weights[2][most_columns][4];        // for the first four rows and the others; columns; quarters

  explicit Filter(Footprint const& f) : columns(1) {
    while (columns < f.count && f.taps[columns].y == f.taps[0].y) ++columns;
    rows = f.count / columns;
    if (!fits(f)) return;
    for (uint32_t i = 0; i < rows; ++i) y[i] = f.taps[i * columns].y;
    for (uint32_t i = 0; i < columns; ++i) x[i] = f.taps[i].x;
  }
  // Few columns that lie far apart aren't worth the words between them.
  bool fits(Footprint const& f) const {
    uint32_t const span = f.taps[0].x - f.taps[columns - 1].x;
    return rows <= most_rows && columns <= most_columns && span <= std::clamp(8 * columns, 32u, most_span);
  }

  // Takes the diagonal out of the weights, which have so many groups of four input channels. Returns whether
  // all others are 0.
  bool read(int8_t const* chunk, uint32_t quads) {
    using words = diagonal_weights::words;
    diagonal_weights diagonal(chunk, quads);
    words taps[most_columns][parts];
    for (uint32_t row = 0; row < rows; ++row) {
      for (uint32_t column = 0; column < columns; ++column) {
        words tap[parts];
        diagonal.next(tap);
        for (uint32_t part = 0; part < parts; ++part)
          taps[column][part] = (row % 4 ? taps[column][part] : words{}) | tap[part] << row % 4 * 8;
      }
      if (!diagonal.are_all()) return false;
      if (row % 4 == 3 || row + 1 == rows)
        for (uint32_t column = 0; column < columns; ++column)
          for (uint32_t q = 0; q < 4; ++q) weights[row / 4][column][q] = sums(quarter_of(taps[column], q));
    }
    return true;
  }
};

// How the sums of a pixel's quarters become its codes.
struct Scale {
  sums start[4], shift[4];
  vec<int16_t> factor[2];
  bool usual = true;

  Scale(channel_scales const& scales, int64_t reach) {
    sums biases[parts], shifts[parts], factors[parts], by_quarter[4];
    for (uint32_t part = 0; part < parts; ++part) {
      biases[part] = load<sums>(scales.biases + part * per_register<int32_t>);
      short_scale const scale(load<sums>(scales.words + part * per_register<int32_t>), biases[part], reach);
      shifts[part] = scale.shift;
      factors[part] = scale.factor;
      usual &= scale.usual;
    }
    for (uint32_t q = 0; q < 4; ++q) {
      start[q] = quarter_of(biases, q);
      shift[q] = quarter_of(shifts, q);
      by_quarter[q] = quarter_of(factors, q);
    }
    for (int half = 0; half < 2; ++half) factor[half] = pack(by_quarter[2 * half], by_quarter[2 * half + 1]);
  }
  [[gnu::always_inline]] codes operator()(sums const (&sum)[4]) const {
    return pack_codes(mul_fractions(pack(sum[0] >> shift[0], sum[1] >> shift[1]), factor[0]),
                      mul_fractions(pack(sum[2] >> shift[2], sum[3] >> shift[3]), factor[1]));
  }
};

// The words of four rows of pixels, in their quarters.
using Words = codes[4];
using Line = Words[band + most_span + together];
using Rows = uint8_t const* [4][rows_together];

// Zips pixels that lie side by side. As a part of what follows, its addresses would not stay in registers.
[[gnu::noinline]] void zip(Words* to, Rows const& rows, size_t count) {
  using pairs = vec<uint16_t>;
  for (size_t i = 0; i < count * 32; i += 32, ++to) {
    codes const a = load_halves(rows[0], i), b = load_halves(rows[1], i);
    codes const c = load_halves(rows[2], i), d = load_halves(rows[3], i);
    auto const ab_low = pairs(zip_low(a, b)), cd_low = pairs(zip_low(c, d));
    auto const ab_high = pairs(zip_high(a, b)), cd_high = pairs(zip_high(c, d));
    (*to)[0] = codes(zip_low(ab_low, cd_low));
    (*to)[1] = codes(zip_high(ab_low, cd_low));
    (*to)[2] = codes(zip_low(ab_high, cd_high));
    (*to)[3] = codes(zip_high(ab_high, cd_high));
  }
}

// The rows at y, from column `x` up to `end`; below each the next one is for the next row of the output.
template <layout const& L>
void spread(Line& line, pixels_of_slice<L> const& in, uint32_t const (&y)[4][rows_together], uint32_t x,
            uint32_t end) {
  for (Words* to = line; x < end;) {
    uint32_t const count = std::min(in.columns - x % in.columns, end - x);
    Rows rows;
    for (uint32_t i = 0; i < 4; ++i)
      for (uint32_t k = 0; k < rows_together; ++k) rows[i][k] = in.at(y[i][k], x);
    zip(to, rows, count);
    to += count;
    x += count;
  }
}

}  // namespace

template <layout const& L>
bool convolve_diagonal(block_view const& out, block_view const& in, uint32_t g, int8_t const* weights,
                       channel_scales const& scales, Footprint const& footprint) {
  Filter f(footprint);
  if (!f.fits(footprint) || !f.read(weights, footprint.quads)) return false;
  Scale const group_scale(scales, int64_t(footprint.count) * UINT8_MAX * -INT8_MIN);
  if (!group_scale.usual) return false;
  Scale const scale = group_scale;  // a copy, which no store can change

  pixels_of_slice<L> const from(in, g), to(out, g);
  uint32_t const lines = (f.rows + 3) / 4, left = f.x[f.columns - 1];
  Line line[2];
  for (uint32_t first = 0; first < out.width; first += band) {
    uint32_t const columns = std::min(band, out.width - first);
    for (uint32_t y = 0; y < out.height; y += rows_together) {
      for (uint32_t i = 0; i < lines; ++i) {
        uint32_t rows[4][rows_together];  // those that don't exist have weights of 0, or aren't stored
        for (uint32_t k = 0; k < 4; ++k)
          for (uint32_t below = 0; below < rows_together; ++below)
            rows[k][below] = std::min(y + below, out.height - 1) + f.y[std::min(i * 4 + k, f.rows - 1)];
        spread(line[i], from, rows, first + left, first + f.x[0] + columns);
      }
      for (uint32_t x = 0; x < columns; x += together) {
        sums sum[together][4];
        unrolled<4 * together>([&](auto i) { sum[i / 4][i % 4] = scale.start[i % 4]; });
        for (uint32_t i = 0; i < lines; ++i)
          for (uint32_t column = 0; column < f.columns; ++column) {
            auto const* const words = line[i] + x + f.x[column] - left;
            unrolled<4 * together>([&](auto n) {
              constexpr int q = n / together, k = n % together;
              sum[k][q] = dot4(sum[k][q], words[k][q], vec<int8_t>(f.weights[i][column][q]));
            });
          }
        uint8_t* results[rows_together];
        for (uint32_t below = 0; below < rows_together; ++below)
          results[below] = to.at(std::min(y + below, out.height - 1), first + x);
        unrolled<together>([&](auto k) {
          if (x + k < columns) store_halves(results, k * 32, scale(sum[k]));
        });
      }
    }
  }
  return true;
}

template decltype(convolve_diagonal<tall_8>) convolve_diagonal<tall_8>;
template decltype(convolve_diagonal<wide_8>) convolve_diagonal<wide_8>;

}  // namespace kernels
