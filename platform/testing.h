// What tests may ask of the machine: other sizes, failures, devices, and what was requested of it.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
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
machine configuration();

// A call of this function, the next one or one after it, returns `result` and does nothing else (an
// allocation returns null).
void fail_once(std::string const& function, int result, uint32_t calls_before = 0);
// What the platform's functions ask before they do anything: the result to fail with, if they are to fail.
std::optional<int> failure_of(char const* function);

struct power_vote {
  void* client;
  VEK_power_request request;
};
std::vector<power_vote> take_power_votes();  // those since the last time, or at least the last 500
bool matrix_unit_powered();                  // some client votes for it

// While it lives, the DMA engine takes its time: each poll of a thread completes the oldest chain that this
// thread has started, and nothing else does.
struct slow_transfers {
  slow_transfers();
  ~slow_transfers();
};

// Asks the holder of the VTCM to give it up, as if another client waited. That client then overwrites all of
// it and gives it back at once.
void request_release();

// A device under this path, until it is taken away with an empty function. The arguments are those of
// drel_driver_invoke.
using driver = std::function<int(int method, void const* in, size_t in_size, void* out, size_t out_size)>;
void plug_in(std::string const& path, driver);

}  // namespace platform
