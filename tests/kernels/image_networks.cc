// The exported kernels of single image networks, on the blocks that their callers bring.
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "kernels/color_net.h"
#include "kernels/crop_pad_align.h"
#include "kernels/dlfl.h"
#include "kernels/qll_conv.h"
#include "kernels/ruv_uza.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Successive calls continue one sequence, so two buffers of the same size get different bytes, and
// a run can be repeated.
Bytes random_bytes(size_t n) {
  static std::minstd_rand next(1);
  Bytes all(n);
  for (uint8_t& x : all) x = uint8_t(next() >> 8);
  return all;
}

// Blocks of 8 x 8 pixels and 32 channels, which follow each other.
struct Blocks {
  Bytes data;
  // These point into `data`. Moving a Blocks keeps them valid, because the storage moves along,
  // but a copy would still point into its source.
  std::vector<void*> table;
  // A negative fill asks for random bytes. A block takes 8 * 8 * 32 = 2048 bytes.
  explicit Blocks(size_t n, int fill = -1) : data(fill < 0 ? random_bytes(2048 * n) : Bytes(2048 * n, fill)) {
    for (size_t i = 0; i < n; ++i) table.push_back(data.data() + 2048 * i);
  }
  uint8_t& at(size_t block, int row, int column, int channel) {
    return data[2048 * block + row * 256 + column * 32 + channel];
  }
};

}  // namespace

TEST(ImageNetworks, StatisticsOfPixelsAndChannels) {
  Blocks in(2), out(2, 0);
  for (int c = 0; c < 32; ++c) in.at(1, 3, 5, c) = uint8_t(c);
  RuvUza_Space_zel(in.table.data(), out.table.data(), 2);
  // Even channels hold the maximum of the pixel's 32 channels, odd ones the mean: 496 / 32 = 15.5,
  // rounded up to 16.
  for (int c = 0; c < 32; ++c) EXPECT_EQ(out.at(1, 3, 5, c), c % 2 ? 16 : 31);

  // Only 15 x 19 pixels count, or 8 x 12.
  for (bool const v : {false, true}) {
    Blocks map(6, 255), statistics(1, 0);
    auto const run = [&] {
      v ? RuvUzaV_Depth_zel(map.table.data(), statistics.table[0])
        : RuvUza_Depth_zel(map.table.data(), statistics.table[0]);
    };
    // This is the first column that must not count. Three blocks make a row, so column 3 of block
    // 2 is column 19 of the map, and column 4 of block 1 is column 12. If it counted, the mean
    // would fall below 255.
    map.at(v ? 1 : 2, 0, v ? 4 : 3, 7) = 0;
    run();
    EXPECT_EQ(Bytes(statistics.data.begin(), statistics.data.begin() + 256), Bytes(256, 255));
    std::fill(map.data.begin(), map.data.end(), 0);
    map.at(1, 7, 3, 9) = 200;
    run();
    // The first four columns repeat the maximum, the others the mean: 200 / 285 rounds to 1, and
    // 200 / 96 rounds to 2.
    for (int column = 0; column < 8; ++column)
      EXPECT_EQ(statistics.at(0, 0, column, 9), column < 4 ? 200 : v ? 2 : 1);
  }
}

TEST(ImageNetworks, AttentionScalesFeatures) {
  Blocks in(3), statistics(1, 0), out(3, 77);
  // Values are taken relative to 128. With the factor -1, 0 becomes 128 + 128 = 256, which is cut
  // to 255, while 128 itself cannot move.
  in.at(0, 0, 0, 0) = 0, in.at(2, 7, 7, 31) = 128;
  RuvUza_Attetion_Merge_zel(in.table.data(), statistics.table[0], out.table.data());
  EXPECT_EQ(out.at(0, 0, 0, 0), 255);  // the factor is -1
  EXPECT_EQ(out.at(2, 7, 7, 31), 128);

  std::fill(statistics.data.begin(), statistics.data.end(), 128);
  RuvUza_Attetion_Merge_zel(in.table.data(), statistics.table[0], out.table.data());
  EXPECT_EQ(out.data, Bytes(out.data.size(), 128));  // it is 0

  // The earlier calls have written the whole output, so it is filled again to show which rows this
  // kernel leaves alone. The same statistics that gave 128 everywhere above here turn 255 into
  // 254.
  std::fill(out.data.begin(), out.data.end(), 77);
  in.at(1, 5, 7, 3) = 255;
  RuvUzaV_Attetion_Merge_zel(in.table.data(), statistics.table[0], out.table.data());
  EXPECT_EQ(out.at(1, 5, 7, 3), 254);
  EXPECT_EQ(out.at(1, 6, 0, 0), 77);  // only six rows are written
}

TEST(ImageNetworks, GainsAndOffsets) {
  auto const expected = [](int x, int gain, int offset) {
    // Gain and input both have their zero at 128. Only 0 with gain 0 gives (16384 + 64) >> 7 =
    // 128, which is cut to 127 before the offset is added.
    int const scaled = std::min(127, ((x - 128) * (gain - 128) + 64) >> 7);
    return std::clamp(offset + scaled, 0, 255);
  };
  Blocks in(1), gains(1), out(1);
  RuvUza_LastNode_zel(in.table[0], gains.table[0], out.table[0]);
  // Gains and offsets alternate here: an even byte is the gain for the input at its place and the
  // next one is the offset. The odd output bytes are cleared.
  for (size_t i = 0; i < 2048; i += 2) {
    ASSERT_EQ(out.data[i], expected(in.data[i], gains.data[i], gains.data[i + 1]));
    ASSERT_EQ(out.data[i + 1], 0);
  }
  RuvUza_LastNode_5_zel(in.table[0], gains.table[0], out.table[0]);
  // Now every byte has a gain, and its offset lies five bytes further, wrapping within its 128
  // bytes: byte 125 takes the offset at byte 2.
  for (size_t i = 0; i < 2048; ++i)
    ASSERT_EQ(out.data[i], expected(in.data[i], gains.data[i], gains.data[i / 128 * 128 + (i + 5) % 128]))
        << i;
}

TEST(ImageNetworks, UpsizingPutsFourPixelsIntoOnesPlace) {
  Blocks in(2), out(8, 9);
  RuvUza_Upsize_zel(in.table.data(), out.table.data(), 2);
  // The second input block fills output blocks 4 to 7, two by two. Each group of eight input
  // channels becomes one pixel: output pixel (3, 2) comes from input pixel (1, 1), channels 16 to
  // 23. Channels from 8 on are zero.
  for (int y = 0; y < 16; ++y)
    for (int x = 0; x < 16; ++x)
      for (int c = 0; c < 32; ++c)
        ASSERT_EQ(out.at(4 + y / 8 * 2 + x / 8, y % 8, x % 8, c),
                  c < 8 ? in.at(1, y / 2, x / 2, 8 * (y % 2 * 2 + x % 2) + c) : 0);
}

TEST(ImageNetworks, ColoursOfSinglePixels) {
  struct Case {
    std::vector<uint8_t> in;
    std::vector<int> out;  // -1: any
  };
  auto const check = [](auto kernel, std::vector<Case> const& cases) {
    for (Case const& c : cases) {
      // The input is zero but for one pixel, and a case may give fewer than 32 channels. The
      // output starts with random bytes, so that an expected zero has to be written.
      Blocks in(1, 0), out(1);
      std::copy(c.in.begin(), c.in.end(), &in.at(0, 4, 6, 0));
      kernel(in.table.data(), out.table.data(), 1);
      for (size_t i = 0; i < c.out.size(); ++i) {
        if (c.out[i] < 0) continue;
        EXPECT_EQ(out.at(0, 4, 6, int(i)), c.out[i]) << i;
      }
      EXPECT_EQ(out.at(0, 4, 6, 31), 0);
    }
  };
  // The last two cases differ only in input channel 9: with 1 there, output channels 6 and 7
  // become 255 and 254 instead of 0.
  check(Color_Net_1_zel, {{{1, 2, 3, 4}, {1, 2, 128, 128, 4, 0, 0, 0}},
                          {{0, 0, 0, 0, 0, 128}, {0, 0, 255, 128}},
                          {{0, 0, 255, 0, 255}, {0, 0, 127, 255}},
                          {{0, 0, 0, 0, 0, 0, 0, 0, 1, 0}, {-1, -1, -1, -1, -1, 255, 0, 0}},
                          {{0, 0, 0, 0, 0, 0, 0, 0, 1, 1}, {-1, -1, -1, -1, -1, 255, 255, 254}}});
  // The first nine channels pass unchanged, while channel 9 is cleared although its input is 255.
  check(Color_Net_2_zel, {{{1, 2, 3, 4, 5, 6, 7, 8, 255, 255, 255}, {1, 2, 3, 4, 5, 6, 7, 8, 255, 0}}});

  Blocks a(1, 0), g(1, 0), e(1, 0), out(1);
  e.at(0, 0, 0, 0) = 200, a.at(0, 0, 0, 12) = 128;  // as it is
  a.at(0, 0, 1, 0) = 255, a.at(0, 0, 1, 1) = 255, a.at(0, 0, 1, 12) = 255;
  Color_Net_3_zel(a.table.data(), g.table.data(), e.table.data(), out.table.data(), 1);
  EXPECT_EQ(out.at(0, 0, 0, 0), 200);
  EXPECT_EQ(out.at(0, 0, 1, 0), 0);

  Blocks halves(1, 0);
  // Channels 16 apart are added and the sum goes to both: 200 + 100 is cut to 255, and 10 + 20
  // gives 30.
  halves.at(0, 2, 2, 3) = 200, halves.at(0, 2, 2, 19) = 100, halves.at(0, 2, 2, 4) = 10,
                     halves.at(0, 2, 2, 20) = 20;
  add_prelu_opt_zel(halves.table[0], out.table[0]);
  for (int const half : {0, 16}) {
    EXPECT_EQ(out.at(0, 2, 2, 3 + half), 255);
    EXPECT_EQ(out.at(0, 2, 2, 4 + half), 30);
  }
}

TEST(ImageNetworks, ThresholdsFollowEachOther) {
  struct Case {
    Bytes in, out, flags;
  };
  // Each case lists nine inputs of a pixel, then the seven codes and two flags it must give. The
  // values sit next to the limits: in first place 135 stays and 134 becomes 0; in second place 123
  // stays and 122 becomes 0. After a first value of 134, even 200 in second place gives 0.
  for (Case const& c : {Case{{135, 123, 200, 200, 9, 9, 200, 9, 9}, {135, 123, 0, 0, 0, 0, 0}, {0, 0}},
                        Case{{134, 200, 200, 200, 200, 128, 200, 200, 200}, {0, 0, 0, 0, 0, 128, 0}, {0, 1}},
                        Case{{134, 0, 0, 0, 200, 127, 0, 0, 0}, {0, 0, 0, 0, 200, 0, 0}, {1, 0}},
                        Case{{200, 122, 123, 200, 0, 0, 5, 130, 6}, {200, 0, 0, 0, 0, 0, 130}, {0, 0}},
                        Case{{200, 0, 122, 130, 0, 0, 200, 0, 0}, {200, 0, 0, 130, 0, 0, 0}, {0, 0}}}) {
    constexpr uint32_t width = 300, pixel = 131;  // the last 44 columns stay
    Bytes in(16 * 256), out(7 * width, 99), flags(2 * width, 99);
    // A pixel has 16 bytes, of which the first nine carry the values. Pixel 131 lies in the second
    // run of 128, so a kernel that stopped after one run would fail.
    std::copy(c.in.begin(), c.in.end(), &in[16 * pixel]);
    QSN_post_process_zel(in.data(), out.data(), flags.data(), width, 1, 1);
    for (int k = 0; k < 7; ++k) EXPECT_EQ(out[k * width + pixel], c.out[k]) << k;
    for (int k = 0; k < 2; ++k) EXPECT_EQ(flags[k * width + pixel], c.flags[k]) << k;
    EXPECT_EQ(out[256], 99);

    // The block form takes each value from a plane of its own. All 128 places hold the same case,
    // so each place must give the same result. The pointers stay valid because the planes are not
    // resized after they are taken.
    Bytes planes[9], codes[7], set[2];
    uint8_t const* from[9];
    uint8_t *to[7], *to_flags[2];
    for (int i = 0; i < 9; ++i) planes[i] = Bytes(128, c.in[i]), from[i] = planes[i].data();
    for (int i = 0; i < 7; ++i) codes[i] = Bytes(128), to[i] = codes[i].data();
    for (int i = 0; i < 2; ++i) set[i] = Bytes(128), to_flags[i] = set[i].data();
    QSN_post_process_block_zel(from, to, to_flags);
    for (int i = 0; i < 7; ++i) EXPECT_EQ(codes[i], Bytes(128, c.out[i])) << i;
    for (int i = 0; i < 2; ++i) EXPECT_EQ(set[i], Bytes(128, c.flags[i])) << i;
  }
}

TEST(ImageNetworks, PiecesOfRows) {
  Bytes const a = random_bytes(128), b = random_bytes(128);
  Bytes out(128);
  auto const pieces = [](std::vector<Bytes> const& all) {
    Bytes sum;
    for (Bytes const& x : all) sum.insert(sum.end(), x.begin(), x.end());
    return sum;
  };
  auto const from = [](Bytes const& x, int begin, int end) {
    return Bytes(x.begin() + begin, x.begin() + end);
  };
  Bytes const pad(32, 128);
  // With 96, the output is the 128 bytes that start at byte 96 of a and run on into b.
  pytorch_crop_unalign(a.data(), b.data(), out.data(), 96);
  EXPECT_EQ(out, pieces({from(a, 96, 128), from(b, 0, 96)}));
  pytorch_crop_align(b.data(), out.data());
  EXPECT_EQ(out, b);
  python_128_left(a.data(), out.data());
  EXPECT_EQ(out, pieces({pad, from(a, 0, 96)}));
  // The last argument says how many bytes at the end are padding: 64 leaves the last 32 bytes of a
  // and the first 32 of b, and 128 leaves nothing.
  python_128_right(a.data(), b.data(), out.data(), 64);
  EXPECT_EQ(out, pieces({from(a, 96, 128), from(b, 0, 32), pad, pad}));
  python_128_right(a.data(), b.data(), out.data(), 128);
  EXPECT_EQ(out, Bytes(128, 128));

  Blocks in(2), larger(1);
  maxpool_PDN_zel(in.table[0], in.table[1], larger.table[0]);
  // Neighbouring columns are joined, and the two inputs lie side by side in the result: column 5
  // is the larger of columns 2 and 3 of the second block.
  for (int x = 0; x < 8; ++x)
    ASSERT_EQ(larger.at(0, 5, x, 7),
              std::max(in.at(x / 4, 5, x % 4 * 2, 7), in.at(x / 4, 5, x % 4 * 2 + 1, 7)));

  Blocks rows(8);
  // Each row lies in another block, so the kernel cannot rely on the eight rows following each
  // other.
  auto const row = [&](int i) { return static_cast<void*>(&rows.at(i, i, 0, 0)); };
  pytorch_depth2_couton(a.data(), row(0), row(1), row(2), row(3), row(4), row(5), row(6), row(7));
  // Rows 1 and 2 of block 0 are still free, as the call before used only row 0 there. So both
  // results can be checked afterwards.
  pytorch_PSN_couton(b.data(), &rows.at(0, 1, 0, 0), &rows.at(0, 2, 0, 0));
  for (int i = 0; i < 64; ++i)
    for (int c = 0; c < 32; ++c) ASSERT_EQ(rows.at(i / 8, i / 8, i % 8, c), c < 2 ? a[2 * i + c] : 0);
  for (int i = 0; i < 16; ++i)
    for (int c = 0; c < 32; ++c) ASSERT_EQ(rows.at(0, 1 + i / 8, i % 8, c), c < 8 ? b[8 * i + c] : 0);
}

TEST(ImageNetworks, ConvolutionWithScalesForBothSigns) {
  struct Case {
    int32_t bias;
    uint16_t above, below;
    int result;
  };
  // The weights are zero here, so only the bias is scaled. The scale for sums above zero is
  // unsigned, the one for sums below is signed: -65536 times 0x8000, read as -32768, shifted by 16
  // is 32768, which rounds up to 1. Results are limited to -512 and 511.
  for (Case const& c : {Case{1048576, 32768, 0, 8},
                        {-65536, 0, 16384, 0},
                        {-65536, 0, 0x8000, 1},
                        {39321600, 65535, 0, 511},
                        {-39321600, 0, 0x7fff, -300},
                        {-2000000000, 0, 0x7fff, -512}}) {
    Bytes const row = random_bytes(256);
    std::vector<void const*> const rows(18, row.data());
    std::vector<int8_t> const weights(kernels::qll_weight_bytes);
    std::vector<int32_t> const bias(128, c.bias);
    std::vector<uint16_t> scales;
    for (int i = 0; i < 128; ++i) scales.insert(scales.end(), {c.above, c.below});
    std::vector<int16_t> out(128);
    QLL_conv_ZEL(rows.data(), out.data(), weights.data(), bias.data(), scales.data());
    EXPECT_EQ(out, std::vector<int16_t>(128, int16_t(c.result)));
  }

  Blocks in(18);
  std::vector<void const*> rows;
  // Three rows of six blocks: four that hold the 32 columns, then the left and the right
  // neighbour.
  for (int i = 0; i < 18; ++i) rows.push_back(&in.at(i, 2, 0, 0));
  std::vector<int8_t> weights(kernels::qll_weight_bytes);
  std::generate(weights.begin(), weights.end(), [i = 0]() mutable { return int8_t((i++ * 37 + 11) >> 3); });
  std::vector<int32_t> const bias(128, 1000);
  // Both signs get the same scale, so the expected value needs no choice by the sign of the sum.
  std::vector<uint16_t> const scales(256, 4096);
  std::vector<int16_t> out(128);
  QLL_conv_ZEL(rows.data(), out.data(), weights.data(), bias.data(), scales.data());
  for (int i = 0; i < 32; ++i)
    for (int o = 0; o < 3; ++o) {
      int64_t sum = 1000;
      for (int t = 0; t < 9; ++t)
        for (int ch = 0; ch < 32; ++ch) {
          int const x = i + t % 3 - 1;
          // Column -1 is column 7 of block 4, and column 32 is column 0 of block 5.
          int const block = x < 0 ? 4 : x > 31 ? 5 : x / 8;
          // The weights depend on the pixel i as well as on the tap, so pixels do not share a
          // filter as in a common convolution. Four input channels lie together.
          sum += in.at(6 * (t / 3) + block, 2, (x + 8) % 8, ch) *
                 weights[3072 * t + 384 * (ch / 4) + 128 * o + 4 * i + ch % 4];
        }
      // The two shifts must stay apart, since the first drops bits before the rounding is added.
      ASSERT_EQ(out[4 * i + o], std::clamp<int64_t>((((sum * 4096) >> 16) + 32768) >> 16, -512, 511));
    }
}

TEST(ImageNetworks, HeadOfTheNetwork) {
  Blocks in(4);
  Bytes out(512);
  // Pixel (3, 3) is the last of the 4 x 4 corner that counts, and each block gives 32 maxima in
  // turn, so block 2 starts at 64.
  in.at(2, 3, 3, 5) = 255;
  DLFL_maxpool_ZEL(in.table[0], in.table[1], in.table[2], in.table[3], out.data());
  EXPECT_EQ(out[2 * 32 + 5], 255);
  in = Blocks(4, 0);
  in.at(1, 4, 0, 6) = in.at(1, 0, 4, 6) = 9;  // outside the corner
  DLFL_maxpool_ZEL(in.table[0], in.table[1], in.table[2], in.table[3], out.data());
  EXPECT_EQ(out[32 + 6], 0);
  in = Blocks(1);
  DLFL_reshape_ZEL(in.table[0], out.data());
  // The corner is turned so that the 16 pixels of a channel lie together: entry 37 is channel 2,
  // row 1, column 1.
  for (int i = 0; i < 512; ++i) ASSERT_EQ(out[i], in.at(0, i / 4 % 4, i % 4, i / 16));

  // The larger form reads its inputs one after another. The smaller takes the first 8 of each 32
  // bytes, so input 9 is byte 33, and its 512 inputs also span 2048 bytes.
  for (uint32_t const inputs : {1024u, 512u}) {
    Bytes const x = random_bytes(2048), w = random_bytes(size_t(inputs) * 288);
    std::vector<int32_t> bias(288), sums(288);
    std::iota(bias.begin(), bias.end(), -100);
    (inputs == 1024 ? DLFL_conv_ZEL : DLFL_conv_ZEL_Morvel)(x.data(), sums.data(), w.data(), bias.data());
    for (uint32_t o = 0; o < 288; ++o) {
      int32_t sum = bias[o];
      for (uint32_t k = 0; k < inputs; ++k)
        sum += (x[inputs == 1024 ? k : k / 8 * 32 + k % 8] - 128) * int8_t(w[1152 * (k / 4) + 4 * o + k % 4]);
      ASSERT_EQ(sums[o], sum) << o;
    }
  }
  Bytes const a = random_bytes(1024), b = random_bytes(1024);
  Blocks joined(64, 9);
  DLFL_concat_ZEL(a.data(), b.data(), joined.data.data());
  // Each run of 32 bytes goes to a new block, and b follows the 32 runs of a, so byte 39 of b is
  // byte 7 of block 33. The rest of the first four columns is cleared, and column 4 keeps its 9.
  EXPECT_EQ(joined.at(33, 0, 0, 7), b[39]);
  EXPECT_EQ(joined.at(33, 0, 3, 31), 0);
  EXPECT_EQ(joined.at(33, 0, 4, 0), 9);
}
