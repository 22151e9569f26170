#pragma once
#include <malloc.h>

#include <climits>

// From now on the process keeps the memory that it frees. Otherwise large cases pay the system for new pages
// in every round and small ones never, which on a virtual machine can cost more than the work itself.
inline void keep_heap_warm() {
  mallopt(M_MMAP_MAX, 0);
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
}
