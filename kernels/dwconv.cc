// Products of 16 bits are summed in pairs, and a pair is the codes of one channel in two neighbouring rows.
// For that the input rows under the filter are zipped: a line holds such pairs for every column, and serves
// all output rows that need the two. The inner loop then only multiplies and adds; layout, padding and stride
// are the affair of whoever fills the lines.
//
// The products are signed, so codes of 16 bits go in less 32768, and the bias makes up for that.
#include "kernels/dwconv.h"

#include <cstring>

#include "kernels/dot.h"
#include "kernels/pixels.h"
#include "kernels/sum_scale.h"

namespace kernels {
namespace {

using sums = vec<int32_t>;
using pairs = vec<int16_t>;

constexpr int lanes = per_register<int32_t>;
constexpr int parts = 32 / lanes;                 // registers for a sum or a pair of each of 32 channels
constexpr uint32_t tile = registers / 2 / parts;  // output columns whose sums are in registers together
constexpr uint32_t band = 32;                     // output columns that share the lines
constexpr uint32_t most_size = dwconv_filter::most_size, most_pairs = (most_size + 1) / 2;

// Zipping plain bytes mixes the channels of two registers; elsewhere they keep their order.
template <layout L> constexpr bool mixes = L.step[3] == 1;
template <layout L> constexpr int channel_of(int part, int lane) {
  if (!mixes<L>) return part * lanes + lane;
  return part / 2 * 2 * lanes + lane / 4 * 8 + part % 2 * 4 + lane % 4;
}

// A value of 32 bits for each channel, in that order.
template <layout L> struct by_channel {
  sums part[parts];

  by_channel() = default;
  explicit by_channel(x32<int32_t> const& values) {
    static constexpr auto from = [] {
      std::array<std::array<int32_t, lanes>, 2> of = {};
      for (int half = 0; half < 2; ++half)
        for (int i = 0; i < lanes; ++i) of[half][i] = channel_of<L>(half, i);
      return of;
    }();
    std::memcpy(part, &values, sizeof part);
    for (int p = 0; mixes<L> && p < parts; p += 2) {
      sums const first = part[p], second = part[p + 1];
      for (int half = 0; half < 2; ++half)
        part[p + half] = __builtin_shuffle(first, second, load<sums>(&from[half]));
    }
  }
};

// One place of the filters of a slice of 32 channels; beyond their last row and column, zeros.
x32<int32_t> stored_weights(dwconv_filter const& f, uint32_t slice, bool reversed, uint32_t y, uint32_t x) {
  if (y >= f.size) return x32<int32_t>{};
  uint32_t const group = x ? (x - 1) / 2 : 0, in_group = x - 2 * group;
  uint32_t const place = reversed ? 2 - in_group : in_group;
  size_t const vector = (size_t(slice) * f.size + y) * dwconv_column_groups(f.size) + group;
  auto const words = load<x32<int32_t>>(static_cast<char const*>(f.weights) + vector * 128);
  x32<int32_t> const signed_upper_bits = words << (6 - 2 * place) >> 30;
  return signed_upper_bits << 8 | (words >> 8 * place & 255);
}

// The filters of a slice of 32 channels, ready for use.
template <layout In> struct slice_filters {
  by_channel<In> weights[most_pairs][most_size];  // of two rows each, by column
  by_channel<In> bias;
  sum_scale scale[parts];
  sums before[parts];  // shifts to the right, of the sums
  bool usual = true;   // without these, and with the usual scales

  slice_filters(dwconv_filter const& f, uint32_t slice) {
    int32_t const* const group = f.groups + slice * 64;
    int32_t const shift = f.shift % 32;
    auto biases = load<x32<uint32_t>>(group + 32);
    for (uint32_t y = 0; y < f.size; y += 2)
      for (uint32_t x = 0; x < f.size; ++x) {
        x32<int32_t> const upper = stored_weights(f, slice, In.bytes == 2, y, x);
        x32<int32_t> const lower = stored_weights(f, slice, In.bytes == 2, y + 1, x);
        weights[y / 2][x] = by_channel<In>((upper & 0xFFFF) | lower << 16);
        if (In.bytes == 2) biases += x32<uint32_t>(upper + lower) * 32768;
      }
    bias = by_channel<In>(x32<int32_t>(biases));
    by_channel<In> const words(load<x32<int32_t>>(group));  // see dwconv_scale
    for (int p = 0; p < parts; ++p) {
      sums const zero = {}, left = words.part[p] << 25 >> 25, up = left > 0 ? left : zero;
      sums const down = left < -31 ? zero + 31 : up - left, after = 15 + shift - up;
      before[p] = down;
      scale[p] = {words.part[p] >> 16, after > 1 ? after : zero + 1, zero, zero + (shift != 0)};
      usual &= scale[p].usual && !any(down);
    }
  }

  [[gnu::noinline]] void scale_any(sums (&tiles)[tile][parts]) const {
    for (auto& pixel : tiles)
      for (int p = 0; p < parts; ++p) {
        sums const sum = pixel[p] >> before[p];
        pixel[p] = scale[p].usual ? scale[p](sum) : scale[p].in_doubles(sum);
      }
  }
};

// The input rows under the filter, for one band: `count` columns from `start` on.
template <layout In> class lines {
 public:
  struct pixel {
    pairs part[parts];
  };

  lines(view const& in, coords start, uint32_t count, uint32_t rows)
      : in_(in), start_(start), count_(count), ring_((rows + 1) / 2 * 2) {
    std::fill_n(top_, ring_, ~0u);
  }

  // Rows y and y + 1.
  pixel const* at(uint32_t y) {
    uint32_t const i = y % ring_;
    if (top_[i] != y) zip(line_[i], top_[i] = y);
    return line_[i];
  }

 private:
  using words = vec<uint32_t>;
  static constexpr uint32_t to_signed = In.bytes == 2 ? 0x80008000 : 0;
  static constexpr uint32_t mixed = In.mixed_cols, mask = ~0u >> (32 - 8 * In.bytes);

  // A row from one column on, as far as its block goes.
  struct run {
    uint8_t const* pixels;
    uint32_t first_bit;  // in the words of interleaved pixels
  };
  class row {
   public:
    row(view const& in, coords at)
        : exists_(at[1] < in.size[1]), pixels_(in, at), below_((in.first[1] + at[1]) % In.mixed_rows) {}
    run from(uint32_t x) const {  // not the second of two that are interleaved
      static constexpr uint8_t zeros[4096] = {};
      if (!exists_) return {zeros, 0};
      auto const* const pixel = pixels_[x].address() - below_ * mixed;
      return {reinterpret_cast<uint8_t const*>(pixel), below_ * mixed * 8 * In.bytes};
    }

   private:
    bool exists_;
    pixel_row<In> pixels_;
    uint32_t below_;
  };

  [[gnu::noinline]] void zip(pixel* to, uint32_t y) {
    constexpr uint32_t columns = In.extent(2);
    uint32_t const inside = start_[2] < in_.size[2] ? std::min(count_, in_.size[2] - start_[2]) : 0;
    uint32_t const first = in_.first[2] + start_[2];
    row const upper(in_, {start_[0], y, start_[2], start_[3]}),
        lower(in_, {start_[0], y + 1, start_[2], start_[3]});
    for (uint32_t i = 0; i < inside;) {
      uint32_t const column = (first + i) % columns, n = std::min(columns - column, inside - i);
      zip_run(to + i, upper.from(i - column % mixed), lower.from(i - column % mixed), column % mixed, n);
      i += n;
    }
    pixel none;
    for (pairs& part : none.part) part = pairs(words{} + to_signed);
    std::fill(to + inside, to + count_, none);
  }

  static void zip_run(pixel* to, run a, run b, uint32_t column, uint32_t n) {
    if constexpr (mixes<In>) {
      for (size_t i = 0; i < n * 32; i += 32, ++to)
        unrolled<parts / 2>([&](auto p) {
          auto const upper = widened(a.pixels + i + p * 2 * lanes),
                     lower = widened(b.pixels + i + p * 2 * lanes);
          to->part[2 * p] = zip_low(upper, lower);
          to->part[2 * p + 1] = zip_high(upper, lower);
        });
    } else {
      for (uint32_t end = column + n; column < end; ++column, ++to) {
        uint32_t const bit = column % mixed * 8 * In.bytes, at = column / mixed * 128;
        unrolled<parts>([&](auto p) {
          words const upper = load<words>(a.pixels + at + p * register_bytes) >> (a.first_bit + bit) & mask;
          words const lower = load<words>(b.pixels + at + p * register_bytes) >> (b.first_bit + bit) & mask;
          to->part[p] = pairs((upper | lower << 16) ^ to_signed);
        });
      }
    }
  }

  view const& in_;
  coords const start_;
  uint32_t const count_, ring_;   // the fewer lines, the more of the cache is left
  uint32_t top_[most_pairs * 2];  // of the rows in a line
  pixel line_[most_pairs * 2][(band - 1) * 2 + tile + most_size];
};

// From the sums of a pixel to its 32 codes, at an address.
template <layout In> [[gnu::always_inline]] inline void store_codes(uint8_t* to, sums const (&codes)[parts]) {
  static constexpr auto order = [] {
    std::array<int32_t, lanes> of = {};
    for (int i = 0; i < lanes; ++i) {
      int const part = (i % 4 + i % 4 / 2 * (parts - 4)) % parts;
      int const four = channel_of<In>(part, i / 4 * 4) / 4;
      if (four < 8 && (parts == 4 || i % 4 < 2)) of[four] = i;
    }
    return of;
  }();
  auto const low = pack(codes[0], codes[1]), high = pack(codes[parts - 2], codes[parts - 1]);
  auto const mixed = sums(pack_codes(low, high)), pixel = __builtin_shuffle(mixed, load<sums>(&order));
  std::memcpy(to, &pixel, 32);
}

// Those of 16 bits are interleaved with their neighbours'. Two that share their words are written at once.
[[gnu::always_inline]] inline void store_codes(crouton_pixel<tall_16> const& to, sums const (&left)[parts],
                                               sums const (&right)[parts]) {
  unrolled<parts>([&](auto p) {
    store(reinterpret_cast<char*>(to.address()) + p * register_bytes, to_words(left[p]) | to_words(right[p])
                                                                                              << 16);
  });
}
[[gnu::always_inline]] inline void store_codes(crouton_pixel<tall_16> const& to, sums const (&codes)[parts]) {
  sums saturated[parts];
  unrolled<parts>([&](auto p) { saturated[p] = to_words(codes[p]); });
  to.store(std::bit_cast<x32<int32_t>>(saturated));
}

// `columns` output columns from `start` on, in all rows and one slice. A line has them `gap` apart.
template <layout Out, layout In, uint32_t gap>
void convolve_band(view const& out, view const& in, dwconv_filter const f, slice_filters<In> const& filters,
                   coords start, uint32_t columns) {
  uint32_t const whole = (columns + tile - 1) / tile * tile;
  lines<In> rows(in, {start[0], 0, start[2] * f.stride_w, start[3]}, (whole - 1) * gap + f.size, f.size);
  for (uint32_t y = 0; y < out.size[1]; ++y) {
    typename lines<In>::pixel const* under[most_pairs];
    for (uint32_t i = 0; i * 2 < f.size; ++i) under[i] = rows.at(y * f.stride_h + i * 2);
    pixel_row<Out> const to(out, {start[0], y, start[2], start[3]});
    for (uint32_t x = 0; x < columns; x += tile) {
      sums sum[tile][parts];
      unrolled<tile * parts>([&](auto i) { sum[i / parts][i % parts] = filters.bias.part[i % parts]; });
      for (uint32_t i = 0; i * 2 < f.size; ++i)
        for (uint32_t j = 0; j < f.size; ++j) {
          auto const* const codes = under[i] + x * gap + j;
          auto const& weights = filters.weights[i][j];
          unrolled<tile * parts>([&](auto n) {
            constexpr int k = n / parts, p = n % parts;
            sum[k][p] = dot2(sum[k][p], codes[k * gap].part[p], pairs(weights.part[p]));
          });
        }
      if (!filters.usual) {
        sums copy[tile][parts];  // a call with the sums themselves would keep them in memory all the time
        unrolled<tile * parts>([&](auto i) { copy[i / parts][i % parts] = sum[i / parts][i % parts]; });
        filters.scale_any(copy);
        unrolled<tile * parts>([&](auto i) { sum[i / parts][i % parts] = copy[i / parts][i % parts]; });
      } else {
        unrolled<tile * parts>(
            [&](auto i) { sum[i / parts][i % parts] = filters.scale[i % parts](sum[i / parts][i % parts]); });
      }
      if constexpr (Out.bytes == 2) {
        bool const in_pairs = (out.first[2] + start[2] + x) % 2 == 0;
        unrolled<tile / 2>([&](auto i) {
          constexpr uint32_t k = 2 * i;
          if (in_pairs && x + k + 1 < columns) return store_codes(to[x + k], sum[k], sum[k + 1]);
          if (x + k < columns) store_codes(to[x + k], sum[k]);
          if (x + k + 1 < columns) store_codes(to[x + k + 1], sum[k + 1]);
        });
      } else {
        uint32_t const n = std::min(tile, columns - x);
        bool const neighbours =
            n == tile && (out.first[2] + start[2] + x) % Out.extent(2) <= Out.extent(2) - tile;
        uint8_t apart[tile * 32], *const codes = neighbours ? to[x].address() : apart;
        unrolled<tile>([&](auto k) { store_codes<In>(codes + k * 32, sum[k]); });
        for (uint32_t k = 0; !neighbours && k < n; ++k) std::memcpy(to[x + k].address(), apart + k * 32, 32);
      }
    }
  }
}

template <layout Out, layout In> void convolve(view const& out, view const& in, dwconv_filter const& f) {
  uint32_t const columns = f.stride_w > 2 ? 1 : band;  // larger strides share no lines
  auto const one_band = f.stride_w == 2 ? convolve_band<Out, In, 2> : convolve_band<Out, In, 1>;
  for (uint32_t d = 0; d < out.size[3]; d += 32) {
    slice_filters<In> const filters(f, d / 32);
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
