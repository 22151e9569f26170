/*
 * Checks how filter weights are rearranged for the kernels, and how the range of each column of
 * bytes is found. For the weights, each code of a random filter is put where a formula says it
 * belongs, optionally after scaling, and the whole buffer is compared with what the converter
 * wrote, padding included. The range test compares the kernel with a plain search through rows
 * that have gaps between them.
 */
#include "kernels/kro_weights.h"

#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

struct Filter {
  uint32_t height, width, in_depth, out_depth;
  uint32_t part_width;  // 0: stride 2
  bool packed, scaled;
};

// The place of a tap among those of its channels.
uint32_t place_of(Filter const& f, uint32_t h, uint32_t w) {
  if (f.part_width) {
    // Columns are streamed from last to first in parts of part_width, and a part takes all rows
    // before the next begins. With 3 rows, 6 columns and parts of 4, the tap in row 1, column 1 is
    // the first of the second part's row: 12 + 2 + 0 = 14.
    uint32_t const back = f.width - 1 - w, before = back / f.part_width * f.part_width;
    return before * f.height + h * std::min(f.part_width, f.width - before) + back - before;
  }
  // For stride 2, taps of even rows come first, and within them those of even columns; each run
  // goes from right to left. In a 3x3 filter, tap (0, 2) is at place 0, (2, 0) at 3 and (1, 1) at
  // 8, the last.
  uint32_t const even_rows = (f.height + 1) / 2, even_columns = (f.width + 1) / 2;
  uint32_t const rows = h % 2 ? f.height / 2 : even_rows, columns = w % 2 ? f.width / 2 : even_columns;
  return (h % 2 ? even_rows * f.width : 0) + (w % 2 ? even_columns * rows : 0) + columns * (h / 2 + 1) - 1 -
         w / 2;
}

void check(Filter const& f) {
  // Packed weights round the input depth up to a multiple of four and form one slice: 70 channels
  // take 72 places instead of three slices of 32.
  uint32_t const groups = (f.out_depth + 31) / 32, together = f.packed ? (f.in_depth + 3) / 4 * 4 : 32;
  uint32_t const slices = (f.in_depth + together - 1) / together, taps = f.height * f.width;
  uint8_t const zero = up_to(255);
  image const codes(nullptr, 1, {f.height, f.width, f.in_depth, f.out_depth});
  std::vector<int32_t> scales(groups * 32);
  for (int32_t& s : scales) s = up_to(9) ? up_to(1 << 17) : int32_t(random_number());

  // Places of channels that the filter lacks must hold weight zero, which is the zero point as a
  // code but 0 once scaled.
  std::vector<uint8_t> want(size_t(groups) * slices * taps * together * 32, f.scaled ? 0 : zero),
      is(want.size());
  each_coords(codes.elements.size, [&](coords c) {
    auto const [h, w, i, o] = c;
    uint8_t const code = *codes.elements.at<uint8_t>(c);
    // Scales have 16 fraction bits and halves round up: a difference of 3 at 32768 gives 2.
    int64_t const nearest = (int64_t(code - zero) * scales[o] + (1 << 15)) >> 16;
    size_t const chunk = (o / 32 * slices + i / together) * taps + place_of(f, h, w);
    // Four inputs lie together for each of 32 outputs: input 5 of output 1 is byte 128 + 4 + 1 =
    // 133 of its tap.
    want[chunk * together * 32 + i % together / 4 * 128 + o % 32 * 4 + i % 4] =
        f.scaled ? std::clamp<int64_t>(nearest, -128, 127) : code;
  });
  dense_weights const in = {codes.elements.at<uint8_t>({}), f.height, f.width, f.in_depth, f.out_depth, zero};
  int32_t const* const by = f.scaled ? scales.data() : nullptr;
  // The converter takes 0 to mean that all columns form one part.
  if (f.part_width)
    run_block_convert_rows(is.data(), in, f.packed, by, f.part_width == f.width ? 0 : f.part_width);
  else
    run_block_convert_rows_2way(is.data(), in, f.packed, by);
  EXPECT_TRUE(is == want) << f.height << 'x' << f.width << ' ' << f.in_depth << " to " << f.out_depth << ' '
                          << f.part_width << ' ' << f.packed << f.scaled;
}

TEST(KroWeights, LieAsTheKernelsStreamThem) {
  for (int i = 0; i < 1000; ++i) {
    Filter f = {1 + up_to(6), 1 + up_to(8), 1 + up_to(70), 1 + up_to(70), 0, up_to(1) == 1, up_to(1) == 1};
    if (up_to(1)) f.part_width = up_to(1) ? f.width : std::min(f.width, 4u);
    check(f);
  }
}

TEST(KroWeights, HaveARangeForEachChannel) {
  for (int i = 0; i < 100; ++i) {
    uint32_t const width = 1 + up_to(127), rows = 1 + up_to(20), stride = width + up_to(100);
    // There is no gap after the last row, so the image ends with the last byte that counts.
    image const codes(nullptr, 1, {1, 1, 1, (rows - 1) * stride + width});
    std::vector<uint8_t> range(256);
    uint8_t const* const first = codes.elements.at<uint8_t>({});
    zel_rows_minmax_u8(range.data(), first, width, rows, stride);
    for (uint32_t c = 0; c < width; ++c) {
      uint8_t least = 255, most = 0;
      for (uint32_t r = 0; r < rows; ++r) {
        least = std::min(least, first[r * stride + c]);
        most = std::max(most, first[r * stride + c]);
      }
      ASSERT_EQ(range[c], least);
      // The maxima start at 128 whatever the width is.
      ASSERT_EQ(range[128 + c], most);
    }
  }
}

}  // namespace
