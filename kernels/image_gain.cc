// The gain of a byte is interpolated between four gains of the plane, first along the row and then across.
// The image rows between two rows of the plane are a band: the first interpolation is done once for all of
// them. Each byte then costs two multiplications in lanes of 16 bits, and a third one only in bands whose
// gains lie so far apart that their differences need 17.
#include "kernels/image_gain.h"

#include <algorithm>
#include <array>

#include "kernels/dot.h"

namespace kernels {

constexpr uint16_t gain_of_one = 16384;

void modulate_gains(gain_t* plane, gain_t* second, gain_t const* tables) {
  auto const towards_one = [](uint32_t gain, uint32_t factor) {
    return uint16_t((gain * factor + gain_of_one * (65536 - factor)) >> 16);
  };
  for (uint32_t row = 0; row < gain_rows; ++row) {
    gain_t* const own = plane + row * gain_row + 1;
    gain_t* const other = second + row * gain_row + 1;
    gain_t const* const own_factors = tables + row * gain_table_row;
    gain_t const* const other_factors = own_factors + gain_rows * gain_table_row;
    for (uint32_t i = 0; i < gain_table_row; ++i) {
      uint16_t const gain = own[i];
      other[i] = towards_one(gain, other_factors[i]);
      own[i] = towards_one(gain, own_factors[i]);
    }
  }
}

namespace {

using u16x32 = x32<uint16_t>;

// Luma or chroma.
struct Part {
  size_t start;            // in the image
  uint32_t rows;           // of the image
  uint32_t bytes_written;  // of each row
  uint16_t steps;          // different gains from one gain of the plane to the next, in both directions
  uint16_t together;       // neighbouring bytes that get the same gain
  int16_t center;          // the code that no gain changes
  uint16_t least_gain;     // smaller ones count as this
};
constexpr Part luma = {0, luma_rows, image_row - 4, 8, 1, 0, 0};
constexpr Part chroma = {luma_bytes, chroma_rows, image_row, 4, 2, 128, gain_of_one};

// An image row is done in chunks. The bytes at the even places of a chunk fill the lanes of one vector, those
// at the odd places another.
constexpr uint32_t chunk = sizeof(u8x64), chunks = image_row / chunk;
template <class T> struct EvenAndOdd { T even, odd; };

// ---- Scaling. In vectors all gains are less 2, which fits signed lanes.

constexpr uint16_t gain_of_two = 2 * gain_of_one;

EvenAndOdd<i16x32> doubled(u8x64 bytes) {
#ifdef __AVX512BW__
  return {i16x32(_mm512_maddubs_epi16(__m512i(bytes), _mm512_set1_epi16(2))),
          i16x32(_mm512_maddubs_epi16(__m512i(bytes), _mm512_set1_epi16(2 << 8)))};
#else
  return {i16x32(u16x32(bytes) & 255) * 2, i16x32(u16x32(bytes) >> 8) * 2};
#endif
}

u8x64 saturated(i16x32 even, i16x32 odd) {
#ifdef __AVX512BW__
  constexpr int64_t low_half = 0x0B030A0209010800, high_half = 0x0F070E060D050C04;  // 0, 8, 1, 9, ...
  __m512i const alternately = _mm512_set4_epi64(high_half, low_half, high_half, low_half);
  return u8x64(_mm512_shuffle_epi8(_mm512_packus_epi16(__m512i(even), __m512i(odd)), alternately));
#else
  auto const code = [](i16x32 x) { return u16x32(x < 0 ? 0 : x > 255 ? 255 : x); };
  return u8x64(code(even) | code(odd) << 8);
#endif
}

// center + (code - center) * gain, as center + (code - center) * (2 + (gain - 2)).
template <Part P> u8x64 scaled(u8x64 codes, EvenAndOdd<i16x32> gains) {
  auto const one = [](i16x32 twice_the_code, i16x32 gain) {
    constexpr int16_t twice_the_center = 2 * P.center;
    constexpr i16x32 least = i16x32{} + int16_t(P.least_gain - gain_of_two);
    if (P.least_gain > 0) gain = gain < least ? least : gain;
    return twice_the_code - P.center + mul_fractions(twice_the_code - twice_the_center, gain);
  };
  auto const [even, odd] = doubled(codes);
  return saturated(one(even, gains.even), one(odd, gains.odd));
}

// ---- Interpolation

// How far apart the gains of a band are: by less than 2, or by more.
enum class Slope { gentle, steep };

// From one gain to another.
class Way {
 public:
  template <Slope S> void set(i16x32 from, i16x32 to) {
    start_ = u16x32(from);
    length_ = i16x32(u16x32(to) - start_);
    if (S == Slope::steep) lost_per_16th_ = u16x32((to < from) - (length_ < 0)) << 12;
  }
  i16x32 end() const { return i16x32(start_ + u16x32(length_)); }

  // The gain after so many 16ths of the way, to the nearest.
  template <Slope S> i16x32 at(u16x32 sixteenths) const {
    u16x32 const gain = start_ + u16x32(mul_fractions(length_, i16x32(sixteenths << 11)));
    return i16x32(S == Slope::steep ? gain + lost_per_16th_ * sixteenths : gain);
  }

 private:
  u16x32 start_;
  i16x32 length_;         // 65536 too much or too little where it does not fit
  u16x32 lost_per_16th_;  // makes up for that
};

// The plane is read as one array: an image row needs more gains than a row has, and goes on in the next one.
constexpr uint32_t plane_size = gain_rows * gain_row;
constexpr uint16_t bytes_per_gain = 8;  // along an image row
constexpr uint32_t first_gain(uint32_t row) { return row * gain_row + 1; }

Slope slope_of(gain_t const* plane, uint32_t band) {
  uint32_t const end = std::min(first_gain(band + 1) + image_row / bytes_per_gain + 2, plane_size);
  uint16_t low = UINT16_MAX, high = 0;
  for (size_t i = first_gain(band); i < end; ++i) {
    uint16_t const gain = plane[i];
    low = std::min(low, gain);
    high = std::max(high, gain);
  }
  return high - low < gain_of_two ? Slope::gentle : Slope::steep;
}

// Behind the plane, its last gain goes on.
i16x32 load_gains(gain_t const* plane, uint32_t first) {
  constexpr uint32_t lanes = 32;
  if (first + lanes <= plane_size) [[likely]]
    return i16x32(load<u16x32>(plane + first) - gain_of_two);
  uint16_t gains[lanes];
  for (uint32_t i = 0; i < lanes; ++i) gains[i] = plane[std::min(first + i, plane_size - 1)];
  return i16x32(load<u16x32>(gains) - gain_of_two);
}

// What a row of the plane gives the bytes of chunk i. Its first gain lies half a way before the first byte.
template <Part P, Slope S> EvenAndOdd<i16x32> spread(gain_t const* plane, uint32_t row, uint32_t i) {
  constexpr u16x32 even_places = {0,  2,  4,  6,  8,  10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30,
                                  32, 34, 36, 38, 40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62};
  constexpr uint16_t half_a_way = bytes_per_gain / 2, together = P.together;
  constexpr u16x32 from_first_gain = even_places + half_a_way, left = from_first_gain / bytes_per_gain;
  constexpr u16x32 middle_of_even = from_first_gain % bytes_per_gain * 2 + together;  // in 16ths of the way
  i16x32 const gains = load_gains(plane, first_gain(row) + i * chunk / bytes_per_gain);
  Way way;
  way.set<S>(__builtin_shuffle(gains, left), __builtin_shuffle(gains, left + 1));
  return {way.at<S>(middle_of_even), way.at<S>(together == 2 ? middle_of_even : middle_of_even + 2)};
}

// ---- Bands. Band n lies between the rows n and n + 1 of the plane; half of the first one and half of the
// last one are outside the image.

using WaysAcross = std::array<EvenAndOdd<Way>, chunks>;

// `ways` are those of the band above, and become those of this one.
template <Part P, Slope S> void scale_band(gain_planes const planes, uint32_t band, WaysAcross& ways) {
  for (uint32_t i = 0; i < chunks; ++i) {
    auto& [even, odd] = ways[i];
    EvenAndOdd<i16x32> const below = spread<P, S>(planes.gains, band + 1, i);
    even.set<S>(even.end(), below.even);
    if (P.together == 1) odd.set<S>(odd.end(), below.odd);
  }
  for (uint32_t step = 0; step < P.steps; ++step) {
    uint32_t const row = band * P.steps + step - P.steps / 2;
    if (row >= P.rows) continue;  // also where it wrapped
    u16x32 const sixteenths = u16x32{} + uint16_t((2 * step + 1) * 8 / P.steps);
    auto const scale_chunk = [&](uint32_t i, size_t bytes) {
      constexpr size_t ahead = 4096;
      size_t const at = P.start + size_t(row) * image_row + i * chunk;
      __builtin_prefetch(planes.source + at + ahead);
      __builtin_prefetch(planes.result + at + ahead, 1);
      i16x32 const even = ways[i].even.at<S>(sixteenths);
      i16x32 const odd = P.together == 1 ? ways[i].odd.at<S>(sixteenths) : even;
      u8x64 const codes = scaled<P>(load<u8x64>(planes.source + at), {even, odd});
      std::memcpy(planes.result + at, &codes, bytes);
    };
#pragma GCC unroll 2
    for (uint32_t i = 0; i < chunks - 1; ++i) scale_chunk(i, chunk);
    scale_chunk(chunks - 1, P.bytes_written - (chunks - 1) * chunk);
  }
}

template <Part P> void scale_bands(gain_planes const& planes, uint32_t first, uint32_t end) {
  WaysAcross ways;
  for (uint32_t i = 0; i < chunks; ++i) {
    auto const [even, odd] = spread<P, Slope::steep>(planes.gains, first, i);
    ways[i].even.set<Slope::gentle>(even, even);
    ways[i].odd.set<Slope::gentle>(odd, odd);
  }
  for (uint32_t band = first; band < end; ++band) {
    if (slope_of(planes.gains, band) == Slope::gentle) {
      scale_band<P, Slope::gentle>(planes, band, ways);
    } else {
      scale_band<P, Slope::steep>(planes, band, ways);
    }
  }
}

constexpr uint32_t bands = gain_rows - 1, top_bands = (bands + 1) / 2;

}  // namespace

void zel_gain_apply_luma_top(gain_planes const& planes) { scale_bands<luma>(planes, 0, top_bands); }
void zel_gain_apply_luma_bottom(gain_planes const& planes) { scale_bands<luma>(planes, top_bands, bands); }
void zel_gain_apply_chroma_top(gain_planes const& planes) { scale_bands<chroma>(planes, 0, top_bands); }
void zel_gain_apply_chroma_bottom(gain_planes const& planes) {
  scale_bands<chroma>(planes, top_bands, bands);
}

}  // namespace kernels
