// The constants of a quantized convolution, as the matrix unit takes them: signed weights in the order of the
// kernels, and for each output channel a scale and a bias.
//
// Weights come unsigned, around any code of 0. Where a channel's distance from it does not fit a signed byte,
// the channel is scaled down (`WeightScale`) and its results are scaled up again (`TotalScale`). The bias
// takes in what the codes of 0 of activations and output add to the sums. All of it is done once, while a
// graph is prepared, unless the weights are computed.
#include "internal_includes/conv_constants.h"

#include "include/op_unit.h"
#include "kernels/kro_weights.h"

using namespace cls;
using namespace conv_constants;
using kernels::dense_weights;

namespace {

dense_weights dense(LayoutTensor const& w) {
  coords const size = view_of(w).size;
  return {static_cast<uint8_t const*>(w.raw_data()),
          size[0],
          size[1],
          size[2],
          size[3],
          uint8_t(w.interface_offset())};
}

}  // namespace

template <class T> int conv_scale_from_weight_conversion(PlainFloat& out, T const& weights) {
  dense_weights const w = dense(weights);
  float* const scales = elements<float>(out, w.out_depth);
  if (!scales || empty(view_of(out))) return status::error;
  std::fill_n(scales, view_of(out).size[3], 1.0f);

  bool all_fit = true;
  constexpr uint32_t at_once = 128, room = 127 * 128;
  for (uint32_t c = 0; w.zero != 128 && c < w.out_depth; c += at_once) {
    uint8_t range[2 * at_once];
    uint32_t const n = std::min(at_once, w.out_depth - c);
    kernels::zel_rows_minmax_u8(range, w.codes + c, n, w.height * w.width * w.in_depth, w.out_depth);
    for (uint32_t i = 0; i < n; ++i) {
      int32_t const needed = std::max(127 * (w.zero - range[i]), 128 * (range[at_once + i] - w.zero));
      if (needed <= int32_t(room)) continue;
      // Rounded to 11 bits, so that the inverse is exact enough.
      uint32_t const bits = std::bit_cast<uint32_t>(float(needed) / room) + 2048;
      scales[c + i] = std::bit_cast<float>(bits & ~4095u);
      all_fit = false;
    }
  }
  if (all_fit) scales[0] = std::nextafter(1.0f, 0.0f);  // persisted, don't change
  return 0;
}

// The same where the layer has scales of its own. What a total lacks to the least that is used, the weights
// make up.
template <class T>
int conv_scale_with_weight_conversion(PlainFloat& out, T const& weights, PlainFloat const& scale,
                                      Tensor const& factor) {
  if (int const status = conv_scale_from_weight_conversion(out, weights)) return status;
  uint32_t const n = view_of(scale).size[3];
  float const* const of_channels = elements<float>(scale, n);
  float* const of_weights = elements<float>(out, n);
  if (!of_channels || !of_weights) return status::error;
  float const f = value(factor);
  for (uint32_t i = 0; i < n; ++i) {
    float const total = f * or_one(of_channels[i]) * of_weights[i];
    if (total < least_scale) of_weights[i] *= least_scale / std::max(total, 0x1p-100f);
  }
  return 0;
}

int conv_combine_scales(PlainFloat& out, PlainFloat const& weight_scale, PlainFloat const& scale,
                        Tensor const& factor) {
  uint32_t const n = view_of(weight_scale).size[3], given = view_of(scale).size[3];
  float* const total = elements<float>(out, n);
  float const *const a = elements<float>(weight_scale, n), *const b = elements<float>(scale, given);
  if (!total || !a || !b) return status::error;
  float const f = value(factor);
  for (uint32_t i = 0; i < n; ++i) total[i] = f * ((i < given ? or_one(b[i]) : 1) * or_one(a[i]));
  return 0;
}

int inverse_wtscale_to_qint32(QuantInt32& out, PlainFloat const& weight_scale) {
  uint32_t const n = view_of(weight_scale).size[3];
  int32_t* const inverse = elements<int32_t>(out, filled(n));
  float const* const scale = elements<float>(weight_scale, n);
  if (!inverse || !scale) return status::error;
  std::fill_n(inverse, filled(n), 0);
  for (uint32_t i = 0; i < n; ++i) inverse[i] = kernels::saturate<int32_t>(nearest(65536 / scale[i]));
  return 0;
}

namespace {

// Without `scales` the codes stay as they are.
int rearrange(LayoutTensor& out, bool packed, dense_weights const& w, Tensor const& stride,
              int32_t const* scales, bool long_codes) {
  constexpr uint32_t part_width = 4;  // what the kernels for 16 bits take at a time
  if (out.total_storage_bytes() < kro_weight_bytes(w, packed)) return status::error;
  auto const [b, stride_h, stride_w, d] = stride.get_dims_4();
  if (stride_h == 2 && stride_w == 2)
    run_block_convert_rows_2way(out.raw_data(), w, packed, scales);
  else
    run_block_convert_rows(out.raw_data(), w, packed, scales,
                           long_codes && w.width > part_width ? part_width : 0);
  return 0;
}

}  // namespace

template <class Out, class In>
int weights_rearrange_convert2signed(Out& out, In const& weights, Tensor const& stride,
                                     QuantInt32 const& inverse, Tensor const& long_codes) {
  dense_weights const w = dense(weights);
  auto const* const scales = elements<int32_t>(inverse, filled(w.out_depth));
  return scales ? rearrange(out, std::is_same_v<Out, pkSWeights>, w, stride, scales, value(long_codes) != 0)
                : status::error;
}

template <class Out> int weights_dilatedconv(Out& out, QuantUint8 const& weights, QuantInt32 const& inverse) {
  dense_weights const w = dense(weights);
  auto const* const scales = elements<int32_t>(inverse, filled(w.out_depth));
  if (!scales || out.total_storage_bytes() < kro_weight_bytes(w, false)) return status::error;
  run_block_convert_rows(out.raw_data(), w, false, scales);
  return 0;
}

// Signed weights only change places.
template <class Out>
int weights_rearrange(Out& out, QuantInt8 const& weights, Tensor const& stride, Tensor const& long_codes) {
  dense_weights w = dense(weights);
  w.zero = 0;
  auto const [b, stride_h, stride_w, d] = stride.get_dims_4();
  if (stride_h != stride_w || stride_h - 1 > 1) return status::error;
  return rearrange(out, std::is_same_v<Out, pkSWeights>, w, stride, nullptr, value(long_codes) != 0);
}

namespace {

// The kernels' scales have 16 bits, 10 of them fraction, and no sign.
uint32_t packed(float scale) {
  uint32_t const bits = std::bit_cast<uint32_t>(usable(scale)) + (1 << 12) - (103u << 23);
  return std::min(bits >> 13, 0x7FFFu);
}
float unpacked(uint32_t scale) { return std::bit_cast<float>((scale << 13) + (103u << 23)); }

// The sums of all weights of 32 outputs, which lie together: 4 inputs of the first, 4 of the second...
void sum_weights(int32_t (&sums)[group], int8_t const* weights, size_t bytes) {
  std::fill_n(sums, group, 0);
  for (size_t i = 0; i < bytes; i += 4 * group)
    for (uint32_t o = 0; o < group; ++o)
      for (uint32_t c = 0; c < 4; ++c) sums[o] += weights[i + 4 * o + c];
}

// Biases of 16-bit activations count in steps of 2^8.
int convert_bias(QuantInt32& out, Tensor const& bias, LayoutTensor const& weights, Tensor const& zero_in,
                 PlainFloat const& weight_scale, PlainFloat const& total_scale, Tensor const& zero_out,
                 int shift) {
  uint32_t const outputs = view_of(weights).size[3];
  int32_t* const result = elements<int32_t>(out, filled(outputs));
  float const* const scale = elements<float>(weight_scale, outputs);
  float const* const total = elements<float>(total_scale, outputs);
  if (!result || !scale || !total || !contains(bias, {}, {1, 1, 1, outputs})) return status::error;

  auto const* const stored = static_cast<int8_t const*>(weights.raw_data());
  uint32_t const groups = weights.shape().max_dims[3] / group;  // there may be more than outputs fill
  size_t const bytes = groups ? weights.total_storage_bytes() / groups : 0;
  int32_t const zero = int32_t(value(zero_in));
  float const offset = value(zero_out), step = out.interface_scale();
  std::fill_n(result, view_of(out).size[3], out.interface_offset());
  for (uint32_t c = 0; c < outputs; c += group) {
    int32_t sums[group];
    sum_weights(sums, stored + c / group * bytes, bytes);
    for (uint32_t i = 0; i < std::min(group, outputs - c); ++i) {
      float const used = unpacked(packed(total[c + i]));  // else the code of 0 would be off by its rounding
      float const own =
          value(bias, {0, 0, 0, c + i}) / (step * scale[c + i]) * float(1 << shift) * part_used(total[c + i]);
      int64_t const of_zeros = int64_t(zero) * sums[i],
                    all = (nearest(own + offset / used) - of_zeros) >> shift;
      // Where the zeros alone pass 32 bits, the kernels' sums of bytes do too. Both wrap, and cancel out.
      bool const wraps = shift == 0 && std::abs(of_zeros) > INT32_MAX;
      result[c + i] = wraps ? int32_t(all) : kernels::saturate<int32_t>(all);
    }
  }
  return 0;
}

}  // namespace

template <class W>
int bias_convert(QuantInt32& out, Tensor const& bias, W const& weights, Tensor const& zero_in,
                 PlainFloat const& weight_scale, PlainFloat const& total_scale, Tensor const& zero_out) {
  return convert_bias(out, bias, weights, zero_in, weight_scale, total_scale, zero_out, 0);
}
template <class W>
int bias_convert_16b(QuantInt32& out, Tensor const& bias, W const& weights, Tensor const& zero_in,
                     PlainFloat const& weight_scale, PlainFloat const& total_scale, Tensor const& zero_out) {
  return convert_bias(out, bias, weights, zero_in, weight_scale, total_scale, zero_out, 8);
}

// For every 32 channels their scales, below a bit that asks for rounding, and then their biases.
int conv_scale_bias_shuff(Int32& out, PlainFloat const& total_scale, QuantInt32 const& bias) {
  uint32_t const n = view_of(bias).size[3];
  int32_t* const words = elements<int32_t>(out, 2 * uint64_t(filled(n)));
  float const* const scale = elements<float>(total_scale, n);
  int32_t const* const biases = elements<int32_t>(bias, n);
  if (!words || !scale || !biases) return status::error;
  constexpr uint32_t rounds = 1 << 22;
  for (uint32_t c = 0; c < n; ++c) {
    int32_t* const of_group = words + c / group * 2 * group + c % group;
    of_group[0] = int32_t(rounds | packed(scale[c]));
    of_group[group] = biases[c];
  }
  return 0;
}

void conv_constant_ops() {
  op<conv_scale_from_weight_conversion<QuantUint8>>("ConvLayer.opt.conv_scale_from_weights", DEFAULT,
                                                    uses_zel);
  op<conv_scale_from_weight_conversion<QuantUint8_TCM>>("ConvLayer.opt.conv_scale_from_weights", DEFAULT,
                                                        uses_zel);
  each_class<QuantUint8, QuantUint8_TCM>([]<class T>() {
    op<conv_scale_with_weight_conversion<T>>("ConvLayer.opt.conv_scale_from_weights", DEFAULT, uses_zel);
  });
  op<conv_combine_scales>("ConvLayer.opt.combine_scales");
  op<weights_rearrange_convert2signed<SWeights, QuantUint8>>("ConvLayer.opt.convert_weights_to_signed",
                                                             DEFAULT, uses_zel);
  op<weights_rearrange_convert2signed<pkSWeights, QuantUint8>>(
      "ConvLayer.opt.convert_weights_to_signed.packed", DEFAULT, uses_zel);
  op<weights_rearrange_convert2signed<pkSWeights, QuantUint8_TCM>>(
      "ConvLayer.opt.convert_weights_to_signed.packed", DEFAULT, uses_zel);
  op<weights_dilatedconv<SWeights>>("DilatedConvLayer.opt.convert_weights_to_signed", DEFAULT, uses_zel);
  op<inverse_wtscale_to_qint32>("invscale_to_qi32");
  op<bias_convert<SWeights>>("ConvLayer.opt.convert_bias", DEFAULT, uses_zel);
  op<bias_convert<pkSWeights>>("ConvLayer.opt.convert_bias", DEFAULT, uses_zel);
  op<bias_convert_16b<SWeights>>("ConvLayer.opt.convert_bias_16b");
  op<bias_convert_16b<pkSWeights>>("ConvLayer.opt.convert_bias_16b");
  op<conv_scale_bias_shuff>("ConvLayer.opt.bias_scale_shuff");
  op<weights_rearrange<SWeights>>("ConvLayer.opt.convert_weights_fast");
  op<weights_rearrange<pkSWeights>>("ConvLayer.opt.convert_weights_fast.packed");
}
