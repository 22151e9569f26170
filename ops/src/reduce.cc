// Sums, means, products, minima and maxima along some axes, in real numbers, and moments.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "internal_includes/reduction.h"

using namespace cls;

namespace {

constexpr uint32_t canonical_length = 5, plan_length = 6;
constexpr uint32_t not_an_axis = 16;

// Bit i stands for axis i.
uint32_t mask_of(Tensor const& axes) {
  uint32_t const length = view_of(axes).size[3];
  float const listed = length == canonical_length ? value(axes, {0, 0, 0, 4}) : float(length);
  uint32_t mask = 0;
  for (uint32_t i = 0; i < length && float(i) < listed; ++i) {
    float axis = value(axes, {0, 0, 0, i});
    if (axis < 0 && length != canonical_length) axis += 4;
    if (!(axis >= 0 && axis <= 3)) {
      log_line("tarsine/ops/src/reduce:417:Reduce axis %zu is out of range\n", size_t(i));
      return not_an_axis;
    }
    mask |= 1u << int(axis);
  }
  return mask;
}

// Adding this to a number changes nothing, not even a zero.
constexpr float nothing = -0.0f;

}  // namespace

// Each starts from a value that any first element replaces. Of minima and maxima that is a NaN, which is
// ignored beside a number; -0 is below +0.
struct Max {
  static constexpr float first = NAN;
  static auto add(auto a, float b) { return a > b || b != b ? a : a == b && !std::signbit(a) ? a : b; }
  static float done(float a, uint64_t) { return a; }
};
struct Min {
  static constexpr float first = NAN;
  static auto add(auto a, float b) { return a < b || b != b ? a : a == b && std::signbit(a) ? a : b; }
  static float done(float a, uint64_t) { return a; }
};
struct Sum {
  static constexpr float first = nothing;
  static auto add(auto a, float b) { return a + b; }
  static float done(float a, uint64_t) { return a; }
};
struct Mean : Sum {
  static float done(float a, uint64_t n) { return a / float(n); }
};
struct Prod {
  static constexpr float first = 1;
  static auto add(auto a, float b) { return a * b; }
  static float done(float a, uint64_t) { return a; }
};
struct SumSquared : Sum {
  static auto add(auto a, float b) { return a + b * b; }
};

namespace {

// As an object, which the compiler sees through, unlike a pointer.
template <class Operation>
constexpr auto adding = [](auto total, float x) { return Operation::add(total, x); };

}  // namespace

// A few floats are added up as floats. Of many, and of codes, that would lose some.
template <class Operation, class T> int reduce_impl(T& out, T const& in, Tensor const& axes) {
  uint32_t const mask = mask_of(axes);
  if (mask == not_an_axis) return status::refused;
  if (view_of(out).size != kernels::reduced(view_of(in).size, mask)) return status::error;
  constexpr uint64_t few = 4096;
  bool const as_floats = std::is_same_v<T, PlainFloat> && !empty(view_of(out)) &&
                         elements(view_of(in).size) / elements(view_of(out).size) <= few;
  auto const from = [&](auto first) { reduce(out, in, first, adding<Operation>, Operation::done); };
  as_floats ? from(Operation::first) : from(double(Operation::first));
  return 0;
}

int reduce_sum_inner_impl(PlainFloat& out, PlainFloat const& in, Int32 const&) {
  if (!is_reduction(view_of(out), view_of(in))) return status::error;
  reduce(out, in, 0.0f, adding<Sum>, Sum::done);
  return 0;
}
// A reserved name, which sums nothing.
int reduce_sum_impl(PlainFloat& out, PlainFloat const&, Int32 const&) {
  clear(out);
  return 0;
}

int moments_inner_impl(PlainFloat& mean, PlainFloat& variance, PlainFloat const& in, Int32 const&) {
  if (!is_reduction(view_of(mean), view_of(in)) || view_of(variance).size != view_of(mean).size)
    return status::error;
  reduce(mean, in, 0.0, adding<Mean>, Mean::done);
  reduce(variance, in, 0.0, adding<SumSquared>, Mean::done);
  return pointwise(
      variance, [](float squares, float m) { return squares - m * m; }, variance, mean);
}

// The extents of the input as those of a tensor with five axes, of which the second and the fourth are
// reduced; at last the mask.
int plan_reduction(Int32& out, Shape4 const& shape, Int32 const& axes) {
  if (!contains(out, {}, {1, 1, 1, plan_length})) return status::error;
  uint32_t const mask = mask_of(axes);
  float plan[plan_length] = {1, 1, 1, 1, 1, float(mask)};
  if (mask == not_an_axis) log_line("tarsine/ops/src/reduce:202:Unsupported reduction??");
  if (mask != 0 && mask != not_an_axis)
    for (int axis = 3, level = 4; axis >= 0; --axis) {
      while (level % 2 != int(mask >> axis & 1)) --level;
      plan[level] *= float(shape.dim(axis));
    }
  write_channels(out, {}, plan_length, plan);
  return 0;
}

void reduce_ops() {
  auto const rows = []<class Operation>(char const* name) {
    op<reduce_impl<Operation, Tensor>>(name);
    op<reduce_impl<Operation, PlainFloat>>(name, SNAIL);
  };
  rows.operator()<Max>("Max");
  rows.operator()<Min>("Min");
  rows.operator()<Sum>("Sum");
  rows.operator()<Mean>("Mean");
  rows.operator()<Prod>("Prod");
  rows.operator()<SumSquared>("SumSquared");
  op<reduce_sum_impl>("reduce_sum");
  op<reduce_sum_inner_impl>("reduce_sum_inner");
  op<plan_reduction>("plan_reduction");
  op<moments_inner_impl>("Moments_inner");
}

namespace rules {

namespace {

// Each once, in the order in which they are listed.
std::vector<int32_t> axes_in(Context c, OpRef list) {
  int const length = int(c.outdef(list).max_sizes[3]);
  int const listed = length == int(canonical_length) ? c.getconst_int(list, 4) : std::max(length, 1);
  std::vector<int32_t> axes;
  for (int i = 0; i < listed; ++i) {
    std::optional<double> const given = c.const_element(list, i);
    if (!given && length == 0) break;  // a list without elements
    if (!given) throw std::range_error("axes of a reduction are no constant");
    if (!(*given >= -4 && *given <= 3)) {
      log_line(
          "tarsine/ops/src/reduce:219:Axis value %d is output of range. Must be in the range -4 < axis < 4\n",
          kernels::to_int(float(*given)));
      continue;
    }
    int32_t const axis = int32_t(*given) + (*given < 0 ? 4 : 0);
    if (std::ranges::find(axes, axis) == axes.end()) axes.push_back(axis);
  }
  return axes;
}

OpRef canonical_axes(Replacement& r, OpDef const& as, OpRef axes) {
  std::vector<int32_t> list = axes_in(r, axes);
  int32_t const n = int32_t(list.size());
  list.resize(canonical_length);
  list.back() = n;
  return r.graph.gen_Const_int32_vec(as, list);
}
QuickShape keepdims_shape(Replacement& r, OpDef const&, OpRef in, OpRef axes) {
  QuickShape shape = QuickShape::of(r.outdef(in));
  for (int32_t const axis : axes_in(r, axes)) shape.dims[size_t(axis)] = 1;
  return shape;
}

// A reduction that does not keep the axes is one that does, in another shape.
void client_op(char const* client, char const* name) {
  Tree const named = Op(client, "in", "axes", "keepdims"), made = Op(name, "in", "axes");
  rule(1000, named, CONST_INT("keepdims", 0) == 1, made);
  rule(1000, named, CONST_INT("keepdims", 0) == 0,
       Op("Reshape", shaped(reduce_keepdims_shape("in", "axes"), made)));
}

void read_axes(std::string const& name) {
  rule(2000, Op(name, "in", "axes"), ALWAYS, Op(name + ".tmp", "in", canonical_reduce_axes("axes")));
  rule(2001, Op(name + ".tmp", "in", "axes"), ALWAYS, Op(name, "in", "axes"));
}

}  // namespace

Tree canonical_reduce_axes(Ref axes) { return CALL(canonical_axes, axes); }
Tree reduce_keepdims_shape(Ref in, Ref axes) { return CALL(keepdims_shape, in, axes); }
Cond is_reduced(Ref axes, int axis) {
  return PRED([=](Context c, OpRef list) { return std::ranges::count(axes_in(c, list), axis) != 0; }, axes);
}
Tree reduction_plan(Ref in, Tree axes) {
  return shaped(gen_Shape(1, 1, 1, plan_length),
                encoded(Int32, 0, 1.0f, Op("plan_reduction", gen_ShapeOf(in), axes)));
}

void reduce_rules() {
  client_op("TKA_ReduceMean", "Mean");
  client_op("TKA_ReduceMax", "Max");
  client_op("TKA_ReduceMin", "Min");
  client_op("TKA_ReduceSum", "Sum");
  for (char const* const name : {"Max", "Min", "Sum", "Mean", "Prod", "SumSquared"}) read_axes(name);

  // A mean over all pixels, for which they were first brought into one row.
  auto const brings_channels_forward = [](Context c, OpRef order) {
    constexpr int32_t wanted[] = {0, 3, 1, 2};
    for (int i = 0; i < 4; ++i)
      if (c.getconst_int(order, i) != wanted[i]) return false;
    return true;
  };
  rule(1001, Op("Mean", LET("rows", Op("Reshape", Op("Transpose", "in", "order"))), "axes"),
       PRED(brings_channels_forward, "order") && DIM("rows", 1) == 1 && DIM("rows", 2) == DIM("in", 3) &&
           DIM("rows", 3) == DIM("in", 1) * DIM("in", 2) && CONST_INT("axes", 0) == 3 && DIM("axes", 3) <= 1,
       Op("Reshape", shaped(gen_Shape(DIM("in", 0), 1, 1, DIM("in", 3)),
                            Op("AvgPool_valid", "in", gen_Shape(1, DIM("in", 1), DIM("in", 2), 1),
                               gen_Shape(1, 1, 1, 1)))));

  auto const kept = [](int axis) { return !is_reduced("axes", axis); };
  Tree const mean = Op("Mean", "in", "axes"), sum = Op("Sum", "in", "axes");
  split(2002, mean, 0, 1, {"in"}, kept(0));
  split(2002, mean, 1, TILE_HEIGHT, {"in"}, kept(1));
  split(2002, mean, 3, 256, {"in"}, kept(3));
  split(2002, sum, 0, 1, {"in"}, kept(0));
  split(2002, sum, 1, TILE_HEIGHT, {"in"}, kept(1));

  rule(1000, Op("TKA_Moments", "in", "axes", "keepdims"), CONST_INT("keepdims", 0) == 1,
       Op("Moments", "in", "axes"));
  rule(2003, Op("Moments", "in", "axes"), ALWAYS,
       Op("Moments_inner", "in", reduction_plan("in", canonical_reduce_axes("axes"))));
}

}  // namespace rules
