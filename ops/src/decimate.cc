// Every so many rows and columns of an image.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "internal_includes/pooling.h"

namespace {

// The elements that stay, or nothing where the tensors or strides don't fit each other.
std::optional<values> kept(Tensor const& out, Tensor const& in, Shape4 const& stride) {
  coords const to = view_of(out).size, from = view_of(in).size;
  uint32_t const rows = stride.dim(1), columns = stride.dim(2);
  // Rounds up without adding first, which could overflow: of 5 rows with stride 2, rows 0, 2 and 4
  // stay, thus 3. The test for zero strides below has to come before its calls, as it divides by
  // them.
  auto const left = [](uint32_t n, uint32_t every) { return n / every + (n % every != 0); };
  if (rows == 0 || columns == 0 ||
      to != coords{from[0], left(from[1], rows), left(from[2], columns), from[3]})
    return std::nullopt;
  // Element (h, w) of this part is element (h * rows, w * columns) of the input.
  return part(in, {}, to, {1, rows, columns, 1});
}

int quantized(LayoutTensor& out, LayoutTensor const& in, Shape4 const& stride) {
  auto const from = kept(out, in, stride);
  if (!from) return status::error;
  kernels::view const v = view_of(in);
  float const ratio = ratio_of_steps(in, out);
  // Where both encodings are equal, the codes can be copied as they are and need no scaling.
  bool const to_codes = !out.interface()->compare_equal(*in.interface());
  // The vector unit takes every second row, from the first row of a block on.
  bool const known = v.order.bytes == 1 && stride.dim(1) == 2 && stride.dim(2) <= 2 && starts_at_block(v) &&
                     ratio >= 1 / 256.0f && ratio < 64;
  // The slower way has no limits on strides, layout or ratio, so all that the vector unit doesn't
  // take ends here, codes of 16 bits included.
  if (!to_codes || !known) return assign_repeated(out, *from);
  bool const rounds = stride.dim(2) == 1 || v.order != kernels::tall_8;
  // The strides reach the kernel only through from->at; the scaling holds just the ratio, the two
  // zeros and the rounding.
  requant_blocks(view_of(out), from->at,
                 {kernels::scaling::of_code(ratio), in.interface_offset(), out.interface_offset(), rounds});
  return 0;
}

// Counts what is written, not what is skipped: an output of 1 x 8 x 8 x 32 costs 2048 / 64 = 32
// under any strides.
float by_elements(Cost const&, Op const* op) {
  auto const [b, h, w, d] = view_of(output_of(op)).size;
  return float(uint32_t(b * h * w * d)) / 64;
}

}  // namespace

template <class T> int decimate_impl(T& out, T const& in, Shape4 const& stride) {
  // Only codes have a step and a zero that may differ between input and output. Other types go
  // straight to the plain copy, after the same check of shapes.
  if constexpr (pelk::tensor_kind<T>.dtype == DType::QUint8 || pelk::tensor_kind<T>.dtype == DType::QUInt16)
    return quantized(out, in, stride);
  auto const from = kept(out, in, stride);
  return from ? assign_repeated(out, *from) : status::error;
}

void decimate_ops() {
  using namespace cls;
  Cost const cost = {by_elements, 1};
  op<decimate_impl<Tensor>>("Decimate");
  op<decimate_impl<Tensor>>("Decimate.tcm");
  each_pair<OutIn<QUint8Crouton, QUint8Crouton_TCM>, OutIn<QUint8WideCrouton, QUint8WideCrouton_TCM>,
            OutIn<QUint16Crouton, QUint16Crouton_TCM>, OutIn<F16Crouton, F16Crouton_TCM>>(
      [&]<class Main, class Vtcm>() {
        op<decimate_impl<Main>>("Decimate", cost, uses_zel);
        op<decimate_impl<Vtcm>>("Decimate.tcm", cost, uses_zel);
      });
}

namespace rules {

void decimate_rules() {
  // The name must be one that decimate_ops registers, with the same operands in the same order.
  runs_on_croutons_in_vtcm({.op = Op("Decimate", "In", "Stride"), .data = {"In"}, .name = "Decimate.tcm"});
}

}  // namespace rules
