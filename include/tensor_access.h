// What op code may ask of a tensor.
//
// `view_of(t)` says where its elements lie, for the functions of kernels/. `values` adds what the codes mean,
// so that an op can be written once, in real numbers, for every tensor class. A Tensor converts to `values`.
//
// A stored graph may pair tensors of any extents. Every function here stays inside its tensors all the same,
// but for `part` and the channel functions, which trust their coordinates: ask `contains` first.
#pragma once
#include <optional>

#include "include/status.h"
#include "include/tensor.h"
#include "kernels/each.h"

struct values {
  kernels::view at;
  Interface const* codes;
  values(kernels::view const& v, Interface const* i) : at(v), codes(i) {}
  values(Tensor const& t) : values(view_of(t), t.interface()) {}
};

// `size` elements of v from `start` on, `every` apart.
inline values part(values const& v, coords start, coords size, coords every = {1, 1, 1, 1}) {
  return {kernels::part(v.at, start, size, every), v.codes};
}

inline bool same_extents(values const& a, values const& b) { return a.at.size == b.at.size; }

// Whether v has `size` elements from `start` on.
inline bool contains(values const& v, coords start, coords size) {
  for (int i = 0; i < 4; ++i)
    if (uint64_t(start[i]) + size[i] > v.at.size[i]) return false;
  return true;
}

// Every element becomes 0.
inline void clear(values const& out) {
  uint32_t zero = 0;
  out.codes->write_float(&zero, 0);
  fill(out.at, zero);
}

// The first elements of `out` along each axis, as many as `in` has, for an op that has a result only for
// these: the others become 0. Nothing where there are not so many.
inline std::optional<values> front(values const& out, values const& in) {
  if (!contains(out, {}, in.at.size)) return std::nullopt;
  if (out.at.size != in.at.size) clear(out);
  return part(out, {}, in.at.size);
}

namespace pelk {

// An operand of `kernels::compute` whose elements are real numbers, however they are stored.
class RealOperand : public kernels::operand {
 public:
  explicit RealOperand(values const& v) : operand(v.at), codes_(v.codes) {}

  float const* read(kernels::brick const& b) {
    codes_->read_floats(real_, operand::read(b), b.count);
    return real_;
  }
  float* write(kernels::brick const&) { return real_; }
  void written(kernels::brick const& b) {
    codes_->write_floats(operand::write(b), real_, b.count);
    operand::written(b);
  }

 private:
  Interface const* codes_;
  alignas(128) float real_[kernels::brick::most];
};

// f from bytes to bytes is worked out only once for each code.
template <class F> kernels::tabulated table_of(Interface const& out, F f, Interface const& in) {
  uint8_t codes[256];
  float real[256];
  for (int i = 0; i < 256; ++i) codes[i] = uint8_t(i);
  in.read_floats(real, codes, 256);
  kernels::run(f, 256, real, real);
  out.write_floats(codes, real, 256);
  return kernels::tabulated([&](uint8_t code) { return codes[code]; });
}

template <class F, std::same_as<values>... In> int compute_real(values out, F f, In... in) {
  if ((empty(in.at) || ...)) return empty(out.at) ? 0 : status::error;
  if constexpr (sizeof...(in) == 1)
    if (out.at.order.bytes == 1 && ((in.at.order.bytes == 1) && ...)) {
      each(out.at, table_of(*out.codes, f, *in.codes...), in.at...);
      return 0;
    }
  join_rows(out.at, in.at...);
  compute(out.at, f, RealOperand(out), RealOperand({repeated(in.at, out.at.size), in.codes})...);
  return 0;
}

}  // namespace pelk

// ---- Whole tensors. Each function returns the status of the op, and writes nothing where that is not 0.

// out = f(in...) in real numbers. Where the extents of an axis differ, an input's first element there serves
// all. An error where an input has none.
template <class F, class... In> int pointwise(values const& out, F f, In const&... in) {
  return pelk::compute_real(out, f, values(in)...);
}

// Four ways of out = in. Where both encodings are equal it is a copy, bit by bit, else the numbers are
// converted.

// An axis of length 1 is repeated along that of `out`. An error where another has not the length of its own.
inline int assign_repeated(values const& out, values const& in) {
  for (int i = 0; i < 4; ++i)
    if (in.at.size[i] != 1 && in.at.size[i] != out.at.size[i]) return status::error;
  if (!out.codes->compare_equal(*in.codes)) return pointwise(out, std::identity(), in);
  copy(out.at, in.at);
  return 0;
}

// Each element goes to its own coordinates, and the rest of `out` becomes 0. An error where `out` is shorter.
inline int assign_front(Tensor& out, Tensor const& in) {
  auto const to = front(out, in);
  return to ? assign_repeated(*to, in) : status::error;
}

// The same by a lane from stored elements to stored elements, whose types must be those of the tensors.
template <class Lane> int assign_codes(Tensor& out, Lane const& lane, Tensor const& in) {
  auto const to = front(out, in);
  if (!to) return status::error;
  each(to->at, lane, view_of(in));
  return 0;
}

// Under other extents: the elements keep their order, the last axis fastest, and what is left of `out`
// becomes 0. An error where `out` has fewer. Throws std::runtime_error where the rank of `in` is not 4.
inline int assign_reshaped(Tensor& out, Tensor const& in) {
  uint64_t const room = count(view_of(out)), elements = count(view_of(in));
  if (room < elements) return status::error;
  if (room > elements) clear(out);
  pelk::tensor_copy_4d(out, in);
  return 0;
}

// ---- A few elements

// n channels of a pixel, from `at` on, as real values; 2048 at most. Those of a flat tensor lie side by side.
inline bool lie_side_by_side(kernels::view const& v) { return v.order.flat() && v.every[3] == 1; }
inline void read_channels(values const& v, coords at, uint32_t n, float* to) {
  if (lie_side_by_side(v.at)) return v.codes->read_floats(to, v.at.at<void>(at), n);
  alignas(float) char codes[kernels::brick::most * 4];
  void* start = codes;
  copy(kernels::flat(&start, v.at.order.bytes, {1, 1, 1, n}), part(v.at, at, {1, 1, 1, n}));
  v.codes->read_floats(to, codes, n);
}
inline void write_channels(values const& v, coords at, uint32_t n, float const* from) {
  if (lie_side_by_side(v.at)) return v.codes->write_floats(v.at.at<void>(at), from, n);
  alignas(float) char codes[kernels::brick::most * 4];
  void* start = codes;
  v.codes->write_floats(codes, from, n);
  copy(part(v.at, at, {1, 1, 1, n}), kernels::flat(&start, v.at.order.bytes, {1, 1, 1, n}));
}

// One element: how ops read scalar parameters. 0 where the tensor has no such element.
inline float value(Tensor const& t, coords at = {}) {
  values const all = t;
  return contains(all, at, {1, 1, 1, 1}) ? all.codes->read_float(all.at.at<void>(at)) : 0;
}

// The same without its fraction; -1 for a NaN.
inline int32_t whole_value(Tensor const& t, coords at = {}) {
  return kernels::to_int(std::trunc(value(t, at)));
}

// A flat tensor's elements, where it has n at least, and all of its first vector; else null.
template <class T> T* elements(Tensor const& t, uint64_t n) {
  kernels::view const v = view_of(t);
  bool const has_room = v.order.flat() && count(v) >= std::max<uint64_t>(n, v.size[3]);
  return has_room ? static_cast<T*>(t.raw_data()) : nullptr;
}

// Copies a parameter constant into its struct; false where it is shorter. Its numbers are not checked.
template <class P> bool record(Tensor const& t, P& parameters) {
  kernels::view const v = view_of(t);
  if (empty(v) || !v.order.flat() || v.size[0] * v.order.step[0] * v.order.bytes < sizeof parameters)
    return false;
  std::memcpy(&parameters, v.at<void>({}), sizeof parameters);
  return true;
}
