// Operands that are one number, stored as such:
//
//   int params_impl(cls::PlainFloat& out, cls::Int32 const& sums, Number<DType::Int32> const& count);
#pragma once
#include "include/op_unit.h"

namespace pelk {
template <DType D>
inline constexpr TensorKind tensor_kind<TensorSclrDT<D>> = {nullptr, D, is_exactly<TensorSclrDT<D>>, nullptr};
}  // namespace pelk

template <DType D> using Number = TensorSclrDT<D>;
