// Functions of a byte, by a table that was made while the graph was prepared.
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/lookup_table.h"
#include "internal_includes/real_op.h"

using cls::QuantUint8;

template <class T> int table_lookup_impl_zel(T& out, T const& in, QuantUint8 const& lut) {
  tablegen_lut table;
  if (!record(lut, table) || !same_extents(out, in)) return status::error;
  return each_element(view_of(out), kernels::table_lookup(table.data()), view_of(in));
}

// It costs too much ever to be chosen, but a stored graph may name it.
template <class T> int table_lookup_impl(T& out, T const& in, QuantUint8 const& lut) {
  return table_lookup_impl_zel(out, in, lut);
}

// The table of two look-ups in turn, `inner` first.
int merge_table_impl(QuantUint8& out, QuantUint8 const& inner, QuantUint8 const& outer) {
  tablegen_lut first, second;
  if (!record(inner, first) || !record(outer, second)) return status::error;
  for (uint8_t& code : first) code = second[kernels::lut_index(code)];
  return store_lut(out, first);
}

void table_lookup_ops() {
  using namespace cls;
  each_class<QUint8Crouton, QUint8WideCrouton, QuantUint8, QUint8Crouton_TCM, QUint8WideCrouton_TCM,
             QuantUint8_TCM>(
      []<class T>() { op<table_lookup_impl_zel<T>>("TableLookup", output_elements, uses_zel); });
  op<merge_table_impl>("Merge_TableGen");
  op<table_lookup_impl<QuantUint8>>("TableLookup", SNAIL);
  op<table_lookup_impl<QUint8Crouton>>("TableLookup", SNAIL);
}

namespace rules {

void table_lookup_rules() {
  Tree const lookup = Op("TableLookup", "In", "LUT");

  // The entries of a table are codes of the output.
  fixed_encoding({"TableLookup"});

  rule(2004, Op("TableLookup", Op("TableLookup", "In", "InnerLUT"), "OuterLUT"),
       DTYPE("In") == QUint8 && DTYPE("*") == QUint8,
       through_table("In", Op("Merge_TableGen", "InnerLUT", "OuterLUT")));

  split(2008, lookup, 0, 1, {"In"});
  split(2008, lookup, 3, 256, {"In"});
  split(2008, lookup, 1, TILE_HEIGHT, {"In"});

  runs_in_vtcm({.op = lookup, .data = {"In"}});
}

}  // namespace rules
