/*
 * Checks two helpers of the op registry against tables of cases: the split of an op name into its
 * package and the op, and the order and text form of plain costs.
 */
#include <gtest/gtest.h>

#include "include/op_unit.h"

using namespace pelk;

TEST(OpRegistry, KnowsThePackageOfAName) {
  struct {
    char const* name;
    std::optional<std::string> package;
  } const cases[] = {{"Add", ""}, {"k::Add", "k"}, {"::Add", {}},
                     {"k::", {}}, {"a::b::c", {}}, {"k::::", {}}};
  for (auto const& [name, package] : cases) EXPECT_EQ(package_of_op_name(name), package) << name;
}

TEST(OpRegistry, ComparesPlainCosts) {
  cost_function_t const one = 1, two = 2, computed = {output_elements, 1};
  EXPECT_EQ(one.compare(two), -1);
  EXPECT_EQ(two.compare(one), 1);
  // A NaN cost ties with a number, while a computed cost has no order at all against a plain one.
  EXPECT_EQ(one.compare(NAN), 0);
  EXPECT_EQ(one.compare(computed), std::nullopt);
  struct {
    char const* text;
    float cost;
  } const names[] = {{"FAST", FAST}, {"FREE", FREE}, {"SNAIL", SNAIL}, {"fast", DEFAULT}, {"", DEFAULT}};
  for (auto const& [text, cost] : names) EXPECT_EQ(cost_func_from_str(text).value, cost) << text;
}
