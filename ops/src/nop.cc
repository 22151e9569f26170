// Ops that pass their input on, if need be in another layout, shape or encoding.
#include "include/op_unit.h"
#include "include/rule_families.h"
#include "include/rule_shapes.h"

template <class Out, class In> int nop_impl(Out& out, In const& in) {
  if (empty(view_of(in))) clear(out);  // a shape has extents, but no elements
  return assign_reshaped(out, in);
}

// The same codes, whatever the output takes them to mean.
template <class Out, class In> int null_requant_impl(Out& out, In const& in) {
  auto const to = front(out, in);
  if (!to) return status::error;
  copy(to->at, view_of(in));
  return 0;
}

void nop_ops() {
  using namespace cls;
  op<nop_impl<Tensor, Tensor>>("Nop");
  op<nop_impl<Tensor, Tensor>>("*Nop");
  each_class<QuantUint8, QuantUint8_TCM>(
      []<class T>() { op<null_requant_impl<T, T>>("NullRequant", DEFAULT, uses_zel); });
  each_class<QUint8Crouton, QUint8WideCrouton>([]<class T>() {
    op<nop_impl<QuantUint8, T>>("crt_to_qu8");
    op<nop_impl<T, QuantUint8>>("qu8_to_crt");
  });
  op<nop_impl<QuantUint16, QUint16Crouton>>("crt_to_qu16");
  op<nop_impl<QUint16Crouton, QuantUint16>>("qu16_to_crt");
}

namespace rules {

void nop_rules() {
  rule(2009, Op("InhibitConstProp", "In"), ALWAYS, Op("*Nop", "In"));

  fixed_encoding({"NullRequant"});
  Tree const null_requant = Op("NullRequant", "In");
  split(4102, null_requant, 3, 256, {"In"});
  split(4102, null_requant, 1, TILE_HEIGHT, {"In"});
}

}  // namespace rules
