/*
 * Hands tests the platform hooks of the loaded library, through door_of.
 */
#include "tests/support/door.h"

// Without extern, const would make the name internal and dlsym would miss it.
extern "C" [[gnu::visibility("default")]] machine_door const door = {
    [](char const* function, int result, uint32_t n) { platform::fail_once(function, result, n); },
    platform::take_power_votes, platform::request_release, platform::configure};
