/*
 * Tests how contexts share one piece of VTCM and the lock of the matrix unit. A client gets a
 * context and an address when it is made, but may touch the memory only between acquire_cached and
 * release_cached. Whoever waits for the memory makes the holder's callback run, which just sets a
 * flag, and the holder lets go when it sees that. The tests play this with competing threads, step
 * by step on one thread, and with a request made by the platform.
 */
#include "platform/compute_resource.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <thread>

#include "platform/testing.h"

namespace {

// Timeouts are in microseconds.
constexpr uint32_t A_MINUTE = 60'000'000;

// A client as the runtime is one: it holds the memory until somebody else wants it.
struct client {
  std::atomic<bool> asked{false};
  unsigned context = 0;
  void* vtcm = nullptr;
  uint32_t size = 0;

  client() {
    compute_resource_attr_t attr;
    compute_resource_attr_init(&attr);
    // In this mode acquiring makes a context without taking the memory, so several clients can
    // exist while one of them holds it.
    compute_resource_attr_set_cache_mode(&attr, 1);
    compute_resource_attr_set_vtcm_param_v2(&attr, 1 << 20, 1 << 20, 1 << 20);
    auto const ask = [](unsigned, void* c) {
      static_cast<client*>(c)->asked = true;
      return 0;
    };
    // The callback keeps the address of this client, which therefore has to stay in place as long
    // as its context.
    compute_resource_attr_set_release_callback(&attr, ask, this);
    context = compute_resource_acquire(&attr, A_MINUTE);
    compute_resource_attr_get_vtcm_ptr_v2(&attr, &vtcm, &size);
  }
  ~client() { compute_resource_release(context); }
};

}  // namespace

TEST(ComputeResourceThreaded, ClientsTakeTheMemoryFromEachOther) {
  std::atomic<int> inside{0}, turns{0};
  auto const play = [&] {
    client c;
    for (int i = 0; i < 100; ++i) {
      // Cleared before the memory is taken: after it, this could wipe out the request of somebody
      // already waiting.
      c.asked = false;
      ASSERT_EQ(compute_resource_acquire_cached(c.context, A_MINUTE), 0);
      EXPECT_EQ(inside++, 0);
      std::memset(c.vtcm, i, 4096);
      while (!c.asked && turns < 200) std::this_thread::yield();
      EXPECT_EQ(static_cast<char*>(c.vtcm)[4095], i);
      // Has to come before the release, or the next holder could still count this one.
      --inside;
      ++turns;
      compute_resource_release_cached(c.context);
    }
    // The 100 turns of a finished player and these 100 reach the 200 at which holders stop waiting
    // to be asked. Without that limit the last player would wait for a request that nobody is left
    // to make.
    turns += 100;  // the others need not wait for this one any more
  };
  std::thread players[] = {std::thread(play), std::thread(play), std::thread(play)};
  for (auto& p : players) p.join();
}

TEST(ComputeResourceThreaded, HoldsForOneContextAtATime) {
  client a, b;
  EXPECT_NE(a.context, b.context);
  EXPECT_EQ(a.vtcm, b.vtcm);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(a.vtcm) % 2048, 0u);
  // Context 0 succeeds but takes nothing, as the next line gets the memory without waiting.
  EXPECT_EQ(compute_resource_acquire_cached(0, 0), 0);
  EXPECT_EQ(compute_resource_acquire_cached(a.context, 0), 0);
  EXPECT_EQ(compute_resource_check_release_request(a.context), 0);
  // The holder does not react, so this runs into its timeout, but not before the holder was asked.
  EXPECT_NE(compute_resource_acquire_cached(b.context, 1000), 0);
  EXPECT_TRUE(a.asked);
  EXPECT_EQ(compute_resource_check_release_request(a.context), 0) << "nobody waits any more";
  a.asked = false;
  client c;
  EXPECT_NE(compute_resource_acquire_cached(c.context, 1000), 0);
  EXPECT_TRUE(a.asked) << "once more, by the next one";
  compute_resource_release(a.context);
  EXPECT_NE(compute_resource_acquire_cached(b.context, 1000), 0) << "its context ended with the failure";
  // Gets the memory at once, so it was free and b was not refused because of another holder.
  client d;
  EXPECT_EQ(compute_resource_acquire_cached(d.context, 0), 0);
}

TEST(ComputeResourceThreaded, TestsMayTakeTheMemoryAway) {
  client c;
  ASSERT_EQ(compute_resource_acquire_cached(c.context, 0), 0);
  std::memset(c.vtcm, 1, c.size);
  platform::request_release();
  EXPECT_TRUE(c.asked);
  EXPECT_EQ(compute_resource_check_release_request(c.context), 1);
  EXPECT_EQ(compute_resource_release_cached(c.context), 0);
  ASSERT_EQ(compute_resource_acquire_cached(c.context, 0), 0);
  EXPECT_EQ(compute_resource_check_release_request(c.context), 0);
  // What was written does not survive a release, so a client has to fill the memory again each
  // time.
  EXPECT_NE(static_cast<char*>(c.vtcm)[c.size - 1], 1);
}

TEST(ComputeResourceThreaded, LocksTheMatrixUnitForOneClient) {
  // A plain int, guarded by nothing but the lock. Lost increments would leave less than 2 * 1000.
  int counted = 0;
  auto const count = [&](unsigned context) {
    for (int i = 0; i < 1000; ++i) {
      ASSERT_EQ(compute_resource_kro_lock(context), 0);
      ++counted;
      ASSERT_EQ(compute_resource_kro_unlock(context), 0);
    }
  };
  std::thread other(count, 1);
  count(2);
  other.join();
  EXPECT_EQ(counted, 2000);
  EXPECT_NE(compute_resource_kro_unlock(2), 0);
}
