// Convolutions in pieces that fit into VTCM, and strides that the matrix unit does without.
//
// A layer is cut into images, then into output channels, then into bands of rows; one whose rows are still
// too large, into columns. Where a pooling or the graph's output follows, the order or the size is another
// one.
//
// Depthwise layers come here with 32 input channels in their weights and more in their image: each group of
// 32 outputs sees its own 32 inputs. Whatever cuts or rearranges channels asks whether that is so.
#include "internal_includes/conv_rules.h"

namespace rules {

namespace {

Trees const constants = list("Weights", "Stride", "Bias", "Scale");
Tree const dilated = Op("ConvLayer_valid.dilated", layer_operands, "Dilation");
Size const images = DIM("Activations", 0), rows = DIM("Activations", 1), columns = DIM("Activations", 2),
           channels = DIM("Activations", 3);
Cond const sees_all_channels = depth >= channels;

Tree part_of(char const* x, Tree start, Tree size) {
  return sized(x, size, Op("Slice_shape", x, start, size));
}

// The smallest band of output channels.
LayerPart thin_band(LayerPart part = {}) {
  part.rows = MIN(part.rows, TILE_HEIGHT);
  part.channels = MIN(part.channels, 32);
  return part;
}

// ---- One layer in place of two

bool only_ones(Context c, OpRef scale) {
  OutputDef const& def = c.outdef(scale);
  if (def.rank != 4) return false;
  for (uint32_t i = 0; i < def.max_sizes[3]; ++i)
    if (c.getconst_float(scale, int(i)) != 1) return false;
  return true;
}

// Whether all who read a layer take whole groups of its channels, and together no more than it has.
bool is_read_in_groups(Context c, OpRef layer) {
  auto const& whole = c.outdef(layer).max_sizes;
  uint64_t channels_read = 0;
  return std::ranges::all_of(c.graph.opdefs.at(layer.id).consumers, [&](uint64_t id) {
    OpDef const* const reader = c.graph.find({id});
    if (!reader || reader->name != pelk::make_opname("Slice_shape")) return false;
    auto const &size = reader->output.max_sizes, &start = c.outdef(reader->inputs[1]).max_sizes;
    channels_read += size[3];
    return std::equal(size.begin(), size.begin() + 3, whole.begin()) && start[3] % 32 == 0 && size[3] >= 32 &&
           size[3] < whole[3] && channels_read <= whole[3];
  });
}

void joined_layers() {
  // The scale comes after the bias in one, before it in the other.
  rule(2001, Op("BiasAdd", Op("Conv2d_valid", "Activations", "Weights", "Stride", "Scale"), "Bias"),
       PRED(only_ones, "Scale"), Op("ConvLayer_valid", layer_operands));

  // Of channels that nobody reads, none are computed.
  Size const first = DIM("Start", 3), n = DIM("*", 3);
  Tree const conv = LET("Conv", Op("ConvLayer_valid", layer_operands));
  auto const of_channels = [=](char const* x) {
    return part_of(x, gen_Shape(0, 0, 0, first), gen_Shape(1, 1, 1, n));
  };
  Tree const weights = part_of("Weights", gen_Shape(0, 0, 0, first), gen_Shape(height, width, depth, n));
  rule(2001, Op("Slice_shape", conv, "Start", "Size"), PRED(is_read_in_groups, "Conv") && sees_all_channels,
       Op("ConvLayer_valid", "Activations", weights, "Stride", of_channels("Bias"), of_channels("Scale")));

  // One output channel for all.
  auto const repeated = [](char const* x) {
    return sized(x, gen_Shape(DIM(x, 0), DIM(x, 1), DIM(x, 2), DIM("*", 3)),
                 Op("ConvLayer.bcast_replicate", x));
  };
  rule(2001, Op("ConvLayer_valid_BCAST", layer_operands),
       DIM("Bias", 3) == 1 && DIM("Scale", 3) == 1 && outputs == 1,
       Op("ConvLayer_valid", "Activations", repeated("Weights"), "Stride", repeated("Bias"),
          repeated("Scale")));
}

// ---- Strides

void strides() {
  Size const stride_h = DIM("Stride", 1), stride_w = DIM("Stride", 2);
  Tree const conv = Op("ConvLayer_valid", layer_operands);
  auto const is = [&](Size h, Size w) { return stride_h == h && stride_w == w; };

  // Cells as large as the stride become pixels, of the image and of the filter alike; both are filled up.
  // A stride beyond the image is never taken: the whole image is one cell then.
  Size const cell_h = MIN(stride_h, rows), cell_w = MIN(stride_w, columns), pixels = cell_h * cell_w;
  Tree const none = gen_Shape(0, 0, 0, 0), cell = gen_ConstMat_i32(1, {INT(cell_h), INT(cell_w)});
  Size const h = ROUNDUP(rows, cell_h), w = ROUNDUP(columns, cell_w);
  Size const fh = ROUNDUP(height, cell_h), fw = ROUNDUP(width, cell_w);
  auto const filled = [&](char const* x, Tree size) {
    return sized(x, size, Op("Pad_shape", x, none, size));
  };
  Tree const image =
      sized("Activations", gen_Shape(images, h / cell_h, w / cell_w, channels * pixels),
            Op("SpaceToDepth", filled("Activations", gen_Shape(images, h, w, channels)), cell));
  // Inputs and outputs of the filter go together as its channels.
  Tree const filter_image = sized("Weights", gen_Shape(1, fh, fw, depth * outputs),
                                  Op("Reshape", filled("Weights", gen_Shape(fh, fw, depth, outputs))));
  Tree const filter_cells = sized("Weights", gen_Shape(1, fh / cell_h, fw / cell_w, depth * outputs * pixels),
                                  Op("SpaceToDepth", filter_image, cell));
  Tree const filter = sized("Weights", gen_Shape(fh / cell_h, fw / cell_w, depth * pixels, outputs),
                            Op("Reshape", filter_cells));
  rule(2002, conv,
       has_unsigned_codes("Activations") && DTYPE("Weights") == QUint8 && cell_h >= 1 && cell_w >= 1 &&
           !is(1, 1) && !is(2, 2) && !(is(4, 4) && height == 3 && width == 3) && sees_all_channels,
       Op("ConvLayer_valid", image, filter, gen_Shape(1, 1, 1, 1), "Bias", "Scale"), when_short_conv);
  // A filter of one pixel needs no others of the cell.
  Tree const first_of_cells = sized("Activations", gen_Shape(images, h / cell_h, w / cell_w, channels),
                                    Op("Decimate", "Activations", gen_ShapeOf("Stride")));
  rule(2002, conv,
       has_unsigned_codes("Activations") && DTYPE("Weights") == QUint8 && cell_h >= 1 && cell_w >= 1 &&
           !is(1, 1) && !is(2, 2) && height == 1 && width == 1,
       Op("ConvLayer_valid", first_of_cells, "Weights", gen_Shape(1, 1, 1, 1), "Bias", "Scale"));

  Tree const phases =
      Op("ConvLayer_SpaceToDepth_stride2", "Activations", gen_ShapeOf("Weights"), gen_ShapeOf("Activations"));
  // Where half of VTCM is too small for a band of phases, or for weights, an ordinary layer is cut finer.
  rule(2002, conv,
       height > 1 && width > 1 && channels > 31 && is(2, 2) && sees_all_channels && covered() &&
           DIM("*", 1) > TILE_HEIGHT && fits_unit(thin_band(), 2),
       Op("ConvLayer_stride2",
          sized("Activations",
                gen_Shape(images, (1 + rows) / 2, (1 + columns + width % 2) / 2, 4 * ROUNDUP(channels, 32)),
                phases),
          constants));
  // Its third operand serves the pieces only.
  rule(2010, Op("ConvLayer_SpaceToDepth_stride2", "A", "Filter", "Image"), ALWAYS,
       Op("ConvLayer_SpaceToDepth_stride2", "A", "Filter"));
}

// ---- Pieces

void cut_into_images() {
  for (char const* const name : {"ConvLayer_stride2", "ConvLayer_valid", "ConvLayer_valid_relu",
                                 "ConvLayer_valid_relu6", "ConvLayer_valid.split.tmp"})
    split(2003, Op(name, layer_operands), 0, 1, {"Activations"});
  for (char const* const name : {"DepthwiseConvLayer_valid", "DepthwiseConvLayer_valid_relu"})
    split(2003, Op(name, layer_operands), 0, 1, {"Activations"},
          for_unit(depthwise_part()) && !fits_unit(thin_band(depthwise_part())));
  split(2003, dilated, 0, 1, {"Activations"});
  split(2003, Op("ConvLayer_SpaceToDepth_stride2", "A", "Filter", "Image"), 0, 1, {"A"});
}

void cut_into_channels() {
  auto const cut = [](char const* name, Trees const& more, LayerPart const& part) {
    Tree const layer = Op(name, layer_operands, more);
    split(2005, layer, 3, channels_at_once(part), {"Weights", "Bias", "Scale"}, sees_all_channels);
    split(2005, layer, 3, channels_at_once(part), {"Activations", "Weights", "Bias", "Scale"},
          !sees_all_channels);
  };
  for (char const* const name : {"ConvLayer_valid", "ConvLayer_valid_relu", "ConvLayer_valid_relu6"})
    cut(name, {}, {});
  cut("ConvLayer_valid.dilated", list("Dilation"), dilated_part());
  split(2004, Op("ConvLayer_stride2", layer_operands), 3, channels_at_once(part_of_phases()),
        {"Weights", "Bias", "Scale"});
  for (char const* const name : {"DepthwiseConvLayer_valid", "DepthwiseConvLayer_valid_relu"})
    split(2005, Op(name, layer_operands), 3, channels_at_once(depthwise_part()),
          {"Activations", {"Weights", CHANGEDIM_SLICE("Weights", "I", 2)}, "Bias", "Scale"},
          for_unit(depthwise_part()) && outputs == 1);

  // 32 channels of the image are 128 of its phases.
  Tree const slice = AUTOSPLIT_SLICE(
      "A", gen_Shape(0, 0, 0, START("I") / 4),
      gen_Shape(DIM("A", 0), DIM("A", 1), DIM("A", 2), MIN(32, DIM("A", 3) - START("I") / 4)));
  split(2004, Op("ConvLayer_SpaceToDepth_stride2", "A", "Filter", "Image"), 3, 128, {{"A", slice}});
}

// A layer under the mean of a whole image: each piece is one whole image of some channels.
void cut_for_means() {
  Tree const conv = LET("Conv", Op("ConvLayer_valid", layer_operands));
  rule(2001, Op("AvgPool_valid", Op("Pad_shape", conv, "Before", "Padded"), "Window", "Step", "count_pad"),
       DIM("*", 1) == 1 && DIM("*", 2) == 1 && DIM("Window", 1) == DIM("Conv", 1) &&
           DIM("Window", 2) == DIM("Conv", 2) && DIM("Padded", 1) == DIM("Conv", 1) &&
           DIM("Padded", 2) == DIM("Conv", 2) && sees_all_channels,
       Op("AvgPool_valid", like("Conv", Op("ConvLayer_valid.split.tmp", layer_operands)), "Window", "Step",
          "count_pad"));
  Tree const cut = Op("ConvLayer_valid.split.tmp", layer_operands);
  split(2005, cut, 3, channels_at_once({}, DIM("*", 1)), {"Weights", "Bias", "Scale"}, ALWAYS,
        "ConvLayer_valid");
  rule(2006, cut, ALWAYS, Op("ConvLayer_valid", layer_operands));
}

Tree const rows_read =
    AUTOSPLIT_SLICE("Activations", conv_split_start_valid("I", "Activations", "Weights", "Stride"),
                    conv_split_size_valid("I", "Activations", "Weights", "Stride"));
Tree const rows_under_dilated =
    AUTOSPLIT_SLICE("Activations", conv_split_start_valid("I", "Activations", "Weights", "Stride"),
                    conv_split_size_valid_dil("I", "Activations", "Weights", "Stride", "Dilation"));

// A layer whose result leaves the graph is cut into rows first, so that these can leave early.
void cut_for_outputs() {
  Tree const conv = LET("Conv", Op("ConvLayer_valid", layer_operands)),
             marked = Op("ConvLayer_valid_split_depth", layer_operands);
  rule(2004, Op("*Output", conv, "sel"), sees_all_channels, Op("*Output", like("Conv", marked), "sel"));
  split(2004, marked, 1, TILE_HEIGHT, {{"Activations", rows_read}}, covered());
  rule(2005, marked, ALWAYS, Op("ConvLayer_valid", layer_operands));
}

// A layer that its image doesn't cover stays in one piece: what such a piece reads can be any number of rows.
void cut_into_rows() {
  for (char const* const name : {"ConvLayer_valid_relu", "ConvLayer_valid_relu6", "ConvLayer_valid",
                                 "DepthwiseConvLayer_valid", "DepthwiseConvLayer_valid_relu"})
    split(2008, Op(name, layer_operands), 1, TILE_HEIGHT, {{"Activations", rows_read}}, covered());

  split(2008, dilated, 1, TILE_HEIGHT, {{"Activations", rows_under_dilated}},
        covered("Activations", dilated_part()));

  auto const from = [](Size row) { return gen_Shape(0, row, 0, 0); };
  Tree const of_phases = gen_Shape(images, SIZE("I") - 1 + (height + 1) / 2, columns, channels);
  split(2008, Op("ConvLayer_stride2", layer_operands), 1, TILE_HEIGHT,
        {{"Activations", AUTOSPLIT_SLICE("Activations", from(START("I")), of_phases)}});
  Size const first = 2 * START("I");
  Tree const two_for_one =
      gen_Shape(DIM("A", 0), MIN(2 * SIZE("I"), DIM("A", 1) - first), DIM("A", 2), DIM("A", 3));
  split(2008, Op("ConvLayer_SpaceToDepth_stride2", "A", "Filter", "Image"), 1, TILE_HEIGHT,
        {{"A", AUTOSPLIT_SLICE("A", from(first), two_for_one)}});
}

// Where the pixels under a filter lie further apart than a piece is long, it sees none of those between them.
// The others are joined, and the gaps become as long as the piece.
void leave_out_gaps(int axis) {
  Size const n = DIM("*", axis), taps = DIM("Weights", axis - 1);
  Int const gap = CONST_INT("Dilation", axis - 1);
  auto const from = [=](int i) { return i == axis ? START("I") * gap : Int(0); };
  Tree const seen =
      AUTOSPLIT_SLICE("Activations", gen_Shape(0, from(1), from(2), 0), resized("Activations", {{axis, n}}));
  Tree const joined = OP_ITER(Op("Concat", gen_ConstScalar_i32(axis)), "I", 0, INT(taps), seen);
  auto const left = [=](int i) { return i == axis ? INT(n) : CONST_INT("Dilation", i - 1); };
  rule(2008 + axis, dilated,
       for_unit(dilated_part()) && gap > INT(n) && taps > 1 && !fits_unit(dilated_part()),
       Op("ConvLayer_valid.dilated", sized("Activations", resized("Activations", {{axis, n * taps}}), joined),
          "Weights", "Stride", "Bias", "Scale", gen_ConstMat_i32(1, {left(1), left(2)})));
}

// A band that VTCM has no room for is halved until it has: into columns, down to a block of them, and then
// into rows. The matrix unit is worth any number of pieces; but one that has no room even there is left
// whole.
void cut_until_it_fits() {
  auto const cut = [](Tree const& layer, LayerPart const& part, Tree const& rows_seen) {
    LayerPart copied = part;
    copied.copied = true;
    LayerPart least = copied;
    least.rows = MIN(part.rows, 1);
    least.columns = MIN(part.columns, 8);
    Cond const worth_it = for_unit(part) && fits_unit(least);
    halve(2009, layer, 2, {{"Activations", columns_seen(part)}}, fits_unit(part) || !worth_it);
    split(2010, layer, 1, (DIM("*", 1) + 1) / 2, {{"Activations", rows_seen}},
          !fits_unit(copied) && worth_it);
  };
  cut(Op("ConvLayer_valid", layer_operands), {}, rows_read);
  cut(dilated, dilated_part(), rows_under_dilated);
  for (char const* const name : {"DepthwiseConvLayer_valid", "DepthwiseConvLayer_valid_relu"})
    cut(Op(name, layer_operands), depthwise_part(), rows_read);
}

}  // namespace

void conv_piece_rules() {
  joined_layers();
  cut_for_means();
  strides();
  cut_into_images();
  cut_for_outputs();
  cut_into_channels();
  cut_into_rows();
  cut_until_it_fits();
  for (int const axis : {1, 2}) leave_out_gaps(axis);
}

}  // namespace rules
