/*
 * Compares a convolution that filters each channel by itself with a plain loop over random shapes,
 * strides, layouts and scales. `filters` keeps its taps twice, plainly for the loop and packed for
 * the kernel, and `check` adds the scales and biases before it runs both. Chosen sums then pin
 * down the rescaling alone, and a last test copies images into the mixed layout and compares them
 * code by code.
 */
#include "kernels/dwconv.h"

#include "kernels/crouton_to_2x2.h"
#include "tests/support/images.h"

using namespace kernels;
using namespace test;

namespace {

// Random filters, and the same as they are stored.
struct filters {
  // `taps` is indexed by row, column and channel. `groups` has 64 words for every 32 channels,
  // first their 32 scales and then their 32 biases, so the number of channels must be a multiple
  // of 32.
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
          // Columns 0 to 2 share group 0, and each later group takes two more: columns 3 and 4 are
          // places 1 and 2 of group 1, whose place 0 stays empty. Wide codes count the places from
          // the other end.
          uint32_t const group = x ? (x - 1) / 2 : 0, place = wide ? 2 - (x - 2 * group) : x - 2 * group;
          // A vector is 128 bytes, one 4-byte word for each of 32 channels. A row of taps takes
          // size / 2 vectors, but at least one, so that size 1 has its own.
          uint32_t const vector = (c / 32 * size + y) * std::max(size / 2, 1u) + group;
          uint8_t* const word = &weights[vector * 128 + c % 32 * 4];
          word[place] = uint8_t(tap);
          // A tap needs more than 8 bits, so bits 8 and 9 go into the last byte of the word, two
          // bits for each place. For -3 at place 1 the byte is 253 and 3 << 2 = 12 is added here.
          // The word must start as zero, as the bits are only ever set.
          word[3] |= (tap >> 8 & 3) << 2 * place;
        }
  }
  int& at(uint32_t y, uint32_t x, uint32_t c) { return taps[(y * size + x) * channels + c]; }
};

template <class T> void check(layout const& order, layout const& mixed) {
  uint32_t const size = 1 + up_to(6), stride_h = 1 + up_to(2), stride_w = 1 + up_to(2);
  coords const extents = {1 + up_to(1), 1 + up_to(12), 1 + up_to(40), 32 + 32 * up_to(1)};
  coords needed = {extents[0], (extents[1] - 1) * stride_h + size, (extents[2] - 1) * stride_w + size,
                   extents[3]};
  // One time in five an axis of the input is cut to some length from 1 up to the needed one, so
  // that the filter reaches past its end.
  for (int axis : {1, 2})
    if (up_to(4) == 0) needed[axis] = 1 + up_to(needed[axis] - 1);  // the rest counts as 0
  image const in(up_to(1) ? &order : &mixed, sizeof(T), needed, {0, up_to(9), up_to(9), 0});
  image out(&order, sizeof(T), extents, {0, up_to(1), up_to(1), 0});
  filters f(size, extents[3], sizeof(T) == 2);
  uint32_t const shift = up_to(31);
  for (uint32_t c = 0; c < extents[3]; ++c) {
    // The left shift is stored in 7 bits with a sign, hence the limit of -64; it can't exceed 31,
    // as `shift` doesn't. Staying near `shift` keeps many results inside the range of codes.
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
        // 64 bits don't suffice: 49 taps of 255 on codes of 65535 come near 2^30, and a left shift
        // of 31 and a multiplier of 15 bits bring that to about 2^76.
        __int128 sum = f.groups[c[3] / 32 * 64 + 32 + c[3] % 32];
        for (uint32_t y = 0; y < size; ++y)
          for (uint32_t x = 0; x < size; ++x) {
            coords const at = {c[0], c[1] * stride_h + y, c[2] * stride_w + x, c[3]};
            if (at[1] < needed[1] && at[2] < needed[2]) sum += f.at(y, x, c[3]) * *in.elements.at<T>(at);
          }
        sum = (up < 0 ? sum >> -up : sum << up) * (scale >> 16) >> 15;
        // Half of the last step is added before the shift; for a shift of 0 it is 1 >> 1 = 0, so
        // nothing is rounded.
        return T(std::clamp<__int128>((sum + (int64_t(1) << shift >> 1)) >> shift, 0, T(-1)));
      });
}

TEST(Dwconv, FiltersEveryChannelByItself) {
  for (int i = 0; i < 100 && !HasFatalFailure(); ++i) {
    check<uint8_t>(tall_8, tall_2x2);
    check<uint8_t>(wide_8, wide_2x2);
    check<uint16_t>(tall_16, tall_16);
  }
}

TEST(Dwconv, ScalesLoseNoBits) {
  // The code is sum * 2^left * multiplier / 2^15, rounded away by `shift`. For the shift to the
  // right, 1000 >> 2 = 250, half of it is 125, and (125 + 1) >> 1 = 63.
  struct {
    char const* what;
    int32_t sum, multiplier, left;
    uint32_t shift;
    int code;
  } const cases[] = {
      {"2^-3 beside a channel of 2^-14", 1 << 20, 16384, 11, 13, 65535},
      {"2^-3 beside a channel of 2^-24", 1024, 16384, 21, 23, 128},
      {"2^-33, below what the common shift reaches", INT32_MAX, 32767, -1, 31, 0},
      {"a shift to the right", 1000, 16384, -2, 1, 63},
      {"no common shift, no rounding", 3, 16384, 0, 0, 1},
      {"the product is halved at least", 3, 16384, 40, 1, 24576},
      {"below zero", -1000, 16384, 0, 1, 0},
  };
  image const in(&tall_16, 2, {1, 1, 1, 1}), out(&tall_16, 2, {1, 1, 1, 1});
  // With weights of zero the input adds nothing, whatever it holds, and the bias alone is the sum.
  std::vector<uint8_t> const zeros(dwconv_weight_bytes(1));
  for (auto const& c : cases) {
    int32_t groups[64] = {c.multiplier << 16 | (c.left & 127)};
    groups[32] = c.sum;  // as the bias
    dwconv(out.elements, in.elements, {1, 1, 1, zeros.data(), groups, c.shift});
    EXPECT_EQ(*out.elements.at<uint16_t>({}), c.code) << c.what;
    EXPECT_EQ(dwconv_scale(groups[0], c.shift).code<uint16_t>(c.sum), c.code) << c.what;
  }
}

TEST(Dwconv, CroutonsBecomeMixed) {
  for (int i = 0; i < 300; ++i) {
    bool const tall = up_to(1);
    coords const size = {1 + up_to(1), 1 + up_to(20), 1 + up_to(40), 1 + up_to(70)};
    image const in(tall ? &tall_8 : &wide_8, 1, size, {0, up_to(9), up_to(9), 0});
    // The output may have up to two rows more than the input; only the rows of the input are
    // compared.
    image const out(tall ? &tall_2x2 : &wide_2x2, 1, {size[0], size[1] + up_to(2), size[2], size[3]},
                    {0, up_to(1), up_to(1), 0});
    crouton_to_2x2(out.elements, in.elements);
    each_coords(size,
                [&](coords c) { ASSERT_EQ(*out.elements.at<uint8_t>(c), *in.elements.at<uint8_t>(c)); });
  }
}

}  // namespace
