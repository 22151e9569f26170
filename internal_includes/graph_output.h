// Ops that write a part of a graph's output.
#pragma once
#include "include/graph.h"
#include "include/tensor_access.h"

// `size` elements of an output from `start` on, in its caller's buffer. Nothing where there is no such
// output, no buffer, or no room. A part has all channels.
inline std::optional<values> part_of_output(Graph const& g, uint32_t index, coords start, coords size) {
  Tensor const* const output = index < g.output_tensors.size() ? g.output_tensors[index].get() : nullptr;
  if (!output) return std::nullopt;
  values const out = *output;
  start[3] = 0;
  bool const has_buffer = out.at.order.flat() && (output->raw_data() || empty(out.at));
  if (!has_buffer || size[3] != out.at.size[3] || !contains(out, start, size)) return std::nullopt;
  return part(out, start, size);
}
