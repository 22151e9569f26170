// The shared kernel headers against plain loops, on random shapes, layouts and paddings.
#include "kernels/dot.h"
#include "kernels/each.h"
#include "kernels/pixels.h"
#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

constexpr int rounds = 1000;

TEST(Blocks, PlaceElementsAsTheMatrixUnitDoes) {
  struct {
    layout const& order;
    size_t (*at)(size_t h, size_t w, size_t c);
  } const cases[] = {
      {tall_8, [](size_t h, size_t w, size_t c) { return h << 8 | w << 5 | c; }},
      {wide_8, [](size_t h, size_t w, size_t c) { return h << 10 | w << 5 | c; }},
      {tall_16, [](size_t h, size_t w, size_t c) { return h << 7 | w >> 1 << 6 | c << 1 | (w & 1); }},
      {tall_32, [](size_t h, size_t w, size_t c) { return h << 6 | w << 5 | c; }},
      {wide_32, [](size_t h, size_t w, size_t c) { return h << 8 | w << 5 | c; }},
      {tall_4x1, [](size_t h, size_t w, size_t c) { return h << 8 | w >> 2 << 7 | c << 2 | (w & 3); }},
      {tall_2x2,
       [](size_t h, size_t w, size_t c) { return h / 2 * 512 + w / 2 * 128 + c * 4 + h % 2 * 2 + w % 2; }},
      {wide_2x2, [](size_t h, size_t w, size_t c) { return w >> 1 << 7 | c << 2 | h << 1 | w % 2; }},
  };
  for (auto const& [order, at] : cases)
    each_coords({1, 1u << order.bits[1], 1u << order.bits[2], 32},
                [&, &order = order, &at = at](coords c) { ASSERT_EQ(order.at(c), at(c[1], c[2], c[3])); });
}

template <class T> void check_copy() {
  coords size, start, every, whole, from;
  for (int i = 0; i < 4; ++i) {
    size[i] = 1 + up_to(i == 0 ? 1 : i == 3 ? 70 : 12), start[i] = up_to(3), every[i] = 1 + up_to(1);
    whole[i] = start[i] + size[i] * every[i], from[i] = up_to(4) ? size[i] : 1;
  }
  auto const out = any_image(sizeof(T), whole), in = any_image(sizeof(T), from);
  view const to = part(out->elements, start, size, every), source = in->elements;
  auto const repeated = [&](coords c) {
    for (int i = 0; i < 4; ++i) c[i] %= from[i];
    return *source.at<T>(c);
  };
  expect_same<T>(
      *out, to, [&] { copy(to, source); }, repeated);

  std::array<int64_t, 4> shift;
  for (int64_t& x : shift) x = int64_t(up_to(20)) - 10;
  T const value = T(0x01020304);
  auto const windowed = [&](coords c) {
    for (int i = 0; i < 4; ++i)
      if ((c[i] += uint32_t(shift[i])) >= from[i]) return value;
    return *source.at<T>(c);
  };
  expect_same<T>(
      *out, to, [&] { copy_window(to, source, shift, &value); }, windowed);
}

TEST(Copy, MovesBetweenAnyLayouts) {
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i)
    check_copy<uint8_t>(), check_copy<uint16_t>(), check_copy<uint32_t>();
}

TEST(Each, AppliesALaneWithBroadcasting) {
  auto const f = [](uint8_t a, uint16_t b, int32_t c) -> uint16_t { return a * 300 + b + c % 1000; };
  auto const at = []<class T>(T, view const& v, coords c) {
    for (int i = 0; i < 4; ++i) c[i] %= v.size[i];
    return *v.at<T>(c);
  };
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    coords const size = {1 + up_to(1), 1 + up_to(12), 1 + up_to(12), 1 + up_to(i % 32 ? 70 : 5000)};
    coords size_a = size, size_b = size;
    for (int j = 0; j < 4; ++j) size_a[j] = up_to(2) ? size[j] : 1, size_b[j] = up_to(2) ? size[j] : 1;
    auto const out = any_image(2, size), a = any_image(1, size_a), b = any_image(2, size_b);
    auto const channel = any_image(4, {1, 1, 1, size[3]});
    view const o = out->elements, x = a->elements, y = b->elements, z = channel->elements;
    expect_same<uint16_t>(
        *out, o, [&] { each(o, f, x, y, z); },
        [&](coords c) { return f(at(uint8_t(), x, c), at(uint16_t(), y, c), at(int32_t(), z, c)); });
  }
}

template <layout const& L, class T> void check_pool() {
  window const k = {1 + up_to(4), 1 + up_to(4), 1 + up_to(1), 1 + up_to(1), -int(up_to(3)), -int(up_to(3))};
  coords const size = {1, 1 + up_to(12), 1 + up_to(12), 64}, size_out = {1, 1 + up_to(9), 1 + up_to(9), 64};
  image const in(&L, sizeof(T), size, {0, up_to(7), up_to(7), 0});
  image out(&L, sizeof(T), size_out, {0, up_to(7), up_to(7), 0});
  view const o = out.elements, i = in.elements;
  auto const larger = [](auto a, auto b) { return a > b ? a : b; };
  auto const plus_count = [](auto a, uint32_t n) { return a + T(n); };
  expect_same<T>(
      out, o, [&] { pool<L, T>(o, i, k, larger, plus_count); },
      [&](coords c) {
        T most = 0, n = 0;
        for (uint32_t h = 0; h < k.height; ++h)
          for (uint32_t w = 0; w < k.width; ++w) {
            uint32_t const y = c[1] * k.stride_h + k.top + h, x = c[2] * k.stride_w + k.left + w;
            if (y < size[1] && x < size[2]) most = std::max(most, *i.at<T>({c[0], y, x, c[3]})), ++n;
          }
        return T(most + n);
      });
}

TEST(Pixels, PoolCombinesWhatLiesInsideTheImage) {
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i)
    check_pool<tall_8, uint8_t>(), check_pool<wide_8, uint8_t>(), check_pool<tall_16, uint16_t>();
}

TEST(Lanes, RoundAndSaturateAsTheVectorUnit) {
  struct {
    float x;
    int32_t i;
    uint32_t u;
  } const cases[] = {
      {2.5f, 2, 2}, {-1.5f, -2, 0}, {3e9f, INT32_MAX, 3000000000}, {-3e9f, INT32_MIN, 0}, {NAN, -1, ~0u}};
  for (auto const& c : cases) {
    EXPECT_EQ(to_int(c.x), c.i) << c.x;
    EXPECT_EQ(to_uint(c.x), c.u) << c.x;
  }
  encoding const code = {0.1f, 10};
  EXPECT_EQ(code.encode<uint8_t>(2), 30);
  EXPECT_EQ(code.encode<uint8_t>(-9), 0);
  EXPECT_EQ((encoding{1, 3}.encode<uint8_t>(encoding{0.5f}.decode<uint8_t>(7))), 6) << "ties to even";
  EXPECT_EQ(scaling(0.75f, 6, 119)(1000), 750);
  EXPECT_EQ(scaling(8, 6, 119)(3), 24);
}

TEST(Dot, SumsProductsOfNeighbours) {
  u8x64 a;
  i8x64 w;
  i16x32 x, y;
  i32x16 sum4 = {}, sum2 = {};
  for (int i = 0; i < 64; ++i) a[i] = random_number(), w[i] = random_number(), sum4[i / 4] += a[i] * w[i];
  for (int i = 0; i < 32; ++i) x[i] = random_number(), y[i] = up_to(999), sum2[i / 2] += x[i] * y[i];
  sum4 -= dot4(i32x16{}, a, w), sum2 -= dot2(i32x16{}, x, y);
  for (int i = 0; i < 16; ++i) {
    EXPECT_EQ(sum4[i], 0);
    EXPECT_EQ(sum2[i], 0);
  }
}

}  // namespace
