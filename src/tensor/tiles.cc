/*
 * Moves data between tensors and tiles, small pieces of a fixed layout, so that a function on
 * tiles need not know how a tensor stores its elements. An overlap clips a tile against a tensor
 * and yields matching views of both, which read_tile and write_tile pass to copy in opposite
 * directions. Where a block of the tensor can serve as the tile, read_tile returns a pointer into
 * it, so callers must use the returned address and not their buffer.
 */
#include "include/tiles.h"

#include "kernels/copy.h"

using kernels::part, kernels::view;

namespace tileExt {

namespace {

struct position {
  uint32_t b;
  int h, w, d;
};

coords tile_extent(uint32_t bytes, uint32_t flags) {
  uint32_t const rows = flags & height;
  if (rows > 8) throw std::runtime_error("tile height");
  // Without a height each element size fills 2048 bytes: 8 x 8 x 32 of one byte, 8 x 4 x 32 of
  // two, 2 x 8 x 32 of four.
  return {1, rows ? rows : bytes == 4 ? 2 : 8, bytes == 2 ? 4u : 8u, 32};
}

// What a tile and a tensor have in common, as parts of both.
struct overlap {
  // The tile view refers to this member by address, which is why an overlap cannot be copied.
  void* const buffer;
  view tile, elements;

  overlap(view const& v, uint32_t flags, void const* data, position const& p)
      : buffer(const_cast<void*>(data)), elements(v) {
    uint32_t const bytes = v.order.bytes;
    coords const extent = tile_extent(bytes, flags);
    coords in_tile, in_tensor, size;
    int64_t const starts[] = {p.b, p.h, p.w, p.d};
    for (int i = 0; i < 4; ++i) {
      bool const repeats = flags & broadcast && v.size[i] == 1;
      if (repeats) elements.every[i] = 0;
      // Positions may be negative. A tile of 8 rows at h = -3 on a tensor of 10 rows gives first 0
      // and end 5: five rows, from row 3 of the tile and row 0 of the tensor. Without any overlap
      // the size is 0. A repeated axis covers the whole tile.
      int64_t const start = repeats ? 0 : starts[i], first = std::max<int64_t>(start, 0);
      int64_t const end = repeats ? extent[i] : std::min<int64_t>(start + extent[i], v.size[i]);
      in_tile[i] = uint32_t(first - start);
      in_tensor[i] = uint32_t(first);
      size[i] = uint32_t(std::max<int64_t>(end - first, 0));
    }
    uint32_t const mixed_columns = bytes == 2 && !(flags & plain) ? 2 : 1;
    tile = part({&buffer, kernels::crouton(bytes, 8, extent[2], 1, mixed_columns), extent}, in_tile, size);
    elements = part(elements, in_tensor, size);
  }
  overlap(overlap const&) = delete;
};

// The tile's place in a tensor whose blocks have its order; null where it is not the rows of one block.
void* place_of(view const& v, uint32_t flags, position const& p) {
  coords const extent = tile_extent(v.order.bytes, flags);
  coords at = {p.b, uint32_t(p.h), uint32_t(p.w), uint32_t(p.d)};
  int64_t const starts[] = {p.b, p.h, p.w, p.d};
  for (int i = 0; i < 4; ++i) {
    // In blocks of 8 rows a tile of 8 rows fits at stored row 8, but at row 4 it would end at 12
    // and reach into the next block. It may pass the tensor's extent as long as it stays within
    // the block.
    int64_t const block = int64_t(1) << v.order.bits[i], stored = v.first[i] + starts[i];
    if (flags & broadcast && v.size[i] == 1) {
      if (i > 0) return nullptr;
      at[0] = 0;
    } else if (stored < 0 || starts[i] >= v.size[i] || stored % block + extent[i] > block) {
      return nullptr;
    }
  }
  return v.at<void>(at);
}

template <uint32_t bytes, class F> void each_tile(Tensor const& t, F f) {
  auto const [B, H, W, D] = t.get_dims_4();
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t h = 0; h < H; h += 8)
      for (uint32_t w = 0; w < W; w += columns<bytes>)
        for (uint32_t d = 0; d < D; d += 32) f(std::min(H - h, 8u), position{b, int(h), int(w), int(d)});
}

}  // namespace

template <uint32_t bytes> int raw_copy_by_tiles(Tensor& dst, Tensor const& src) {
  view const to = view_of(dst), from = view_of(src);
  if (!empty(to) && !empty(from)) {  // all at once
    coords common;
    for (int i = 0; i < 4; ++i) common[i] = std::min(to.size[i], from.size[i]);
    copy(part(to, {}, common), part(from, {}, common));
    return 0;
  }
  Tile<bytes> tile;
  each_tile<bytes>(src, [&](uint32_t rows, position p) {
    // The row count doubles as the height in the flags. Without it a tile of 4-byte elements would
    // have 2 rows, while the walk moves on by 8.
    dst.write_tile(rows, src.read_tile(rows, &tile, p.b, p.h, p.w, p.d), p.b, p.h, p.w, p.d);
  });
  return 0;
}

template <uint32_t bytes>
int unary_by_tiles(Tensor& dst, Tensor const& src, UnaryTileFunctor const& f, uint32_t flags) {
  Tile<bytes> in, out;
  flags &= ~height;
  each_tile<bytes>(dst, [&](uint32_t rows, position p) {
    // The probe asks for a place to write and does not load old contents, so f must not rely on
    // what it finds there. Only a result in the local tile has to be written back.
    void* const to =
        const_cast<void*>(dst.read_tile(rows | (flags & plain) | probe, &out, p.b, p.h, p.w, p.d));
    f(to, src.read_tile(rows | flags, &in, p.b, p.h, p.w, p.d), rows);
    if (to == &out) dst.write_tile(rows | flags, to, p.b, p.h, p.w, p.d);
  });
  return 0;
}

template int raw_copy_by_tiles<1>(Tensor&, Tensor const&);
template int raw_copy_by_tiles<2>(Tensor&, Tensor const&);
template int raw_copy_by_tiles<4>(Tensor&, Tensor const&);
template int unary_by_tiles<1>(Tensor&, Tensor const&, UnaryTileFunctor const&, uint32_t);
template int unary_by_tiles<2>(Tensor&, Tensor const&, UnaryTileFunctor const&, uint32_t);
template int unary_by_tiles<4>(Tensor&, Tensor const&, UnaryTileFunctor const&, uint32_t);

TileStoreWindow::TileStoreWindow(Tensor& target, TensorShape<4> const& size, TensorShape<4> const& offset,
                                 Interface const* i)
    : dtype_(target.get_dtype_intfc().dtype), interface_(i) {
  view const all = view_of(target);
  coords from = {}, extent = all.size;
  for (int axis = 0; axis < 3; ++axis) {
    // Clipping the offset first keeps the subtraction below from wrapping: of 10 rows, offset 6
    // and size 8 leave 4, and offset 12 leaves none. The depth is not cut.
    from[axis] = std::min(offset.dims[axis], all.size[axis]);
    extent[axis] = std::min(size.dims[axis], all.size[axis] - from[axis]);
  }
  window_ = part(all, from, extent);
}

void TileStoreWindow::write_tile(uint32_t flags, void const* buffer, uint32_t b, int h, int w, int d) {
  // With broadcast, a whole row of the tile would land on one element; without it the excess is
  // cut off.
  overlap const o(window_, flags & ~broadcast, buffer, {b, h, w, d});
  copy(o.elements, o.tile);
}

}  // namespace tileExt

// ---- What tensors do

using namespace tileExt;

void const* LayoutTensor::read_tile(uint32_t flags, void* buffer, uint32_t b, int h, int w, int d) const {
  view const v = elements();
  position const p = {b, h, w, d};
  bool const other_order = v.order.bytes == 2 && flags & plain;
  if (tile_support_bits() & in_place && !(flags & copied) && !other_order)
    if (void const* const place = place_of(v, flags, p)) return place;
  overlap const o(v, flags, buffer, p);
  if (flags & probe) return buffer;
  // Only the overlap is filled; the rest of the buffer keeps what it held.
  copy(o.tile, o.elements);
  return buffer;
}

void LayoutTensor::write_tile(uint32_t flags, void const* buffer, uint32_t b, int h, int w, int d) {
  overlap const o(elements(), flags & ~broadcast, buffer, {b, h, w, d});
  copy(o.elements, o.tile);
}
