// Batch normalisation: x * weight + bias, mostly with one pair for each channel.
//
// With codes x, w of zeros z and steps s this is (x - z_in) * (w - z_w) + bias, in units of s_in * s_w. All
// but the product x * (w - z_w) is known while the graph is prepared, and goes into the bias that the ops
// take.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/ewise_rules.h"
#include "internal_includes/real_op.h"
#include "kernels/activations.h"

using cls::QuantInt16, cls::QuantInt32, cls::QuantUint8;

template <class T, class W, class B>
int batchnorm_impl(T& out, T const& in, W const& weights, B const& bias) {
  // The extents must be equal, so weights and bias can be spread over the input but never enlarge
  // the result.
  if (view_of(out).size != view_of(in).size) return status::error;
  return in_real_numbers(
      out, [](float x, float weight, float bias) { return x * weight + bias; }, in, weights, bias);
}

// ---- Constants

// Each weight without its zero, twice: 16-bit croutons hold two neighbours of a channel side by side.
template <class Out, class In> int preprocess_batchnorm_weight(Out& out, In const& in) {
  kernels::view const to = view_of(out), from = view_of(in);
  uint32_t const depth = from.size[3], room = to.size[3];
  // Halving the room avoids a doubled depth that could overflow. The depth of 0 in the second test
  // leaves only the other three axes to be compared.
  if (depth > room / 2 || !contains(out, {}, {from.size[0], from.size[1], from.size[2], 0}))
    return status::error;
  // The difference can be negative and needs more than 8 bits, hence 16-bit elements.
  auto const without_zero = [zero = in.interface_offset()](uint8_t code) { return int16_t(code - zero); };
  // Channel c goes to 2c and 2c + 1: with a zero of 128 the codes 130, 127 become 2, 2, -1, -1.
  for (uint32_t twin : {0, 1}) each(range(to, 3, twin, depth, 2), without_zero, from);
  fill(range(to, 3, 2 * depth, room - 2 * depth), 0);
  return 0;
}

// `out` has room for more channels than there are: those are 0.
template <class B>
int preprocess_batchnorm_bias(QuantInt32& out, B const& bias, QuantUint8 const& weights,
                              Tensor const& zero_in, Tensor const& zero_out, Tensor const& ratio) {
  kernels::view const to = view_of(out), of_weights = view_of(weights), of_bias = view_of(bias);
  uint32_t const longer = std::max(of_weights.size[3], of_bias.size[3]), room = to.size[3];
  coords size = to.size;
  // If weights and bias both have a depth of 1, the size stays that of `out`, and the single pair
  // is spread over its whole depth.
  if (longer > 1) size[3] = longer;
  // An operand may have an extent of 1, which is repeated, or the full one.
  auto const fits = [&](kernels::view const& v) {
    for (int i = 0; i < 4; ++i)
      if (v.size[i] != 1 && v.size[i] != size[i]) return false;
    return true;
  };
  if (size[3] > room || !fits(of_weights) || !fits(of_bias)) return status::error;

  // As numbers that wrap.
  uint32_t const from_zero = kernels::to_int(std::round(std::trunc(value(zero_out)) / value(ratio)));
  uint32_t const zero = whole_value(zero_in);
  // Since (x - z_in) * (w - z_w) is x * (w - z_w) + z_in * (z_w - w), the second part belongs to
  // the bias. With z_in = 10, z_w = 128, w = 130, bias 50, a ratio of 0.5 and an output zero of 20
  // this gives 50 + 40 - 20 = 70. For x = 30 the op then has (30 * 2 + 70) * 0.5 = 65, just as (20
  // * 2 + 50) * 0.5 + 20.
  auto const complete = [=, zero_w = weights.interface_offset()](int32_t bias, uint8_t weight) {
    return int32_t(uint32_t(bias) + from_zero + uint32_t(zero_w - weight) * zero);
  };
  values const channels = part(out, {}, size);
  pointwise(channels, std::identity(), bias);
  // Works in place on what the line before wrote, so the bias has to be there first.
  each(channels.at, complete, channels.at, of_weights);
  fill(range(to, 3, size[3], room - size[3]), 0);
  return 0;
}

// ---- In fixed point

namespace {

// The factor from sums to output codes.
float factor_of(LayoutTensor const& out, LayoutTensor const& in, LayoutTensor const& weights) {
  // Sums have the step s_in * s_w; dividing by the step of the output gives its codes.
  return in.interface_scale() * weights.interface_scale() * out.interface_scale_recip();
}

// (x * (weight - zero_w) + bias) * factor.
class scaled_sum {
 public:
  // The zero is cut to 8 bits, the range of the weights' codes.
  scaled_sum(float factor, int32_t zero_w)
      : factor_(kernels::long_fixed_of(factor, 31)), zero_w_(uint8_t(zero_w)) {}
  uint8_t operator()(uint8_t x, uint8_t weight, int32_t bias) const {
    // The product is at most 65025 in size, and the bias is added in 64 bits, so nothing wraps
    // before the sum is saturated.
    int64_t const sum = kernels::saturate<int32_t>(int64_t(x * (weight - zero_w_)) + bias);
    // What is larger before it is shifted, saturates afterwards.
    int64_t const shifted = std::clamp<int64_t>(sum << factor_.up, INT32_MIN, INT32_MAX);
    // Adding 1 << 30, half of what the shift divides by, rounds to the nearest code: with `up` 0
    // and a fraction of 1 << 30 the sum 131 gives 66. No output zero is added, as the bias already
    // holds it.
    return kernels::saturate<uint8_t>((shifted * factor_.fraction + (1 << 30)) >> 31);
  }

 private:
  kernels::long_fixed factor_;
  int zero_w_;
};

}  // namespace

template <class T, class W, class B>
int batchnorm_opt_impl(T& out, T const& in, W const& weights, B const& bias) {
  kernels::view const to = view_of(out), from = view_of(in);
  if (to.size != from.size) return status::error;
  // The bias must come from preprocess_batchnorm_bias, because the zero of the input is not
  // subtracted here. The weights still have theirs, which scaled_sum takes away.
  each(to, scaled_sum(factor_of(out, in, weights), weights.interface_offset()), from, view_of(weights),
       view_of(bias));
  return 0;
}

template <class T, class W, class B>
int batchnorm_w1x1x1xd_impl(T& out, T const& in, W const& weights, B const& bias) {
  kernels::view const to = view_of(out), from = view_of(in), factors = view_of(weights),
                      offsets = view_of(bias);
  uint32_t const depth = to.size[3];
  // Weights are stored twice, so half their depth has to reach that of the output. Both constants
  // may be deeper, as they are padded.
  if (to.size != from.size || factors.size[3] / 2 < depth || offsets.size[3] < depth) return status::error;
  auto const scale = kernels::scaling::of_product<ElementOf<T>>(factor_of(out, in, weights));
  // A step of 2 reads the first of each pair of equal weights.
  each(to, kernels::batchnorm_w1<ElementOf<T>>(scale), from, range(factors, 3, 0, depth, 2),
       range(offsets, 3, 0, depth));
  return 0;
}

void batchnorm_ops() {
  using namespace cls;
  op<batchnorm_impl<Tensor, Tensor, Tensor>>("Batchnorm");
  each_class<QUint16Crouton, QUint16Crouton_TCM, QUint8Crouton, QUint8Crouton_TCM, QUint8WideCrouton,
             QUint8WideCrouton_TCM>([]<class T>() {
    op<batchnorm_w1x1x1xd_impl<T, QuantInt16, QuantInt32>>("Batchnorm.w1x1x1xd.opt", SNAIL, uses_zel);
  });
  each_pair<OutIn<QuantUint8, QuantUint8>, OutIn<QUint8Crouton, QuantUint8>,
            OutIn<QuantUint8_TCM, QuantUint8_TCM>, OutIn<QUint8Crouton_TCM, QuantUint8>,
            OutIn<QUint8WideCrouton, QuantUint8>, OutIn<QUint8WideCrouton_TCM, QuantUint8>>(
      []<class T, class W>() {
        op<batchnorm_opt_impl<T, W, QuantInt32>>("Batchnorm.opt", DEFAULT, uses_zel);
      });
  each_class<QuantInt32, QuantUint8, QuantInt8, QuantInt32_TCM, QuantUint8_TCM>(
      []<class B>() { op<preprocess_batchnorm_bias<B>>("bn.preprocess_batchnorm_bias"); });
  op<preprocess_batchnorm_weight<QuantInt16, QuantUint8>>("bn.preprocess_batchnorm_weight");
}

namespace rules {

namespace {

Trees const operands = list("Act", "Weights", "Bias");
Tree const batchnorm = Op("Batchnorm", operands);

void client_op() {
  Tree const named = Op("TKA_Batchnorm", operands);
  // This looks for the TKA_ names, so it has to run before the rule of 1000 replaces them.
  drop_clamp(0, Op("TKA_Relu", LET("Norm", named)), 0.0f, INFINITY,
             has_unsigned_codes("*") && DTYPE("Norm") == DTYPE("*"), named, when_fold_relu);

  // Comes before the rule of 1000, which takes each "TKA_Batchnorm" without a condition.
  rule(500, Op("TKA_Batchnorm", "Act", constant("Weights"), constant("Bias")),
       is_single("Weights") && is_single("Bias"),
       Op("Power", "Act", gen_ConstArr_f32(1.0f, 1), "Weights", "Bias"));
  rule(1000, named, ALWAYS, batchnorm);
}

Cond const codes_in_bias = DTYPE("Bias") == QInt32 || DTYPE("Bias") == QUint8 || DTYPE("Bias") == QInt8;
Real const product = STEPSIZE("Act") * STEPSIZE("Weights");

// Where sums have no room for the bias and the output's code of 0. That is settled while the bias is whole:
// pieces have slices of it.
void in_real_numbers() {
  // The output's code of 0 as a real number: a zero of 128 with a step of 0.5 is 64.0, which
  // counts as 64000 in sums with a step of 0.001.
  Real const zero = FLOAT(ZERO_OFFSET("*")) * STEPSIZE("*");
  Tree const real_bias = shaped("Bias", encoded(Float32, 0, 1.0f, Op("Dequantize", "Bias")));
  // A Float32 bias no longer satisfies codes_in_bias. This rule therefore does not match again,
  // nor do those in fixed point, and "Batchnorm" itself does the work.
  rule(2000, batchnorm,
       has_unsigned_codes("Act") && codes_in_bias && !has_room_in_sums("Bias", zero, product),
       Op("Batchnorm", "Act", "Weights", real_bias));
}

void in_fixed_point() {
  // The last operand is the ratio by which preprocess_batchnorm_bias divides the output's zero, to
  // bring it into units of the sums.
  Tree const bias =
      Op("bn.preprocess_batchnorm_bias", "Bias", "Weights", gen_ConstScalar_i32(ZERO_OFFSET("Act")),
         gen_ConstScalar_i32(ZERO_OFFSET("*")), gen_ConstScalar_f32(product / STEPSIZE("*")));
  // The zero is 0 and the step that of the products, so the ops can add the bias to them directly.
  auto const prepared = [&](Tree shape) { return encoded(QInt32, 0, product, shaped(shape, bias)); };
  Cond const one_type = DTYPE("*") == DTYPE("Act");

  // One weight and one bias for each channel.
  Size const depth = DIM("Weights", 3);
  // 20 channels need 40 places and get 64, of which the last 24 are 0; their bias gets 32. The
  // step stays and the zero is 0, as it has been subtracted from the codes.
  Tree const weights = encoded(
      QInt16, 0, STEPSIZE("Weights"),
      shaped(gen_Shape(1, 1, 1, ROUNDUP(2 * depth, 32)), Op("bn.preprocess_batchnorm_weight", "Weights")));
  rule(2005, batchnorm,
       has_unsigned_codes("Act") && one_type && DTYPE("Weights") == QUint8 && codes_in_bias &&
           is_vector("Weights") && is_vector("Bias") && depth != 1 && depth == DIM("Bias", 3),
       Op("Batchnorm.w1x1x1xd.opt.tmp", like("Act", Op("AlignedSlice", "Act", gen_Shape(0, 0, 0, 0))),
          weights, prepared(gen_Shape(1, 1, 1, ROUNDUP(depth, 32)))));
  // What the rule of 2005 left over, for bytes only: single weights or whole tensors of them. The
  // bias gets the shape of "Act", one number for each element.
  rule(2006, batchnorm,
       DTYPE("Act") == QUint8 && one_type && DTYPE("Weights") == QUint8 && has_zero("Weights") &&
           codes_in_bias,
       Op("Batchnorm.opt", "Act", "Weights", prepared(gen_ShapeOf("Act"))));

  // The prepared bias contains the zero of the output in terms of its step, so another encoding of
  // the result would no longer agree with it.
  fixed_encoding({"Batchnorm.opt", "Batchnorm.w1x1x1xd.opt.tmp", "Batchnorm.w1x1x1xd.opt"});
}

}  // namespace

void batchnorm_rules() {
  client_op();

  // The code -3 becomes 125, and 125 - 128 is -3 again. The ops in fixed point know only unsigned
  // weights, so this has to precede them.
  rule(2000, batchnorm, DTYPE("Weights") == QInt8 && ZERO_OFFSET("Weights") == 0,
       Op("Batchnorm", "Act",
          shaped("Weights", encoded(QUint8, 128, STEPSIZE("Weights"), Op("Cast", "Weights"))), "Bias"));
  in_real_numbers();
  std::vector const all = {"Act", "Weights", "Bias"};
  // The splits come before 2005, while the op still has its first name and the constants are not
  // yet prepared; each piece then prepares its own slices.
  split_elements(2001, batchnorm, 0, 1, all);
  split_elements(2002, batchnorm, 1, TILE_HEIGHT, all);
  split_elements(2004, batchnorm, 3, 256, all);
  in_fixed_point();

  // It runs on croutons: in VTCM, if that has room.
  Tree const by_channel = Op("Batchnorm.w1x1x1xd.opt.tmp", operands);
  VtcmForm const form = {.op = by_channel, .data = {"Act"}, .name = "Batchnorm.w1x1x1xd.opt"};
  rule(4003, by_channel, ALWAYS, Op(form.name, through("ForceFormat_Crouton", "Act"), "Weights", "Bias"));
  // Of the same priority as the rule above but added later, so it is tried first; the other one
  // remains for what does not satisfy `works`. Both drop ".tmp" from the name and so match only
  // once.
  rule(4003, by_channel, works(form),
       Op(croutons.out_of, Op(form.name, through(croutons.into, "Act"), "Weights", "Bias")));
  pull_in(4010, {.op = Op("Batchnorm.opt", operands), .data = {"Act"}});
}

}  // namespace rules
