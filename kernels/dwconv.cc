// Products of 16 bits are summed in pairs, so two neighbouring columns of the filter are one step. For that
// the input rows under the filter are spread out: wherever a pair may begin, a line holds the codes of that
// column and the next, interleaved channel by channel. The inner loop then only multiplies and adds; layout,
// padding and stride are the affair of whoever fills the lines. A row is spread once for all output rows that
// need it.
//
// The products are signed, so codes of 16 bits go in less 32768, and the bias makes up for that.
#include "kernels/dwconv.h"

#include <cstring>
#include <utility>

#include "kernels/dot.h"
#include "kernels/pixels.h"
#include "kernels/sum_scale.h"

namespace kernels {
namespace {

constexpr uint32_t most_rows = dwconv_filter::most_size, most_pairs = (most_rows + 1) / 2;
// A pair of 16 bits for each of 32 channels takes so many registers, and so do their sums.
constexpr int parts = 128 / register_bytes, channels_in_part = 32 / parts;

constexpr uint32_t band = 32;                     // output columns that share the lines
constexpr uint32_t tile = registers / 2 / parts;  // output columns whose sums are in registers together

// Of the filter or the input.
struct column_pair {
  vec<int16_t> part[parts];
};

// One place of the filters of a slice of 32 channels; beyond their last column, zeros.
x32<int32_t> stored_weights(dwconv_filter const& f, uint32_t slice, bool reversed, uint32_t y, uint32_t x) {
  if (x >= f.size) return x32<int32_t>{};
  uint32_t const group = x ? (x - 1) / 2 : 0, in_group = x - 2 * group;
  uint32_t const place = reversed ? 2 - in_group : in_group;
  size_t const vector = (size_t(slice) * f.size + y) * dwconv_column_groups(f.size) + group;
  auto const words = load<x32<int32_t>>(static_cast<char const*>(f.weights) + vector * 128);
  x32<int32_t> const signed_upper_bits = words << (6 - 2 * place) >> 30;
  return signed_upper_bits << 8 | (words >> 8 * place & 255);
}

// The filters of a slice of 32 channels, ready for use.
struct slice_filters {
  column_pair weights[most_rows][most_pairs];
  vec<int32_t> bias[parts], shift_before[parts];
  sum_scale scale[parts];

  slice_filters(dwconv_filter const& f, uint32_t slice, bool of_16_bits) {
    int32_t const* const group = f.groups + slice * 64;
    auto biases = load<x32<uint32_t>>(group + 32);
    for (uint32_t y = 0; y < f.size; ++y)
      for (uint32_t x = 0; x < f.size; x += 2) {
        x32<int32_t> const left = stored_weights(f, slice, of_16_bits, y, x);
        x32<int32_t> const right = stored_weights(f, slice, of_16_bits, y, x + 1);
        weights[y][x / 2] = std::bit_cast<column_pair>((left & 0xFFFF) | right << 16);
        if (of_16_bits) biases += x32<uint32_t>(left + right) * 32768;
      }
    std::memcpy(bias, &biases, sizeof biases);
    for (uint32_t c = 0; c < 32; ++c) {
      dwconv_scale const s(group[c], f.shift);
      uint32_t const part = c / channels_in_part, lane = c % channels_in_part;
      shift_before[part][lane] = s.before;
      scale[part].set(lane, s.multiplier, int64_t(s.rounds) << (s.after - 1), s.after);
    }
  }

  template <class T> [[gnu::always_inline]] x32<int32_t> codes(vec<int32_t> const (&sums)[parts]) const {
    std::array<vec<int32_t>, parts> all;
    for (int i = 0; i < parts; ++i)
      all[i] = scale[i](sums[i] >> shift_before[i], std::numeric_limits<T>::max());
    return std::bit_cast<x32<int32_t>>(all);
  }
};

// The input rows under the filter, for one band: `count` pairs from `start` on, `gap` columns apart.
template <layout In, uint32_t gap> class lines {
 public:
  lines(view const& in, coords start, uint32_t count) : in_(in), start_(start), count_(count) {}

  column_pair const* operator[](uint32_t y) const { return line_[y % most_rows]; }

  // Row y takes the place of one that no window needs any more.
  [[gnu::flatten]] void spread(uint32_t y) {
    pixel_row<In> const row(in_, {start_[0], y, start_[2], start_[3]});
    uint32_t const columns = y < in_.size[1] && start_[2] < in_.size[2] ? in_.size[2] - start_[2] : 0;
    uint32_t const count = count_, whole = std::min(count, columns ? (columns + gap - 2) / gap : 0);
    auto const column = [&](uint32_t x) { return row[x].template load<uint16_t>(); };
    column_pair* const line = line_[y % most_rows];
    uint32_t i = 0;
    if constexpr (In.mixed_cols == 2 && gap == 2)
      if ((in_.first[2] + start_[2]) % 2 == 0)
        for (; i < whole; ++i) line[i] = stored_pair(row[i * gap].with_neighbours());
    if (i < whole) {
      codes before = column(0);
      row.each(1, (whole - 1) * gap + 2, [&](uint32_t x, auto pixel) {
        codes const here = pixel.template load<uint16_t>();
        if ((x - 1) % gap == 0) line[(x - 1) / gap] = interleaved(before, here);
        before = here;
      });
      i = whole;
    }
    for (; i < count; ++i) line[i] = interleaved(i * gap < columns ? column(i * gap) : codes{}, codes{});
  }

 private:
  using codes = x32<uint16_t>;
  static constexpr uint16_t to_signed = In.bytes == 2 ? 0x8000 : 0;

  template <int first, size_t... lane>
  static i16x32 interleaved(codes a, codes b, std::index_sequence<lane...>) {
    return i16x32(__builtin_shufflevector(a, b, (first + lane / 2 + lane % 2 * 32)...) ^ to_signed);
  }
  static column_pair interleaved(codes a, codes b) {
    constexpr std::make_index_sequence<32> lanes;
    return std::bit_cast<column_pair>(std::array{interleaved<0>(a, b, lanes), interleaved<16>(a, b, lanes)});
  }
  // Where the image itself interleaves the two columns.
  static column_pair stored_pair(x32<uint32_t> words) {
    if constexpr (In.bytes == 2) return std::bit_cast<column_pair>(words ^ 0x80008000);
    return std::bit_cast<column_pair>((words & 0xFF) | (words & 0xFF00) << 8);
  }

  view const& in_;
  coords const start_;
  uint32_t const count_;
  column_pair line_[most_rows][band + 2 * most_pairs];
};

// `columns` output columns from `start` on, in all rows and one slice.
template <layout Out, layout In, uint32_t gap>
void convolve_band(view const& out, view const& in, dwconv_filter const f, slice_filters const& filters,
                   coords start, uint32_t columns) {
  using T = typename pixel_row<Out>::element;
  constexpr uint32_t apart = 2 / gap;  // places in a line from one pair of filter columns to the next
  uint32_t const pairs = (f.size + 1) / 2;
  uint32_t const count = (columns + tile - 1) / tile * tile + (pairs - 1) * apart;
  lines<In, gap> rows(in, {start[0], 0, start[2] * f.stride_w, start[3]}, count);
  for (uint32_t y = 0, next = 0; y < out.size[1]; ++y) {
    uint32_t const top = y * f.stride_h;
    for (next = std::max(next, top); next < top + f.size; ++next) rows.spread(next);
    pixel_row<Out> const to(out, {start[0], y, start[2], start[3]});
    for (uint32_t x = 0; x < columns; x += tile) {
      vec<int32_t> sums[tile][parts];
      for (uint32_t k = 0; k < tile; ++k)
        for (int p = 0; p < parts; ++p) sums[k][p] = filters.bias[p];
      for (uint32_t i = 0; i < f.size; ++i)
        for (uint32_t j = 0; j < pairs; ++j) {
          column_pair const* const codes = rows[top + i] + x + j * apart;
          column_pair const weights = filters.weights[i][j];
          for (uint32_t k = 0; k < tile; ++k)
            for (int p = 0; p < parts; ++p) sums[k][p] = dot2(sums[k][p], codes[k].part[p], weights.part[p]);
        }
#pragma GCC unroll 8
      for (uint32_t k = 0; k < tile; ++k)
        if (x + k < columns) to[x + k].store(filters.codes<T>(sums[k]));
    }
  }
}

template <layout Out, layout In> void convolve(view const& out, view const& in, dwconv_filter const& f) {
  uint32_t const columns = f.stride_w > 2 ? 1 : band;  // larger strides share no lines
  auto const one_band = f.stride_w == 1 ? convolve_band<Out, In, 1> : convolve_band<Out, In, 2>;
  for (uint32_t d = 0; d < out.size[3]; d += 32) {
    slice_filters const filters(f, d / 32, In.bytes == 2);
    for (uint32_t b = 0; b < out.size[0]; ++b)
      for (uint32_t x = 0; x < out.size[2]; x += columns)
        one_band(out, in, f, filters, {b, 0, x, d}, std::min(columns, out.size[2] - x));
  }
}

}  // namespace

void dwconv(view const& out, view const& in, dwconv_filter const& filter) {
  if (in.order == tall_8)
    convolve<tall_8, tall_8>(out, in, filter);
  else if (in.order == wide_8)
    convolve<wide_8, wide_8>(out, in, filter);
  else if (in.order == tall_2x2)
    convolve<tall_8, tall_2x2>(out, in, filter);
  else if (in.order == wide_2x2)
    convolve<wide_8, wide_2x2>(out, in, filter);
  else
    convolve<tall_16, tall_16>(out, in, filter);
}

}  // namespace kernels
