// One image of a tensor in croutons, as the callers of the kernels describe it.
#pragma once
#include "kernels/blocks.h"

namespace kernels {

struct block_view {
  void* const* blocks;                // table entry of the block that holds the first element
  uint32_t depth_blocks, row_blocks;  // table entries from a block to its right and to its lower neighbour
  uint32_t width, height, depth;
};

// The same image for whatever works on any layout.
inline view view_of(block_view const& image, layout const& order) {
  return {image.blocks,
          order,
          {1, image.height, image.width, image.depth},
          {0, image.row_blocks, image.depth_blocks, 1}};
}

// Where the pixels of one slice of its channels lie.
template <layout const& L> struct pixels_of_slice {
  static constexpr uint32_t columns = L.extent(2);  // of a block
  void* const* blocks;
  uint32_t row_blocks, depth_blocks;

  pixels_of_slice(block_view const& v, uint32_t slice)
      : blocks(v.blocks + slice), row_blocks(v.row_blocks), depth_blocks(v.depth_blocks) {}
  uint8_t* at(uint32_t y, uint32_t x) const {
    void* const block = blocks[y / L.extent(1) * row_blocks + x / columns * depth_blocks];
    return static_cast<uint8_t*>(block) + L.bytes * L.at({0, y % L.extent(1), x % columns, 0});
  }
};

}  // namespace kernels
