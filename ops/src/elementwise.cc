// Two operands, element by element, in real numbers: every type and layout has these. The arithmetic on codes
// is in elementwise_sums.cc and q_elementwise.cc.
#include "kernels/elementwise.h"

#include "include/log.h"
#include "include/op_unit.h"
#include "internal_includes/ewise_sums.h"
#include "internal_includes/real_op.h"
#include "internal_includes/real_runs.h"

// Persisted, don't change: the names of the operations.
template <class T> struct sub_operation {
  T operator()(T a, T b) const { return a - b; }
};
template <class T> struct mul_operation {
  T operator()(T a, T b) const { return a * b; }
};
template <class T> struct div_operation {
  T operator()(T a, T b) const { return b == 0 ? 255 : a / b; }
};
template <class T> struct minimum_operation {
  T operator()(T a, T b) const { return kernels::minimum_of(a, b); }
};
template <class T> struct maximum_operation {
  T operator()(T a, T b) const { return kernels::maximum_of(a, b); }
};

// One line for each element of `out` that is divided by 0.
static void report_zeros(Tensor const& out, Tensor const& b) {
  coords const size = view_of(out).size;
  values divisor = b;
  if (empty(view_of(out)) || empty(divisor.at)) return;
  uint64_t uses = 1;
  for (int i = 0; i < 4; ++i)
    if (divisor.at.size[i] != size[i]) {
      uses *= size[i];
      divisor.at.size[i] = 1;
    }
  each_run(divisor.at.size, [&](coords at, coords run) {
    float real[run_length];
    read_run(divisor, at, run, real);
    for (uint64_t i = uses * uint64_t(std::count(real, real + run[2] * run[3], 0.0f)); i > 0; --i)
      log_line("tarsine/ops/src/elementwise:106:You shouldn't be dividing by 0... returning 255");
  });
}

// One body for all classes of an operation.
template <class F> static int in_reals(Tensor& out, Tensor const& a, Tensor const& b) {
  if constexpr (std::is_same_v<F, div_operation<float>>) report_zeros(out, b);
  return in_real_numbers(out, F(), a, b);
}
template <class T, class F> int elementwise_impl(T& out, T const& a, T const& b) {
  return in_reals<F>(out, a, b);
}

template <class F> static void real_ops(std::string_view name) {
  op<elementwise_impl<Tensor, F>>(name);
  op<elementwise_impl<cls::PlainFloat, F>>(name, SNAIL);
}

void elementwise_ops() {
  using namespace cls;
  real_ops<add_operation<float>>("Add");
  real_ops<sub_operation<float>>("Sub");
  real_ops<mul_operation<float>>("Mul");
  op<elementwise_impl<QUint16Crouton_TCM, mul_operation<float>>>("Mul", SNAIL);
  real_ops<div_operation<float>>("Div");
  real_ops<minimum_operation<float>>("Minimum");
  real_ops<maximum_operation<float>>("Maximum");
}
