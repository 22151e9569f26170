// The manager of the fast memory (VTCM) and of the matrix unit, which all clients share.
//
// A client acquires a context once. Only between acquire_cached and release_cached does it hold the one VTCM
// there is, alone and always at the same address; when another client begins to wait for it, the holder's
// release callback runs on a thread of the manager, and must not call the manager itself. What a client wrote
// stays until another one holds the memory.
//
// Any of these calls may be missing on a device: then it is null.
#pragma once
#include <cstdint>

struct compute_resource_attr_t {
  int kro = 0, cached = 0;
  uint32_t vtcm_bytes = 0;
  int (*release)(unsigned context, void* argument) = nullptr;
  void* argument = nullptr;
  void* vtcm = nullptr;  // filled by acquire
};
struct compute_resource_vtcm_layout_t {
  uint32_t bytes, largest_page;
};

extern int (*compute_resource_query_VTCM)(unsigned application, compute_resource_vtcm_layout_t*);
extern int (*compute_resource_attr_init)(compute_resource_attr_t*);
extern int (*compute_resource_attr_set_kro_param)(compute_resource_attr_t*, int);
extern int (*compute_resource_attr_set_cache_mode)(compute_resource_attr_t*, int);
extern int (*compute_resource_attr_set_vtcm_param_v2)(compute_resource_attr_t*, uint32_t size,
                                                      uint32_t min_page, uint32_t min_size);
extern int (*compute_resource_attr_set_release_callback)(compute_resource_attr_t*, int (*)(unsigned, void*),
                                                         void*);
extern int (*compute_resource_attr_get_vtcm_ptr_v2)(compute_resource_attr_t*, void**, uint32_t* size);

// A context id, 0 on failure. It does not hold the memory yet.
extern unsigned (*compute_resource_acquire)(compute_resource_attr_t*, uint32_t microseconds);
// Ends a context. Accepts 0.
extern int (*compute_resource_release)(unsigned context);
// Waits for the memory; a failure ends the context. Context 0 holds nothing and succeeds.
extern int (*compute_resource_acquire_cached)(unsigned context, uint32_t microseconds);
extern int (*compute_resource_release_cached)(unsigned context);
// 1 while another client waits for what this one holds.
extern int (*compute_resource_check_release_request)(unsigned context);

// The matrix unit, for one context at a time.
extern int (*compute_resource_kro_lock)(unsigned context);
extern int (*compute_resource_kro_unlock)(unsigned context);
