// From the sums of a convolution to output pixels, 32 channels at a time.
#pragma once
#ifdef __AVX512BW__
#include <immintrin.h>
#endif

#include "kernels/requant.h"
#include "kernels/sum_scale.h"

namespace kernels {

// The scales of 32 output channels: their 32 packed words, then their 32 biases. Sums begin at `start`, and
// `store` turns those of C neighbouring pixels into elements, each as requant_packed_u8 would.
struct Scale8 {
  int32_t const* group;
  i32x16 start[2], shift[2];
  i16x32 factor;      // in the order that packing two vectors of sums gives
  bool usual = true;  // see store_usual

  // `used` channels are real; no sum of products goes beyond `reach`.
  Scale8(int32_t const* group, uint32_t used, int64_t reach) : group(group) {
    for (uint32_t c = 0; c < 32; ++c) {
      packed_scale const scale(c < used ? group[c] : packed_scale::rounding_bit);
      int32_t const bias = c < used ? group[c + 32] : 0, up = scale.shift - 20;
      usual &= scale.rounds && up <= 3 && std::abs(int64_t(bias)) + reach <= INT32_MAX;
      start[c / 16][c % 16] = bias;
      shift[c / 16][c % 16] = std::max(-up, 0);
      factor[c / 4 % 4 * 8 + c / 16 * 4 + c % 4] = int16_t(scale.mantissa * 2 << std::clamp(up, 0, 3));
    }
  }

  template <int C> void store(uint8_t* out, i32x16 const (*sum)[2]) const {
#ifdef __AVX512BW__
    if (usual) return store_usual<C>(out, sum);
#endif
    i32x16 copy[C][2];  // the sums themselves stay in registers only if no loop picks single ones
    for (int i = 0; i < C; ++i)
      for (int half = 0; half < 2; ++half) copy[i][half] = sum[i][half];
    for (int i = 0; i < C; ++i)
      for (int c = 0; c < 32; ++c) {
        uint32_t const bias = group[c + 32], products = uint32_t(copy[i][c / 16][c % 16]) - bias;
        out[i * 32 + c] = requant_packed_u8(products, bias, group[c]);
      }
  }

#ifdef __AVX512BW__
  // In lanes of 16 bits, which saturate only where the result does. It takes words that round, scales below 1
  // and sums that fit 32 bits with their bias, which nearly all groups have.
  template <int C> void store_usual(uint8_t* out, i32x16 const (*sum)[2]) const {
    i32x16 const order{0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15};
    i32x16 const low = shift[0], high = shift[1];
    __m512i const by = __m512i(factor);
    auto const scaled = [&](int i) {
      __m512i const both = _mm512_packs_epi32(__m512i(sum[i][0] >> low), __m512i(sum[i][1] >> high));
      return _mm512_mulhrs_epi16(both, by);
    };
    for (int i = 0; i < C; i += 2) {
      bool const pair = i + 1 < C;
      i32x16 pixels = i32x16(_mm512_packus_epi16(scaled(i), scaled(i + pair)));
      pixels = __builtin_shuffle(pixels, order);
      std::memcpy(out + i * 32, &pixels, pair ? 64 : 32);
    }
  }
#endif
};

// The same for elements of 16 bits, as requant_packed_u16 would. Their sums come in two, of the low and of
// the high bytes: joined in 32 bits before the lowest 8 are dropped, they could overflow.
class Scale16 {
 public:
  i32x16 start[2] = {};

  Scale16(int32_t const* group, uint32_t used, int64_t /* reach */) {
    for (uint32_t c = 0; c < 32; ++c) {
      packed_scale const scale(c < used ? group[c] : 0);
      int const down = std::max(26 - scale.shift, 0);
      int64_t const multiplier = scale.mantissa << std::max(scale.shift - 26, 0);
      int64_t const bias = c < used ? group[c + 32] : 0;
      halves_[c / 16].set(c % 16, multiplier, bias * multiplier + (scale.rounds << down >> 1), down);
    }
  }

  // Two columns are interleaved; a last one without a partner fills both places.
  template <int C> void store(uint8_t* out, i32x16 const (*sum)[2]) const {
    auto const codes = [&](int i, int half) {
      return halves_[half]((sum[2 * i][half] >> 8) + sum[2 * i + 1][half], UINT16_MAX);
    };
    for (int i = 0; i < C; i += 2)
      for (int half = 0; half < 2; ++half) {
        i32x16 const pair = codes(i, half) | codes(std::min(i + 1, C - 1), half) << 16;
        std::memcpy(out + i / 2 * 128 + half * 64, &pair, sizeof pair);
      }
  }

 private:
  sum_scale halves_[2];
};

}  // namespace kernels
