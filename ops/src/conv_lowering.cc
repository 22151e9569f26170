// From a client's convolution to "ConvLayer_valid": padding, strides, scales and groups become explicit.
#include "include/op_unit.h"
#include "internal_includes/conv_rules.h"
#include "internal_includes/padded_windows.h"

// The weights of several groups as those of one: each output sees its own group's inputs, and zeros beside
// them. 32 output channels are one group afterwards.
int zero_group_weights_impl(Tensor& out, Tensor const& weights, Tensor const& group) {
  constexpr uint32_t together = 32;
  coords const to = view_of(out).size, from = view_of(weights).size;
  float const groups = value(group);
  // Written as a negation so that a NaN fails too. Group counts from 1 to the number of outputs
  // keep both divisions below away from zero.
  if (!(groups >= 1 && groups <= float(to[3]))) return status::error;
  uint32_t const of_group = to[3] / uint32_t(groups), in_block = together / of_group;
  if (of_group > together || to[0] != from[0] || to[1] != from[1] || to[3] != from[3] ||
      uint64_t(in_block) * from[2] > to[2])
    return status::error;
  // The loop writes a part of each output's depth, so the rest has to be cleared beforehand.
  clear(out);
  for (uint32_t o = 0; o < to[3]; ++o) {
    coords const size = {to[0], to[1], from[2], 1};
    // Groups stand side by side in depth and start over at each block of 32 outputs. With 8
    // outputs and 4 inputs a group, outputs 0 to 7 begin at depth 0, 8 to 15 at 4, 24 to 31 at 12,
    // and 32 at 0 again.
    uint32_t const first = o % together / of_group * from[2];
    // The check above counts whole groups in a block. If a group's outputs don't divide 32, a
    // last, partial group can still run over: with 12 outputs and 4 inputs a group it asks for
    // depth 8, but output 24 starts at 8.
    if (uint64_t(first) + from[2] > to[2]) return status::error;
    assign_repeated(part(out, {0, 0, first, o}, size), part(weights, {0, 0, 0, o}, size));
  }
  return 0;
}

void conv_lowering_ops() { op<zero_group_weights_impl>("zero_group_weights"); }

namespace rules {

namespace {

Trees const operands = list("Activations", "Weights", "Bias", "Stride", "Pad", "Group", "Dilation", "Scale");
Tree const hw_stride = reshape_hw_to_4d("Stride");
// Stands in for the scale of ops that have none, so that they can share the rules of those that
// do.
Tree const ones = gen_ConstArr_f32(1.0f, outputs);

// The total serves both as the shape of the result and as the operand of the padding, so the two
// can't disagree.
Tree padded(Tree before, Tree total) {
  return sized("Activations", total, Op("Pad_shape", "Activations", before, total));
}

// ---- Signed weights with a scale for each channel
//
// They become unsigned ones with one step size, the largest scale; what is left of the scales is at most 1.
// The bias, which counts in steps of its own channel, is made real and then as fine as 32 bits allow.

float known(Replacement const& r, OpRef constant, size_t i) {
  return float(r.known_element(constant, int(i)));
}
// Starts from 0, so an empty constant, or one whose sizes are all negative, gives 0. Callers that
// care about the sign pass fabs, as conv_bias_scale does.
template <class F> float largest(Replacement const& r, OpRef constant, uint32_t n, F size_of) {
  float most = 0;
  for (uint32_t i = 0; i < n; ++i) most = std::fmax(most, size_of(known(r, constant, i)));
  return most;
}
// A constant that isn't of rank 4 counts as empty: the loops over it do nothing, and vectors made
// from it have no elements.
uint32_t length(Replacement const& r, OpRef x) {
  return r.outdef(x).rank == 4 ? r.outdef(x).max_sizes[3] : 0;
}
float largest_scale(Replacement const& r, OpRef scale) {
  return largest(r, scale, length(r, scale), [](float x) { return x; });
}

// Each channel is multiplied by the largest scale, not its own; the factor that conv_normal_scale
// leaves makes up for it. With an activation step of 0.5 and scales 0.2 and 0.1, a bias of 100 in
// the second channel becomes 10, and 10 times the 0.5 that is left is 5, which is 100 * 0.5 * 0.1.
OpRef conv_bias_dequant(Replacement& r, OpDef const& as, OpRef bias, OpRef activations, OpRef scale) {
  OutputDef const& x = r.outdef(activations);
  float const step = (is_quantized(x.dtype) ? x.stepsize : 1) * largest_scale(r, scale);
  std::vector<float> real(length(r, bias));
  for (size_t i = 0; i < real.size(); ++i) real[i] = step * known(r, bias, i);
  return r.graph.gen_Const_float_vec(as, real);
}
OpRef conv_max_scale(Replacement& r, OpDef const& as, OpRef scale) {
  return r.graph.gen_Const_1D_array_float(as, largest_scale(r, scale), 1);
}
// What is left of them. Made at once, since later rules ask for it.
OpRef conv_normal_scale(Replacement& r, OpDef const& as, OpRef scale) {
  // Scales of 0.2 and 0.1 become 1 and 0.5. This must divide by the same maximum that
  // conv_max_scale returns, because the product of the two has to give back the channel's scale.
  float const most = largest_scale(r, scale);
  std::vector<float> left(length(r, scale));
  for (size_t i = 0; i < left.size(); ++i) left[i] = known(r, scale, i) / most;
  return r.graph.gen_Const_float_vec(as, left);
}
// In steps of this size the largest bias is 2^28 in magnitude, an eighth of what a signed 32-bit
// number holds. It is measured on the real bias, so conv_bias_dequant has to come first.
OpRef conv_bias_scale(Replacement& r, OpDef const& as, OpRef bias) {
  float const most = largest(r, bias, length(r, bias), [](float x) { return std::fabs(x); });
  return r.graph.gen_Const_1D_array_float(as, most * 0x1p-28f, 1);
}

// In three steps, each with its priority.
void scales_of_channels(std::string const& op, std::array<int, 3> const& priority, char const* result) {
  Trees const constants = list("Stride", "Pad", "Group", "Dilation");
  Cond const bias = DTYPE("Bias") == Int32 || (DTYPE("Bias") == QInt32 && ZERO_OFFSET("Bias") == 0) ||
                    DTYPE("Bias") == QUint8;
  // The name of the step between is built from the op's own, so the two ops that are translated
  // this way don't meet in each other's rules.
  rule(priority[0], Op(op, operands), DTYPE("Weights") == QInt8 && bias,
       Op(op + "_translate1", "Activations", "Weights",
          CALL(conv_bias_dequant, "Bias", "Activations", "Scale"), constants, "Scale"));
  // The two step sizes become operands here because the last step reads them with CONST_FLOAT. The
  // stride gets its four dimensions here as well, and the last step hands it on as it is.
  rule(priority[1], Op(op + "_translate1", operands), ALWAYS,
       Op(op + "_translate2", "Activations", "Weights", "Bias", hw_stride, "Pad", "Group", "Dilation",
          "Scale", CALL(conv_max_scale, "Scale"), CALL(conv_bias_scale, "Bias")));

  // Signed codes move up by 128 to fit the unsigned type: -3 is 125 in this encoding, and 0 is
  // 128. The step is the same for all channels, which is why the scale operand has to carry the
  // differences.
  Tree const weights =
      shaped("Weights", encoded(QUint8, 128, CONST_FLOAT("Max_scale", 0), Op("Cast", "Weights")));
  Tree const scale = CALL(conv_normal_scale, "Scale");
  Tree const fine_bias =
      shaped("Bias", encoded(QInt32, 0, CONST_FLOAT("Bias_scale", 0), Op("requant_bias", "Bias", scale)));
  rule(priority[2], Op(op + "_translate2", operands, "Max_scale", "Bias_scale"), ALWAYS,
       Op(result, "Activations", weights, fine_bias, constants, scale));
}

// ---- A client's ops

void client_ops() {
  Trees const without_scale = list("Activations", "Weights", "Bias", "Stride", "Pad", "Group", "Dilation");
  Trees const strided = list("Activations", "Weights", "Bias", hw_stride, "Pad", "Group", "Dilation");
  Int const groups = CONST_INT("Group", 0);

  // The two similar names differ in their operands: TKA_Conv_w_scale has its stride in four
  // dimensions already, while TKA_Conv2d_w_scale still has the client's. A rule that leads from
  // the second form to the first must reshape the stride, and one that stays within a form must
  // not.
  rule(500, Op("TKA_Conv2d", without_scale), ALWAYS, Op("TKA_Conv_w_scale", strided, ones));
  rule(500, Op("TKA_Conv_w_scale", operands), groups > 1, Op("Grouped_conv_2d", operands));
  // Stands at 500 so that grouped layers leave before the rules at 1000, which don't look at the
  // group count and would treat them as ordinary ones. The stride stays as it came, since the
  // rules for GroupedConv2d_w_scale reshape it.
  rule(500, Op("TKA_Conv2d_w_scale", operands), groups > 1, Op("GroupedConv2d_w_scale", operands));

  Cond const plain_bias = ZERO_OFFSET("Bias") == 0 && (DTYPE("Bias") == Int32 || DTYPE("Bias") == QInt32 ||
                                                       DTYPE("Bias") == QInt16 || DTYPE("Bias") == QInt8);
  Cond const unsigned_weights = DTYPE("Weights") == QUint8 && plain_bias;
  rule(1000, Op("TKA_Conv2d_w_scale", operands), unsigned_weights, Op("TKA_Conv_w_scale", strided, "Scale"));
  rule(501, Op("GroupedConv2d_w_scale", operands), unsigned_weights, Op("Grouped_conv_2d", strided, "Scale"));
  scales_of_channels("TKA_Conv2d_w_scale", {1000, 1001, 1002}, "TKA_Conv_w_scale");

  // An activation disappears where the encoding of its output clamps already.
  Cond const codes = DTYPE("Conv") == DTYPE("*") && has_unsigned_codes("*");
  for (auto const& [name, in] :
       {std::pair("TKA_Conv2d", without_scale), std::pair("TKA_Conv_w_scale", operands),
        std::pair("TKA_Conv2d_w_scale", operands)}) {
    Tree const conv = Op(name, in), bound = LET("Conv", conv);
    // Priority 0 puts this ahead of the rules that rename the convolution; after those the
    // client's names would no longer match.
    drop_clamp(0, Op("TKA_Relu", bound), 0.0f, INFINITY, codes, conv, when_fold_relu);
    drop_clamp(0, Op("TKA_ReluMinMax", bound, "Min", "Max"), CONST_FLOAT("Min", 0), CONST_FLOAT("Max", 0),
               codes, conv, when_fold_relu);
  }

  Tree const image =
      padded(pad_before_for_tka("Activations", "Pad"), pad_total_for_tka("Activations", "Pad"));
  // The order of operands changes here: the stride comes before the bias from now on, and the
  // dilation goes last. The padding is in the image by then, and the group count has been dealt
  // with.
  Trees const layer = list(image, "Weights", "Stride", "Bias", "Scale", "Dilation");
  // Checks one axis of the image, whose filter size and dilation are found one position earlier.
  // The filter's reach counts its gaps: 3 taps at a dilation of 2 cover (3 - 1) * 2 + 1 = 5
  // pixels.
  auto const is_read_along = [](int axis) {
    Real const gap = CONST_FLOAT("Dilation", axis - 1), taps = FLOAT(DIM("Weights", axis - 1));
    return reads_padding(axis, "Pad", (taps - 1.0f) * gap + 1.0f, FLOAT(DIM("Stride", axis)));
  };
  Cond const is_read = is_read_along(1) && is_read_along(2);
  rule(1004, Op("TKA_Conv_w_scale", operands), groups == 1 && is_read, Op("ConvLayerWithDilation", layer));
  rule(1004, Op("TKA_DepthwiseConv_w_scale", operands), is_read, Op("DepthwiseConvLayerWithDilation", layer));
  needs_zero(1004, Op("TKA_Conv_w_scale", operands), "Weights");
  for (char const* const conv : {"TKA_Conv_w_scale", "TKA_DepthwiseConv_w_scale"})
    needs_zero(1004, Op(conv, operands), "Activations", any_pad_positive("Pad"));
}

// ---- Groups

void groups() {
  Tree const conv = Op("Grouped_conv_2d", operands);
  Int const groups = CONST_INT("Group", 0);
  Size const outputs = DIM("Weights", 3), of_group = outputs / groups;
  Size const depth = DIM("Weights", 2), inputs = DIM("Activations", 3);

  // Each group becomes a convolution of its own.
  auto const of_piece = [&](char const* x) {
    // Channels of one piece, for whichever operand is cut: 64 channels in 4 groups give 16 each,
    // and piece 2 starts at 32. The weights are cut by outputs alone, as their depth is that of a
    // single group already.
    Size const n = DIM(x, 3) / groups;
    Tree const size = gen_Shape(DIM(x, 0), DIM(x, 1), DIM(x, 2), n);
    return sized(x, size, Op("Slice_shape", x, gen_Shape(0, 0, 0, START("I") * n), size));
  };
  // The group count is set to 1, so the pieces go on as ordinary convolutions and the rule for
  // groups > 1 doesn't send them back here.
  Tree const piece =
      ResizeDim(3, DIM("*", 3) / groups,
                Op("TKA_Conv_w_scale", of_piece("Activations"), of_piece("Weights"), of_piece("Bias"),
                   "Stride", "Pad", gen_ConstScalar_i32(1), "Dilation", of_piece("Scale")));
  // Inputs and outputs must divide evenly, or the pieces would not add up to the whole. A count of
  // 1 is allowed too, since joining small groups can leave a single one.
  rule(501, conv,
       groups >= 1 && inputs >= groups && DIM("*", 3) >= groups && inputs % groups == 0 &&
           DIM("*", 3) % groups == 0,
       OP_ITER(Op("Concat", gen_ConstScalar_i32(3)), "I", 0, groups, piece));

  // Small groups are joined until each has 32 output channels.
  Trees const constants = list("Bias", "Stride", "Pad"), of_channels = list("Dilation", "Scale");
  // With 64 inputs, 128 outputs and 16 groups, each group has 4 inputs and 8 outputs. Joined,
  // there are 128 / 32 = 4 groups with a depth of 64 / 4 = 16, room for the four old groups in
  // each.
  Tree const joined =
      sized("Weights", gen_Shape(DIM("Weights", 0), DIM("Weights", 1), inputs / (outputs / 32), outputs),
            Op("zero_group_weights", "Weights", "Group"));
  // The joined layer has 32 outputs a group and fails the test for fewer than 32, so this applies
  // once. Because 32 is a multiple of the old group's outputs, no old group lies across two new
  // ones, and the filling needs weights that can express zero.
  rule(501, conv,
       groups >= 1 && of_group >= 1 && of_group < 32 && 32 % of_group == 0 && outputs >= 32 &&
           outputs % 32 == 0 && outputs % groups == 0 && depth * groups == inputs && has_zero("Weights"),
       Op("Grouped_conv_2d", "Activations", joined, constants, gen_ConstScalar_i32(INT(outputs / 32)),
          of_channels));
  // Groups of one channel are a depthwise layer.
  Tree const own_filters =
      sized("Weights", gen_Shape(DIM("Weights", 0), DIM("Weights", 1), outputs, 1), Op("Reshape", "Weights"));
  // A depth of 1 makes it possible to turn outputs into depth by a mere reshape: no element
  // changes its place in memory order.
  rule(501, conv, groups > 1 && depth == 1 && inputs == groups && outputs == groups,
       Op("TKA_DepthwiseConv_w_scale", "Activations", own_filters, constants, "Group", of_channels));

  first_channels(501, conv, outputs);

  scales_of_channels("GroupedConv2d_w_scale", {501, 501, 501}, "Grouped_conv_2d");
}

// ---- Layers that a client names directly

void named_layers() {
  Cond const larger = DIM("Weights", 0) > 1 || DIM("Weights", 1) > 1;
  for (auto const& [name, form] : {std::pair("Conv2d", ""), std::pair("ConvLayer", ""),
                                   std::pair("ConvLayer", "_relu"), std::pair("ConvLayer", "_relu6")}) {
    Trees constants = list("Weights", "Stride");
    if (name == std::string_view("ConvLayer")) constants.push_back("Bias");
    std::string const same = std::string(name) + "_same" + form, valid = std::string(name) + "_valid" + form;
    // With the scale added the operand list is longer than the pattern, so the result doesn't
    // match again.
    for (std::string const& op : {same, valid})
      rule(2000, Op(op, "Activations", constants), ALWAYS, Op(op, "Activations", constants, ones));
    // A filter of one pixel reaches past no edge, so "same" and "valid" agree for it and the
    // padding is left out below.
    rule(2000, Op(same, "Activations", constants, "Scale"), larger,
         Op(valid, padded_to_same(), constants, "Scale"));
    rule(2000, Op(same, "Activations", constants, "Scale"), !larger,
         Op(valid, "Activations", constants, "Scale"));
  }

  Tree const layer = Op("ConvLayer_valid", layer_operands);
  for (auto const& [form, most] : {std::pair("_relu", INFINITY), std::pair("_relu6", 6.0f)})
    clamp_behind(Op(std::string("ConvLayer_valid") + form, layer_operands), most, layer);
}

void dilations() {
  Tree const conv = Op("ConvLayerWithDilation", layer_operands, "Dilation");
  Size const dh = gap_of_taps(0), dw = gap_of_taps(1);
  rule(2001, conv, dh == 1 && dw == 1, Op("ConvLayer_valid", layer_operands));
  // Gaps of 1 in both directions go to the plain layer above, so at least one real gap is asked
  // for here. A gap below 1 matches neither rule.
  rule(2001, conv, dh >= 1 && dw >= 1 && (dh > 1 || dw > 1),
       Op("ConvLayer_valid.dilated", layer_operands, "Dilation"));
}

// ---- Joins and slices along the depth, before a layer

// The matrix unit wants whole slices first: the inputs of the join change places, and so do the weights.
void joins_before(char const* layer, Trees const& constants) {
  Tree const join = LET("Join", Op("Concat", "Axis", "A", "B"));
  // After the swap the first input is the one with whole slices, so the second test fails and the
  // inputs aren't swapped back. The sum of the depths shows that the join runs along the channels,
  // as the axis itself isn't looked at.
  Cond const worth_it = DIM("B", 3) % 32 == 0 && DIM("A", 3) % 32 != 0 &&
                        DIM("Join", 3) == DIM("A", 3) + DIM("B", 3) && DIM("Weights", 2) == DIM("Join", 3);
  auto const weights_of = [](Size first, char const* x) {
    Tree const size = gen_Shape(DIM("Weights", 0), DIM("Weights", 1), DIM(x, 3), DIM("Weights", 3));
    return shaped(size, Op("Slice_shape", "Weights", gen_Shape(0, 0, first, 0), size));
  };
  Tree const swapped = like("Join", Op("Concat", "Axis", "B", "A"));
  // The weights follow their inputs. With 20 channels in A and 64 in B, depths 20 to 83 come first
  // and 0 to 19 after them; changing one order without the other would pair inputs with the wrong
  // weights.
  Tree const weights =
      like("Weights", Op("Concat", gen_ConstScalar_i32(2), weights_of(DIM("A", 3), "B"), weights_of(0, "A")));
  rule(2000, Op(layer, join, "Weights", constants), worth_it, Op(layer, swapped, weights, constants));
  // Padding of rows and columns doesn't depend on the order of channels, so it can stay between
  // the join and the layer. Padding in depth would, hence the test for equal depths.
  rule(2000, Op(layer, LET("Padded", Op("Pad_shape", join, "Before", "Size")), "Weights", constants),
       worth_it && DIM("Padded", 3) == DIM("Join", 3),
       Op(layer, like("Padded", Op("Pad_shape", swapped, "Before", "Size")), weights, constants));
}

void slices_before_layers() {
  Trees const constants = list("Stride", "Bias", "Scale");
  // A slice of few channels: all of them are taken, and what was cut off meets weights of 0.
  Tree const slice = LET("Slice", Op("Slice_shape", "In", "Start", "Size"));
  Tree const all = gen_Shape(DIM("Padded", 0), DIM("Padded", 1), DIM("Padded", 2), DIM("In", 3));
  Tree const widened = gen_Shape(DIM("Weights", 0), DIM("Weights", 1), DIM("In", 3), DIM("Weights", 3));
  // The slice may cut channels but no images, rows or columns, and the padding may add no
  // channels. If 8 of 24 channels were taken, the layer reads all 24 and its weights grow from a
  // depth of 8 to 24.
  rule(2001,
       Op("ConvLayer_valid", LET("Padded", Op("Pad_shape", slice, "Before", "Total")), "Weights", constants),
       DIM("In", 3) <= 32 && DIM("In", 2) == DIM("Slice", 2) && DIM("In", 1) == DIM("Slice", 1) &&
           DIM("In", 0) == DIM("Slice", 0) && DIM("Padded", 3) == DIM("Slice", 3) &&
           DIM("Weights", 2) == DIM("Slice", 3),
       Op("ConvLayer_valid", sized("Padded", all, Op("Pad_shape", "In", "Before", all)),
          sized("Weights", widened, Op("SlicingWeights", "Weights", "Start")), constants));
}

}  // namespace

void clamp_behind(Tree with_clamp, float most, Tree layer) {
  Cond const codes = has_unsigned_codes("*");
  rule(2001, with_clamp, codes,
       Op("ReluMinMax", layer, gen_ConstScalar_f32(0.0f), gen_ConstScalar_f32(most)));
  drop_clamp(2001, with_clamp, 0.0f, most, codes, layer);
}

// For a layer whose result has fewer channels than its weights make. All are computed and the
// first ones kept; the inner layer then has its full size, so the rule doesn't match it again.
void first_channels(int priority, Tree layer, Size made, Cond when) {
  Tree const all = gen_Shape(DIM("*", 0), DIM("*", 1), DIM("*", 2), made);
  rule(priority, layer, DIM("*", 3) < made && when,
       Op("Slice_shape", sized("*", all, layer), gen_Shape(0, 0, 0, 0), gen_ShapeOf("*")));
}

Tree padded_to_same() {
  return padded(conv_same_before("Activations", "Weights", "Stride"),
                conv_same_padded_size("Activations", "Weights", "Stride"));
}

// The groups of rules are linked by the op names they produce: a grouped convolution becomes
// TKA_Conv_w_scale at 501, ConvLayerWithDilation at 1004 and ConvLayer_valid or its dilated form
// at 2001. Renaming an op in one of them breaks the chain for the others.
void conv_lowering_rules() {
  client_ops();
  groups();
  named_layers();
  joins_before("ConvLayer_valid", list("Stride", "Bias", "Scale"));
  // Needed under this name too: joins are handled at 2000, before the rules at 2001 split the
  // layer into plain and dilated ones.
  joins_before("ConvLayerWithDilation", list("Stride", "Bias", "Scale", "Dilation"));
  slices_before_layers();
  dilations();
}

}  // namespace rules
