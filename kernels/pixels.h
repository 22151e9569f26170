// Work on whole pixels: 32 channels of one position in a register.
//
// For everything that combines neighbours: pooling, resizing, attention maps, depthwise filters. The layout
// is a template argument, so an address costs little. Padding is no special case: a view knows its origin.
#pragma once
#include <algorithm>
#include <array>
#include <cstring>

#include "kernels/blocks.h"
#include "kernels/vectors.h"

namespace kernels {

// Whether the functions of this file can work on `v` as croutons of this order: its channels begin with a
// block, and it leaves out no element.
inline bool has_whole_pixels(view const& v, layout const& order) {
  return v.order == order && v.first[3] % 32 == 0 && v.every == coords{1, 1, 1, 1};
}

// One pixel in a crouton, with all 32 channels of the block, also where the image has fewer.
template <layout L> class crouton_pixel {
 public:
  using element =
      std::conditional_t<L.bytes == 1, uint8_t, std::conditional_t<L.bytes == 2, uint16_t, int32_t>>;

  crouton_pixel(void* block, size_t place) : block_(static_cast<element*>(block)), place_(place) {}

  // Of its first channel.
  element* address() const { return block_ + place_; }

  // Its channels as lanes of type V.
  template <class V> [[gnu::always_inline]] x32<V> load() const {
    if constexpr (interleaved == 1)
      return convert<V>(kernels::load<x32<element>>(address()));
    else
      return convert<V>(with_neighbours() & element_mask);
  }

  // Where pixels are interleaved: a word for each channel, which holds this pixel and those after it.
  [[gnu::always_inline]] x32<uint32_t> with_neighbours() const {
    return kernels::load<x32<uint32_t>>(words()) >> first_bit();
  }

  // Lanes lose the bits that an element has no room for.
  [[gnu::always_inline]] void store(auto const& lanes) const {
    if constexpr (interleaved == 1) {
      x32<element> const channels = convert<element>(lanes);
      std::memcpy(address(), &channels, sizeof channels);
    } else {
      x32<uint32_t> const others = kernels::load<x32<uint32_t>>(words()) & ~(element_mask << first_bit());
      x32<uint32_t> const all = others | (convert<uint32_t>(lanes) & element_mask) << first_bit();
      std::memcpy(words(), &all, sizeof all);
    }
  }

 private:
  static constexpr uint32_t interleaved = L.step[3];  // pixels that share a word for each channel
  static constexpr uint32_t element_mask = ~0u >> (32 - 8 * L.bytes);
  static_assert(interleaved == 1 || interleaved * L.bytes == 4);

  element* words() const { return address() - place_ % interleaved; }
  uint32_t first_bit() const { return place_ % interleaved * 8 * L.bytes; }

  element* block_;
  size_t place_;
};

// The pixels of one row from coordinate c on, with their channels c[3] to c[3] + 31. Only the pixels that are
// asked for need to exist.
template <layout L> class pixel_row {
 public:
  using element = typename crouton_pixel<L>::element;
  static constexpr uint32_t columns = 1u << L.bits[2];      // of a block
  static constexpr uint32_t group = std::min(columns, 8u);  // pixels that lie side by side in any block

  [[gnu::always_inline]] pixel_row(view const& v, coords c)
      : blocks_(v.blocks), block_step_(v.entry[2]), first_column_(v.first[2] + c[2]) {
    uint32_t const row = v.first[1] + c[1];
    first_block_ = (v.first[0] + c[0]) * v.entry[0] + (row >> L.bits[1]) * v.entry[1] +
                   (v.first[3] + c[3]) / 32 * v.entry[3];
    row_ = row % (1u << L.bits[1]);
  }

  [[gnu::always_inline]] crouton_pixel<L> operator[](uint32_t x) const {
    return {block(x), place((first_column_ + x) % columns)};
  }

  // Where the group begins that pixel x is in.
  [[gnu::always_inline]] element* group_of(uint32_t x) const {
    return static_cast<element*>(block(x)) + place((first_column_ + x) % columns / group * group);
  }

  // f(x, pixel) from `begin` up to `end`, in this order. Neighbours in a block need no address of their own.
  template <class F> [[gnu::always_inline]] void each(uint32_t begin, uint32_t end, F f) const {
    for (uint32_t x = begin; x < end;) {
      void* const in_block = block(x);
      uint32_t const column = (first_column_ + x) % columns;
      uint32_t const count = std::min(group - column % group, end - x);
      if (count == group) {
        size_t const first = place(column / group * group);
#pragma GCC unroll 8
        for (uint32_t i = 0; i < group; ++i) f(x + i, crouton_pixel<L>(in_block, first + L.at({0, 0, i, 0})));
      } else {
#pragma GCC unroll 1
        for (uint32_t i = 0; i < count; ++i) f(x + i, crouton_pixel<L>(in_block, place(column + i)));
      }
      x += count;
    }
  }

 private:
  void* block(uint32_t x) const {
    return blocks_[first_block_ + (first_column_ + x) / columns * block_step_];
  }
  size_t place(uint32_t column) const { return L.at({0, row_, column, 0}); }

  void* const* blocks_;
  uint32_t block_step_, first_column_, first_block_, row_;
};

// The first channel of a single pixel.
template <layout L> [[gnu::always_inline]] inline auto* pixel(view const& v, coords c) {
  return pixel_row<L>(v, c)[0].address();
}

// f(c) for the first pixel of every row, 32 channels at a time.
template <class F> void each_row(view const& v, F f) {
  auto const [B, H, W, D] = v.size;
  for (uint32_t b = 0; b < B && W > 0; ++b)
    for (uint32_t d = 0; d < D; d += 32)
      for (uint32_t h = 0; h < H; ++h) f(coords{b, h, 0, d});
}

// f(c) for every pixel, 32 channels at a time.
template <class F> void each_pixel(view const& v, F f) {
  each_row(v, [&](coords c) {
    for (; c[2] < v.size[2]; ++c[2]) f(c);
  });
}

}  // namespace kernels
