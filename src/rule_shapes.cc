/*
 * Supplies the computed parts of rewrite rules: shapes for padding, windows and splits, and
 * conditions and replacements that deal with encodings. The functions mostly return closures or
 * trees of them, so extents and constants are read when a rule is tried or applied, not when it is
 * written. The window functions all reduce to same_padding and window_rows. For requantizing,
 * producer_requant_differs guards what fold_requant_into_producer then rewrites through
 * requantized.
 */
#include "include/rule_shapes.h"

#include <set>

using pelk::string_tag_t;

namespace rules {

Tree resized(Ref x, std::vector<Extent> const& extents) {
  return [=](Replacement& r, OpDef const& as) {
    OutputDef const& d = r.outdef(x(r));
    // Starts from all extents of x and overwrites the listed ones. An axis at or past the rank is
    // set but cut off again by first(); one past 7 makes at() throw.
    std::array<uint32_t, 8> dims = d.max_sizes;
    for (auto const& [axis, size] : extents) dims.at(axis) = size(r);
    return r.gen_Shape(as, std::span(dims).first(std::min(d.rank, 8u)));
  };
}

// ---- Windows

// What "same" padding adds to an extent, in front and behind together.
static Size same_padding(Size extent, Size window, Size stride) {
  return [=](Context c) {
    // Signed 64-bit arithmetic lets the sum go below zero before max() clamps it. Extent 224,
    // stride 2 and window 3 give 112 pieces and 111 * 2 + 3 - 224 = 1; extent 10, stride 4 and
    // window 1 give -1, hence 0. A stride of 0 must not reach the division.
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
  // Half the total, rounded down, goes in front: of 3, 1 is in front and 2 behind.
  return gen_Shape(0, same_padding(DIM(in, 1), height, DIM(stride, 1)) / 2,
                   same_padding(DIM(in, 2), width, DIM(stride, 2)) / 2, 0);
}
Tree conv_same_padded_size(Ref in, Ref filter, Ref stride) {
  // A filter has its height and width on axes 0 and 1, while a pooling window has them on axes 1
  // and 2; mixing up the two families would read the wrong extents.
  return same_padded_size(in, DIM(filter, 0), DIM(filter, 1), stride);
}
Tree conv_same_before(Ref in, Ref filter, Ref stride) {
  return same_before(in, DIM(filter, 0), DIM(filter, 1), stride);
}
Tree pool_same_padded_size(Ref in, Ref window, Ref stride) {
  return same_padded_size(in, DIM(window, 1), DIM(window, 2), stride);
}
Tree pool_same_before(Ref in, Ref window, Ref stride) {
  return same_before(in, DIM(window, 1), DIM(window, 2), stride);
}

static Tree window_rows(Tag split, Ref in, Size height, Ref stride) {
  // The input rows that a piece of the output needs: 4 output rows with stride 2 and height 3 take
  // 3 * 2 + 3 = 9. Neighbouring pieces overlap where the height exceeds the stride.
  return resized(in, {{1, (SIZE(split) - 1) * DIM(stride, 1) + height}});
}
Tree conv_split_start_valid(Tag split, Ref stride) {
  return gen_Shape(0, START(split) * DIM(stride, 1), 0, 0);
}
Tree conv_split_size_valid(Tag split, Ref in, Ref filter, Ref stride) {
  return window_rows(split, in, DIM(filter, 0), stride);
}
Tree conv_split_size_valid_dil(Tag split, Ref in, Ref filter, Ref stride, Ref dilation) {
  // Dilation spreads the filter rows apart: 3 rows with dilation 2 cover (3 - 1) * 2 + 1 = 5.
  return window_rows(split, in, (DIM(filter, 0) - 1) * CONST_INT(dilation, 0) + 1, stride);
}
Tree pool_split_size_valid(Tag split, Ref in, Ref window, Ref stride) {
  return window_rows(split, in, DIM(window, 1), stride);
}

// ---- Pads

// An element of a constant that must be there.
static Real element(Ref x, int row, int i) {
  return [=](Context c) {
    // const_element takes the position within the row first, then the row. A missing value throws,
    // so rules using this need a constant operand that is large enough.
    std::optional<double> const value = c.const_element(x(c), i, row);
    return value ? float(*value) : throw std::range_error("operand is no constant of this size");
  };
}
static Int whole(Ref x, int row, int i) { return INT(element(x, row, i)); }

Tree pad_total_for_tka(Ref in, Ref pads) {
  auto const both = [&](int row) { return UINT(element(pads, row, 0)) + UINT(element(pads, row, 1)); };
  return resized(in, {{1, DIM(in, 1) + both(0)}, {2, DIM(in, 2) + both(1)}});
}
Tree pad_before_for_tka(Ref pads) {
  return gen_Shape(0, UINT(element(pads, 0, 0)), UINT(element(pads, 1, 0)), 0);
}
Tree shape_after_pad(Ref in, Ref paddings) {
  // Paddings have one row for each axis, holding before and after: 1x8x8x16 with rows (0,0),
  // (1,2), (3,3), (0,0) becomes 1x11x14x16. The hw functions instead have row 0 for height and row
  // 1 for width.
  auto const padded = [&](int axis) {
    return DIM(in, axis) + INT(element(paddings, axis, 0) + element(paddings, axis, 1));
  };
  return gen_Shape(padded(0), padded(1), padded(2), padded(3));
}
Tree before_pad_shape(Ref paddings) {
  auto const before = [&](int axis) { return whole(paddings, axis, 0); };
  return gen_Shape(before(0), before(1), before(2), before(3));
}
Tree hw_pad_before_shape(Ref pads) { return gen_Shape(0, whole(pads, 0, 0), whole(pads, 1, 0), 0); }
Tree hw_pad_after_shape(Ref pads) { return gen_Shape(0, whole(pads, 0, 1), whole(pads, 1, 1), 0); }

Cond any_pad_positive(Ref pads) {
  return [=](Context c) {
    OpRef const x = pads(c);
    // Unlike element(), a value that can't be read counts as 0 here, so an operand that is no
    // constant gives false rather than an exception.
    for (auto const& [row, i] : {std::pair(0, 0), {0, 1}, {1, 0}, {1, 1}})
      if (c.const_element(x, i, row).value_or(0) >= 1) return true;
    return false;
  };
}

Tree reshape_hw_to_4d(Ref hw) { return gen_Shape(1, UINT(element(hw, 0, 0)), UINT(element(hw, 0, 1)), 1); }
Tree split_merge_start(Ref a, Ref b) {
  // Adds two shapes axis by axis: 0,8,0,0 and 0,4,0,0 give 0,12,0,0. The rank is that of a.
  auto const sum = [&](int axis) { return Extent{axis, DIM(a, axis) + DIM(b, axis)}; };
  return resized(a, {sum(0), sum(1), sum(2), sum(3)});
}

Cond has_single_consumer(Ref x) {
  return [=](Context c) { return c.graph.num_consumers_of(x(c)) == 1; };
}

// ---- Encodings

Cond has_codes(Ref x) {
  return [=](Context c) { return is_quantized(c.outdef(x(c)).dtype); };
}

static bool of_codes(OutputDef const& d) { return d.dtype == QUint8 || d.dtype == QUInt16; }

// A NaN is equal to itself here: else a rule that gives one encoding to another node would never be done.
bool same_encoding(OutputDef const& a, OutputDef const& b) {
  // The memcmp is what accepts a NaN with the same bits, since == is false for it; == in turn
  // accepts 0 and -0, whose bits differ.
  return (a.stepsize == b.stepsize || std::memcmp(&a.stepsize, &b.stepsize, 4) == 0) &&
         a.zero_offset == b.zero_offset;
}

Cond requantize_needed(Ref x) {
  return [=](Context c) {
    OpDef const& op = c.opdef(x(c));
    if (!of_codes(op.output) || op.inputs.empty()) return false;
    OutputDef const &to = op.output, &from = c.outdef(op.inputs[0]);
    if (same_encoding(from, to)) return false;
    // Small differences in stepsize don't count if the zero offsets agree. A ratio of 1.004 is
    // close enough for QUint8 but not for QUInt16. The test below is negated so that a NaN ratio
    // counts as needing the op.
    float const ratio = from.stepsize / to.stepsize, most = to.dtype == QUint8 ? 1.005f : 1.00005f,
                least = to.dtype == QUint8 ? 0.995f : 0.99995f;
    return from.zero_offset != to.zero_offset || !(ratio > least && ratio < most);
  };
}

static std::string_view without_package(string_tag_t op) {
  std::string_view const name = op.view();
  size_t const at = name.find("::");
  return at == name.npos ? name : name.substr(at + 2);
}

bool op_not_in_special_output_list(OpDef const& op) {
  static std::set<std::string_view> const special = {"TKA_Argmax",
                                                     "TKA_Argmin",
                                                     "TKA_Cast",
                                                     "TKA_ElementWiseEqual",
                                                     "TKA_ElementWiseNotEqual",
                                                     "TKA_ElementWiseGreater",
                                                     "TKA_ElementWiseGreaterEqual",
                                                     "TKA_ElementWiseLess",
                                                     "TKA_ElementWiseLessEqual",
                                                     "TKA_ResizeNearestNeighbor",
                                                     "TKA_ResizeBilinear",
                                                     "TKA_Split",
                                                     "TKA_TopK"};
  // One of these flags is enough to rule an op out. The names above are compared without their
  // package, so a listed op is ruled out in each package.
  constexpr uint16_t constant_or_output = opdef_flag_const | opdef_flag_no_fold | opdef_flag_out;
  return !(op.flags & constant_or_output) && !special.contains(without_package(op.name));
}

static std::set<string_tag_t>& ops_with_fixed_encoding() {
  // Made on first use, so it can be filled during static initialization, and never destroyed, so
  // it stays usable until the process ends.
  static auto& names = *new std::set<string_tag_t>;
  return names;
}
void fixed_encoding(std::initializer_list<std::string_view> ops) {
  for (std::string_view const op : ops) ops_with_fixed_encoding().insert(pelk::make_opname(op));
}

OpRef requantized(Replacement& r, OpRef x, OutputDef const& like) {
  OpDef const& op = r.opdef(x);
  OutputDef d = op.output;
  // Only the encoding is taken from like; type and shape stay those of x. An op with a fixed
  // encoding is kept and gets a Requantize behind it, any other is generated again with the same
  // inputs.
  d.zero_offset = like.zero_offset, d.stepsize = like.stepsize;
  OpDef const as = op.make_output_exemplar(nullptr, &d);
  if (ops_with_fixed_encoding().contains(op.name)) return r.gen_node("Requantize", {x}, as);
  return r.gen_node(op.name, op.inputs, as);
}

Cond producer_requant_differs(Ref x) {
  return [=](Context c) {
    OpDef const& op = c.opdef(x(c));
    if (!of_codes(op.output) || op.inputs.empty()) return false;
    OpDef const& in = c.opdef(op.inputs[0]);
    // The types must agree because requantized() changes only zero offset and stepsize and
    // couldn't bridge a difference in type.
    return in.output.dtype == op.output.dtype && op_not_in_special_output_list(in) &&
           !same_encoding(in.output, op.output);
  };
}

OpRef fold_requant_into_producer(Replacement& r, OpDef const& op) {
  std::vector<OpRef> inputs = op.inputs;
  // Afterwards input 0 has the encoding of op, so producer_requant_differs no longer holds and the
  // rule doesn't apply again. at() throws without inputs, a case that condition has already
  // refused.
  inputs.at(0) = requantized(r, inputs.at(0), op.output);
  return r.gen_node(op.name, inputs, op);
}

}  // namespace rules
