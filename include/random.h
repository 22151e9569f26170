#pragma once
#include <cstdint>
#include <cstdlib>

// Numbers of 31 bits that don't depend on what else the process does.
class Random {
 public:
  explicit Random(uint32_t seed) { initstate_r(seed, state_, sizeof state_, &data_); }
  uint32_t operator()() {
    int32_t r;
    random_r(&data_, &r);
    return uint32_t(r);
  }

 private:
  random_data data_{};
  alignas(int32_t) char state_[128];
};
