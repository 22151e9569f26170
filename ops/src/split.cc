// One tensor cut along an axis into several. The rules make a slice of each output that is read.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/nn_axis.h"

template <class T>
int split_va_impl(T& first, Vector<T*> const& rest, Tensor const& in, Tensor const& axis,
                  Tensor const& starts) {
  std::optional<int> const along = nn_axis(value(axis));
  if (!along) return status::error;
  for (uint32_t i = 0; i <= rest.size(); ++i) {
    T& out = i == 0 ? first : rest[i - 1];
    coords start = {};
    start[*along] = kernels::to_uint(std::trunc(value(starts, {0, 0, 0, i})));
    if (!contains(in, start, view_of(out).size)) return status::error;
    if (int const s = assign_repeated(out, part(in, start, view_of(out).size)); failed(s)) return s;
  }
  return 0;
}

void split_ops() { op<split_va_impl<Tensor>>("Split"); }

namespace rules {

namespace {

// A list of points where one output ends and the next begins gets the start of the first.
OpRef split_starts_const(Replacement& r, OpDef const& as, OpRef points) {
  std::vector<int32_t> starts = {0};
  uint32_t const n = r.outdef(points).max_sizes[3];
  for (uint32_t i = 0; i < n; ++i) starts.push_back(r.known_int(points, int(i)));
  return r.graph.gen_Const_int32_vec(as, starts);
}

QuickShape split_start_shape(Replacement& r, OpDef const& as, OpRef in, OpRef axis, OpRef starts,
                             OpRef selector) {
  std::optional<int> const along = nn_axis(float(r.known_int(axis, 0)));
  if (!along) throw std::range_error("no such axis to split along");
  QuickShape const whole = QuickShape::of(r.outdef(in));
  QuickShape shape = {whole.rank};
  shape.dims[*along] = uint32_t(r.known_int(starts, int(r.outdef(selector).max_sizes[3])));
  for (int i = 0; i < 4; ++i)
    if (uint64_t(shape.dims[i]) + as.output.max_sizes[i] > whole.dims[i])
      throw std::range_error("a split reaches beyond its input");
  return shape;
}

}  // namespace

void split_rules() {
  Tree const cut = Op("Split", "In", "Axis", "Starts");
  rule(1000, Op("TKA_Split", "In", "Axis", "Starts"), ALWAYS, cut, cleanup_after);

  Size const outputs = N_OUTPUTS("*"), starts = DIM("Starts", 3);
  rule(1001, cut, DTYPE("*") != Multi && same_shape("In", "*"), "In");
  rule(1001, cut, outputs != starts && outputs == starts + 1,
       Op("Split", "In", "Axis", CALL(split_starts_const, "Starts")));

  // Where they are only known when the graph runs, the op itself does it.
  Cond const are_constant = PRED(
      [](Context c, OpRef split) {
        OpDef const& op = c.opdef(split);
        return c.const_element(op.inputs[1], 0) && c.const_element(op.inputs[2], 0);
      },
      "Split");
  rule(1002, Op("$Out", LET("Split", cut), "Output"), are_constant,
       Op("Slice_shape", "In", CALL(split_start_shape, "In", "Axis", "Starts", "Output"), gen_ShapeOf("*")));
}

}  // namespace rules
