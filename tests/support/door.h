// What a test may ask of the machine below a library that it has loaded; see platform/testing.h.
#pragma once
#include <dlfcn.h>

#include "platform/testing.h"

struct machine_door {
  void (*fail_once)(char const* function, int result, uint32_t calls_before);
  std::vector<platform::power_vote> (*take_power_votes)();
  void (*request_release)();
  void (*configure)(platform::machine const&);
};

inline machine_door const& door_of(char const* library) {
  return *static_cast<machine_door const*>(dlsym(dlopen(library, RTLD_NOW), "door"));
}
