/*
 * Checks the kernels that change gain planes and apply them to an image, by repeating their
 * integer arithmetic one value at a time. The first test modulates two planes in place and
 * compares them with copies made before. The second scales one image by three differently built
 * planes and compares every byte of the result. Its four apply calls fill parts of one buffer, and
 * the first two must run before the others, because the checks for untouched bytes rely on the
 * rest still holding 77.
 */
#include "kernels/image_gain.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

using namespace kernels;

namespace {

template <class T> std::vector<T> random_codes(size_t n) {
  // The generator lives on between calls, so planes drawn one after another differ, while the
  // fixed seed makes each run repeat.
  static std::minstd_rand next(1);
  std::vector<T> all(n);
  for (T& x : all) x = T(next() >> 5);
  return all;
}
using Gains = std::vector<uint16_t>;

// The gain at (y, x), where `n` places lie between two gains. A place past the row goes on in the next one.
int gain_at(Gains const& plane, int y, int x, int n) {
  auto const blend = [n](int first, int second, int part) {
    // Places are sampled at their centres, so the weights are odd and add up to 2 * n; adding n
    // rounds. For n = 8, part 0 weighs the gains 15 to 1.
    return (first * (2 * n - 1 - 2 * part) + second * (2 * part + 1) + n) / (2 * n);
  };
  auto const in_row = [&](int row) {
    // The half step moves the change of gains to the middle: for n = 8, x = 3 is part 7 after
    // column 1 and x = 4 is part 0 after column 2.
    size_t const left = row * gain_row + 1 + (x + n / 2) / n;
    auto const at = [&](size_t i) { return plane[std::min(i, plane.size() - 1)]; };
    return blend(at(left), at(left + 1), (x + n / 2) % n);
  };
  int const row = (y + n / 2) / n;
  // Each row is rounded before the rows are blended, so swapping the two directions could change
  // the last bit.
  return blend(in_row(row), in_row(row + 1), (y + n / 2) % n);
}

int luma_code(int code, int gain) { return std::min(255, (code * gain + 8192) >> 14); }
int chroma_code(int code, int gain) {
  // 128 is neutral and a gain below 16384, which is 1, counts as 1. Code 28 at gain 32768 gives a
  // negative sum, which becomes 0.
  int const sum = (code - 128) * std::max(gain, 16384) + 128 * 16384;
  return std::min(255, (std::max(sum, 0) + 8192) >> 14);
}

}  // namespace

TEST(ImageGain, ModulatesTowardsOne) {
  Gains const tables = random_codes<uint16_t>(2 * gain_rows * gain_table_row);
  Gains const before = random_codes<uint16_t>(gain_rows * gain_row),
              other = random_codes<uint16_t>(before.size());
  Gains plane = before, second = other;
  modulate_gains(plane.data(), second.data(), tables.data());
  for (uint32_t row = 0, i = 0; row < gain_rows; ++row)
    for (uint32_t column = 0; column < gain_row; ++column, ++i) {
      bool const border = column == 0 || column == gain_row - 1;
      auto const expected = [&](uint32_t table) {
        int64_t const by = tables[(table * gain_rows + row) * gain_table_row + column - 1];
        // The shift rounds down: 20000 with a factor of 32768 becomes 16384 + 1808 = 18192. The
        // product can pass 32 bits, hence the wide factor.
        return 16384 + ((before[i] - 16384) * by >> 16);
      };
      ASSERT_EQ(plane[i], border ? before[i] : expected(0)) << row << ' ' << column;
      ASSERT_EQ(second[i], border ? other[i] : expected(1)) << row << ' ' << column;
    }
}

TEST(ImageGain, ScalesEveryByteByTheGainAtItsPlace) {
  auto const image = random_codes<uint8_t>(image_bytes);
  Gains const wild = random_codes<uint16_t>(gain_rows * gain_row);
  Gains usual = wild;
  for (uint16_t& gain : usual) gain = 12000 + gain % 10000;
  // In each stripe of rows two gains alternate, whose difference just fits 16 signed bits or just does not. A
  // few single ones are far from all others.
  Gains stripes = wild;
  for (size_t i = 0; i < stripes.size(); ++i)
    stripes[i] = 100 + wild[i] % 2 * (32767 + i / (5 * gain_row) % 2);
  for (size_t row = 1; row < 160; row += 10) stripes[row * gain_row + row / 10] = 65535;
  for (Gains const& plane : {usual, wild, stripes}) {
    std::vector<uint8_t> result(image_bytes, 77);
    gain_planes const planes = {image.data(), plane.data(), result.data()};
    auto const untouched = [&](size_t from, size_t to) {
      // The end is formed from the last element, since indexing at `to` itself would be out of
      // range when `to` is the size.
      return std::all_of(&result[from], &result[to - 1] + 1, [](uint8_t code) { return code == 77; });
    };
    zel_gain_apply_luma_top(planes);
    ASSERT_TRUE(untouched(652 * image_row, image_bytes));
    zel_gain_apply_chroma_bottom(planes);
    ASSERT_TRUE(untouched(652 * image_row, luma_bytes + 326 * image_row));
    zel_gain_apply_luma_bottom(planes);
    zel_gain_apply_chroma_top(planes);
    size_t i = 0;
    for (int y = 0; y < int(luma_rows); ++y)
      for (int x = 0; x < int(image_row); ++x, ++i)
        ASSERT_EQ(result[i], x < 2428 ? luma_code(image[i], gain_at(plane, y, x, 8)) : 77) << y << ' ' << x;
    // Here i runs on from the luma. Two neighbouring bytes share a gain, hence x / 2 and four
    // places between gains instead of eight.
    for (int y = 0; y < int(chroma_rows); ++y)
      for (int x = 0; x < int(image_row); ++x, ++i)
        ASSERT_EQ(result[i], chroma_code(image[i], gain_at(plane, y, x / 2, 4))) << y << ' ' << x;
  }
}
