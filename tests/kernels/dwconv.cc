#include "kernels/dwconv.h"

#include "kernels/crouton_to_2x2.h"
#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

// Random filters, and the same as they are stored.
struct filters {
  uint32_t size, channels;
  bool wide;
  std::vector<int> taps;
  std::vector<uint8_t> weights;
  std::vector<int32_t> groups;

  filters(uint32_t size, uint32_t channels, bool wide)
      : size(size),
        channels(channels),
        wide(wide),
        taps(size * size * channels),
        weights(dwconv_weight_bytes(size) * channels / 32),
        groups(channels * 2) {
    for (uint32_t y = 0; y < size; ++y)
      for (uint32_t x = 0; x < size; ++x)
        for (uint32_t c = 0; c < channels; ++c) {
          int const tap = at(y, x, c) = int(up_to(510)) - 255;
          uint32_t const group = x ? (x - 1) / 2 : 0, place = wide ? 2 - (x - 2 * group) : x - 2 * group;
          uint32_t const vector = (c / 32 * size + y) * std::max(size / 2, 1u) + group;
          uint8_t* const word = &weights[vector * 128 + c % 32 * 4];
          word[place] = uint8_t(tap);
          word[3] |= (tap >> 8 & 3) << 2 * place;
        }
  }
  int& at(uint32_t y, uint32_t x, uint32_t c) { return taps[(y * size + x) * channels + c]; }
};

template <class T> void check(layout const& order, layout const& mixed) {
  uint32_t const size = 1 + up_to(6), stride_h = 1 + up_to(2), stride_w = 1 + up_to(2);
  coords const extents = {1 + up_to(1), 1 + up_to(12), 1 + up_to(40), 32 + 32 * up_to(1)};
  coords const needed = {extents[0], (extents[1] - 1) * stride_h + size, (extents[2] - 1) * stride_w + size,
                         extents[3]};
  image const in(up_to(1) ? &order : &mixed, sizeof(T), needed, {0, up_to(9), up_to(9), 0});
  image out(&order, sizeof(T), extents, {0, up_to(1), up_to(1), 0});
  filters f(size, extents[3], sizeof(T) == 2);
  uint32_t const shift = up_to(31);
  for (uint32_t c = 0; c < extents[3]; ++c) {
    int const width = sizeof(T) == 1 ? 8 : 0, up = std::max(-64, int(shift) - int(up_to(12)) - width);
    f.groups[c / 32 * 64 + c % 32] = int((0x4000 + up_to(0x3FFF)) << 16 | (up & 127));
    f.groups[c / 32 * 64 + 32 + c % 32] = int(up_to(200000)) - 100000;
  }
  expect_same<T>(
      out, out.elements,
      [&] {
        dwconv(out.elements, in.elements,
               {size, stride_h, stride_w, f.weights.data(), f.groups.data(), shift});
      },
      [&](coords c) {
        int32_t const scale = f.groups[c[3] / 32 * 64 + c[3] % 32], up = scale << 25 >> 25;
        __int128 sum = f.groups[c[3] / 32 * 64 + 32 + c[3] % 32];
        for (uint32_t y = 0; y < size; ++y)
          for (uint32_t x = 0; x < size; ++x)
            sum += int64_t(f.at(y, x, c[3])) *
                   *in.elements.at<T>({c[0], c[1] * stride_h + y, c[2] * stride_w + x, c[3]});
        sum = (up < 0 ? sum >> -up : sum << up) * (scale >> 16) >> 15;
        return T(std::clamp<__int128>((sum + (int64_t(1) << shift >> 1)) >> shift, 0, T(-1)));
      });
}

TEST(Dwconv, FiltersEveryChannelByItself) {
  for (int i = 0; i < 100 && !HasFatalFailure(); ++i) {
    check<uint8_t>(tall_8, tall_2x2), check<uint8_t>(wide_8, wide_2x2);
    check<uint16_t>(tall_16, tall_16);
  }
}

TEST(Dwconv, KeepsLargeSumsAndReadsNothingOutside) {
  image const in(&tall_8, 1, {1, 3, 3, 32});
  for (void* block : in.blocks) std::memset(block, 255, 2048);
  image out(&tall_8, 1, {1, 2, 2, 32});
  filters f(3, 32, false);
  std::fill(f.weights.begin(), f.weights.end(), 0);
  for (size_t i = 0; i < f.weights.size(); i += 4) f.weights[i] = 1;  // the first column
  // 2^-24 and 2^-3 times a sum of 765, with a common shift: the larger scale lacks no bits for the smaller.
  for (int c = 0; c < 32; ++c) f.groups[c] = 0x4000 << 16 | (c ? 22 : 1), f.groups[c + 32] = 0;
  dwconv(out.elements, in.elements, {3, 1, 1, f.weights.data(), f.groups.data(), 24});
  auto const code = [&](coords c) { return int(*out.elements.at<uint8_t>(c)); };
  EXPECT_EQ(code({0, 0, 0, 0}), 0);
  EXPECT_EQ(code({0, 0, 0, 1}), 96);
  EXPECT_EQ(code({0, 1, 0, 1}), 64) << "a row below the image counts as 0";
}

TEST(Dwconv, CroutonsBecomeMixed) {
  for (int i = 0; i < 300; ++i) {
    bool const tall = up_to(1);
    coords const size = {1 + up_to(1), 1 + up_to(20), 1 + up_to(40), 1 + up_to(70)};
    image const in(tall ? &tall_8 : &wide_8, 1, size, {0, up_to(9), up_to(9), 0});
    image const out(tall ? &tall_2x2 : &wide_2x2, 1, {size[0], size[1] + up_to(2), size[2], size[3]},
                    {0, up_to(1), up_to(1), 0});
    crouton_to_2x2(out.elements, in.elements);
    each_coords(size,
                [&](coords c) { ASSERT_EQ(*out.elements.at<uint8_t>(c), *in.elements.at<uint8_t>(c)); });
  }
}

}  // namespace
