// Sums, means, products, minima and maxima along some axes, in real numbers, and moments.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "internal_includes/reduction.h"

using namespace cls;

namespace {

constexpr uint32_t canonical_length = 5, plan_length = 6;

// The axes in a canonical list: bit i stands for axis i. Where one is none, its place in the list.
struct Axes {
  uint32_t mask = 0;
  std::optional<uint32_t> wrong = {};
};
Axes axes_of(Tensor const& list) {
  Axes axes;
  float const listed = value(list, {0, 0, 0, canonical_length - 1});
  for (uint32_t i = 0; i + 1 < canonical_length && float(i) < listed; ++i) {
    float const axis = value(list, {0, 0, 0, i});
    if (!(axis >= 0 && axis <= 3)) return {0, i};
    axes.mask |= 1u << int(axis);
  }
  return axes;
}

// Adding this to a number changes nothing, not even a zero.
constexpr float nothing = -0.0f;

}  // namespace

// Persisted, don't change: the names of the operations, and their template arguments.
//
// A total is join(total, of(x)) for each element. It starts from a value that any first element replaces.
//
// Floats are compared as integers, in whose order -0 is below +0. There a NaN, which is ignored beside a
// number, is the farthest.
inline int32_t ordered(int32_t bits) { return bits < 0 ? bits ^ INT32_MAX : bits; }  // and back
template <int32_t farthest> struct Extreme {
  static constexpr int32_t first = farthest;
  static int32_t of(float x) { return x == x ? ordered(std::bit_cast<int32_t>(x)) : farthest; }
  static float done(int32_t total, uint64_t) { return std::bit_cast<float>(ordered(total)); }
};
template <class> struct Max_operation : Extreme<INT32_MIN> {
  static int32_t join(int32_t a, int32_t b) { return std::max(a, b); }
};
template <class> struct Min_operation : Extreme<INT32_MAX> {
  static int32_t join(int32_t a, int32_t b) { return std::min(a, b); }
};
struct OfNumbers {
  static float of(float x) { return x; }
  static float done(float total, uint64_t) { return total; }
};
template <class> struct Sum_operation : OfNumbers {
  static constexpr float first = nothing;
  static auto join(auto a, auto b) { return a + b; }
};
template <class T> struct Mean_operation : Sum_operation<T> {
  static float done(float total, uint64_t n) { return total / float(n); }
};
template <class> struct Prod_operation : OfNumbers {
  static constexpr float first = 1;
  static auto join(auto a, auto b) { return a * b; }
};
template <class T> struct SumSquared_operation : Sum_operation<T> {
  static float of(float x) { return x * x; }
};

namespace {

using Sum = Sum_operation<float const>;
using Mean = Mean_operation<float const>;

template <class Operation> struct InOrder {
  auto operator()(auto total, float x) const { return Operation::join(total, Operation::of(x)); }
};
// Where that loses nothing.
template <class Operation> struct InAnyOrder : InOrder<Operation> {
  static constexpr auto join = [](auto a, auto b) { return Operation::join(a, b); };
  static constexpr auto of = [](float x) { return Operation::of(x); };
};

}  // namespace

// A few floats are added up as floats. Of many, and of codes, that would lose some.
template <class Out, class In, class Operation> int reduce_impl(Out& out, In const& in, Tensor const& list) {
  auto const [mask, wrong] = axes_of(list);
  if (wrong) {
    log_line("tarsine/ops/src/reduce:417:Reduce axis %zu is out of range\n", size_t(*wrong));
    return status::refused;
  }
  if (view_of(out).size != kernels::reduced(view_of(in).size, mask)) return status::error;
  constexpr uint64_t few = 4096;
  bool const as_floats = std::is_same_v<In, PlainFloat> && !empty(view_of(out)) &&
                         count(view_of(in)) / count(view_of(out)) <= few;
  if constexpr (std::is_same_v<decltype(Operation::first), int32_t const>)
    reduce(out, in, Operation::first, InAnyOrder<Operation>(), Operation::done);
  else if (as_floats)
    reduce(out, in, Operation::first, InOrder<Operation>(), Operation::done);
  else
    reduce(out, in, double(Operation::first), InAnyOrder<Operation>(), Operation::done);
  return 0;
}

int reduce_sum_test(PlainFloat& out, PlainFloat const& in, Int32 const&) {
  if (!is_reduction(view_of(out), view_of(in))) return status::error;
  reduce(out, in, 0.0f, InOrder<Sum>(), Sum::done);
  return 0;
}
// A reserved name, which sums nothing.
int reduce_sum_impl(PlainFloat& out, PlainFloat const&, Int32 const&) {
  clear(out);
  return 0;
}

template <class M, class V, class In>
int moments_inner_impl(M& mean, V& variance, In const& in, Int32 const&) {
  if (!is_reduction(view_of(mean), view_of(in)) || view_of(variance).size != view_of(mean).size)
    return status::error;
  reduce(mean, in, 0.0, InAnyOrder<Mean>(), Mean::done);
  reduce(variance, in, 0.0, InAnyOrder<SumSquared_operation<float const>>(), Mean::done);
  return pointwise(
      variance, [](float squares, float m) { return squares - m * m; }, variance, mean);
}

// The extents of the input as those of a tensor with five axes, of which the second and the fourth are
// reduced; at last the mask.
int plan_reduction(Int32& out, Shape4 const& shape, Int32 const& axes) {
  constexpr uint32_t unsupported = 16;
  if (!contains(out, {}, {1, 1, 1, plan_length})) return status::error;
  auto const [mask, wrong] = axes_of(axes);
  float plan[plan_length] = {1, 1, 1, 1, 1, float(wrong ? unsupported : mask)};
  if (wrong) log_line("tarsine/ops/src/reduce:202:Unsupported reduction??");
  if (mask != 0)
    for (int axis = 3, level = 4; axis >= 0; --axis) {
      while (level % 2 != int(mask >> axis & 1)) --level;
      plan[level] *= float(shape.dim(axis));
    }
  write_channels(out, {}, plan_length, plan);
  return 0;
}

void reduce_ops() {
  auto const rows = []<class Operation>(char const* name) {
    op<reduce_impl<Tensor, Tensor, Operation>>(name);
    op<reduce_impl<PlainFloat, PlainFloat, Operation>>(name, SNAIL);
  };
  rows.operator()<Max_operation<float>>("Max");
  rows.operator()<Min_operation<float>>("Min");
  rows.operator()<Sum>("Sum");
  rows.operator()<Mean>("Mean");
  rows.operator()<Prod_operation<float>>("Prod");
  rows.operator()<SumSquared_operation<float const>>("SumSquared");
  op<reduce_sum_impl>("reduce_sum");
  op<reduce_sum_test>("reduce_sum_inner");
  op<plan_reduction>("plan_reduction");
  op<moments_inner_impl<PlainFloat, PlainFloat, PlainFloat>>("Moments_inner");
}

namespace rules {

namespace {

// Each once, in the order in which they are listed.
std::vector<int32_t> axes_in(Context c, OpRef clients_list) {
  int const length = int(c.outdef(clients_list).max_sizes[3]);
  std::vector<int32_t> axes;
  for (int i = 0; i < std::max(length, 1); ++i) {
    std::optional<double> const given = c.const_element(clients_list, i);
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
Cond is_listed(Ref axes, int axis) {
  return PRED([=](Context c, OpRef list) { return std::ranges::count(axes_in(c, list), axis) != 0; }, axes);
}
Cond is_reduced(Ref axes, int axis) {
  Int const listed = CONST_INT(axes, canonical_length - 1);
  Cond reduced = false;
  for (int i = 0; i < 4; ++i) reduced = reduced || (listed > i && CONST_INT(axes, i) == axis);
  return reduced;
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
