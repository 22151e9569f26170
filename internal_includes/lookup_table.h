// Tables of 256 codes: whatever an op does to a byte is worked out while the graph is prepared.
#pragma once
#include "include/op_unit.h"
#include "kernels/activations.h"

// Fills `table` with f of the numbers that the input codes stand for, encoded as the table's own interface
// says. The input's step size and zero offset are scalar constants. Returns the status of the op.
template <class F>
int make_lut_from_function(cls::QuantUint8& table, Tensor const& stepsize, Tensor const& zero_offset, F f) {
  if (table.total_storage_bytes() < 256) return 255;
  float const step = value(stepsize), zero = value(zero_offset);
  float results[256];
  for (int code = 0; code < 256; ++code) results[code] = f(step * (float(code) - zero));
  uint8_t codes[256];
  table.interface()->write_floats(codes, results, 256);
  auto* const stored = static_cast<uint8_t*>(table.raw_data());
  for (int code = 0; code < 256; ++code) stored[kernels::lut_index(code)] = codes[code];
  return 0;
}
