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

}  // namespace kernels
