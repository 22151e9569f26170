/*
 * Describes the shapes that a rule's replacement needs, such as where a piece of a split begins,
 * how much input it reads, and what padding or a rearrangement makes of an extent. Little is
 * computed when these functions run: they put together closures and expressions, which are
 * evaluated against the matched node later. A result either copies an operand's shape and
 * exchanges some extents, through resized, or is made from four extents with gen_Shape.
 */
#include "include/rule_shapes.h"

namespace rules {

// The closure holds its own copy of the extents, because callers pass a braced list that is gone
// before the tree is built. Axes that are not listed keep the extent of x.
Tree resized(Ref x, std::vector<Extent> const& extents) {
  return [=](Replacement& r, OpDef const& as) {
    QuickShape shape = QuickShape::of(r.outdef(x(r)));
    for (auto const& [axis, size] : extents) shape.dims.at(axis) = size(r);
    return r.gen_Shape(as, shape);
  };
}

// Adds axis by axis, as for a piece cut out of a piece: {0, 8, 0, 0} and {0, 4, 0, 0} give {0, 12,
// 0, 0}. The rank comes from a, so b needs at least as many axes.
Tree split_merge_start(Ref a, Ref b) {
  auto const sum = [](Replacement& r, OpDef const&, OpRef first, OpRef second) {
    QuickShape shape = QuickShape::of(r.outdef(first));
    for (uint32_t d = 0; d < shape.rank; ++d) shape.dims[d] += r.outdef(second).max_sizes[d];
    return shape;
  };
  return CALL(sum, a, b);
}
Tree shape_add_on_axis(Ref a, Ref b, int axis) { return resized(a, {{axis, DIM(a, axis) + DIM(b, axis)}}); }

// An element of a constant that must be there.
static Real element(Ref x, int row, int i) {
  // The row comes first in this helper, but second in known_element.
  return [=](Context c) { return float(c.known_element(x(c), i, row)); };
}
static Int whole(Ref x, int row, int i) { return INT(element(x, row, i)); }

// ---- Windows

// What "same" padding adds to an extent, in front and behind together.
static Size same_padding(Size extent, Size window, Size stride) {
  return [=](Context c) {
    // An extent of 10 with window 3 and stride 2 has 5 pieces, which span 4 * 2 + 3 = 11, so 1 is
    // added. With extent 8 and window 1 the difference is -1; hence the signed type and the lower
    // bound. A stride of 0 must not get to the division.
    int64_t const n = extent(c), step = stride(c), pieces = step == 0 ? 0 : (n + step - 1) / step;
    return uint32_t(std::max<int64_t>((pieces - 1) * step + window(c) - n, 0));
  };
}
static Tree same_padded_size(Ref in, Size height, Size width, Ref stride) {
  Size const h = DIM(in, 1), w = DIM(in, 2);
  return resized(in, {{1, h + same_padding(h, height, DIM(stride, 1))},
                      {2, w + same_padding(w, width, DIM(stride, 2))}});
}
static Tree same_before(Ref in, Size height, Size width, Ref stride) {
  return gen_Shape(0, same_padding(DIM(in, 1), height, DIM(stride, 1)) / 2,
                   same_padding(DIM(in, 2), width, DIM(stride, 2)) / 2, 0);
}
Tree conv_same_padded_size(Ref in, Ref filter, Ref stride) {
  return same_padded_size(in, DIM(filter, 0), DIM(filter, 1), stride);
}
Tree conv_same_before(Ref in, Ref filter, Ref stride) {
  return same_before(in, DIM(filter, 0), DIM(filter, 1), stride);
}
// A window is laid out like the image, with its height at axis 1; a filter has it at axis 0.
Tree pool_same_padded_size(Ref in, Ref window, Ref stride) {
  return same_padded_size(in, DIM(window, 1), DIM(window, 2), stride);
}
Tree pool_same_before(Ref in, Ref window, Ref stride) {
  return same_before(in, DIM(window, 1), DIM(window, 2), stride);
}

// To make 4 rows with stride 2 and height 3, a piece reads 3 * 2 + 3 = 9. Neighbouring pieces
// overlap where the height exceeds the stride.
static Tree window_rows(Tag split, Ref in, Size height, Ref stride) {
  return resized(in, {{1, (SIZE(split) - 1) * DIM(stride, 1) + height}});
}
Tree conv_split_start_valid(Tag split, Ref, Ref, Ref stride) {
  return gen_Shape(0, START(split) * DIM(stride, 1), 0, 0);
}
Tree conv_split_size_valid(Tag split, Ref in, Ref filter, Ref stride) {
  return window_rows(split, in, DIM(filter, 0), stride);
}
Tree conv_split_size_valid_dil(Tag split, Ref in, Ref filter, Ref stride, Ref dilation) {
  // Dilation spreads the filter's rows: 3 of them at dilation 2 span 2 * 2 + 1 = 5.
  return window_rows(split, in, (DIM(filter, 0) - 1) * whole(dilation, 0, 0) + 1, stride);
}
Tree pool_split_start_valid(Tag split, Ref in, Ref window, Ref stride) {
  return conv_split_start_valid(split, in, window, stride);
}
// The last windows may reach beyond the image. What a piece reads ends with it: there is nothing else to
// read.
Tree pool_split_size_valid(Tag split, Ref in, Ref window, Ref stride) {
  Size const reach = (SIZE(split) - 1) * DIM(stride, 1) + DIM(window, 1);
  Size const first = START(split) * DIM(stride, 1), rows = DIM(in, 1);
  // With 10 rows, stride 2 and window 3, a piece of 2 rows from row 4 begins at 8 and would reach
  // over 5, but gets the 2 that are left. The difference is no extent once first lies beyond the
  // image, so it is used only inside.
  return resized(in, {{1, IF(first < rows, MIN(reach, rows - first), reach)}});
}

Tree simpledim_split_start(Tag split, Ref x, Int axis) {
  auto const start = [](Replacement& r, OpDef const&, Split_Context piece, OpRef whole, int along) {
    QuickShape shape = {QuickShape::of(r.outdef(whole)).rank};
    shape.dims.at(along) = piece.start;
    return shape;
  };
  return SPLIT_CALL(start, split, x, axis);
}
Tree simpledim_split_size(Tag split, Ref x, Int axis) {
  auto const size = [](Replacement& r, OpDef const&, Split_Context piece, OpRef whole, int along) {
    QuickShape shape = QuickShape::of(r.outdef(whole));
    shape.dims.at(along) = piece.size;
    return shape;
  };
  return SPLIT_CALL(size, split, x, axis);
}
static Int axis_of(Tag split) {
  return [=](Context c) { return c.split(split).dim; };
}
Tree simple_split_start(Tag split, Ref x) { return simpledim_split_start(split, x, axis_of(split)); }
Tree simple_split_size(Tag split, Ref x) { return simpledim_split_size(split, x, axis_of(split)); }

// ---- Pads

// The pair in a row of a constant, together.
static Int pair_sum(Ref x, int row) { return INT(element(x, row, 0) + element(x, row, 1)); }

// These pads have one row for height and one for width, so row 0 belongs to axis 1. In
// shape_after_pad each of the four axes has its own row.
Tree pad_total_for_tka(Ref in, Ref pads) {
  auto const both = [&](int row) { return UINT(element(pads, row, 0)) + UINT(element(pads, row, 1)); };
  return resized(in, {{1, DIM(in, 1) + both(0)}, {2, DIM(in, 2) + both(1)}});
}
Tree pad_before_for_tka(Ref, Ref pads) {
  return gen_Shape(0, UINT(element(pads, 0, 0)), UINT(element(pads, 1, 0)), 0);
}
Tree shape_after_pad(Ref in, Ref paddings) {
  auto const padded = [&](int axis) { return DIM(in, axis) + pair_sum(paddings, axis); };
  return gen_Shape(padded(0), padded(1), padded(2), padded(3));
}
Tree before_pad_shape(Ref paddings) {
  auto const before = [&](int axis) { return whole(paddings, axis, 0); };
  return gen_Shape(before(0), before(1), before(2), before(3));
}

// Rows {1, 2} and {3, 4} become {0, 0, 1, 2, 3, 4, 0, 0}: a pair for each axis, with nothing added
// on axes 0 and 3.
Tree explicit_pad_for_tka(Ref, Ref pads) {
  auto const constant = [](Replacement& r, OpDef const& as, int top, int bottom, int left, int right) {
    return r.graph.gen_Const_int32_vec(as, std::array{0, 0, top, bottom, left, right, 0, 0});
  };
  return CALL(constant, whole(pads, 0, 0), whole(pads, 0, 1), whole(pads, 1, 0), whole(pads, 1, 1));
}
Tree hw_pad_before_shape(Ref pads) { return gen_Shape(0, whole(pads, 0, 0), whole(pads, 1, 0), 0); }
Tree hw_pad_after_shape(Ref pads, Ref like) {
  return resized(like, {{0, 0}, {1, whole(pads, 0, 1)}, {2, whole(pads, 1, 1)}, {3, 0}});
}

Cond any_pad_positive(Ref pads) {
  return [=](Context c) {
    // An element that is not known counts as 0, so the condition is merely false where element()
    // would insist on a value.
    auto const positive = [&](int row, int i) { return c.const_element(pads(c), i, row).value_or(0) >= 1; };
    return positive(0, 0) || positive(0, 1) || positive(1, 0) || positive(1, 1);
  };
}

// ---- Rearrangements

Tree reshape_hw_to_4d(Ref hw) { return gen_Shape(1, UINT(element(hw, 0, 0)), UINT(element(hw, 0, 1)), 1); }

// Axis i of the result takes the extent of the input axis that order names: {1, 8, 16, 32} with
// order {0, 3, 1, 2} becomes {1, 32, 8, 16}.
Tree shape_after_transpose(Ref in, Ref order) {
  auto const extent = [&](int i) -> Size {
    return [in, axis = UINT(element(order, 0, i))](Context c) {
      auto const& extents = c.outdef(in(c)).max_sizes;
      return axis(c) < extents.size() ? extents[axis(c)] : throw std::range_error("no such axis");
    };
  };
  return gen_Shape(extent(0), extent(1), extent(2), extent(3));
}

// Moves blocks into the batch: {1, 8, 8, 3} with a block of 2 by 2 becomes {4, 4, 4, 3}. The block
// has to divide height and width for the number of elements to stay the same.
static Tree in_batches(Ref in, Size height, Size width, Ref block) {
  Size const rows = whole(block, 0, 0), columns = whole(block, 0, 1);
  return gen_Shape(DIM(in, 0) * rows * columns, height / rows, width / columns, DIM(in, 3));
}
Tree shape_after_spaceToBatch(Ref in, Ref block) { return in_batches(in, DIM(in, 1), DIM(in, 2), block); }
Tree shape_after_spaceToBatch_w_pad(Ref in, Ref block, Ref pads) {
  return in_batches(in, DIM(in, 1) + pair_sum(pads, 0), DIM(in, 2) + pair_sum(pads, 1), block);
}
Tree shape_after_depthToSpace(Ref in, Ref block) {
  Size const rows = whole(block, 0, 0), columns = whole(block, 0, 1);
  return gen_Shape(DIM(in, 0), DIM(in, 1) * rows, DIM(in, 2) * columns, DIM(in, 3) / (rows * columns));
}

Cond has_single_consumer(Ref x) {
  return [=](Context c) { return c.graph.num_consumers_of(x(c)) == 1; };
}

}  // namespace rules
