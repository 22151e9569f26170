// Depthwise convolution on croutons: every channel has a filter of its own.
#pragma once
#include "kernels/blocks.h"
#include "kernels/lanes.h"

namespace kernels {

// Weights are signed numbers of 10 bits. For every 32 channels, every row of the filter and every group of
// its columns (0 to 2, then 3 and 4, then 5 and 6) each channel has a word: three bytes with the low bits of
// a column each, and a last byte with their upper bits, two by two. A group of two leaves the first place
// empty. For codes of 16 bits the three places stand in reverse. Stored, don't change.
constexpr uint32_t dwconv_column_groups(uint32_t size) { return size < 4 ? 1 : size / 2; }
constexpr size_t dwconv_weight_bytes(uint32_t size) { return 128 * size * dwconv_column_groups(size); }

struct dwconv_filter {
  static constexpr uint32_t most_size = 7;
  uint32_t size;                // rows and columns, 1 to `most_size`
  uint32_t stride_h, stride_w;  // 1 or more
  void const* weights;          // `dwconv_weight_bytes` for every 32 channels
  int32_t const* groups;        // for every 32 channels their 32 scale words, then their 32 biases
  uint32_t shift;               // of all channels; the low 5 bits count
};

// How a channel's sum becomes a code. Its scale word holds a signed multiplier in the upper 16 bits and, in
// the lowest 7, a signed shift to the left. Any word is safe.
struct dwconv_scale {
  int multiplier, before, after;  // shifts to the right, before and after the product
  bool rounds;

  dwconv_scale(int32_t word, uint32_t shift) : multiplier(word >> 16), rounds(shift % 32 != 0) {
    int const left = int8_t(word << 1) >> 1;
    before = std::clamp(-left, 0, 31);
    after = std::max(15 + int(shift % 32) - std::max(left, 0), 1);
  }
  template <class T> T code(int32_t sum) const {
    int64_t const product = int64_t(sum >> before) * multiplier;
    return saturate<T>(rounds ? round_shift(product, after) : product >> after);
  }
};

// The window of out(y, x) begins at in(y * stride_h, x * stride_w); what lies outside `in` counts as code 0,
// so any rows and columns are safe. The rest of a last block's 32 channels is written too.
//
// The caller must have made sure that
// - `in` is in tall_8, wide_8 or tall_16 and `out` likewise; or `in` in tall_2x2 or wide_2x2 and `out` in
//   tall_8 or wide_8. The channels of both begin with a block;
// - `in` has at least the images and channels of `out`;
// - the size is in its range, and weights and groups are as long as the depth of `out` asks for.
void dwconv(view const& out, view const& in, dwconv_filter const& filter);

}  // namespace kernels
