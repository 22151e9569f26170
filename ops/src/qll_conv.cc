// A 3 x 3 convolution of one image network. It leaves out the 96 columns at either side, and its result is a
// container: 8 pixels of 32 bytes hold 4 numbers of 16 bits for each of 32 pixels.
#include "kernels/qll_conv.h"

#include "internal_includes/pixel_ops.h"

using cls::QUint8Crouton, cls::QUint8Crouton_TCM, cls::QuantInt8, cls::QuantInt32, cls::QuantUint16;
using kernels::qll_pixels;

namespace {

// Runs a 3 x 3 kernel over the middle columns of an image and stores its 16-bit results as raw
// bytes. Pointers to a group of pixels and its neighbours go to the kernel, which fills a local
// array that is then copied out. The rules cut this work by rows.
constexpr uint32_t side = 96, container_pixels = 8;

}  // namespace

template <class T>
int QLL_conv(T& out, T const& in, QuantInt8 const& weight, QuantInt32 const& bias, QuantUint16 const& scale) {
  kernels::view const from = view_of(in), to = view_of(out);
  kernels::qll_parameters const p = {elements<int8_t>(weight, kernels::qll_weight_bytes),
                                     elements<int32_t>(bias, kernels::qll_results),
                                     elements<uint16_t>(scale, 2 * kernels::qll_results)};
  if (!p.weights || !p.bias || !p.scales || from.size[2] < 2 * side) return status::error;
  // The test above keeps the width from wrapping below 0, as the maximum does for fewer than two
  // rows. Columns short of a whole group are dropped: with groups of 32, a width of 300 leaves
  // 108, so 3 groups.
  uint32_t const groups = (from.size[2] - 2 * side) / qll_pixels, rows = std::max(from.size[1], 2u) - 2;
  if (!has_pixels(in, {1, 1, 1, 32}) || !has_pixels(out, {1, rows, groups * container_pixels, 32}))
    return status::error;

  for (uint32_t group = 0; group < groups; ++group)
    for (uint32_t row = 0; row < rows; ++row) {
      // One more column on each side: group 0 starts at column 95, its left neighbour.
      uint8_t const* pixels[3][qll_pixels + 2];
      for (uint32_t y = 0; y < 3; ++y)
        for (uint32_t x = 0; x < qll_pixels + 2; ++x)
          pixels[y][x] =
              kernels::pixel<kernels::tall_8>(from, {0, row + y, side - 1 + group * qll_pixels + x, 0});
      int16_t results[kernels::qll_results];
      kernels::qll_conv(pixels, results, p);
      for (uint32_t i = 0; i < container_pixels; ++i)
        std::memcpy(kernels::pixel<kernels::tall_8>(to, {0, row, group * container_pixels + i, 0}),
                    results + 16 * i, 32);
    }
  return 0;
}

void qll_conv_ops() { pixel_op<QLL_conv<QUint8Crouton>, QLL_conv<QUint8Crouton_TCM>>("QLL_conv", SNAIL); }

namespace rules {

void qll_conv_rules() {
  Tree const conv = Op("QLL_conv", "in", "weight", "bias", "scale");
  // Result rows 8 to 15 need input rows 8 to 17, so adjacent pieces share two.
  Tree const rows =
      AUTOSPLIT_SLICE("in", gen_Shape(0, START("I"), 0, 0), resized("in", {{1, SIZE("I") + 2}}));
  split(2000, conv, 1, 8, {{"in", rows}});
  pixel_op_moves(2002, 4003, conv, {"in"});
}

}  // namespace rules
