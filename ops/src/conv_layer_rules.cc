// From a convolution in codes to the matrix unit.
//
// The constants are prepared one after the other, each from the ones before: weight scale, signed weights,
// total scale, biases. In between the layer has names that end in "tmp", and one operand more each time. What
// works out constants runs while the graph is prepared.
#include "internal_includes/conv_rules.h"

namespace rules {

namespace {

// The matrix unit works in slices of 32 channels, so sizes that describe its operands round up: 3
// channels count as 32, and 33 as 64.
Size filled(Size depth) { return ROUNDUP(depth, 32); }
// A vector with whole groups of 32 output channels.
Tree of_channels(Size depth, Tree x) { return shaped(gen_Shape(1, 1, 1, filled(depth)), x); }

// The filter has weights for all channels of the image, or for 32 of them in each group of 32 outputs.
Size const channels = DIM("Activations", 3);
// In the second case each group of 32 outputs reads a slice of its own. With stride 1, 96 channels
// and 96 outputs, a depth of 32 gives one slice for the filter but three for the image, which
// KroCall::fill takes as the sign to set kro_own_slice.
Cond const meets_channels = depth == channels || (depth == 32 && channels > 32);

// The layer on the matrix unit, and its result back.
Tree there_and_back(std::string_view op, Trees const& further = {}) {
  // The result leaves through the croutons move at once, even if the next layer wants it in fast
  // memory. Where that layer moves it back in, the rule at 4200 in moves() removes the pair.
  return Op(croutons.out_of, on_matrix_unit(op, "Activations", "ScaleBias", further));
}

// ---- Images of few channels

void few_channels() {
  Tree const conv = Op("ConvLayer_valid", Op(flats.out_of, "Act"), "Weights", "Stride", "Bias", "Scale");
  Cond const suits = in_codes("Act") && covered("Act") && depth == DIM("Act", 3);
  // The two gathers exclude each other: one needs a window of at most 32 values, the other more
  // than 32. At most one of these rules can therefore take a given layer.
  for (Gather const& g : {gather_whole_filter("Act"), gather_pairs_of_rows("Act")}) {
    // The pattern has already stripped the move out of fast memory from the image, so the gather
    // can be named in its .tcm form directly.
    Tree const gather = Op("ConvLayer.opt.inconv_im2col.tcm", "Act", gen_ShapeOf("Weights"), "Stride");
    Tree const weights = Op("ConvLayer.opt.weights_for_im2col", "Weights");
    Resident const gathered = {"Act", croutons, {g.image.begin(), g.image.end()}};
    // The gather has used up the stride, so the new layer gets stride 1. Its image and filter
    // shapes come from the same Gather and have to stay in step, because the channel order of one
    // is the input channel order of the other. The flat image and the gathered one are counted
    // together, as both are resident while the gather runs.
    rule(4000, conv, suits && g.suits && fits_vtcm({{"Act", flats}, gathered}),
         Op("ConvLayer_valid", sized("Act", std::apply(gen_Shape, g.image), Op(croutons.out_of, gather)),
            sized("Weights", std::apply(gen_Shape, g.filter), weights), gen_Shape(1, 1, 1, 1), "Bias",
            "Scale"));
  }

  // The gather runs where its image is, and where its result is wanted.
  std::string const gather = "ConvLayer.opt.inconv_im2col";
  Tree const op = Op(gather, "Act", "Weights", "Stride");
  VtcmForm const in_vtcm = {
      .op = op, .data = {"Act"}, .name = gather + ".tcm", .operands = flats, .result = croutons};
  push_out(4010, in_vtcm);
  // Here a change of format stands between the move out of fast memory and the gather. The move is
  // dropped and the change of format is applied to the image where it lies.
  rule(4010, with(op, "Act", Op("ForceFormat_Flat", Op(flats.out_of, "Act"))), works(in_vtcm),
       Op(croutons.out_of, Op(in_vtcm.name, through("ForceFormat_Flat", "Act"), "Weights", "Stride")));
  // With no data listed, the image stays where it is and the result alone is in fast memory. That
  // is the combination that conv_input_ops registers under .tcmout.
  pull_in(4010, {.op = op, .data = {}, .name = gather + ".tcmout", .result = croutons});
}

// Two images of three channels each, joined and padded: each is gathered by itself, into a slice of its own.
void pairs_of_images() {
  Size const half = depth / 2;
  Cond const large = height * width * 3 > 32;
  // This has to cut the filter as Window does in conv_input.cc, for 3 channels. A 7 x 7 filter has
  // 147 values and 21 in a row, so it is cut to 16 / 3 = 5 columns. A 3 x 3 filter has 27 and
  // stays whole.
  Size const columns = IF(large && half * width > 16, 16 / half, width);
  // A filter kept whole becomes 1 x 1. For 7 x 7, the rows become (7 + 1) / 2 = 4 and the columns
  // 1 + (7 + 1 - 5) / 2 = 2: the first tap has columns 0 to 4, the second adds 5 and 6.
  Size const filter_rows = IF(large, (height + 1) / 2, 1), filter_columns = 1 + (width + 1 - columns) / 2;
  // Each part takes a full 32 channels although its window fills 27 or 30 of them. The second
  // image thus begins at channel 32, just where the second half of the filter does, and
  // im2col_weights leaves the weights of the spare channels at 0.
  auto const image = [=](uint32_t parts) {
    return gen_Shape(DIM("Out", 0), IF(large, (DIM("Out", 1) + 1) / 2, 1 + (DIM("Out", 1) - height) / 2),
                     IF(large, (DIM("Out", 2) - width) / 2 + filter_columns, 1 + (DIM("Out", 2) - width) / 2),
                     32 * parts);
  };
  auto const filter = [=](uint32_t parts) {
    return gen_Shape(filter_rows, filter_columns, 32 * parts, outputs);
  };

  // The gather compares the depth of the filter with the channels of its image, so it must be
  // given the filter of one half, not the one of depth 6.
  Tree const half_filter = gen_Shape(height, width, half, outputs);
  // The padding moves from the joined image to each half and uses the zero offset of that half.
  // This keeps its meaning only because the rule demands that the old padding value was the zero
  // offset of the padded image.
  auto const gathered = [=](char const* x) {
    Tree const size = gen_Shape(DIM("Out", 0), DIM("Out", 1), DIM("Out", 2), 3);
    Tree const zero = gen_ConstScalar_i32(ZERO_OFFSET(x));
    Tree const padded = Op("SlicePad_shape", x, "Before", "Start", size, zero);
    Tree const flat = sized(x, size, Op("ForceFormat_Flat", padded));
    return sized(x, image(1), Op("ConvLayer.opt.inconv_im2col", flat, half_filter, "Stride"));
  };
  // Cuts three input channels out of the filter, from 0 for A and from 3 for B, and rearranges
  // them alone. The two results are then joined along the input channels, in the same order as the
  // images.
  auto const weights_from = [=](Size first) {
    Tree const zero = gen_ConstScalar_i32(ZERO_OFFSET("Weights"));
    Tree const part =
        Op("SlicePad_shape", "Weights", gen_Shape(0, 0, 0, 0), gen_Shape(0, 0, first, 0), half_filter, zero);
    return shaped(filter(1), Op("ConvLayer.opt.weights_for_im2col", shaped(half_filter, part)));
  };
  Tree const joined = LET("Concat", Op("Concat", "Axis", "A", "B"));
  Tree const padded = LET("Padded", Op("SlicePad_shape", joined, "Before", "Start", "Out", "Value"));
  // The padded image must still have 6 channels, so that padding adds none and the split into 3
  // and 3 holds. The new layer has stride 1 and reads 64 channels.
  rule(3000, Op("ConvLayer_valid", padded, "Weights", "Stride", "Bias", "Scale"),
       in_codes("Padded") && strides_are(2) && covered("Padded") && DIM("A", 3) == 3 && DIM("B", 3) == 3 &&
           DIM("Padded", 3) == 6 && depth == 6 && height >= 3 && width >= 3 && CONST_INT("Axis", 0) == 3 &&
           CONST_INT("Value", 0) == ZERO_OFFSET("Padded"),
       Op("ConvLayer_valid", sized("A", image(2), Op("Concat", "Axis", gathered("A"), gathered("B"))),
          sized("Weights", filter(2),
                Op("Concat", gen_ConstScalar_i32(2), weights_from(0), weights_from(DIM("A", 3)))),
          gen_Shape(1, 1, 1, 1), "Bias", "Scale"));
}

// 3 x 3 with stride 4 reads no pixel twice: a gather makes it 1 x 1.
void stride_4() {
  // Each output position gets its nine pixels as nine groups of slices, so the image takes the
  // rows and columns of the result. With 40 channels it has 64 * 9 = 576. The weights go by block
  // of 32 channels first and by tap second: channel 35 of the tap in row 1, column 2 lands at 288
  // + 5 * 32 + 3 = 451. The image has to follow the same order.
  Tree const gather = Op("ConvLayer.opt.conv3x3s4_s2d", through("ForceFormat_Crouton", "Activations"));
  Tree const weights = Op("ConvLayer.opt.conv3x3s4_weights", "Weights");
  rule(4000, Op("ConvLayer_valid", layer_operands),
       in_codes() && covered() && depth == channels && strides_are(4) && height == 3 && width == 3,
       Op("ConvLayer_valid",
          sized("Activations",
                gen_Shape(DIM("Activations", 0), DIM("*", 1), DIM("*", 2), filled(DIM("Activations", 3)) * 9),
                gather),
          sized("Weights", gen_Shape(1, 1, filled(depth) * 9, outputs), weights), gen_Shape(1, 1, 1, 1),
          "Bias", "Scale"));
  // The image is listed as data here, since the .tcm form is registered with both image and result
  // in fast memory.
  pull_in(4010, {.op = Op("ConvLayer.opt.conv3x3s4_s2d", "Act"),
                 .data = {"Act"},
                 .name = "ConvLayer.opt.conv3x3s4_s2d.tcm"});
}

// ---- The constants, each from those before it

Tree const step_of_sums = gen_ConstScalar_f32(STEPSIZE("Weights") * STEPSIZE("Activations") / STEPSIZE("*"));

// The last operand, step_of_sums, turns a sum of products of codes into steps of the result. With
// steps of 0.02 for weights, 0.05 for activations and 0.1 for the result it is 0.01, so a sum of
// 1000 counts as 10.
Tree weight_scale() {
  return encoded(
      Float32, 0, 1.0f,
      of_channels(outputs, Op("ConvLayer.opt.conv_scale_from_weights", "Weights", "Scale", step_of_sums)));
}

// The lists before and behind go on either side of the inverse scale, because the conversion ops
// differ in the operands they take. The inverse is in fixed point with 16 fractional bits: 1.5 is
// stored as 98304. It needs WeightScale as a finished constant, so this can't be built in the step
// that creates it.
Tree signed_weights(std::string_view op, Size stored_depth, Trees const& before = {},
                    Trees const& behind = {}) {
  Tree const inverse =
      encoded(QInt32, 0, 0x1p-16f, of_channels(DIM("WeightScale", 3), Op("invscale_to_qi32", "WeightScale")));
  return encoded(
      QInt8, 0, STEPSIZE("Weights"),
      shaped(gen_Shape(height, width, stored_depth, outputs), Op(op, "Weights", before, inverse, behind)));
}

// It keeps the size and encoding of WeightScale, with one value for each output channel after
// filling up to whole groups.
Tree total_scale() {
  return like("WeightScale", Op("ConvLayer.opt.combine_scales", "WeightScale", "Scale", step_of_sums));
}

// Those of 16-bit activations count in other steps.
Tree scales_and_biases(DType activations) {
  // The type is tested here, while the rules are built, and not in a condition of the graph. That
  // is why through_the_chain adds one rule for each type. For 16-bit activations a bias step is
  // 256 times as large.
  bool const bytes = activations == QUint8;
  char const* const op = bytes ? "ConvLayer.opt.convert_bias" : "ConvLayer.opt.convert_bias_16b";
  Tree const bias = encoded(
      QInt32, 0, STEPSIZE("Activations") * STEPSIZE("Weights") * (bytes ? 1.0f : 256.0f),
      of_channels(DIM("Bias", 3), Op(op, "Bias", "Weights", gen_ConstScalar_i32(ZERO_OFFSET("Activations")),
                                     "WeightScale", "TotalScale", gen_ConstScalar_i32(ZERO_OFFSET("*")))));
  // Scales and biases share one table with two words for each filled output. For 40 outputs that
  // is 64 * 2 = 128 words, exactly what KroCall::fill asks for two groups.
  return encoded(Int32, 0, 1.0f,
                 shaped(gen_Shape(1, 1, 1, filled(DIM("Bias", 3)) * 2),
                        Op("ConvLayer.opt.bias_scale_shuff", "TotalScale", bias)));
}

// ---- The chain

// A window that begins inside its blocks takes more of them than a copy. Where only that has room, it is
// made.
void copy_windows() {
  Tree const copy = like("Activations", Op("AlignedSlice", "Activations", gen_Shape(0, 0, 0, 0)));
  // The part is taken by value and its fit is worked out before copied is set. In the other order
  // both tests would ask the same question and the rule could never apply.
  auto const copied = [&](Tree const& layer, LayerPart part) {
    Cond const fits = fits_unit(part);
    part.copied = true;
    rule(3999, layer, for_unit(part) && !fits && fits_unit(part), with(layer, "Activations", copy));
  };
  copied(Op("ConvLayer_valid", layer_operands), {});
  copied(Op("ConvLayer_valid.dilated", layer_operands, "Dilation"), dilated_part());
  copied(Op("DepthwiseConvLayer_valid", layer_operands), depthwise_part());
}

// A kind of layer on its way to the matrix unit.
struct Chain {
  std::string name;
  // A kind that leaves a list empty has a fixed value for it or no need of one. Later rules match
  // the same operand order, so both lists must stay as they are through the whole chain.
  Trees stride = {}, dilation = {};  // operands that it keeps

  Tree step(char const* name_of_step, Tree weights, Trees const& scales) const {
    return Op(name + name_of_step, "Activations", weights, stride, scales, dilation);
  }
  // The same function builds the result of one rule and the pattern of the next: with
  // weight_scale() it creates the constant, with the name "WeightScale" it matches the finished
  // one.
  Tree first(Tree scale_of_weights) const {
    return step(".opt.tmp", "Weights", list("Bias", scale_of_weights, "Scale"));
  }
};
Chain const plain = {"ConvLayer_valid", list("Stride")}, of_phases = {"ConvLayer_stride2"},
            dilated = {"DilatedConvLayer_valid", {}, list("Dilation")};

void into_the_chain() {
  Tree const conv = Op("ConvLayer_valid", layer_operands), on = plain.first(weight_scale());
  Cond const suits = in_codes() && covered() && meets_channels && fits_unit() &&
                     ((strides_are(1) && filter_for_stride_1) || (strides_are(2) && filter_for_stride_2));
  // Bytes of few channels go there only where the client says so.
  Cond const worth_it = DTYPE("*") == QUInt16 || channels > 15 || (channels > 7 && DIM("Activations", 1) > 1);
  rule(4000, conv, suits && worth_it, on);
  // The same rewrite without worth_it, for graphs in which the client has chosen it. An image of 8
  // channels and one row, for example, gets here only this way unless the result has 16-bit codes.
  rule(4000, conv, suits, on, when_short_conv);
  rule(4000, Op("ConvLayer_stride2", layer_operands),
       in_codes() && fits_unit(part_of_phases()) && filter_for_stride_2, of_phases.first(weight_scale()));

  // The dilated kernel limits the sum of height and width instead of each side. A filter that the
  // plain kernels don't take is therefore passed on as one with dilation 1, and the next rule
  // decides whether it fits.
  rule(4000, conv, in_codes() && covered() && strides_are(1) && !filter_for_stride_1,
       Op("ConvLayer_valid.dilated", layer_operands, gen_ConstMat_i32(1, {1, 1})));
  rule(4000, Op("ConvLayer_valid.dilated", layer_operands, "Dilation"),
       in_codes() && height + width <= most_taps && meets_channels && for_unit(dilated_part()) &&
           fits_unit(dilated_part()),
       dilated.first(weight_scale()));
}

void through_the_chain() {
  // The pattern holds the client's Scale for the last time. The total scale takes its place, and
  // from here on the weights are the signed ones.
  auto const next = [](Chain const& c, Tree weights, Cond when = ALWAYS) {
    rule(4001, c.first("WeightScale"), when,
         c.step(".opt.tmp1", weights, list("Bias", "WeightScale", total_scale())));
  };
  char const* const converted = "ConvLayer.opt.convert_weights_to_signed";
  next(plain, signed_weights(converted, filled(depth), list("Stride"), list(long_codes)), !are_packed);
  // Packed weights round the depth up to 4 instead of 32: a depth of 6 is stored as 8, not 32.
  next(
      plain,
      signed_weights(converted + std::string(".packed"), ROUNDUP(depth, 4), list("Stride"), list(long_codes)),
      are_packed);
  // This kind carries no stride operand, so the stride of 2 is written out for the conversion.
  next(of_phases, signed_weights(converted, filled(depth), list(gen_Shape(1, 2, 2, 1)), list(long_codes)));
  next(dilated, signed_weights("DilatedConvLayer.opt.convert_weights_to_signed", filled(depth)));

  for (Chain const& c : {plain, of_phases, dilated})
    for (DType const type : {QUint8, QUInt16})
      rule(4002, c.step(".opt.tmp1", "Weights", list("Bias", "WeightScale", "TotalScale")),
           DTYPE("Activations") == type, c.step(".opt.tmp2", "Weights", list(scales_and_biases(type))));
}

void onto_kernels() {
  auto const ready = [](Chain const& c) { return c.step(".opt.tmp2", "Weights", list("ScaleBias")); };
  rule(4003, ready(dilated), ALWAYS, there_and_back("DilatedConvLayer_valid_s1.opt", dilated.dilation));
  rule(4003, ready(plain), strides_are(1), there_and_back("ConvLayer_valid_s1.opt"));

  // Stride 2 reads the phases of the image. A filter of one pixel needs no others.
  Cond const one_pixel = width == 1 && height == 1;
  // The layer takes the name that the chain of phases has at this point, so one rule at 4004
  // finishes both. The detour is needed because there_and_back refers to the matched
  // "Activations", which must by then be the rearranged image.
  rule(4003, ready(plain), strides_are(2) && !one_pixel,
       Op("ConvLayer_stride2.opt.tmp2", image_in_phases(), "Weights", "ScaleBias"));
  // Rounding up keeps the last even position: of 5 rows, 0, 2 and 4 remain, which makes 3.
  Tree const every_other = gen_Shape(DIM("Activations", 0), (DIM("Activations", 1) + 1) / 2,
                                     (DIM("Activations", 2) + 1) / 2, DIM("Activations", 3));
  rule(4003, ready(plain), strides_are(2) && one_pixel,
       Op("ConvLayer_valid_s1.opt.tmp",
          sized("Activations", every_other, Op("Decimate", "Activations", gen_ShapeOf("Stride"))), "Weights",
          "ScaleBias"));

  rule(4004, ready(of_phases), ALWAYS, there_and_back("ConvLayer_valid_s2.opt"));
  rule(4004, Op("ConvLayer_valid_s1.opt.tmp", "Activations", "Weights", "ScaleBias"), ALWAYS,
       there_and_back("ConvLayer_valid_s1.opt"));
}

// ---- Around it

void moves() {
  pull_in(4010, {.op = Op("ConvLayer_SpaceToDepth_stride2", "Act", "fw"),
                 .data = {"Act"},
                 .name = "ConvLayer_SpaceToDepth_stride2.tcm"});
  // What has just come out goes back as it is.
  for (Moves const& m : {croutons, flats})
    rule(4200, Op(m.into, Op(m.out_of, "X")), SAME_ENCODING("*", "X"), "X");
  // A constant image is copied like weights.
  rule(5002, Op(croutons.into, constant("X")), DTYPE("X") == QUint8 && fits_vtcm({{"X", flats}, {"*"}}),
       Op("ForceFormat_Crouton", through("ConvLayer.opt.weights_to_vtcm", "X")));
}

}  // namespace

// The last window must end inside the image, so nothing is left to implied padding. For 109 rows
// of output, stride 2 and a reach of 7, it ends at 108 * 2 + 7 = 223, which an image of 224 rows
// covers.
Cond covered(Ref const& image, LayerPart const& p) {
  auto const along = [&](int axis, LayerPart::Sight const& s) {
    return (DIM("*", axis) - 1) * s.stride + s.reach <= DIM(image, axis);
  };
  return along(1, p.down) && along(2, p.across);
}

Cond for_unit(LayerPart const& p) {
  return has_unsigned_codes("Activations") && covered("Activations", p) &&
         (strides_are(1) || strides_are(p.most_stride));
}

Cond fits_unit(LayerPart const& p, uint32_t parts) {
  // A band of n rows or columns reads (n - 1) * stride + reach of the image: 8 rows with a reach
  // of 3 and stride 1 read 10. A band as large as the result counts the whole image, including
  // what no window reaches.
  auto const read = [](int axis, Size n, LayerPart::Sight const& s) {
    return IF(n < DIM("*", axis), (n - 1) * s.stride + s.reach, DIM("Activations", axis));
  };
  Size const images = DIM("Activations", 0), h = read(1, p.rows, p.down), w = read(2, p.columns, p.across),
             seen = filled(IF(p.own_channels, p.channels, channels)), made = filled(p.channels);
  Ex<DType> const type = DTYPE("Activations");
  // A copied image is counted through the result, with the type of the activations given
  // explicitly, as the result may have another.
  Resident const image = {p.copied ? "*" : "Activations", croutons, {images, h, w, seen}, type};
  Resident const result = {"*", croutons, {images, p.rows, p.columns, made}};
  Resident const weights = {
      "Weights", flats, {height, ROUNDUP(width, p.depthwise ? 4 : 1), p.depthwise ? 1 : filled(depth), made}};
  Resident const scales_and_biases = {"Weights", flats, {1, 1, 2, made}, Int32};
  // With stride 2 the matrix unit reads the phases of the image, as many as the filter has. Large depthwise
  // filters read it in another order.
  Cond const in_phases = p.down.stride == 2 && p.across.stride == 2,
             rearranged = p.depthwise ? height > 3 || width > 3 : in_phases;
  Size const phases = IF(height > 1, 2, 1) * IF(width > 1, 2, 1);
  // For a 3 x 3 filter, an image of 224 x 224 x 64 becomes 112 x 113 x 256. The width w / 2 + 1
  // leaves room for the extra column that image_in_phases may add.
  Resident between = {"*", croutons, {images, h, w, seen}, type};
  if (!p.depthwise) between.size = {images, (h + 1) / 2, w / 2 + 1, phases * seen};

  // Weights and scales count once, while image and result count n times, for parts that are
  // resident together.
  auto const step = [&](Resident const& from, Resident const& to, uint32_t n) {
    std::vector<Resident> all = {weights, scales_and_biases};
    for (; n != 0; --n) all.insert(all.end(), {from, to});
    return fits_vtcm(all);
  };
  // A rearranged image needs room twice, but not for three images at once: first for the original
  // beside the phases, then for the phases beside the result.
  return (!rearranged && step(image, result, parts)) ||
         (rearranged && step(image, between, 1) && step(between, result, parts));
}

// Tries the larger sizes first, with two parts resident at a time. 32 is the smallest answer and
// is given without a test, so it doesn't prove that such a part fits.
Size channels_at_once(LayerPart const& part, Size rows) {
  auto const fits = [&](uint32_t n) {
    LayerPart band = part;
    band.rows = MIN(part.rows, rows);
    band.channels = MIN(part.channels, n);
    return fits_unit(band, 2);
  };
  return IF(fits(256), 256, IF(fits(128), 128, IF(fits(64), 64, 32)));
}

// Neighbouring parts overlap by reach - stride columns. With reach 3 and stride 2, output columns
// 8 to 15 read 17 image columns from 16 on, and the next part begins at 32, the last of these.
Tree columns_seen(LayerPart const& p) {
  auto const& [reach, stride] = p.across;
  Tree const size =
      gen_Shape(DIM("Activations", 0), DIM("Activations", 1), (SIZE("I") - 1) * stride + reach, channels);
  return AUTOSPLIT_SLICE("Activations", gen_Shape(0, 0, START("I") * stride, 0), size);
}

// Three taps with dilation 2 reach over (3 - 1) * 2 + 1 = 5 pixels. Rows are axis 1 of the image
// but 0 of the filter and of the dilation, hence axis - 1.
LayerPart dilated_part() {
  auto const along = [](int axis) -> LayerPart::Sight {
    Size const taps = DIM("Weights", axis - 1);
    return {(taps - 1) * CONST_INT("Dilation", axis - 1) + 1, DIM("Stride", axis)};
  };
  return {.down = along(1), .across = along(2), .most_stride = 1};
}
// The image is in phases already, so a filter of 3 rows reaches over 2 of its rows with stride 1.
// The stride of 1 also keeps fits_unit from counting the rearrangement again.
LayerPart part_of_phases() {
  return {.down = {(height + 1) / 2, 1}, .across = {(width + 1) / 2, 1}, .own_channels = false};
}
LayerPart depthwise_part() { return {.own_channels = true, .depthwise = true}; }

Tree on_matrix_unit(std::string_view op, Tree image, Tree scales, Trees const& further) {
  return Op(op, through(croutons.into, image), through("ConvLayer.opt.weights_to_vtcm", "Weights"),
            through("ConvLayer.opt.bias_to_vtcm", scales), further);
}

// A 3 x 3 x 3 filter with stride 2 has a window of 27. An image of 224 x 224 x 3 becomes 111 x 111
// x 27, and the filter 1 x 1 x 27.
Gather gather_whole_filter(Ref image) {
  Size const window = height * width * depth;
  return {window <= 32 && DIM(image, 3) < 4 && outputs >= 1,
          {DIM(image, 0), 1 + (DIM(image, 1) - height) / DIM("Stride", 1),
           1 + (DIM(image, 2) - width) / DIM("Stride", 2), window},
          {1, 1, window, outputs}};
}

// For 7 x 7 x 3, columns is 5, left is 2 and channels is 30. An image of 224 x 224 becomes 112 x
// 110 and the filter 4 x 2, which gives 109 x 109 with stride 1, as before. The cut must agree
// with Window, or im2col_weights would place the weights under other pixels.
Gather gather_pairs_of_rows(Ref image) {
  // Half a slice has room for so many columns of the filter.
  Size const columns = MIN(16, width * depth) / depth, left = (width + 3 - columns) / 2;
  Size const channels = 2 * depth * columns;
  return {strides_are(2) && height * width * depth > 32 && DIM(image, 3) <= 4 && outputs >= 1,
          {DIM(image, 0), (DIM(image, 1) + 1) / 2, (DIM(image, 2) - width) / 2 + left, channels},
          {(height + 1) / 2, left, channels, outputs}};
}

// For 224 columns, a filter 3 wide gives (224 + 1 + 1) / 2 = 113 and one 4 wide gives 112. A
// filter with a single row or column needs two phases, not four, the same choice that
// conv_stride2_s2d and KroCall::fill make.
Tree image_in_phases() {
  // Before an odd number of columns the odd ones stand one to the right.
  Size const more = IF(width > 1, width % 2, 0), phases = IF(width > 1 && height > 1, 4, 2);
  Tree const size = gen_Shape(DIM("Activations", 0), (DIM("Activations", 1) + 1) / 2,
                              (DIM("Activations", 2) + 1 + more) / 2, phases * filled(DIM("Activations", 3)));
  return sized("Activations", size,
               Op("ConvLayer_SpaceToDepth_stride2", "Activations", gen_ShapeOf("Weights")));
}

void conv_layer_rules() {
  copy_windows();
  into_the_chain();
  through_the_chain();
  onto_kernels();
  moves();
  few_channels();
  pairs_of_images();
  stride_4();
}

}  // namespace rules
