/*
 * Loads modules by path and name, passes calls with buffers through them, and expects exceptions
 * for what can't be loaded.
 */
#include "platform/remote.h"

#include <gtest/gtest.h>

TEST(RemoteModule, HandsOverCalls) {
  remote_module const echo(ECHO_MODULE, "echo");
  char in[] = "hello", out[6] = "";
  // Both have 6 bytes: five letters and the final zero.
  remote_arg args[] = {{{in, sizeof in}}, {{out, sizeof out}}};
  EXPECT_EQ(echo.invoke(5ull << 32 | 12, remote_method(3, 1, 1), args), 7);
  EXPECT_STREQ(out, in);
  EXPECT_EQ(echo.invoke(0, remote_method(4, 1, 1), args), -1);
}

TEST(RemoteModule, RefusesWhatIsNotThere) {
  EXPECT_THROW(remote_module("/no/such/library.so", "echo"), std::runtime_error);
  EXPECT_THROW(remote_module(ECHO_MODULE, "other"), std::runtime_error);
}
