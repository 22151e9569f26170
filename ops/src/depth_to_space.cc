// Channels that become neighbouring pixels: group i * columns + j of them is pixel (i, j) of every cell.
#include "include/rule_shapes.h"
#include "internal_includes/rearrange.h"

// With 12 channels and blocks of 2 x 2, each group has 3 channels: channel 7 is in group 2, so it
// becomes channel 1 of pixel (1, 0) in its cell.
int depth_to_space(Tensor& out, Tensor const& in, Tensor const& block) {
  return into_space(
      depth_into_space, out, in, block,
      {"tarsine/ops/src/depth_to_space:32:Block size must be greater than or equal to 1.",
       "tarsine/ops/src/depth_to_space:36:The depth size of the input tensor %lu must be divisible by "
       "block_size %d * block_size %d\n"});
}

// The class matters only for the registration; the work is the same for every layout.
template <class T> int depth_to_space_ref_impl(T& out, T const& in, Tensor const& block) {
  return depth_to_space(out, in, block);
}

void depth_to_space_ops() {
  using namespace cls;
  each_class<Tensor, PlainFloat, QuantUint8, QuantUint8_TCM, QUint8Crouton_TCM, QUint8Crouton,
             QUint8WideCrouton_TCM, QUint8WideCrouton, QuantUint16, QuantUint16_TCM, QUint16Crouton_TCM,
             QUint16Crouton, F16Crouton, F16Crouton_TCM, PlainFloat16, PlainFloat16_TCM>(
      []<class T>() { op<depth_to_space_ref_impl<T>>("DepthToSpace"); });
}

namespace rules {

namespace {

bool is_depth_to_space(Context c, OpRef x) { return c.opdef(x).name == pelk::make_opname("DepthToSpace"); }

// A join of such images gets copies of them, in blocks of their own.
bool concat_fed_by_depth_to_space(Context c, OpRef join) {
  // The first input is the axis, not an image, and is passed over. The test for emptiness must
  // come first, since subspan(1) of an empty span is undefined.
  std::span<OpRef const> const inputs = c.opdef(join).inputs;
  return !inputs.empty() &&
         std::ranges::any_of(inputs.subspan(1), [&](OpRef x) { return is_depth_to_space(c, x); });
}
OpRef insert_aligned_slice_after_depth_to_space(Replacement& r, OpDef const& op) {
  // A copy, as the definition of the join is constant. The axis and the images from other ops stay
  // as they are.
  std::vector<OpRef> inputs = op.inputs;
  for (OpRef& x : inputs) {
    if (!is_depth_to_space(r, x)) continue;
    // The slice is described like the output that it copies, so the join still gets operands of
    // the same type and shape.
    OpDef const as = r.opdef(x).make_output_exemplar(nullptr, nullptr);
    x = r.gen_node("AlignedSlice", {x, r.gen_Shape(as, {4})}, as);
  }
  // The new join reads AlignedSlice where it read DepthToSpace, so the condition of the rule no
  // longer holds for it and the rewrite ends.
  return r.gen_node(op.name, std::move(inputs), op);
}

}  // namespace

void depth_to_space_rules() {
  rule(1000, Op("TKA_DepthToSpace", "in", "bsize"), ALWAYS, Op("DepthToSpace", "in", "bsize"));

  // What is cropped is cut off afterwards.
  rule(1000, Op("DepthToSpace", "in", "bsize", constant("crops")), ALWAYS,
       Op("DepthToSpace", "in", "bsize", hw_pad_before_shape("crops"), hw_pad_after_shape("crops", "*")));
  Size const rows = block_rows("bsize"), columns = block_columns("bsize");
  // This is the size before anything is cut off: an input of 1 x 4 x 4 x 12 with blocks of 2 x 2
  // makes 1 x 8 x 8 x 3, and the crops are taken from that.
  cut_off_crops("DepthToSpace",
                {DIM("in", 0), DIM("in", 1) * rows, DIM("in", 2) * columns, DIM("in", 3) / (rows * columns)});

  // The condition looks at the join itself, so one such image among its inputs is enough, and only
  // those images get a slice.
  rule(2000, OpV("Concat", "Axis"), PRED(concat_fed_by_depth_to_space, "*"),
       insert_aligned_slice_after_depth_to_space);
}

}  // namespace rules
