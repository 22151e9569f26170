// Tables of 256 codes: whatever an op does to a byte is worked out while the graph is prepared.
//
// A generator is an op whose inputs are all constants, so that its table takes its place. It is one call:
//
//   int floor_tablegen_impl(cls::QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset) {
//     return make_lut_from_function(out, stepsize, zero_offset, floorf);
//   }
//
// `rules::table_lookup` puts a generator and a "TableLookup" in the place of an op.
#pragma once
#include "include/op_unit.h"
#include "kernels/activations.h"

// The output code for every input code, which stands at kernels::lut_index(code). Persisted, don't change.
using tablegen_lut = std::array<uint8_t, 256>;

// Writes a table into a tensor, from which `record` reads it. Returns the status of the op: 255 where the
// tensor has no room for it.
inline int store_lut(cls::QuantUint8& out, tablegen_lut const& table) {
  if (out.total_storage_bytes() < sizeof table) return status::error;
  std::memcpy(out.raw_data(), table.data(), sizeof table);
  return 0;
}

// Fills `out` with f of the numbers that the input codes stand for, in the encoding of `out`. The step size
// and zero offset of the input are scalar constants; further parameters f brings along. Returns the status of
// the op.
template <class F>
int make_lut_from_function(cls::QuantUint8& out, Tensor const& stepsize, Tensor const& zero_offset, F f) {
  float const step = value(stepsize), zero = value(zero_offset);
  tablegen_lut table;
  for (size_t code = 0; code < table.size(); ++code)
    out.interface()->write_float(&table[kernels::lut_index(code)], f(step * (float(code) - zero)));
  return store_lut(out, table);
}
