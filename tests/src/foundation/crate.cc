/*
 * Checks how Crate hands out memory and ends the objects in it. Tracked objects write their ids
 * into the global vector destroyed when they end, and the tests compare that log with the order
 * they expect. The log outlives a single test, so the fixture empties it before each one.
 */
#include "include/crate.h"

#include <gtest/gtest.h>

#include <numeric>

using pelk::Crate;

namespace {

std::vector<int> destroyed;
struct Tracked {
  int id;
  // With this, 2000 objects need at least 2,000,000 bytes, enough to spread over several chunks.
  std::array<char, 1000> payload{};
  std::function<void()> at_end;
  explicit Tracked(int i, std::function<void()> f = {}) : id(i), at_end(std::move(f)) {
    // A throw here leaves the destructor uncalled, so a negative id does not get into the log.
    if (i < 0) throw i;
  }
  ~Tracked() {
    destroyed.push_back(id);
    if (at_end) at_end();
  }
};

class CrateTest : public testing::Test {
 protected:
  CrateTest() { destroyed.clear(); }
  Crate crate;
};

}  // namespace

TEST_F(CrateTest, DestroysNewestFirstAcrossChunksAndKeepsTheMemory) {
  constexpr int n = 2000;
  for (int round = 0; round < 2; ++round) {
    for (int i = 0; i < n; ++i) {
      crate.emplace<Tracked>(i);
      if (i % 7 == 0) crate.emplace<int>(i);
    }
    EXPECT_GT(crate.chunk_count(), 3);
    std::byte const* const first = crate.chunks()[0].data();
    crate.clear();
    EXPECT_EQ(crate.objects(), 0);
    std::vector<int> expected(n);
    // Filled from the back: 1999 stands first and 0 last, the newest before the oldest.
    std::iota(expected.rbegin(), expected.rend(), 0);
    EXPECT_EQ(std::exchange(destroyed, {}), expected);
    // The address of the first chunk comes back, so clear has kept the memory. The second clear
    // releases these 8 bytes before the next round.
    EXPECT_EQ(crate.bytes(8, 8), first);
    crate.clear();
  }
}

TEST_F(CrateTest, AlignsAndZeroesAlsoWhatIsUsedAgain) {
  for (int round = 0; round < 2; ++round) {
    for (size_t alignment : {1, 4, 8, 64, 4096})
      for (size_t n : {1, 3, 100, 600000}) {
        char* const p = static_cast<char*>(crate.bytes(n, alignment));
        EXPECT_EQ(reinterpret_cast<uintptr_t>(p) % alignment, 0);
        EXPECT_EQ(std::count(p, p + n, 0), n);
        // These ones would show up in the second round if used memory came back without being
        // zeroed.
        std::fill_n(p, n, 1);
      }
    crate.clear();
  }
}

TEST_F(CrateTest, LeavesNothingBehindWhereAConstructorThrows) {
  Tracked* const kept = crate.emplace<Tracked>(1);
  size_t const used = crate.chunks()[0].size();
  EXPECT_THROW(crate.emplace<Tracked>(-1), int);
  EXPECT_EQ(crate.objects(), 1);
  EXPECT_EQ(crate.chunks()[0].size(), used);

  struct Outer {  // whose parts stay, since they were whole
    explicit Outer(Crate& c) {
      c.emplace<Tracked>(2);
      throw 0;
    }
    ~Outer() { ADD_FAILURE(); }
  };
  EXPECT_THROW(crate.emplace<Outer>(crate), int);
  EXPECT_EQ(kept->id, 1);
  crate.clear();
  EXPECT_EQ(destroyed, (std::vector{2, 1}));
}

TEST_F(CrateTest, ErasesSingleObjects) {
  Tracked* const first = crate.emplace<Tracked>(1);
  // Logs 2 before at_end runs, and then erases first from within the erase of second.
  Tracked* const second = crate.emplace<Tracked>(2, [&] { crate.erase(first); });
  EXPECT_THROW(crate.erase(&first->payload), std::runtime_error);
  EXPECT_THROW(crate.erase(&destroyed), std::runtime_error);
  crate.erase(nullptr);
  crate.erase(second);
  EXPECT_EQ(destroyed, (std::vector{2, 1}));
  EXPECT_EQ(crate.objects(), 0);
  EXPECT_EQ(crate.chunk_count(), 0);
  crate.emplace<int>(0);
  EXPECT_THROW(crate.erase(second), std::runtime_error);
}

TEST_F(CrateTest, RefusesToClearWhileItClears) {
  Tracked* const first = crate.emplace<Tracked>(1);
  crate.emplace<Tracked>(2, [&] {
    crate.erase(first);  // will be destroyed anyway
    EXPECT_THROW(crate.clear(), std::runtime_error);
    crate.emplace<Tracked>(3);
  });
  crate.clear();
  // 3 is made while 2 ends and goes before 1, although 1 was erased earlier: an erase during clear
  // leaves the order as it is.
  EXPECT_EQ(destroyed, (std::vector{2, 3, 1}));
}

TEST_F(CrateTest, RefusesWhatNoMemoryCanHold) {
  EXPECT_THROW(crate.bytes(0xFFFFFFFFull * sizeof(void*), 8), std::length_error);
  EXPECT_THROW(crate.bytes(0xFFFFFFFF, 4), std::length_error);
  EXPECT_EQ(crate.objects(), 0);
}
