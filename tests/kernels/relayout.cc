// Exchanges between space, batch and depth against their definitions, on random shapes, layouts and paddings.
#include "kernels/relayout.h"

#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

constexpr int rounds = 200;

// f(c) names an element of `in`; where that lies outside, there is a 0.
template <class Fast, class F> void expect_moved(image& out, coords size, image const& in, Fast fast, F f) {
  view const from = in.elements;
  auto const moved = [&]<class T>(T) {
    auto const expected = [&](coords c) {
      // Coordinates are signed 64-bit numbers, so that f can step off `in` at either end: {-1, 0,
      // 0, 0} and a channel of ~0u both fail the range check and stand for a 0.
      std::array<int64_t, 4> const at = f(c);
      for (int i = 0; i < 4; ++i)
        if (at[i] < 0 || at[i] >= from.size[i]) return T(0);
      return *from.at<T>({uint32_t(at[0]), uint32_t(at[1]), uint32_t(at[2]), uint32_t(at[3])});
    };
    // `size` may reach past out.elements, as where 32 channels are checked of an image that has 3;
    // what follows the last channel is then checked as well.
    expect_same<T>(out, part(out.elements, {}, size), fast, expected);
  };
  from.order.bytes == 1 ? moved(uint8_t()) : moved(uint16_t());
}

// The channels between the last one and the end of its block may become anything: they get back what they
// were.
template <class Fast> auto but_for_padding(image& out, Fast fast) {
  return [&out, fast] {
    view const v = out.elements;
    // With 37 channels from channel 0 on, 5 of the last block are used and the 27 after them are
    // saved.
    uint32_t const used = (v.first[3] + v.size[3]) % 32;
    if (v.order.flat() || used == 0) return fast();
    view const padding = range(v, 3, v.size[3], 32 - used);
    image const before(nullptr, v.order.bytes, padding.size);
    copy(before.elements, padding);
    fast();
    copy(padding, before.elements);
  };
}

TEST(Relayout, ExchangesSpaceWithBatchAndDepth) {
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    cell const of = {1 + up_to(4), 1 + up_to(4)};
    uint32_t const bytes = 1 + up_to(1), places = of.rows * of.columns;
    // Three kinds of depth: any up to 71, so few that all places of a cell fill about one block
    // (at most 9 for 4 places, which is 36), and whole blocks.
    uint32_t const depths[] = {1 + up_to(70), 1 + up_to(32 / places), 32 + 32 * up_to(1)};
    coords const cells = {1 + up_to(1), 1 + up_to(6), 1 + up_to(9), depths[up_to(2)]};
    coords const space = {cells[0], cells[1] * of.rows, cells[2] * of.columns, cells[3]};
    // Often in croutons of one kind, which have a fast form.
    layout const* const order = bytes == 2 ? &tall_16 : up_to(1) ? &tall_8 : &wide_8;
    // `alike` is drawn once a round, when the lambda is made, so the three images agree in it: in
    // about two rounds of three, all are croutons of the same order, each with its own first row
    // and column.
    auto const any = [&, alike = up_to(2) > 0](coords size) {
      if (!alike) return any_image(bytes, size);
      return std::make_unique<test::image>(order, bytes, size, coords{0, up_to(9), up_to(9), 0});
    };
    auto const image = any(space);
    auto const batch = any({cells[0] * places, cells[1], cells[2], cells[3]});
    auto const depth = any({cells[0], cells[1], cells[2], cells[3] * places});
    auto const place = [&](coords c) { return c[1] % of.rows * of.columns + c[2] % of.columns; };

    expect_moved(
        *batch, batch->elements.size, *image,
        but_for_padding(*batch, [&] { space2batch(batch->elements, image->elements, of); }),
        [&](coords c) -> std::array<int64_t, 4> {
          // The images of one place follow each other in the batch: with 2 images and cells of 2
          // by 2, batch 5 is place 2 of image 1, so row 1 and column 0 of each cell.
          uint32_t const p = c[0] / cells[0];
          return {c[0] % cells[0], c[1] * of.rows + p / of.columns, c[2] * of.columns + p % of.columns, c[3]};
        });
    expect_moved(*image, space, *batch,
                 but_for_padding(*image, [&] { batch2space(image->elements, batch->elements, of); }),
                 [&](coords c) -> std::array<int64_t, 4> {
                   return {place(c) * cells[0] + c[0], c[1] / of.rows, c[2] / of.columns, c[3]};
                 });
    expect_moved(*image, space, *depth,
                 but_for_padding(*image, [&] { depth2space(image->elements, depth->elements, of); }),
                 [&](coords c) -> std::array<int64_t, 4> {
                   return {c[0], c[1] / of.rows, c[2] / of.columns, place(c) * cells[3] + c[3]};
                 });
  }
}

TEST(Relayout, ClearsTheChannelsAfterAShortDepth) {
  image const in(&tall_8, 1, {1, 5, 7, 12}, {0, 2, 3, 0});
  image out(&tall_8, 1, {1, 10, 14, 3});
  expect_moved(
      out, {1, 10, 14, 32}, in,
      [&] {
        d2s_shortd_crouton(out.elements, in.elements, {2, 2});
      },
      [](coords c) -> std::array<int64_t, 4> {
        // The 12 channels are 4 places of 3: pixel (3, 2), channel 1, comes from channel (1 * 2 +
        // 0) * 3 + 1 = 7. Channels 3 to 31 name ~0u, which is outside of `in`, and so have to be
        // 0.
        return {0, c[1] / 2, c[2] / 2, c[3] < 3 ? (c[1] % 2 * 2 + c[2] % 2) * 3 + c[3] : ~0u};
      });
}

TEST(Relayout, MirrorsWhatRunsBackwards) {
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    uint32_t const bytes = 1 + up_to(1), back = -1u;
    coords const size = {1 + up_to(1), 1 + up_to(20), 1 + up_to(20), 1 + up_to(70)};
    auto const in = any_image(bytes, size), out = any_image(bytes, size);
    coords const last = {0, size[1] - 1, size[2] - 1, size[3] - 1};
    expect_moved(
        *out, size, *in,
        [&] {
          copy(out->elements, part(in->elements, last, size, {1, back, back, back}));
        },
        [&](coords c) -> std::array<int64_t, 4> {
          return {c[0], last[1] - c[1], last[2] - c[2], last[3] - c[3]};
        });
  }
}

TEST(Relayout, StaysWithinImagesThatDontFit) {
  auto const image = any_image(1, {1, 8, 8, 40}), batch = any_image(1, {3, 3, 5, 20});
  // Nothing is compared; the calls just have to come back. Cells of 2 by 2 need 4 images of a
  // batch of 3, 9 rows are more than the image has, nothing can be divided by 0 rows, and 2^31 *
  // 2^31 places wrap to 0 in 32 bits.
  for (cell const of : {cell{2, 2}, cell{9, 1}, cell{0, 3}, cell{1u << 31, 1u << 31}}) {
    space2batch(batch->elements, image->elements, of);
    batch2space(image->elements, batch->elements, of);
    depth2space(image->elements, batch->elements, of);
  }
}

// Slices of 32 channels that stand for the pixels at some places of every cell.
TEST(Relayout, SplitsTheInputsOfStridedConvolutions) {
  layout const* const orders[] = {&tall_8, &wide_8, &tall_16};
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    layout const& order = *orders[up_to(2)];
    uint32_t const depth = 32 + 32 * up_to(1), height = 1 + up_to(5), width = 1 + up_to(5);
    // At least 3 rows and columns, or the unsigned size - 3 further down would wrap around.
    coords const size = {1 + up_to(1), 3 + up_to(20), 3 + up_to(40), depth};
    image const in(&order, order.bytes, size, {0, up_to(9), up_to(9), 0});

    // 2 and 4 slices, as the filter needs them
    bool const rows = height > 1, columns = width > 1 || height == 1, shifted = width > 1 && width % 2;
    uint32_t const places = (rows + 1) * (columns + 1);
    // With a shift, 6 columns become 4: the odd slices hold columns -1, 1, 3 and 5, the even ones
    // 0, 2, 4 and 6, where -1 and 6 lie outside and read as 0.
    image split(&order, order.bytes,
                {size[0], (size[1] + 1) / 2, (size[2] + 1 + shifted) / 2, depth * places});
    expect_moved(
        split, split.elements.size, in, [&] { s2d_stride2(split.elements, in.elements, height, width); },
        [&](coords c) -> std::array<int64_t, 4> {
          // With 4 places, channel 170 is in slice 5: place 1 of the second input block, so row 0,
          // the odd column and channel 32 + 10 = 42.
          uint32_t const slice = c[3] / 32, p = slice % places, row = p / (columns + 1),
                         odd = p % (columns + 1);
          return {c[0], c[1] * 2 + row, int64_t(c[2]) * 2 + odd - 2 * (odd && shifted),
                  slice / places * 32 + c[3] % 32};
        });

    image taps(&order, order.bytes, {size[0], (size[1] - 3) / 4 + 1, (size[2] - 3) / 4 + 1, depth * 9});
    expect_moved(
        taps, taps.elements.size, in, [&] { s2d_conv3x3s4(taps.elements, in.elements); },
        [&](coords c) -> std::array<int64_t, 4> {
          uint32_t const slice = c[3] / 32, p = slice % 9;
          return {c[0], c[1] * 4 + p / 3, c[2] * 4 + p % 3, slice / 9 * 32 + c[3] % 32};
        });
  }
}

TEST(Relayout, GathersWhatAFilterSees) {
  layout const* const orders[] = {&tall_8, &wide_8, &tall_16};
  for (int i = 0; i < rounds && !HasFatalFailure(); ++i) {
    layout const& order = *orders[up_to(2)];
    taps const f = {1 + up_to(3), 1 + up_to(3), 1 + up_to(3), 1 + up_to(3)};
    // All taps together must fit into one block of 32 channels: a filter of 4 by 4 leaves at most
    // 2 channels for each.
    uint32_t const depth = 1 + up_to(32 / (f.rows * f.columns) - 1);
    coords const size = {1 + up_to(1), 1 + up_to(30), 1 + up_to(100), depth};
    image const in(nullptr, order.bytes, size);
    // Sometimes the last window reaches beyond the input.
    coords const seen = {size[0], size[1] / f.stride_h + 1, size[2] / f.stride_w + 1, 32};
    image out(&order, order.bytes, seen, {0, up_to(9), up_to(9), 0});
    expect_moved(
        out, seen, in, [&] { im2col(out.elements, in.elements, f); },
        [&](coords c) -> std::array<int64_t, 4> {
          uint32_t const tap = c[3] / depth;
          if (tap >= f.rows * f.columns) return {-1, 0, 0, 0};
          // A row beyond the last repeats the last one, while a column beyond the last names no
          // element and counts as 0. Of 6 rows at a stride of 2, the fourth window starts at row 6
          // and sees just row 5.
          return {c[0], std::min(c[1] * f.stride_h + tap / f.columns, size[1] - 1),
                  c[2] * f.stride_w + tap % f.columns, c[3] % depth};
        });
  }
}

}  // namespace
