// The shared kernel headers against plain loops, on random shapes, layouts and paddings.
#include "kernels/dot.h"
#include "kernels/each.h"
#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

constexpr int rounds = 1000;

// Each formula gives the index of an element within one block. For tall_8, row 1, column 2,
// channel 3 gives 256 + 64 + 3 = 323. In tall_16 two neighbouring columns share a slice: row 1,
// column 3, channel 5 gives 128 + 64 + 10 + 1 = 203.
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
  // The walk covers one block of 1 << bits[1] rows, 1 << bits[2] columns and 32 channels, so the
  // bit fields joined by | stay apart.
  for (auto const& [order, at] : cases)
    each_coords({1, 1u << order.bits[1], 1u << order.bits[2], 32},
                [&, &order = order, &at = at](coords c) { ASSERT_EQ(order.at(c), at(c[1], c[2], c[3])); });
}

template <class T> void check_copy() {
  coords size, start, every, whole, from;
  for (int i = 0; i < 4; ++i) {
    size[i] = 1 + up_to(i == 0 ? 1 : i == 3 ? 70 : 12);
    start[i] = up_to(3);
    every[i] = 1 + up_to(1);
    // The last element touched is start + (size - 1) * every, which lies inside: start 2, size 5
    // and every 2 reach index 10 of 12. Elements skipped between the steps belong to the image but
    // not to the view.
    whole[i] = start[i] + size[i] * every[i];
    // About one source axis in five has size 1 and is repeated along the output.
    from[i] = up_to(4) ? size[i] : 1;
  }
  auto const out = any_image(sizeof(T), whole), in = any_image(sizeof(T), from);
  view const to = part(out->elements, start, size, every), source = in->elements;
  auto const repeated = [&](coords c) {
    // An index modulo 1 is 0 and modulo the full size is unchanged, so this serves repeated and
    // plain axes alike.
    for (int i = 0; i < 4; ++i) c[i] %= from[i];
    return *source.at<T>(c);
  };
  expect_same<T>(
      *out, to, [&] { copy(to, source); }, repeated);

  std::array<int64_t, 4> shift;
  for (int64_t& x : shift) x = int64_t(up_to(20)) - 10;
  // The bytes differ, so a fill that mixes them up shows. The cast keeps the low end: 0x04 for
  // bytes, 0x0304 for 16 bits.
  T const value = T(0x01020304);
  auto const windowed = [&](coords c) {
    // The sum wraps modulo 2^32, so a position before the source becomes huge and one comparison
    // catches both sides: index 2 with shift -5 gives 2^32 - 3. A source axis of size 1 is not
    // repeated here; its other positions take the value.
    for (int i = 0; i < 4; ++i)
      if ((c[i] += uint32_t(shift[i])) >= from[i]) return value;
    return *source.at<T>(c);
  };
  expect_same<T>(
      *out, to, [&] { copy_window(to, source, shift, &value); }, windowed);
}

TEST(Copy, MovesBetweenAnyLayouts) {
  // An ASSERT leaves only the function it stands in, so the loop asks for fatal failures itself
  // and stops at the first bad shape.
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    check_copy<uint8_t>();
    check_copy<uint16_t>();
    check_copy<uint32_t>();
  }
}

// Every length of a run has its own instructions, and none may reach beyond its end.
template <class T> void check_every_depth(layout const& order) {
  for (uint32_t depth = 1; depth <= 70; ++depth) {
    coords const size = {1, 3, 8 + depth % 3, depth};
    image flat(nullptr, sizeof(T), size), aligned(&order, sizeof(T), size);
    // This image begins one row into its blocks, and up to three columns and four channels, so
    // that runs also start away from the edge of a slice.
    image shifted(&order, sizeof(T), size, {0, 1, depth % 4, depth % 5});
    for (image* const out : {&flat, &aligned, &shifted})
      for (image const* const in : {&flat, &aligned, &shifted}) {
        view const to = out->elements, from = in->elements;
        auto const copy_all = [&] { copy(to, from); };
        if (in != out) expect_same<T>(*out, to, copy_all, [&](coords c) { return *from.at<T>(c); });
        // Without new bytes, earlier copies would leave the images equal, and a later copy that
        // moved nothing would still pass.
        out->each_byte([](char& byte) { byte = char(random_number()); });
      }
  }
}

TEST(Copy, MovesPixelsOfEveryDepth) {
  check_every_depth<uint8_t>(tall_8);
  check_every_depth<uint8_t>(wide_8);
  check_every_depth<uint16_t>(tall_16);
  check_every_depth<uint32_t>(tall_32);
}

template <class T> void check_turned(layout const& order) {
  coords const size = {1 + up_to(1), 1 + up_to(2), 1 + up_to(150), 1 + up_to(150)};
  image blocks(&order, sizeof(T), size, {0, up_to(3), up_to(3), up_to(40)});
  image turned(nullptr, sizeof(T), {size[0], size[1], size[3], size[2]});
  // The image is stored with channels before columns, and the view swaps both sizes and steps to
  // name the same elements in the usual order. With 4 columns and 6 channels, column w of channel
  // c lies at c * 4 + w, so copying to or from blocks is a transposition.
  view flat = turned.elements;
  std::swap(flat.size[2], flat.size[3]);
  std::swap(flat.order.step[2], flat.order.step[3]);
  auto const expect_copied = [&](image& out, view const& to, view const& from) {
    expect_same<T>(
        out, to, [&] { copy(to, from); }, [&](coords c) { return *from.at<T>(c); });
  };
  expect_copied(turned, flat, blocks.elements);
  // After the first copy both sides hold equal values, so the way back would prove nothing without
  // this.
  turned.each_byte([](char& byte) { byte = char(random_number()); });
  expect_copied(blocks, blocks.elements, flat);
}

TEST(Copy, TurnsColumnsIntoChannels) {
  for (int i = 0; i < 30 && !HasFatalFailure(); ++i) {
    check_turned<uint8_t>(tall_8);
    check_turned<uint8_t>(wide_8);
    check_turned<uint16_t>(tall_16);
    check_turned<uint32_t>(tall_32);
  }
}

TEST(Copy, ReadsBackwardsAndAtADistance) {
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    coords const size = {1, 1 + up_to(9), 1 + up_to(9), 1 + up_to(40)};
    coords whole, start, every;
    for (int axis = 0; axis < 4; ++axis) {
      // Distances run from 1 to 3, and about two axes in three keep 1.
      uint32_t const distance = 1 + up_to(1) * up_to(2);
      bool const backwards = up_to(2) == 0;
      whole[axis] = size[axis] * distance;
      start[axis] = backwards ? whole[axis] - 1 : 0;
      // The negated unsigned distance wraps, and start + c * every wraps back into range. With
      // size 4 and distance 2 the source has 8 places: start is 7, and index 3 reads 7 - 6 = 1.
      every[axis] = backwards ? -distance : distance;
    }
    auto const out = any_image(2, size), in = any_image(2, whole);
    auto const plain = [&](coords c) {
      for (int axis = 0; axis < 4; ++axis) c[axis] = start[axis] + c[axis] * every[axis];
      return *in->elements.at<uint16_t>(c);
    };
    auto const fast = [&] { copy(out->elements, part(in->elements, start, size, every)); };
    expect_same<uint16_t>(*out, out->elements, fast, plain);
  }
}

// A client's buffer may begin anywhere; the sanitizer tells of accesses that expect more.
TEST(Copy, NeedsNoAlignment) {
  for (coords const size : {coords{1, 2, 3, 1}, {1, 2, 3, 40}}) {
    image const in(&tall_16, 2, size);
    // Room for the larger of the two sizes at two bytes an element, and one byte more for the odd
    // start.
    std::vector<char> memory(1 + 2 * 2 * 3 * 40);
    // An even address moves on by one byte and an odd one stays, so the buffer starts at an odd
    // address wherever the vector put its memory.
    void* const odd = memory.data() + (reinterpret_cast<uintptr_t>(memory.data()) % 2 == 0);
    // The turned view begins at the last row, column and channel and steps by ~0u, which is -1
    // modulo 2^32. It names the same memory in reverse.
    view const out = flat(&odd, 2, size),
               turned = part(out, {0, 1, 2, size[3] - 1}, size, {1, ~0u, ~0u, ~0u});
    // The order matters: both views write the same buffer, and the copy back below reads it
    // through the forward one, which must be filled last.
    for (view const& to : {turned, out}) {
      copy(to, in.elements);
      // Bytes are compared because reading a uint16_t at an odd address would itself be undefined.
      each_coords(size,
                  [&](coords c) { ASSERT_EQ(std::memcmp(to.at<void>(c), in.elements.at<void>(c), 2), 0); });
    }
    image back(&tall_16, 2, size);
    copy(back.elements, out);
    each_coords(size,
                [&](coords c) { ASSERT_EQ(*back.elements.at<uint16_t>(c), *in.elements.at<uint16_t>(c)); });
  }
}

// Parts that fill their blocks go block by block, though their tables differ.
TEST(CopyAndEach, TakeWholeBlocksOutOfLargerTensors) {
  // Blocks of tall_8 have 8 rows, 8 columns and 32 channels, and the sizes and starts here are
  // multiples of these. The part is 2 x 2 x 1 x 2 = 8 whole blocks.
  coords const size = {2, 16, 8, 64};
  image const in(&tall_8, 1, {3, 24, 24, 96});
  image out(&tall_8, 1, {2, 16, 16, 64}, {1, 8, 0, 32});
  view const to = part(out.elements, {0, 0, 8, 0}, size), from = part(in.elements, {1, 8, 16, 32}, size);
  auto const code = [&](coords c) { return *from.at<uint8_t>(c); };
  expect_same<uint8_t>(
      out, to, [&] { copy(to, from); }, code);
  tabulated const third([](uint8_t x) { return x / 3; });
  expect_same<uint8_t>(
      out, to, [&] { each(to, third, from); }, [&](coords c) { return code(c) / 3; });
}

TEST(Each, AppliesALaneWithBroadcasting) {
  // The result is cut to 16 bits: a = 255 with b = c = 0 gives 76500 - 65536 = 10964. The lanes
  // must wrap in the same way.
  auto const f = [](uint8_t a, uint16_t b, int32_t c) -> uint16_t { return a * 300 + b + c % 1000; };
  // The first argument only carries the element type. The remainder turns an index along an axis
  // of size 1 into 0, which is broadcasting.
  auto const at = []<class T>(T, view const& v, coords c) {
    for (int i = 0; i < 4; ++i) c[i] %= v.size[i];
    return *v.at<T>(c);
  };
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    // One round in 32 may have thousands of channels, to go through many slices in a row.
    coords const size = {1 + up_to(1), 1 + up_to(12), 1 + up_to(12), 1 + up_to(i % 32 ? 70 : 5000)};
    coords size_a = size, size_b = size;
    for (int j = 0; j < 4; ++j) {
      if (up_to(2) == 0) size_a[j] = 1;
      if (up_to(2) == 0) size_b[j] = 1;
    }
    auto const out = any_image(2, size), a = any_image(1, size_a), b = any_image(2, size_b);
    auto const channel = any_image(4, {1, 1, 1, size[3]});
    view const o = out->elements, x = a->elements, y = b->elements, z = channel->elements;
    expect_same<uint16_t>(
        *out, o, [&] { each(o, f, x, y, z); },
        [&](coords c) { return f(at(uint8_t(), x, c), at(uint16_t(), y, c), at(int32_t(), z, c)); });
  }
}

// Only bytes are interleaved by fours, and across rows.
TEST(Each, SpreadsValuesByChannelInEveryOrderOfBytes) {
  // The remainder keeps the sign of x, and the cast then wraps: -252 gives -1, which becomes 255.
  auto const f = [](int32_t x) -> uint8_t { return x % 251; };
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    coords const size = {1, 1 + up_to(12), 1 + up_to(40), 1 + up_to(70)};
    auto const out = any_image(1, size), channel = any_image(4, {1, 1, 1, size[3]});
    view const o = out->elements, x = channel->elements;
    auto const plain = [&](coords c) { return f(*x.at<int32_t>({0, 0, 0, c[3]})); };
    expect_same<uint8_t>(
        *out, o, [&] { each(o, f, x); }, plain);
  }
}

// Without values by channel, bricks come in another order. The output is one of the inputs.
TEST(Each, WorksInPlace) {
  auto const f = [](uint8_t a, uint8_t b) -> uint8_t { return a - 3 * b; };
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    coords const size = {1 + up_to(1), 2 + up_to(12), 1 + up_to(12), 1 + up_to(70)};
    auto const out = any_image(1, size), in = any_image(1, size);
    view const o = out->elements, x = in->elements;
    // This reads the output itself, so the expected values have to be taken before each overwrites
    // them.
    auto const plain = [&](coords c) { return f(*o.at<uint8_t>(c), *x.at<uint8_t>(c)); };
    expect_same<uint8_t>(
        *out, o, [&] { each(o, f, o, x); }, plain);
  }
}

TEST(Lanes, RoundAndSaturateAsTheVectorUnit) {
  // Ties go to the even number, numbers out of range stop at the ends of the type, and NaN becomes
  // all ones in both types.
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
  // 2 / 0.1 + 10 is 30, while -9 / 0.1 + 10 is -80 and stops at 0.
  encoding const code = {0.1f, 10};
  EXPECT_EQ(code.encode<uint8_t>(2), 30);
  EXPECT_EQ(code.encode<uint8_t>(-9), 0);
  // The offset is added before rounding: 7 decodes to 3.5, and 3.5 + 3 = 6.5 goes to 6. Rounding
  // first would give 4 + 3 = 7.
  EXPECT_EQ((encoding{1, 3}.encode<uint8_t>(encoding{0.5f}.decode<uint8_t>(7))), 6) << "ties to even";
  EXPECT_EQ(scaling::of_code(0.75f)(1000), 750);
  EXPECT_EQ(scaling::of_code(8)(3), 24);
}

TEST(Dot, SumsProductsOfNeighbours) {
  vec<uint8_t> a;
  vec<int8_t> w;
  vec<int16_t> x, y;
  vec<int32_t> sum4 = {}, sum2 = {};
  for (int i = 0; i < per_register<uint8_t>; ++i) {
    a[i] = random_number();
    w[i] = random_number();
    sum4[i / 4] += a[i] * w[i];
  }
  for (int i = 0; i < per_register<int16_t>; ++i) {
    x[i] = random_number();
    // A small second factor keeps the sum of two products within 32 bits. Two products of -32768
    // by itself would make 2^31, one too many.
    y[i] = up_to(999);
    sum2[i / 2] += x[i] * y[i];
  }
  EXPECT_FALSE(any(sum4 - dot4(vec<int32_t>{}, a, w)));
  EXPECT_FALSE(any(sum2 - dot2(vec<int32_t>{}, x, y)));
}

}  // namespace
