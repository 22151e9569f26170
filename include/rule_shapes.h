// Shapes and conditions that rules of several op families share. Each takes the operands that a rule has at
// hand in such a place, also those that it does not read. Ten await rules yet to come: only tests use them.
//
// Images are [batch, row, column, channel], filters [height, width, input channels, output channels]; strides
// and windows are shapes [1, height, width, 1]. These operands are constants, and where one is not, or is too
// small, a shape throws std::range_error:
//   pads      {{top, bottom}, {left, right}}
//   paddings  a pair {before, after} for each of the four axes
//   hw, block, dilation  {height, width}
#pragma once
#include <cmath>

#include "include/rule.h"

namespace rules {

// The shape of x with other extents along some axes: resized("In", {{1, SIZE("I")}}).
struct Extent {
  int axis;
  Size size;
};
Tree resized(Ref x, std::vector<Extent> const&);
// The sum of two shapes: on all axes, or on one and else like a.
Tree split_merge_start(Ref a, Ref b);
Tree shape_add_on_axis(Ref a, Ref b, int axis);

// ---- Windows

// What a convolution or pooling with "same" padding reads: the padded size, and where the image begins in it.
Tree conv_same_padded_size(Ref in, Ref filter, Ref stride);
Tree conv_same_before(Ref in, Ref filter, Ref stride);
Tree pool_same_padded_size(Ref in, Ref window, Ref stride);
Tree pool_same_before(Ref in, Ref window, Ref stride);

// The rows that one piece of a "valid" convolution or pooling reads, for AUTOSPLIT_SLICE.
Tree conv_split_start_valid(Tag split, Ref in, Ref filter, Ref stride);
Tree conv_split_size_valid(Tag split, Ref in, Ref filter, Ref stride);
Tree conv_split_size_valid_dil(Tag split, Ref in, Ref filter, Ref stride, Ref dilation);
Tree pool_split_start_valid(Tag split, Ref in, Ref window, Ref stride);
Tree pool_split_size_valid(Tag split, Ref in, Ref window, Ref stride);

// Start and size of the piece itself in x, along an axis or along that of the split.
Tree simpledim_split_start(Tag split, Ref x, Int axis);
Tree simpledim_split_size(Tag split, Ref x, Int axis);
Tree simple_split_start(Tag split, Ref x);
Tree simple_split_size(Tag split, Ref x);

// Where input START(split) of a "Concat" begins in it, from `base` on. Throws where it has no such input.
Tree offset_into_concat(Tag split, Ref concat, Ref base);

// ---- Pads

// Padded images, and where the image begins in them.
Tree pad_total_for_tka(Ref in, Ref pads);
Tree pad_before_for_tka(Ref in, Ref pads);
Tree shape_after_pad(Ref in, Ref paddings);
Tree before_pad_shape(Ref paddings);

Tree explicit_pad_for_tka(Ref in, Ref pads);  // the constant {0, 0, top, bottom, left, right, 0, 0}
Tree hw_pad_before_shape(Ref pads);           // [0, top, left, 0]
Tree hw_pad_after_shape(Ref pads, Ref like);  // [0, bottom, right, 0], of the rank of `like`
Cond any_pad_positive(Ref pads);              // false where they are no constant

// ---- Rearrangements

Tree reshape_hw_to_4d(Ref hw);                  // [1, height, width, 1]
Tree shape_after_transpose(Ref in, Ref order);  // `order` is a constant of four axes
Tree shape_after_spaceToBatch(Ref in, Ref block);
Tree shape_after_spaceToBatch_w_pad(Ref in, Ref block, Ref pads);
Tree shape_after_depthToSpace(Ref in, Ref block);

Cond has_single_consumer(Ref);

// ---- Encodings

Cond has_type(Ref x, std::vector<DType> const& one_of);
inline Cond has_unsigned_codes(Ref x) { return has_type(x, {QUint8, QUInt16}); }
Cond has_codes(Ref);  // is quantized
Int zero_in(Ref);     // the code of 0; 0 itself for types without codes
// Whether there is a code for 0.0, where there are codes.
bool has_zero(OutputDef const&);
inline Cond has_zero(Ref x) {
  return [=](Context c) { return has_zero(c.outdef(x(c))); };
}
// For an op that fills its operand x up with zeros: where this has no code for them, it gets another
// encoding. Stands behind the other rules of that priority for the op.
void needs_zero(int priority, Tree op, Tag x, Cond when = ALWAYS);
// Whether 32 bits have room for sums of products in such steps, beside a constant bias and `more`.
Cond has_room_in_sums(Ref bias, Real more, Real step);
// x has unsigned codes, which stand for other numbers than those of its first input. Step sizes count as
// equal within 0.5 percent for 8 bits, and a hundredth of that for 16.
Cond requantize_needed(Ref x);
// Whether storing numbers in the encoding of x clamps them to these limits already: no code lies beyond them
// by more than rounding.
Cond clamped_by_encoding(Ref x, Real min, Real max = INFINITY);
// A clamp of real numbers that the encoding of its output does as well: `instead` takes its place, and no
// rule takes that encoding away. An op that it has under the clamp is made anew, so nobody else may read that
// one.
void drop_clamp(int priority, Tree clamp, Real min, Real max, Cond when, Recipe instead, uint32_t flags = 0);
// The same inside a replacement: what the tree makes has an encoding that stands for a clamp.
Tree clamped_in_encoding(Real min, Real max, Recipe);
// x can take the place of y as it is: both have one type, and one encoding within those bounds.
Cond can_stand_for(Ref x, Ref y);
bool can_stand_for(OutputDef const& x, OutputDef const& y);

// As SAME_ENCODING, but a NaN is equal to itself: a rule that hands an encoding on is done then.
bool same_encoding(OutputDef const&, OutputDef const&);
// Whether an op can as well make another encoding than it does.
bool op_not_in_special_output_list(OpDef const&);
// Ops with constants that were made for one output encoding: a "Requantize" behind them makes another. A
// family enters its ops, by name, beside the rules that make the constants.
void fixed_encoding(std::initializer_list<std::string_view> ops);
// For an op that copies the codes of its first operand, whatever they mean: a "Requantize" behind it makes
// any other encoding of the output.
void requantize_behind(Tree const& op);
// A node that computes the same as x, with the step size and zero offset of `like`: x made anew, or a
// "Requantize" behind it where that would change more than the encoding, or others read x as it is. All who
// ask get the same node.
OpRef requantized(Replacement&, OpRef x, OutputDef const& like);

// An op that only moves codes, but whose output is encoded otherwise than its first input: the producer of
// that input makes the encoding of the output instead.
//
//   rule(2011, OpV("Reshape"), producer_requant_differs("*"), fold_requant_into_producer);
Cond producer_requant_differs(Ref x);
OpRef fold_requant_into_producer(Replacement&, OpDef const&);

}  // namespace rules
