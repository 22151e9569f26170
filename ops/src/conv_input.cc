// Images rearranged so that a convolution runs densely on the matrix unit.
//
// The unit takes 32 channels at a time. An image of few channels brings a window of pixels in their place,
// and one that is read with a stride the pixels between. The filter is rearranged likewise.
#include "include/op_unit.h"
#include "kernels/relayout.h"

using namespace cls;
using kernels::view, kernels::taps;

namespace {

constexpr uint32_t slice = 32;

// The part of a filter that one pixel brings. A filter that is too large is cut into pairs of rows, of as
// many columns as half a slice has room for, and read with stride 2.
struct Window {
  uint32_t rows, columns;
  bool whole;
  Window(uint32_t height, uint32_t width, uint32_t depth) {
    whole = uint64_t(height) * width * depth <= slice;
    rows = whole ? height : 2;
    columns = whole || uint64_t(width) * depth <= slice / 2 ? width : slice / 2 / std::max(depth, 1u);
  }
};

}  // namespace

template <class Out, class In>
int inconv_im2col(Out& out, In const& in, Shape4 const& filter, Tensor const& stride) {
  view const to = view_of(out), from = view_of(in);
  Window const w(filter.dim(0), filter.dim(1), filter.dim(2));
  auto const [b, stride_h, stride_w, d] = stride.get_dims_4();
  taps const window = {w.rows, w.columns, stride_h, stride_w};
  if (filter.dim(2) != from.size[3] || !fits_one_slice(window, from.size[3]) || empty(from) ||
      to.size[0] > from.size[0] || to.size[3] > slice || !starts_at_block(to))
    return status::error;
  im2col(to, from, window);
  return 0;
}

// What no window reaches, or a neighbour has, counts as 0.
template <class T> int im2col_weights(T& out, T const& weights) {
  view const to = view_of(out), from = view_of(weights);
  auto const [height, width, depth, outputs] = from.size;
  Window const w(height, width, depth);
  uint64_t const needed = uint64_t(w.rows) * w.columns * depth;
  if (needed > to.size[2] || to.size[3] != outputs) return status::error;
  clear(out);
  for (uint32_t y = 0; y < to.size[0]; ++y)
    for (uint32_t x = 0; x < to.size[1]; ++x)
      for (uint32_t r = 0; r < w.rows; ++r)
        for (uint32_t c = 0; c < w.columns; ++c) {
          uint32_t const row = 2 * y + r, column = 2 * x + c;
          bool const done_by_neighbour = x > 0 && c + 2 < w.columns;
          if (row >= height || column >= width || done_by_neighbour) continue;
          coords const size = {1, 1, depth, outputs};
          copy(part(to, {y, x, (r * w.columns + c) * depth, 0}, size), part(from, {row, column, 0, 0}, size));
        }
  return 0;
}
int im2col_weights_int(QuantInt8& out, QuantInt8 const& weights) { return im2col_weights(out, weights); }

// A slice for each phase: even and odd rows, and in both the even and odd columns.
template <class T> int conv_stride2_s2d(T& out, T const& in, Shape4 const& filter) {
  view const to = view_of(out), from = view_of(in);
  uint32_t const phases = filter.dim(0) == 1 || filter.dim(1) == 1 ? 2 : 4;
  if (to.size[0] > from.size[0] || !starts_at_block(to) ||
      to.size[3] / phases < kernels::round_up(from.size[3], slice))
    return status::error;
  s2d_stride2(to, from, filter.dim(0), filter.dim(1));
  return 0;
}

// For a filter of 3 x 3 with stride 4: a slice for each tap.
template <class T> int conv3x3s4_s2d(T& out, T const& in) {
  view const to = view_of(out), from = view_of(in);
  if (to.size[0] > from.size[0] || !starts_at_block(to) ||
      to.size[3] / 9 < kernels::round_up(from.size[3], slice))
    return status::error;
  s2d_conv3x3s4(to, from);
  return 0;
}

int conv3x3s4_rearrange_weights(QuantUint8& out, QuantUint8 const& weights) {
  view const to = view_of(out), from = view_of(weights);
  auto const [height, width, depth, outputs] = from.size;
  uint64_t const needed = kernels::round_up(depth, slice) * height * width;
  if (to.size[2] < needed || to.size[3] != outputs || to.size[0] != 1 || to.size[1] != 1)
    return status::error;
  clear(out);
  for (uint32_t c = 0, start = 0; c < depth; c += slice)
    for (uint32_t y = 0; y < height; ++y)
      for (uint32_t x = 0; x < width; ++x, start += slice) {
        coords const size = {1, 1, std::min(slice, depth - c), outputs};
        copy(part(to, {0, 0, start, 0}, size), part(from, {y, x, c, 0}, size));
      }
  return 0;
}

namespace {

float elements_read(Cost const&, Op const* op) {
  auto const [b, h, w, d] = view_of(input_of(op)).size;
  return float(b * h * w * d) / 32;
}

}  // namespace

void conv_input_ops() {
  Cost const by_elements = {elements_read, 1};
  char const *const s2d = "ConvLayer_SpaceToDepth_stride2", *const s2d_tcm =
                                                                "ConvLayer_SpaceToDepth_stride2.tcm";
  op<conv_stride2_s2d<QUint8Crouton>>(s2d, by_elements, uses_zel);
  op<conv_stride2_s2d<QUint8Crouton_TCM>>(s2d_tcm, by_elements, uses_zel);
  op<conv_stride2_s2d<QUint8WideCrouton>>(s2d, DEFAULT, uses_zel);
  op<conv_stride2_s2d<QUint8WideCrouton_TCM>>(s2d_tcm, DEFAULT, uses_zel);

  char const *const gather = "ConvLayer.opt.inconv_im2col", *const gather_tcm =
                                                                "ConvLayer.opt.inconv_im2col.tcm";
  char const* const gather_out = "ConvLayer.opt.inconv_im2col.tcmout";
  op<im2col_weights<QuantUint8>>("ConvLayer.opt.weights_for_im2col");
  op<inconv_im2col<QUint8Crouton, QuantUint8>>(gather, DEFAULT, uses_zel);
  op<inconv_im2col<QUint8Crouton_TCM, QuantUint8_TCM>>(gather_tcm, by_elements, uses_zel);
  op<inconv_im2col<QUint8Crouton_TCM, QuantUint8>>(gather_out, DEFAULT, uses_zel);
  op<inconv_im2col<QUint16Crouton_TCM, QuantUint16>>(gather_out, DEFAULT, uses_zel);
  op<inconv_im2col<QUint8Crouton_TCM, QuantUint8_TCM>>(gather, by_elements, uses_zel);

  op<conv_stride2_s2d<QUint16Crouton>>(s2d, by_elements, uses_zel);
  op<conv_stride2_s2d<QUint16Crouton_TCM>>(s2d_tcm, by_elements, uses_zel);
  each_class<QUint8Crouton, QUint8WideCrouton, QUint16Crouton>(
      []<class T>() { op<conv3x3s4_s2d<T>>("ConvLayer.opt.conv3x3s4_s2d", DEFAULT, uses_zel); });
  each_class<QUint8Crouton_TCM, QUint8WideCrouton_TCM, QUint16Crouton_TCM>([]<class T>() {
    op<conv3x3s4_s2d<T>>("ConvLayer.opt.conv3x3s4_s2d.tcm", Cost{elements_read, 1}, uses_zel);
  });
  op<conv3x3s4_rearrange_weights>("ConvLayer.opt.conv3x3s4_weights");

  op<inconv_im2col<QUint8WideCrouton_TCM, QuantUint8_TCM>>(gather_tcm, DEFAULT, uses_zel);
  op<inconv_im2col<QUint16Crouton, QuantUint16>>(gather, DEFAULT, uses_zel);
  op<inconv_im2col<QUint16Crouton_TCM, QuantUint16_TCM>>(gather_tcm, by_elements, uses_zel);
  op<im2col_weights_int>("ConvLayer.opt.weights_for_im2col_int");
  op<inconv_im2col<QUint8WideCrouton, QuantUint8>>(gather, DEFAULT, uses_zel);
  op<inconv_im2col<QUint8WideCrouton_TCM, QuantUint8>>(gather_out, DEFAULT, uses_zel);
}
