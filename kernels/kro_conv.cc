// Convolutions, done with the dot product of bytes.
//
// The weights come as a stream of chunks, one for each filter tap and each 32 input channels, in the order in
// which they are used. A chunk holds 32 output by 32 input channels, four input channels side by side; a
// pixel holds its 32 channels side by side. Both suit the dot product as they stand, so nothing is
// rearranged, and one convolution differs from the next only in which pixel lies under which tap. Hence two
// halves that know nothing of each other:
//
// - `multiply` adds the products of one chunk to the sums of a few pixels, wherever these lie. The sums
//   stay in registers while the weights stream past: every weight loaded serves all of the pixels.
// - A `Footprint` lists the taps and says where each of them lies. Stride, dilation, front padding and
//   filters stored in parts are different lists for the same loop.
//
// A pixel of 16 bits counts as two pixels of 8 bits, its low and its high bytes, whose sums are joined at the
// end.
//
// All speed here comes from sums that stay in registers. They do only while every place among them is a
// constant and nothing between two products is a call; what the compiler makes a call depends on all that the
// file holds. So functions on that way are always inlined, a new path gets a file of its own behind the
// call of `convolve_specially`, and bench_kro_conv shows after each change whether the others kept their
// speed.

#include "kernels/kro_conv.h"

#include <optional>

#include "kernels/dot.h"
#include "kernels/kro_footprint.h"
#include "kernels/kro_scale.h"
#include "kernels/kro_special.h"

namespace kernels {
namespace {

// ---- Pixels ----

template <layout const& L> constexpr unsigned rows = 1 << L.bits[1];
template <layout const& L> constexpr unsigned columns = 1 << L.bits[2];
template <layout const& L> constexpr unsigned planes = L.bytes;              // 8-bit pixels in a pixel
template <layout const& L> constexpr unsigned step = L.bytes == 1 ? 4 : 16;  // bytes between four channels

template <layout const& L> constexpr unsigned offset(unsigned y, unsigned x) {
  return L.bytes * L.at({0, y, x, 0});
}

// A row of pixels: table entry of its first block, entries from block to block, place inside the blocks.
struct Row {
  void* const* blocks;
  uint32_t depth_blocks;
  unsigned y;
};

template <layout const& L>
[[gnu::always_inline]] inline Row row_of(block_view const& in, unsigned entry, unsigned y) {
  return {in.blocks + entry + y / rows<L> * in.row_blocks, in.depth_blocks, y % rows<L>};
}

template <layout const& L> [[gnu::always_inline]] inline uint8_t* pixel_of(Row const& row, unsigned x) {
  void* const block = row.blocks[x / columns<L> * row.depth_blocks];
  return static_cast<uint8_t*>(block) + offset<L>(row.y, x % columns<L>);
}

// With 16 bits two columns are interleaved, channel by channel. Takes C pixels apart into `bytes`: for every
// four channels the low bytes of the even column, its high bytes, and those of the odd column.
template <layout const& L, int C>
[[gnu::always_inline]] inline void take_apart(uint8_t const** plane, uint8_t* bytes, Row const& row,
                                              unsigned x) {
  using codes = vec<uint8_t>;
  codes order;
  for (int i = 0; i < per_register<uint8_t>; ++i) order[i] = i / 16 * 16 + i % 4 * 4 + i / 4 % 4;
  for (unsigned i = 0; i < C; ++i, ++x, bytes += 128) {
    uint8_t const* const pair = pixel_of<L>(row, x / 2 * 2);
    for (size_t part = 0; part < 128; part += sizeof(codes))
      kernels::store(bytes + part, __builtin_shuffle(load<codes>(pair + part), order));
    plane[2 * i] = bytes + x % 2 * 8;
    plane[2 * i + 1] = plane[2 * i] + 4;
  }
}

// Finds the planes of C neighbouring pixels, from column x on. With 8 bits they lie where the pixels do:
// these cross at most one border between blocks, so two addresses tell them all. Working out each costs a
// fifth of the speed.
template <layout const& L, int C>
[[gnu::always_inline]] inline void find(uint8_t const** plane, uint8_t* bytes, Row const& row, unsigned x) {
  if constexpr (planes<L> == 2) return take_apart<L, C>(plane, bytes, row, x);
  uint8_t const *left = pixel_of<L>(row, x), *right = pixel_of<L>(row, x + C - 1) - (C - 1) * 32;
  for (unsigned i = 0; i < C; ++i) plane[i] = (x % columns<L> + i < columns<L> ? left : right) + i * 32;
}

// ---- Convolving ----

// Planes whose sums find room in the registers, beside the factors that come past.
constexpr unsigned most_planes = registers == 32 ? 12 : 4;

// The columns of a tile, but for those at the end of a row.
template <layout const& L> constexpr unsigned tile_width = std::min(most_planes, 8u) / planes<L>;

// Adds the products of a chunk of `quads` times four input channels to the sums of the planes from `begin` up
// to `end`. Four channels of a plane lie side by side, the next four `step` bytes further on.
template <int step, int begin, int end, int N>
[[gnu::always_inline]] inline void multiply(vec<int32_t> (&sum)[N][2], uint8_t const* const (&plane)[N],
                                            int8_t const* chunk, unsigned quads) {
  for (unsigned k = 0; k < quads; ++k, chunk += 128) {
    auto const low = load<vec<int8_t>>(chunk), high = load<vec<int8_t>>(chunk + register_bytes);
    unrolled<end - begin>([&](auto n) {
      constexpr int i = begin + n;
      auto const four = vec<uint8_t>(vec<int32_t>{} + load<int32_t>(plane[i] + k * step));
      sum[i][0] = dot4(sum[i][0], four, low);
      sum[i][1] = dot4(sum[i][1], four, high);
    });
  }
}

// Many weights come from far away. So while some are in use, those of the next channels are asked for: by the
// tiles at the ends of rows, each for a part. In wide images few tiles spend time on this; they have few
// weights.
[[gnu::always_inline]] inline void fetch(int8_t const* from, unsigned bytes) {
  for (unsigned i = 0; i < bytes; i += 64) __builtin_prefetch(from + i);
}

// Some rows and columns of the input.
struct Area {
  unsigned top, bottom, left, right;
};

// The last layers of many networks are 7 pixels wide. Blank padding to the left and right is a tenth of their
// products, so tiles of this width look out for it; in wider images that doesn't pay.
constexpr unsigned narrow_width = 7;

// What `channels_together` output channels of an image are computed from.
template <layout const& L> struct Pass {
  block_view in;
  Footprint const& filter;
  unsigned slices;
  Area filled;  // the input is blank outside
  int8_t const* weights;
  size_t stream;  // bytes from these weights to those of the next channels
  std::conditional_t<planes<L> == 1, Scale8, Scale16> scale;
};

struct Spot {
  unsigned y, x;
  uint8_t* out;  // where output pixel (y, x) goes
};

// Computes R x C output pixels, from a spot on. Called as a function of its own it is a tenth slower.
template <layout const& L, unsigned R, unsigned C>
[[gnu::always_inline]] inline void tile(Pass<L> const& pass, Spot const& spot) {
  constexpr unsigned width = C * planes<L>;
  constexpr bool narrow = R == 1 && C == narrow_width;
  Footprint const& f = pass.filter;
  vec<int32_t> sum[R * width][2];
  unrolled<R * width>([&](auto i) {
    sum[i][0] = pass.scale.start[0];
    sum[i][1] = pass.scale.start[1];
  });

  alignas(64) uint8_t bytes[R * C * 128];
  int8_t const* chunk = pass.weights;
  block_view in = pass.in;
  for (unsigned slice = 1; slice <= pass.slices; ++slice, in.blocks += f.entries) {
    unsigned const quads = slice < pass.slices ? 8 : f.quads;
    for (Tap const* tap = f.taps; tap != f.taps + f.count; ++tap, chunk += quads * 128) {
      unsigned const y = spot.y + tap->y, x = spot.x + tap->x;
      if (y >= pass.filled.bottom || y + R <= pass.filled.top) continue;
      uint8_t const* plane[R * width];
      for (unsigned r = 0; r < R; ++r)
        find<L, C>(plane + r * width, bytes + r * C * 128, row_of<L>(in, tap->entry, y + r), x);
      unsigned const used = std::min(quads, tap->quads);
      if constexpr (C < tile_width<L>) fetch(chunk + pass.stream + spot.y % 4 * 256, std::min(R, 4u) * 256);
      if (narrow && x < pass.filled.left)
        multiply<step<L>, 1, R * width>(sum, plane, chunk, used);
      else if (narrow && x + C > pass.filled.right)
        multiply<step<L>, 0, R * width - 1>(sum, plane, chunk, used);
      else
        multiply<step<L>, 0, R * width>(sum, plane, chunk, used);
    }
  }
  unrolled<R>([&](auto r) { pass.scale.template store<C>(spot.out + offset<L>(r, 0), sum + r * width); });
}

// Computes `width` columns of an output block, at most C. The fewer they are, the more rows a tile takes.
template <layout const& L, unsigned C = tile_width<L>,
          unsigned R = std::bit_floor(most_planes / planes<L> / C)>
void strip(Pass<L> const& pass, Spot spot, unsigned height, unsigned width) {
  if constexpr (C > 1)
    if (width < C) return strip<L, C - 1>(pass, spot, height, width);
  for (; height >= R; height -= R, spot.y += R, spot.out += offset<L>(R, 0)) tile<L, R, C>(pass, spot);
  if constexpr (R > 1)
    if (height) strip<L, C, R / 2>(pass, spot, height, width);
}

// Whether an area of the input holds only zeros.
template <layout const& L> bool blank(block_view const& in, Area const& area) {
  for (unsigned y = area.top; y < area.bottom; ++y)
    for (unsigned x = area.left; x < area.right; ++x)
      for (unsigned slice = 0; slice < in.depth_blocks; ++slice) {
        uint8_t bytes[128];
        uint8_t const* plane[planes<L>];
        find<L, 1>(plane, bytes, row_of<L>(in, slice, y), x);
        for (uint8_t const* p : plane)
          for (int k = 0; k < 8; ++k)
            if (load<int32_t>(p + k * step<L>)) return false;
      }
  return true;
}

// Padding is blank where 0 stands for 0.0, and needs no multiplying.
template <layout const& L> Area filled(block_view const& out, block_view const& in, Footprint const& f) {
  if (f.entries > 1) return {0, ~0u, 0, ~0u};
  Tap const &first = f.taps[0], &last = f.taps[f.count - 1];
  Area a = {first.y, last.y + out.height, last.x, first.x + out.width};
  while (a.top < a.bottom && blank<L>(in, {a.top, a.top + 1, a.left, a.right})) ++a.top;
  while (a.top < a.bottom && blank<L>(in, {a.bottom - 1, a.bottom, a.left, a.right})) --a.bottom;
  if (out.width != narrow_width) return a;
  if (blank<L>(in, {a.top, a.bottom, a.left, a.left + 1})) ++a.left;
  if (blank<L>(in, {a.top, a.bottom, a.right - 1, a.right})) --a.right;
  return a;
}

// The windows that are gathered for a first layer reach beyond its filter: there the last weights of a tap
// are 0 for all output channels.
void skip_zeros(Footprint& f, int8_t const* weights, size_t groups) {
  size_t const chunk = f.quads * 128, stream = f.count * chunk;
  auto const is_blank = [&](int8_t const* quad) {
    vec<int32_t> all = {};
    for (size_t g = 0; g < groups && !any(all); ++g, quad += stream)
      for (size_t i = 0; i < 128; i += register_bytes) all |= load<vec<int32_t>>(quad + i);
    return !any(all);
  };
  for (Tap* tap = f.taps; tap != f.taps + f.count; ++tap, weights += chunk)
    for (tap->quads = f.quads; tap->quads > 0 && is_blank(weights + (tap->quads - 1) * 128);) --tap->quads;
}

// Fills the places of `channels_together` channels that no image has, from channel c of slice g on.
template <layout const& L> void clear_channels(block_view const& out, unsigned g, unsigned c) {
  for (unsigned y = 0; y < out.height; ++y)
    for (unsigned x = 0; x < out.width; x += L.bytes)  // two columns are interleaved with 16 bits
      std::memset(pixel_of<L>(row_of<L>(out, g, y), x) + c * step<L> / 4, 0, channels_together * step<L> / 4);
}

template <layout const& L>
void convolve(block_view const& out, block_view const& in, int8_t const* weights, int32_t const* groups,
              Footprint&& f) {
  unsigned const slices = f.own_slice ? 1 : in.depth_blocks / f.entries;
  size_t const stream = size_t(f.count) * ((slices - 1) * 8 + f.quads) * 128;
  int64_t const reach = int64_t(f.count) * slices * 32 * UINT8_MAX * -INT8_MIN;  // of a sum of products
  if (slices == 1 && !f.own_slice) skip_zeros(f, weights, (out.depth + 31) / 32);
  std::optional<Area> area;
  for (unsigned g = 0; g * 32 < out.depth; ++g) {
    int8_t const* const group_weights = weights + g * stream;
    channel_scales const scales(groups + g * 64, std::min(out.depth - g * 32, 32u));
    if (convolve_specially<L>(out, in, g, group_weights, scales, f)) continue;
    if (!area) area = filled<L>(out, in, f);
    for (unsigned c = 0; c < 32; c += channels_together) {
      if (c >= out.depth - g * 32) {
        clear_channels<L>(out, g, c);
        continue;
      }
      Pass<L> pass(in, f, slices, *area, group_weights + c * 4, stream, {scales, c, reach});
      if (f.own_slice) pass.in.blocks += g * f.entries;
      for (unsigned y = 0; y < out.height; y += rows<L>)
        for (unsigned x = 0; x < out.width; x += tile_width<L>)
          strip<L>(pass, {y, x, pixel_of<L>(row_of<L>(out, g, y), x) + c * step<L> / 4},
                   std::min(rows<L>, out.height - y), std::min(tile_width<L>, out.width - x));
    }
  }
}

// The range word holds the place of a block's last row.
bool wide(kro_layout_words const& words) {
  return words.range0 / 32 * 32 == offset<wide_8>(rows<wide_8> - 1, 0);
}

}  // namespace

// ---- The kernels ----

using Image = block_view const*;
using Weights = int8_t const*;
using Groups = int32_t const*;
using Words = kro_layout_words const*;

void kro_convbbb_stride1(Image out, Image in, Weights weights, Groups groups, Words words) {
  convolve<tall_8>(*out, *in, weights, groups, stride1(tall_8, *words));
}
void kro_convhbh_stride1(Image out, Image in, Weights weights, Groups groups, Words words) {
  convolve<tall_16>(*out, *in, weights, groups, stride1(tall_16, *words));
}
void kro_conv_layer_b(Image out, Image in, Weights weights, Groups groups, Words words) {
  convolve<tall_16>(*out, *in, weights, groups, stride1(tall_16, *words, true));
}
void kro_conv_layer_c(Image out, Image in, Weights weights, Groups groups, Words words, uint32_t height) {
  convolve<wide_8>(*out, *in, weights, groups, wide_stride1(*words, height));
}
void kro_convbbb1x1_stride1(Image out, Image in, Weights weights, Groups groups, Words words) {
  if (wide(*words))
    convolve<wide_8>(*out, *in, weights, groups, single_tap(wide_8, *words));
  else
    convolve<tall_8>(*out, *in, weights, groups, single_tap(tall_8, *words));
}
void kro_convhbh1x1_stride1(Image out, Image in, Weights weights, Groups groups, Words words) {
  convolve<tall_16>(*out, *in, weights, groups, single_tap(tall_16, *words));
}
void kro_convbbb_stride2(Image out, Image in, Weights weights, Groups groups, Words words) {
  convolve<tall_8>(*out, *in, weights, groups, stride2(tall_8, *words));
}
void kro_convhbh_stride2(Image out, Image in, Weights weights, Groups groups, Words words) {
  convolve<tall_16>(*out, *in, weights, groups, stride2(tall_16, *words));
}
void kro_conv_layer_stride2(Image out, Image in, Weights weights, Groups groups, Words words,
                            uint32_t height) {
  convolve<wide_8>(*out, *in, weights, groups, wide_stride2(*words, height));
}
void kro_convbbb_dilate_stride1(Image out, Image in, Weights weights, Groups groups, Words words,
                                dil_tap_table const* taps) {
  if (wide(*words))
    convolve<wide_8>(*out, *in, weights, groups, dilated(wide_8, *words, *in, *taps));
  else
    convolve<tall_8>(*out, *in, weights, groups, dilated(tall_8, *words, *in, *taps));
}
void kro_convhbh_dilate_stride1(Image out, Image in, Weights weights, Groups groups, Words words,
                                dil_tap_table const* taps) {
  convolve<tall_16>(*out, *in, weights, groups, dilated(tall_16, *words, *in, *taps));
}

// The matrix unit walks these in ways of their own; here they are the same.
kro_kernel kro_convbbb_stride1_aligned [[gnu::alias("kro_convbbb_stride1")]];
kro_kernel kro_convhbh_stride1_aligned [[gnu::alias("kro_convhbh_stride1")]];
kro_kernel kro_convbbb1x1_stride1_unaligned [[gnu::alias("kro_convbbb1x1_stride1")]];
kro_kernel kro_convhbh1x1_stride1_unaligned [[gnu::alias("kro_convhbh1x1_stride1")]];
kro_kernel kro_convbbbNx1_stride2 [[gnu::alias("kro_convbbb_stride2")]];
kro_kernel kro_convbbb1xN_stride2 [[gnu::alias("kro_convbbb_stride2")]];
kro_kernel kro_convhbhNx1_stride2 [[gnu::alias("kro_convhbh_stride2")]];
kro_kernel kro_convhbh1xN_stride2 [[gnu::alias("kro_convhbh_stride2")]];
kro_kernel kro_conv_layer_a [[gnu::alias("kro_conv_layer_b")]];

}  // namespace kernels
