// From sums of 32 bits to codes, where the product on the way needs more.
#pragma once
#include <array>
#include <bit>

#include "kernels/vectors.h"

namespace kernels {

// (sum + bias) * multiplier / 2^shift for a register of sums, rounded down or, where `rounds` is 1, to the
// nearest integer. Multipliers are below 2^16, shifts from -31 to 62.
class sum_scale {
  using ints = vec<int32_t>;

 public:
  sum_scale() = default;
  sum_scale(ints multiplier, ints shift, ints bias, ints rounds) {
    ints const up = 32 - shift, most = (up & 31) + 1;
    usual = !any((up < 0) | (up > 30) | (multiplier << most >> most != multiplier));
    if (usual) {
      even_ = multiplier << up;
      odd_ = odd_to_even(even_);
      auto const offset = [](ints bias, ints factor, ints rounds) {
        return multiply_even(bias, factor) + ((vec<int64_t>(rounds) & 1) << 31);
      };
      even_offset_ = offset(bias, even_, rounds);
      odd_offset_ = offset(odd_to_even(bias), odd_, odd_to_even(rounds));
      return;
    }
    halves const m = std::bit_cast<halves>(multiplier), s = std::bit_cast<halves>(shift);
    halves const b = std::bit_cast<halves>(bias), r = std::bit_cast<halves>(rounds);
    for (int i = 0; i < 2; ++i) {
      auto const power = (1023 - __builtin_convertvector(s[i], vec<int64_t>)) << 52;  // of two, as a double
      factor_[i] = reals(power) * __builtin_convertvector(m[i], reals);
      offset_[i] =
          factor_[i] * __builtin_convertvector(b[i], reals) + __builtin_convertvector(r[i], reals) / 2;
    }
  }

  // Whether the products fit 64 bits such that their upper half is the result, as nearly always.
  bool usual;

  // If so. The even and the odd lanes are worked on apart, in the 64 bits that a pair shares.
  [[gnu::always_inline]] ints operator()(ints sums) const {
    auto const even = ints(multiply_even(sums, even_) + even_offset_);
    auto const odd = ints(multiply_even(odd_to_even(sums), odd_) + odd_offset_);
    return upper_halves(even, odd, std::make_index_sequence<per_register<int32_t>>());
  }

  // If not, cut off at 0 and at the largest code of 16 bits. Doubles hold all of these products exactly.
  ints in_doubles(ints sums) const {
    halves parts = std::bit_cast<halves>(sums);
    for (int i = 0; i < 2; ++i) {
      reals const zero = {}, most = zero + UINT16_MAX;
      reals const x = __builtin_convertvector(parts[i], reals) * factor_[i] + offset_[i],
                  low = x > zero ? x : zero;
      parts[i] = __builtin_convertvector(low < most ? low : most, half);
    }
    return std::bit_cast<ints>(parts);
  }

 private:
  template <size_t... lane> static ints upper_halves(ints even, ints odd, std::index_sequence<lane...>) {
    constexpr size_t all = sizeof...(lane);
    return __builtin_shufflevector(even, odd, (lane | 1) + lane % 2 * all...);
  }

  using reals = vec<double>;
  using half __attribute__((vector_size(register_bytes / 2))) = int32_t;
  using halves = std::array<half, 2>;

  ints even_, odd_;
  vec<int64_t> even_offset_, odd_offset_;
  reals factor_[2], offset_[2];
};

// Cut off at the ends of 16 bits.
inline vec<int32_t> to_words(vec<int32_t> codes) {
  vec<int32_t> const zero = {}, most = zero + UINT16_MAX, positive = codes > zero ? codes : zero;
  return positive < most ? positive : most;
}

}  // namespace kernels
