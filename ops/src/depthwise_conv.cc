// Depthwise convolutions: every channel has a filter of its own.
//
// The vector unit takes squares with stride 2, and those of 16 bits with stride 1, too: it has weights,
// scales and an image layout of its own, and finer scales. The others run on the matrix unit, as ordinary
// convolutions whose filters are zero but for one input channel; the kernel sees that.
#include "include/op_unit.h"
#include "internal_includes/conv_constants.h"
#include "internal_includes/conv_rules.h"
#include "kernels/crouton_to_2x2.h"
#include "kernels/dwconv.h"

using namespace cls;
using namespace conv_constants;
using kernels::view;

// ---- Weights

// An output channel of the ordinary filter sees the input channel of its own number among 32, and no other.
int dwconv_weights_to_convweights(Tensor& out, Tensor const& weights) {
  coords const to = view_of(out).size, from = view_of(weights).size;
  int const axis = from[3] == 1 ? 2 : 3;  // of the channels
  if (to[0] != from[0] || to[1] != from[1] || to[2] != std::min(to[3], group) || to[3] != from[axis] ||
      from[5 - axis] != 1)
    return status::error;
  clear(out);
  for (uint32_t c = 0; c < to[3]; ++c) {
    coords const size = {to[0], to[1], 1, 1};
    coords start = {};
    start[axis] = c;
    assign_repeated(part(out, {0, 0, c % group, c}, size), part(weights, start, size));
  }
  return 0;
}
int weights_dw2full(Tensor& out, Tensor const& weights) {
  return dwconv_weights_to_convweights(out, weights);
}

// For the vector unit: numbers of 10 bits, the low bytes of up to three columns and then their upper bits.
// All groups of columns but the first leave their first place empty.
int dwconv_weights_rearrange(dwUWeights& out, QuantUint8 const& weights, Tensor const& reversed) {
  auto const [rows, columns, channels, multiplier] = view_of(weights).size;
  coords const to = view_of(out).size;
  constexpr uint32_t in_group = 4, slots = 3;
  uint32_t const groups = to[1] / in_group, all_rows = to[0];
  if (to[0] < rows || groups < kernels::dwconv_column_groups(columns) || filled(to[2]) < filled(channels) ||
      multiplier != 1 || to[3] != 1)
    return status::error;
  auto* const bytes = static_cast<uint8_t*>(out.raw_data());
  std::memset(bytes, 0, out.total_storage_bytes());
  auto const* const codes = static_cast<uint8_t const*>(weights.raw_data());
  bool const reverse = int(value(reversed)) != 0;
  for (uint32_t h = 0; h < rows; ++h)
    for (uint32_t c = 0; c < channels; ++c)
      for (uint32_t w = 0; w < columns; ++w) {
        uint32_t const of = w == 0 ? 0 : (w - 1) / 2, place = w - 2 * of,
                       slot = reverse ? slots - 1 - place : place;
        uint8_t* const word =
            bytes + ((c / group * all_rows + h) * groups + of) * in_group * group + c % group * in_group;
        int32_t const weight = codes[(h * columns + w) * channels + c] - weights.interface_offset();
        word[slot] = uint8_t(weight);
        word[slots] |= uint8_t((weight >> 8 & 3) << 2 * slot);
      }
  return 0;
}

// ---- Scales and biases

int dwconv_combine_scales(PlainFloat& out, PlainFloat const& scale, Tensor const& factor) {
  uint32_t const n = view_of(scale).size[3];
  float* const total = elements<float>(out, n);
  float const* const of_channel = elements<float>(scale, n);
  if (!total || !of_channel) return status::error;
  std::fill_n(total, view_of(out).size[3], value(factor));
  for (uint32_t c = 0; c < n; ++c) total[c] *= or_one(of_channel[c]);
  return 0;
}

// The shift to the right that the smallest scale needs; all channels have it in common.
int dwconv_scaledown_by2(Int32& out, PlainFloat const& total) {
  uint32_t const n = view_of(total).size[3];
  int32_t* const shift = elements<int32_t>(out, 1);
  float const* const scales = elements<float>(total, n);
  if (!shift || !scales) return status::error;
  *shift = 0;
  for (uint32_t c = 0; c < n; ++c) *shift = std::max(*shift, -kernels::fixed_of(usable(scales[c])).exponent);
  return 0;
}

int dwconv_bias_convert(QuantInt32& out, Tensor const& bias, QuantUint8 const& weights,
                        PlainFloat const& total, Tensor const& zero_in, Tensor const& zero_out) {
  auto const [rows, columns, channels, multiplier] = view_of(weights).size;
  uint32_t const n = view_of(bias).size[3];
  int32_t* const result = elements<int32_t>(out, n);
  float const* const scales = elements<float>(total, n);
  if (!result || !scales || channels < n || multiplier != 1) return status::error;
  auto const* const codes = static_cast<uint8_t const*>(weights.raw_data());
  int32_t const zero = int32_t(value(zero_in));
  float const offset = value(zero_out);
  std::fill_n(result, view_of(out).size[3], out.interface_offset());
  for (uint32_t c = 0; c < n; ++c) {
    int64_t above = 0, below = 0;  // the sums of its weights above and below 0
    for (uint32_t i = 0; i < rows * columns; ++i) {
      int const weight = codes[i * channels + c] - weights.interface_offset();
      (weight > 0 ? above : below) += weight;
    }
    float const own = value(bias, {0, 0, 0, c}) * part_used(scales[c]) * out.interface_scale_recip();
    int64_t const start = int64_t(kernels::to_int(own)) + out.interface_offset() - zero * (above + below) +
                          nearest(offset / usable(scales[c]));
    // Products still have room: by then the result has had its last code. In steps as short as these, only
    // bytes come that far (see has_too_fine_channels).
    int64_t const largest = scales[c] < 0x1p-15f ? UINT8_MAX : UINT16_MAX;
    result[c] = int32_t(std::max(std::min(start, INT32_MAX - largest * above), INT32_MIN - largest * below));
  }
  return 0;
}

int dwconv_scale_bias_shuff(Int32& out, PlainFloat const& total, Int32 const& shift, QuantInt32 const& bias) {
  uint32_t const n = view_of(bias).size[3];
  int32_t* const words = elements<int32_t>(out, 2 * uint64_t(filled(n)));
  float const* const scales = elements<float>(total, n);
  int32_t const* const biases = elements<int32_t>(bias, n);
  if (!words || !scales || !biases) return status::error;
  int32_t const down = int32_t(value(shift));
  for (uint32_t c = 0; c < n; ++c) {
    auto const [mantissa, exponent] = kernels::fixed_of(usable(scales[c]));
    int32_t const up = std::clamp(exponent + down, 0, 63);
    int32_t* const of_group = words + c / group * 2 * group + c % group;
    of_group[0] = mantissa << 16 | up;
    of_group[group] = biases[c];
  }
  return 0;
}

// ---- Layers

// Some rows and columns may be added, which only meet weights of 0. They keep what they hold.
template <class Out, class In> int crouton_convert(Out& out, In const& in, Tensor const&) {
  view const to = view_of(out), from = view_of(in);
  if (!contains(out, {}, from.size) || !starts_at_block(to)) return status::error;
  crouton_to_2x2(to, from);
  return 0;
}

namespace {

int convolve(LayoutTensor& out, LayoutTensor const& in, LayoutTensor const& weights, Tensor const& stride,
             Tensor const& groups, Tensor const& shift) {
  view const to = view_of(out), from = view_of(in);
  auto const step = [strides = stride.get_dims_4()](int axis) { return std::max(strides[axis], 1u); };
  kernels::dwconv_filter const f = {.size = uint32_t(weights.dim(0)),
                                    .stride_h = step(1),
                                    .stride_w = step(2),
                                    .weights = weights.raw_data(),
                                    .groups = elements<int32_t>(groups, 2 * uint64_t(filled(to.size[3]))),
                                    .shift = uint32_t(int32_t(value(shift)))};
  auto const fits = [&](int axis, uint32_t by) {
    return from.size[axis] >= f.size && to.size[axis] <= (from.size[axis] - f.size) / by + 1;
  };
  bool const sound =
      f.size - 1 < f.most_size && f.groups && fits(1, f.stride_h) && fits(2, f.stride_w) &&
      to.size[0] <= from.size[0] && to.size[3] == from.size[3] && starts_at_block(to) &&
      from.first[3] % group == 0 &&
      weights.total_storage_bytes() >= kernels::dwconv_weight_bytes(f.size) * (filled(to.size[3]) / group);
  if (!sound) return status::error;
  dwconv(to, from, f);
  return 0;
}

float products_cost(Cost const&, Op const* op) {
  auto const [b, h, w, d] = view_of(output_of(op)).size;
  auto const [rows, columns, channels, one] = view_of(input_of(op, 1)).size;
  return float(b * h * w * d * rows * columns) / 128;
}

}  // namespace

template <class T>
int dwconv3x3_layer_quant(T& out, T const& in, dwUWeights const& weights, Tensor const& stride,
                          Int32 const& groups, Int32 const& shift) {
  return convolve(out, in, weights, stride, groups, shift);
}
template <class Out, class In>
int dwconv_layer_quant(Out& out, In const& in, dwUWeights const& weights, Tensor const& stride,
                       Int32 const& groups, Int32 const& shift) {
  return convolve(out, in, weights, stride, groups, shift);
}

void depthwise_conv_ops() {
  Cost const cost = {products_cost, 1};
  op<dwconv_weights_to_convweights>("DepthwiseConvLayer.opt.conv_weights");
  op<weights_dw2full>("Weights_DW2Full");
  op<dwconv_combine_scales>("DepthwiseConvLayer.opt.combine_scales");
  op<dwconv_scaledown_by2>("DepthwiseConvLayer.opt.scaleby2");
  op<dwconv_weights_rearrange>("DepthwiseConvLayer.opt.rearrange_weights");
  op<dwconv_bias_convert>("DepthwiseConvLayer.opt.convert_bias");
  op<dwconv_scale_bias_shuff>("DepthwiseConvLayer.opt.bias_scale_shuff");
  Cost const by_elements = {output_elements, 1 / 128.0f};
  op<crouton_convert<QUint8Crouton2x2_TCM, QUint8Crouton_TCM>>("DepthwiseConvLayer.opt.to_crouton2x2",
                                                               by_elements, uses_zel);
  op<crouton_convert<QUint8WideCrouton2x2_TCM, QUint8WideCrouton_TCM>>("DepthwiseConvLayer.opt.to_crouton2x2",
                                                                       by_elements, uses_zel);
  each_class<QUint8Crouton_TCM, QUint8WideCrouton_TCM, QUint16Crouton_TCM>(
      [&]<class T>() { op<dwconv3x3_layer_quant<T>>("DepthwiseConv3x3Layer_valid.opt", cost, uses_zel); });
  each_pair<OutIn<QUint8Crouton_TCM, QUint8Crouton2x2_TCM>,
            OutIn<QUint8WideCrouton_TCM, QUint8WideCrouton2x2_TCM>,
            OutIn<QUint16Crouton_TCM, QUint16Crouton_TCM>>([&]<class Out, class In>() {
    op<dwconv_layer_quant<Out, In>>("DepthwiseConvLayer_valid.opt", cost, uses_zel);
  });
}

namespace rules {

namespace {

Cond const one_filter = outputs == 1;  // for each channel

Tree full_weights(std::string_view op) {
  return sized("Weights", gen_Shape(height, width, MIN(depth, 32), depth), Op(op, "Weights"));
}
Tree as_convolution(std::string_view weights) {
  return Op("ConvLayer_valid", "Activations", full_weights(weights), "Stride", "Bias", "Scale");
}

float largest_code(OutputDef const& d) {  // without its zero
  auto const [first, last] = codes_of(d.dtype);
  return float(std::max(std::abs(first - d.zero_offset), std::abs(last - d.zero_offset)));
}
// On the vector unit the bias and the output's code of 0 are part of a sum of 32 bits. Where a channel counts
// in very small steps, they leave no room there for products of 16-bit codes.
bool has_too_fine_channels(Context c, OpRef layer) {
  OpDef const& op = c.opdef(layer);
  OutputDef const &x = c.outdef(op.inputs[0]), &weights = c.outdef(op.inputs[1]);
  std::vector<OpRef> const& made_of = c.opdef(op.inputs[3]).inputs;  // where the bias has yet to be encoded
  OpRef const bias = made_of.empty() ? op.inputs[3] : made_of[0], scale = op.inputs[4];

  uint32_t const taps = weights.max_sizes[0] * weights.max_sizes[1];
  float const products = largest_code(x) * largest_code(weights) * float(taps),
              unit = x.stepsize * weights.stepsize,
              room = 0x1p31f - 0x1p16f * largest_code(weights) * float(taps);  // left for a bias
  for (uint32_t i = 0; i < c.outdef(scale).max_sizes[3]; ++i) {
    std::optional<double> const of_channel = c.const_element(scale, int(i)),
                                own = c.const_element(bias, int(i));
    if (!of_channel) return true;
    float const codes = unit / op.output.stepsize * or_one(float(*of_channel)),
                start =
                    std::abs(float(op.output.zero_offset) / codes) + std::abs(float(own.value_or(0)) / unit);
    // A bias that other nodes make is cut off to fit in: by then the result must have had its last code.
    if (codes < (own ? least_scale : 0x1p16f / room) || start + products > 0x1.fp30f) return true;
  }
  return false;
}
// The vector unit knows these filters. With stride 1 the matrix unit takes bytes faster.
Cond const suits_vector_unit =
    have_ten_bits && height >= 3 && height <= 7 && width >= 3 && width <= 7 &&
    ((DTYPE("Activations") == QUint8 && strides_are(2)) ||
     (DTYPE("Activations") == QUInt16 && height == width && (strides_are(1) || strides_are(2))));

// ---- The constants of the vector unit, each from those before it

Tree total_scale() {
  Tree const step = gen_ConstScalar_f32(STEPSIZE("Weights") * STEPSIZE("Activations") / STEPSIZE("*"));
  return encoded(Float32, 0, 1.0f,
                 shaped(gen_Shape(1, 1, 1, ROUNDUP(DIM("Scale", 3), 32)),
                        Op("DepthwiseConvLayer.opt.combine_scales", "Scale", step)));
}

Tree common_shift() {
  return encoded(Int32, 0, 1.0f,
                 shaped(gen_Shape(1, 1, 1, 1), Op("DepthwiseConvLayer.opt.scaleby2", "TotalScale")));
}

Tree scales_and_biases() {
  Size const groups = ROUNDUP(DIM("Bias", 3), 32);
  Tree const bias = encoded(
      QInt32, 0, STEPSIZE("Activations") * STEPSIZE("Weights"),
      shaped(gen_Shape(1, 1, 1, groups),
             Op("DepthwiseConvLayer.opt.convert_bias", "Bias", "Weights", "TotalScale",
                gen_ConstScalar_i32(ZERO_OFFSET("Activations")), gen_ConstScalar_i32(ZERO_OFFSET("*")))));
  return encoded(Int32, 0, 1.0f,
                 shaped(gen_Shape(1, 1, 1, groups * 2),
                        Op("DepthwiseConvLayer.opt.bias_scale_shuff", "TotalScale", "Shift", bias)));
}

Tree rearranged_weights(Size rows, Size columns, int32_t reversed) {
  return sized("Weights", gen_Shape(rows, MAX(4, columns / 2 * 4), ROUNDUP(depth, 32), DIM("Weights", 3)),
               Op("DepthwiseConvLayer.opt.rearrange_weights", "Weights", gen_ConstScalar_i32(reversed)));
}

// ---- The chain that makes them

void into_the_chain() {
  rule(4000, Op("DepthwiseConvLayer_valid", layer_operands),
       in_codes() && one_filter && suits_vector_unit && covered() && fits_unit(depthwise_part()),
       Op("DepthwiseConvLayer_valid.opt.tmp", "Activations", "Weights", "Stride", "Bias", total_scale()));
}

void through_the_chain() {
  Trees const constants = list("Stride", "Bias", "TotalScale");
  rule(4001, Op("DepthwiseConvLayer_valid.opt.tmp", "Activations", "Weights", constants), ALWAYS,
       Op("DepthwiseConvLayer_valid.opt.tmp1", "Activations", "Weights", constants, common_shift()));
  rule(4002, Op("DepthwiseConvLayer_valid.opt.tmp1", "Activations", "Weights", constants, "Shift"), ALWAYS,
       Op("DepthwiseConvLayer_valid.opt.tmp2", "Activations", "Weights", "Stride", scales_and_biases(),
          "Shift"));

  Tree const ready =
      Op("DepthwiseConvLayer_valid.opt.tmp2", "Activations", "Weights", "Stride", "ScaleBias", "Shift");
  auto const next = [](Tree weights) {
    return Op("DepthwiseConvLayer_valid.opt.tmp3", "Activations", weights, "Stride", "ScaleBias", "Shift",
              gen_ShapeOf("Weights"));
  };
  // The vector unit knows odd squares only, for 8 bits; more rows and columns have weights of 0.
  Size const longest = MAX(height, width), side = ROUNDUP(longest + 1, 2) - 1;
  rule(4003, ready, DTYPE("Activations") == QUint8, next(rearranged_weights(side, side, 0)));
  rule(4003, ready, DTYPE("Activations") == QUInt16, next(rearranged_weights(height, width, 1)));
}

// The image moves into VTCM. Other filters than 3 x 3 read bytes in a layout of their own.
void on_vector_unit() {
  Trees const operands = list("Weights", "Stride", "ScaleBias", "Shift");
  Tree const in_vtcm = through(croutons.into, "Activations");
  Tree const last = Op("DepthwiseConvLayer_valid.opt.tmp3", "Activations", operands, "Filter");
  rule(4004, last, height == 3,
       Op(croutons.out_of, Op("DepthwiseConv3x3Layer_valid.opt", in_vtcm, operands)));
  rule(4004, last, height > 3,
       Op(croutons.out_of, Op("DepthwiseConvLayer_valid.opt.tmp4", in_vtcm, operands, "Filter")));

  Size const more_rows = height - DIM("Filter", 0), more_columns = height - DIM("Filter", 1);
  Tree const image = gen_Shape(DIM("Activations", 0), DIM("Activations", 1) + more_rows,
                               DIM("Activations", 2) + more_columns, DIM("Activations", 3));
  Tree const mixed = sized(
      "Activations", image,
      Op("DepthwiseConvLayer.opt.to_crouton2x2", "Activations", gen_Shape(more_rows, more_columns, 0, 0)));
  Tree const general = Op("DepthwiseConvLayer_valid.opt.tmp4", "Activations", operands, "Filter");
  rule(4005, general, DTYPE("Activations") == QUint8, Op("DepthwiseConvLayer_valid.opt", mixed, operands));
  rule(4005, general, DTYPE("Activations") == QUInt16,
       Op("DepthwiseConvLayer_valid.opt", "Activations", operands));
}

// This is settled while the layer is whole and all of its scales are known: its pieces have slices of them.
void choose_unit() {
  Tree const layer = Op("DepthwiseConvLayer_valid", layer_operands);
  clamp_behind(Op("DepthwiseConvLayer_valid_relu", layer_operands), INFINITY, layer);
  Cond const is_too_fine = DTYPE("Activations") == QUInt16 && PRED(has_too_fine_channels, "*");
  Cond const suits_matrix_unit =
      in_codes() && one_filter && (!suits_vector_unit || is_too_fine) &&
      ((strides_are(1) && height + width <= most_taps) || (strides_are(2) && filter_for_stride_2));
  rule(2001, layer, suits_matrix_unit, as_convolution("DepthwiseConvLayer.opt.conv_weights"));
  needs_zero(2001, layer, "Weights", suits_matrix_unit);
  first_channels(2001, layer, depth, in_codes());
}

void dilated_layers() {
  Tree const dilated = Op("DepthwiseConvLayerWithDilation", layer_operands, "Dilation");
  Size const dh = gap_of_taps(0), dw = gap_of_taps(1);
  Cond const has_gaps =
      in_codes() && dh >= 1 && dw >= 1 && (dh > 1 || dw > 1) && DIM("*", 3) == DIM("Activations", 3);
  rule(2001, dilated, has_gaps,
       Op("ConvLayerWithDilation", "Activations", full_weights("Weights_DW2Full"), "Stride", "Bias", "Scale",
          "Dilation"));
  needs_zero(2001, dilated, "Weights", has_gaps);
  rule(2001, dilated, dh == 1 && dw == 1, Op("DepthwiseConvLayer_valid", layer_operands));
}

}  // namespace

void depthwise_conv_rules() {
  choose_unit();
  into_the_chain();
  through_the_chain();
  on_vector_unit();
  dilated_layers();
}

}  // namespace rules
