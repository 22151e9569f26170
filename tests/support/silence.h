// What the library prints: caught to be looked at, or thrown away.
#pragma once
#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "examples/silence.h"

namespace test {

template <class F> std::string printed_by(F work) {
  testing::internal::CaptureStdout();
  work();
  return testing::internal::GetCapturedStdout();
}

// For EXPECT_PRED2, which shows both texts.
inline bool ends_with(std::string_view text, std::string_view end) { return text.ends_with(end); }
inline bool mentions(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

inline size_t occurrences(std::string_view text, std::string_view part) {
  size_t n = 0;
  for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++n;
  return n;
}

using ::Silence;

}  // namespace test
