// What op code may ask of a tensor.
//
// `view_of(t)` says where its elements lie, for the functions of kernels/. `values` adds what the codes mean,
// so that an op can be written once, in real numbers, for every tensor class. A Tensor converts to `values`.
#pragma once
#include "include/tensor.h"
#include "kernels/each.h"

struct values {
  kernels::view at;
  Interface const* codes;
  values(kernels::view const& v, Interface const* i) : at(v), codes(i) {}
  values(Tensor const& t) : values(view_of(t), t.interface()) {}
};
inline values part(values const& v, coords start, coords size, coords every = {1, 1, 1, 1}) {
  return {kernels::part(v.at, start, size, every), v.codes};
}

struct real_operand : kernels::operand {
  Interface const* codes;
  void* coded;
  alignas(128) float real[kernels::brick::most];
  explicit real_operand(values const& v) : operand(v.at), codes(v.codes) {}
  float const* read(kernels::brick const& b) {
    return codes->read_floats(real, operand::read(b), b.count), real;
  }
  float* write(kernels::brick const& b) { return coded = operand::write(b), real; }
  void written(kernels::brick const& b) { codes->write_floats(coded, real, b.count), operand::written(b); }
};

template <class F, std::same_as<values>... In> void pointwise_values(values out, F f, In... in) {
  if ((empty(in.at) || ...)) return;
  join_rows(out.at, in.at...);
  if constexpr (sizeof...(in) == 1)
    if (out.at.order.bytes == 1 && (in.at.order.bytes, ...) == 1) {  // of one byte: a table
      uint8_t code[256];
      float real[256];
      for (int i = 0; i < 256; ++i) code[i] = i;
      (in.codes->read_floats(real, code, 256), ...);
      kernels::run(f, 256, real, real);
      out.codes->write_floats(code, real, 256);
      return each(out.at, kernels::tabulated([&](uint8_t q) { return code[q]; }), in.at...);
    }
  ((in.at = repeated(in.at, out.at.size)), ...);
  compute(out.at, f, real_operand(out), real_operand(in)...);
}

// out = f(in...) in real numbers. Where the extents of an axis differ, an input's first element there serves
// all. Returns 0, the status of the op.
template <class F, class... In> int pointwise(values const& out, F f, In const&... in) {
  return pointwise_values(out, f, values(in)...), 0;
}

// out = in: bit by bit where both encodings are equal, else converted. 255, and nothing is written, where an
// axis of `in` is neither 1 nor as long as that of `out`.
inline int assign(values const& out, values const& in) {
  for (int i = 0; i < 4; ++i)
    if (in.at.size[i] != 1 && in.at.size[i] != out.at.size[i]) return 255;
  if (out.codes->compare_equal(*in.codes)) return copy(out.at, in.at), 0;
  return pointwise(
      out, [](float x) { return x; }, in);
}

// n channels of a pixel, from `at` on, as real values; 2048 at most.
inline void read_channels(values const& v, coords at, uint32_t n, float* to) {
  char codes[kernels::brick::most * 4];
  void* start = codes;
  copy(kernels::flat(&start, v.at.order.bytes, {1, 1, 1, n}), part(v.at, at, {1, 1, 1, n}));
  v.codes->read_floats(to, codes, n);
}
inline void write_channels(values const& v, coords at, uint32_t n, float const* from) {
  char codes[kernels::brick::most * 4];
  void* start = codes;
  v.codes->write_floats(codes, from, n);
  copy(part(v.at, at, {1, 1, 1, n}), kernels::flat(&start, v.at.order.bytes, {1, 1, 1, n}));
}

// One element: how ops read scalar parameters. Of a tensor without elements, 0.
inline float value(Tensor const& t, coords at = {}) {
  float x = 0;
  if (!empty(view_of(t))) read_channels(t, at, 1, &x);
  return x;
}

// Copies a parameter constant into its struct; false where it is shorter. Its numbers are not checked.
template <class P> bool record(Tensor const& t, P& parameters) {
  kernels::view const v = view_of(t);
  if (empty(v) || !v.order.flat() || v.size[0] * v.order.step[0] * v.order.bytes < sizeof parameters)
    return false;
  std::memcpy(&parameters, v.at<void>({}), sizeof parameters);
  return true;
}

// Whether `in` is nowhere longer than `out`, so that all of it can be copied there.
inline bool covers(Tensor const& out, Tensor const& in) {
  coords const to = view_of(out).size, from = view_of(in).size;
  return from[0] <= to[0] && from[1] <= to[1] && from[2] <= to[2] && from[3] <= to[3];
}
