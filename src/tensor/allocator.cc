#include "include/allocator.h"

#include <algorithm>
#include <new>

#include "include/graph.h"
#include "include/log.h"

namespace pelk {

void Allocator::set_mode(Mode m) {
  if (mode_ != AllocComplete && m == Reset) mode_ = Plan;
}

// Large pieces come from calloc as untouched pages: what a plan reserves costs nothing before it is used.
void* Allocator::tracked_aligned_alloc(uint32_t alignment, size_t size, bool zeroed) {
  alignment = std::max(alignment, 256u);
  std::unique_ptr<void, Graph::Free> raw(zeroed ? std::calloc(1, alignment + size)
                                                : std::malloc(alignment + size));
  if (!raw) throw std::bad_alloc();
  auto const address = (reinterpret_cast<uintptr_t>(raw.get()) + alignment - 1) / alignment * alignment;
  void* const aligned = reinterpret_cast<void*>(address);
  owner.tracked_allocations[aligned] = std::move(raw);
  return aligned;
}

void Allocator::tracked_free(void* p) {
  if (!owner.tracked_allocations.erase(p))
    log_line("tarsine/src/allocator:80:Aligned pointer %p not in allocations table, not removed", p);
}

}  // namespace pelk
