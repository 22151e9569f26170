// Every channel of a pixel, multiplied by one of them: a picture and its mask in one tensor.
#include "include/op_unit.h"
#include "internal_includes/ewise_rules.h"
#include "kernels/elementwise.h"

// Two codes of one encoding. The differences to 0 are halved, so that their product fits.
template <class Code> struct masked_code {
  using Half = std::make_signed_t<Code>;
  using Product = std::conditional_t<sizeof(Code) == 1, int16_t, int32_t>;
  int zero_in, multiplier, shift, offset;

  Code operator()(Code x, Code mask) const {
    int64_t const product = int64_t(half(x)) * half(mask);
    int64_t const scaled = kernels::saturate<Product>((2 * product * multiplier + (1 << 15)) >> 16);
    int64_t const sum = kernels::saturate<Product>(scaled + offset);
    return kernels::saturate<Code>(kernels::round_shift(sum, shift));
  }
  Half half(Code code) const { return Half((int64_t(code) - zero_in) >> 1); }
};

// In fixed point, where gain and zero leave room for it.
template <class Code> static bool mask_codes(values const& out, values const& in, values const& mask) {
  using Product = typename masked_code<Code>::Product;
  float const gain = 4 * in.codes->get_scale() * in.codes->get_scale() * out.codes->get_scale_recip();
  auto const [mantissa, exponent] = kernels::fixed_of(gain);
  if (!(gain < 1) || exponent > 0 || exponent < -15) return false;
  int64_t const offset = int64_t(out.codes->get_offset()) * (1 << -exponent);
  if (offset != Product(offset)) return false;
  each(out.at, masked_code<Code>{in.codes->get_offset(), mantissa, -exponent, int(offset)}, in.at, mask.at);
  return true;
}

static int mask_by_channel(Tensor& out, Tensor const& in, uint32_t channel) {
  coords const size = view_of(out).size, pixels = {size[0], size[1], size[2], 1}, first = {0, 0, 0, channel};
  if (empty(view_of(out))) return 0;
  if (!contains(in, {}, size) || !contains(in, first, pixels)) return status::error;
  values const data = part(in, {}, size), mask = part(in, first, pixels);
  if (channel == 3 && size[3] == 4) {
    DType const from = in.get_dtype_intfc().dtype, to = out.get_dtype_intfc().dtype;
    if (from == DType::QUint8 && to == from && mask_codes<uint8_t>(out, data, mask)) return 0;
    if (from == DType::QUInt16 && to == from && mask_codes<uint16_t>(out, data, mask)) return 0;
  }
  return pointwise(
      out, [](float x, float m) { return x * m; }, data, mask);
}
template <class T> int fancymul_impl(T& out, T const& in, Shape4 const& mask_start) {
  return mask_by_channel(out, in, mask_start.dims[3]);
}

void masking_mul_ops() {
  using namespace cls;
  each_class<QuantUint8_TCM, QuantUint16_TCM, QuantUint8, QuantUint16>(
      []<class T>() { op<fancymul_impl<T>>("MaskingMul", SNAIL, uses_zel); });
  op<fancymul_impl<Tensor>>("MaskingMul");
}

namespace rules {

void masking_mul_rules() {
  // A product of two slices of one picture, one of them a single channel of the same pixels.
  Tree const picture = LET("A", Op("Slice_shape", "In", "A_start", "A_size")),
             mask = LET("B", Op("Slice_shape", "In", "B_start", "B_size"));
  auto const same_pixels = [](int axis) {
    return DIM("A_start", axis) == DIM("B_start", axis) && DIM("B", axis) == DIM("*", axis) &&
           DIM("A", axis) == DIM("*", axis);
  };
  rule(2001, Op("Mul", picture, mask),
       DIM("B", 3) == 1 && DIM("A", 3) == DIM("*", 3) && DIM("In", 3) <= 4 && DIM("*", 3) != DIM("In", 3) &&
           same_pixels(0) && same_pixels(1) && same_pixels(2),
       Op("Slice_shape", shaped("In", Op("MaskingMul", "In", "B_start")), "A_start", gen_ShapeOf("*")));

  Tree const masked = Op("MaskingMul", "In", "Start");
  split(2002, masked, 1, TILE_HEIGHT, {"In"});
  push_out(3001, {.op = masked, .data = {"In"}, .operands = flats});
}

}  // namespace rules
