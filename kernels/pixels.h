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

// The same for single pixels.
template <layout L> [[gnu::always_inline]] inline auto* pixel(view const& v, coords c) {
  return pixel_row<L>(v, c)[0].address();
}
template <layout L, class V> [[gnu::always_inline]] inline x32<V> load(view const& v, coords c) {
  return pixel_row<L>(v, c)[0].template load<V>();
}
template <layout L, class V> [[gnu::always_inline]] inline void store(view const& v, coords c, x32<V> value) {
  pixel_row<L>(v, c)[0].store(value);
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

// ---- Windows ----

// The window of output (0, 0) begins at row `top`, column `left`, often outside the image.
struct window {
  uint32_t height, width, stride_h, stride_w;
  int32_t top = 0, left = 0;
};

// The pixels of a window that lie inside the image.
struct rectangle {
  uint32_t top, left, bottom, right;
  uint32_t pixels() const { return (bottom - top) * (right - left); }
};
inline rectangle inside(coords const& image, window const& k, uint32_t row, uint32_t column) {
  auto const within = [](int64_t at, uint32_t end) { return uint32_t(std::clamp<int64_t>(at, 0, end)); };
  int64_t const top = int64_t(row) * k.stride_h + k.top, left = int64_t(column) * k.stride_w + k.left;
  return {within(top, image[1]), within(left, image[2]), within(top + k.height, image[1]),
          within(left + k.width, image[2])};
}

// The walk of `pool`. Windows that touch or overlap share the columns under them; others go one by one.
template <class Row, class V, class Add, class Done> class window_walk {
 public:
  window_walk(view const& out, view const& in, window const& k, Add add, Done done)
      : out_(out), in_(in), k_(k), add_(add), done_(done) {}

  void run() {
    bool const share_columns = k_.stride_w >= 1 && k_.stride_w <= k_.width && k_.width <= most_columns;
    if (!share_columns) return each_pixel(out_, [this](coords c) { one_window(c); });
    uint32_t const band = (most_columns - k_.width) / k_.stride_w + 1;
    each_row(out_, [&](coords c) {
      for (; c[2] < out_.size[2]; c[2] += band) neighbouring_windows(c, std::min(band, out_.size[2] - c[2]));
    });
  }

 private:
  static constexpr uint32_t most_columns = 64;

  [[gnu::flatten]] void one_window(coords c) {
    rectangle const r = inside(in_.size, k_, c[1], c[2]);
    x32<V> all = {};
    for (uint32_t y = r.top; y < r.bottom; ++y)
      Row(in_, {c[0], y, 0, c[3]}).each(r.left, r.right, [&](uint32_t, auto pixel) {
        all = add_(all, pixel.template load<V>());
      });
    Row(out_, c)[0].store(done_(all, r.pixels()));
  }

  // The columns under `count` windows from c on are combined from top to bottom first, each of them once.
  [[gnu::flatten]] void neighbouring_windows(coords c, uint32_t count) {
    uint32_t const width = k_.width, stride = k_.stride_w, span = (count - 1) * stride + width;
    int64_t const left = int64_t(c[2]) * stride + k_.left;
    rectangle const r = inside(in_.size, {k_.height, span, k_.stride_h, stride, k_.top, k_.left}, c[1], c[2]);
    uint32_t const begin = uint32_t(std::clamp<int64_t>(r.left - left, 0, span));
    uint32_t const end = r.pixels() ? begin + (r.right - r.left) : begin;

    x32<V> columns[most_columns];  // 0 outside the image
    for (uint32_t x = 0; x < begin; ++x) columns[x] = x32<V>{};
    for (uint32_t x = end; x < span; ++x) columns[x] = x32<V>{};
    for (uint32_t y = r.top; y < r.bottom; ++y)
      Row(in_, {c[0], y, uint32_t(left), c[3]}).each(begin, end, [&](size_t x, auto pixel) {
        columns[x] = add_(y == r.top ? x32<V>{} : columns[x], pixel.template load<V>());
      });

    Done done = done_;  // a copy that no store can touch
    auto const windows = [&](auto width) {
      Row(out_, c).each(0, count, [&](uint32_t i, auto pixel) {
        uint32_t const x = i * stride;
        x32<V> all = columns[x];
        for (size_t j = 1; j < width; ++j) all = add_(all, columns[x + j]);
        uint32_t const columns_inside = std::clamp(x + width, begin, end) - std::clamp(x, begin, end);
        pixel.store(done(all, (r.bottom - r.top) * columns_inside));
      });
    };
    if (width == 2)  // the common ones as constants
      windows(std::integral_constant<uint32_t, 2>());
    else if (width == 3)
      windows(std::integral_constant<uint32_t, 3>());
    else
      windows(width);
  }

  view const out_, in_;
  window const k_;
  Add add_;
  Done done_;
};

// `pool` for images whose rows are a `Row`: a pixel_row, or whatever loads and stores as that does.
template <class Row, class V, class Add, class Done>
void pool_rows(view const& out, view const& in, window const& k, Add add, Done done) {
  window_walk<Row, V, Add, Done>(out, in, k, add, done).run();
}

// Each output pixel is done(a, n): n pixels of its window lie inside the image, and `add` combined them, from
// 0 on and in any order. V is the narrowest lane that holds the result; a wider one costs up to ten times.
// Both images have whole pixels, and `in` has at least the images and channels of `out`.
template <layout L, class V, class Add, class Done>
void pool(view const& out, view const& in, window const& k, Add add, Done done) {
  pool_rows<pixel_row<L>, V>(out, in, k, add, done);
}

}  // namespace kernels
