#include "platform/drel.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <map>

#include "platform/testing.h"

void drel_futex_wait(std::atomic<uint32_t> const* word, uint32_t expected) {
  syscall(SYS_futex, word, FUTEX_WAIT_PRIVATE, expected, nullptr, nullptr, 0);
}

void drel_futex_wake(std::atomic<uint32_t> const* word, uint32_t n) {
  syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, n, nullptr, nullptr, 0);
}

int drel_mutex_init(drel_mutex_t*) { return 0; }
int drel_mutex_destroy(drel_mutex_t*) { return 0; }

int drel_mutex_lock(drel_mutex_t* m) {
  m->inner.lock();
  return 0;
}

int drel_mutex_unlock(drel_mutex_t* m) {
  m->inner.unlock();
  return 0;
}

// ---- Signals

void drel_signal_init(drel_signal_t* s) { s->bits = 0; }

void drel_signal_set(drel_signal_t* s, uint32_t bits) {
  std::lock_guard guard(s->lock);
  s->bits |= bits;
  s->changed.notify_all();
}

void drel_signal_clear(drel_signal_t* s, uint32_t bits) {
  std::lock_guard guard(s->lock);
  s->bits &= ~bits;
}

int drel_signal_wait_timed(drel_signal_t* s, uint32_t mask, uint32_t* received, uint64_t microseconds) {
  constexpr uint64_t a_century = 3'155'760'000'000'000;  // longer waits would overflow the clock
  std::chrono::microseconds const limit(std::min(microseconds, a_century));
  std::unique_lock lock(s->lock);
  if (!s->changed.wait_for(lock, limit, [&] { return s->bits & mask; })) return DREL_TIMED_OUT;
  *received = s->bits & mask;
  return 0;
}

void drel_signal_destroy(drel_signal_t*) {}

// ---- Processor

static constinit std::atomic<uint32_t> contexts_in_use{0};

int drel_zel_lock(int) {
  if (auto const failure = platform::failure_of("drel_zel_lock")) return *failure;
  uint32_t used = contexts_in_use;
  while (used < platform::configuration().vector_contexts) {
    if (contexts_in_use.compare_exchange_weak(used, used + 1)) return 0;
  }
  return -1;
}
int drel_zel_unlock() {
  if (auto const failure = platform::failure_of("drel_zel_unlock")) return *failure;
  --contexts_in_use;
  return 0;
}
uint32_t drel_zel_get_units() { return platform::configuration().vector_contexts << 8; }

uint64_t drel_system_timer() {
  std::chrono::nanoseconds const now = std::chrono::steady_clock::now().time_since_epoch();
  return uint64_t(now.count()) * 12 / 625;  // 12 ticks in 625 ns
}

uint64_t drel_cycle_counter() {
#if defined(__x86_64__)
  return __builtin_ia32_rdtsc();
#else
  return std::chrono::steady_clock::now().time_since_epoch().count();
#endif
}

uint32_t drel_thread_pointer() { return drel_thread_get_id(); }

// Registers of the performance monitor. The first two are one count of 64 bits, which counts cycles whatever
// event the others select.
static constinit std::atomic<uint32_t> monitor[8]{};
static constinit std::atomic<uint32_t> user_status{0};

void drel_pmu_set(int counter, uint32_t value) { monitor[counter & 7] = value; }
uint32_t drel_pmu_get(int counter) {
  if (counter == 0 || counter == 1) return uint32_t(drel_cycle_counter() >> 32 * counter);
  return monitor[counter & 7];
}
void drel_user_status_set(uint32_t value) { user_status = value; }
uint32_t drel_user_status_get() { return user_status; }

int drel_mem_cache_clean(void const*, size_t, int, int) { return 0; }
int drel_mem_cache_phys_clean(uint32_t, uint32_t, int) { return 0; }

void* drel_malloc(size_t size) { return platform::failure_of("drel_malloc") ? nullptr : std::malloc(size); }
void drel_free(void* p) { std::free(p); }

// ---- Drivers

namespace {

struct driver_table {
  std::mutex lock;
  std::map<std::string, platform::driver, std::less<>> plugged;
  std::map<int, platform::driver> open;
  int last = 0;
};
driver_table& drivers() {
  static driver_table& only = *new driver_table;
  return only;
}

}  // namespace

void platform::plug_in(std::string const& path, driver device) {
  std::lock_guard guard(drivers().lock);
  if (device) {
    drivers().plugged.insert_or_assign(path, std::move(device));
  } else {
    drivers().plugged.erase(path);
  }
}

int drel_driver_open(char const* device, int, int) {
  std::lock_guard guard(drivers().lock);
  auto const found = drivers().plugged.find(std::string_view(device));
  if (found == drivers().plugged.end()) return -1;
  drivers().open.emplace(++drivers().last, found->second);
  return drivers().last;
}

int drel_driver_close(int handle) {
  std::lock_guard guard(drivers().lock);
  return drivers().open.erase(handle) ? 0 : -1;
}

int drel_driver_invoke(int handle, int method, void const* in, size_t in_size, void* out, size_t out_size) {
  std::lock_guard guard(drivers().lock);
  auto const found = drivers().open.find(handle);
  return found == drivers().open.end() ? -1 : found->second(method, in, in_size, out, out_size);
}
