#include "include/os_drel.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "platform/compute_resource.h"
#include "platform/testing.h"
#include "tests/support/silence.h"

using test::printed_by;

namespace {

// Takes a function away from the machine, as long as this lives.
template <class F> struct missing {
  explicit missing(F*& f) : pointer(f), function(f) { pointer = nullptr; }
  ~missing() { pointer = function; }
  F*& pointer;
  F* const function;
};

}  // namespace

TEST(OsDrel, AcquiresAllFastMemoryOrLeavesTheRegionAlone) {
  uint32_t const all = nn_os_vtcm_get_hardware_size();
  VtcmRegion r;
  int result = 0;
  auto const acquire = [&](uint32_t size) {
    return printed_by([&] { result = nn_os_vtcm_kro_acquire(r, size, nullptr, nullptr); });
  };
  EXPECT_EQ(acquire(all + 1),
            "tarsine/src/os_drel:269:Requested vtcm size (8388609) exceeds hardware size (8388608)\n");
  EXPECT_EQ(result, -1);
  platform::fail_once("compute_resource_acquire", 0);
  EXPECT_EQ(acquire(1), "tarsine/src/os_drel:316:VTCM compute_res_acquire failed after timeout 25000000\n");
  EXPECT_EQ(result, -1);
  platform::fail_once("compute_resource_attr_get_vtcm_ptr_v2", 3);
  EXPECT_EQ(acquire(1), "tarsine/src/os_drel:310:VTCM cannot allocate at RV1. Clean up and error out\n");
  EXPECT_EQ(result, -1);
  {
    missing const query(compute_resource_query_VTCM);
    EXPECT_EQ(acquire(0), "");
    EXPECT_EQ(result, 0);
  }
  EXPECT_FALSE(r.address || r.size || r.context);

  EXPECT_EQ(acquire(1), "");
  EXPECT_EQ(result, 0);
  EXPECT_TRUE(r.address && r.size == all && r.context);
  uint32_t const context = r.context;
  acquire(all);
  EXPECT_EQ(r.context, context);
  nn_os_vtcm_kro_release(r);
  EXPECT_FALSE(r.address || r.size || r.context);
}

TEST(OsDrel, DoesWithoutTheCallsThatADeviceLacks) {
  missing const lock(compute_resource_kro_lock);
  missing const unlock(compute_resource_kro_unlock);
  missing const acquire(compute_resource_acquire_cached);
  missing const release(compute_resource_release_cached);
  missing const check(compute_resource_check_release_request);
  missing const destroy(VEK_power_destroy_client);
  uint32_t const context = 5;
  EXPECT_EQ(printed_by([&] { EXPECT_EQ(os_kro_lock(&context), 0); }),
            "tarsine/src/os_drel:197:os_kro_lock: Can't lock KRO context 5 ret=-2147482620\n");
  EXPECT_EQ(
      printed_by([&] { os_kro_unlock(5); }),
      "tarsine/src/os_drel:208:os_kro_unlock: couldn't unlock zel for context 5 result -2147482620\n\n");
  VtcmRegion r;
  EXPECT_EQ(uint32_t(nn_os_vtcm_kro_cached_acquire(r)), 0x80000404);
  EXPECT_EQ(uint32_t(nn_os_vtcm_kro_cached_release(r)), 0x80000404);
  EXPECT_FALSE(nn_os_vtcm_kro_release_status(r));
  int client;
  EXPECT_EQ(printed_by([&] { EXPECT_EQ(uint32_t(nn_os_destroy_client(&client)), 0x8000046C); }),
            "tarsine/src/os_drel:179:error destroying vek client\n");
}

TEST(OsDrel, VotesForClocks) {
  platform::take_power_votes();
  int client;
  EXPECT_EQ(nn_os_dcvs_vote(&client, 6, 5), 0);
  os_deinit(&client);
  auto const votes = platform::take_power_votes();
  ASSERT_EQ(votes.size(), 2u);
  auto const set_bytes = [](VEK_power_request const& r) {
    std::vector<std::pair<int, int>> set;
    for (int i = 0; i < 120; ++i)
      if (int const byte = reinterpret_cast<uint8_t const*>(&r)[i]) set.push_back({i, byte});
    return set;
  };
  using bytes = std::vector<std::pair<int, int>>;
  EXPECT_EQ(set_bytes(votes[0].request),
            (bytes{{0, 12}, {8, 1}, {16, 1}, {20, 6}, {36, 1}, {40, 5}, {84, 1}, {85, 1}}));
  EXPECT_EQ(set_bytes(votes[1].request), (bytes{{0, 12}}));
  platform::fail_once("VEK_power_set", 7);
  EXPECT_EQ(printed_by([&] { EXPECT_EQ(nn_os_dcvs_vote_checked(&client), 7); }),
            "tarsine/src/os_drel:462:Voting for SVS clocks / TURBO bus failed 7\n");
}

TEST(OsDrel, KnowsWhichComputeEngineDriversServe) {
  EXPECT_LT(plix_open(), 0);
  struct {
    uint32_t major, minor, patch;
    bool capable;
  } const cases[] = {
      {0, 9, 99, false}, {1, 0, 22, false}, {1, 0, 23, true}, {1, 1, 0, true}, {2, 0, 0, true}};
  for (auto const& c : cases) {
    platform::plug_in("/dev/plix", [&](int method, void const*, size_t, void* out, size_t size) {
      std::memcpy(out, &c, size);
      return method == 259 && size == 12 ? 0 : -1;
    });
    int const handle = plix_open();
    EXPECT_EQ(plix_query_capable(handle), c.capable) << c.major << "." << c.minor << "." << c.patch;
    plix_close(handle);
  }
  platform::plug_in("/dev/plix", {});
}

TEST(OsDrelThreaded, ThreadsRunAtThePriorityOfTheRuntime) {
  int const wanted[][2] = {{-10, 187}, {0, 192}, {5, 197}, {100, 197}};
  for (auto const& [x, priority] : wanted) EXPECT_EQ(nn_os_get_main_thread_priority(x), priority);
  int inside = 0, status;
  drel_thread_t id;
  auto const body = [](void* p) { nn_os_get_current_thread_priority(static_cast<int*>(p)); };
  ASSERT_EQ(nn_os_thread_create(&id, {.priority = 5}, body, &inside), 0);
  drel_thread_join(id, &status);
  EXPECT_EQ(inside, 193);
  platform::fail_once("drel_thread_create", 11);
  EXPECT_EQ(printed_by([&] { EXPECT_EQ(nn_os_thread_create(&id, {}, body, &inside), -1); }),
            "tarsine/src/os_drel:403:Can't create drel thread ret=b\n");
}

TEST(TimePoint, NeverRunsBackwards) {
  TimePoint const earlier;
  std::this_thread::sleep_for(std::chrono::milliseconds(2));
  TimePoint const later;
  EXPECT_GE(later.usec_after(earlier), 2000u);
  EXPECT_EQ(earlier.usec_after(later), 0u);
}
