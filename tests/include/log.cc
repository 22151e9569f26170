#include "include/log.h"

#include <gtest/gtest.h>

#include "tests/support/silence.h"

TEST(Log, EndsEveryMessageInANewline) {
  std::string const said = test::printed_by([&] {
    log_line("a:1:plain");
    log_line("a:2:plain, with its own\n");
    log_line("a:3:ret=%x", 255);
    log_line("a:4:ret=%x\n", 255);
    log_line("a:5:ret=%d\n\n", -1);
  });
  EXPECT_EQ(said, "a:1:plain\na:2:plain, with its own\n\na:3:ret=ff\na:4:ret=ff\na:5:ret=-1\n\n");
}
