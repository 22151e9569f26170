// Factors as normalisations hand them on, in two tensors: mantissa * 2^-(15 + shift), both of 16 bits.
#pragma once
#include <bit>

#include "internal_includes/reduction.h"

struct mantissa_shift {
  int16_t mantissa, shift;

  mantissa_shift(float m, float s) : mantissa(int16_t(uint16_t(m))), shift(int16_t(uint16_t(s))) {}
  // 0 becomes 2^-127.
  explicit mantissa_shift(float x) {
    uint32_t const bits = std::bit_cast<uint32_t>(x);
    uint32_t const rounded = ((0x40000000 | (bits & 0x7FFFFF) << 7) + 0x8000) >> 16;
    int const positive = int(rounded < 0x8000 ? rounded : 0x7FFF);
    mantissa = int16_t(x < 0 ? -positive : positive);
    shift = int16_t(-kernels::exponent_of(x));
  }

  float value() const {
    int const exponent = 127 - 15 - shift;  // no branch, so that loops of this run on vectors
    float const power = std::bit_cast<float>(uint32_t(exponent < 255 ? exponent : 254) << 23);
    return exponent > 0 ? float(mantissa) * power : 0;
  }
  // As elements of tensors of unsigned codes.
  float mantissa_code() const { return float(uint16_t(mantissa)); }
  float shift_code() const { return float(uint16_t(shift)); }
};

// Such factors in their two tensors, which are flat, a run at once.
struct mantissas_and_shifts {
  kernels::view mantissas, shifts;

  mantissas_and_shifts(cls::QuantUint16 const& m, cls::QuantUint16 const& s)
      : mantissas(view_of(m)), shifts(view_of(s)) {}

  void read(coords at, coords run, float* to) const {
    each(at, run, [=](uint32_t i, uint16_t m, uint16_t s) { to[i] = mantissa_shift(m, s).value(); });
  }
  void write(coords at, coords run, float const* from) const {
    each(at, run, [=](uint32_t i, uint16_t& m, uint16_t& s) {
      mantissa_shift const pair(from[i]);
      m = uint16_t(pair.mantissa), s = uint16_t(pair.shift);
    });
  }

 private:
  // f(i, mantissa, shift). A run of one channel may come from pixels that have many.
  template <class F> void each(coords at, coords run, F f) const {
    uint16_t *const m = mantissas.at<uint16_t>(at), *const s = shifts.at<uint16_t>(at);
    size_t const m_column = mantissas.order.step[2], s_column = shifts.order.step[2];
    if (run[3] == 1) {
      for (uint32_t i = 0; i < run[2]; ++i) f(i, m[i * m_column], s[i * s_column]);
      return;
    }
    for (uint32_t x = 0; x < run[2]; ++x)
      for (uint32_t c = 0; c < run[3]; ++c) f(x * run[3] + c, m[x * m_column + c], s[x * s_column + c]);
  }
};
