#include "include/vtcm.h"

#include <gtest/gtest.h>

#include <cstring>

#include "include/graph.h"
#include "platform/testing.h"

namespace {

struct VtcmThreaded : testing::Test {
  Graph graph{1};
  VtcmData& vtcm = graph.vtcm;
  int acquire(uint32_t size) {
    auto const release = [](unsigned, void* flag) {
      *static_cast<bool*>(flag) = true;
      return 0;
    };
    return vtcm_acquire_with_ddr_cache(vtcm, size, release, &asked);
  }
  bool asked = false;
};

}  // namespace

TEST_F(VtcmThreaded, ContentsOutliveAnotherHolder) {
  ASSERT_EQ(acquire(1 << 20), 0);
  EXPECT_EQ(vtcm.size, 1u << 20);
  VtcmCacheInstance held(vtcm);
  ASSERT_EQ(held.result(), 0);
  std::memset(vtcm.address, 7, vtcm.size);
  EXPECT_FALSE(vtcm_release_requested(vtcm));

  platform::request_release();
  EXPECT_TRUE(vtcm_release_requested(vtcm));
  EXPECT_TRUE(asked);
  vtcm_save_to_ddr_cache(vtcm, graph.dma);
  held.release();
  held = VtcmCacheInstance(vtcm);
  char const* const last = static_cast<char const*>(vtcm.address) + vtcm.size - 1;
  EXPECT_NE(*last, 7);
  vtcm_restore_from_ddr_cache(vtcm, graph.dma);
  EXPECT_EQ(*last, 7);
}

TEST_F(VtcmThreaded, IsHeldByOneInstanceAtATime) {
  ASSERT_EQ(acquire(1 << 20), 0);
  Graph other(2);
  ASSERT_EQ(vtcm_acquire_with_ddr_cache(other.vtcm, 1, nullptr, nullptr), 0);
  {
    VtcmCacheInstance first(vtcm);
    VtcmCacheInstance second(std::move(first));
    first.release();
    platform::request_release();
    EXPECT_TRUE(vtcm_release_requested(vtcm)) << "it is still held";
  }
  EXPECT_FALSE(vtcm_release_requested(vtcm));
  EXPECT_EQ(VtcmCacheInstance(other.vtcm).result(), 0);
}

TEST_F(VtcmThreaded, AGraphThatLostItsContextCanNotHoldIt) {
  EXPECT_EQ(VtcmCacheInstance(vtcm).result(), 0) << "there is nothing to hold";
  ASSERT_EQ(acquire(1 << 20), 0);
  platform::fail_once("compute_resource_acquire_cached", 9);
  EXPECT_EQ(VtcmCacheInstance(vtcm).result(), 9);
  EXPECT_EQ(vtcm.context, 0u);
  EXPECT_NE(VtcmCacheInstance(vtcm).result(), 0);
}
