// gamma * (x - mean) / deviation + beta for 8-bit codes: x * A - T, with an A and a T for each group of
// elements whose mean it is.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/mantissa_shift.h"
#include "internal_includes/reduction.h"

using namespace cls;

// Splits each real number into a 16-bit mantissa and a 16-bit shift, in two tensors. An entry of
// one means nothing without the entry at the same place in the other; precalc_for_norm reads them
// back as pairs.
int preprocess_bg_for_norm(QuantUint16& gamma_mantissa, QuantUint16& gamma_shift, QuantUint16& beta_mantissa,
                           QuantUint16& beta_shift, PlainFloat const& gamma, PlainFloat const& beta) {
  auto const mantissa = [](float x) { return mantissa_shift(x).mantissa_code(); };
  auto const shift = [](float x) { return mantissa_shift(x).shift_code(); };
  pointwise(gamma_mantissa, mantissa, gamma);
  pointwise(gamma_shift, shift, gamma);
  pointwise(beta_mantissa, mantissa, beta);
  return pointwise(beta_shift, shift, beta);
}

// Repeats a mantissa or shift tensor over the shape of the output. The codes are copied as they
// are, so both halves of a pair have to be repeated alike.
int broadcast_bg_for_norm(QuantUint16& out, QuantUint16 const& in) { return assign_repeated(out, in); }

// Works on codes, not on real values: (x - mean) / deviation is the same for both, as the input's
// scale and offset cancel out. The shape of the outputs decides the groups; the last input, the
// reduction plan, is not read.
int precalc_for_norm(QuantUint16& t_mantissa, QuantUint16& t_shift, QuantUint16& a_mantissa,
                     QuantUint16& a_shift, QuantUint8 const& in, QuantUint16 const& gamma_mantissa,
                     QuantUint16 const& gamma_shift, QuantUint16 const& beta_mantissa,
                     QuantUint16 const& beta_shift, PlainFloat const& epsilon, Int32 const&) {
  coords const groups = view_of(t_mantissa).size;
  for (Tensor const* t : {&t_shift, &a_mantissa, &a_shift})
    if (view_of(*t).size != groups) return status::error;
  // These may be larger than the groups. Only their front part is read, at the coordinates of each
  // group.
  for (Tensor const* t : {&gamma_mantissa, &gamma_shift, &beta_mantissa, &beta_shift})
    if (!contains(*t, {}, groups)) return status::error;
  if (!is_reduction(view_of(t_mantissa), view_of(in)) || empty(view_of(in))) return status::error;

  mantissas_and_shifts const gammas = {gamma_mantissa, gamma_shift}, betas = {beta_mantissa, beta_shift};
  mantissas_and_shifts const terms = {t_mantissa, t_shift}, factors = {a_mantissa, a_shift};
  values const codes = in, shape = t_mantissa;
  auto const group = all_reduced(shape, codes);
  float const least = value(epsilon) * value(epsilon);
  each_run(groups, [&](coords at, coords run) {
    kernels::view const box = group(at, run).at;
    uint64_t sums[run_length], squares[run_length];
    void *const of_codes = sums, *const of_squares = squares;
    reduce_moments(kernels::flat(&of_codes, 8, run), kernels::flat(&of_squares, 8, run), box);
    double const count = double(kernels::count(box) / kernels::count(run));
    float a[run_length], t[run_length];
    // Both arrays are used twice: a holds gamma and t holds beta until the loop below replaces
    // them with A and T.
    gammas.read(at, run, a);
    betas.read(at, run, t);
    for (uint32_t i = 0; i < run[2] * run[3]; ++i) {
      // This is count² times the variance, so count / sqrt(spread) is 1 / deviation. Codes 1 and 3
      // have sum 4 and squares 10: spread is 2 * 10 - 4 * 4 = 4, the deviation 1 and the mean 2.
      // That gives A = gamma and T = 2 * gamma - beta, and code 3 becomes gamma + beta.
      double const sum = double(sums[i]), spread = count * double(squares[i]) - sum * sum;
      float const factor = a[i] * float(count / std::sqrt(spread));
      // A group of equal codes has spread 0 and an infinite or undefined factor, which is dropped
      // here even if epsilon is 0. With A = 0 and T = -beta, its elements all become beta.
      a[i] = (spread > 0) & (spread >= double(least)) ? factor : 0.0f;
      t[i] = float(sum / count) * a[i] - t[i];
    }
    terms.write(at, run, t);
    factors.write(at, run, a);
  });
  return 0;
}

// Applies x * A - T with the pairs from precalc_for_norm and encodes the result for the output.
// Groups of any shape go through `each`; where each pixel is a group of its own, the codes of a
// row are walked directly.
template <class T>
int quant_norm_impl(T& out, T const& in, QuantUint16 const& t_mantissa, QuantUint16 const& t_shift,
                    QuantUint16 const& a_mantissa, QuantUint16 const& a_shift) {
  coords const groups = view_of(t_mantissa).size;
  for (Tensor const* t : {&t_shift, &a_mantissa, &a_shift})
    if (view_of(*t).size != groups) return status::error;
  if (!same_extents(out, in) || !is_reduction(view_of(t_mantissa), view_of(in))) return status::error;

  mantissas_and_shifts const terms = {t_mantissa, t_shift}, factors = {a_mantissa, a_shift};
  values const codes = in, results = out, shape = t_mantissa;
  auto const from = all_reduced(shape, codes), to = all_reduced(shape, results);
  kernels::encoding const encoding = {out.interface_scale(), out.interface_offset(),
                                      out.interface_scale_recip()};
  auto const normalize = [=](uint8_t x, float a, float t) -> uint8_t {
    return encoding.encode<uint8_t>(float(x) * a - t);
  };
  auto const [images, rows, columns, depth] = view_of(in).size;
  bool const of_pixels = groups == coords{images, rows, columns, 1};
  each_run(groups, [&](coords at, coords run) {
    float a[run_length], t[run_length];
    void *const of_factors = a, *const of_terms = t;
    factors.read(at, run, a);
    terms.read(at, run, t);
    if (!of_pixels)
      return each(to(at, run).at, normalize, from(at, run).at, kernels::flat(&of_factors, 4, run),
                  kernels::flat(&of_terms, 4, run));
    uint8_t const* x = codes.at.at<uint8_t const>(at);
    uint8_t* y = results.at.at<uint8_t>(at);
    constexpr uint32_t many = 32;
    // A deep pixel is a run of its own, with one factor and one term for all its codes.
    if (depth >= many) {
      for (uint32_t i = 0; i < run[2]; ++i, x += depth, y += depth)
        kernels::run([=, a = a[i], t = t[i]](uint8_t code) { return normalize(code, a, t); }, depth, y, x);
      return;
    }
    // Small pixels, many at once: each of their codes gets a factor and a term.
    for (uint32_t first = 0, n; first < run[2]; first += n) {
      float factor[run_length], term[run_length];
      // At most run_length / 32 pixels at a time: with a depth below 32, even the last fill of 32
      // entries then ends within the arrays.
      n = std::min(run[2] - first, run_length / many);
      for (uint32_t i = 0; i < n; ++i) {
        std::fill_n(factor + i * depth, many, a[first + i]);  // the next one covers what is too much
        std::fill_n(term + i * depth, many, t[first + i]);
      }
      kernels::run(normalize, n * depth, y, x, factor, term);
      x += n * depth, y += n * depth;
    }
  });
  return 0;
}

void normalize_ops() {
  op<precalc_for_norm>("Normalization.precalc", DEFAULT, uses_zel);
  op<preprocess_bg_for_norm>("Preprocess_bg_for_norm");
  op<broadcast_bg_for_norm>("Broadcast_bg_for_norm");
  op<quant_norm_impl<QuantUint8>>("Normalize");
}

namespace rules {

// Replaces the client's op by "Normalize" on a flat input, with the pairs for T and A computed by
// ops of their own.
void normalize_rules() {
  // One gamma and one beta must serve a whole group.
  Cond const one_for_each_group = on_every_axis(
      [](int i) { return !is_listed("Axes", i) || (DIM("Gamma", i) == 1 && DIM("Beta", i) == 1); });
  // Scale 1 and offset 0, because mantissas and shifts are bare numbers.
  auto const pair = [](Tree t) { return encoded(QUInt16, 0, 1.0f, t); };
  // Outputs 0 and 1 belong to gamma, 2 and 3 to beta. Each is repeated to the input's whole shape,
  // though precalc reads just the front. That suffices, as the values are equal along the reduced
  // axes: for a 1 x 8 x 8 x 32 input reduced over axes 1 and 2, it reads the 32 at row 0, column
  // 0.
  auto const spread = [&](uint32_t k) {
    Tree const prepared = OUT(k, 4, Op("Preprocess_bg_for_norm", "Gamma", "Beta"));
    return shaped("In", pair(Op("Broadcast_bg_for_norm", shaped(k < 2 ? "Gamma" : "Beta", prepared))));
  };
  Tree const in = through("ForceFormat_Flat", "In");
  // The four outputs come in the order in which "Normalize" takes them: T's mantissa and shift,
  // then A's.
  auto const sums = [&](uint32_t k) {
    return shaped(reduce_keepdims_shape("In", "Axes"),
                  pair(OUT(k, 4,
                           Op("Normalization.precalc", in, spread(0), spread(1), spread(2), spread(3),
                              "Epsilon", reduction_plan("In", canonical_reduce_axes("Axes"))))));
  };
  rule(2001, Op("Normalization", "In", "Axes", "Gamma", "Beta", "Epsilon"),
       DTYPE("In") == QUint8 && one_for_each_group, Op("Normalize", in, sums(0), sums(1), sums(2), sums(3)));
}

}  // namespace rules
