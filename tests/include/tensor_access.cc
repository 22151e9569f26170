#include "include/tensor_access.h"

#include <gtest/gtest.h>

#include "tests/support/tensors.h"

using namespace cls;
using pelk::tensor_kind;

namespace {

constexpr coords size = {3, 5, 6, 40};

pelk::TensorKind const* const weights[] = {&tensor_kind<SWeights>, &tensor_kind<pkSWeights>,
                                           &tensor_kind<WeightsF16>, &tensor_kind<pkWeightsF16_TCM>,
                                           &tensor_kind<dwUWeights>};

// A number for each coordinate, which all types hold.
float number(coords c) { return float((c[0] * 31 + c[1] * 17 + c[2] * 5 + c[3]) % 100); }

void expect_numbers(Tensor const& t) {
  test::each_coords(size, [&](coords c) {
    if (!testing::Test::HasFailure()) { ASSERT_EQ(value(t, c), number(c)) << testing::PrintToString(c); }
  });
}

TEST(TensorAccess, TakesWeightsLikeAnyTensor) {
  for (pelk::TensorKind const* const kind : weights) {
    test::Tensors t;
    auto &in = t.make(*kind, size, {1, 0}), &out = t.make(*kind, size, {1, 0});
    auto &flat = t.make<PlainFloat>(size), &negated = t.make<PlainFloat>(size);
    SCOPED_TRACE(typeid(in).name());
    test::each_coords(size,
                      [&](coords c) { in.interface()->write_float(in.element_addr(c.data()), number(c)); });
    expect_numbers(in);
    EXPECT_EQ(assign_front(flat, in), 0);
    expect_numbers(flat);
    EXPECT_EQ(assign_front(out, flat), 0);
    expect_numbers(out);
    EXPECT_EQ(pointwise(negated, std::negate<float>(), in), 0);
    test::expect_values(negated, [](coords c) { return -number(c); });
  }
}

// What of `out` lies outside stays as it is.
TEST(TensorAccess, CopiesOnlyWhatFits) {
  test::Tensors t;
  auto &in = t.make<PlainFloat>({1, 2, 1, 3}), &out = t.make<PlainFloat>({1, 2, 4, 5});
  std::vector<float> before;
  test::each_coords({1, 2, 4, 5}, [&](coords c) { before.push_back(value(out, c)); });
  EXPECT_EQ(assign_front(in, out), status::error);
  EXPECT_EQ(assign_repeated(out, in), status::error) << "3 channels for 5";
  ASSERT_EQ(assign_front(out, in), 0);
  auto old = before.begin();
  test::expect_values(out, [&](coords c) {
    float const untouched = *old++;
    return contains(in, c, {1, 1, 1, 1}) ? value(in, c) : untouched;
  });
}

}  // namespace
