// A part of a tensor, with padding around it where it reaches beyond.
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

// The bits of one element of `out` with the pad value, which is a number for float tensors, else a code.
inline uint32_t pad_code(Tensor const& out, Tensor const& pad) {
  DType const type = out.get_dtype_intfc().dtype;
  bool const number = type == DType::Float32 || type == DType::Float16;
  uint32_t bits = 0;
  if (!number && pad.get_dtype_intfc().dtype == DType::Int32 && record(pad, bits)) return bits;  // all 32
  float const x = value(pad);
  if (!number || std::isnan(x)) return kernels::to_int(std::trunc(x));  // of a NaN, all ones
  out.interface()->write_float(&bits, x);
  return bits;
}
