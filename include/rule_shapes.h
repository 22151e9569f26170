// Shapes and conditions that rules of several op families share.
//
// Operands are named as in a rule. Images are [batch, row, column, channel], filters [height, width, input
// channels, output channels]; strides and windows are shapes [1, height, width, 1]. `pads` is a constant
// {{top, bottom}, {left, right}}, `paddings` one with a pair {before, after} for each of the four axes.
#pragma once
#include "include/rule.h"

namespace rules {

// The shape of x with other extents along some axes.
struct Extent {
  int axis;
  Size size;
};
Tree resized(Ref x, std::vector<Extent> const&);

// What a convolution or pooling with "same" padding reads: the padded size, and where the image begins in it.
Tree conv_same_padded_size(Ref in, Ref filter, Ref stride);
Tree conv_same_before(Ref in, Ref filter, Ref stride);
Tree pool_same_padded_size(Ref in, Ref window, Ref stride);
Tree pool_same_before(Ref in, Ref window, Ref stride);

// The rows that one piece of a "valid" convolution or pooling reads.
Tree conv_split_start_valid(Tag split, Ref stride);
constexpr auto pool_split_start_valid = conv_split_start_valid;
Tree conv_split_size_valid(Tag split, Ref in, Ref filter, Ref stride);
Tree conv_split_size_valid_dil(Tag split, Ref in, Ref filter, Ref stride, Ref dilation);
Tree pool_split_size_valid(Tag split, Ref in, Ref window, Ref stride);

// Padded images, and where the image begins in them. All throw where the pads are no constants.
Tree pad_total_for_tka(Ref in, Ref pads);
Tree pad_before_for_tka(Ref pads);
Tree shape_after_pad(Ref in, Ref paddings);
Tree before_pad_shape(Ref paddings);
Tree hw_pad_before_shape(Ref pads);  // [0, top, left, 0]
Tree hw_pad_after_shape(Ref pads);   // [0, bottom, right, 0]
Cond any_pad_positive(Ref pads);     // false where they are no constants

Tree reshape_hw_to_4d(Ref hw);         // a constant {height, width} as [1, height, width, 1]
Tree split_merge_start(Ref a, Ref b);  // the sum

Cond has_single_consumer(Ref);

// Where input START(split) of a "Concat" begins in it, from `base` on. Throws where it has no such input.
Tree offset_into_concat(Tag split, Ref concat, Ref base);

// ---- Encodings

Cond has_codes(Ref);  // quantized, that is
// The codes of x stand for other numbers than those of its first input.
Cond requantize_needed(Ref x);

// Bit by bit: a NaN is equal to itself.
bool same_encoding(OutputDef const&, OutputDef const&);
// Whether an op can as well make another encoding than it does.
bool op_not_in_special_output_list(OpDef const&);
// Ops with constants that were made for one output encoding: a "Requantize" behind them makes another. A
// family enters its ops, by name, beside the rules that make the constants.
void fixed_encoding(std::initializer_list<std::string_view> ops);
// A node that computes the same as x, encoded as `like`.
OpRef requantized(Replacement&, OpRef x, OutputDef const& like);

// An op that only moves codes, but whose output is encoded otherwise than its first input: the producer of
// that input makes the encoding of the output instead.
Cond producer_requant_differs(Ref x);
OpRef fold_requant_into_producer(Replacement&, OpDef const&);

}  // namespace rules
