/*
 * Fills tensors of five weight encodings with known numbers and reads them back, directly and
 * through copies and a pointwise function, so weights have to behave like float tensors. A second
 * test copies between unequal sizes: a destination that is too small gives an error, and a larger
 * one gets zeros wherever the input doesn't reach. The weights test makes a new `test::Tensors`
 * for each encoding.
 */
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
    // ASSERT leaves only this call of the lambda, not the walk over the coordinates. Asking for
    // earlier failures first keeps one wrong number from being reported again for every coordinate
    // after it.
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

// What of `out` lies outside becomes 0, in any encoding: it may hold somebody else's bytes.
TEST(TensorAccess, CopiesOnlyWhatFits) {
  test::Tensors t;
  coords const size = {1, 2, 1, 3}, larger = {1, 2, 4, 5};
  auto& in = t.make<PlainFloat>(size);
  EXPECT_EQ(assign_front(in, t.make<PlainFloat>(larger)), status::error);
  EXPECT_EQ(assign_reshaped(in, t.make<PlainFloat>(larger)), status::error);
  EXPECT_EQ(assign_repeated(t.make<PlainFloat>(larger), in), status::error) << "3 channels for 5";
  EXPECT_EQ(pointwise(in, std::identity(), t.make<PlainFloat>({1, 0, 1, 3})), status::error);

  for (pelk::TensorKind const* const kind : {&tensor_kind<PlainFloat>, &tensor_kind<QUint8Crouton>}) {
    auto &front = t.make(*kind, larger, {1, 7}), &reshaped = t.make(*kind, larger, {1, 7});
    // `in` is input and output at once; the function ignores what it reads, so this fills `in`
    // with 3.
    ASSERT_EQ(pointwise(
                  in, [](float) { return 3.0f; }, in),
              0);
    ASSERT_EQ(assign_front(front, in), 0);
    test::expect_values(front, [&](coords c) { return contains(in, c, {1, 1, 1, 1}) ? 3.0f : 0.0f; });
    ASSERT_EQ(assign_reshaped(reshaped, in), 0);
    // The six numbers keep their order but meet rows of 5 channels: five fill c[2] = 0, and the
    // sixth lands at c[2] = 1, c[3] = 0.
    test::expect_values(reshaped, [](coords c) { return c[1] == 0 && c[2] * 5 + c[3] < 6 ? 3.0f : 0.0f; });
  }
}

}  // namespace
