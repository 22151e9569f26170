#pragma once
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

namespace test {

// While it lives, what the library prints goes nowhere.
class Silence {
 public:
  Silence() : saved_((std::fflush(stdout), dup(1))) {
    int const nowhere = open("/dev/null", O_WRONLY);
    dup2(nowhere, 1);
    close(nowhere);
  }
  ~Silence() {
    std::fflush(stdout);
    dup2(saved_, 1);
    close(saved_);
  }

 private:
  int const saved_;
};

}  // namespace test
