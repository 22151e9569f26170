// The op units, each a file in ops/src/.
//
// Their order is the order in which rows and rules are entered, and so decides between implementations that
// cost the same and between rules of one priority. A new unit is declared here and takes its place in the
// list.
#pragma once
#include <initializer_list>

struct OpUnit {
  void (*ops)();    // enters its implementations, while the library is loaded
  void (*rules)();  // enters its rules, when the first graph is created; may be null
};

inline constexpr std::initializer_list<OpUnit> op_units = {};
