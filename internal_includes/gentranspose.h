// Transposes of dense tensors, planned once.
//
// A plan is the fewest strided loops that permute the axes: those that stay neighbours become one. Rules work
// it out and store it as a constant; "Transpose_impl" runs it.
#pragma once
#include "include/rule.h"

struct TransposeDim {
  uint32_t size, in_stride, out_stride;  // steps, and the bytes from one to the next
};

// Persisted, don't change.
struct TransposePlan {
  uint32_t strategy;  // 1 to 6; 0: no valid plan
  uint32_t nrec;      // records in use
  uint32_t outer_count, outer_bytes, outer_in_stride, outer_out_stride;
  // From the innermost axis of the result outward. The first is the run of bytes that is copied as a whole.
  std::array<TransposeDim, 5> records;
};

// Axis i of the result is axis map[i] of a tensor with these extents, the outermost first: 2 to 6 axes of
// elements of any size. Writes the result's extents to `outdims`, if given. Returns 255, with strategy 0,
// where there is no such plan.
int gentranspose_setup(TransposePlan&, uint32_t element_bytes, std::span<uint32_t const> dims,
                       std::span<uint32_t const> map, uint32_t* outdims = nullptr);

// Whether a run of the plan writes every byte of a result of this size once, and reads no byte beyond the
// source. Stored plans are checked so before they run.
bool fits(TransposePlan const&, uint64_t out_bytes, uint64_t in_bytes);

// Returns 255 for an unknown strategy.
int execute_transpose(TransposePlan const&, void* out, void const* in);

namespace rules {

// What is said where no plan can be made. Such a graph is refused when it runs.
struct PlanMessages {
  char const *bad_configuration, *invalid_strategy;
};
// x, seen as a tensor with these extents, with its two middle axes exchanged: flat, in the type of x and the
// encoding of the result.
Tree middle_axes_exchanged(Ref x, Size a, Size b, Size c, Size d, PlanMessages);

}  // namespace rules
