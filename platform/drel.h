// The real-time operating system: threads, waiting, vector contexts, caches, counters and drivers.
//
// Calls return 0 for success. Thread priorities are kept, lower numbers first, but have no effect here.
#pragma once
#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>

// ---- Waiting

// Blocks while *word equals `expected`; may return early.
void drel_futex_wait(std::atomic<uint32_t> const* word, uint32_t expected);
// Wakes up to n threads that wait for the word.
void drel_futex_wake(std::atomic<uint32_t> const* word, uint32_t n);

// A second locker waits. Init it before its first use, and destroy it unlocked.
struct drel_mutex_t {
  std::mutex inner;
};
int drel_mutex_init(drel_mutex_t*);
int drel_mutex_lock(drel_mutex_t*);
int drel_mutex_unlock(drel_mutex_t*);
int drel_mutex_destroy(drel_mutex_t*);

// A set of bits to wait for. They stay set until they are cleared.
struct drel_signal_t {
  std::mutex lock;
  std::condition_variable changed;
  uint32_t bits = 0;
};
constexpr int DREL_TIMED_OUT = 47;
void drel_signal_init(drel_signal_t*);
void drel_signal_set(drel_signal_t*, uint32_t bits);
void drel_signal_clear(drel_signal_t*, uint32_t bits);
// Waits until a bit of `mask` is set, and tells all that are; DREL_TIMED_OUT after `microseconds`.
int drel_signal_wait_timed(drel_signal_t*, uint32_t mask, uint32_t* received, uint64_t microseconds);
void drel_signal_destroy(drel_signal_t*);

// ---- Threads

using drel_thread_t = uint32_t;
struct drel_thread_attr_t {
  char name[16] = "";
  void* stack = nullptr;  // not used: code for this machine needs more, so every thread gets its own
  size_t stack_size = 0;  // at most 8 MB
  uint16_t priority = 254;
};
constexpr int DREL_ALREADY_ENDED = 30;
// The thread ends, with status 0, when its body returns. Join every one.
int drel_thread_create(drel_thread_t* id, drel_thread_attr_t const*, void (*body)(void*), void* argument);
// 0, or DREL_ALREADY_ENDED for a thread that was joined before.
int drel_thread_join(drel_thread_t, int* status);
drel_thread_t drel_thread_get_id();
// Of a thread that was created here, or the calling one; -1 for others.
int drel_thread_get_priority(drel_thread_t);
int drel_thread_set_priority(drel_thread_t, uint16_t priority);

// ---- Processor

// A vector context for the calling thread.
int drel_zel_lock(int mode);
int drel_zel_unlock();
// Bits 8 to 15: the number of 128-byte vector contexts.
uint32_t drel_zel_get_units();

uint64_t drel_system_timer();    // 19.2 MHz
uint64_t drel_cycle_counter();   // cheap enough to be read around every op
uint32_t drel_thread_pointer();  // the same for the whole life of a thread, and its own

void drel_pmu_set(int counter, uint32_t value);
uint32_t drel_pmu_get(int counter);
void drel_user_status_set(uint32_t value);
uint32_t drel_user_status_get();

// Caches are coherent here, so these have no effect.
int drel_mem_cache_clean(void const* address, size_t size, int operation, int cache);
int drel_mem_cache_phys_clean(uint32_t mask, uint32_t match, int operation);

// A hint: this memory will be used from end to end, so it may come in large pages. Its contents stay.
void drel_mem_large_pages(void* address, size_t size);

void* drel_malloc(size_t);  // null where there is no memory
void drel_free(void*);

// ---- Drivers. A negative result is a failure; no device is present unless a test brings one.

int drel_driver_open(char const* device, int method, int flags);
int drel_driver_close(int handle);
int drel_driver_invoke(int handle, int method, void const* in, size_t in_size, void* out, size_t out_size);
