/*
 * Checks that equal texts lead to equal tags, whatever buffer or thread they come from, how long a
 * name may be, and when make_opname puts a package in front.
 */
#include "include/string_tag.h"

#include <gtest/gtest.h>

#include <thread>

using pelk::make_opname;
using pelk::string_tag_t;

TEST(StringTag, IsOneForEachText) {
  string_tag_t const a = string_tag_t::map_str("a");
  EXPECT_EQ(string_tag_t::map_str(std::string("ba").substr(1)), a);
  EXPECT_EQ(string_tag_t::map_str_checked("a"), a);
  EXPECT_EQ(a.hash(), 97);
  EXPECT_EQ(string_tag_t::map_str("ab").hash(), 21571);
  // No zero follows the b in this buffer, so c_str has to come from a copy that map_str ended
  // itself.
  EXPECT_STREQ(string_tag_t::map_str(std::string_view("abc", 2)).c_str(), "ab");
  // An unknown text is answered with the empty tag, where map_str would make a new one.
  EXPECT_TRUE(string_tag_t::map_str_checked("never seen before").empty());
  EXPECT_EQ(string_tag_t::map_str(""), string_tag_t());
}

TEST(StringTag, HasALongestName) {
  EXPECT_EQ(string_tag_t::map_str(std::string(4087, 'x')).view().size(), 4087);
  EXPECT_THROW(string_tag_t::map_str(std::string(4088, 'x')), std::length_error);
}

TEST(StringTag, OpsGetTheirPackage) {
  EXPECT_EQ(make_opname("Floor"), "k::Floor");
  EXPECT_EQ(make_opname("Floor", "mine"), "mine::Floor");
  // A leading $ or a package that is already there keeps the name as it is.
  EXPECT_EQ(make_opname("$Out"), "$Out");
  EXPECT_EQ(make_opname("a::b", "mine"), "a::b");
}

TEST(StringTagThreaded, IsOneForEachTextInAllThreads) {
  constexpr int texts = 1000;
  std::vector<string_tag_t> tags[4];
  std::vector<std::thread> threads;
  // Each thread fills a vector of its own, so map_str is what they share.
  for (auto& own : tags)
    threads.emplace_back([&own] {
      for (int i = 0; i < texts; ++i) own.push_back(string_tag_t::map_str("thread" + std::to_string(i)));
    });
  for (std::thread& t : threads) t.join();
  for (auto const& own : tags) EXPECT_EQ(own, tags[0]);
  EXPECT_EQ(tags[0][7], "thread7");
}
