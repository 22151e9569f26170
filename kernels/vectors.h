// Vector registers as types: arithmetic on them works lane by lane.
#pragma once
#include <cstdint>
#include <cstring>

namespace kernels {

using i32x16 = int32_t __attribute__((vector_size(64)));
using i16x32 = int16_t __attribute__((vector_size(64)));
using i8x64 = int8_t __attribute__((vector_size(64)));
using u8x16 = uint8_t __attribute__((vector_size(16)));
using u8x64 = uint8_t __attribute__((vector_size(64)));

// One lane for each channel of a pixel.
template <class T> using x32 __attribute__((vector_size(32 * sizeof(T)))) = T;

// From any address.
template <class V> V load(void const* from) {
  V v;
  std::memcpy(&v, from, sizeof v);
  return v;
}

}  // namespace kernels
