#include "kernels/relayout.h"

#include <cstring>

namespace kernels {
namespace {

uint32_t const zero = 0;

// The pixels at one place of every cell, as far as the image goes.
view every(view const& v, cell const& of, uint32_t row, uint32_t column) {
  auto const count = [](uint32_t extent, uint32_t first, uint32_t step) {
    return first < extent ? (extent - first - 1) / step + 1 : 0;
  };
  coords const size = {v.size[0], count(v.size[1], row, of.rows), count(v.size[2], column, of.columns),
                       v.size[3]};
  return part(v, {0, row, column, 0}, size, {1, of.rows, of.columns, 1});
}

// f(pixels, i-th part) for the i-th place of every cell. The parts of `many` follow each other along an axis.
template <class F> void each_place(view const& image, view const& many, int axis, cell const& of, F f) {
  for (uint32_t i = 0; i < std::min(of.rows, image.size[1]); ++i)
    for (uint32_t j = 0; j < std::min(of.columns, image.size[2]); ++j) {
      view pixels = every(image, of, i, j);
      uint64_t const start = (uint64_t(i) * of.columns + j) * image.size[axis];
      if (start >= many.size[axis]) return;
      view piece = range(many, axis, uint32_t(start), many.size[axis] - uint32_t(start));
      for (int k = 0; k < 4; ++k) pixels.size[k] = piece.size[k] = std::min(pixels.size[k], piece.size[k]);
      f(pixels, piece);
    }
}

// Every n-th slice of 32 channels, from one on.
view slices(view v, uint32_t from, uint32_t n, uint32_t depth) {
  v.blocks += (v.first[3] / 32 + from) * v.entry[3];
  v.entry[3] *= n, v.first[3] = 0, v.size[3] = std::min(depth, v.size[3] / n);
  return v;
}

}  // namespace

void space2batch(view const& out, view const& in, cell const& of) {
  each_place(in, out, 0, of, [](view const& pixels, view const& images) { copy(images, pixels); });
}
void batch2space(view const& out, view const& in, cell const& of) {
  each_place(out, in, 0, of, [](view const& pixels, view const& images) { copy(pixels, images); });
}
void depth2space(view const& out, view const& in, cell const& of) {
  each_place(out, in, 3, of, [](view const& pixels, view const& channels) { copy(pixels, channels); });
}

void s2d_stride2(view const& out, view const& in, uint32_t filter_height, uint32_t filter_width) {
  uint32_t const rows = filter_height == 1 ? 1 : 2, columns = filter_width == 1 && rows == 2 ? 1 : 2;
  bool const shifted = filter_width > 1 && filter_width % 2;
  for (uint32_t i = 0; i < rows; ++i)
    for (uint32_t j = 0; j < columns; ++j)
      copy_window(slices(out, i * columns + j, rows * columns, in.size[3]), every(in, {2, 2}, i, j),
                  {0, 0, j == 1 && shifted ? -1 : 0, 0}, &zero);
}

void s2d_conv3x3s4(view const& out, view const& in) {
  for (uint32_t tap = 0; tap < 9; ++tap)
    copy_window(slices(out, tap, 9, in.size[3]), every(in, {4, 4}, tap / 3, tap % 3), {}, &zero);
}

// What a flat image shows to a filter, gathered band by band in a plain array: taps in a row of the filter
// are neighbours in memory, so most come in one piece.
void im2col(view const& out, view const& in, taps const& filter) {
  constexpr uint32_t most_rows = 8, most_columns = 32;
  auto const [B, H, W, D] = in.size;
  auto const [rows, columns, stride_h, stride_w] = filter;
  if (uint64_t(rows) * columns * D > 32) return;
  alignas(128) char pixels[most_rows * most_columns * 32 * sizeof(uint16_t)] = {};
  void* start = pixels;

  for (uint32_t b = 0; b < out.size[0]; ++b)
    for (uint32_t h = 0; h < out.size[1]; h += most_rows)
      for (uint32_t w = 0; w < out.size[2]; w += most_columns) {
        coords const size = {1, std::min(out.size[1] - h, most_rows), std::min(out.size[2] - w, most_columns),
                             32};
        view const band = flat(&start, out.order.bytes, size);
        // Taps j to j + n of row i, for pixels x to x + count.
        auto const gather = [&](uint32_t i, uint32_t j, uint32_t n, uint32_t x, uint32_t count) {
          view const to = range(range(band, 3, (i * columns + j) * D, n * D), 2, x, count);
          uint32_t const top = h * stride_h + i, left = (w + x) * stride_w + j;
          uint32_t const inside = top < H ? std::min(size[1], (H - 1 - top) / stride_h + 1) : 0;
          coords const extent = {1, inside, count, n * D}, every = {1, stride_h, stride_w, 1};
          copy(range(to, 1, 0, inside), part(in, {b, top, left, 0}, extent, every));
          copy(range(to, 1, inside, size[1] - inside),
               part(in, {b, H - 1, left, 0}, {1, 1, count, n * D}, every));
        };
        uint32_t const left = w * stride_w + columns;
        uint32_t const whole = left <= W ? std::min(size[2], (W - left) / stride_w + 1) : 0;
        if (whole < size[2]) std::memset(pixels, 0, sizeof pixels);
        for (uint32_t i = 0; i < rows; ++i) {
          gather(i, 0, columns, 0, whole);
          for (uint32_t x = whole; x < size[2]; ++x)
            if (uint32_t const first = (w + x) * stride_w; first < W) gather(i, 0, W - first, x, 1);
        }
        copy(part(out, {b, h, w, 0}, size), band);
      }
}

}  // namespace kernels
