// What rules for several kinds of convolutions share. They call the operands of a layer by these names.
//
// The way of a client's "TKA_Conv2d" to the kernel that runs it:
//
//   conv_lowering.cc     makes its padding an op, its groups layers, and the layer a "ConvLayer_valid", or a
//                        "ConvLayer_valid.dilated"
//   conv_floats.cc       takes out those of floats, which run in conv_in_reals.cc
//   conv_rows.cc         folds long rows, as those of sound, into images
//   conv_pieces.cc       makes strides 1 or 2, and cuts what VTCM has no room for
//   conv_layer_rules.cc  puts on the matrix unit what that can do. conv_constants.cc and conv_input.cc hold
//                        the ops that bring weights, biases and images into its formats
//   conv_layer.cc        runs "ConvLayer_valid_s1.opt" and its like, by a kernel of kernels/kro_conv.h
//
// Depthwise layers may end on the vector unit, in depthwise_conv.cc. What no unit takes runs in real numbers.
#pragma once
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "kernels/kro_layout_words.h"

namespace rules {

inline Trees const layer_operands = list("Activations", "Weights", "Stride", "Bias", "Scale");

// Of the filter.
inline Size const height = DIM("Weights", 0), width = DIM("Weights", 1), depth = DIM("Weights", 2),
                  outputs = DIM("Weights", 3);
// The vector unit has so many for a weight without its zero offset.
inline Cond const have_ten_bits = ZERO_OFFSET("Weights") >= -256 && ZERO_OFFSET("Weights") <= 512;
inline Cond strides_are(Size n) { return DIM("Stride", 1) == n && DIM("Stride", 2) == n; }

// Image and result have codes of one type, and weights are bytes: no unit knows other layers.
inline Cond in_codes(Ref const& image = "Activations") {
  return has_unsigned_codes(image) && DTYPE("*") == DTYPE(image) && DTYPE("Weights") == QUint8;
}

// How far the taps lie apart along an axis of the filter. A single one has none beside it.
inline Size gap_of_taps(int axis) { return IF(DIM("Weights", axis) == 1, 1, CONST_INT("Dilation", axis, 0)); }

// Filters that the matrix unit knows, by their strides. With stride 1, larger ones run tap by tap, as those
// with a dilation do: these may have so many rows and columns together.
inline Cond const filter_for_stride_1 = height < 9 && width < 9,
                  filter_for_stride_2 = height < 17 && width < IF(DTYPE("Activations") == QUint8, 17, 9);
inline constexpr uint32_t most_taps = kernels::dil_tap_table::most;

// Whether weights are stored without the channels that fill up a slice.
inline Cond const are_packed = depth <= 28 || (height == 1 && width == 1 && strides_are(1));
// For the ops that rearrange them: whether they will meet codes of 16 bits.
inline Tree const long_codes = gen_ConstScalar_i32(INT(IF(DTYPE("Activations") == QUInt16, 1, 0)));

// What an op makes of x: like it, but for the extents.
inline Tree sized(char const* x, Tree size, Tree op) { return typed(x, shaped(size, op)); }

// What a layer makes at once: all of its result, or a part.
struct LayerPart {
  Size rows = DIM("*", 1), columns = DIM("*", 2), channels = DIM("*", 3);
  // How many rows and columns of the image one pixel sees, and how far away the next one begins.
  struct Sight {
    Size reach, stride;
  } down = {height, DIM("Stride", 1)}, across = {width, DIM("Stride", 2)};
  Cond own_channels = depth < DIM("Activations", 3);  // each output channel sees its own
  bool depthwise = false;                             // on the vector unit
  bool copied = false;                                // the image is no window on another
  uint32_t most_stride = 2;                           // that the unit knows
};
LayerPart dilated_part();    // of a "ConvLayer_valid.dilated"
LayerPart part_of_phases();  // of a "ConvLayer_stride2"
LayerPart depthwise_part();  // of a "DepthwiseConvLayer_valid"

// Whether the image has every pixel that the filter sees. The loop in real numbers does without the others.
Cond covered(Ref const& image = "Activations", LayerPart const& = {});
// Whether a unit runs such layers, if there is room.
Cond for_unit(LayerPart const&);
// Whether VTCM has room for the constants, for what so many parts read and write, and for each change of
// layout before them. Whatever puts a layer on a unit asks this; what doesn't fit runs in main memory.
Cond fits_unit(LayerPart const& = {}, uint32_t parts = 1);
// So many output channels that there is room for this band of them and the next: 256, 128, 64 or 32.
Size channels_at_once(LayerPart const& = {}, Size rows = TILE_HEIGHT);
// What a piece "I" of the columns sees of the image.
Tree columns_seen(LayerPart const& = {});

// A layer of codes that ends with a clamp to 0 and more: its encoding clamps, or a clamp stands behind it.
void clamp_behind(Tree with_clamp, float most, Tree layer);

// A result with fewer channels than the layer makes has the first of them. Stands behind the other rules of
// that priority for the layer.
void first_channels(int priority, Tree layer, Size made, Cond when = ALWAYS);

// The image with the padding of a "same" convolution.
Tree padded_to_same();

// The image as the matrix unit reads it with stride 2: for each slice of channels, one of every phase that
// the filter needs.
Tree image_in_phases();

// An image of few channels is gathered: pixels under the filter become channels, as far as a slice has room
// for them, and what is left of the filter has stride 1.
struct Gather {
  Cond suits;
  std::array<Size, 4> image, filter;  // their extents afterwards
};
Gather gather_whole_filter(Ref image);
Gather gather_pairs_of_rows(Ref image);  // of a larger filter, with stride 2

// An op of the matrix unit, for which image, weights and scales move into VTCM. Its result stays there.
Tree on_matrix_unit(std::string_view op, Tree image, Tree scales, Trees const& further = {});

}  // namespace rules
