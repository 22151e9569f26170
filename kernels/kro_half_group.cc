// As the convolution does it, but with twice the pixels in a tile: two rows of eight. Its pixels then lie too
// far apart to tell each by an address of its own. So for each tap and row there are two, left and right of
// the border between blocks, and a loop for every place that the border can have among the columns. What a
// tap sees differs from tile to tile only in the blocks: the rest is worked out once for all of a row.
#include "kernels/kro_half_group.h"

#include "kernels/dot.h"

#ifdef __AVX512BW__  // smaller registers hold only the sums of 8 channels
namespace kernels {
namespace {

using sums = vec<int32_t>;

constexpr uint32_t rows = 2, columns = 8;  // of a tile
constexpr uint32_t most_channels = 16;
constexpr uint32_t row_bytes = columns * 32;

// What lies under a tap for the first tile in a row of them.
struct Window {
  void* const* blocks[rows];
  uint32_t inside[rows];  // bytes from the start of these blocks
  uint32_t left;          // columns before the next block begins
  uint32_t quads;         // of four input channels
};

struct Pixels {
  uint8_t const *left[rows], *right[rows];
};

// Adds the products of a chunk of weights to the sums of a tile, of which `left` columns lie in the left
// blocks.
template <uint32_t left>
[[gnu::always_inline]] inline void multiply(sums (&sum)[rows * columns], Pixels const& in,
                                            int8_t const* chunk, uint32_t quads) {
  for (uint32_t k = 0; k < quads; ++k, chunk += 128) {
    auto const weights = load<vec<int8_t>>(chunk);
    unrolled<rows * columns>([&](auto i) {
      constexpr uint32_t row = i / columns, column = i % columns;
      uint8_t const* const from = (column < left ? in.left : in.right)[row] + column * 32;
      sum[i] = dot4(sum[i], vec<uint8_t>(sums{} + load<int32_t>(from + k * 4)), weights);
    });
  }
}

// A register of sums makes the codes of a pixel, and four of them one of codes.
struct Scale {
  sums start, shift;
  vec<int16_t> factor;
  bool usual;

  Scale(channel_scales const& group, int64_t reach) : start(load<sums>(group.biases)) {
    short_scale const scale(load<sums>(group.words), start, reach);
    shift = scale.shift;
    factor = pack(scale.factor, scale.factor);
    usual = scale.usual;
  }
  // Stores so many of four pixels that lie side by side.
  [[gnu::always_inline]] void store(uint8_t* out, sums const* sum, uint32_t pixels) const {
    static constexpr int32_t o = 16, order[2][16] = {{0, 4, 8, 12, o, o, o, o, 1, 5, 9, 13, o, o, o, o},
                                                     {2, 6, 10, 14, o, o, o, o, 3, 7, 11, 15, o, o, o, o}};
    auto const two = [&](int i) { return mul_fractions(pack(sum[i] >> shift, sum[i + 1] >> shift), factor); };
    sums const codes = sums(pack_codes(two(0), two(2)));
    sums const first = __builtin_shuffle(codes, sums{}, load<sums>(order[0]));
    sums const second = __builtin_shuffle(codes, sums{}, load<sums>(order[1]));
    if (pixels < 4) {
      store_first(out, std::min(pixels, 2u) * 32, first);
      return store_first(out + 64, pixels > 2 ? 32 : 0, second);
    }
    kernels::store(out, first);
    kernels::store(out + 64, second);
  }
};

}  // namespace

bool convolve_half_group(block_view const& out, block_view const& in, uint32_t g, int8_t const* weights,
                         channel_scales const& scales, Footprint const& filter) {
  uint32_t const slices = filter.own_slice ? 1 : in.depth_blocks / filter.entries;
  if (out.depth - g * 32 > most_channels || out.width < columns / 2) return false;
  Scale const group_scale(scales, int64_t(filter.count) * slices * 32 * UINT8_MAX * -INT8_MIN);
  if (!group_scale.usual) return false;
  Scale const scale = group_scale;  // a copy, which no store can change

  void* const* const seen = in.blocks + (filter.own_slice ? g * filter.entries : 0);
  for (uint32_t top = 0; top < out.height; top += rows) {
    uint32_t const height = std::min(out.height - top, rows);
    Window windows[std::extent_v<decltype(Footprint::taps)>];
    for (uint32_t i = 0; i < filter.count; ++i) {
      Tap const& tap = filter.taps[i];
      windows[i].left = columns - tap.x % columns;
      windows[i].quads = tap.quads;
      for (uint32_t row = 0; row < rows; ++row) {
        uint32_t const y = top + tap.y + std::min(row, height - 1);
        windows[i].blocks[row] = seen + tap.entry + y / 8 * in.row_blocks + tap.x / columns * in.depth_blocks;
        windows[i].inside[row] = y % 8 * row_bytes + tap.x % columns * 32;
      }
    }
    for (uint32_t first = 0; first < out.width; first += columns) {
      uint32_t const width = std::min(out.width - first, columns);
      sums sum[rows * columns];
      unrolled<rows * columns>([&](auto i) { sum[i] = scale.start; });
      int8_t const* chunk = weights;
      for (uint32_t slice = 0; slice < slices; ++slice) {
        uint32_t const quads = slice + 1 < slices ? 8 : filter.quads;
        size_t const entry = slice * filter.entries + first / columns * in.depth_blocks;
        for (Window const* w = windows; w != windows + filter.count; ++w, chunk += quads * 128) {
          Pixels pixels;
          unrolled<rows>([&](auto row) {
            void* const* const block = w->blocks[row] + entry;
            void* const* const next = block + (width > w->left ? in.depth_blocks : 0);
            pixels.left[row] = static_cast<uint8_t*>(*block) + w->inside[row];
            pixels.right[row] = static_cast<uint8_t*>(*next) + w->inside[row] - row_bytes;
          });
          unrolled<columns>([&](auto i) {
            if (w->left == i + 1) multiply<i + 1>(sum, pixels, chunk, std::min(quads, w->quads));
          });
        }
      }
      void* const block = out.blocks[g + top / 8 * out.row_blocks + first / columns * out.depth_blocks];
      uint8_t* const to = static_cast<uint8_t*>(block) + top % 8 * row_bytes;
      unrolled<rows * columns / 4>([&](auto i) {
        constexpr uint32_t row = i / 2, column = i % 2 * 4;
        if (row < height && column < width)
          scale.store(to + row * row_bytes + column * 32, sum + i * 4, std::min(width - column, 4u));
      });
    }
  }
  return true;
}

}  // namespace kernels
#endif
