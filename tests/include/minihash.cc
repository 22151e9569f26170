#include "include/minihash.h"

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <random>

using namespace pelk::minObj;

TEST(Hashmap, AgreesWithAMapOnRandomWork) {
  hashmap<uint64_t, int, true> fast;
  std::map<uint64_t, int> plain;
  std::mt19937 random(1);
  for (int i = 0; i < 100000; ++i) {
    uint64_t const key = uint64_t(random() % 300) << 32 | random() % 2;  // 0 is one of them
    if (random() % 5 < 2) {
      ASSERT_EQ(fast.erase(key), plain.erase(key) == 1);
    } else {
      ASSERT_EQ(fast.try_emplace(key).second, !plain.contains(key));
      fast[key] = plain[key] = i;
    }
    ASSERT_EQ(fast.size(), plain.size());
    ASSERT_LE(2 * fast.size(), fast.capacity());
  }
  for (auto const& [key, value] : plain) ASSERT_EQ(fast.at(key), value);
  size_t seen = 0;
  fast.each([&](uint64_t key, int value) { seen += plain.at(key) == value; });
  EXPECT_EQ(seen, plain.size());
  EXPECT_THROW(fast.at(~0ull), std::out_of_range);
}

TEST(Hashmap, GrowsToFourTimesItsSize) {
  hashmap<uint32_t, std::unique_ptr<int>, false> map;
  EXPECT_EQ(map.find(1), nullptr);
  for (uint32_t key = 1; key <= 33; ++key) {
    map[key] = std::make_unique<int>(key);
    EXPECT_EQ(map.capacity(), key <= 32 ? 64 : 256);
  }
  EXPECT_EQ(*map.at(7), 7);
}

TEST(Hashmap, ReusesErasedSlotsAndForgetsThemWithTheLastKey) {
  constexpr size_t smallest = 64;  // with room for 32 keys
  hashset<uint32_t, true> crowded, emptied;
  for (uint32_t key = 0; key < 20; ++key) crowded.insert(key);
  for (int i = 0; i < 100; ++i) EXPECT_TRUE(crowded.insert(99) && crowded.erase(99));
  EXPECT_EQ(crowded.capacity(), smallest);
  EXPECT_EQ(crowded.size(), 20);

  for (uint32_t key = 0; key < 10; ++key) emptied.insert(key);
  for (uint32_t key = 0; key < 10; ++key) EXPECT_TRUE(emptied.erase(key));
  for (uint32_t key = 100; key < 132; ++key) EXPECT_TRUE(emptied.insert(key));
  EXPECT_EQ(emptied.capacity(), smallest);
  EXPECT_FALSE(emptied.count(5));
}

TEST(Hashmap, HasNoKeyZeroWhereNothingCanBeErased) {
  hashmap<uint32_t, int, false> map;
  map[0] = 5;
  EXPECT_FALSE(map.count(0));
  EXPECT_EQ(map.size(), 0);
  for (uint32_t key = 1; key < 20; ++key) EXPECT_EQ(map[key], 0);
}
