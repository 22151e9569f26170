#include "platform/drel.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "platform/testing.h"

TEST(DrelThreaded, ThreadsKeepTheirPriorityAndAreJoinedOnce) {
  struct seen {
    drel_thread_t id;
    int priority, after;
  } inside{};
  drel_thread_attr_t attr{.name = "probe", .stack_size = 8192, .priority = 180};
  drel_thread_t id = 0;
  auto const body = [](void* p) {
    char deeper_than_asked[200'000];
    std::memset(deeper_than_asked, 1, sizeof deeper_than_asked);
    auto& s = *static_cast<seen*>(p);
    s.id = drel_thread_get_id();
    s.priority = drel_thread_get_priority(s.id);
    s.after = drel_thread_set_priority(s.id, 12) + drel_thread_get_priority(s.id) + deeper_than_asked[9] - 1;
  };
  ASSERT_EQ(drel_thread_create(&id, &attr, body, &inside), 0);
  int status = -1;
  EXPECT_EQ(drel_thread_join(id, &status), 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(drel_thread_join(id, &status), DREL_ALREADY_ENDED);
  EXPECT_EQ(inside.id, id);
  EXPECT_EQ(inside.priority, 180);
  EXPECT_EQ(inside.after, 12);
  EXPECT_NE(drel_thread_get_id(), id);
}

TEST(DrelThreaded, SignalsStayUntilCleared) {
  drel_signal_t signal;
  drel_signal_init(&signal);
  uint32_t received = 0;
  EXPECT_EQ(drel_signal_wait_timed(&signal, 0xF, &received, 1000), DREL_TIMED_OUT);
  std::thread sender([&] { drel_signal_set(&signal, 0x12); });
  EXPECT_EQ(drel_signal_wait_timed(&signal, 0xF, &received, UINT64_MAX), 0);
  EXPECT_EQ(received, 2u);
  sender.join();
  drel_signal_clear(&signal, 2);
  EXPECT_EQ(drel_signal_wait_timed(&signal, 0xF, &received, 0), DREL_TIMED_OUT);
  EXPECT_EQ(drel_signal_wait_timed(&signal, 0x10, &received, 0), 0);
  drel_signal_destroy(&signal);
}

TEST(Drel, VectorContextsRunOut) {
  auto const usual = platform::configuration();
  platform::configure({.vector_contexts = 200});  // the library's own threads have some
  EXPECT_EQ(drel_zel_get_units() >> 8 & 255, 200u);
  EXPECT_EQ(drel_zel_lock(1), 0);
  EXPECT_EQ(drel_zel_unlock(), 0);
  platform::configure({.vector_contexts = 0});
  EXPECT_NE(drel_zel_lock(1), 0);
  platform::configure(usual);
}

TEST(Drel, DriversArePluggedIn) {
  EXPECT_LT(drel_driver_open("/dev/probe", 4, 2), 0);
  platform::plug_in("/dev/probe", [](int method, void const*, size_t, void* out, size_t) {
    return *static_cast<int*>(out) = method, 7;
  });
  int const handle = drel_driver_open("/dev/probe", 4, 2);
  int out = 0;
  EXPECT_EQ(drel_driver_invoke(handle, 259, nullptr, 0, &out, sizeof out), 7);
  EXPECT_EQ(out, 259);
  EXPECT_EQ(drel_driver_close(handle), 0);
  EXPECT_LT(drel_driver_invoke(handle, 259, nullptr, 0, &out, sizeof out), 0);
  platform::plug_in("/dev/probe", {});
}

TEST(Drel, FailsOnceWhereAskedTo) {
  platform::fail_once("drel_malloc", 1);
  EXPECT_EQ(drel_malloc(8), nullptr);
  void* const p = drel_malloc(8);
  EXPECT_NE(p, nullptr);
  drel_free(p);
}
