// x by the length of the vector that it belongs to.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "internal_includes/mantissa_shift.h"

using namespace cls;

// Where each pixel is such a vector: one root serves all its channels.
static void normalize_pixels(values const& out, values const& in, values const& squares, float epsilon) {
  // A run holds run[2] pixels of run[3] channels, one pixel after the other in x.
  each_run(in.at.size, [&](coords at, coords run) {
    float x[run_length], sums[run_length];
    read_run(in, at, run, x);
    // The sums have a single channel, so they are read from channel 0 wherever the run starts.
    read_run(squares, {at[0], at[1], at[2], 0}, {1, 1, run[2], 1}, sums);
    for (uint32_t i = 0; i < run[2]; ++i) {
      float* const pixel = x + i * run[3];
      // The root is taken once, when the lambda is made, not for each channel.
      kernels::run([length = std::sqrt(epsilon + sums[i])](float x) { return x / length; }, run[3], pixel,
                   pixel);
    }
    write_run(out, at, run, x);
  });
}

// `squares` is the sum for each such vector.
template <class Out, class In>
int l2norm_impl(Out& out, In const& in, Tensor const& squares, PlainFloat const& epsilon) {
  coords const size = view_of(in).size;
  // Sums over the channels alone take the short way. Other axes go through pointwise() with the
  // same formula: for 3 and 4 with epsilon 0, the sum 25 gives 0.6 and 0.8.
  if (same_extents(out, in) && view_of(squares).size == coords{size[0], size[1], size[2], 1}) {
    normalize_pixels(out, in, squares, value(epsilon));
    return 0;
  }
  auto const normalize = [e = value(epsilon)](float x, float sum) { return x / std::sqrt(e + sum); };
  return pointwise(out, normalize, in, squares);
}

// ---- The same for 8-bit codes, in two steps

// 1 / (length * scale) for each vector; a length of nearly nothing counts as 1.
int l2norm_compute_ssq_impl(QuantUint16& mantissa, QuantUint16& shift, QuantUint8 const& in, Int32 const&,
                            Tensor const& scale) {
  coords const groups = view_of(mantissa).size;
  if (view_of(shift).size != groups || !is_reduction(view_of(mantissa), view_of(in))) return status::error;
  // With a step of 1, a code reads as its distance from the zero offset: at offset 128, codes 131
  // and 132 are 3 and 4, and their length is 5 input steps.
  ScaleOffsetInterface<uint8_t> const steps(in.interface_offset(), 1);
  values const codes = {view_of(in), &steps}, shape = mantissa;
  mantissas_and_shifts const factors = {mantissa, shift};
  auto const group = all_reduced(shape, codes);
  float const unit = value(scale);
  each_run(groups, [&](coords at, coords run) {
    double squares[run_length];
    float factor[run_length];
    std::fill_n(squares, run[2] * run[3], 0.0);
    add_up(group(at, run), squares, run, [](double sum, float x) { return sum + double(x) * x; });
    // The distances are whole numbers, so only a sum of 0 is below the limit. Its factor is then 1
    // / unit instead of infinity.
    for (uint32_t i = 0; i < run[2] * run[3]; ++i)
      factor[i] = 1 / ((squares[i] < 1e-5 ? 1.0f : float(std::sqrt(squares[i]))) * unit);
    factors.write(at, run, factor);
  });
  return 0;
}

// Both sides count in steps of 1, so the factor must already include the output's step; the
// input's step cancels out, as the length is measured in it too. Distance 3, length 5 and scale
// 1/128 give 3 * 25.6 = 76.8 above the output's zero offset.
template <class T>
int l2norm_normalize_impl(T& out, T const& in, QuantUint16 const& mantissa, QuantUint16 const& shift) {
  ScaleOffsetInterface<uint8_t> const to(out.interface_offset(), 1), from(in.interface_offset(), 1);
  auto const normalize = [](float x, float m, float s) { return x * mantissa_shift(m, s).value(); };
  return pointwise(values(view_of(out), &to), normalize, values(view_of(in), &from), mantissa, shift);
}

void l2norm_ops() {
  op<l2norm_impl<Tensor, Tensor>>("L2Normalize");
  op<l2norm_compute_ssq_impl>("l2norm.compute_ssq", DEFAULT, uses_zel);
  op<l2norm_normalize_impl<QuantUint8>>("l2norm.normalize", DEFAULT, uses_zel);
}

namespace rules {

void l2norm_rules() {
  Trees const operands = list("In", "Axis", "Epsilon");
  rule(1000, Op("TKA_L2Norm", operands), ALWAYS, Op("L2Normalization", operands));
  // The reduced axes stay, with extent 1, so that the sums line up with the input; l2norm_impl()
  // tells from these extents which way to take.
  Tree const squares =
      shaped(reduce_keepdims_shape("In", "Axis"), typed("Epsilon", Op("SumSquared", "In", "Axis")));
  rule(2000, Op("L2Normalization", operands), ALWAYS, Op("L2Normalize", "In", squares, "Epsilon"));
}

}  // namespace rules
