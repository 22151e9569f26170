// Every channel of a pixel, multiplied by one of them: a picture and its mask in one tensor.
#include "include/op_unit.h"
#include "internal_includes/ewise_rules.h"
#include "internal_includes/real_op.h"

// The mask is a channel of the same tensor as x, so both codes are decoded with the input's
// encoding; only the product takes the output's.
template <class Code> struct masked_code {
  kernels::encoding in, out;
  Code operator()(Code x, Code mask) const { return out.encode<Code>(in.decode(x) * in.decode(mask)); }
};

template <class Code> static int mask_codes(values const& out, values const& in, values const& mask) {
  auto const encoding = [](Interface const& i) -> kernels::encoding {
    return {i.get_scale(), i.get_offset(), i.get_scale_recip()};
  };
  each(out.at, masked_code<Code>{encoding(*in.codes), encoding(*out.codes)}, in.at, mask.at);
  return 0;
}

// The output's size decides how many channels are read, counted from the input's first. The mask
// may lie beyond them: with 4 channels in, 3 out and channel 3, channels 0 to 2 are each
// multiplied by channel 3.
static int mask_by_channel(Tensor& out, Tensor const& in, uint32_t channel) {
  coords const size = view_of(out).size, pixels = {size[0], size[1], size[2], 1}, first = {0, 0, 0, channel};
  // Comes before the bounds checks, so an empty result succeeds whatever the channel is.
  if (empty(view_of(out))) return 0;
  if (!contains(in, {}, size) || !contains(in, first, pixels)) return status::error;
  values const data = part(in, {}, size), mask = part(in, first, pixels);
  auto const both_are = [&](DType type) {
    return in.get_dtype_intfc().dtype == type && out.get_dtype_intfc().dtype == type;
  };
  if (both_are(DType::QUint8)) return mask_codes<uint8_t>(out, data, mask);
  if (both_are(DType::QUInt16)) return mask_codes<uint16_t>(out, data, mask);
  // Floats end here, and so do codes whose type differs between input and output.
  return in_real_numbers(
      out, [](float x, float m) { return x * m; }, data, mask);
}
// Only the channel of the start is read; its other three numbers have no effect.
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
  // The whole input is multiplied first, the mask's channel by itself too, so that A_start still
  // fits the product when it is sliced.
  rule(2001, Op("Mul", picture, mask),
       DIM("B", 3) == 1 && DIM("A", 3) == DIM("*", 3) && DIM("In", 3) <= 4 && DIM("*", 3) != DIM("In", 3) &&
           same_pixels(0) && same_pixels(1) && same_pixels(2),
       Op("Slice_shape", shaped("In", Op("MaskingMul", "In", "B_start")), "A_start", gen_ShapeOf("*")));

  Tree const masked = Op("MaskingMul", "In", "Start");
  // Pieces by height can keep the same Start, since a pixel needs only its own channels and the
  // start's row is never read.
  split(2002, masked, 1, TILE_HEIGHT, {"In"});
  push_out(3001, {.op = masked, .data = {"In"}, .operands = flats});
}

}  // namespace rules
