// A copy advances in boxes: as many rows, columns and channels as lie at fixed distances on both sides. What
// is left is a loop over runs of one length, and that length chooses the instructions.
#include "kernels/copy.h"

#include <cstring>
#include <utility>

#include "kernels/transpose.h"
#include "kernels/vectors.h"

namespace kernels {
namespace {

// ---- Boxes

struct box {
  uint32_t rows = 1, columns = 1, channels = 1;
};

// How a box lies in a view: its first element, and the distances of neighbours.
template <class T> struct side {
  T* start;
  ptrdiff_t row, column, channel;
};

// Goes through a view. Each axis has its own share in the place of an element, which is worked out only when
// that coordinate changes.
template <class T> class cursor {
 public:
  explicit cursor(view const& v) : v_(v) {}

  // Returns how many elements from coordinate c on lie at a fixed distance.
  uint32_t go(int axis, uint32_t c) {
    uint32_t const at = v_.first[axis] + c * v_.every[axis];
    coords in_block = {};
    in_block[axis] = at & (v_.order.extent(axis) - 1);
    block_[axis] = size_t(at >> v_.order.bits[axis]) * v_.entry[axis];
    element_[axis] = v_.order.at(in_block);
    auto const [count, step] = stride_from(v_, axis, c);
    step_[axis] = step;
    return count;
  }
  side<T> here() const {
    auto const sum = [](auto const& of) { return of[0] + of[1] + of[2] + of[3]; };
    return {reinterpret_cast<T*>(v_.block(sum(block_))) + sum(element_), step_[1], step_[2], step_[3]};
  }

 private:
  view const& v_;
  std::array<size_t, 4> block_ = {}, element_ = {};
  std::array<ptrdiff_t, 4> step_;
};

// f(box, sides...) for every box of a tensor of this size. Everything is inlined, so that the distances stay
// in registers: read back from the stack, they would wait until the stores before them have reached memory.
template <class F, class... Cursors>
[[gnu::flatten]] void each_box(coords const size, F f, Cursors... cursors) {
  auto const go = [&](int axis, uint32_t c) { return std::min({size[axis] - c, cursors.go(axis, c)...}); };
  box n;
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

// f(first channel of each side...) for every pixel of a box.
template <class F, class... Sides> void each_run(box n, F f, Sides... sides) {
  for (uint32_t y = 0; y < n.rows; ++y)
    for (uint32_t x = 0; x < n.columns; ++x) f((sides.start + y * sides.row + x * sides.column)...);
}

// ---- Channels that follow each other

template <size_t size> void copy_fixed(char* to, char const* from) {
  using piece = std::conditional_t<size == 32, x32<uint8_t>, u8x64>;
  for (size_t i = 0; i < size; i += sizeof(piece)) store(to + i, load<piece>(from + i));
}

void copy_vectors(char* to, char const* from, size_t size) {
  size_t const rest = size % sizeof(u8x64), whole = size - rest;
#pragma GCC unroll 4
  for (size_t i = 0; i < whole; i += sizeof(u8x64)) store(to + i, load<u8x64>(from + i));
  if (rest) store_first(to + whole, rest, load_first<u8x64>(from + whole, rest));
}

// The channels of the box are bytes. Columns without gaps between them make one run, and then so do rows.
void copy_bytes(box n, side<char> out, side<char> in) {
  constexpr size_t long_run = 4096;  // from here on the library does better
  size_t size = n.channels;
  auto const adjoin = [&](ptrdiff_t a, ptrdiff_t b) { return a == ptrdiff_t(size) && b == ptrdiff_t(size); };
  if (adjoin(out.column, in.column)) size *= std::exchange(n.columns, 1);
  if (n.columns == 1 && adjoin(out.row, in.row)) size *= std::exchange(n.rows, 1);

  auto const copy_short = [=](char* to, char const* from) {
    store_first(to, size, load_first<x32<uint8_t>>(from, size));
  };
  auto const copy_middling = [=](char* to, char const* from) { copy_vectors(to, from, size); };
  // A damaged graph may let its tensors overlap.
  auto const copy_long = [=](char* to, char const* from) { std::memmove(to, from, size); };

  if (size == 32)  // a pixel of a crouton
    each_run(n, copy_fixed<32>, out, in);
  else if (size == 256)  // a row of one
    each_run(n, copy_fixed<256>, out, in);
  else if (size < 32)
    each_run(n, copy_short, out, in);
  else if (size < long_run)
    each_run(n, copy_middling, out, in);
  else
    each_run(n, copy_long, out, in);
}

template <class T> void copy_runs(box n, side<T> out, side<T> in) {
  auto const in_bytes = [](side<T> s) {
    return side<char>{reinterpret_cast<char*>(s.start), s.row * ptrdiff_t(sizeof(T)),
                      s.column * ptrdiff_t(sizeof(T)), 1};
  };
  n.channels *= sizeof(T);
  copy_bytes(n, in_bytes(out), in_bytes(in));
}

// ---- Any elements

// Elements of 16 bits, of which at least those of one side lie in every second place: one column of a pair.
void copy_halves(uint16_t* to, ptrdiff_t to_step, uint16_t const* from, ptrdiff_t from_step, uint32_t n) {
  using words __attribute__((vector_size(64))) = uint32_t;
  using halves __attribute__((vector_size(32))) = uint16_t;
  for (uint32_t c = 0; c < n; c += 16, to += 16 * to_step, from += 16 * from_step) {
    size_t const count = std::min(n - c, 16u),
                 spread = 4 * count - 2;  // bytes; the last one's partner stays out
    words const x = from_step == 2 ? load_first<words>(from, spread) & 0xFFFF
                                   : __builtin_convertvector(load_first<halves>(from, 2 * count), words);
    if (to_step == 2)
      store_first(to, spread, (load_first<words>(to, spread) & ~0xFFFFu) | x);
    else
      store_first(to, 2 * count, __builtin_convertvector(x, halves));
  }
}

template <class T> void copy_box(box n, side<T> out, side<T> in) {
  if (out.channel == 1 && in.channel == 1) return copy_runs(n, out, in);
  if (out.channel == 1 && in.channel == 0) {
    if (out.column == n.channels && in.column == 0) n.channels *= std::exchange(n.columns, 1);
    auto const fill = [=](T* to, T const* from) {
      T const value = load<T>(from);
      for (uint32_t c = 0; c < n.channels; ++c) store(to + c, value);
    };
    return each_run(n, fill, out, in);
  }
  bool const is_matrix = std::min(n.columns, n.channels) > 1;
  // The channels of the one are the columns of the other.
  if (is_matrix && out.channel == 1 && in.column == 1) {
    for (uint32_t y = 0; y < n.rows; ++y)
      transpose(out.start + y * out.row, out.column, in.start + y * in.row, in.channel, n.columns,
                n.channels);
    return;
  }
  if (is_matrix && out.column == 1 && in.channel == 1) {
    for (uint32_t y = 0; y < n.rows; ++y)
      transpose(out.start + y * out.row, out.channel, in.start + y * in.row, in.column, n.channels,
                n.columns);
    return;
  }
  if constexpr (sizeof(T) == 2) {
    constexpr uint32_t worth_it = 8;
    bool const halves = std::min(out.channel, in.channel) >= 1 && std::max(out.channel, in.channel) == 2;
    auto const copy_column = [=](T* to, T const* from) {
      copy_halves(to, out.channel, from, in.channel, n.channels);
    };
    if (halves && n.channels >= worth_it) return each_run(n, copy_column, out, in);
  }
  auto const one_by_one = [=](T* to, T const* from) {
    for (uint32_t c = 0; c < n.channels; ++c) store(to + c * out.channel, load<T>(from + c * in.channel));
  };
  each_run(n, one_by_one, out, in);
}

template <class T> void copy_elements(view const& out, view const& in) {
  auto const f = [](box n, side<T> to, side<T> from) { copy_box(n, to, from); };
  each_box(out.size, f, cursor<T>(out), cursor<T>(in));
}

// ---- Pairs of columns
//
// 16-bit croutons interleave the channels of two columns: left, right, left, right. Such a pair is two
// vectors at most, which shuffles make of two pixels or take apart.

using pixel = x32<uint16_t>;
using side16 = side<uint16_t>;
using cursor16 = cursor<uint16_t>;

bool paired(view const& v) { return v.order.mixed_cols == 2 && v.order.mixed_rows == 1; }

constexpr pixel lane = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
                        16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31};

// Up to 64 elements that follow each other.
struct pair {
  pixel front, back;

#ifdef __AVX512BW__
  static pair of(pixel left, pixel right) {
    constexpr pixel alternating = lane / 2 + lane % 2 * 32;
    return {__builtin_shuffle(left, right, alternating), __builtin_shuffle(left, right, alternating + 16)};
  }
  pixel column(uint16_t which) const { return __builtin_shuffle(front, back, lane * 2 + which); }
#else  // no instruction picks from so many elements, but each word has one of both columns
  static pair of(pixel left, pixel right) {
    return std::bit_cast<pair>(convert<uint32_t>(left) | convert<uint32_t>(right) << 16);
  }
  pixel column(uint16_t which) const {
    return convert<uint16_t>(std::bit_cast<x32<uint32_t>>(*this) >> (16 * which) & 0xFFFF);
  }
#endif

  static pair read(uint16_t const* from, uint32_t elements) {
    if (elements <= 32) return {load_first<pixel>(from, 2 * elements), pixel{}};
    return {load<pixel>(from), load_first<pixel>(from + 32, 2 * (elements - 32))};
  }
  void write(uint16_t* to, uint32_t elements) const {
    if (elements <= 32) return store_first(to, 2 * elements, front);
    store(to, front);
    store_first(to + 32, 2 * (elements - 32), back);
  }
};

// `range` along the columns. Written number by number, as they are read: a copy of few elements would wait
// for memory wherever it reads several at once that were written one by one.
view columns(view v, uint32_t start, uint32_t count, uint32_t every = 1) {
  v.first[2] += start * v.every[2];
  v.every[2] *= every;
  v.size[2] = count;
  return v;
}

// The left (0) or the right (1) column of every pair.
view of_pairs(view const& v, uint32_t column) { return columns(v, column, v.size[2] / 2, 2); }

// The pairs of `in` are those of `out`: each is a pixel with twice the channels.
void copy_pairs(view const& out, view const& in) {
  auto const f = [](box n, side16 to, side16 from) {
    n.channels *= 2;
    copy_runs(n, to, from);
  };
  view const to = of_pairs(out, 0), from = of_pairs(in, 0);
  each_box(to.size, f, cursor16(to), cursor16(from));
}

// Two columns of `in` make a pair of `out`; read(address, channels) yields one of them.
template <class Read> void merge_pairs(view const& out, view const& in, Read read_left, Read read_right) {
  auto const f = [=](box n, side16 pairs, side16 lefts, side16 rights) {
    auto const merge = [=](uint16_t* to, uint16_t const* left, uint16_t const* right) {
      pair::of(read_left(left, n.channels), read_right(right, n.channels)).write(to, 2 * n.channels);
    };
    each_run(n, merge, pairs, lefts, rights);
  };
  view const pairs = of_pairs(out, 0), lefts = of_pairs(in, 0), rights = of_pairs(in, 1);
  each_box(pairs.size, f, cursor16(pairs), cursor16(lefts), cursor16(rights));
}

// A pair of `in` makes two columns of `out`.
void split_pairs(view const& out, view const& in) {
  auto const f = [](box n, side16 lefts, side16 rights, side16 pairs) {
    auto const split = [=](uint16_t* left, uint16_t* right, uint16_t const* from) {
      pair const both = pair::read(from, 2 * n.channels);
      store_first(left, 2 * n.channels, both.column(0));
      store_first(right, 2 * n.channels, both.column(1));
    };
    each_run(n, split, lefts, rights, pairs);
  };
  view const lefts = of_pairs(out, 0), rights = of_pairs(out, 1), pairs = of_pairs(in, 0);
  each_box(pairs.size, f, cursor16(lefts), cursor16(rights), cursor16(pairs));
}

// Whole pairs only: those of `out`, or else those of `in`.
void copy_whole_pairs(view const& out, view const& in) {
  auto const plain = [](uint16_t const* from, uint32_t n) { return load_first<pixel>(from, 2 * n); };
  auto const out_of_pair = [&](uint32_t column) {
    uint16_t const which = of_pairs(in, column).first[2] % 2;
    return [=](uint16_t const* from, uint32_t n) { return pair::read(from - which, 2 * n).column(which); };
  };
  if (!paired(out))
    split_pairs(out, in);
  else if (!paired(in))
    merge_pairs(out, in, plain, plain);
  else if (in.every[2] == 1 && in.first[2] % 2 == 0)
    copy_pairs(out, in);
  else
    merge_pairs(out, in, out_of_pair(0), out_of_pair(1));
}

// One element for all: whole pairs are words.
bool fills_pairs(view const& out, view const& in) {
  for (int i = 0; i < 4; ++i)
    if (in.every[i] != 0 && in.size[i] != 1) return false;
  return out.order == tall_16 && out.every == coords{1, 1, 1, 1} && (out.first[2] | out.size[2]) % 2 == 0;
}
void fill_pairs(view out, uint32_t element) {
  out.order = tall_32;
  out.first[2] /= 2;
  out.size[2] /= 2;
  void* pair = &(element |= element << 16);
  copy_elements<uint32_t>(out, repeated(flat(&pair, 4, {1, 1, 1, 1}), out.size));
}

void copy_16(view const& out, view const& in) {
  if (fills_pairs(out, in)) return fill_pairs(out, *in.at<uint16_t>({}));
  auto const whole_pixels = [](view const& v) {
    return v.every[3] == 1 && (paired(v) || v.order.step[3] == 1);
  };
  view const& pairs = paired(out) ? out : in;
  if (!paired(pairs) || pairs.every[2] != 1 || !whole_pixels(out) || !whole_pixels(in))
    return copy_elements<uint16_t>(out, in);

  // A column at either end may lack its partner.
  uint32_t const width = out.size[2], begin = pairs.first[2] % 2, end = begin + (width - begin) / 2 * 2;
  if (begin > 0) copy_elements<uint16_t>(columns(out, 0, 1), columns(in, 0, 1));
  if (end < width) copy_elements<uint16_t>(columns(out, end, 1), columns(in, end, 1));
  if (begin == end) return;
  if (end - begin == width) return copy_whole_pairs(out, in);
  copy_whole_pairs(columns(out, begin, end - begin), columns(in, begin, end - begin));
}

// ---- Axes that change places

// The axis along which neighbours lie side by side.
int axis_of_runs(view const& v) {
  for (int axis = 3; axis >= 0; --axis)
    if (v.size[axis] > 1 && step_along(v, axis) == 1) return axis;
  return 3;
}

// Elements of flat tensors stay where they are when two axes do change places, and what is fast for channels
// and columns is so for any.
void exchange_axes(int a, int b, view& out, view& in) {
  for (view* const v : {&out, &in}) {
    std::swap(v->order.step[a], v->order.step[b]);
    std::swap(v->size[a], v->size[b]);
    std::swap(v->first[a], v->first[b]);
    std::swap(v->every[a], v->every[b]);
  }
}
void choose_axes(view& out, view& in) {
  if (in.every[3] == 0) return;  // one element for many channels
  if (int const axis = axis_of_runs(in); axis != 3) exchange_axes(axis, 3, out, in);
  if (int const axis = axis_of_runs(out); axis < 2) exchange_axes(axis, 2, out, in);
}

// A block has few rows and columns, and columns of 16 bits are interleaved there. So when one of these axes
// becomes the channels of a flat tensor, or comes from there, pieces take a detour: in a flat buffer, all
// neighbours along both axes are at hand.
bool need_detour(view const& blocks, view const& flat) {
  int const axis = axis_of_runs(flat);
  return !blocks.order.flat() && flat.order.flat() && axis != 3 && flat.size[3] > 1;
}

void copy_by_detour(view const& out, view const& in, int axis_of_runs) {
  alignas(64) char buffer[1 << 14];
  void* start = buffer;
  coords most = {1, 1, 1, std::min(out.size[3], 32u)};
  most[axis_of_runs] = std::min(out.size[axis_of_runs], 64u);
  most[axis_of_runs == 1 ? 2 : 1] = uint32_t(sizeof buffer / out.order.bytes / count(most));
  coords pieces;
  for (int i = 0; i < 4; ++i) pieces[i] = (out.size[i] + most[i] - 1) / most[i];
  each_coords(pieces, [&](coords at) {
    coords size;
    for (int i = 0; i < 4; ++i) {
      at[i] *= most[i];
      size[i] = std::min(most[i], out.size[i] - at[i]);
    }
    view const piece = flat(&start, out.order.bytes, size);
    copy(piece, part(in, at, size));
    copy(part(out, at, size), piece);
  });
}

}  // namespace

void copy(view out, view in) {
  if (empty(out) || empty(in)) return;
  auto const copy_block = [](void* to, void const* from) {
    copy_fixed<crouton_bytes>(static_cast<char*>(to), static_cast<char const*>(from));
  };
  if (each_whole_block(copy_block, out, in)) return;
  if (!join_rows(out, in)) in = repeated(in, out.size);
  if (need_detour(in, out)) return copy_by_detour(out, in, axis_of_runs(out));
  if (need_detour(out, in)) return copy_by_detour(out, in, axis_of_runs(in));
  if (out.order.flat() && in.order.flat()) choose_axes(out, in);
  if (out.order.bytes == 1)
    copy_elements<uint8_t>(out, in);
  else if (out.order.bytes == 2)
    copy_16(out, in);
  else
    copy_elements<uint32_t>(out, in);
}

}  // namespace kernels
