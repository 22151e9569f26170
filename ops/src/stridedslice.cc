// Every so manieth element of a box, forwards or backwards. Clients give ranges and masks, which the rules
// resolve; whatever needs no stride becomes an ordinary slice.
#include <numeric>

#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/flat_operands.h"

// The extents of the output tell how many elements there are.
template <class T>
int stridedslice_impl(T& out, T const& in, cls::Int32 const& begin, cls::Int32 const&,
                      cls::Int32 const& stride) {
  coords const size = view_of(out).size, room = view_of(in).size;
  if (empty(view_of(out))) return 0;
  std::array<int32_t, 4> first, step;
  if (!record(begin, first) || !record(stride, step)) return status::refused;
  coords start, every;
  for (int i = 0; i < 4; ++i) {
    int64_t const last = first[i] + int64_t(size[i] - 1) * step[i];
    if (std::min<int64_t>(first[i], last) < 0 || std::max<int64_t>(first[i], last) >= room[i]) {
      log_line(
          "tarsine/ops/src/stridedslice:198:Unexpected copy out of bound, check out size for strided slice");
      return status::refused;
    }
    start[i] = uint32_t(first[i]);
    every[i] = uint32_t(step[i]);
  }
  return assign_repeated(out, part(in, start, size, every));
}

void stridedslice_ops() {
  using namespace cls;
  each_class<PlainFloat16_TCM, PlainFloat16, QuantUint8_TCM, QuantUint8, QuantUint16_TCM, QuantUint16,
             PlainFloat_TCM, PlainFloat, Int32_TCM, Int32>(
      []<class T>() { op<stridedslice_impl<T>>("StridedSlice", SNAIL, uses_zel); });
  op<stridedslice_impl<Tensor>>("StridedSlice");
}

namespace rules {

namespace {

// ---- Ranges

struct Range {
  int32_t begin, end, stride;

  // An empty one still has its first element.
  uint32_t count() const {
    int64_t const length = stride > 0 ? int64_t(end) - begin : int64_t(begin) - end,
                  step = std::abs(int64_t(stride));
    return length <= 0 ? 1 : uint32_t((length + step - 1) / step);
  }
};
using Ranges = std::array<Range, 4>;

// What a client says of one axis.
struct Wanted {
  Range range = {0, 1, 1};
  bool from_start = false, to_end = false, one_element = false;
};

// Negative indices count from the end, and a range ends with the axis. Throws std::range_error where nothing
// is left of it.
Range resolved(Wanted const& w, int32_t size) {
  auto [begin, end, stride] = w.range;
  if (w.from_start) begin = stride < 0 ? size - 1 : 0;
  if (begin < 0) begin = std::max(begin + size, 0);
  if (w.one_element) {
    end = begin + 1;
    stride = 1;
  } else if (w.to_end) {
    end = stride < 0 ? -1 : size;
  } else if (end < 0) {
    // Backwards, -1 would leave nothing: it stands for the place in front of the first element.
    bool const through_first = stride < 0 && end == -1 && begin < size;
    end = through_first ? -1 : std::max(end + size, -1);
  }
  if (stride < 0) begin = std::min(begin, size - 1);
  end = std::min(end, size);
  if (stride == 0 || begin < 0 || begin >= size) throw std::range_error("a strided slice begins nowhere");
  return {begin, end, stride};
}

OpRef strided_slice(Replacement& r, OpDef const& as, OpRef in, Ranges const& ranges) {
  auto const constant = [&](int32_t Range::*number) {
    std::array<int32_t, 4> of_axes;
    for (int i = 0; i < 4; ++i) of_axes[i] = ranges[i].*number;
    return r.graph.gen_Const_int32_vec(as, of_axes);
  };
  return r.gen_node("StridedSlice",
                    {in, constant(&Range::begin), constant(&Range::end), constant(&Range::stride)}, as);
}

// The same in the shape that the client has declared.
OpRef wanted_slice(Replacement& r, OpDef const& as, OpRef in, std::array<Wanted, 4> const& wanted) {
  Ranges ranges;
  QuickShape size = {4};
  for (int i = 0; i < 4; ++i) {
    uint32_t const extent = r.outdef(in).max_sizes[i];
    if (extent > INT32_MAX) throw std::range_error("a strided slice of too long an axis");
    ranges[i] = resolved(wanted[i], int32_t(extent));
    size.dims[i] = ranges[i].count();
  }
  auto const elements = [](std::span<uint32_t const> dims) {
    return std::accumulate(dims.begin(), dims.end(), uint64_t(1), std::multiplies());
  };
  uint64_t const left = elements(std::span(size.dims).first(4)), wanted_elements = elements(as.output.dims());
  if (left != wanted_elements)
    throw std::range_error("the ranges leave " + std::to_string(left) + " elements, the output has " +
                           std::to_string(wanted_elements));
  OpDef const counted = r.immed_modifier(r.gen_Shape(as, size), as, Replacement::like_shape);
  return r.gen_node("Reshape", {strided_slice(r, counted, in, ranges)}, as);
}

// A client's tensor of fewer axes has the last ones, and so do its ranges {begin, end, stride}, a row each,
// and its masks.
OpRef slice_of_rows(Replacement& r, OpDef const& as, OpRef in, OpRef rows, int32_t from_start, int32_t to_end,
                    int32_t one_element) {
  int const n = int(r.outdef(rows).max_sizes[2]);
  if (n > 4) throw std::range_error("a strided slice has too many axes");
  std::array<Wanted, 4> wanted;
  for (int i = 0; i < n; ++i) {
    auto const has = [i](int32_t mask) { return (mask >> i & 1) != 0; };
    wanted[4 - n + i] = {{r.known_int(rows, 0, i), r.known_int(rows, 1, i), r.known_int(rows, 2, i)},
                         has(from_start),
                         has(to_end),
                         has(one_element)};
  }
  return wanted_slice(r, as, in, wanted);
}

void lower_front_end() {
  Int const from_start = CONST_INT("BeginMask", 0), to_end = CONST_INT("EndMask", 0),
            one_element = CONST_INT("ShrinkAxes", 0);
  auto const slice = [](auto... masks) { return CALL(slice_of_rows, "In", "Ranges", masks...); };
  rule(1000, Op("TKA_Crop", "In", "Ranges"), ALWAYS, slice(0, 0, 0));
  rule(1000, Op("TKA_StridedSlice", "In", "Ranges"), ALWAYS, slice(0, 0, 0));
  rule(1000, Op("TKA_StridedSlice", "In", "Ranges", "ShrinkAxes"), ALWAYS, slice(0, 0, one_element));
  Trees const masks = list("BeginMask", "EndMask", "ShrinkAxes");
  rule(1000, Op("TKA_StridedSlice", "In", "Ranges", masks), ALWAYS, slice(from_start, to_end, one_element));

  // New axes come only beside whole ones.
  Tree const with_new_axes = Op("TKA_StridedSlice", "In", "Ranges", masks, "NewAxes");
  Int const new_axes = CONST_INT("NewAxes", 0);
  Cond const whole_or_new = [=, ranges = Ref("Ranges")](Context c) {
    OpRef const rows = ranges(c);
    uint32_t const n = c.outdef(rows).max_sizes[2];
    if (n > 30) return false;  // a mask has no more bits
    bool steps = false;
    for (uint32_t i = 0; i < n; ++i)
      steps |= !(new_axes(c) >> i & 1) && c.const_element(rows, 2, int(i)) != 1.0;
    return !steps && from_start(c) == to_end(c) && (from_start(c) | new_axes(c)) == (1 << n) - 1;
  };
  rule(1000, with_new_axes, whole_or_new, Op("Reshape", "In"));
  rule(1000, with_new_axes, new_axes == 0, slice(from_start, to_end, one_element));
  rule(0, Op("TKA_Relu", with_new_axes), ALWAYS,
       Op("TKA_StridedSlice", shaped("In", Op("TKA_Relu", "In")), "Ranges", masks, "NewAxes"));
}

// ---- Fewer and simpler slices

// The elements of a constant as extents.
Tree as_shape(Ref x) { return gen_Shape(CONST_INT(x, 0), CONST_INT(x, 1), CONST_INT(x, 2), CONST_INT(x, 3)); }

Tree strided() { return Op("StridedSlice", "In", "Begin", "End", "Stride"); }

Cond has_stride(std::array<int, 4> const& wanted) {
  return on_every_axis([&](int i) { return CONST_INT("Stride", i) == wanted[i]; });
}
Cond starts_anywhere() {
  return on_every_axis([](int i) { return CONST_INT("Begin", i) >= 0; });
}

// Every element of a slice of a slice is an element of the input. A step beyond 32 bits has only a first one.
OpRef merged(Replacement& r, OpDef const& as, OpRef in, OpRef begin, OpRef stride, OpRef begin2,
             OpRef stride2) {
  Ranges ranges;
  for (int i = 0; i < 4; ++i) {
    auto const clamped = [](int64_t x) { return kernels::saturate<int32_t>(x); };
    int64_t const inner = r.known_int(stride, i), count = as.output.max_sizes[i];
    int32_t const first = clamped(r.known_int(begin, i) + r.known_int(begin2, i) * inner);
    int32_t const step = clamped(r.known_int(stride2, i) * inner);
    ranges[i] = {first, clamped(first + count * step), step};
  }
  return strided_slice(r, as, in, ranges);
}

void simplify() {
  Tree const slice = strided();
  auto const same = [](int axis) { return DIM("In", axis) == DIM("*", axis); };
  Cond const every_element = has_stride({1, 1, 1, 1});
  rule(1001, Op("StridedSlice", slice, "Begin2", "End2", "Stride2"), ALWAYS,
       CALL(merged, "In", "Begin", "Stride", "Begin2", "Stride2"));
  // Every second row and column, up to the last: pooling finds them in croutons.
  auto const rest = [](int axis) { return DIM("In", axis) - CONST_INT("Begin", axis); };
  auto const to_the_end = [&](int axis) { return DIM("*", axis) == (rest(axis) + 1) / 2; };
  Tree const box = gen_Shape(DIM("In", 0), rest(1), rest(2), DIM("In", 3));
  Tree const begins = Op("AlignedSlice", "In", gen_Shape(0, CONST_INT("Begin", 1), CONST_INT("Begin", 2), 0));
  Cond const from_first = CONST_INT("Begin", 1) == 0 && CONST_INT("Begin", 2) == 0;
  rule(1002, slice,
       has_stride({1, 2, 2, 1}) && same(0) && same(3) && to_the_end(1) && to_the_end(2) &&
           DTYPE("In") == DTYPE("*") && has_type("*", {QUint8, QUInt16}),
       Op("MaxPool_valid", SELECT(from_first, "In", typed("In", shaped(box, begins))), gen_Shape(1, 1, 1, 1),
          gen_Shape(1, 2, 2, 1)));
  rule(1002, slice, same_shape("In", "*") && every_element && starts_anywhere(), "In");

  // In pieces, along an axis that is kept whole.
  auto const cut = [&](int priority, int axis, Size size, Cond when = ALWAYS) {
    auto const vector = [axis](char const* x, Int along) {
      auto const at = [&](int i) { return i == axis ? along : CONST_INT(x, i); };
      return gen_ConstMat_i32(1, {at(0), at(1), at(2), at(3)});
    };
    split(priority, slice, axis, size,
          {"In", Cut("Begin", vector("Begin", 0)), Cut("End", vector("End", SIZE("I")))},
          same(axis) && CONST_INT("Stride", axis) == 1 && when);
  };
  cut(1003, 0, 1);
  cut(1004, 1, TILE_HEIGHT);
  cut(1005, 2, 256, DIM("In", 3) < 32);
  cut(1006, 3, 256);

  // An ordinary slice; where it begins within a block, with a block of its own.
  Cond const at_block = Size(CONST_INT("Begin", 1)) % TILE_HEIGHT == 0 &&
                        Size(CONST_INT("Begin", 2)) % (8 / ELEMENTSIZE("*")) == 0;
  rule(1007, slice, every_element && at_block, Op("Slice_shape", "In", as_shape("Begin"), gen_ShapeOf("*")));
  rule(1007, slice, every_element && !at_block,
       Op("AlignedSlice", shaped("In", Op("Requantize", "In")), as_shape("Begin")));
}

// Columns and channels that are left out are easier to skip in flat tensors.
void flat_and_in_vtcm() {
  Tree const slice = strided();
  Trees const ranges = list("Begin", "End", "Stride");
  fixed_encoding({"StridedSlice"});
  requantize_behind(slice);
  reads_flat(4000, slice, {"In"}, !has_type("In", {Int32, QInt32, QInt16}));

  Cond const halves = DTYPE("In") == Float16 && DTYPE("*") == Float16;
  VtcmForm const form = {.op = slice, .data = {"In"}, .operands = flats};
  rule(4010, slice, halves && works(form),
       Op(flats.out_of, Op("StridedSlice.tmp", through(flats.into, "In"), ranges)));
  rule(4011, Op("StridedSlice.tmp", "In", ranges), ALWAYS, slice);
  push_out(4020, form);
}

}  // namespace

void stridedslice_rules() {
  lower_front_end();
  simplify();
  flat_and_in_vtcm();
  rule(2000, Op("Slice", "In", "Begin", "Size"), ALWAYS,
       Op("Slice_shape", "In", as_shape("Begin"), as_shape("Size")));
}

}  // namespace rules
