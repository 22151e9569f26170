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

// Such factors in their two tensors, a run at once.
struct mantissas_and_shifts {
  values mantissas, shifts;

  void read(coords at, coords run, float* to) const {
    float m[run_length], s[run_length];
    read_run(mantissas, at, run, m);
    read_run(shifts, at, run, s);
    for (uint32_t i = 0; i < run[2] * run[3]; ++i) to[i] = mantissa_shift(m[i], s[i]).value();
  }
  void write(coords at, coords run, float const* from) const {
    float m[run_length], s[run_length];
    for (uint32_t i = 0; i < run[2] * run[3]; ++i) {
      mantissa_shift const pair(from[i]);
      m[i] = pair.mantissa_code(), s[i] = pair.shift_code();
    }
    write_run(mantissas, at, run, m);
    write_run(shifts, at, run, s);
  }
};
