// Shows what an encoding does to numbers: they are written in one, and read back into another tensor.
#include "include/op_unit.h"

template <class Codes, class Numbers, class In>
int quant_for_test_impl(Codes& codes, Numbers& numbers, In const& in) {
  if (view_of(codes).size != view_of(in).size || view_of(numbers).size != view_of(in).size)
    return status::error;
  assign_repeated(codes, in);
  return assign_repeated(numbers, codes);
}

void quantize_for_test_ops() { op<quant_for_test_impl<Tensor, Tensor, Tensor>>("QuantizeForTest"); }
