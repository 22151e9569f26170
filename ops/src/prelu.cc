// Numbers below 0 times a slope, of each channel or even of each element.
#include "include/op_unit.h"
#include "include/rule_shapes.h"
#include "internal_includes/ewise_rules.h"
#include "internal_includes/real_op.h"
#include "kernels/activations.h"

using cls::Int32;

namespace {

// The plain computation, which the faster ways fall back on. NaN and 0 fail the comparison and
// pass through unchanged.
int by_slopes(Tensor& out, Tensor const& in, Tensor const& alpha) {
  return in_real_numbers(
      out, [](float x, float slope) { return 0 > x ? x * slope : x; }, in, alpha);
}

// A slope that had no room in its word was cut off.
bool has_room(uint32_t word) {
  // The limits are what saturation leaves behind in fastprelu_scalegen. A slope that hits a limit
  // exactly is refused too, which merely sends it to by_slopes.
  int16_t const below = int16_t(word >> 16);
  return below != INT16_MIN && below != INT16_MAX;
}

// Alpha comes along although `scale` already holds the slopes, because by_slopes needs the real
// ones when the words can't be used.
int by_words(LayoutTensor& out, LayoutTensor const& in, Int32 const& shift, Int32 const& scale,
             Tensor const& alpha) {
  kernels::view const to = view_of(out), from = view_of(in), words = view_of(scale);
  bool const fits =
      to.size == from.size && words.size == coords{1, 1, 1, to.size[3]} && !empty(view_of(shift));
  auto const all_have_room = [&] {
    for (uint32_t c = 0; c < to.size[3]; ++c)
      if (!has_room(*words.at<uint32_t>({0, 0, 0, c}))) return false;
    return true;
  };
  // The order matters: `fits` establishes that there is a word for each channel before
  // all_have_room reads them.
  if (!fits || !all_have_room()) return by_slopes(out, in, alpha);
  // The factors were made as ratio * 2^(15 - steps), so 15 - steps bits have to go again. With a
  // ratio of 2, steps is 1 and the factor 32768: a code 3 above zero gives 98304, and 14 bits less
  // make it 6.
  int32_t const steps = *view_of(shift).at<int32_t>({});
  each(to,
       kernels::prelu_u16{15 - std::clamp(steps, 0, 15), uint16_t(in.interface_offset()),
                          uint16_t(out.interface_offset())},
       from, words);
  return 0;
}

}  // namespace

template <class T, class Alpha> int prelu_impl(T& out, T const& in, Alpha const& alpha) {
  return by_slopes(out, in, alpha);
}

// How far the ratio of the step sizes must be halved to be a fraction.
int fastprelu_shamt(Int32& out, Tensor const& step_in, Tensor const& step_out) {
  if (empty(view_of(out))) return status::error;
  int32_t halvings = 0;
  // A ratio of 3 goes to 1.5 and 0.75, so the result is 2. Once the ratio is at most 1, the factor
  // for codes above zero is at most 0x8000 and fits its 16 bits.
  for (float ratio = value(step_in) / value(step_out); ratio > 1 && halvings < 15; ratio /= 2) ++halvings;
  *view_of(out).at<int32_t>({}) = halvings;
  return 0;
}

// A word for each channel: the factors of the codes above zero, and counted downwards, of those below.
int fastprelu_scalegen(Int32& out, Tensor const& alpha, Tensor const& step_in, Tensor const& step_out,
                       Tensor const& shift) {
  kernels::view const words = view_of(out);
  uint32_t const slopes = view_of(alpha).size[3];
  if ((slopes != 1 && slopes != words.size[3]) || words.size != coords{1, 1, 1, words.size[3]})
    return status::error;
  // With a ratio of 1.5 and a shift of 1 this is 0.75 * 32768 = 24576.
  float const above =
      value(step_in) / (value(step_out) * std::ldexp(1.0f, kernels::to_int(value(shift)))) * 0x1p15f;
  auto const cut_off = [](float x) { return kernels::to_int(std::trunc(x)); };
  for (uint32_t c = 0; c < words.size[3]; ++c) {
    // Taken from `above` before that is cut off, so its rounding doesn't enter. If `above` is
    // 24576, a slope of 0.25 gives -6144 and the word 0xE8006000. A slope of 2 gives -49152, which
    // saturates, and has_room then refuses it.
    float const below = above * -value(alpha, {0, 0, 0, slopes == 1 ? 0 : c});
    *words.at<uint32_t>({0, 0, 0, c}) = uint32_t(kernels::saturate<int16_t>(cut_off(below))) << 16 |
                                        kernels::saturate<uint16_t>(cut_off(above));
  }
  return 0;
}

template <class T>
int fastprelu16_impl(T& out, T const& in, Int32 const& shift, Int32 const& scale, Tensor const& alpha) {
  return by_words(out, in, shift, scale, alpha);
}
// Takes the same operands as the fixed-point kernel but ignores two of them, so a FastPRelu node
// can also run on the other layouts.
template <class T>
int fastprelu16_fallback(T& out, T const& in, Int32 const&, Int32 const&, Tensor const& alpha) {
  return by_slopes(out, in, alpha);
}

void prelu_ops() {
  using namespace cls;
  op<fastprelu_scalegen>("FastPRelu_ScaleGen");
  op<fastprelu_shamt>("FastPRelu_Shamt");
  op<fastprelu16_impl<QUint16Crouton>>("FastPRelu", SNAIL, uses_zel);
  op<fastprelu16_impl<QUint16Crouton_TCM>>("FastPRelu.tcm", SNAIL, uses_zel);
  op<fastprelu16_fallback<QuantUint16>>("FastPRelu");
  op<fastprelu16_fallback<QuantUint16_TCM>>("FastPRelu");
  op<prelu_impl<QUint16Crouton_TCM, Tensor>>("PRelu.tcm", SNAIL);
  op<prelu_impl<QUint16Crouton, PlainFloat>>("PRelu");
  op<prelu_impl<PlainFloat, PlainFloat>>("PRelu", SNAIL);
  op<prelu_impl<Tensor, Tensor>>("PRelu");
}

namespace rules {

void prelu_rules() {
  Tree const prelu = Op("PRelu", "X", "Alpha");
  rule(1000, Op("TKA_Prelu", "X", "Alpha"), ALWAYS, prelu);
  // A byte with one slope goes through a table.
  rule(2000, prelu, DTYPE("X") == QUint8 && same_shape("X", "*") && is_single("Alpha"),
       Op("LeakyRelu", "X", "Alpha"));
  // An element depends on nothing but its own slope, so the work can be cut along these axes.
  // Alpha is listed as well, because it may extend along them.
  split_elements(2003, prelu, 0, 1, {"X", "Alpha"});
  split_elements(2004, prelu, 3, 256, {"X", "Alpha"});
  split_elements(2008, prelu, 1, TILE_HEIGHT, {"X", "Alpha"});

  // Codes of 16 bits with a slope for each channel.
  Cond const by_channel = is_single("Alpha") || (is_vector("Alpha") && DIM("Alpha", 3) == DIM("X", 3));
  Trees const steps = list(gen_ConstScalar_f32(STEPSIZE("X")), gen_ConstScalar_f32(STEPSIZE("*")));
  auto const integers = [](Size n, Tree op) {
    return shaped(gen_Shape(1, 1, 1, n), encoded(Int32, 0, 1.0f, op));
  };
  Tree const shift = integers(1, Op("FastPRelu_Shamt", steps));
  // One and the same shift goes to the factors and to the kernel, which must undo exactly what was
  // scaled. A single slope still gets a word for each channel of X, as by_words demands.
  rule(3000, prelu,
       by_channel && DTYPE("X") == QUInt16 && DTYPE("*") == QUInt16 && has_zero("X") && has_zero("*"),
       Op("FastPRelu", "X", shift, integers(DIM("X", 3), Op("FastPRelu_ScaleGen", "Alpha", steps, shift)),
          "Alpha"));
  // The words contain the ratio of the step sizes, so they would be wrong for any other encoding
  // of X or the result.
  fixed_encoding({"FastPRelu", "FastPRelu.tcm"});

  // The type is limited because "PRelu.tcm" is registered for a 16-bit crouton class alone.
  pull_in(4010, {.op = prelu, .data = {"X"}, .name = "PRelu.tcm", .when = DTYPE("X") == QUInt16});
  pull_in(4010,
          {.op = Op("FastPRelu", "X", "Shift", "Scale", "Alpha"), .data = {"X"}, .name = "FastPRelu.tcm"});
}

}  // namespace rules
