// Layers on long rows, as those of sound are.
//
// Blocks have 8 rows, of which an image of a single row fills an eighth. So that row is folded: the layer
// makes 8 rows or more, and these are joined again. And filters that are too long for the matrix unit read
// several pixels as one.
#include "internal_includes/conv_rules.h"

namespace rules {

namespace {

Size const images = DIM("Activations", 0), rows = DIM("Activations", 1), columns = DIM("Activations", 2),
           channels = DIM("Activations", 3), made = DIM("*", 2);

constexpr uint32_t strips = 8;                     // of a row
Size const length = (made + strips - 1) / strips;  // what a strip makes

// Bytes have wide croutons, too, which hold 2 rows; where a graph uses these, it isn't worth it.
Cond const is_long_row = in_codes() &&
                         (DTYPE("*") == QUInt16 || !OPTION(&optim_config::disable_tall_croutons)) &&
                         covered() && strides_are(1) && rows == 1 && height == 1 && made > strips;

Tree const none = gen_Shape(0, 0, 0, 0);
Tree filled_up(Size columns) {
  Tree const size = gen_Shape(images, rows, columns, channels);
  return SELECT(DIM("Activations", 2) == columns, "Activations",
                sized("Activations", size, Op("Pad_shape", "Activations", none, size)));
}
// The result of a layer that makes it under other extents, and a little more.
Tree reshaped(Size rows, Size columns, Tree const& layer) {
  return SELECT(
      rows * columns == DIM("*", 1) * made, Op("Reshape", layer),
      Op("Slice_shape",
         shaped(gen_Shape(images, DIM("*", 1), rows * columns / DIM("*", 1), outputs), Op("Reshape", layer)),
         none, gen_ShapeOf("*")));
}

// Strips of the row, each with the pixels behind it that the filter still sees. Of a 1x1 filter these are
// none.
void into_strips(Tree const& layer, Size reach) {
  Size const seen = length + reach - 1;
  Tree const all = filled_up((strips - 1) * length + seen), strip = gen_Shape(images, 1, seen, channels);
  Tree const joined_strips = OP_ITER(
      Op("Concat", gen_ConstScalar_i32(1)), "I", 0, strips,
      sized("Activations", strip, Op("Slice_shape", all, gen_Shape(0, 0, START("I") * length, 0), strip)));
  Tree const image = sized("Activations", gen_Shape(images, strips, seen, channels),
                           SELECT(reach == 1, Op("Reshape", all), joined_strips));
  rule(2002, layer, is_long_row && 4 * reach <= length && columns <= strips * length + reach - 1,
       reshaped(strips, length,
                shaped(gen_Shape(images, strips, length, outputs), with(layer, "Activations", image))));
}

// Under a filter with larger gaps, the pixels that it sees stand above each other where a row is as long as a
// gap: it is a plain filter of one column then.
void into_columns(Tree const& layer, Size gap, Size reach) {
  Size const taps = width, in_column = (columns + gap - 1) / gap, left = in_column - taps + 1;
  Tree const image = sized("Activations", gen_Shape(images, in_column, gap, channels),
                           Op("Reshape", filled_up(in_column * gap)));
  Tree const filter = sized("Weights", gen_Shape(taps, 1, depth, outputs), Op("Reshape", "Weights"));
  rule(2002, layer, is_long_row && 4 * reach > length,
       reshaped(left, gap,
                shaped(gen_Shape(images, left, gap, outputs),
                       Op("ConvLayer_valid", image, filter, "Stride", "Bias", "Scale"))));
}

// Several neighbours become the channels of one pixel, of the image and of the result. In memory they lie so
// already. The filter has outputs for each place among them, and begins that much later there.
void long_filters() {
  Size const cell = IF(channels <= 4 || width > 200, 16, 4);
  Size const taps = (width + 2 * cell - 2) / cell, cells = (made + cell - 1) / cell, seen = cells + taps - 1;
  Tree const image = sized("Activations", gen_Shape(images, rows, seen, cell * channels),
                           Op("Reshape", filled_up(seen * cell)));
  Tree const later = gen_Shape(height, taps * cell, depth, outputs);
  Tree const filter =
      sized("Weights", gen_Shape(height, taps, cell * depth, outputs),
            Op("Reshape",
               sized("Weights", later, Op("Pad_shape", "Weights", gen_Shape(0, START("I"), 0, 0), later))));
  auto const for_each_place = [=](char const* x, Tree size, Tree each) {
    return sized(x, size, OP_ITER(Op("Concat", gen_ConstScalar_i32(3)), "I", 0, INT(cell), each));
  };
  Tree const all_outputs = gen_Shape(1, 1, 1, cell * outputs);
  Tree const layer =
      Op("ConvLayer_valid", image,
         for_each_place("Weights", gen_Shape(height, taps, cell * depth, cell * outputs), filter), "Stride",
         for_each_place("Bias", all_outputs, "Bias"), for_each_place("Scale", all_outputs, "Scale"));
  rule(2002, Op("ConvLayer_valid", layer_operands),
       in_codes() && covered() && depth == channels && strides_are(1) && columns <= seen * cell &&
           height + width > most_taps && height + taps <= most_taps,
       reshaped(DIM("*", 1), cells * cell,
                shaped(gen_Shape(images, DIM("*", 1), cells, cell * outputs), layer)));
}

}  // namespace

void conv_row_rules() {
  long_filters();
  into_strips(Op("ConvLayer_valid", layer_operands), width);
  Tree const dilated = Op("ConvLayer_valid.dilated", layer_operands, "Dilation");
  Size const gap = Size(1) * CONST_INT("Dilation", 1), reach = (width - 1) * gap + 1;
  into_strips(dilated, reach);
  into_columns(dilated, gap, reach);
}

}  // namespace rules
