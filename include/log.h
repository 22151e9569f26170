// Messages to standard output, each in one piece however many threads print.
#pragma once
#include <cstdarg>
#include <cstdio>
#include <cstring>

// Prints a message. The path and line that many begin with are a fixed name, no place in this code. A text
// without conversions gets a newline added; one with conversions gets it unless it ends in one.
[[gnu::format(printf, 1, 2)]] inline void log_line(char const* text, ...) {
  bool const ends = std::strchr(text, '%') && text[std::strlen(text) - 1] == '\n';
  va_list values;
  va_start(values, text);
  flockfile(stdout);
  std::vprintf(text, values);
  if (!ends) std::putchar('\n');
  funlockfile(stdout);
  va_end(values);
}
