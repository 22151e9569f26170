// A part of a tensor, with padding around it where it reaches beyond, as ops that run do it.
#pragma once
#include "include/op_unit.h"

// out(c) = in(c + after - before), converted where the encodings differ, and the element `pad` outside.
inline int copy_window(values const& out, values const& in, Shape4 const& before, Shape4 const& after,
                       uint32_t pad) {
  std::array<int64_t, 4> start;
  for (int i = 0; i < 4; ++i) start[i] = int64_t(after.dims[i]) - before.dims[i];
  if (out.codes->compare_equal(*in.codes)) {
    kernels::copy_window(out.at, in.at, start, &pad);
    return 0;
  }
  fill(out.at, pad);
  coords to, from, size;
  for (int i = 0; i < 4; ++i) {
    int64_t const first = std::max<int64_t>(-start[i], 0);
    int64_t const end = std::min<int64_t>(in.at.size[i] - start[i], out.at.size[i]);
    if (end <= first) return 0;
    to[i] = first;
    from[i] = first + start[i];
    size[i] = end - first;
  }
  return assign_repeated(part(out, to, size), part(in, from, size));
}

// What is added in front of each axis and behind it, as the pairs of a tensor [1,1,4,2] say. Negative amounts
// count as 0.
struct Paddings {
  coords before, after;

  explicit Paddings(Tensor const& pairs) {
    auto const amount = [&](uint32_t axis, uint32_t side) {
      return kernels::to_uint(std::trunc(std::fmax(value(pairs, {0, 0, axis, side}), 0.0f)));
    };
    for (uint32_t i = 0; i < 4; ++i) before[i] = amount(i, 0), after[i] = amount(i, 1);
  }
  // Whether they make `whole` of an image of this size.
  bool make(coords const& whole, coords const& size) const {
    for (int i = 0; i < 4; ++i)
      if (uint64_t(before[i]) + size[i] + after[i] != whole[i]) return false;
    return true;
  }
};

// All bits of a whole number.
inline uint32_t whole_bits(Tensor const& t) {
  uint32_t bits = 0;  // a float would round them
  return t.get_dtype_intfc().dtype == DType::Int32 && record(t, bits) ? bits : uint32_t(whole_value(t));
}

// The bits of one element of `out` with the pad value, which is a number for float tensors, else a code.
inline uint32_t pad_code(Tensor const& out, Tensor const& pad) {
  DType const type = out.get_dtype_intfc().dtype;
  bool const is_number = type == DType::Float32 || type == DType::Float16;
  if (!is_number || std::isnan(value(pad))) return whole_bits(pad);
  uint32_t bits = 0;
  out.interface()->write_float(&bits, value(pad));
  return bits;
}
