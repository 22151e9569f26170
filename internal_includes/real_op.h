// Operations on elements, for ops whose operands may not fit each other.
#pragma once
#include "include/tensor_access.h"

// Both return the status of the op: an error where an operand has no element at all for an output that has
// some, which then keeps its old ones.

// `each`, on stored elements.
template <class F, class... Views>
int each_element(kernels::view const& out, F const& f, Views const&... in) {
  if (!empty(out) && (empty(in) || ...)) return status::error;
  each(out, f, in...);
  return 0;
}

// out = f(in...) as `pointwise` has it, but floats are read and written where they lie. f is a function
// object from floats to a float.
template <class F, class... In> int in_real_numbers(values const& out, F f, In const&... in) {
  auto const is_float = [](values const& v) {
    return v.codes == &pelk::plain_interface<PlainInterface<float>>;
  };
  auto const run = [&](auto const&... v) -> int {
    if (is_float(out) && (is_float(v) && ...)) return each_element(out.at, f, v.at...);
    return pointwise(out, f, v...);
  };
  return run(values(in)...);
}
