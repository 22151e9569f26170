#include "src/os_drel/nn_pipe.h"

#include <mutex>

void nn_pipe::send(std::span<pelk::VectorWorkItem const> items) {
  std::lock_guard guard(sender_);
  for (auto const& item : items) {
    slot& s = ring_[sent_++ % capacity];
    while (s.full.load(std::memory_order_acquire)) nn_os_cpu_powernap();
    s.item = item;
    s.full.store(true, std::memory_order_relaxed);
    nn_sem_add_fastpath(&items_, 1);
  }
}

pelk::VectorWorkItem nn_pipe::receive() {
  constexpr int looks_before_sleep = 1000;
  for (int looks = 1; !nn_sem_take_one(&items_); ++looks) {
    if (looks % looks_before_sleep == 0)
      nn_sem_sleep(&items_);
    else
      nn_os_cpu_powernap();
  }
  // What the sender wrote is seen by whoever got its item, and through the tickets by all that follow.
  slot& s = ring_[tickets_.fetch_add(1, std::memory_order_acq_rel) % capacity];
  pelk::VectorWorkItem const item = s.item;
  s.full.store(false, std::memory_order_release);
  return item;
}
