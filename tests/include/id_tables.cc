// The graph's own containers, each beside the standard one that it stands for.
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "include/content_table.h"
#include "include/id_map.h"
#include "include/id_set.h"

// Ids of every kind: some count up, some come before a table reaches them, and some share their place in it.
TEST(IdMap, AgreesWithAMapOnRandomWork) {
  std::mt19937 random(1);
  auto const any_id = [&]() -> uint64_t {
    uint64_t const n = random() % 40 * 97;
    uint64_t const ids[] = {n, 4099ull << 32 | n, (OpRef::first_generated + n) << 32 | random() % 2, ~n};
    return ids[random() % 4];
  };
  IdMap<int> fast;
  std::map<uint64_t, int> plain;
  for (int i = 1; i < 50000; ++i) {
    uint64_t const id = any_id();
    ASSERT_EQ(fast.contains(id), plain.contains(id)) << id;
    if (i % 5000 == 0) {
      fast.clear();
      plain.clear();
    } else if (random() % 8 == 0) {
      fast.erase(id);
      plain.erase(id);
    } else {
      ASSERT_EQ(std::exchange(fast[id], i), std::exchange(plain[id], i)) << id;
    }
  }
  EXPECT_TRUE(std::ranges::equal(fast, plain));
  EXPECT_THROW(fast.at(1), std::out_of_range);
}

// Sets fill up and run empty in turn, so that they pass through all their forms.
TEST(IdSet, AgreesWithASetOnRandomWork) {
  std::mt19937 random(1);
  IdSet fast;
  std::set<uint64_t> plain;
  for (uint32_t const range : {2, 3, 1000, 4, 300, 2})
    for (bool const filling : {true, false})
      for (uint32_t i = 0; i < 12 * range; ++i) {
        uint64_t const id = random() % range;
        if (filling && random() % 4 != 0) {
          fast.insert(id);
          plain.insert(id);
        } else {
          fast.erase(id);
          plain.erase(id);
        }
        ASSERT_EQ(fast.size(), plain.size());
        ASSERT_TRUE(std::ranges::equal(fast, plain));
      }
}

// Three numbers share each hash, so that entries stand far from their own slots.
TEST(ContentTable, FindsWhatItHoldsWhateverWasErased) {
  std::mt19937 random(1);
  std::array<bool, 200> held = {};
  pelk::ContentTable<bool> table;
  for (int i = 0; i < 50000; ++i) {
    uint32_t const n = random() % held.size(), hash = n / 3;
    bool const* const found = table.find(hash, [&](bool const& other) { return &other == &held[n]; });
    ASSERT_EQ(found, held[n] ? &held[n] : nullptr);
    held[n] = !found && random() % 2;
    if (held[n])
      table.insert(hash, held[n]);
    else
      table.erase(hash, held[n]);
    ASSERT_EQ(table.size(), std::ranges::count(held, true));
  }
}
