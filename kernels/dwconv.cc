// Products of 16 bits are summed in pairs, so two neighbouring columns of the filter are one step. For that
// the input rows under the filter are spread out: wherever a pair may begin, a line holds the codes of that
// column and the next, interleaved channel by channel. The inner loop then only multiplies and adds; layout,
// padding and stride are the affair of whoever fills the lines. A row is spread once for all output rows that
// need it.
#include "kernels/dwconv.h"

#include <cmath>
#include <cstring>
#include <utility>

#include "kernels/dot.h"
#include "kernels/pixels.h"

namespace kernels {
namespace {

using f64x16 = double __attribute__((vector_size(128)));

constexpr uint32_t most_rows = 7, most_pairs = (most_rows + 1) / 2;
constexpr uint32_t band = 32, tile = 8;  // output columns that share the lines, and the registers

struct column_pair {
  i16x32 half[2];  // channels 0 to 15 and 16 to 31
};

// The filters of 32 channels.
struct slice {
  column_pair weights[most_rows][most_pairs];
  i32x16 bias[2], down[2], limit[2];
  f64x16 factor[2], half;

  slice(dwconv_filter const& f, uint32_t channel, bool wide) {
    x32<int32_t> sum{};
    for (uint32_t y = 0; y < f.size; ++y)
      for (uint32_t x = 0; x < f.size; x += 2) {
        x32<int32_t> const left = taps(f, channel, wide, y, x), right = taps(f, channel, wide, y, x + 1);
        x32<int32_t> const both = (left & 0xFFFF) | right << 16;
        std::memcpy(&weights[y][x / 2], &both, sizeof both);
        sum += left + right;
      }
    int const shift = f.shift % 32;
    half = f64x16{} + (shift ? 0.5 : 0);
    for (int c = 0; c < 32; ++c) {
      int32_t const* const group = f.groups + channel * 2;
      int const scale = group[c], up = scale << 25 >> 25;  // a multiplier and a shift of 7 bits
      // Codes of 16 bits are multiplied less 32768.
      bias[c / 16][c % 16] = uint32_t(group[c + 32]) + (wide ? uint32_t(sum[c]) << 15 : 0);
      down[c / 16][c % 16] = std::clamp(-up, 0, 31);
      // Sums beyond the limit saturate, and with the largest factor all but 0 do.
      double const exact = std::ldexp(double(scale >> 16), std::max(up, 0) - 15 - shift);
      double const by = factor[c / 16][c % 16] = std::clamp(exact, -0x1p20, 0x1p20);
      limit[c / 16][c % 16] = int32_t(std::min(std::ceil(0x1p17 / std::abs(by)), 0x1p31 - 1));
    }
  }

  // A column of the filter in one row. Three columns share a word, with the low 8 bits of each in a byte and
  // the 2 upper bits of all in the last; for codes of 16 bits they stand in reverse.
  static x32<int32_t> taps(dwconv_filter const& f, uint32_t channel, bool wide, uint32_t y, uint32_t x) {
    x32<int32_t> words{};
    if (x >= f.size) return words;
    uint32_t const group = x ? (x - 1) / 2 : 0, at = x - 2 * group, place = wide ? 2 - at : at;
    size_t const slice = channel / 32 * dwconv_weight_bytes(f.size),
                 row = dwconv_weight_bytes(f.size) / f.size;
    std::memcpy(&words, static_cast<char const*>(f.weights) + slice + y * row + group * 128, sizeof words);
    return ((words >> 8 * place & 255) | (words >> (24 + 2 * place) & 3) << 8) << 22 >> 22;
  }

  // Exact: a sum times its factor takes less than 53 bits.
  x32<int32_t> codes(i32x16 const (&sum)[2], int most) const {
    i32x16 code[2];
    for (int h = 0; h < 2; ++h) {
      i32x16 v = sum[h] >> down[h];
      v = v < limit[h] ? v : limit[h];
      v = v > -limit[h] ? v : -limit[h];
      v = __builtin_convertvector(__builtin_convertvector(v, f64x16) * factor[h] + half, i32x16);
      v = v > 0 ? v : i32x16{};
      code[h] = v < most ? v : i32x16{} + most;
    }
    x32<int32_t> all;
    return std::memcpy(&all, code, sizeof all), all;
  }
};

// The input rows under the filter, for one band: pairs that begin `gap` columns apart.
template <layout In, uint32_t gap> class lines {
 public:
  lines(view const& in, coords start, uint32_t count) : in_(in), start_(start), count_(count) {}

  column_pair const* operator[](uint32_t y) const { return line_[y % most_rows]; }

  void spread(uint32_t y) {
    view const in = in_;
    coords c = {start_[0], y, start_[2], start_[3]};
    uint32_t const columns = y < in.size[1] && c[2] < in.size[2] ? in.size[2] - c[2] : 0;
    uint32_t const whole = std::min(count_, columns ? (columns + gap - 2) / gap : 0);  // both columns exist
    column_pair* pair = line_[y % most_rows];
    column_pair* const end = pair + count_;
    auto const column = [&](uint32_t i) {
      return load<In, uint16_t>(in, {c[0], c[1], c[2] + i, c[3]}) ^ zero;
    };
    auto const fill = [&](uint32_t n, auto next) {
      for (; n; --n, c[2] += gap) *pair++ = next();
    };
    if (In.mixed_cols == 2 && gap == 2 && (in.first[2] + c[2]) % 2 == 0)
      fill(whole, [&] { return stored_pair(in, c); });
    else
      fill(whole, [&] { return interleaved(column(0), column(1)); });
    if (pair < end && whole * gap < columns) fill(1, [&] { return interleaved(column(0), codes{} ^ zero); });
    std::fill(pair, end, interleaved(codes{} ^ zero, codes{} ^ zero));
  }

 private:
  using codes = x32<uint16_t>;
  static constexpr uint16_t zero = In.bytes == 2 ? 0x8000 : 0;
  template <int from, size_t... I> static i16x32 interleaved(codes a, codes b, std::index_sequence<I...>) {
    return i16x32(__builtin_shufflevector(a, b, (from + I / 2 + I % 2 * 32)...));
  }
  static column_pair interleaved(codes a, codes b) {
    constexpr std::make_index_sequence<32> lanes;
    return {interleaved<0>(a, b, lanes), interleaved<16>(a, b, lanes)};
  }
  // Where the image itself holds such pairs.
  static column_pair stored_pair(view const& in, coords c) {
    column_pair pair;
    if constexpr (In.mixed_cols == 2) {
      uint32_t const place = place_in_words<In>(in, c).place;
      x32<uint32_t> both;
      std::memcpy(&both, pixel<In>(in, c) - place / 8 / In.bytes, sizeof both);
      both = In.bytes == 2 ? both ^ 0x80008000 : (both >> place & 255) | (both >> place & 0xFF00) << 8;
      std::memcpy(&pair, &both, sizeof both);
    }
    return pair;
  }

  view const& in_;
  coords start_;
  uint32_t count_;
  column_pair line_[most_rows][band + 2 * most_pairs];
};

// `columns` output columns from `start` on, 32 channels deep.
template <layout Out, layout In, uint32_t gap>
void convolve_band(view const out, view const& in, dwconv_filter const f, slice const& s, coords start,
                   uint32_t columns) {
  constexpr int most = Out.bytes == 1 ? 255 : 65535;
  constexpr uint32_t apart = 2 / gap;  // lines from one pair of filter columns to the next
  uint32_t const pairs = (f.size + 1) / 2;
  uint32_t const count = (columns + tile - 1) / tile * tile + (pairs - 1) * apart;
  lines<In, gap> rows(in, {start[0], 0, start[2] * f.stride_w, start[3]}, count);
  for (uint32_t y = 0, next = 0; y < out.size[1]; ++y) {
    uint32_t const top = y * f.stride_h;
    for (next = std::max(next, top); next < top + f.size; ++next) rows.spread(next);
    for (uint32_t x = 0; x < columns; x += tile) {
      i32x16 sum[tile][2];
      for (auto& p : sum) p[0] = s.bias[0], p[1] = s.bias[1];
      for (uint32_t i = 0; i < f.size; ++i)
        for (uint32_t g = 0; g < pairs; ++g) {
          column_pair const *const from = rows[top + i] + x + g * apart, w = s.weights[i][g];
          for (uint32_t k = 0; k < tile; ++k)
            for (int h = 0; h < 2; ++h) sum[k][h] = dot2(sum[k][h], from[k].half[h], w.half[h]);
        }
      for (uint32_t k = 0; k < std::min(tile, columns - x); ++k)
        store<Out, int32_t>(out, {start[0], y, start[2] + x + k, start[3]}, s.codes(sum[k], most));
    }
  }
}

template <layout Out, layout In> void convolve(view const& out, view const& in, dwconv_filter const& f) {
  uint32_t const columns = f.stride_w > 2 ? 1 : band;  // larger strides share no lines
  auto const convolve = f.stride_w == 1 ? convolve_band<Out, In, 1> : convolve_band<Out, In, 2>;
  for (uint32_t d = 0; d < out.size[3]; d += 32) {
    slice const s(f, d, In.bytes == 2);
    for (uint32_t b = 0; b < out.size[0]; ++b)
      for (uint32_t x = 0; x < out.size[2]; x += columns)
        convolve(out, in, f, s, {b, 0, x, d}, std::min(columns, out.size[2] - x));
  }
}

}  // namespace

void dwconv(view const& out, view const& in, dwconv_filter const& filter) {
  bool const tall = in.order.bits == tall_8.bits, mixed = in.order.mixed_rows == 2;
  if (in.order.bytes == 2)
    convolve<tall_16, tall_16>(out, in, filter);
  else if (tall)
    mixed ? convolve<tall_8, tall_2x2>(out, in, filter) : convolve<tall_8, tall_8>(out, in, filter);
  else
    mixed ? convolve<wide_8, wide_2x2>(out, in, filter) : convolve<wide_8, wide_8>(out, in, filter);
}

}  // namespace kernels
