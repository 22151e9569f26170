/*
 * Tests votes for the clock and chains of DMA descriptors. Each client has one vote that counts,
 * its latest, and the highest of all clients sets the clock until it is withdrawn or its client
 * destroyed.
 */
#include <gtest/gtest.h>

#include "platform/testing.h"
#include "platform/user_dma.h"

TEST(Vek, TheHighestVoteSetsTheClock) {
  int clients[2];
  auto const vote = [&](int client, uint8_t level) {
    VEK_power_request request;
    request.type = VEK_power_request::clocks;
    request.enable = 1;
    request.core.target = level;
    EXPECT_EQ(VEK_power_set(&clients[client], &request), 0);
  };
  auto const clock = [] {
    VEK_power_query query;
    EXPECT_EQ(VEK_power_get(nullptr, &query), 0);
    return query.hertz;
  };
  // Drops the votes of earlier tests, so that the list taken at the end has just the three made
  // here.
  platform::take_power_votes();
  uint32_t const idle = clock();
  vote(0, 3);
  uint32_t const low = clock();
  vote(1, 7);
  uint32_t const high = clock();
  EXPECT_LT(idle, low);
  EXPECT_LT(low, high);
  vote(0, 0);
  EXPECT_EQ(clock(), high);
  EXPECT_EQ(VEK_power_destroy_client(&clients[1]), 0);
  EXPECT_EQ(clock(), idle);
  auto const votes = platform::take_power_votes();
  ASSERT_EQ(votes.size(), 3u);
  EXPECT_EQ(votes[1].client, &clients[1]);
  EXPECT_EQ(votes[1].request.core.target, 7);
}

TEST(UserDma, WorksThroughAChainOfBothTypes) {
  char const src[] = "abcdefghijkl";
  char line[5] = {}, block[7] = "......";
  // Two rows of 2 bytes, 4 apart in the source and 3 in the target: "ab" goes to 0 and "ef" to 3,
  // and the dots between stay.
  user_dma_descriptor_2d second{{nullptr, {1u << 24 | 4}, 0, src, block}, 2, 2, 4, 3, 0, 0};
  user_dma_descriptor first{&second, {4}, 0, src + 8, line};
  user_dma_link(nullptr, &first);
  EXPECT_TRUE(first.control & user_dma_descriptor::done);
  EXPECT_TRUE(second.control & user_dma_descriptor::done);
  EXPECT_STREQ(line, "ijkl");
  EXPECT_STREQ(block, "ab.ef.");
}
