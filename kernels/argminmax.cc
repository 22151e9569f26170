// A code and its channel make one key, whose smallest value tells both. Eight pixels are searched at a time:
// whenever two vectors of keys are halved, what is left of both fits into one.
#include "kernels/argminmax.h"

#include <algorithm>
#include <utility>

#include "kernels/pixels.h"

namespace kernels {
namespace {

using keys = x32<uint16_t>;  // a code in the upper half, its channel in the lower

// The smaller of each two neighbours, first those of a, then those of b.
template <size_t... I> keys smaller(keys a, keys b, std::index_sequence<I...>) {
  keys const even = __builtin_shufflevector(a, b, (2 * I)...);
  keys const odd = __builtin_shufflevector(a, b, (2 * I + 1)...);
  return even < odd ? even : odd;
}
keys smaller(keys a, keys b) { return smaller(a, b, std::make_index_sequence<32>()); }

// Halves the keys of `count` pixels until they share one vector.
template <uint32_t count> keys halved(auto const& keys_of, uint32_t first = 0) {
  if constexpr (count == 1)
    return keys_of(first);
  else
    return smaller(halved<count / 2>(keys_of, first), halved<count / 2>(keys_of, first + count / 2));
}

constexpr uint32_t group = 8;  // pixels that lie side by side in a block

// The smallest key of each of `count` pixels, among their first `channels`. Codes are flipped first.
std::array<uint16_t, 32> smallest_keys(uint8_t const* pixels, uint32_t count, uint32_t channels,
                                       uint16_t flip) {
  keys channel;
  for (int c = 0; c < 32; ++c) channel[c] = c;
  keys const lower_half = channel | keys(channel >= uint16_t(channels));  // all ones never win
  keys const four_each = halved<group>([&](uint32_t i) {
    auto const codes = load<x32<uint8_t>>(pixels + 32 * std::min(i, count - 1));
    return (convert<uint16_t>(codes) ^ flip) << 8 | lower_half;
  });
  keys const two_each = smaller(four_each, four_each);
  return std::bit_cast<std::array<uint16_t, 32>>(smaller(two_each, two_each));
}

// From slice to slice a key has 24 bits for its channel.
template <layout L> [[gnu::flatten]] void search(int32_t* out, view const in, uint16_t flip) {
  auto const [B, H, W, D] = in.size;
  for (uint32_t b = 0; b < B; ++b)
    for (uint32_t h = 0; h < H; ++h)
      for (uint32_t w = 0; w < W;) {
        uint32_t const count = std::min(W - w, group - (in.first[2] + w) % group);
        uint32_t best[group];
        for (uint32_t& key : best) key = ~0u;
        for (uint32_t d = 0; d < D; d += 32) {
          auto const found = smallest_keys(pixel<L>(in, {b, h, w, d}), count, std::min(D - d, 32u), flip);
          for (uint32_t i = 0; i < group; ++i)
            best[i] = std::min(best[i], uint32_t(found[i] >> 8) << 24 | (d + (found[i] & 255)));
        }
        for (uint32_t i = 0; i < count; ++i) *out++ = best[i] & 0xFFFFFF;
        w += count;
      }
}

}  // namespace

void argminmax_depth(int32_t* out, view const& in, extreme which) {
  auto const f = in.order == tall_8 ? search<tall_8> : search<wide_8>;
  f(out, in, which == extreme::largest ? 255 : 0);
}

}  // namespace kernels

void zel_argminmax_depth_short_b(void* const* out, void* const* in, int32_t depth, int32_t blocks,
                                 int32_t mode) {
  using namespace kernels;
  uint32_t const channels = std::clamp(depth, 1, 32);
  for (int32_t i = 0; i < blocks; ++i)
    argminmax_depth(static_cast<int32_t*>(out[i]), {in + i, tall_8, {1, 8, 8, channels}},
                    mode ? extreme::largest : extreme::smallest);
}
