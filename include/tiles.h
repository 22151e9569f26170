// Tiles: bricks of a tensor in an order that does not depend on its layout.
//
// A tile holds up to 8 rows of 8 columns (4, where elements have 2 bytes) of 32 channels. The channels of a
// column follow each other; of 2-byte elements the channels of two neighbouring columns alternate, unless the
// tile is `plain`. These are the orders of the 8-bit and 16-bit croutons, whose tensors can therefore hand
// out tiles in place.
//
// A tile starts anywhere, also before the first element; what of it lies outside the tensor is neither read
// nor written.
#pragma once
#include "include/tensor_classes.h"

namespace tileExt {

// The flags of Tensor::read_tile and Tensor::write_tile.
enum TileFlags : uint32_t {
  height = 0x1F,     // rows, 1 to 8; 0 stands for 8, or 2 where elements have 4 bytes
  copied = 0x20,     // into the caller's buffer even where the tensor could hand out the tile in place
  plain = 0x40,      // 2-byte elements column by column
  broadcast = 0x80,  // where the tensor has one row, column or channel, it fills the tile
  probe = 0x100      // reads nothing: the tile's place in the tensor, or else the buffer
};

// Bits of Tensor::tile_support_bits(), beside the element sizes 1, 2 and 4.
constexpr uint32_t in_place = 0x20;

template <uint32_t bytes> constexpr uint32_t columns = bytes == 2 ? 4 : 8;
template <uint32_t bytes> struct alignas(128) Tile { char data[8 * columns<bytes> * 32 * bytes]; };

// dst = src, bit by bit, for all of `src` that `dst` has room for. Returns 0.
template <uint32_t bytes>
[[gnu::visibility("default")]] int raw_copy_by_tiles(Tensor& dst, Tensor const& src);

struct UnaryTileFunctor {
  virtual void operator()(void* out, void const* in, uint32_t rows) const = 0;
};
// dst = f(src), tile by tile. `flags` are those of the reads and writes, without a height. Returns 0.
template <uint32_t bytes>
[[gnu::visibility("default")]] int unary_by_tiles(Tensor& dst, Tensor const& src, UnaryTileFunctor const& f,
                                                  uint32_t flags);

// A part of a tensor as the place for an op's output. It has elements, but can't be read by tiles.
class TileStoreWindow final : public FakeTensor {
 public:
  // Batches, rows and columns from `offset` on, as far as `target` reaches, with all channels.
  TileStoreWindow(Tensor& target, TensorShape<4> const& size, TensorShape<4> const& offset, Interface const*);

  Interface const* interface() const override { return interface_; }
  DTypeScaleOff get_dtype_intfc() const override { return {dtype_, *interface_}; }
  uint32_t rank() const override { return 4; }
  uint32_t dim(uint32_t i) const override { return window_.size[i]; }
  std::span<uint32_t const> get_dims() const override { return window_.size; }
  kernels::view elements() const override { return window_; }
  void* element_addr(uint32_t const* c) const override { return window_.at<void>({c[0], c[1], c[2], c[3]}); }
  void const* read_tile(uint32_t, void* buffer, uint32_t, int, int, int) const override { return buffer; }
  void write_tile(uint32_t flags, void const* buffer, uint32_t b, int h, int w, int d) override;
  uint32_t tile_support_bits() const override { return 0x10 | window_.order.bytes; }

 private:
  kernels::view window_;
  DType dtype_;
  Interface const* interface_;
};

}  // namespace tileExt
