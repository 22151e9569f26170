// Rows of pixels in any layout, for kernels that are written once for all of them:
//
//   with_rows({out, in}, [&]<class Row>(std::type_identity<Row>) {
//     each_row(out, [&](coords c) { Row(out, c)[0].store(Row(in, c)[0].template load<int>()); });
//   });
//
// Croutons with whole pixels get the fast rows of pixels.h, which also write the channels between the last
// one of an image and the end of its block. Whatever else there is, is gathered and scattered.
#pragma once
#include <initializer_list>
#include <type_traits>

#include "kernels/pixels.h"

namespace kernels {

// As a crouton_pixel, but it touches only channels that exist; the others load as 0. `v` must outlive it.
template <class T> class any_pixel {
 public:
  any_pixel(view const& v, coords c) : v_(v), first_(c) {}
  // Whose channels, `count` of them, follow each other.
  any_pixel(view const& v, T* channels, uint32_t count) : v_(v), channels_(channels), count_(count) {}

  template <class V> [[gnu::always_inline]] x32<V> load() const {
    return convert<V>(channels_ ? load_first<x32<T>>(channels_, count_ * sizeof(T))
                                : std::bit_cast<x32<T>>(gather()));
  }
  [[gnu::always_inline]] void store(auto const& lanes) const {
    x32<T> const all = convert<T>(lanes);
    if (channels_)
      store_first(channels_, count_ * sizeof(T), all);
    else
      scatter(std::bit_cast<channels>(all));
  }

 private:
  using channels = std::array<T, 32>;

  [[gnu::noinline]] channels gather() const {
    channels all = {};
    each_channel([&](uint32_t i, T const& element) { all[i] = element; });
    return all;
  }
  [[gnu::noinline]] void scatter(channels const& all) const {
    each_channel([&](uint32_t i, T& element) { element = all[i]; });
  }

  template <class F> void each_channel(F f) const {
    coords c = first_;
    for (uint32_t done = 0; done < 32 && c[3] < v_.size[3];) {
      stride const run = stride_from(v_, 3, c[3]);
      uint32_t const count = std::min({run.count, 32 - done, v_.size[3] - c[3]});
      T* const elements = v_.at<T>(c);
      for (uint32_t i = 0; i < count; ++i) f(done + i, elements[i * run.step]);
      done += count;
      c[3] += count;
    }
  }

  view const& v_;
  coords first_ = {};
  T* channels_ = nullptr;
  uint32_t count_ = 0;
};

// As a pixel_row.
template <class T> class any_row {
 public:
  using element = T;
  any_row(view const& v, coords c) : v_(v), first_(c), count_(std::min(v.size[3] - c[3], 32u)) {
    stride const run = stride_from(v, 3, c[3]);
    together_ = run.step == 1 && run.count >= count_;
    if (!together_ || !v.order.flat()) return;
    start_ = v.at<T>({c[0], c[1], 0, c[3]});
    column_ = step_along(v, 2);
  }

  any_pixel<T> operator[](uint32_t x) const {
    uint32_t const column = first_[2] + x;
    if (start_) return {v_, start_ + int32_t(column) * column_, count_};
    coords const c = {first_[0], first_[1], column, first_[3]};
    return together_ ? any_pixel<T>(v_, v_.at<T>(c), count_) : any_pixel<T>(v_, c);
  }
  template <class F> void each(uint32_t begin, uint32_t end, F f) const {
    for (uint32_t x = begin; x < end; ++x) f(x, (*this)[x]);
  }

 private:
  view const& v_;
  coords first_;
  uint32_t count_;  // of its channels
  bool together_;
  T* start_ = nullptr;  // of a flat row: column 0
  ptrdiff_t column_ = 0;
};

// A function for each kind of row: with all kinds in one, the compiler runs out of registers.
template <class Row, class F> [[gnu::noinline, gnu::flatten]] void with_row(F& f) {
  f(std::type_identity<Row>());
}

// Calls f with the fastest kind of row that serves all the images. Their elements are unsigned, and of the
// same 8 or 16 bits.
template <class F> void with_rows(std::initializer_list<view> images, F f) {
  auto const all_in = [&](layout const& order) {
    return std::ranges::all_of(images, [&](view const& v) { return has_whole_pixels(v, order); });
  };
  if (all_in(tall_8))
    with_row<pixel_row<tall_8>>(f);
  else if (all_in(wide_8))
    with_row<pixel_row<wide_8>>(f);
  else if (all_in(tall_16))
    with_row<pixel_row<tall_16>>(f);
  else if (images.begin()->order.bytes == 1)
    with_row<any_row<uint8_t>>(f);
  else
    with_row<any_row<uint16_t>>(f);
}

// The same for two images that each get their own kind of row. It takes longer to compile, and is faster from
// croutons to a flat image.
template <class F> void with_rows_of(view const& out, view const& in, F f) {
  with_rows({out}, [&]<class To>(std::type_identity<To> to) {
    with_rows({in}, [&]<class From>(std::type_identity<From> from) {
      if constexpr (std::is_same_v<typename To::element, typename From::element>) f(to, from);
    });
  });
}

}  // namespace kernels
