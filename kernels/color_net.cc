#include "kernels/color_net.h"

#include <algorithm>

#include "kernels/pixel_maps.h"

namespace kernels {

namespace {

// x times a factor around 128, of which 128 steps are 1, with the sum kept to 16 bits.
uint8_t scaled_to_byte(int32_t x, int32_t factor) {
  int32_t const sum = std::clamp(x * (factor - 128) + (128 << 7), INT16_MIN, INT16_MAX);
  return saturate<uint8_t>((sum + 64) >> 7);
}

// f(to, from...) fills the first channels of a pixel.
template <class F, class... V> void map_to_first_channels(view const& out, F f, V const&... in) {
  map_pixels(
      out,
      [&](uint8_t* to, auto const*... from) {
        uint8_t result[32] = {};
        f(result, from...);
        std::copy_n(result, 32, to);
      },
      in...);
}

}  // namespace

void color_net_1(view const& out, view const& in) {
  map_to_first_channels(
      out,
      [](uint8_t* y, uint8_t const* x) {
        uint8_t const most = std::max({x[4], x[5], x[6], x[7]});
        y[0] = x[0], y[1] = x[1], y[4] = x[3];
        y[2] = scaled_to_byte(int8_t(most), x[2]);
        y[3] = most | 128;
        y[5] = x[8] ? 255 : 0;
        y[6] = x[9] ? 255 : 0;
        y[7] = x[8] && x[9] ? 254 : 0;
      },
      in);
}

void color_net_2(view const& out, view const& in) {
  map_to_first_channels(
      out,
      [](uint8_t* y, uint8_t const* x) {
        std::copy_n(x, 8, y);
        int32_t const p = (x[8] * x[9] + 128) >> 8, q = (p * x[10] + 128) >> 8;
        y[8] = saturate<uint8_t>(p + q);
      },
      in);
}

void color_net_3(view const& out, view const& in1, view const& in2, view const& in3) {
  map_to_first_channels(
      out,
      [](uint8_t* y, uint8_t const* a, uint8_t const* g, uint8_t const* e) {
        for (int k = 0; k < 2; ++k) {
          int32_t sum = 0;
          for (int j = 0; j < 12; ++j) sum += a[j] * (g[12 * k + j] - 128);
          uint8_t const mixed = saturate<uint8_t>((sum + (128 << 8) + 128) >> 8);
          y[k] = scaled_to_byte(a[12 + k], saturate<uint8_t>(e[k] + mixed - 128));
        }
      },
      in1, in2, in3);
}

void add_halves(view const& out, view const& in) {
  map_pixels(
      out,
      [](uint8_t* to, uint8_t const* x) {
        for (int c = 0; c < 16; ++c) to[c] = to[c + 16] = saturate<uint8_t>(x[c] + x[c + 16]);
      },
      in);
}

namespace {

struct Thresholds {
  uint8_t codes[7], flags[2];
};
// Each step sees what the ones before it have left.
Thresholds thresholds(uint8_t const* in) {
  uint8_t x[9];
  std::copy_n(in, 9, x);
  Thresholds t = {};
  auto const clear = [&](std::initializer_list<int> channels) {
    for (int const c : channels) x[c] = 0;
  };
  if (x[0] > 134) {
    t.codes[0] = x[0];
    clear({4, 5});
  } else {
    clear({1, 2, 3, 6, 7, 8});
  }
  if (x[5] > 127) {
    t.codes[5] = x[5], t.flags[1] = 1;
    clear({4});
  }
  if (x[4] > 127) t.codes[4] = x[4], t.flags[0] = 1;
  if (x[1] > 122) {
    t.codes[1] = x[1];
    clear({2, 3, 6, 7, 8});
  }
  if (x[2] > 122) {
    t.codes[2] = x[2];
    clear({3});
  } else {
    clear({6, 7, 8});
  }
  uint8_t const most = std::max({x[6], x[7], x[8]});
  if (most > 127) t.codes[6] = most, t.codes[2] = 0;
  if (x[3] > 129) t.codes[3] = x[3];
  return t;
}

constexpr uint32_t pixels_at_once = 128;

}  // namespace

}  // namespace kernels

using namespace kernels;

void Color_Net_1_zel(void* const* in, void* const* out, uint32_t blocks) {
  color_net_1(row_of_blocks(out, blocks), row_of_blocks(in, blocks));
}
void Color_Net_2_zel(void* const* in, void* const* out, uint32_t blocks) {
  color_net_2(row_of_blocks(out, blocks), row_of_blocks(in, blocks));
}
void Color_Net_3_zel(void* const* in1, void* const* in2, void* const* in3, void* const* out,
                     uint32_t blocks) {
  color_net_3(row_of_blocks(out, blocks), row_of_blocks(in1, blocks), row_of_blocks(in2, blocks),
              row_of_blocks(in3, blocks));
}
void add_prelu_opt_zel(void* in, void* out) { add_halves(row_of_blocks(&out, 1), row_of_blocks(&in, 1)); }

void QSN_post_process_block_zel(uint8_t const* const* in, uint8_t* const* out, uint8_t* const* flags) {
  for (uint32_t i = 0; i < pixels_at_once; ++i) {
    uint8_t x[9];
    for (int c = 0; c < 9; ++c) x[c] = in[c][i];
    Thresholds const t = thresholds(x);
    for (int k = 0; k < 7; ++k) out[k][i] = t.codes[k];
    for (int k = 0; k < 2; ++k) flags[k][i] = t.flags[k];
  }
}

void QSN_post_process_zel(uint8_t const* in, uint8_t* out, uint8_t* flags, uint32_t width, uint32_t rows,
                          uint32_t count) {
  constexpr size_t channels = 16;
  size_t const plane = size_t(width) * rows * count;
  size_t const pixels = size_t(rows) * (width / pixels_at_once) * pixels_at_once;
  for (size_t i = 0; i < pixels; ++i) {
    Thresholds const t = thresholds(in + i * channels);
    for (int k = 0; k < 7; ++k) out[k * plane + i] = t.codes[k];
    for (int k = 0; k < 2; ++k) flags[k * plane + i] = t.flags[k];
  }
}
