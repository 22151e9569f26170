// An operation on real numbers, for ops whose data are often floats.
#pragma once
#include "include/tensor_access.h"

// out = f(in...) as `pointwise` has it, but floats are read and written where they lie. f is a function
// object from floats to a float.
template <class F, std::same_as<values>... In> int in_real_numbers(values const& out, F f, In const&... in) {
  auto const is_float = [](values const& v) {
    return v.codes == &pelk::plain_interface<PlainInterface<float>>;
  };
  if (!is_float(out) || !(is_float(in) && ...)) return pointwise(out, f, in...);
  each(out.at, f, in.at...);
  return 0;
}
