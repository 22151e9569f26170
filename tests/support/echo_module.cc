// A module with one method, which copies its input buffer to its output buffer and answers with the handle.
#include <cstring>

#include "platform/remote.h"

extern "C" {
[[gnu::visibility("default")]] extern char const echo_skel_handle_invoke_uri[] =
    "file:///libecho_module.so?echo_entry&_modver=1.0";

[[gnu::visibility("default")]] int echo_entry(uint32_t low, uint32_t high, uint32_t method,
                                              remote_arg* args) {
  if (method != remote_method(3, 1, 1)) return -1;
  std::memcpy(args[1].buffer.address, args[0].buffer.address, args[0].buffer.length);
  return int(low - high);
}
}
