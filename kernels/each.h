// out = f(in...) for every element, whatever the layouts.
//
// The output is worked through brick by brick: a crouton, or as many columns of a flat tensor as fill one. An
// operand that lies in the same order is read in place; any other (another layout or padding, one value for a
// whole channel or tensor) is copied into that order first. So f only ever runs over plain arrays.
#pragma once
#include "kernels/copy.h"
#include "kernels/lanes.h"

namespace kernels {

// The piece of the output that is being computed.
struct brick {
  static constexpr uint32_t most = 2048;  // elements
  layout order;                           // of its elements, whatever their size
  coords extent;
  coords at = {}, size = {};    // the elements of the output that lie in it
  coords inside = {};           // the place of the first of them
  size_t begin = 0, count = 0;  // what is computed: whole rows, so padding beside them too

  // The bricks of an output. Their order is that of the output, or the same without its interleaving.
  brick(view const& out, layout const& of_elements) : order(of_elements) {
    if (order.flat()) {
      uint32_t const channels = std::clamp(out.size[3], 1u, most);
      extent = {1, 1, most / channels, channels};
      order.step = {0, 0, channels, 1};
    } else {
      extent = {1, order.extent(1), order.extent(2), order.extent(3)};
    }
  }

  // Goes to the brick that holds coordinate c, the first of the output's there. Returns how many it holds.
  uint32_t enter(view const& out, int axis, uint32_t c) {
    at[axis] = c;
    inside[axis] = order.flat() ? 0 : (out.first[axis] + c) & (extent[axis] - 1);
    size[axis] = std::min(out.size[axis] - c, extent[axis] - inside[axis]);
    if (order.flat()) {
      count = size[2] * size[3];  // of several columns, it holds all channels
    } else if (axis == 1) {
      bool const by_rows = order.mixed_rows == 1;
      begin = by_rows ? inside[1] * order.step[1] : 0;
      count = (by_rows ? size[1] : extent[1]) * extent[2] * extent[3];
    }
    return size[axis];
  }

  // Whether all that is computed are elements of the output.
  bool full() const { return count == size_t(size[1]) * size[2] * size[3]; }
};

// visit(brick) for all bricks that hold some of the channels `from` to `to` - 1, in the order of storage.
template <class F> void each_brick(view const& out, brick& b, uint32_t from, uint32_t to, F visit) {
  for (uint32_t image = 0; image < out.size[0]; image += b.size[0]) {
    b.enter(out, 0, image);
    for (uint32_t h = 0; h < out.size[1]; h += b.size[1]) {
      b.enter(out, 1, h);
      for (uint32_t w = 0; w < out.size[2]; w += b.size[2]) {
        b.enter(out, 2, w);
        for (uint32_t d = from; d < to; d += b.size[3]) {
          b.enter(out, 3, d);
          visit(b);
        }
      }
    }
  }
}

// A tensor as the bricks of an output see it.
class operand {
 public:
  operand(view const& v) : v_(v) {
    for (int i = 0; i < 3; ++i) by_channel_ &= v.every[i] == 0 || v.size[i] == 1;
  }

  // Whether all its pixels are the same.
  bool by_channel() const { return by_channel_; }
  // Interleaving elements of another size is slow.
  bool suits(layout const& order) const { return by_channel_ || v_.order.bytes == order.bytes; }

  // Finds out whether it lies like the bricks of this output. Called once, before they are read or written.
  void meet(view const& out, brick const& b) {
    layout const& mine = v_.order;
    in_place_ = v_.every == coords{1, 1, 1, 1} && mine.bits == b.order.bits &&
                mine.mixed_rows == b.order.mixed_rows && mine.mixed_cols == b.order.mixed_cols &&
                (mine.step[2] == b.order.step[2] || b.extent[2] == 1);
    for (int i = 1; i < 4 && !mine.flat(); ++i)
      in_place_ &= ((v_.first[i] - out.first[i]) & (b.extent[i] - 1)) == 0;
  }

  // The brick's elements, in its order, from b.begin on.
  void const* read(brick const& b) {
    if (in_place_) return place(b);
    if (!by_channel_)
      gather(b);
    else if (channel_ != b.at[3])
      spread(b);
    return buffered(b);
  }

  // Where to compute them; `written` then brings them home. Padding is never written.
  void* write(brick const& b) { return in_place_ && b.full() ? place(b) : buffered(b); }
  void written(brick const& b) {
    if (!in_place_ || !b.full()) scatter(b);
  }

 private:
  void* place(brick const& b) const {
    if (v_.order.flat()) return v_.at<void>(b.at);
    return v_.block(v_.find(b.at).block) + b.begin * v_.order.bytes;
  }
  void* buffered(brick const& b) { return buffer_ + b.begin * v_.order.bytes; }

  void gather(brick const& b) { copy(in_buffer(b, b.inside, b.size), part(v_, b.at, b.size)); }
  void scatter(brick const& b) { copy(part(v_, b.at, b.size), in_buffer(b, b.inside, b.size)); }
  // The one pixel into all pixels of the buffer, which then serves every brick with these channels.
  // Interleaving goes element by element, so only the first few neighbours are made that way; the others are
  // copies of their bytes.
  void spread(brick const& b) {
    channel_ = b.at[3];
    uint32_t const mixed = b.order.mixed_rows * b.order.mixed_cols;
    coords some = {1, b.extent[1], b.extent[2], b.size[3]};
    if (mixed > 1) some = {1, b.order.mixed_rows, b.order.mixed_cols, b.size[3]};
    copy(in_buffer(b, {0, 0, 0, b.inside[3]}, some), part(v_, {0, 0, 0, channel_}, some, {0, 0, 0, 1}));
    if (mixed == 1) return;
    uint32_t const count = b.extent[1] * b.extent[2] / mixed;
    view const groups = flat(&block_, v_.order.bytes, {1, 1, count, mixed * b.extent[3]});
    copy(range(groups, 2, 1, count - 1), range(groups, 2, 0, 1));
  }

  view in_buffer(brick const& b, coords first, coords size) {
    layout order = b.order;
    order.bytes = v_.order.bytes;
    block_ = buffer_;
    return {&block_, order, size, {}, first};
  }

  view v_;
  bool by_channel_ = true, in_place_ = false;
  uint32_t channel_ = ~0u;  // the first of those that are spread in the buffer
  void* block_;             // the block table of the buffer
  alignas(128) char buffer_[brick::most * 4];
};

template <class T> struct operand_of : operand {
  using operand::operand;
  T const* read(brick const& b) { return static_cast<T const*>(operand::read(b)); }
  T* write(brick const& b) { return static_cast<T*>(operand::write(b)); }
};

// to = f(from...) for operands that are as large as `out`.
template <class F, class To, class... From>
void compute(view const& out, F const& f, To&& to, From&&... from) {
  layout order = out.order;
  if (order.mixed_cols > 1 && !(from.suits(order) && ...))
    order = crouton(order.bytes, order.extent(1), order.extent(2));
  brick b(out, order);
  to.meet(out, b);
  (from.meet(out, b), ...);

  // Values that go by channel are spread once, for all bricks with these channels.
  bool const by_slices = (from.by_channel() || ...);
  for (uint32_t first = 0, end; first < out.size[3]; first = end) {
    end = by_slices ? first + b.enter(out, 3, first) : out.size[3];
    each_brick(out, b, first, end, [&](brick const& b) {
      run(f, b.count, to.write(b), from.read(b)...);
      to.written(b);
    });
  }
}

// Tensors that lie alike and have no padding need no bricks.
template <class F, class Out, class... In, class... Views>
void each_typed(Out (F::*)(In...) const, F const& f, view out, Views... in) {
  if (join_rows(out, in...)) return run(f, out.size[3], out.at<Out>({}), in.template at<In const>({})...);
  auto const run_block = [&](void* to, auto const*... from) {
    run(f, crouton_bytes / sizeof(Out), static_cast<Out*>(to), static_cast<In const*>(from)...);
  };
  if (each_whole_block(run_block, out, in...)) return;
  compute(out, f, operand_of<Out>(out), operand_of<In>(repeated(in, out.size))...);
}

// f's parameter types say what the tensors hold. Where the extents of an axis differ, an input's first
// element there serves all. Only the elements of `out` are written; none, if an input is empty. f also meets
// padding, whatever that holds.
template <class F, class... Views> void each(view const& out, F const& f, Views const&... in) {
  if (empty(out) || (empty(in) || ...)) return;
  each_typed(&F::operator(), f, out, in...);
}

}  // namespace kernels
