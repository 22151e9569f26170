// What a test may ask of the machine below a library that it has loaded; see platform/testing.h.
#pragma once
#include "platform/testing.h"

struct machine_door {
  void (*fail_once)(char const* function, int result, uint32_t calls_before);
  std::vector<platform::power_vote> (*take_power_votes)();
};
