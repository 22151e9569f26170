// Small ops for tests of whatever works with ops, written as any op unit is. toy_ops() registers them.
#pragma once
#include <mutex>

#include "include/op_unit.h"

namespace test {
// Rows stay for the life of the process, which may run many tests that need them.
template <void (*rows)()> void register_once() {
  static std::once_flag registered;
  std::call_once(registered, rows);
}
}  // namespace test

template <class T> int toy_add_impl(T& out, Tensor const& a, Tensor const& b) {
  return pointwise(out, std::plus<float>(), a, b);
}

template <class T> int toy_negate_impl(T& out, T const& in) {
  return pointwise(out, std::negate<float>(), in);
}

// The smaller ones, and the larger ones.
template <class T> int toy_sort_impl(T& low, T& high, T const& a, T const& b) {
  return pointwise(low, fminf, a, b) | pointwise(high, fmaxf, a, b);
}

template <class T> int toy_sum_impl(T& out, T const& first, Vector<T const*> const& more) {
  int status = assign_repeated(out, first);
  for (size_t i = 0; i < more.size(); ++i) status |= pointwise(out, std::plus<float>(), out, more[i]);
  return status;
}

// Each output is one channel of the input.
template <class T> int toy_split_impl(Vector<T*> const& out, T const& in) {
  auto [b, h, w, d] = view_of(in).size;
  if (d != out.size()) return 255;
  for (uint32_t i = 0; i < d; ++i)
    if (int const status = assign_repeated(out[i], part(in, {0, 0, 0, i}, {b, h, w, 1}))) return status;
  return 0;
}

template <class T> int toy_same_impl(T&, T const&) { return 0; }
template <class T> int toy_same_place(T& out, T const& in) {
  share_storage(out, in);
  return 0;
}

template <class T> int toy_mean_impl(T& out, T const& a, T const& b, Tensor const& weight) {
  float const w = value(weight);
  return pointwise(
      out, [=](float x, float y) { return w * x + (1 - w) * y; }, a, b);
}
template <class T> int toy_max_impl(cls::QuantUint8& out, T const& in) { return assign_repeated(out, in); }

inline void toy_rows() {
  using namespace cls;
  each_class<PlainFloat, Int32, QuantUint8, QUint8Crouton, QuantUint8_TCM>([]<class T>() {
    op<toy_add_impl<T>>("ToyAdd");
    op<toy_negate_impl<T>>("ToyNegate");
    op<toy_sort_impl<T>>("ToySort");
    op<toy_sum_impl<T>>("ToySum");
    op<toy_split_impl<T>>("ToySplit");
    inplace<toy_same_impl<T>, toy_same_place<T>>("ToySame", FREE, null_exec);
  });
  each_class<QuantUint8_TCM, QUint8Crouton_TCM>([]<class T>() { op<toy_mean_impl<T>>("toy_mean"); });
  op<toy_max_impl<QUint8Crouton_TCM>>("ToyMax");
}
inline void toy_ops() { test::register_once<toy_rows>(); }
