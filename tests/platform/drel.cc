/*
 * Tests threads, signals, vector contexts, drivers and allocation through the drel calls, while
 * calls of platform:: set the conditions, such as the number of contexts or a failure to come.
 * Thread bodies get a pointer to a struct on the stack of the test and leave their findings there.
 * The test has to join them before it reads these or lets the struct go.
 */
#include "platform/drel.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>
#include <thread>

#include "platform/testing.h"
#include "tests/support/vector_threads.h"

TEST(DrelThreaded, ThreadsKeepTheirPriorityAndAreJoinedOnce) {
  struct seen {
    drel_thread_t id;
    int priority, after;
  } inside{};
  drel_thread_attr_t attr{.name = "probe", .stack_size = 8192, .priority = 180};
  drel_thread_t id = 0;
  auto const body = [](void* p) {
    // Far more than the 8192 bytes asked for, so threads must get a larger stack than their
    // attributes say.
    char deeper_than_asked[200'000];
    std::memset(deeper_than_asked, 1, sizeof deeper_than_asked);
    auto& s = *static_cast<seen*>(p);
    s.id = drel_thread_get_id();
    s.priority = drel_thread_get_priority(s.id);
    // Adds up to 12 only if setting the priority returns 0, the new one is read back and the byte
    // is still 1.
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
  // 0x12 is bits 1 and 4. The mask 0xF lets only bit 1 through, so 2 is received.
  std::thread sender([&] { drel_signal_set(&signal, 0x12); });
  EXPECT_EQ(drel_signal_wait_timed(&signal, 0xF, &received, UINT64_MAX), 0);
  EXPECT_EQ(received, 2u);
  sender.join();
  drel_signal_clear(&signal, 2);
  // Bit 1 is cleared and bit 4 lies outside this mask, so nothing is left to wait for. The next
  // wait asks for bit 4 and finds it still set.
  EXPECT_EQ(drel_signal_wait_timed(&signal, 0xF, &received, 0), DREL_TIMED_OUT);
  EXPECT_EQ(drel_signal_wait_timed(&signal, 0x10, &received, 0), 0);
  drel_signal_destroy(&signal);
}

TEST(DrelThreaded, ThreadsRunAtTheSameTimeEachWithItsOwnId) {
  struct meeting {
    // Nobody gets past the barrier before all three have arrived, so threads run one after another
    // would hang here.
    nn_barrier all_there{3};
    std::mutex lock;
    std::set<drel_thread_t> ids;
  };
  auto const body = [](void* p) {
    auto& m = *static_cast<meeting*>(p);
    nn_barrier_wait(&m.all_there);
    std::lock_guard const guard(m.lock);
    m.ids.insert(drel_thread_get_id());
  };
  std::set<drel_thread_t> earlier;
  for (int round = 0; round < 50; ++round) {  // on what is left of those before
    meeting m;
    drel_thread_attr_t const attr;
    drel_thread_t ids[3];
    for (drel_thread_t& id : ids) ASSERT_EQ(drel_thread_create(&id, &attr, body, &m), 0);
    int status;
    for (drel_thread_t const id : ids) {
      EXPECT_EQ(drel_thread_join(id, &status), 0);
      // An id must not come back in a later round, even though its thread has been joined.
      EXPECT_TRUE(earlier.insert(id).second);
    }
    EXPECT_EQ(m.ids, std::set(std::begin(ids), std::end(ids)));
  }
}

TEST(DrelThreaded, VectorContextsRunOut) {
  test::pool_of const no_workers(0);  // they take their contexts whenever they get to it
  platform::configure({.vector_contexts = 2});
  // The shift binds tighter than the mask, so this reads the second byte, the number of contexts.
  EXPECT_EQ(drel_zel_get_units() >> 8 & 255, 2u);
  EXPECT_EQ(drel_zel_lock(1), 0);
  EXPECT_EQ(drel_zel_lock(1), 0);
  // With both contexts taken, a third lock fails at once and does not wait. The test takes three
  // in all and returns three.
  EXPECT_NE(drel_zel_lock(1), 0);
  EXPECT_EQ(drel_zel_unlock(), 0);
  EXPECT_EQ(drel_zel_lock(1), 0);
  EXPECT_EQ(drel_zel_unlock(), 0);
  EXPECT_EQ(drel_zel_unlock(), 0);
}

TEST(Drel, DriversArePluggedIn) {
  EXPECT_LT(drel_driver_open("/dev/probe", 4, 2), 0);
  platform::plug_in("/dev/probe", [](int method, void const*, size_t, void* out, size_t) {
    *static_cast<int*>(out) = method;
    return 7;
  });
  int const handle = drel_driver_open("/dev/probe", 4, 2);
  int out = 0;
  EXPECT_EQ(drel_driver_invoke(handle, 259, nullptr, 0, &out, sizeof out), 7);
  EXPECT_EQ(out, 259);
  EXPECT_EQ(drel_driver_close(handle), 0);
  EXPECT_LT(drel_driver_invoke(handle, 259, nullptr, 0, &out, sizeof out), 0);
  // An empty handler takes the place of the one above, so that it does not stay for other tests.
  platform::plug_in("/dev/probe", {});
}

TEST(Drel, FailsOnceWhereAskedTo) {
  // Only the next call fails, the one after it works again.
  platform::fail_once("drel_malloc", 1);
  EXPECT_EQ(drel_malloc(8), nullptr);
  void* const p = drel_malloc(8);
  EXPECT_NE(p, nullptr);
  drel_free(p);
}
