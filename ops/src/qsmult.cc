// Products of bytes that stand for fractions. What the result's codes stand for follows from the factors, not
// from its encoding.
#include "internal_includes/pixel_ops.h"
#include "kernels/qs_mult.h"

using cls::QuantInt32;
using kernels::view;

namespace {

// Whether operands are as large as the result, but for a single row that serves all.
bool fit(view const& out, std::same_as<view> auto const&... in) {
  auto const fits = [&](view const& x) {
    coords size = x.size;
    if (size[1] == 1) size[1] = out.size[1];
    return size == out.size;
  };
  return (fits(in) && ...);
}

// multiply(lane), where lane is a Lane for the factors' signs: a zero point of 128 makes codes signed.
template <template <bool, bool> class Lane, class F> int by_signs(QuantInt32 const& zero_points, F multiply) {
  std::array<int32_t, 2> zeros;
  if (!record(zero_points, zeros)) return status::error;
  if (zeros == std::array{128, 128})
    multiply(Lane<true, true>());
  else if (zeros == std::array{128, 0})
    multiply(Lane<true, false>());
  else if (zeros == std::array{0, 128})
    multiply(Lane<false, true>());
  else
    multiply(Lane<false, false>());
  return 0;
}

// Whether channels can be taken in pairs.
bool has_pairs(view const& v) { return v.first[3] % 2 == 0; }

}  // namespace

template <class T> int QsMult(T& out, T const& a, T const& b, QuantInt32 const& zero_points) {
  view const to = view_of(out), x = view_of(a), y = view_of(b);
  if (!fit(to, x, y)) return status::error;
  return by_signs<kernels::QsMult>(zero_points, [&](auto lane) { each(to, lane, x, y); });
}

template <class T> int QsMultAdd_2(T& out, T const& a, T const& b, QuantInt32 const& zero_points) {
  view const to = view_of(out), x = view_of(a), y = view_of(b);
  if (!fit(to, x, y) || !has_pairs(to) || !has_pairs(x) || !has_pairs(y)) return status::error;
  return by_signs<kernels::QsMultAdd_2>(
      zero_points, [&](auto lane) { each(channel_pairs(to), lane, channel_pairs(x), channel_pairs(y)); });
}

// Of an unsigned a and a signed b, whatever the zero points say.
template <class T> int QsMultAdd_2_tnt(T& out, T const& a, T const& b, QuantInt32 const&, T const& added) {
  view const to = view_of(out), x = view_of(a), y = view_of(b), z = view_of(added);
  if (!fit(to, x, y, z) || !has_pairs(to) || !has_pairs(x) || !has_pairs(y) || !has_pairs(z))
    return status::error;
  each(channel_pairs(to), kernels::QsMultAdd_2_tnt(), channel_pairs(y), channel_pairs(x), channel_pairs(z));
  return 0;
}

void qsmult_ops() {
  using cls::QUint8Crouton, cls::QUint8Crouton_TCM;
  pixel_op<QsMult<QUint8Crouton>, QsMult<QUint8Crouton_TCM>>("QsMult");
  pixel_op<QsMultAdd_2<QUint8Crouton>, QsMultAdd_2<QUint8Crouton_TCM>>("QsMultAdd_2");
  pixel_op<QsMultAdd_2_tnt<QUint8Crouton>, QsMultAdd_2_tnt<QUint8Crouton_TCM>>("QsMultAdd_2_tnt");
}

namespace rules {

void qsmult_rules() {
  auto const image_op = [](int into_vtcm, Tree const& op, std::vector<char const*> const& data) {
    split(2008, op, 1, 8, {data.begin(), data.end()});
    pixel_op_moves(4010, into_vtcm, op, {data.begin(), data.end()});
  };
  Trees const factors = list("in1", "in2", "zero_point");
  image_op(4010, Op("QsMult", factors), {"in1", "in2"});
  image_op(4009, Op("QsMultAdd_2", factors), {"in1", "in2"});
  image_op(4009, Op("QsMultAdd_2_tnt", factors, "in3"), {"in1", "in2", "in3"});
}

}  // namespace rules
