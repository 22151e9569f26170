// Stored forms as their 32-bit words, to be compared or damaged.
#pragma once
#include <gtest/gtest.h>

#include <cstring>

#include "include/graph.h"

namespace test {

using Words = std::vector<uint32_t>;

// What write(serializer) stores, which must succeed. It is called twice: to measure, and to write.
template <class F> Words written(F write) {
  pelk::NullSerializer measure;
  write(measure);
  Words words((measure.total_bytes() + 3) / 4);
  pelk::Serializer s(words.data(), words.size() * 4);
  write(s);
  EXPECT_STREQ(s.error_text, nullptr);
  EXPECT_FALSE(s.overflowed());
  EXPECT_EQ(s.total_bytes(), measure.total_bytes());
  return words;
}
// The same of whatever has serialize().
inline Words words_of(auto const& x) {
  return written([&](pelk::Serializer& s) { x.serialize(s); });
}

inline Words stored_words(Graph& prepared) {
  std::vector<std::byte> const bytes = prepared.stored();
  Words words(bytes.size() / 4);
  std::memcpy(words.data(), bytes.data(), bytes.size());
  return words;
}

}  // namespace test
