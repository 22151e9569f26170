// The convolution kernels against a plain loop, on random shapes, with all that their callers prepare.
#include "kernels/requant.h"
#include "tests/support/convolution.h"

using namespace kernels;
using namespace test;

namespace {

// Both ends can come out, because up_to includes its limit.
uint32_t between(uint32_t from, uint32_t to) { return from + up_to(to - from); }
bool one_in(uint32_t n) { return up_to(n - 1) == 0; }

// Draws a random shape within the limits that the choices below set on each other. The order
// matters: the stride decides whether there can be an offset or dilation, and these decide whether
// the weights can be packed.
convolution any_convolution(layout const& blocks) {
  convolution c{};
  c.stride = one_in(4) ? 2 : 1;
  uint32_t const most = c.stride == 2 ? 16 : 8;
  c.rows = between(1, one_in(3) ? most : 3);
  c.columns = between(1, one_in(3) ? most : 3);
  if (c.stride == 1) {
    // The window may start anywhere inside a block, so that it crosses block borders in different
    // ways.
    c.front = {0, up_to((1 << blocks.bits[1]) - 1), up_to((1 << blocks.bits[2]) - 1), 0};
    if (one_in(4)) {
      c.row_dilation = between(1, 5);
      c.column_dilation = between(2, 9);
      // Long filters and very wide steps exclude each other, which bounds the reach: 31 columns at
      // dilation 9 span 271, and 3 columns at 80 span 161.
      if (one_in(3))  // as networks for sound have them
        c.columns = between(9, 31);
      else if (c.columns < 4 && one_in(3))
        c.column_dilation = between(10, 80);
    }
  }
  c.own_slice = one_in(4);
  c.packed = !c.own_slice && !c.dilated() && one_in(2);
  // Packed weights of anything but a 1x1 filter with stride 1 are kept to 28 input channels.
  bool const deep = !c.packed || (c.rows * c.columns == 1 && c.stride == 1);
  c.in_depth = c.own_slice ? 32 : between(1, deep ? 100 : 28);
  c.out_depth = between(1, 70);
  // Without own slices, a depthwise filter needs input and output to fit into one slice of 32
  // channels.
  c.depthwise = (c.own_slice || (c.in_depth <= 32 && c.out_depth <= 32)) && up_to(2);
  c.height = between(1, 20);
  c.width = one_in(6) ? 7 : between(1, 40);  // 7 columns have a form of their own
  return c;
}

std::string described(convolution const& c) {
  std::ostringstream s;
  s << c.height << 'x' << c.width << ", " << c.in_depth << " to " << c.out_depth << " channels, filter "
    << c.rows << 'x' << c.columns << ", stride " << c.stride << ", dilation " << c.row_dilation << 'x'
    << c.column_dilation << ", from " << c.front[1] << ',' << c.front[2] << (c.packed ? ", packed" : "")
    << (c.depthwise   ? ", depthwise"
        : c.own_slice ? ", own slices"
                      : "");
  return s.str();
}

// Mostly such that the output has all values; sometimes any word and bias will do.
void choose_scales(convolution const& c, uint32_t bytes, int32_t* scales) {
  // Half of the six values of `odd` give the usual words and biases; 0, 1 and 2 each change
  // something.
  uint32_t const taps = c.rows * c.columns * c.in_depth, odd = up_to(5), most = up_to(31);
  // More taps make larger sums, hence the smaller number: a 3x3 filter on 32 channels has 288
  // taps, so bytes get 14 instead of 15.
  uint32_t const usual = (bytes == 1 ? 15 : 9) - (taps > 64) - (taps > 1024);
  for (uint32_t o = 0; o < c.groups() * 32; ++o) {
    // Each group of 32 channels has 32 words and then their 32 biases: channel 40 has its word at
    // 72 and its bias at 104.
    int32_t* const word = scales + o / 32 * 64 + o % 32;
    word[0] = (odd != 1) << 22 | (odd == 0 ? up_to(most) : usual) << 10 | up_to(1023);
    word[32] = int32_t(up_to(1 << 17)) - (1 << 16);
    if (odd == 0) word[32] = int32_t(random_number()) >> up_to(31);
    // Unsigned, since the sum may pass INT32_MAX: with 501 drawn it wraps to INT32_MIN.
    if (odd == 2) word[32] = int32_t(INT32_MAX - 500u + up_to(999));  // either end
  }
}

template <layout const& L> void check(convolution const& c) {
  using Element = std::conditional_t<L.bytes == 1, uint8_t, uint16_t>;
  SCOPED_TRACE(described(c));
  prepared<L> p(c);
  view const in = p.in.elements, codes = p.codes.elements;
  choose_scales(c, L.bytes, p.scales.elements.template at<int32_t>({}));
  if (one_in(3)) {  // blank edges, as padding often is
    uint32_t const above = up_to(3), below = up_to(3), left = up_to(2), right = up_to(2);
    each_coords(in.size, [&](coords at) {
      // The far edges are tested by adding to the coordinate, as subtracting from an unsigned size
      // could wrap.
      if (at[1] < above || at[1] + below >= in.size[1] || at[2] < left || at[2] + right >= in.size[2])
        *in.at<Element>(at) = 0;
    });
  }
  if (one_in(4)) {  // as in a first layer, whose gathered windows reach beyond the filter
    uint32_t const used = up_to(c.in_depth);
    each_coords(codes.size, [&](coords at) {
      // A code equal to the zero point has weight 0. The number of channels in use grows with the
      // filter column: if `used` is 30 and there are 3 columns, they keep 0, 10 and 20 channels.
      if (at[2] >= used * at[1] / c.columns) *codes.at<uint8_t>(at) = p.zero;
    });
  }
  // Scales, input and codes must be final here, because the loop below reads them again to work
  // out what the kernel should have given.
  p.prepare();
  p.run();

  // Sums are kept in 64 bits, so that none can wrap before the bias and scale are applied.
  std::vector<int64_t> sum(c.out_depth);
  for (uint32_t y = 0; y < c.height; ++y)
    for (uint32_t x = 0; x < c.width; ++x) {
      std::fill(sum.begin(), sum.end(), 0);
      for (uint32_t i = 0; i < c.rows; ++i)
        for (uint32_t j = 0; j < c.columns; ++j)
          for (uint32_t k = 0; k < c.in_depth; ++k) {
            uint8_t const* const code = codes.at<uint8_t>({i, j, k, 0});
            auto const input = [&](uint32_t channel) {
              return *in.at<Element>(
                  {0, y * c.stride + i * c.row_dilation, x * c.stride + j * c.column_dilation, channel});
            };
            int32_t const common = input(k);
            // With own slices, each group of 32 outputs reads its own 32 inputs: output 40 takes
            // channel 35 for k = 3. Otherwise all outputs share the input. A weight is limited to
            // a signed byte, so code 255 with zero point 0 counts as 127.
            for (uint32_t o = 0; o < c.out_depth; ++o)
              sum[o] += int64_t(c.own_slice ? input(o / 32 * 32 + k) : common) *
                        std::clamp(code[o] - p.zero, -128, 127);
          }
      for (uint32_t o = 0; o < c.out_depth; ++o) {
        uint32_t const word = *p.scales.elements.template at<uint32_t>({0, 0, o / 32, o % 32});
        int32_t const bias = *p.scales.elements.template at<int32_t>({0, 0, o / 32, o % 32 + 32});
        Element const want =
            L.bytes == 1 ? requant_packed_u8(sum[o], bias, word) : requant_packed_u16(sum[o], bias, word);
        ASSERT_EQ(*p.out.elements.template at<Element>({0, y, x, o}), want) << y << ' ' << x << ' ' << o;
      }
    }
}

template <layout const& L> void check_many() {
  // A failed ASSERT only leaves check, so the loop has to stop by itself, or one fault would be
  // reported up to 200 times.
  for (int i = 0; i < 200 && !testing::Test::HasFatalFailure(); ++i) check<L>(any_convolution(L));
}

TEST(KroConv, EqualsThePlainLoopOnTallCroutons) { check_many<tall_8>(); }
TEST(KroConv, EqualsThePlainLoopOnWideCroutons) { check_many<wide_8>(); }
TEST(KroConv, EqualsThePlainLoopOn16Bits) { check_many<tall_16>(); }

}  // namespace
