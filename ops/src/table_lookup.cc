// Functions of a byte, by a table that was made while the graph was prepared.
#include "include/rule_families.h"
#include "include/rule_shapes.h"
#include "internal_includes/lookup_table.h"

using cls::QuantUint8;

template <class T> int table_lookup_impl_zel(T& out, T const& in, QuantUint8 const& table) {
  uint8_t stored[256];
  if (view_of(out).size != view_of(in).size || !record(table, stored)) return 255;
  return each(view_of(out), kernels::table_lookup(stored), view_of(in)), 0;
}

int merge_table_impl(QuantUint8& out, QuantUint8 const& inner, QuantUint8 const& outer) {
  uint8_t first[256], second[256];
  if (out.total_storage_bytes() < 256 || !record(inner, first) || !record(outer, second)) return 255;
  for (int i = 0; i < 256; ++i)
    static_cast<uint8_t*>(out.raw_data())[i] = second[kernels::lut_index(first[i])];
  return 0;
}

void table_lookup_ops() {
  using namespace cls;
  each_class<QUint8Crouton, QUint8WideCrouton, QuantUint8, QUint8Crouton_TCM, QUint8WideCrouton_TCM,
             QuantUint8_TCM>(
      []<class T>() { op<table_lookup_impl_zel<T>>("TableLookup", output_elements, uses_zel); });
  op<merge_table_impl>("Merge_TableGen");
}

namespace rules {

void table_lookup_rules() {
  Tree const lookup = Op("TableLookup", "In", "Table");
  rule(2004, Op("TableLookup", Op("TableLookup", "In", "Inner"), "Outer"),
       DTYPE("In") == QUint8 && DTYPE("*") == QUint8,
       Op("TableLookup", "In", shaped(gen_Shape(1, 1, 1, 256), Op("Merge_TableGen", "Inner", "Outer"))));
  split(2008, lookup, 0, 1, {"In"});
  split(2008, lookup, 3, 256, {"In"});
  split(2008, lookup, 1, TILE_HEIGHT, {"In"});
  pull_in(4010, {lookup, {"In"}, "TableLookup"});
  push_out(4010, {lookup, {"In"}, "TableLookup"});
  push_out(4020, {lookup, {"In"}, "TableLookup", ALWAYS, flats, flats});
  fixed_encoding({"TableLookup"});
}

}  // namespace rules
