// A queue of work between threads. Any number of them may send and receive; items leave in the order in which
// they came.
//
// A receiver takes a ticket, and with it a slot of its own; so nobody waits for another one's copying. Since
// work comes often, it looks for about as long as waking it would take before it sleeps.
#pragma once
#include <array>
#include <span>

#include "include/run_list.h"

class nn_pipe {
 public:
  static constexpr uint32_t capacity = 2048;

  void send(std::span<pelk::VectorWorkItem const>);  // waits where there is no room
  pelk::VectorWorkItem receive();

 private:
  struct slot {
    std::atomic<bool> full{false};
    pelk::VectorWorkItem item;
  };
  nn_mutex sender_;
  uint32_t sent_ = 0;
  alignas(64) nn_sem items_;
  std::atomic<uint32_t> tickets_{0};
  alignas(64) std::array<slot, capacity> ring_{};
};
