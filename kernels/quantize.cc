// `each` goes by the output, but a row of floats crosses many croutons and takes only a little of each. So
// this goes by the input: a crouton is read once, from end to end, and each of its pixels goes from the
// registers straight to its place. With a buffer between, reading and writing would wait for memory in turn.
#include "kernels/quantize.h"

#include "kernels/each.h"
#include "kernels/pixels.h"

namespace kernels {
namespace {

// The first `count` of 32 floats.
void store_channels(float* to, uint32_t count, float const* reals) {
  constexpr uint32_t half = sizeof(u8x64) / sizeof(float);
  if (count <= half) return store_first(to, count * sizeof(float), load<u8x64>(reals));
  store(to, load<u8x64>(reals));
  store_first(to + half, (count - half) * sizeof(float), load<u8x64>(reals + half));
}

// The arguments are copies, which no store can change.
template <layout L, class Code>
[[gnu::noinline, gnu::flatten]] void by_croutons(view const out, dequantize<Code> const lane, view const in) {
  brick first(in, L);
  each_brick(in, first, 0, in.size[3], [&](brick const& b) {
    void* const block = in.blocks[in.find(b.at).block];
    float* const corner = out.at<float>(b.at);
    for (uint32_t y = 0; y < b.size[1]; ++y)
      for (uint32_t x = 0; x < b.size[2]; ++x) {
        crouton_pixel<L> const pixel(block, L.at({0, b.inside[1] + y, b.inside[2] + x, 0}));
        x32<uint32_t> const codes = pixel.template load<uint32_t>();
        float reals[32];
#pragma GCC unroll 1  // or it is taken apart before it can become two vectors
        for (int i = 0; i < 32; ++i) reals[i] = lane(Code(codes[i]));
        store_channels(corner + y * out.order.step[1] + x * out.order.step[2], b.size[3], reals);
      }
  });
}

}  // namespace

template <class Code> void dequantize_image(view const& out, dequantize<Code> const& lane, view const& in) {
  if (out.order.flat() && out.every == coords{1, 1, 1, 1}) {
    if constexpr (sizeof(Code) == 1) {
      if (has_whole_pixels(in, tall_8)) return by_croutons<tall_8>(out, lane, in);
      if (has_whole_pixels(in, wide_8)) return by_croutons<wide_8>(out, lane, in);
    } else {
      if (has_whole_pixels(in, tall_16)) return by_croutons<tall_16>(out, lane, in);
    }
  }
  each(out, lane, in);
}

template void dequantize_image(view const&, dequantize<uint8_t> const&, view const&);
template void dequantize_image(view const&, dequantize<int8_t> const&, view const&);
template void dequantize_image(view const&, dequantize<uint16_t> const&, view const&);
template void dequantize_image(view const&, dequantize<int16_t> const&, view const&);

}  // namespace kernels
