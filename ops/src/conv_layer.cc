// Quantized convolutions on the matrix unit. Activations, weights and scales lie in fast memory, in the
// formats that the kernels read; what an op adds is the choice of the kernel and the words that describe the
// filter.
#include "include/op_unit.h"
#include "include/rule_shapes.h"
#include "internal_includes/conv_cost.h"
#include "kernels/kro_conv.h"

using namespace cls;
using kernels::block_view, kernels::kro_filter;

namespace {

constexpr uint32_t channels = 32;  // of a slice, and of a group of outputs
constexpr uint32_t groups_of(uint32_t depth) { return depth / channels + (depth % channels != 0); }

// How far the pixels under a filter lie apart, with room for what the kernel is told of them.
struct Dilation {
  uint32_t rows, columns;
  kernels::dil_tap_table* taps;
};

// A kernel with its operands: worked out once, then called for each image.
class KroCall {
 public:
  // False where the operands don't fit each other; the kernels themselves check nothing.
  bool fill(uint32_t stride, LayoutTensor const& out, LayoutTensor const& in, LayoutTensor const& weights,
            LayoutTensor const& scales, Dilation const& dilation = {1, 1, nullptr}) {
    kernels::view const to = view_of(out), from = view_of(in), stored = view_of(weights),
                        groups = view_of(scales);
    filter_ = stored.size;
    auto const [height, width, depth, outputs] = filter_;
    images_ = empty(to) ? 0 : to.size[0];  // kernels take none without pixels
    bool const has_room = images_ <= from.size[0] && outputs >= to.size[3] &&
                          count(groups) >= uint64_t(groups_of(to.size[3])) * 2 * channels;
    if (!has_room || stored.first != coords{} || !starts_at_block(to) || from.first[3] % channels != 0 ||
        !covers(stride, dilation, to.size, from))
      return false;

    // For stride 2 every slice of the image comes in phases.
    uint32_t const phases = stride == 1 ? 1 : height == 1 || width == 1 ? 2 : 4;
    uint32_t const slices = from.entry[2], whole = groups_of(depth) * phases;
    bool const own_slice = slices != whole;
    if (own_slice && (depth != channels || slices != groups_of(to.size[3]) * phases)) return false;
    if (stride == 2 && !starts_at_block(from)) return false;
    // Packed weights leave out the channels that fill up a slice, and only some kernels do without them.
    bool const only_real = depth < channels || (stride == 1 && height == 1 && width == 1);
    uint64_t const of_tap = uint64_t(only_real ? depth : groups_of(depth) * channels) * channels;
    if (weights.total_storage_bytes() < of_tap * height * width * groups_of(to.size[3])) return false;

    out_ = record(to), in_ = record(from);
    out_image_ = to.entry[0], in_image_ = from.entry[0];
    weights_ = stored.blocks, scales_ = groups.blocks;
    kro_filter const f = {.blocks = from.order,
                          .height = height,
                          .width = width,
                          .depth = depth,
                          .front_rows = from.first[1],
                          .front_columns = from.first[2],
                          .flags = own_slice ? uint32_t(kernels::kro_own_slice) : 0};
    return dilation.taps ? describe(dilation, f) : choose(stride, f);
  }

  int run() const {
    auto const* const weights = static_cast<int8_t const*>(*weights_);
    auto const* const scales = static_cast<int32_t const*>(*scales_);
    block_view out = out_, in = in_;
    for (uint32_t i = 0; i < images_; ++i, out.blocks += out_image_, in.blocks += in_image_)
      if (kernel_)
        kernel_(&out, &in, weights, scales, &words_);
      else if (dilated_kernel_)
        dilated_kernel_(&out, &in, weights, scales, &words_, taps_);
      else
        kernel_of_height_(&out, &in, weights, scales, &words_, filter_[0]);
    return 0;
  }

 private:
  // Whether the image has every pixel that the filter sees.
  bool covers(uint32_t stride, Dilation const& d, coords const& out, kernels::view const& in) const {
    auto const [height, width, depth, outputs] = filter_;
    uint32_t const most = stride == 1 ? 8 : 16;
    if (depth == 0 || height == 0 || width == 0) return false;
    if (d.taps ? height + width > d.taps->most : height > most || width > most) return false;
    // In an image of phases two neighbouring rows are one.
    return in.size[1] >= out[1] + uint64_t(height - 1) * d.rows / stride &&
           in.size[2] >= out[2] + uint64_t(width - 1) * d.columns / stride;
  }

  static block_view record(kernels::view const& v) {
    return {v.blocks + v.find({}).block, v.entry[2], v.entry[1], v.size[2], v.size[1], v.size[3]};
  }

  bool describe(Dilation const& d, kro_filter const& f) {
    kro_weight_layout_words(words_, *d.taps, f, in_, d.rows, d.columns);
    taps_ = d.taps;
    dilated_kernel_ =
        f.blocks.bytes == 2 ? kernels::kro_convhbh_dilate_stride1 : kernels::kro_convbbb_dilate_stride1;
    return true;
  }

  bool choose(uint32_t stride, kro_filter const& f) {
    using namespace kernels;
    bool const wide = f.blocks == wide_8, long_codes = f.blocks.bytes == 2;
    auto const use = [&](auto* build_words, kro_kernel* kernel) {
      build_words(words_, f);
      kernel_ = kernel;
      return true;
    };
    auto const use_wide = [&](auto* build_words, kro_kernel_of_height* kernel) {
      kernel_of_height_ = kernel;
      return use(build_words, nullptr);
    };
    if (stride == 2) {
      if (wide) return use_wide(kro_act_layout_words_b, kro_conv_layer_stride2);
      if (f.height == 1)
        return use(kro_act_layout_words_s2, long_codes ? kro_convhbh1xN_stride2 : kro_convbbb1xN_stride2);
      if (f.width == 1)
        return use(kro_act_layout_words_s2, long_codes ? kro_convhbhNx1_stride2 : kro_convbbbNx1_stride2);
      return use(kro_act_layout_words_s2, long_codes ? kro_convhbh_stride2 : kro_convbbb_stride2);
    }
    if (f.height == 1 && f.width == 1)
      return use(kro_act_layout_words, long_codes ? kro_convhbh1x1_stride1 : kro_convbbb1x1_stride1);
    if (wide) return use_wide(kro_act_layout_words_pair, kro_conv_layer_c);
    if (!long_codes) return use(kro_act_layout_words_general, kro_convbbb_stride1);
    if (f.width <= 4) return use(kro_act_layout_words_general, kro_convhbh_stride1);
    bool const inside_block = f.front_rows % f.blocks.extent(1) != 0;
    return use(kro_act_layout_words_general,
               f.width == 5 && inside_block ? kro_conv_layer_a : kro_conv_layer_b);
  }

  kernels::kro_kernel* kernel_ = nullptr;
  kernels::kro_kernel_of_height* kernel_of_height_ = nullptr;  // or one of these two
  kernels::kro_dilated_kernel* dilated_kernel_ = nullptr;
  kernels::dil_tap_table const* taps_ = nullptr;
  coords filter_{};                                     // rows, columns, input and output channels
  uint32_t images_ = 0, out_image_ = 0, in_image_ = 0;  // and table entries from one to the next
  block_view out_{}, in_{};
  void *const *weights_ = nullptr, *const *scales_ = nullptr;  // where the addresses of their data stand
  kernels::kro_layout_words words_{};
};

int convolve(uint32_t stride, LayoutTensor& out, LayoutTensor const& in, LayoutTensor const& weights,
             LayoutTensor const& scales) {
  KroCall call;
  return call.fill(stride, out, in, weights, scales) ? call.run() : status::error;
}

}  // namespace

// What a compiled op keeps.
template <uint32_t Stride> struct conv_params {
  KroCall call;
  pelk::RunFn fill(LayoutTensor& out, LayoutTensor const& in, LayoutTensor const& weights,
                   LayoutTensor const& scales) {
    if (!call.fill(Stride, out, in, weights, scales)) return nullptr;
    return [](void const* p, Graph*) { return static_cast<conv_params const*>(p)->call.run(); };
  }
};

// Persisted, don't change: the name. Such an op keeps nothing: how far its taps lie apart is read from
// memory, which before a run may hold the data of another graph.
struct dil_conv_params {
  static pelk::RunFn fill(auto&&...) { return nullptr; }
};

template <class T, class W>
int conv_layer_quant(T& out, T const& in, W const& weights, Int32_TCM const& scales) {
  return convolve(1, out, in, weights, scales);
}
template <class T, class W>
int conv_layer_quant_stride2(T& out, T const& in, W const& weights, Int32_TCM const& scales) {
  return convolve(2, out, in, weights, scales);
}

template <class T>
int conv_dilated_layer_quant(T& out, T const& in, SWeights_TCM const& weights, Int32_TCM const& scales,
                             Tensor const& dilation) {
  float const rows = value(dilation), columns = value(dilation, {0, 0, 0, 1});
  bool const sound = rows >= 0 && columns >= 0 && rows < 0x1p31f && columns < 0x1p31f;
  kernels::dil_tap_table taps;
  KroCall call;
  return sound && call.fill(1, out, in, weights, scales, {uint32_t(rows), uint32_t(columns), &taps})
             ? call.run()
             : status::error;
}

void conv_layer_ops() {
  Cost const cost = {by_products, 1 / 2048.0f};  // so many at once
  auto const each_weights = [](auto rows) {
    each_class<QUint8Crouton_TCM, QUint8WideCrouton_TCM, QUint16Crouton_TCM>([=]<class T>() {
      rows.template operator()<T, SWeights_TCM>();
      rows.template operator()<T, pkSWeights_TCM>();
    });
  };
  each_weights([&]<class T, class W>() {
    compiled<conv_layer_quant<T, W>, conv_params<1>>("ConvLayer_valid_s1.opt", cost, uses_kro);
  });
  each_weights([&]<class T, class W>() {
    constexpr auto* run = conv_layer_quant_stride2<T, W>;
    if constexpr (std::is_same_v<T, QUint16Crouton_TCM>)  // persisted, don't change
      op<run>("ConvLayer_valid_s2.opt", cost, uses_kro);
    else
      compiled<run, conv_params<2>>("ConvLayer_valid_s2.opt", cost, uses_kro);
  });
  each_class<QUint8Crouton_TCM, QUint8WideCrouton_TCM, QUint16Crouton_TCM>([&]<class T>() {
    compiled<conv_dilated_layer_quant<T>, dil_conv_params>("DilatedConvLayer_valid_s1.opt", cost, uses_kro);
  });
}
