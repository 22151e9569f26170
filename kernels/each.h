// out = f(in...) for every element, whatever the layouts.
//
// The output is worked through brick by brick: a crouton, or as many columns of a flat tensor as fill one. An
// operand that lies in the same order is read in place; any other (another layout or padding, one value for a
// whole channel or tensor) is copied into that order first. So f only ever runs over plain arrays.
#pragma once
#include "kernels/copy.h"
#include "kernels/lanes.h"

namespace kernels {

struct brick {
  static constexpr uint32_t most = 2048;  // elements
  layout order;                           // of its elements, whatever their size
  coords extent;
  coords at, size;      // the elements of the output that lie in it
  coords inside;        // the place of the first of them
  size_t begin, count;  // what is computed: whole rows, so padding beside them too
};

// `order` is that of the output, or without its interleaving.
template <class F> void each_brick(view const& out, layout const& order, F visit) {
  bool const flat = out.order.flat(), by_rows = order.mixed_rows == 1;
  brick b = {order, {1, 1, 1, 1}, {}, {}, {}, 0, 0};
  for (int i = 1; i < 4 && !flat; ++i) b.extent[i] = 1u << out.order.bits[i];
  if (flat) {
    b.extent[3] = std::clamp(out.size[3], 1u, brick::most), b.extent[2] = brick::most / b.extent[3];
    b.order.step = {0, 0, b.extent[3], 1};
  }
  auto const enter = [&](int i) {  // the brick at b.at[i], unless that is the end
    if (b.at[i] >= out.size[i]) return false;
    b.inside[i] = flat ? 0 : (out.first[i] + b.at[i]) & (b.extent[i] - 1);
    b.size[i] = std::min(out.size[i] - b.at[i], b.extent[i] - b.inside[i]);
    return true;
  };
  for (b.at[3] = 0; enter(3); b.at[3] += b.size[3])  // outside, since some operands only change here
    for (b.at[0] = 0; enter(0); b.at[0] += b.size[0])
      for (b.at[1] = 0; enter(1); b.at[1] += b.size[1])
        for (b.at[2] = 0; enter(2); b.at[2] += b.size[2]) {
          b.begin = by_rows ? b.inside[1] * b.order.step[1] : 0;
          b.count = flat ? b.size[2] * b.size[3]  // of several columns, all channels
                         : (by_rows ? b.size[1] : b.extent[1]) * b.extent[2] * b.extent[3];
          visit(b);
        }
}

// A tensor as the bricks of an output see it.
class operand {
 public:
  operand(view const& v) : v_(v) {
    for (int i = 0; i < 3; ++i) by_channel_ &= v.every[i] == 0 || v.size[i] == 1;
  }

  // Interleaving elements of another size is slow.
  bool suits(layout const& order) const { return by_channel_ || v_.order.bytes == order.bytes; }

  // The brick's elements, in its order, from b.begin on.
  void const* read(brick const& b) {
    if (void* p = in_place(b)) return p;
    if (!by_channel_)
      copy(buffer(b, b.inside, b.size), part(v_, b.at, b.size));
    else if (channel_ != b.at[3]) {
      channel_ = b.at[3];
      coords const all = {1, b.extent[1], b.extent[2], b.size[3]};
      copy(buffer(b, {0, 0, 0, b.inside[3]}, all), part(v_, {0, 0, 0, channel_}, all, {0, 0, 0, 1}));
    }
    return buffer_ + b.begin * v_.order.bytes;
  }

  // Where to compute them; `written` then brings them home.
  void* write(brick const& b) {
    bool const whole = b.order.flat() || b.count == size_t(b.size[1]) * b.size[2] * b.size[3];
    target_ = whole ? in_place(b) : nullptr;
    return target_ ? target_ : buffer_ + b.begin * v_.order.bytes;
  }
  void written(brick const& b) {
    if (!target_) copy(part(v_, b.at, b.size), buffer(b, b.inside, b.size));
  }

 private:
  void* in_place(brick const& b) {  // null where they lie in another order
    if (alike_ < 0) alike_ = lies_alike(b);
    return alike_ ? v_.at<char>(b.at) - (b.order.at(b.inside) - b.begin) * v_.order.bytes : nullptr;
  }
  bool lies_alike(brick const& b) const {  // as in this brick, so in all
    layout const& o = v_.order;
    bool same = v_.every == coords{1, 1, 1, 1} && o.bits == b.order.bits &&
                o.mixed_rows == b.order.mixed_rows && o.mixed_cols == b.order.mixed_cols &&
                (o.step[2] == b.order.step[2] || b.extent[2] == 1);
    for (int i = 1; i < 4 && !o.flat(); ++i)
      same &= ((v_.first[i] + b.at[i]) & (b.extent[i] - 1)) == b.inside[i];
    return same;
  }
  view buffer(brick const& b, coords first, coords size) {
    layout order = b.order;
    order.bytes = v_.order.bytes;
    start_ = buffer_;
    return {&start_, order, size, {}, first};
  }

  view v_;
  bool by_channel_ = true;
  int alike_ = -1;          // not known yet
  uint32_t channel_ = ~0u;  // of the values in the buffer
  void *target_ = nullptr, *start_;
  alignas(128) char buffer_[brick::most * 4];
};

template <class T> struct operand_of : operand {
  using operand::operand;
  T const* read(brick const& b) { return static_cast<T const*>(operand::read(b)); }
  T* write(brick const& b) { return static_cast<T*>(operand::write(b)); }
};

template <class F, class To, class... From>
void compute(view const& out, F const& f, To&& to, From&&... from) {
  layout order = out.order;
  if (order.mixed_cols > 1 && !(from.suits(order) && ...))
    order = crouton(order.bytes, 1u << order.bits[1], 1u << order.bits[2]);
  each_brick(out, order, [&](brick const& b) {
    run(f, b.count, to.write(b), from.read(b)...);
    to.written(b);
  });
}
template <class F, class Out, class... In, class... Views>
void each_typed(Out (F::*)(In...) const, F const& f, view const& out, Views const&... in) {
  compute(out, f, operand_of<Out>(out), operand_of<In>(repeated(in, out.size))...);
}

// f's parameter types say what the tensors hold. Where the extents of an axis differ, an input's first
// element there serves all. Only the elements of `out` are written; none, if an input is empty. f also meets
// padding, whatever that holds.
template <class F, class... Views> void each(view out, F const& f, Views... in) {
  if ((empty(in) || ...)) return;
  join_rows(out, in...);
  each_typed(&F::operator(), f, out, in...);
}

}  // namespace kernels
