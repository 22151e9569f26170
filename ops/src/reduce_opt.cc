// Sums, means, minima and maxima of 8-bit codes along some axes. Sums have 32 bits, and are codes again in a
// second step.
#include "include/log.h"
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/reduction.h"

using namespace cls;

namespace {

// Reduces 8-bit codes without turning them into real numbers first. The rules rewrite most sums
// and means into two ops: one adds raw codes up in 32 bits, the other scales the totals to the
// result's encoding. Both read a plan, which holds the reduced extents and the mask of axes.
// Minima and maxima copy codes, and sums over channels alone take a single step. The rules read
// the list of axes in its canonical form, so they depend on the rules that produce it.
int32_t mask_in(Int32 const& plan) { return int32_t(value(plan, {0, 0, 0, 5})); }
// How many elements make one.
float count_in(Int32 const& plan) { return value(plan, {0, 0, 0, 1}) * value(plan, {0, 0, 0, 3}); }

// Bit i stands for axis i, as in the plan's mask, so rows and columns together are 2 | 4 = 6.
constexpr int along_batch = 1, along_rows = 2, along_columns = 4, of_images = along_rows | along_columns;

// A kernel gets two views and no axes, so the extents alone tell it what to reduce. That is why
// the shapes are compared before it runs.
template <class F> int on_codes(F kernel, Tensor& out, Tensor const& in) {
  kernels::view const to = view_of(out), from = view_of(in);
  if (!is_reduction(to, from)) return status::error;
  kernel(to, from);
  return 0;
}

}  // namespace

template <class Out, class In> int reduce_sum_opt(Out& out, In const& in, Int32 const& plan) {
  int32_t const mask = mask_in(plan);
  // Flat inputs pass with other masks too, but blocks only with these four. The condition
  // `blocked` in the rules has to agree, or a graph would get an op that refuses to run.
  bool const known = mask == along_batch || mask == along_rows || mask == along_columns || mask == of_images;
  if (!view_of(in).order.flat() && !known) {
    log_line(
        "tarsine/ops/src/reduce_opt:277:ERROR: ReduceMean: tensor type or reduction case %d not yet "
        "supported "
        "and need to be added!\n",
        mask);
    return status::refused;
  }
  return on_codes(kernels::reduce_sum, out, in);
}

// Persisted, don't change: the names of what tells these implementations apart.
struct Sum_scale {
  static float of(float sum_step, float step, float) { return sum_step / step; }
};
struct Mean_scale {
  // The division by n is folded into the ratio: steps of 0.5 and 0.25 with 20 elements give 0.5 /
  // (0.25 * 20) = 0.1.
  static float of(float sum_step, float step, float n) { return sum_step / (step * n); }
};
struct functor_min_Vub {
  static constexpr auto kernel = kernels::reduce_min;
};
struct functor_max_Vub {
  static constexpr auto kernel = kernels::reduce_max;
};

template <class Scale, class Out, class In> int rescale_opt(Out& out, In const& sums, Int32 const& plan) {
  float const n = count_in(plan), ratio = Scale::of(sums.interface_scale(), out.interface_scale(), n);
  // The sums are encoded with the offset of one input code, but n raw codes were added, so their
  // zero lies n times as high: 20 codes of offset 128 put it at 2560.
  int32_t const zero = kernels::to_int(n * float(sums.interface_offset()));
  return assign_codes(out, kernels::reduce_rescale_b(ratio, zero, out.interface_offset()), sums);
}

template <class Functor, class T> int reduce_minmax_opt(T& out, T const& in, Int32 const&) {
  return on_codes(Functor::kernel, out, in);
}
template <class Functor, class T> int max_impl(T& out, T const& in, Int32 const&) {
  return on_codes(Functor::kernel, out, in);
}

template <class Out, class In> int reducesum_depth_impl(Out& out, In const& in) {
  coords const to = view_of(out).size, from = view_of(in).size;
  // 8 is the bit of axis 3. This op has no plan, so the number of summands is the input's depth.
  if (to != kernels::reduced(from, 8)) return status::error;
  float const ratio = in.interface_scale() * out.interface_scale_recip();
  reducesum_depth_b(
      view_of(out), view_of(in),
      {kernels::scaling::of_sum<uint8_t>(ratio, from[3]), in.interface_offset(), out.interface_offset()});
  return 0;
}

void reduce_opt_ops() {
  // Input and sums share a layout, and the sums stay outside VTCM even where the input is in it.
  each_pair<OutIn<QuantInt32, QuantUint8>, OutIn<QInt32Crouton, QUint8Crouton>,
            OutIn<QInt32WideCrouton, QUint8WideCrouton>, OutIn<QuantInt32, QuantUint8_TCM>,
            OutIn<QInt32Crouton, QUint8Crouton_TCM>, OutIn<QInt32WideCrouton, QUint8WideCrouton_TCM>>(
      []<class Out, class In>() { op<reduce_sum_opt<Out, In>>("reduce.Sum.exe", SNAIL, uses_zel); });
  each_pair<OutIn<QuantUint8, QuantInt32>, OutIn<QUint8Crouton, QInt32Crouton>,
            OutIn<QUint8WideCrouton, QInt32WideCrouton>, OutIn<QuantUint8_TCM, QuantInt32>,
            OutIn<QUint8Crouton_TCM, QInt32Crouton>, OutIn<QUint8WideCrouton_TCM, QInt32WideCrouton>>(
      []<class Out, class In>() {
        op<rescale_opt<Sum_scale, Out, In>>("reduce.Sum.rescale", SNAIL, uses_zel);
        op<rescale_opt<Mean_scale, Out, In>>("reduce.Mean.rescale", SNAIL, uses_zel);
      });
  each_class<QuantUint8, QuantUint8_TCM>([]<class T>() {
    op<reduce_minmax_opt<functor_min_Vub, T>>("reduce.Min.exe", SNAIL, uses_zel);
    op<reduce_minmax_opt<functor_max_Vub, T>>("reduce.Max.exe", SNAIL, uses_zel);
    op<reducesum_depth_impl<T, T>>("reduce.Sum.depth");
  });
  each_pair<OutIn<QuantUint8, QUint8Crouton>, OutIn<QuantUint8_TCM, QUint8Crouton_TCM>,
            OutIn<QuantUint8, QUint8WideCrouton>, OutIn<QuantUint8_TCM, QUint8WideCrouton_TCM>>(
      []<class Out, class In>() {
        op<reducesum_depth_impl<Out, In>>("reduce.Sum.depth", DEFAULT, uses_zel);
      });
  each_class<QUint8Crouton_TCM, QUint8Crouton, QUint8WideCrouton_TCM, QUint8WideCrouton>(
      []<class T>() { op<max_impl<functor_max_Vub, T>>("reduce.Max.crouton.exe", SNAIL, uses_zel); });
}

namespace rules {

void reduce_opt_rules() {
  // Element 4 of the canonical list is the number of axes, so a reduction along none is left to
  // other implementations.
  Int const listed = CONST_INT("axes", 4);
  Cond const codes = DTYPE("in") == QUint8 && DTYPE("*") == QUint8 && listed >= 1;
  auto const only = [&](int axis) { return listed == 1 && CONST_INT("axes", 0) == axis; };
  Tree const plan = reduction_plan("in", "axes"), flat = through("ForceFormat_Flat", "in");

  // Those that copy codes.
  rule(2003, Op("Min", "in", "axes"), codes, Op("reduce.Min.exe", flat, plan));
  rule(2003, Op("Max", "in", "axes"), codes && !only(2), Op("reduce.Max.exe", flat, plan));
  // The conditions on axis 2 exclude each other, so a maximum matches one of these two rules. Each
  // forces the layout for which its op is registered.
  rule(2003, Op("Max", "in", "axes"), codes && only(2),
       Op("reduce.Max.crouton.exe", through("ForceFormat_Crouton", "in"), plan));
  Tree const largest = Op("reduce.Max.exe", "in", "plan"),
             largest_of_row = Op("reduce.Max.crouton.exe", "in", "plan");
  for (Tree const& op : {Op("reduce.Min.exe", "in", "plan"), largest, largest_of_row}) requantize_behind(op);
  push_out(4010, {.op = largest_of_row, .data = {"in"}});
  push_out(4020, {.op = largest, .data = {"in"}, .operands = flats, .result = flats});

  // A mean of whole images that fit into VTCM is a pooling; padding in front of it counts.
  Cond const alike = DTYPE("in") == DTYPE("*") && has_unsigned_codes("in");
  // The axes are not read, only the extents: 1 x 7 x 7 x 64 to 1 x 1 x 1 x 64 becomes one 7 x 7
  // window.
  rule(2004, Op("Mean", "in", "axes"),
       DIM("in", 0) == DIM("*", 0) && DIM("*", 1) == 1 && DIM("*", 2) == 1 && DIM("in", 3) == DIM("*", 3) &&
           alike && fits_vtcm({{"in"}}),
       Op("AvgPool_valid", "in", gen_Shape(1, DIM("in", 1), DIM("in", 2), 1), gen_Shape(1, 1, 1, 1),
          gen_ConstScalar_i32(1)));

  Tree const depth_sum = Op("reduce.Sum.depth", "in");
  // Comes before the rules at 4102, which would also match and take two steps.
  rule(4000, Op("Sum", "in", "axes"), codes && only(3), depth_sum);
  push_out(4010, {.op = depth_sum, .data = {"in"}, .result = flats});

  // Of blocks, sums are known along these axes only.
  Cond const blocked = only(0) || only(1) || only(2) ||
                       (listed == 2 && CONST_INT("axes", 0) + CONST_INT("axes", 1) == 3 &&
                        CONST_INT("axes", 0) * CONST_INT("axes", 1) == 2);
  // Keeps the input's own offset and step, on which the rescaling relies when it multiplies the
  // offset by n.
  Tree const sums = encoded(QInt32, ZERO_OFFSET("in"), STEPSIZE("in"),
                            Op("reduce.Sum.exe", SELECT(blocked, "in", flat), plan));
  Real summands = 1.0f;
  for (int axis = 0; axis < 4; ++axis) summands = summands * (FLOAT(DIM("in", axis)) / FLOAT(DIM("*", axis)));
  // A code is at most 255, so 8421504 of them add up to 2147483520 at most, just within 32 signed
  // bits.
  Cond const sum_fits = summands <= float(INT32_MAX / UINT8_MAX);
  rule(4102, Op("Sum", "in", "axes"), codes && sum_fits, Op("reduce.Sum.rescale", sums, plan));
  // Where the total might not fit, Sum and Mean keep their names and run on real numbers instead.
  rule(4102, Op("Mean", "in", "axes"), codes && sum_fits, Op("reduce.Mean.rescale", sums, plan));
}

}  // namespace rules
