// Square roots: of bytes through a table, of words one by one.
#include "include/rule_families.h"
#include "internal_includes/lookup_table.h"
#include "internal_includes/real_op.h"
#include "kernels/elementwise.h"

int sqrt_tablegen_impl(cls::QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset) {
  return make_lut_from_function(out, stepsize, zero_offset, sqrtf);
}

static int sqrt_of_words(LayoutTensor& out, LayoutTensor const& in) {
  float const gain = out.interface_scale_recip() * std::sqrt(in.interface_scale());
  kernels::sqrt_u16 const root = {gain, in.interface_offset(), out.interface_offset()};
  return same_extents(out, in) ? each_element(view_of(out), root, view_of(in)) : status::error;
}
template <class T> int sqrt_tile_impl_16b(T& out, T const& in) { return sqrt_of_words(out, in); }

void sqrt_ops() {
  using namespace cls;
  op<sqrt_tablegen_impl>("Sqrt_TableGen");
  each_class<QuantUint16, QUint16Crouton, QuantUint16_TCM, QUint16Crouton_TCM>(
      []<class T>() { op<sqrt_tile_impl_16b<T>>("Sqrt", SNAIL, uses_zel); });
}

namespace rules {

void sqrt_rules() {
  Tree const root = Op("Sqrt", "X");
  rule(1000, Op("TKA_ElementWiseSquareRoot", "X"), ALWAYS, root);
  rule(2000, root, DTYPE("X") == QUint8 && DTYPE("*") == QUint8, table_lookup("X", "Sqrt_TableGen"));
  Cond const words = DTYPE("X") == QUInt16 && DTYPE("*") == QUInt16;
  split(2002, root, 0, 1, {"X"}, words);
  split(2002, root, 3, 256, {"X"}, words);
  split(2003, root, 1, TILE_HEIGHT, {"X"}, words);
  runs_in_vtcm({.op = root, .data = {"X"}});
}

}  // namespace rules
