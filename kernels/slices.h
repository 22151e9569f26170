// Images of any layout, 32 channels at a time.
//
// `with_slices` hands both images to a function that is written once. Croutons whose channels begin with a
// block get the fast access of pixels.h; whatever else there is, is gathered and scattered.
#pragma once
#include "kernels/pixels.h"

namespace kernels {

template <layout L> class slices_of {
 public:
  using element = std::conditional_t<L.bytes == 1, uint8_t, uint16_t>;
  explicit slices_of(view const& v) : v_(v) {}
  template <class V> x32<V> load(coords c) const { return kernels::load<L, V>(v_, c); }
  void store(coords c, auto const& value) const {
    kernels::store<L, std::remove_cvref_t<decltype(value[0])>>(v_, c, value);
  }

 private:
  view const v_;
};

template <class T> class any_slices {
 public:
  using element = T;
  explicit any_slices(view const& v) : v_(v) {}

  template <class V> x32<V> load(coords c) const {
    T value[32] = {};
    each_run(c, [&](uint32_t i, uint32_t n, T const* from, ptrdiff_t step) {
      if (step == 1) return void(std::memcpy(value + i, from, n * sizeof(T)));
      for (uint32_t j = 0; j < n; ++j) value[i + j] = from[j * step];
    });
    return convert<V>(kernels::load<x32<T>>(value));
  }
  void store(coords c, auto const& value) const {
    x32<T> const v = convert<T>(value);
    T elements[32];
    std::memcpy(elements, &v, sizeof v);
    each_run(c, [&](uint32_t i, uint32_t n, T* to, ptrdiff_t step) {
      if (step == 1) return void(std::memcpy(to, elements + i, n * sizeof(T)));
      for (uint32_t j = 0; j < n; ++j) to[j * step] = elements[i + j];
    });
  }

 private:
  // f(i, n, at, step): channels i to i + n of the 32 lie `step` apart.
  template <class F> void each_run(coords c, F f) const {
    for (uint32_t i = 0, n; i < 32 && c[3] < v_.size[3]; i += n, c[3] += n) {
      auto const [count, step] = stride_from(v_, 3, c[3]);
      n = std::min({count, 32 - i, v_.size[3] - c[3]});
      f(i, n, v_.at<T>(c), step);
    }
  }

  view const v_;
};

// f(out, in) with access to both, for unsigned elements of 8 or 16 bits.
template <class F> void with_slices(view const& out, view const& in, F f) {
  bool const whole = out.order == in.order && out.first[3] % 32 == 0 && in.first[3] % 32 == 0;
  if (whole && in.order == tall_8)
    f(slices_of<tall_8>(out), slices_of<tall_8>(in));
  else if (whole && in.order == wide_8)
    f(slices_of<wide_8>(out), slices_of<wide_8>(in));
  else if (whole && in.order == tall_16)
    f(slices_of<tall_16>(out), slices_of<tall_16>(in));
  else if (in.order.bytes == 1)
    f(any_slices<uint8_t>(out), any_slices<uint8_t>(in));
  else
    f(any_slices<uint16_t>(out), any_slices<uint16_t>(in));
}

}  // namespace kernels
