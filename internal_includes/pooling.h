// What the poolings share: the part of an image that a window covers, and which arithmetic a result is made
// in.
#pragma once
#include "include/op_unit.h"
#include "internal_includes/reduction.h"
#include "kernels/pooling.h"
#include "kernels/rescale.h"

// A square window that the vector unit pools, in fixed point: there halves go up, where real numbers go to
// the even code. All pieces of an image must be rounded alike. So nothing may choose between the two that
// differs between bands of rows: neither where a window begins there, nor how many rows there are.
struct UnitWindow {
  enum Layouts : uint32_t { tall_bytes = 1, wide_bytes = 2, words = 4, all = 7 };

  uint32_t side, stride, layouts;

  bool serves(kernels::window const& k, kernels::layout const& order) const {
    uint32_t const found = order.bytes == 2 ? words : order == kernels::wide_8 ? wide_bytes : tall_bytes;
    return k.height == side && k.width == side && k.stride_h == stride && k.stride_w == stride &&
           (layouts & found);
  }
};

// How far the codes of two tensors lie apart.
inline float ratio_of_steps(LayoutTensor const& from, LayoutTensor const& to) {
  return from.interface_scale() * to.interface_scale_recip();
}

// `out` holds codes of `in`, and gets its own instead.
inline void reencode(LayoutTensor& out, LayoutTensor const& in) {
  requant_blocks(
      view_of(out), view_of(out),
      {kernels::scaling::of_code(ratio_of_steps(in, out)), in.interface_offset(), out.interface_offset()});
}

// The pixels of `in` under the window of output pixel `at`, whose image is the same, with so many channels.
inline values pixels_under(values const& in, kernels::window const& k, coords at, uint32_t channels) {
  auto const along = [&](int axis, uint32_t stride, int32_t first, uint32_t length) {
    constexpr uint64_t far_behind = uint64_t(1) << 33;  // any image
    int64_t const begin = int64_t(std::min(uint64_t(at[axis]) * stride, far_behind)) + first;
    auto const inside = [&](int64_t x) { return uint32_t(std::clamp<int64_t>(x, 0, in.at.size[axis])); };
    return std::pair(inside(begin), inside(begin + length) - inside(begin));
  };
  auto const [top, rows] = along(1, k.stride_h, k.top, k.height);
  auto const [left, columns] = along(2, k.stride_w, k.left, k.width);
  return part(in, {at[0], top, left, at[3]}, {1, rows, columns, channels});
}

// out(p) = done(total, n): `add` combines the n pixels under the window in real numbers, channel by channel,
// from `first` on. `in` has the images and channels of `out`.
template <class Add, class Done>
void pool_in_reals(values const& out, values const& in, kernels::window const& k, float first, Add add,
                   Done done) {
  auto const under = [&](coords at, coords run) { return pixels_under(in, k, at, run[3]); };
  fold(out, under, first, add, done, 1);
}

// A cost that grows with the output and the window, the second input.
inline float by_window(Cost const&, Op const* op) {
  auto const [b, h, w, d] = view_of(output_of(op)).size;
  Tensor const& size = input_of(op, 1);
  return float(uint32_t(b * h * w * d * size.dim(1) * size.dim(2)));
}
