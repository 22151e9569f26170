// A convolution with everything that its op prepares for the kernels: the weights in their order, the words,
// and for stride 2 the input split in phases.
#pragma once
#include "kernels/kro_conv.h"
#include "kernels/kro_weights.h"
#include "kernels/relayout.h"
#include "tests/support/images.h"

namespace test {

struct convolution {
  uint32_t height, width;  // of the output
  uint32_t in_depth, out_depth;
  uint32_t rows, columns;  // of the filter
  uint32_t stride = 1, row_dilation = 1, column_dilation = 1;
  coords front = {};       // padding before the input's first pixel, inside its block
  bool packed = false;     // the weights
  bool own_slice = false;  // 32 output channels see 32 input channels
  bool depthwise = false;  // of these, each sees only its own

  bool dilated() const { return row_dilation * column_dilation > 1; }
  uint32_t groups() const { return (out_depth + 31) / 32; }
  uint32_t slices() const { return own_slice ? groups() : (in_depth + 31) / 32; }
  uint32_t stored_depth() const { return packed ? (in_depth + 3) / 4 * 4 : (in_depth + 31) / 32 * 32; }
  coords in_size() const {
    return {1, (height - 1) * stride + (rows - 1) * row_dilation + 1,
            (width - 1) * stride + (columns - 1) * column_dilation + 1, slices() * 32};
  }

  // With stride 2 even and odd rows and columns become slices of their own, as far as the filter needs them.
  uint32_t row_phases() const { return rows > 1 ? 2 : 1; }
  uint32_t column_phases() const { return columns > 1 || rows == 1 ? 2 : 1; }
  coords split_size() const {
    auto const [_, h, w, d] = in_size();
    return {1, stride == 2 ? (h + 1) / 2 : 0, w / 2 + 1, d * row_phases() * column_phases()};
  }
};

template <kernels::layout const& L> class prepared {
 public:
  convolution const c;
  image in{&L, L.bytes, c.in_size(), c.front}, out{&L, L.bytes, {1, c.height, c.width, c.out_depth}};
  image scales{nullptr, 4, {1, 1, c.groups(), 64}};  // 32 words and 32 biases for each group
  image codes{nullptr, 1, {c.rows, c.columns, c.in_depth, c.out_depth}};  // of the weights
  uint8_t const zero = uint8_t(up_to(255));                               // the code of 0

  explicit prepared(convolution const& c) : c(c) {
    if (c.depthwise)
      each_coords(codes.elements.size, [&](coords at) {
        if (at[2] != at[3] % 32) *codes.elements.at<uint8_t>(at) = zero;
      });
  }

  // To be called when the input or the weights have changed.
  void prepare() {
    using namespace kernels;
    std::vector<int32_t> const ones(c.groups() * 32, 1 << 16);
    if (c.stride == 1) {
      run_block_convert_rows(stream(), dense(), c.packed, ones.data(), in_parts() ? 4 : 0);
    } else {
      run_block_convert_rows_2way(stream(), dense(), c.packed, ones.data());
      s2d_stride2(phases_.elements, in.elements, c.rows, c.columns);
    }
  }

  void run() {
    using namespace kernels;
    constexpr bool wide = L == wide_8, bytes = L.bytes == 1;
    // A kernel and another name of it.
    auto const either = [](auto* a, auto* b) { return up_to(1) ? a : b; };
    kro_filter filter = {L, c.rows, c.columns, c.stored_depth(), c.front[1], c.front[2]};
    if (c.own_slice) filter.flags = kro_own_slice;
    kro_layout_words words;
    std::memset(&words, 0xA5, sizeof words);  // what a builder leaves out must not matter
    if (c.stride == 2 && wide) {
      kro_act_layout_words_b(words, filter);
      call(kro_conv_layer_stride2, words, c.rows);
    } else if (c.stride == 2) {
      kro_act_layout_words_s2(words, filter);
      call(bytes ? either(kro_convbbb_stride2, either(kro_convbbbNx1_stride2, kro_convbbb1xN_stride2))
                 : either(kro_convhbh_stride2, either(kro_convhbhNx1_stride2, kro_convhbh1xN_stride2)),
           words);
    } else if (c.dilated()) {
      dil_tap_table taps;
      kro_weight_layout_words(words, taps, filter, record(in), c.row_dilation, c.column_dilation);
      call(bytes ? kro_convbbb_dilate_stride1 : kro_convhbh_dilate_stride1, words, &taps);
    } else if (c.rows * c.columns == 1) {
      kro_act_layout_words(words, filter);
      call(bytes ? either(kro_convbbb1x1_stride1, kro_convbbb1x1_stride1_unaligned)
                 : either(kro_convhbh1x1_stride1, kro_convhbh1x1_stride1_unaligned),
           words);
    } else if (wide) {
      kro_act_layout_words_pair(words, filter);
      call(kro_conv_layer_c, words, c.rows);
    } else {
      kro_act_layout_words_general(words, filter);
      call(in_parts() ? either(kro_conv_layer_a, kro_conv_layer_b)
           : bytes    ? either(kro_convbbb_stride1, kro_convbbb_stride1_aligned)
                      : either(kro_convhbh_stride1, kro_convhbh_stride1_aligned),
           words);
    }
  }

 private:
  static kernels::block_view record(image const& i) {
    kernels::view const& v = i.elements;
    return {v.blocks, v.entry[2], v.entry[1], v.size[2], v.size[1], v.size[3]};
  }
  bool in_parts() const { return L.bytes == 2 && c.columns > 4 && !c.dilated(); }
  void call(auto kernel, kernels::kro_layout_words const& words, auto... more) {
    kernels::block_view const to = record(out), from = record(c.stride == 2 ? phases_ : in);
    kernel(&to, &from, stream(), scales.elements.at<int32_t>({}), &words, more...);
  }
  int8_t* stream() { return weights_.elements.at<int8_t>({}); }
  kernels::dense_weights dense() const {
    return {codes.elements.at<uint8_t>({}), c.rows, c.columns, c.in_depth, c.out_depth, zero};
  }

  image phases_{&L, L.bytes, c.split_size()};
  image weights_{nullptr, 1, {1, 1, 1, uint32_t(kro_weight_bytes(dense(), c.packed))}};
};

}  // namespace test
