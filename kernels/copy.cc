// A copy advances in boxes: as many rows, columns and channels as lie at fixed distances on both sides. What
// is left is a loop over runs of one length, and that length chooses the instructions.
#include "kernels/copy.h"

#include <cstring>

#include "kernels/vectors.h"

namespace kernels {
namespace {

// The rows, columns and channels of a box, and how they lie in a view.
struct extent {
  uint32_t rows = 1, columns = 1, channels = 1;
};
template <class T> struct side {
  T* start;
  ptrdiff_t row, column, channel;
};

// Goes through a view. Each axis has its own share in the place of an element.
template <class T> class cursor {
 public:
  explicit cursor(view const& v) : v_(v) {}

  // Returns how many elements from coordinate c on lie at a fixed distance.
  uint32_t go(int axis, uint32_t c) {
    uint32_t const at = v_.first[axis] + c * v_.every[axis], inside = (1u << v_.order.bits[axis]) - 1;
    coords in_block = {};
    in_block[axis] = at & inside;
    block_[axis] = size_t(at >> v_.order.bits[axis]) * v_.entry[axis];
    element_[axis] = v_.order.at(in_block);
    auto const [count, step] = stride_from(v_, axis, c);
    step_[axis] = step;
    return count;
  }
  side<T> here() const {
    auto const sum = [](auto const& of) { return of[0] + of[1] + of[2] + of[3]; };
    return {static_cast<T*>(v_.blocks[sum(block_)]) + sum(element_), step_[1], step_[2], step_[3]};
  }

 private:
  view const& v_;
  std::array<size_t, 4> block_ = {}, element_ = {};
  std::array<ptrdiff_t, 4> step_;
};

// f(n, sides...) for every box: `n` elements along each axis lie at the same distances in each view.
// Everything is inlined, so that the distances stay in registers: read back from the stack, they would wait
// until the stores before them have reached memory.
template <class F, class... Cursors>
[[gnu::flatten]] void each_box(coords const size, F f, Cursors... cursors) {
  auto const go = [&](int axis, uint32_t c) { return std::min({size[axis] - c, cursors.go(axis, c)...}); };
  extent n;
  for (uint32_t b = 0; b < size[0]; ++b) {
    go(0, b);
    for (uint32_t h = 0; h < size[1]; h += n.rows) {
      n.rows = go(1, h);
      for (uint32_t w = 0; w < size[2]; w += n.columns) {
        n.columns = go(2, w);
        for (uint32_t d = 0; d < size[3]; d += n.channels) {
          n.channels = go(3, d);
          f(n, cursors.here()...);
        }
      }
    }
  }
}

template <class F, class... Sides> void each_run(extent n, F f, Sides... s) {
  for (uint32_t y = 0; y < n.rows; ++y)
    for (uint32_t x = 0; x < n.columns; ++x) f((s.start + y * s.row + x * s.column)...);
}

template <size_t size> void copy_fixed(extent n, side<char> out, side<char> in) {
  each_run(
      n, [](char* to, char* from) { std::memcpy(to, from, size); }, out, in);
}

// Short runs of one length: a first and a last piece, which may overlap.
template <class Piece> void copy_short(extent n, side<char> out, side<char> in) {
  size_t const last = n.channels - sizeof(Piece);
  auto const copy_one = [=](char* to, char* from) {
    Piece a, b;
    std::memcpy(&a, from, sizeof a), std::memcpy(&b, from + last, sizeof b);
    std::memcpy(to, &a, sizeof a), std::memcpy(to + last, &b, sizeof b);
  };
  each_run(n, copy_one, out, in);
}

// Runs of bytes; `channels` is their length.
void copy_bytes(extent n, side<char> out, side<char> in) {
  if (out.column == n.channels && in.column == n.channels) n.channels *= n.columns, n.columns = 1;
  uint32_t const size = n.channels;
  if (size == 256) return copy_fixed<256>(n, out, in);
  if (size == 128) return copy_fixed<128>(n, out, in);
  if (size == 64) return copy_fixed<64>(n, out, in);
  if (size == 32) return copy_fixed<32>(n, out, in);
  if (size == 1) return copy_fixed<1>(n, out, in);
  if (size < 4) return copy_short<uint16_t>(n, out, in);
  if (size < 8) return copy_short<uint32_t>(n, out, in);
  if (size < 16) return copy_short<uint64_t>(n, out, in);
  if (size < 32) return copy_short<u8x16>(n, out, in);
  each_run(
      n, [=](char* to, char* from) { std::memcpy(to, from, size); }, out, in);
}

template <class T> void copy_elements(view const& out, view const& in) {
  auto const copy_box = [](extent n, side<T> o, side<T> i) {
    constexpr ptrdiff_t bytes = sizeof(T);
    if (o.channel == 1 && i.channel == 1)
      return copy_bytes({n.rows, n.columns, n.channels * uint32_t(bytes)},
                        {reinterpret_cast<char*>(o.start), o.row * bytes, o.column * bytes, 1},
                        {reinterpret_cast<char*>(i.start), i.row * bytes, i.column * bytes, 1});
    if (o.channel == 1 && i.channel == 0) {
      if (o.column == n.channels && i.column == 0) n.channels *= n.columns, n.columns = 1;
      return each_run(
          n, [=](T* to, T* from) { std::fill_n(to, n.channels, *from); }, o, i);
    }
    auto const copy_channels = [&](T* to, T* from) {
      for (uint32_t c = 0; c < n.channels; ++c) to[c * o.channel] = from[c * i.channel];
    };
    each_run(n, copy_channels, o, i);
  };
  each_box(out.size, copy_box, cursor<T>(out), cursor<T>(in));
}

// 16-bit croutons interleave the channels of two columns, and so does whatever is brought into their order.
// Such a pair is read and written as 32 words, of which each column is one half.
bool paired(view const& v) { return v.order.mixed_cols == 2 && v.order.mixed_rows == 1; }

template <class T>
using word =
    std::conditional_t<sizeof(T) == 1, uint16_t, std::conditional_t<sizeof(T) == 2, uint32_t, uint64_t>>;
template <class T> constexpr int half = 8 * sizeof(T);

template <class T> x32<word<T>> words(T const* pixel) { return convert<word<T>>(load<x32<T>>(pixel)); }
template <class T> x32<word<T>> words_of_pair(T const* column, uint32_t odd) {
  return load<x32<word<T>>>(column - odd) >> half<T> * odd & T(-1);
}

// Two columns of `in` at a time into the pairs of `out`, or out of the pairs of `in`.
template <class T> void merge_pairs(view const& out, view const& in, uint32_t count) {
  auto const every_second = [=](view const& v, uint32_t start) { return range(v, 2, start, count, 2); };
  view const pairs = every_second(out, 0), left = every_second(in, 0), right = every_second(in, 1);
  auto const merge = [&](auto first, auto second) {
    auto const merge_box = [=](extent n, side<T> o, side<T> a, side<T> b) {
      auto const merge_one = [=](T* to, T* x, T* y) {
        auto const pair = first(x) | second(y) << half<T>;
        std::memcpy(to, &pair, sizeof pair);
      };
      each_run(n, merge_one, o, a, b);
    };
    each_box(pairs.size, merge_box, cursor<T>(pairs), cursor<T>(left), cursor<T>(right));
  };
  if (!paired(in)) return merge(words<T>, words<T>);
  auto const one_of = [](uint32_t odd) { return [=](T* p) { return words_of_pair(p, odd); }; };
  merge(one_of(left.first[2] % 2), one_of(right.first[2] % 2));
}
template <class T> void split_pairs(view const& out, view const& in, uint32_t count) {
  auto const split_box = [](extent n, side<T> a, side<T> b, side<T> i) {
    auto const split_one = [](T* x, T* y, T* from) {
      auto const pair = load<x32<word<T>>>(from);
      auto const left = convert<T>(pair), right = convert<T>(pair >> half<T>);
      std::memcpy(x, &left, sizeof left), std::memcpy(y, &right, sizeof right);
    };
    each_run(n, split_one, a, b, i);
  };
  view const pairs = range(in, 2, 0, count, 2), left = range(out, 2, 0, count, 2),
             right = range(out, 2, 1, count, 2);
  each_box(pairs.size, split_box, cursor<T>(left), cursor<T>(right), cursor<T>(pairs));
}

template <class T> void copy_pairs(view out, view in) {
  auto const whole = [](view const& v) {
    bool const together = v.order.step[3] == 1 || paired(v);  // the 32 channels of a slice
    return together && v.every[3] == 1 && (v.order.flat() || v.first[3] % 32 == 0);
  };
  bool const merges = paired(out) && out.every[2] == 1, splits = !paired(out) && in.every[2] == 1;
  uint32_t const slices = out.size[3] / 32 * 32, before = (merges ? out : in).first[2] % 2;
  if (!whole(out) || !whole(in) || !(merges || splits) || !slices || out.size[2] < before + 2)
    return copy_elements<T>(out, in);
  auto const copy_range = [&](int axis, uint32_t start, uint32_t count) {
    if (count) copy_elements<T>(range(out, axis, start, count), range(in, axis, start, count));
  };
  copy_range(3, slices, out.size[3] - slices);
  out = range(out, 3, 0, slices), in = range(in, 3, 0, slices);
  uint32_t const pairs = (out.size[2] - before) / 2, end = before + 2 * pairs;
  copy_range(2, 0, before);
  copy_range(2, end, out.size[2] - end);
  out = range(out, 2, before, 2 * pairs), in = range(in, 2, before, 2 * pairs);
  merges ? merge_pairs<T>(out, in, pairs) : split_pairs<T>(out, in, pairs);
}

template <class T> void copy_typed(view const& out, view const& in) {
  paired(out) || paired(in) ? copy_pairs<T>(out, in) : copy_elements<T>(out, in);
}

}  // namespace

void copy(view out, view in) {
  if (empty(in)) return;
  join_rows(out, in);
  in = repeated(in, out.size);
  if (out.order.bytes == 1)
    copy_typed<uint8_t>(out, in);
  else if (out.order.bytes == 2)
    copy_typed<uint16_t>(out, in);
  else
    copy_typed<uint32_t>(out, in);
}

}  // namespace kernels
