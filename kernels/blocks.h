// Where the elements of a tensor lie.
//
// A tensor is stored in blocks, found through a table of pointers. A block in the format of the matrix unit
// (a "crouton") holds 32 channels of a few rows and columns, 2048 bytes; a flat tensor is one large block.
// The blocks of weights follow each other and need no table. A `view` describes any of them, or a part of it,
// so that whatever works on views works on every layout.
#pragma once
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

namespace kernels {

using coords = std::array<uint32_t, 4>;  // batch, row, column, channel

constexpr uint64_t round_up(uint64_t n, uint64_t unit) { return (n + unit - 1) / unit * unit; }

inline constexpr uint32_t crouton_bytes = 2048;
// The one block of a flat tensor reaches further along each axis than any tensor does.
inline constexpr uint32_t flat_bits = 31;

// The order of the elements within a block, whose extents are powers of two.
struct layout {
  uint32_t bytes;                           // of an element
  coords bits;                              // log2 of the extents
  std::array<size_t, 4> step;               // elements from one coordinate to the next
  uint32_t mixed_rows = 1, mixed_cols = 1;  // neighbours that are interleaved channel by channel

  // Where an element lies, by its coordinates within the block.
  constexpr size_t at(coords c) const {
    uint32_t const row = c[1] & (mixed_rows - 1), col = c[2] & (mixed_cols - 1);
    return c[0] * step[0] + (c[1] - row) * step[1] + (c[2] - col) * step[2] + c[3] * step[3] +
           row * mixed_cols + col;
  }
  constexpr uint32_t extent(int axis) const { return 1u << bits[axis]; }
  constexpr bool flat() const { return bits[3] == flat_bits; }
  // The same but for the size of the elements.
  constexpr bool arranged_like(layout const& o) const {
    return bits == o.bits && step == o.step && mixed_rows == o.mixed_rows && mixed_cols == o.mixed_cols;
  }
  constexpr bool operator==(layout const&) const = default;
};

// A block of 32 channels. Its rows follow each other, as do the pixels of a row and the channels of a pixel.
constexpr layout crouton(uint32_t bytes, uint32_t rows, uint32_t cols, uint32_t mixed_rows = 1,
                         uint32_t mixed_cols = 1) {
  auto const log2 = [](uint32_t x) { return uint32_t(std::countr_zero(x)); };
  std::array<size_t, 4> const step = {0, 32 * cols, 32 * mixed_rows, mixed_rows * mixed_cols};
  return {bytes, {0, log2(rows), log2(cols), 5}, step, mixed_rows, mixed_cols};
}
inline constexpr layout tall_8 = crouton(1, 8, 8), tall_16 = crouton(2, 8, 4, 1, 2);
inline constexpr layout tall_32 = crouton(4, 8, 2), wide_8 = crouton(1, 2, 32), wide_32 = crouton(4, 2, 8);
inline constexpr layout tall_2x2 = crouton(1, 8, 8, 2, 2), wide_2x2 = crouton(1, 2, 32, 2, 2);
inline constexpr layout tall_4x1 = crouton(1, 8, 8, 1, 4);

// The elements of a tensor, or some of them. It owns nothing, and checks no coordinate.
struct view {
  void* const* blocks;  // the block table; of a flat tensor, the address of its data pointer
  layout order;
  coords size;
  coords entry = {};            // table entries from one block to the next
  coords first = {};            // where element (0, 0, 0, 0) lies in the blocks: the front padding
  coords every = {1, 1, 1, 1};  // distance of neighbours: 0 repeats one element, -1u runs backwards
  size_t block_bytes = 0;       // where the blocks follow each other behind the first and have no table

  char* block(size_t entry) const {
    return block_bytes ? static_cast<char*>(blocks[0]) + entry * block_bytes
                       : static_cast<char*>(blocks[entry]);
  }
  struct place {
    size_t block, element;  // the table entry, and the place within its block
  };
  place find(coords c) const {
    size_t block = 0;
    for (int i = 0; i < 4; ++i) {
      c[i] = first[i] + c[i] * every[i];
      block += size_t(c[i] >> order.bits[i]) * entry[i];
      c[i] &= order.extent(i) - 1;
    }
    return {block, order.at(c)};
  }
  template <class T> T* at(coords c) const {
    auto const [block, element] = find(c);
    return reinterpret_cast<T*>(this->block(block) + element * order.bytes);
  }
};

// A dense tensor whose data pointer stands at `data`.
inline view flat(void* const* data, uint32_t bytes, coords size) {
  size_t const column = size[3], row = column * size[2];
  return {data, {bytes, {flat_bits, flat_bits, flat_bits, flat_bits}, {row * size[1], row, column, 1}}, size};
}

// A tensor in croutons. `padded` are its extents with all padding, in whole blocks; `front` is that in front.
inline view blocked(void* const* table, layout const& order, coords size, coords padded, coords front = {}) {
  uint32_t const column = padded[3] >> 5, row = (padded[2] >> order.bits[2]) * column;
  return {table, order, size, {(padded[1] >> order.bits[1]) * row, row, column, 1}, front};
}

// `size` elements of v from `start` on, `every` apart: a slice, a phase, a place in a concatenation.
inline view part(view v, coords start, coords size, coords every = {1, 1, 1, 1}) {
  for (int i = 0; i < 4; ++i) {
    v.first[i] += start[i] * v.every[i];
    v.every[i] *= every[i];
  }
  v.size = size;
  return v;
}

// The same along one axis.
inline view range(view const& v, int axis, uint32_t start, uint32_t count, uint32_t every = 1) {
  coords first = {}, size = v.size, step = {1, 1, 1, 1};
  first[axis] = start;
  size[axis] = count;
  step[axis] = every;
  return part(v, first, size, step);
}

// Elements from one coordinate to the next along an axis, within a block: anywhere in a flat tensor.
inline ptrdiff_t step_along(view const& v, int axis) {
  return int32_t(v.every[axis]) * ptrdiff_t(v.order.step[axis]);
}

// How far a view goes on from coordinate c along an axis at a fixed distance, and that distance.
struct stride {
  uint32_t count;
  ptrdiff_t step;
};
inline stride stride_from(view const& v, int axis, uint32_t c) {
  int32_t const every = int32_t(v.every[axis]);
  if (every == 0) return {~0u, 0};
  uint32_t const mixed = axis == 1 ? v.order.mixed_rows : axis == 2 ? v.order.mixed_cols : 1;
  if (v.every[axis] & (mixed - 1)) return {1, 0};  // interleaved neighbours lie at changing distances
  uint32_t const last = v.order.extent(axis) - 1, at = (v.first[axis] + c * v.every[axis]) & last;
  ptrdiff_t const step = step_along(v, axis);
  if (every == 1) return {last - at + 1, step};
  return {every > 0 ? (last - at) / every + 1 : at / (0 - v.every[axis]) + 1, step};
}

// f(c) for every coordinate of a tensor of this size, the last axis fastest.
template <class F> void each_coords(coords size, F f) {
  for (coords c{}; c[0] < size[0]; ++c[0])
    for (c[1] = 0; c[1] < size[1]; ++c[1])
      for (c[2] = 0; c[2] < size[2]; ++c[2])
        for (c[3] = 0; c[3] < size[3]; ++c[3]) f(c);
}

inline bool empty(view const& v) { return !v.size[0] || !v.size[1] || !v.size[2] || !v.size[3]; }
// How many elements a tensor of this size has.
constexpr uint64_t count(coords size) { return uint64_t(size[0]) * size[1] * size[2] * size[3]; }
inline uint64_t count(view const& v) { return count(v.size); }

// Whether the first element of a tensor in croutons is also the first of a block.
inline bool starts_at_block(view const& v) {
  for (int i = 1; i < 4; ++i)
    if (v.first[i] & (v.order.extent(i) - 1)) return false;
  return true;
}

// v beside a tensor of this size: where the extents of an axis differ, v's first element there serves all.
inline view repeated(view v, coords size) {
  for (int i = 0; i < 4; ++i)
    if (v.size[i] != size[i]) v.every[i] = 0;
  v.size = size;
  return v;
}

// Where all are flat, without gaps and of one shape, each becomes a single run of channels. Returns whether
// they did.
template <class... V> bool join_rows(view& out, V&... others) {
  size_t const column = out.size[3], row = column * out.size[2], image = row * out.size[1];
  std::array<size_t, 4> const dense = {image, row, column, 1};
  auto const joins = [&](view const& v) {
    return v.order.flat() && v.order.step == dense && v.size == out.size && v.every == coords{1, 1, 1, 1} &&
           image * out.size[0] < v.order.extent(3);
  };
  if (!(joins(out) && ... && joins(others))) return false;
  coords const size = {1, 1, 1, uint32_t(image * out.size[0])};
  for (view* v : {&out, &others...}) v->size = size;
  return true;
}

// Where all are of one shape and one order of croutons, and fill each of their blocks to the last element:
// f(block of out, block of each other...) for all of them. Returns whether that was so.
template <class F, class... V> bool each_whole_block(F f, view const& out, V const&... others) {
  layout const& order = out.order;
  auto const whole = [&](view const& v) {
    return v.order.arranged_like(order) && v.size == out.size && v.every == coords{1, 1, 1, 1} &&
           starts_at_block(v);
  };
  coords blocks = out.size;
  for (int i = 1; i < 4; ++i) {
    if (out.size[i] & (order.extent(i) - 1)) return false;
    blocks[i] >>= order.bits[i];
  }
  bool const croutons =
      !order.flat() && order.extent(1) * order.extent(2) * order.extent(3) * order.bytes == crouton_bytes;
  if (!croutons || !(whole(out) && ... && whole(others))) return false;

  struct grid {
    view const& v;
    size_t first;
    explicit grid(view const& of) : v(of), first(of.find({}).block) {}
    void* at(coords c) const {
      return v.block(first + c[0] * v.entry[0] + c[1] * v.entry[1] + c[2] * v.entry[2] + c[3] * v.entry[3]);
    }
  };
  auto const walk = [&](auto const... grids) { each_coords(blocks, [&](coords c) { f(grids.at(c)...); }); };
  walk(grid(out), grid(others)...);
  return true;
}

}  // namespace kernels
