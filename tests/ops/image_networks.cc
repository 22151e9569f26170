// The ops of single image networks. They work on codes, whatever these stand for.
#include "tests/support/ops.h"
#include "tests/support/surroundings.h"

namespace test {
namespace {

// With scale 1 and offset 0 a value equals its stored code, so the functions below compute
// expected results straight from codes.
constexpr Format codes = {DType::QUint8, {1, 0}}, long_codes = {DType::QInt32, {1, 0}};

float first(Nodes const& in, coords c) { return in[0].at(c); }
// What lies beyond is 128.
float padded(Nodes const& in, coords c) {
  auto const [b, height, width, d] = in[0].size;
  // Relies on unsigned coordinates: for output row 0, c[1] - 1 wraps to a huge number, so one
  // comparison rejects what lies above and below. With 9 input rows, output row 10 looks for row 9
  // and gets 128 too.
  bool const inside = c[1] - 1 < height && c[2] - 1 < width;
  return inside ? in[0].at({c[0], c[1] - 1, c[2] - 1, c[3]}) : 128;
}

TEST(ImageNetworkOps, AreRightOnCroutons) {
  auto const moved = [](uint32_t rows, uint32_t columns) {
    return [=](Nodes const& in, coords c) { return in[0].at({c[0], c[1] + rows, c[2] + columns, c[3]}); };
  };
  // in[1] holds two sets of four columns, which are added and held at 255 before they scale the
  // code. Adding 128 before the shift rounds to nearest; factor 255 turns code 255 into (65025 +
  // 128) >> 8 = 254, so even the largest factor takes a little away.
  auto const attended = [](Nodes const& in, coords c) {
    uint32_t const column = c[2] % 4;
    float const sum = in[1].at({0, 0, column, c[3]}) + in[1].at({0, 0, column + 4, c[3]});
    int const factor = int(std::min(sum, 255.0f));
    return float((int(in[0].at(c)) * factor + 128) >> 8);
  };
  auto const larger = [](Nodes const& in, coords c) {
    return std::max(in[0].at({0, c[1], 2 * c[2], c[3]}), in[0].at({0, c[1], 2 * c[2] + 1, c[3]}));
  };
  // Channel 0 of the result is the maximum, channel 1 the mean. The sum starts at 16, half of the
  // divisor, so that the truncating division rounds: codes that add up to 48 give 64 / 32 = 2.
  auto const most_in_pixel = [](Nodes const& in, coords c) {
    float most = 0, sum = 16;
    for (uint32_t i = 0; i < 32; ++i) {
      float const x = in[0].at({c[0], c[1], c[2], i});
      most = std::max(most, x), sum += x;
    }
    return c[3] ? float(int(sum) / 32) : most;
  };
  // Each input pixel becomes a square of 2 by 2, fed by four groups of 8 channels. Output row 3,
  // column 5, channel 2 reads row 1, column 2, channel 8 * 3 + 2 = 26.
  auto const upsized = [](Nodes const& in, coords c) {
    return in[0].at({0, c[1] / 2, c[2] / 2, 8 * (c[1] % 2 * 2 + c[2] % 2) + c[3]});
  };
  auto const halves = [](Nodes const& in, coords c) {
    return std::min(255.0f, in[0].at(c) + in[0].at({c[0], c[1], c[2], c[3] + 16}));
  };
  // The inputs overlap by 16 rows, as row 8 of the first and row 0 of the second belong together.
  // The seam lies in the middle of the overlap, so rows 16 to 23 of the first and 0 to 7 of the
  // second go unused.
  auto const merged = [](Nodes const& in, coords c) {
    return c[1] < 16 ? in[0].at(c) : in[1].at({c[0], c[1] - 8, c[2], c[3]});
  };
  auto const codes_of = [](coords size) { return data(size, codes, 0, 255); };
  coords const image = {1, 20, 9, 32};
  // The crops are centred, which gives the offsets for moved: (20 - 10) / 2 = 5 rows, (19 - 9) / 2
  // = 5 columns, and (90 - 10) / 2 = 40 in the larger image.
  for (OpCase c : {
           OpCase{"RuvUza_Space", {codes_of(image)}, {{{1, 20, 9, 2}, codes, most_in_pixel}}},
           OpCase{"RuvUzaV_Attetion_Merge",
                  {codes_of(image), codes_of({1, 1, 8, 32})},
                  {{{1, 20, 9, 16}, codes, attended}}},
           OpCase{"RuvUza_Upsize", {codes_of(image)}, {{{1, 40, 18, 8}, codes, upsized}}},
           OpCase{"interleave_add", {codes_of(image)}, {{{1, 20, 9, 16}, codes, halves}}},
           OpCase{"pad128_python", {codes_of({3, 9, 7, 40})}, {{{3, 11, 9, 40}, codes, padded}}},
           OpCase{"crop_python",
                  {codes_of({1, 20, 19, 40}), integer(5)},
                  {{{1, 10, 9, 40}, codes, moved(5, 5)}}},
           OpCase{"crop_python_PSN", {codes_of({1, 90, 89, 32})}, {{{1, 10, 9, 32}, codes, moved(40, 40)}}},
           OpCase{
               "crop_python_PSN_width", {codes_of({1, 12, 89, 32})}, {{{1, 12, 9, 32}, codes, moved(0, 40)}}},
           OpCase{"maxpool_PDN", {codes_of({1, 20, 18, 32})}, {{{1, 20, 9, 32}, codes, larger}}},
           OpCase{"python_align", {codes_of({1, 20, 9, 96})}, {{{1, 20, 9, 96}, codes, first}}},
           OpCase{"QSeg_split_upper", {codes_of({1, 32, 8, 32})}, {{{1, 24, 8, 32}, codes, first}}},
           OpCase{"QSeg_split_lower", {codes_of({1, 32, 8, 32})}, {{{1, 24, 8, 32}, codes, moved(8, 0)}}},
           OpCase{"QSeg_Merge",
                  {codes_of({1, 24, 8, 32}), codes_of({1, 24, 8, 32})},
                  {{{1, 32, 8, 32}, codes, merged}}},
       }) {
    c.details.places = {Place::croutons, Place::vtcm};
    expect_right_everywhere(c);
  }
}

TEST(ImageNetworkOps, ConvertCameraFrames) {
  struct Frames {
    coords in, out;
  };
  // Only the number of bytes has to fit, as they are read by a flat index. The second case packs
  // two frames of 2 by 6 pixels, 18 bytes each, into one tensor of 36.
  for (Frames const& f : {Frames{{2, 9, 70, 1}, {2, 6, 70, 3}}, {{1, 1, 2, 18}, {2, 2, 6, 3}}}) {
    auto const rgb = [&](Nodes const& in, coords c) {
      constexpr float mix[3][2] = {{0, 1.403f}, {-0.344f, -0.714f}, {1.773f, 0}};
      auto const byte = [&](uint32_t row, uint32_t column) {
        return in[0].values[(c[0] * f.out[1] / 2 * 3 + row) * f.out[2] + column];
      };
      // The color rows follow the rows of brightness, one for two rows of pixels, and a pair of
      // columns shares v, then u. In a frame of 6 rows, pixel (3, 5) finds v in row 7, column 4,
      // and u in column 5.
      uint32_t const row = f.out[1] + c[1] / 2, pair = c[2] / 2 * 2;
      float const v = byte(row, pair) - 128, u = byte(row, pair + 1) - 128;
      return std::clamp(std::floor(byte(c[1], c[2]) + mix[c[3]][0] * u + mix[c[3]][1] * v), 0.0f, 255.0f);
    };
    expect_right_everywhere(
        {"TKA_Nv21ToRgb", {data(f.in, codes, 0, 255), integer(0)}, {{f.out, codes, rgb}}, {.tolerance = 1}});
  }
}

TEST(ImageNetworkOps, HeadOfANetwork) {
  auto const most = [](Nodes const& in, coords c) {
    float x = 0;
    for (uint32_t i = 0; i < 16; ++i) x = std::max(x, in[0].at({c[0], i / 4, i % 4, c[3]}));
    return x;
  };
  // The output channel is depth * 16 + row * 4 + column of the input, so channel 37 comes from row
  // 1, column 1, depth 2.
  auto const corner = [](Nodes const& in, coords c) {
    return in[0].at({c[0], c[3] / 4 % 4, c[3] % 4, c[3] / 16});
  };
  auto const both = [](Nodes const& in, coords c) {
    return c[1] || c[2] ? 0 : in[c[3] / 1024].at({c[0], 0, 0, c[3] % 1024});
  };
  auto const image = [](coords size) { return data(size, codes, 0, 255); };
  for (OpCase c : {
           OpCase{"DLFL_maxpool", {image({3, 5, 6, 1024})}, {{{3, 1, 1, 1024}, codes, most}}},
           OpCase{"DLFL_reshape", {image({3, 4, 4, 64})}, {{{3, 1, 1, 1024}, codes, corner}}},
       }) {
    c.details.places = {Place::croutons, Place::vtcm};
    expect_right_everywhere(c);
  }
  expect_right_everywhere({"DLFL_concat",
                           {image({2, 1, 1, 1024}), image({2, 1, 1, 1024})},
                           {{{2, 1, 1, 2048}, codes, both}},
                           {.places = {Place::alone}}});

  // Four inputs of an output lie side by side.
  auto const connected = [](Nodes const& in, coords c) {
    float sum = in[2].at({0, 0, 0, c[3]});
    // Groups of four inputs lie 4 * 288 = 1152 weights apart. For input 6 and output 10 the index
    // is 1152 + 40 + 2 = 1194.
    for (uint32_t k = 0; k < 1024; ++k)
      sum += (in[0].at({c[0], 0, 0, k}) - 128) * in[1].values[k / 4 * 1152 + c[3] * 4 + k % 4];
    return sum;
  };
  expect_right_everywhere({"DLFL_conv",
                           {image({2, 1, 1, 1024}), constant({1, 1, 1024, 288}, {DType::QInt8, {1, 0}}),
                            constant({1, 1, 1, 288}, long_codes)},
                           {{{2, 1, 1, 288}, long_codes, connected}},
                           {.places = {Place::alone, Place::folded}}});
  auto const one_behind_the_other = [](Nodes const& in, coords c) {
    return c[3] < 33 ? in[0].at(c) : in[1].at({c[0], 0, 0, c[3] - 33});
  };
  expect_right_everywhere({"DLFL_combine",
                           {data({2, 1, 1, 33}, long_codes), image({2, 1, 1, 40})},
                           {{{2, 1, 1, 73}, long_codes, one_behind_the_other}},
                           {.places = {Place::croutons}}});
}

// A stored graph may say that a vector has channels, but no rows.
TEST(ImageNetworkOps, RefuseEmptyVectors) {
  Ops t;
  // The depths agree, 3000 + 2 = 3002, but zero rows leave the vector without elements. The op can
  // still be made, so it has to refuse when it runs.
  auto& vector = t.make<cls::QuantInt32>({1, 0, 1, 3000});
  auto& image = t.make<cls::QUint8Crouton>({1, 1, 1, 2});
  OpPtr const op = t.make_op("DLFL_combine", {&vector, &image}, {{4, DType::QInt32, {1, 1, 1, 3002}, 0, 1}});
  ASSERT_TRUE(op);
  EXPECT_NE(t.run(*op), 0);
}

// Results of 16 bits, four for each pixel, lie in 8 pixels of codes for 32 that they belong to.
TEST(ImageNetworkOps, ConvolutionBetweenWideMargins) {
  auto const plain = [](Nodes const& in, coords c) {
    // Output column 9, channel 5 has number 16 + 2 = 18, hence pixel 4 and result 2. Its taps
    // start at input column 95 + 32 + 4 = 131.
    uint32_t const number = c[2] % 8 * 16 + c[3] / 2, pixel = number / 4, result = number % 4;
    double sum = in[2].at({0, 0, 0, result * 32 + pixel});
    // The weights have 96 outputs, three for each of 32 pixels, so the fourth result is its bias
    // alone.
    for (uint32_t tap = 0; tap < 9 && result < 3; ++tap)
      for (uint32_t i = 0; i < 32; ++i)
        sum += in[0].at({0, c[1] + tap / 3, 95 + c[2] / 8 * 32 + pixel + tap % 3, i}) *
               in[1].values[3072 * tap + 384 * (i / 4) + 128 * result + 4 * pixel + i % 4];
    // The sum is divided by 2^18 in all, rounded with halves going up, and held to 10 signed bits:
    // 393216 gives 1.5 and so 2.
    int const rounded = std::clamp(int(std::floor(std::floor(sum / 4) / 65536 + 0.5)), -512, 511);
    // Even channels take the low byte, odd ones the high byte, so -2 is stored as 254 and 255.
    return float((c[3] % 2 ? rounded >> 8 : rounded) & 255);
  };
  Format const halves_of_words = {DType::QUInt16, {1, 0}};
  expect_right_everywhere(
      {"QLL_conv",
       {data({1, 13, 260, 32}, codes, 0, 255), constant({3, 3, 32, 96}, {DType::QInt8, {1, 0}}, -128, 127),
        constant({1, 1, 1, 128}, long_codes, -1e8f, 1e8f),
        constant({1, 1, 1, 256}, halves_of_words, std::vector<float>(256, 16384))},
       {{{1, 11, 16, 32}, codes, plain}},
       {.places = {Place::croutons, Place::vtcm}}});
}

}  // namespace
}  // namespace test
