#include <sys/mman.h>

#include "platform/drel.h"

// Filling new memory is then several times as fast, since it comes 2 MB at a time and not 4 KB.
void drel_mem_large_pages(void* address, size_t size) {
  uintptr_t const page = 4096, start = (reinterpret_cast<uintptr_t>(address) + page - 1) / page * page;
  uintptr_t const end = (reinterpret_cast<uintptr_t>(address) + size) / page * page;
  if (start < end) madvise(reinterpret_cast<void*>(start), end - start, MADV_HUGEPAGE);
}
