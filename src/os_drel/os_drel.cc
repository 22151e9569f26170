#include "include/os_drel.h"

#include <algorithm>
#include <cstdio>

#include "include/log.h"
#include "platform/compute_resource.h"
#include "platform/vek.h"
#include "src/os_drel/nn_rsrc_perf.h"

namespace {

constexpr uint32_t TIMEOUT_USEC = 25'000'000;
constexpr int MAIN_PRIORITY = 192;  // of threads; lower numbers come first
constexpr int NO_RESOURCE_CALL = int(0x80000404);

// Calls a function that the device may lack.
template <class R, class... P, class... A> int call(int if_missing, R (*function)(P...), A... arguments) {
  // The caller picks the result for a missing function by what its own check expects: an error
  // code where 0 means success, and 0 where the step may be skipped or where 0 itself means
  // failure, as with compute_resource_acquire.
  return function ? int(function(arguments...)) : if_missing;
}

}  // namespace

// ---- Vector and matrix units

int os_vector_acquire() {
  constexpr int of_128_bytes = 1;
  int const result = drel_zel_lock(of_128_bytes);
  if (result == 0) return 0;
  log_line("tarsine/src/os_drel:57:Can't lock ZEL context ret=%x\n", result);
  return -1;
}

void os_vector_release() {
  if (drel_zel_unlock() != 0) log_line("tarsine/src/os_drel:64:couldn't unlock zel\n");
}

int nn_os_zel_units_query() {
  // The query has a side effect: it also sets the grow size of the memory, with 32 << 20 =
  // 33554432 bytes as its first argument.
  VEK_mem_set_grow_size(32 << 20, ~0u);
  // The shift binds tighter than the mask, so this is the second lowest byte: 0x0402 gives 4.
  return drel_zel_get_units() >> 8 & 255;
}

int os_kro_lock(uint32_t const* context) {
  int const result = call(NO_RESOURCE_CALL, compute_resource_kro_lock, *context);
  // Here 1 means that the lock is held and 0 that it is not, the reverse of os_vector_acquire.
  if (result == 0) return 1;
  log_line("tarsine/src/os_drel:197:os_kro_lock: Can't lock KRO context %d ret=%d\n", *context, result);
  return 0;
}

void os_kro_unlock(uint32_t context) {
  int const result = call(NO_RESOURCE_CALL, compute_resource_kro_unlock, context);
  if (result == 0) return;
  log_line("tarsine/src/os_drel:208:os_kro_unlock: couldn't unlock zel for context %d result %d\n\n", context,
           result);
}

// One for the process: every graph sets it while it is constructed, before its options can be changed.
static constinit std::atomic<bool> hysteresis{false};

void nn_os_init_perf_hysteresis(uint8_t flag) {
  // The flag is stored before it is tested, and nn_os_deinit_perf_hysteresis tests it again. It
  // must have the same value then, or the voter's count of clients will not come out even.
  hysteresis = flag;
  if (hysteresis) nn_rsrc_perf_request(VoterRequest::add_client);
}

void nn_os_deinit_perf_hysteresis() {
  if (hysteresis) nn_rsrc_perf_request(VoterRequest::remove_client);
}

static int vote_for_kro(void* client, bool enable) {
  int const result = kro_power_set(client, enable);
  if (result != 0) {
    log_line("tarsine/src/os_drel:125:ZTU_PERF: couldn't power kro enable %d ret=%x\n\n", enable, result);
  }
  return result;
}

int nn_os_kro_power_on(void* client) {
  // With hysteresis the client plays no part, since the voter votes under its own address.
  // Power-off must take the same way as power-on for the votes to balance.
  return hysteresis ? nn_rsrc_perf_request(VoterRequest::vote_on) : vote_for_kro(client, true);
}

void nn_os_kro_power_off(void* client) {
  if (hysteresis) {
    nn_rsrc_perf_request(VoterRequest::vote_off);
    return;
  }
  // The client is destroyed even if this vote fails, so a failure is only logged.
  int const result = vote_for_kro(client, false);
  if (result != 0) log_line("tarsine/src/os_drel:164:ZTU_PERF: couldn't power off kro ret=%x\n\n", result);
  if (nn_os_destroy_client(client) != 0) {
    log_line("tarsine/src/os_drel:169:ZTU_PERF: error destroying context id");
  }
}

// ---- Fast memory

uint32_t nn_os_vtcm_get_hardware_size() {
  compute_resource_vtcm_layout_t layout;
  // The layout is filled in by the call, so it is read only after success. A device without the
  // call reports a size of 0.
  return call(NO_RESOURCE_CALL, compute_resource_query_VTCM, 0u, &layout) == 0 ? layout.largest_page : 0;
}

int nn_os_vtcm_kro_acquire(VtcmRegion& r, uint32_t size, int (*release)(unsigned, void*), void* argument) {
  uint32_t const all = nn_os_vtcm_get_hardware_size();
  // If the hardware size is 0, any size above 0 is refused here, while a size of 0 gets through
  // and returns success below with r unchanged.
  if (size > all) {
    log_line("tarsine/src/os_drel:269:Requested vtcm size (%zu) exceeds hardware size (%zu)\n", size_t(size),
             size_t(all));
    return -1;
  }
  // A region that is already held is kept as it is, so calling this again is harmless.
  if (r.context || all == 0) return 0;

  // The whole memory as one page, with the matrix unit, and shared with others while it is not in use.
  compute_resource_attr_t attr;
  call(0, compute_resource_attr_init, &attr);
  call(0, compute_resource_attr_set_kro_param, &attr, 1);
  call(0, compute_resource_attr_set_cache_mode, &attr, 1);
  call(0, compute_resource_attr_set_vtcm_param_v2, &attr, all, all, all);
  if (release) call(0, compute_resource_attr_set_release_callback, &attr, release, argument);
  // Waits for up to 25 seconds. A context of 0 means that nothing was acquired, which is also what
  // a missing function yields.
  uint32_t const context = call(0, compute_resource_acquire, &attr, TIMEOUT_USEC);
  if (!context) {
    log_line("tarsine/src/os_drel:316:VTCM compute_res_acquire failed after timeout %d\n", int(TIMEOUT_USEC));
    return -1;
  }

  // The context is already held at this point. It is kept aside until the address is known, so
  // that a failure releases it and leaves r untouched.
  VtcmRegion got{.context = context};
  if (call(NO_RESOURCE_CALL, compute_resource_attr_get_vtcm_ptr_v2, &attr, &got.address, &got.size) != 0) {
    log_line("tarsine/src/os_drel:310:VTCM cannot allocate at RV1. Clean up and error out");
    nn_os_vtcm_kro_release(got);
    return -1;
  }
  r = got;
  return 0;
}

void nn_os_vtcm_kro_release(VtcmRegion& r) {
  call(0, compute_resource_release, r.context);
  // Clearing the context lets a later nn_os_vtcm_kro_acquire start afresh instead of taking the
  // region as held.
  r = {};
}

int nn_os_vtcm_kro_cached_acquire(VtcmRegion& r) {
  return call(NO_RESOURCE_CALL, compute_resource_acquire_cached, r.context, TIMEOUT_USEC);
}
int nn_os_vtcm_kro_cached_release(VtcmRegion& r) {
  return call(NO_RESOURCE_CALL, compute_resource_release_cached, r.context);
}
bool nn_os_vtcm_kro_release_status(VtcmRegion const& r) {
  // Without the call nobody can ask for the memory back, so a missing function counts as no
  // request.
  return call(0, compute_resource_check_release_request, r.context) == 1;
}

// ---- Caches

void os_cleang() {
  constexpr int whole_cache = 2;
  drel_mem_cache_phys_clean(0, 0, whole_cache);
}

// ---- Threads

int nn_os_thread_create(drel_thread_t* id, drel_thread_attr_t const& wanted, void (*body)(void*),
                        void* argument) {
  // Name and priority are replaced in a copy, whatever the caller wanted; the other attributes,
  // such as the stack, are passed on. The cycle counter makes the names differ, and the priority
  // is one step behind the main one.
  drel_thread_attr_t attr = wanted;
  std::snprintf(attr.name, sizeof attr.name, "kavro_%x", uint32_t(drel_cycle_counter()));
  attr.priority = MAIN_PRIORITY + 1;
  int const result = drel_thread_create(id, &attr, body, argument);
  if (result == 0) return 0;
  log_line("tarsine/src/os_drel:403:Can't create drel thread ret=%x\n", result);
  return -1;
}

// The result lies between 187 and 197: 3 gives 195, and -9 is treated as -5 and gives 187. A
// negative x makes the thread more urgent.
int nn_os_get_main_thread_priority(int x) { return MAIN_PRIORITY + std::clamp(x, -5, 5); }

int nn_os_get_current_thread_priority(int* out) {
  *out = drel_thread_get_priority(drel_thread_get_id());
  return 0;
}

int nn_os_set_current_thread_priority(unsigned priority) {
  return drel_thread_set_priority(drel_thread_get_id(), uint16_t(priority));
}

// ---- Power

int nn_os_dcvs_vote(void* client, uint8_t core, uint8_t bus) {
  if (!client) {
    log_line(
        "tarsine/src/os_drel:439:Voting for DCVS failed due to an invalid parameter: dcvs_context cannot "
        "be nullptr");
    return -1;
  }
  VEK_power_request request;
  request.type = VEK_power_request::clocks;
  request.enable = request.core.given = request.bus.given = 1;
  request.core.target = core;
  request.bus.target = bus;
  request.keep[0] = request.keep[1] = 1;
  int const result = VEK_power_set(client, &request);
  if (result != 0) {
    log_line("tarsine/src/os_drel:462:Voting for SVS clocks / TURBO bus failed %d\n", result);
  }
  return result;
}

int nn_os_dcvs_vote_checked(void* client) {
  // Passes 0 as the target for both core and bus.
  if (client) return nn_os_dcvs_vote(client, 0, 0);
  log_line("tarsine/src/os_drel:484:Failed to vote for power due to dcvs context nullptr");
  return -1;
}

int nn_os_destroy_client(void* client) {
  int const result = call(VEK_NO_DESTROY_CALL, VEK_power_destroy_client, client);
  if (result != 0) log_line("tarsine/src/os_drel:179:error destroying vek client");
  return result;
}

void os_deinit(void* client) {
  VEK_power_request request;
  request.type = VEK_power_request::clocks;
  // Only the type is filled in here; no target is named for core or bus. The client is destroyed
  // afterwards even if this fails.
  int const result = VEK_power_set(client, &request);
  if (result != 0) {
    log_line("tarsine/src/os_drel:499:Voting for SVS clocks / TURBO bus failed %d\n", result);
  }
  if (nn_os_destroy_client(client) != 0) {
    log_line("tarsine/src/os_drel:504:Failed to destroy client for DCVS control using dcvs_ctx");
  }
}

// ---- The compute-engine driver

namespace {

enum plix_method { create_aperture = 257, destroy_aperture = 258, query_version = 259 };

// The driver gets these bytes as they lie in memory, so the order, types and padding of the fields
// are part of its interface. Rearranging them would still compile but break the call.
struct plix_aperture {
  uint8_t kind;
  void* address;
  uint32_t size;
  void* table;
  uint32_t extra;
};

}  // namespace

int plix_open() {
  constexpr int open_method = 4, read_and_write = 2;
  return drel_driver_open("/dev/plix", open_method, read_and_write);
}

void plix_close(int handle) { drel_driver_close(handle); }

bool plix_query_capable(int handle) {
  uint32_t version[3] = {};
  if (drel_driver_invoke(handle, query_version, nullptr, 0, version, sizeof version) != 0) return false;
  constexpr uint32_t first_capable[3] = {1, 0, 23};
  // The numbers are compared from the left, and the first difference decides: 1.0.23 and 1.1.0 are
  // capable, 1.0.22 is not. A failed query counts as not capable.
  return !std::ranges::lexicographical_compare(version, first_capable);
}

int plix_create_aperture(int handle, uint8_t kind, void* address, uint32_t size, void* table,
                         uint32_t extra) {
  constexpr int flush = 1, data_cache = 1;
  // What the processor has written may still sit in its cache, so both ranges are written back
  // before the driver is told of them. The table is taken to have a byte for every 256 bytes of
  // the region: 4096 bytes for 1 MiB.
  drel_mem_cache_clean(address, size, flush, data_cache);
  drel_mem_cache_clean(table, size / 256, flush, data_cache);
  plix_aperture const a{kind, address, size, table, extra};
  return drel_driver_invoke(handle, create_aperture, &a, sizeof a, nullptr, 0);
}

int plix_destroy_aperture(int handle, int id) {
  return drel_driver_invoke(handle, destroy_aperture, &id, sizeof id, nullptr, 0);
}
