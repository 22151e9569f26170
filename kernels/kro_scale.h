// From the sums of a convolution to output pixels, 32 channels at a time.
#pragma once
#include "kernels/dot.h"
#include "kernels/requant.h"
#include "kernels/sum_scale.h"

namespace kernels {

// Output channels whose sums are worked on together: two registers full.
inline constexpr uint32_t channels_together = 2 * per_register<int32_t>;

// The packed words and the biases of a group of 32 output channels, with harmless ones for those that the
// output lacks.
struct channel_scales {
  int32_t words[32], biases[32];
  channel_scales(int32_t const* group, uint32_t used) {
    std::memcpy(this, group, sizeof *this);
    for (uint32_t c = used; c < 32; ++c) words[c] = packed_scale::rounding_bit, biases[c] = 0;
  }
};

// Scaling a register of sums in lanes of 16 bits, which saturate only where the result does:
//
//   mul_fractions(pack(sums >> shift, ...), pack(factor, ...))
//
// It takes words that round, scales below 1 and sums that fit 32 bits with their bias: `usual` tells. No sum
// of products goes beyond `reach`.
struct short_scale {
  vec<int32_t> shift, factor;
  bool usual;
  short_scale(vec<int32_t> words, vec<int32_t> biases, int64_t reach) {
    constexpr int most_up = 3;
    int32_t const room = int32_t(std::max<int64_t>(INT32_MAX - reach, -1));
    vec<int32_t> const zero = {}, down = 20 - (words >> 10 & 31), up = down < 0 ? -down : zero;
    shift = down > 0 ? down : zero;
    factor = ((words & 1023) + 1024) * 2 << (up & most_up);
    usual = !any((~words & int32_t(packed_scale::rounding_bit)) | (up > most_up) | (biases > room) |
                 (biases < -room));
  }
};

// The scales of so many output channels, from `first` on in their group. Sums begin at `start`, and `store`
// turns those of C neighbouring pixels into elements, each as requant_packed_u8 would.
struct Scale8 {
  using sums = vec<int32_t>;
  int32_t const* words;
  sums start[2], shift[2];
  vec<int16_t> factor;  // in the order that packing two vectors of sums gives
  bool usual;

  // Keeps a reference to `group`.
  Scale8(channel_scales const& group, uint32_t first, int64_t reach) : words(group.words + first) {
    for (int half = 0; half < 2; ++half)
      start[half] = load<sums>(group.biases + first + half * per_register<int32_t>);
    short_scale const low(load<sums>(words), start[0], reach);
    short_scale const high(load<sums>(words + per_register<int32_t>), start[1], reach);
    shift[0] = low.shift, shift[1] = high.shift;
    factor = pack(low.factor, high.factor);
    usual = low.usual && high.usual;
  }

  template <int C> [[gnu::always_inline]] void store(uint8_t* out, sums const (*sum)[2]) const {
    if (usual) {
      sums const low = shift[0], high = shift[1];  // copies, which no store can change
      vec<int16_t> const by = factor;
      return store_packed<C>(
          out, [&](int i) { return mul_fractions(pack(sum[i][0] >> low, sum[i][1] >> high), by); });
    }
    sums copy[C][2];  // a call with the sums themselves would keep them in memory all the time
    unrolled<C>([&](auto i) { copy[i][0] = sum[i][0], copy[i][1] = sum[i][1]; });
    store_unusual<C>(out, copy);
  }

 private:
  // With any word. A sum may need 33 bits with its bias, so it is halved.
  sums scaled(sums sum, int half) const {
    using wrapping = vec<uint32_t>;
    constexpr int most = 4096;  // gives 255 with any mantissa, as more would
    auto const word = load<sums>(words + half * per_register<int32_t>), bias = start[half];
    sums const products = sums(wrapping(sum) - wrapping(bias)), shift = (word >> 10 & 31) - 20, zero = {};
    sums const halved = (products >> 1) + (bias >> 1) + (products & bias & 1), odd = (products ^ bias) & 1;
    sums const low = halved > 0 ? halved : zero, small = low < most ? low : zero + most;
    sums const up = shift > 0 ? shift : zero, down = shift < 0 ? -1 - shift : zero;
    sums const steps = shift < 0 ? low >> down : (halved < 0 ? zero : small * 2 + odd) << up;
    sums const mantissa = (word & 1023) + 1024, rounding = (word >> 22 & 1) << 13;
    return ((steps < most ? steps : zero + most) * mantissa + rounding) >> 14;
  }

  template <int C> [[gnu::noinline]] void store_unusual(uint8_t* out, sums const (*sum)[2]) const {
    store_packed<C>(out, [&](int i) { return pack(scaled(sum[i][0], 0), scaled(sum[i][1], 1)); });
  }

  // Two pixels fill a register with their codes; packing has mixed their channels in fours.
  template <int C> [[gnu::always_inline]] static void store_packed(uint8_t* out, auto const& scaled) {
    static constexpr auto order = [] {
      constexpr int groups = register_bytes / 16;
      std::array<int32_t, 4 * groups> of = {};
      for (int i = 0; i < 4 * groups; ++i) of[i] = i % groups * 4 + i / groups;
      return of;
    }();
    unrolled<(C + 1) / 2>([&](auto half) __attribute__((always_inline)) {
      constexpr int i = 2 * half, next = std::min(i + 1, C - 1);
      sums const codes = sums(pack_codes(scaled(i), scaled(next)));
      sums const pixels = __builtin_shuffle(codes, load<sums>(order.data()));
      if constexpr (channels_together == 32) {
        std::memcpy(out + i * 32, &pixels, next > i ? 64 : 32);
      } else {
        std::memcpy(out + i * 32, &pixels, channels_together);
        if (next > i)
          std::memcpy(out + next * 32, reinterpret_cast<char const*>(&pixels) + channels_together,
                      channels_together);
      }
    });
  }
};

// The scales of channels with elements of 16 bits, from `first` on in their group. They take sums without
// their lowest 8 bits, which may come times 2^more, and give what requant_packed_u16 would. With `more`, far
// larger scales are usual; of others nothing is right.
inline sum_scale long_scale(channel_scales const& group, uint32_t first, int more = 0) {
  auto const words = load<vec<int32_t>>(group.words + first),
             biases = load<vec<int32_t>>(group.biases + first);
  sum_scale scale((words & 1023) + 1024, 26 + more - (words >> 10 & 31), biases << more, words >> 22 & 1);
  scale.usual &= !any(biases << more >> more != biases);
  return scale;
}

// The same for elements of 16 bits, as requant_packed_u16 would. Their sums come in two, of the low and of
// the high bytes: joined in 32 bits before the lowest 8 are dropped, they could overflow.
class Scale16 {
  using sums = vec<int32_t>;

 public:
  sums start[2] = {};

  Scale16(channel_scales const& group, uint32_t first, int64_t reach) {
    auto const are_usual = [&](int more) {
      more_ = more;
      for (int half = 0; half < 2; ++half)
        scale_[half] = long_scale(group, first + half * per_register<int32_t>, more);
      return scale_[0].usual && scale_[1].usual;
    };
    int const room = std::countl_zero(uint64_t(2 * reach)) - 33;  // of joined sums, in 32 bits
    if (!are_usual(0) && !(room > 0 && are_usual(std::min(room, 8)))) are_usual(0);
  }

  template <int C> [[gnu::always_inline]] void store(uint8_t* out, sums const (*sum)[2]) const {
    sums codes[C][2];
    unrolled<2 * C>([&](auto i) {
      constexpr int column = i / 2, half = i % 2;
      codes[column][half] = ((sum[2 * column][half] >> 8) + sum[2 * column + 1][half]) << more_;
    });
    if (scale_[0].usual && scale_[1].usual)
      store_pairs<C>(out, codes, [&](sums joined, int half) { return to_words(scale_[half](joined)); });
    else
      store_unusual<C>(out, codes);
  }

 private:
  // Two columns are interleaved; a last one without a partner fills both places.
  template <int C>
  [[gnu::always_inline]] static void store_pairs(uint8_t* out, sums const (&sum)[C][2], auto const& code) {
    unrolled<C + C % 2>([&](auto i) {
      constexpr int column = i / 2 * 2, half = i % 2;
      sums const pair = code(sum[column][half], half) | code(sum[std::min(column + 1, C - 1)][half], half)
                                                            << 16;
      kernels::store(out + column / 2 * 128 + half * sizeof pair, pair);
    });
  }
  template <int C> [[gnu::noinline]] void store_unusual(uint8_t* out, sums const (&sum)[C][2]) const {
    store_pairs<C>(out, sum, [&](sums joined, int half) {
      return scale_[half].usual ? to_words(scale_[half](joined)) : scale_[half].in_doubles(joined);
    });
  }

  sum_scale scale_[2];
  int more_;  // see long_scale
};

}  // namespace kernels
