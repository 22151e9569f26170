// The elements of a tensor under other extents, in the same order, the last axis fastest.
#pragma once
#include "include/log.h"
#include "include/op_unit.h"

namespace reshape {

// A flat tensor under other extents is the same memory.
inline values flat_as(values const& v, coords size) {
  return {kernels::flat(v.at.blocks, v.at.order.bytes, size), v.codes};
}

// out = in, where one of them is flat. 255 where their numbers of elements differ.
inline int copy(Tensor& out, Tensor const& in) {
  values const to = out, from = in;
  if (count(to.at) != count(from.at)) return status::error;
  if (to.at.order.flat()) return assign_repeated(flat_as(to, from.at.size), from);
  if (from.at.order.flat()) return assign_repeated(to, flat_as(from, to.at.size));
  return assign_reshaped(out, in);
}

// The same for codes, whatever they mean. The messages are for scales and offsets that differ.
inline int copy_codes(LayoutTensor& out, LayoutTensor const& in, char const* scales, char const* offsets) {
  if (is_quantized(in.def().dtype)) {
    if (!(out.interface_scale() == in.interface_scale())) log_line(scales);
    if (out.interface_offset() != in.interface_offset()) log_line(offsets);
  }
  if (out.total_storage_elements() != count(view_of(in))) return status::error;
  kernels::copy(flat_as(out, view_of(in).size).at, view_of(in));
  return 0;
}

// The output lies where the input does, in this run.
template <class T> int share(T& out, T const& in) {
  if (out.total_storage_elements() != in.total_storage_elements()) return status::error;
  share_storage(out, in);
  return 0;
}

}  // namespace reshape

// The output takes its place in the storage of its input, once for all runs.
template <class T> int no_translate_inplace_alloc(T& out, T const& in) {
  share_storage(out, in);
  return 0;
}
