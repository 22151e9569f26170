// The library prints what it does. While this lives, what any thread prints goes nowhere: have one at a time.
// Where several threads run networks, keep one for good, and print to a copy that you make before it:
//
//   FILE* const out = fdopen(dup(1), "w");
#pragma once
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

class Silence {
 public:
  Silence() {
    std::fflush(stdout);
    int const nowhere = open("/dev/null", O_WRONLY);
    dup2(nowhere, 1);
    close(nowhere);
  }
  ~Silence() {
    std::fflush(stdout);
    dup2(saved_, 1);
    close(saved_);
  }
  Silence(Silence const&) = delete;

 private:
  int const saved_ = dup(1);
};
