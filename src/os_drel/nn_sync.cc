#include "include/nn_sync.h"

#include <algorithm>
#include <thread>

#include "platform/drel.h"

static constexpr uint32_t unlocked = 0, locked = 1, contended = 2;

void nn_mutex_lock_fastpath(nn_mutex* m) {
  if (m->try_lock()) return;
  while (m->word.exchange(contended, std::memory_order_acquire) != unlocked)
    drel_futex_wait(&m->word, contended);
}

void nn_mutex_unlock_fastpath(nn_mutex* m) {
  if (m->word.exchange(unlocked, std::memory_order_release) == contended) drel_futex_wake(&m->word, 1);
}

int nn_mutex_trylock_fastpath(nn_mutex* m) {
  uint32_t expected = unlocked;
  return !m->word.compare_exchange_strong(expected, locked, std::memory_order_acquire,
                                          std::memory_order_relaxed);
}

static constexpr uint32_t one_waiter = 0x10000, count_bits = 0xFFFF;

// Wakes some threads more than it has to: what comes in bursts then finds them awake.
void nn_sem_add_fastpath(nn_sem* s, uint32_t n) {
  if (s->word.fetch_add(n, std::memory_order_release) >= one_waiter)
    drel_futex_wake(&s->word, std::max(n, 4u));
}

// Whoever wakes leaves the waiters before it looks: while it counts as one, each further add would call the
// operating system to wake it.
void nn_sem_sleep(nn_sem* s) {
  uint32_t const seen = s->word.fetch_add(one_waiter, std::memory_order_relaxed) + one_waiter;
  if ((seen & count_bits) == 0) drel_futex_wait(&s->word, seen);
  s->word.fetch_sub(one_waiter, std::memory_order_relaxed);
}

// Takes up to n, and returns how many it got.
static uint32_t take(nn_sem* s, uint32_t n) {
  uint32_t seen = s->word.load(std::memory_order_relaxed), part;
  do part = std::min(n, seen & count_bits);
  while (part > 0 && !s->word.compare_exchange_weak(seen, seen - part, std::memory_order_acquire,
                                                    std::memory_order_relaxed));
  return part;
}

bool nn_sem_take_one(nn_sem* s) { return take(s, 1) == 1; }

void nn_sem_sub_fastpath(nn_sem* s, uint32_t n) {
  while ((n -= take(s, n)) > 0) nn_sem_sleep(s);
}

void nn_os_cpu_powernap() {
  static constinit thread_local uint32_t naps = 0;
#if defined(__x86_64__)
  __builtin_ia32_pause();
#endif
  if (++naps % 64 == 0) std::this_thread::yield();  // there may be fewer processors than threads that wait
}

int nn_barrier_wait(nn_barrier* b) {
  constexpr uint32_t one_round = 0x10000;
  uint32_t seen = b->word.load(std::memory_order_relaxed);
  uint32_t next;
  do {
    bool const last = (seen & count_bits) == 1;
    next = last ? (seen & ~count_bits) + one_round + b->participants : seen - 1;
  } while (!b->word.compare_exchange_weak(seen, next, std::memory_order_acq_rel, std::memory_order_relaxed));
  uint32_t const round = seen / one_round;
  if (next / one_round != round) {
    drel_futex_wake(&b->word, b->participants);
    return 0;
  }
  while ((next = b->word.load(std::memory_order_acquire)) / one_round == round)
    drel_futex_wait(&b->word, next);
  return 0;
}
