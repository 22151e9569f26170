// A part of a tensor, with padding around it where it reaches beyond.
#pragma once
#include "include/op_unit.h"

using Shape4 = TensorShape<4>;

// out(c) = in(c + after - before), converted where the encodings differ, and the code `pad` outside.
inline int copy_window(values const& out, values const& in, Shape4 const& before, Shape4 const& after,
                       uint32_t pad) {
  std::array<int64_t, 4> start;
  for (int i = 0; i < 4; ++i) start[i] = int64_t(after.dims[i]) - before.dims[i];
  if (out.codes->compare_equal(*in.codes)) return kernels::copy_window(out.at, in.at, start, &pad), 0;
  coords to, from, size;
  for (int i = 0; i < 4; ++i) {
    int64_t const first = std::clamp<int64_t>(-start[i], 0, out.at.size[i]);
    int64_t const last = std::clamp<int64_t>(in.at.size[i] - start[i], first, out.at.size[i]);
    to[i] = first, from[i] = first + start[i], size[i] = last - first;
  }
  void* one = &pad;
  copy(out.at, kernels::flat(&one, out.at.order.bytes, {1, 1, 1, 1}));
  return assign(part(out, to, size), part(in, from, size));
}

// One element of `out` with the pad value: a number for float tensors, else a code.
inline uint32_t pad_code(Tensor const& out, Tensor const& pad) {
  float const x = value(pad);
  uint32_t code = kernels::to_int(std::trunc(x));
  DType const type = out.get_dtype_intfc().dtype;
  bool const number =
      (type == DType::Float32 || type == DType::Float16) && !std::isnan(x);  // a NaN: all ones
  if (number) out.interface()->write_float(&code, x);
  return code;
}
