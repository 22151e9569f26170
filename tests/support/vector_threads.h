#pragma once
#include "include/run_list.h"
#include "platform/testing.h"

namespace test {

// Restarts the pool with this many threads.
struct pool_of {
  explicit pool_of(uint32_t contexts) { restart({.vector_contexts = contexts}); }
  ~pool_of() { restart(usual); }
  static void restart(platform::machine const& m) {
    pelk::stop_vector_threads();
    platform::configure(m);
    pelk::start_vector_threads();
  }
  platform::machine const usual = platform::configuration();
};

}  // namespace test
