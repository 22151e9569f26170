// The power service: every client votes for clocks and for the matrix unit, and the highest vote counts.
//
// A client is known by the address or number it votes under, which is never looked into.
#pragma once
#include <cstddef>
#include <cstdint>

// The record of a vote, as the service reads it.
struct VEK_power_request {
  static constexpr uint32_t clocks = 12, matrix_unit = 13;
  struct levels {
    uint8_t given = 0, unused[3] = {};
    uint8_t target = 0, min = 0, max = 0;
    uint8_t rest[13] = {};
  };
  uint32_t type = 0;
  uint32_t unused = 0;
  uint8_t enable = 0;  // matrix_unit: on or off; clocks: the vote counts
  uint8_t has_mode = 0, mode = 0;
  uint8_t has_latency = 0;
  uint32_t latency = 0;  // microseconds
  levels core, bus;
  uint8_t more[28] = {};
  uint8_t keep[2] = {};
  uint8_t rest[34] = {};
};
static_assert(sizeof(VEK_power_request) == 120 && offsetof(VEK_power_request, core.target) == 20 &&
              offsetof(VEK_power_request, bus.target) == 40 && offsetof(VEK_power_request, keep) == 84);

struct VEK_power_query {
  static constexpr uint32_t clock = 4;
  uint32_t type = clock, unused = 0, hertz = 0, more = 0;
};

int VEK_power_set(void* client, VEK_power_request const*);  // 0: accepted
int VEK_power_get(void* client, VEK_power_query*);
int VEK_mem_set_grow_size(uint32_t least, uint32_t most);

// Forgets a client and its votes. Null where the platform has no such call.
extern int (*VEK_power_destroy_client)(void* client);
constexpr int VEK_NO_DESTROY_CALL = int(0x8000046C);  // what callers take for its result then
