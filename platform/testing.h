// What tests may ask of the machine: other sizes, failures, and what was requested of it.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "platform/vek.h"

namespace platform {

struct machine {
  uint32_t vector_contexts = 4;
  uint32_t vtcm_bytes = 8 << 20;
};
// Takes effect with the next query; what is already held stays.
void configure(machine const&);
machine const& configuration();

// The next call of this function returns `result` and does nothing else.
void fail_once(std::string const& function, int result);

struct power_vote {
  void* client;
  VEK_power_request request;
};
std::vector<power_vote> take_power_votes();  // those since the last time

// Asks the holder of the VTCM to give it up, as if another client waited.
void request_release();

}  // namespace platform
