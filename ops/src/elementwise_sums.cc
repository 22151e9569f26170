// Sums whose operands and result lie alike, of codes in fixed point; and weighted sums, of all tensors.
#include "include/log.h"
#include "include/op_unit.h"
#include "internal_includes/ewise_sums.h"
#include "internal_includes/real_op.h"
#include "kernels/elementwise.h"

// Derives the fixed-point factors of a sum, which the direct run, the prepared run and the cost
// function all depend on. An empty result means that the sum has no such factors: weighted_sum
// then goes by real numbers, fill hands back no function, and zel_add_cost answers with the
// fallback cost. Where there are factors, add_codes runs a kernel straight over the codes. The
// type of the output alone decides between the byte and the word derivation.
std::optional<SumFactors> sum_factors(LayoutTensor const& out, LayoutTensor const& a, LayoutTensor const& b,
                                      float weight_a, float weight_b) {
  // How many steps of the output one step of the operand is worth: scale 0.5 and weight 1 into an
  // output of scale 0.25 give 0.5 * 1 * 4 = 2.
  auto const ratio = [&](LayoutTensor const& in, float weight) {
    return in.interface_scale() * weight * out.interface_scale_recip();
  };
  SumRatios const r = {ratio(a, weight_a), ratio(b, weight_b), out.interface_offset(), a.interface_offset(),
                       b.interface_offset()};
  return out.def().dtype == DType::QUint8 ? sum_of_bytes(r) : sum_of_words(r);
}

int add_codes(kernels::view const& out, SumFactors const& f, kernels::view const& a, kernels::view const& b) {
  kernels::last_shift const last(f.offset, f.shift);
  // The casts narrow the factors to 16 bits, signed for bytes but unsigned with a separate flip
  // for wider codes, so the factors must have been derived for this same output type.
  if (out.order.bytes == 1)
    return each_element(out, kernels::elementwise_add_u8{int16_t(f.a), int16_t(f.b), last}, a, b);
  return each_element(out, kernels::elementwise_add_u16{uint16_t(f.a), uint16_t(f.b), f.flip, last}, a, b);
}

int weighted_sum(LayoutTensor& out, LayoutTensor const& a, LayoutTensor const& b, float weight_a,
                 float weight_b) {
  if (auto const factors = sum_factors(out, a, b, weight_a, weight_b))
    return add_codes(view_of(out), *factors, view_of(a), view_of(b));
  // The message does not end the run: sums of bytes and of words alike go on to the real numbers
  // below.
  if (out.def().dtype != DType::QUint8)
    log_line(out.def().layout.storage == LayoutDef::flat
                 ? "tarsine/ops/src/q_elementwise:275:add or sub q16 out of scaling range"
                 : "tarsine/ops/src/elementwise:212:add or sub q16 out of scaling range");
  auto const sum = [=](float x, float y) { return weight_a * x + weight_b * y; };
  return in_real_numbers(out, sum, a, b);
}

template <class T> int zel_add(T& out, T const& a, T const& b) { return weighted_sum(out, a, b, 1, 1); }

template <class T, class Sum>
int zel_wsum(T& out, T const& a, T const& b, Tensor const& scale_a, Tensor const& scale_b) {
  float const weight_a = value(scale_a), weight_b = value(scale_b);
  // There is no else, so the lines below are still compiled for the other types, though only
  // Tensor reaches them at run time.
  if constexpr (!std::is_same_v<T, Tensor>) return weighted_sum(out, a, b, weight_a, weight_b);
  auto const sum = [=](float x, float y) { return Sum()(weight_a * x, weight_b * y); };
  return in_real_numbers(out, sum, a, b);
}

// A sum that is worked out anew only when the graph is.
struct eltwiseAdd_params {
  SumFactors factors;
  kernels::view out, a, b;

  // The returned function captures nothing and finds its state through the pointer to this struct,
  // so the views stored here must still hold when it runs.
  pelk::RunFn fill(LayoutTensor& sum, LayoutTensor const& x, LayoutTensor const& y) {
    auto const f = sum_factors(sum, x, y, 1, 1);
    if (!f) return nullptr;
    *this = {*f, view_of(sum), view_of(x), view_of(y)};
    return [](void const* p, Graph*) {
      // Names are bound by position and must follow the order in which the fields are declared.
      auto const& [factors, out, a, b] = *static_cast<eltwiseAdd_params const*>(p);
      return add_codes(out, factors, a, b);
    };
  }
};

// Whether element i of one lies at the same place in its block as that of the other, for all of them.
static bool lie_alike(kernels::view const& a, kernels::view const& b) {
  // The mask keeps the place within a block, given extents that are powers of two. With an extent
  // of 8, starts 3 and 11 agree (3 ^ 11 = 8, 8 & 7 = 0), while 3 and 4 do not. Unequal sizes fail
  // first, which rules out broadcasting.
  for (int i = 0; i < 4; ++i)
    if (a.size[i] != b.size[i] || ((a.first[i] ^ b.first[i]) & (a.order.extent(i) - 1))) return false;
  return true;
}

// The value is the cost where blocks cannot simply be added to blocks.
static float zel_add_cost(Cost const& otherwise, Op const* op) {
  auto const& out = static_cast<LayoutTensor const&>(output_of(op));
  auto const& a = static_cast<LayoutTensor const&>(input_of(op, 0));
  auto const& b = static_cast<LayoutTensor const&>(input_of(op, 1));
  if (!lie_alike(view_of(out), view_of(a)) || !lie_alike(view_of(out), view_of(b))) return otherwise.value;
  if (!sum_factors(out, a, b, 1, 1)) {
    if (out.def().dtype != DType::QUint8)
      log_line("tarsine/ops/src/elementwise:469:add or sub q16 out of scaling range");
    return otherwise.value;
  }
  return output_elements(1, op);
}

void elementwise_sum_ops() {
  using namespace cls;
  // Nothing else adds what is in fast memory.
  Cost const or_another = {zel_add_cost, INFINITY}, in_any_case = {zel_add_cost, 0x1p50f};
  compiled<zel_add<QUint8Crouton>, eltwiseAdd_params>("Add", or_another, uses_zel);
  compiled<zel_add<QUint8Crouton_TCM>, eltwiseAdd_params>("Add.tcm", in_any_case, uses_zel);
  compiled<zel_add<QUint8WideCrouton>, eltwiseAdd_params>("Add", or_another, uses_zel);
  compiled<zel_add<QUint8WideCrouton_TCM>, eltwiseAdd_params>("Add.tcm", in_any_case, uses_zel);
  compiled<zel_add<QUint16Crouton_TCM>, eltwiseAdd_params>("Add.tcm", in_any_case, uses_zel);

  each_class<QuantUint8, QuantUint8_TCM, QUint8Crouton, QUint8Crouton_TCM, QUint8WideCrouton,
             QUint8WideCrouton_TCM>(
      []<class T>() { op<zel_wsum<T, add_operation<float>>>("WeightedSum", output_elements, uses_zel); });
  op<zel_wsum<Tensor, add_operation<float>>>("WeightedSum");
}
