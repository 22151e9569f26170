// The runtime's view of the machine: units, fast memory, power, time. Failures are printed here and come back
// as values.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/drel.h"

// ---- Vector and matrix units

int os_vector_acquire();  // a vector context for the calling thread: 0 or -1
void os_vector_release();
int nn_os_zel_units_query();  // the number of vector contexts

int os_kro_lock(uint32_t const* context);  // 1 when locked
void os_kro_unlock(uint32_t context);
int nn_os_kro_power_on(void* client);
void nn_os_kro_power_off(void* client);

// While a graph has asked for hysteresis, the matrix unit stays on for 300 ms after its last use.
void nn_os_init_perf_hysteresis(uint8_t flag);
void nn_os_deinit_perf_hysteresis();

// ---- Fast memory (VTCM)

// What a graph holds of it. `context` 0: nothing.
struct VtcmRegion {
  void* address = nullptr;
  uint32_t size = 0;
  uint32_t context = 0;
};
uint32_t nn_os_vtcm_get_hardware_size();
// Acquires all of it for `r`; leaves r alone on failure. `release` is called on another thread when somebody
// else waits for the memory, and may only set a flag.
int nn_os_vtcm_kro_acquire(VtcmRegion& r, uint32_t size, int (*release)(unsigned, void*), void* argument);
void nn_os_vtcm_kro_release(VtcmRegion&);
int nn_os_vtcm_kro_cached_acquire(VtcmRegion&);
int nn_os_vtcm_kro_cached_release(VtcmRegion&);
bool nn_os_vtcm_kro_release_status(VtcmRegion const&);

// ---- Caches

void os_cleang();  // writes the whole data cache back

// ---- Threads and time

int nn_os_thread_create(drel_thread_t* id, drel_thread_attr_t const&, void (*body)(void*), void* argument);
int nn_os_get_main_thread_priority(int x);
int nn_os_get_current_thread_priority(int* out);
int nn_os_set_current_thread_priority(unsigned priority);

class TimePoint {
 public:
  TimePoint() : usec_(drel_system_timer() * 10 / 192) {}
  uint64_t usec_after(TimePoint const& earlier) const {
    return usec_ < earlier.usec_ ? 0 : usec_ - earlier.usec_;
  }

 private:
  uint64_t usec_;
};

// A stretch of time by the processor's cycle counter. Both ends of one that was not started stay 0.
class PcyclePoint {
 public:
  explicit PcyclePoint(bool start) : start_(start ? drel_cycle_counter() : 0) {}
  void stop() {
    if (start_ != 0) stop_ = drel_cycle_counter();
  }
  uint64_t start_cycles() const { return start_; }
  uint64_t stop_cycles() const { return stop_; }
  uint64_t cycles() const { return stop_ - start_; }  // once it is stopped

 private:
  uint64_t start_, stop_ = 0;
};

// ---- Power

int nn_os_dcvs_vote(void* client, uint8_t core, uint8_t bus);
int nn_os_dcvs_vote_checked(void* client);
int nn_os_destroy_client(void* client);
void os_deinit(void* client);

// ---- The compute-engine driver

int plix_open();  // a handle; negative on failure
void plix_close(int handle);
bool plix_query_capable(int handle);
int plix_create_aperture(int handle, uint8_t kind, void* address, uint32_t size, void* table, uint32_t extra);
int plix_destroy_aperture(int handle, int id);
