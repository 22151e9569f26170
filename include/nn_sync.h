// Locks and queues of one or two words each, which enter the operating system only to wait and to wake.
//
// What one thread wrote before it gave something back is seen by the thread that takes it.
#pragma once
#include <atomic>
#include <cstdint>

// 0 free, 1 locked, 2 locked while others may wait. A zeroed word is a free mutex.
struct nn_mutex {
  std::atomic<uint32_t> word{0};
  void lock();
  bool try_lock();
  void unlock();
};
void nn_mutex_lock_fastpath(nn_mutex*);
void nn_mutex_unlock_fastpath(nn_mutex*);
int nn_mutex_trylock_fastpath(nn_mutex*);  // 0 when taken, 1 when busy
inline void nn_mutex::lock() { nn_mutex_lock_fastpath(this); }
inline bool nn_mutex::try_lock() { return nn_mutex_trylock_fastpath(this) == 0; }
inline void nn_mutex::unlock() { nn_mutex_unlock_fastpath(this); }

// A count below 65536, and above it the number of threads that wait for more.
struct nn_sem {
  std::atomic<uint32_t> word{0};
};
void nn_sem_add_fastpath(nn_sem*, uint32_t n);
void nn_sem_sub_fastpath(nn_sem*, uint32_t n);  // waits until it has got all n
bool nn_sem_take_one(nn_sem*);                  // false where there is none
// Sleeps while the count is 0, until somebody adds to it or perhaps earlier. Others may have taken that then.
void nn_sem_sleep(nn_sem*);

void nn_os_cpu_powernap();  // a short pause for loops that wait; lets others run after a while

// Threads that meet: all leave when the last one of them has arrived, and may meet again at once.
struct nn_barrier {
  std::atomic<uint32_t> word;  // how many are still to come, and above it the round
  uint16_t participants;
  explicit nn_barrier(uint16_t n) : word(n), participants(n) {}
};
int nn_barrier_wait(nn_barrier*);  // 0
