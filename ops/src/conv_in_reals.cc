// Convolutions in real numbers: what a network gets where no matrix op takes its types or shapes, and what
// float networks run on. The fast ones of codes are in conv_layer.cc.
//
// All forms are one loop. The sums of some neighbouring pixels by 32 output channels stay in registers; each
// adds its products in the order of filter row, filter column, input channel, so it has the bits of the plain
// loop. Flat floats are read where they lie, all taps at once. What else there is becomes floats first, a few
// channels of a tap at a time.
#include "include/log.h"
#include "include/op_unit.h"
#include "internal_includes/conv_cost.h"
#include "internal_includes/real_matrix.h"
#include "kernels/float_conv.h"

namespace {

using kernels::float_tile;
constexpr uint32_t lanes = 32;  // channels of a group

// The operands. Weights are [row, column, input channel, output channel], or the last two change places.
// There may be several filters one below the other, for as many outputs each.
struct Filter {
  values weights;
  std::optional<values> scale, bias;
  bool outputs_first = false, depthwise = false;  // each output sees the input channel of its own number
  bool rectified = false;                         // results are at least 0,
  float most = INFINITY;                          // and then at most this
  uint32_t filters = 1;

  uint32_t rows() const { return weights.at.size[0] / filters; }
  uint32_t columns() const { return weights.at.size[1]; }
  uint32_t depth() const { return weights.at.size[outputs_first ? 3 : 2]; }
  uint32_t outputs() const { return weights.at.size[outputs_first ? 2 : 3] * filters; }
  bool serves(uint32_t channels) const {
    coords const each = {1, 1, 1, channels};
    return outputs() >= channels && (!scale || contains(*scale, {}, each)) &&
           (!bias || contains(*bias, {}, each));
  }
};

// Where the pixels lie that a tap reads for output (0, 0), and how far apart they are.
struct Tap {
  uint64_t row, column;  // the first
  uint32_t channel;
};
struct Plain {
  uint32_t stride_h, stride_w, dilation_h = 1, dilation_w = 1;
  uint32_t channel(uint32_t c) const { return c; }
  Tap tap(uint64_t fh, uint64_t fw) const { return {fh * dilation_h, fw * dilation_w, 0}; }
};
// The image of a layer of stride 2 holds its four phases side by side, for every 32 channels. Where the
// filter has an odd width, the odd columns lie one pixel further right.
struct Phases {
  static constexpr uint32_t stride_h = 1, stride_w = 1, dilation_h = 1, dilation_w = 1;
  bool odd_width;
  uint32_t channel(uint32_t c) const { return c / lanes * 4 * lanes + c % lanes; }
  Tap tap(uint32_t fh, uint32_t fw) const {
    return {fh / 2, fw / 2 + (odd_width && fw % 2), fh % 2 * 2 * lanes + fw % 2 * lanes};
  }
};

// Whether n windows of so many taps lie within a length. Any numbers may come: a product of two fits 64 bits,
// the sum of two products does not.
bool fits(uint32_t n, uint32_t step, uint32_t taps, uint32_t apart, uint32_t length) {
  if (n == 0 || taps == 0) return true;
  uint64_t const last_tap = uint64_t(taps - 1) * apart;
  return last_tap < length && uint64_t(n - 1) * step < length - last_tap;
}
bool fits(coords const& out, coords const& in, Filter const& f, Plain const& form) {
  return fits(out[1], form.stride_h, f.rows(), form.dilation_h, in[1]) &&
         fits(out[2], form.stride_w, f.columns(), form.dilation_w, in[2]);
}

// Those that the kernel reads and writes where they lie.
bool are_flat_floats(values const& v) {
  return lie_side_by_side(v.at) && v.codes->compare_equal(pelk::plain_interface<PlainInterface<float>>);
}

// The loop. What the kernel cannot read or write in place goes by way of the buffers.
template <class Form> class Convolution {
 public:
  Convolution(values const& out, values const& in, Filter const& f, Form const& form)
      : out_(out), in_(in), f_(f), form_(form) {
    tile_ = {.depthwise = f.depthwise, .scale = scale_, .rectified = f.rectified, .most = f.most};
    if (reads_in_place_) {
      tile_.columns = f.columns();
      tile_.image = {nullptr, form.stride_w * step_along(in.at, 2), form.dilation_h * step_along(in.at, 1),
                     form.dilation_w * step_along(in.at, 2)};
      // The cache has few places for lines that lie whole pages apart.
      constexpr int page = 4096 / sizeof(float);
      if (!f.depthwise && tile_.image.next_pixel % page == 0) most_pixels_ = std::min(most_pixels_, 7u);
      tile_.weights = {nullptr, step_along(f.weights.at, 0), step_along(f.weights.at, 1),
                       step_along(f.weights.at, 2)};
    } else {  // there, a tile gets sums that are done, and finishes them
      tile_.start = sums_, tile_.next_start = lanes;
    }
  }

  void run() {
    auto const [images, rows, columns, depth] = out_.at.size;
    for (coords at{}; at[3] < depth; at[3] += float_tile::most_outputs) {
      start(at[3]);
      uint32_t const at_once = rows_at_once();
      for (first_row_ = 0; first_row_ == 0 || first_row_ < f_.rows(); first_row_ += at_once) {
        if (reads_in_place_) take_rows(at_once);
        for (at[0] = 0; at[0] < images; ++at[0])
          for (at[1] = 0; at[1] < rows; ++at[1]) row(at);
      }
    }
  }

 private:
  // The channels of the image that weights can meet. The layout of phases has no groups.
  uint32_t depth_of_image() const { return std::is_same_v<Form, Phases> ? f_.depth() : in_.at.size[3]; }
  // 32 outputs see the input channels from their own number on, as many as they have weights for.
  uint32_t first_input() const {
    return f_.depthwise ? first_output_ : grouped_ ? first_output_ / lanes * lanes : 0;
  }
  uint32_t inputs() const {
    uint32_t const all = depth_of_image(), first = first_input();
    return f_.depthwise ? 1 : first < all ? std::min(grouped_ ? f_.depth() : all, all - first) : 0;
  }
  coords weight(uint32_t fh, uint32_t fw, uint32_t c) const {
    if (f_.outputs_first) return {fh, fw, first_output_, c};
    uint32_t const of_filter = f_.weights.at.size[3];
    return {first_output_ / of_filter * f_.rows() + fh, fw, c, first_output_ % of_filter};
  }

  // Whether the image and the weights are flat floats, and the image has all that the filter sees.
  bool can_read_in_place() const {
    if constexpr (std::is_same_v<Form, Plain>)
      return are_flat_floats(in_) && are_flat_floats(f_.weights) && (!f_.outputs_first || f_.depthwise) &&
             fits(out_.at.size, in_.at.size, f_, form_);
    return false;
  }

  // With the output channels from this one on, as many as a tile takes.
  void start(uint32_t first_output) {
    first_output_ = first_output;
    tile_.outputs = std::min(float_tile::most_outputs, out_.at.size[3] - first_output);
    auto const read = [&](std::optional<values> const& from, float* to, float otherwise) {
      std::fill_n(to, tile_.outputs, otherwise);
      if (from) read_channels(*from, {0, 0, 0, first_output}, tile_.outputs, to);
    };
    read(f_.scale, scale_, 1);
    read(f_.bias, bias_, 0);
    if (reads_in_place_) tile_.inputs = inputs();
  }

  // Of the filter, as many as the cache holds the weights of, with the next ones beside them: all pixels meet
  // these before the others' turn comes. Meanwhile the result holds the sums.
  uint32_t rows_at_once() const {
    constexpr uint64_t cached = 256 << 10;
    uint64_t const of_row = uint64_t(f_.columns()) * inputs() * tile_.outputs * sizeof(float);
    if (!reads_in_place_ || !writes_in_place_ || of_row * f_.rows() <= cached) return std::max(f_.rows(), 1u);
    return uint32_t(std::max<uint64_t>(cached / of_row, 1));
  }
  void take_rows(uint32_t at_once) {
    uint32_t const left = f_.rows() - first_row_;
    bool const last = left <= at_once;
    tile_.rows = std::min(left, at_once);
    tile_.weights.first = f_.weights.at.at<float>(weight(first_row_, 0, 0));
    // Where outputs have several filters, the rows that come next lie behind these, without gaps.
    tile_.weights.ahead = f_.filters > 1 ? at_once * tile_.weights.row : 0;
    tile_.scale = last ? scale_ : nullptr;
    tile_.rectified = last && f_.rectified;
    tile_.start = bias_, tile_.next_start = 0;
  }

  // In tiles of one width, or nearly.
  void row(coords at) {
    uint32_t const columns = out_.at.size[2], tiles = (columns - 1) / most_pixels_ + 1,
                   width = (columns - 1) / tiles + 1;
    if (reads_in_place_)
      tile_.image.first =
          in_.at.at<float>({at[0], at[1] * form_.stride_h + first_row_ * form_.dilation_h, 0, first_input()});
    for (; at[2] < columns; at[2] += width, tile_.image.first += width * tile_.image.next_pixel) {
      tile_.pixels = std::min(width, columns - at[2]);
      if (!reads_in_place_) sum_taps(at);
      if (writes_in_place_) {
        float* const to = out_.at.at<float>(at);
        if (first_row_ > 0) tile_.start = to, tile_.next_start = step_along(out_.at, 2);
        tile_.compute(to, step_along(out_.at, 2));
      } else {
        write(at);
      }
    }
  }

  void write(coords at) {
    tile_.compute(sums_, lanes);
    for (uint32_t p = 0; p < tile_.pixels; ++p, ++at[2])
      write_channels(out_, at, tile_.outputs, sums_ + p * lanes);
  }

  // Of operands of any kind: some channels of a tap at a time become floats.
  void sum_taps(coords at) {
    float_tile t = {
        .pixels = tile_.pixels, .outputs = tile_.outputs, .depthwise = f_.depthwise, .start = bias_};
    t.compute(sums_, lanes);
    t.start = sums_, t.next_start = lanes;
    t.rows = t.columns = 1;
    for (uint32_t fh = 0; fh < f_.rows(); ++fh) {
      uint64_t const row = uint64_t(at[1]) * form_.stride_h + form_.tap(fh, 0).row;
      if (row >= in_.at.size[1]) break;  // below the image, as all that follow
      for (uint32_t fw = 0; fw < f_.columns(); ++fw) {
        Tap const tap = form_.tap(fh, fw);
        uint64_t const column = uint64_t(at[2]) * form_.stride_w + tap.column;
        if (column >= in_.at.size[2]) break;
        t.pixels = std::min<uint64_t>(tile_.pixels,
                                      (in_.at.size[2] - column - 1) / std::max(form_.stride_w, 1u) + 1);
        for (uint32_t c = 0; c < inputs(); c += lanes) {
          t.inputs = std::min(lanes, inputs() - c);
          uint32_t const channel = form_.channel(first_input() + c) + tap.channel,
                         seen = f_.depthwise ? t.outputs : t.inputs;
          read_floats(pixels_, part(in_, {at[0], uint32_t(row), uint32_t(column), channel},
                                    {1, 1, t.pixels, seen}, {1, 1, form_.stride_w, 1}));
          read_weights(fh, fw, c, t.inputs);
          t.image = {pixels_, seen, 0, 0}, t.weights = {weights_, 0, 0, t.outputs};
          t.compute(sums_, lanes);
        }
      }
    }
  }

  void read_weights(uint32_t fh, uint32_t fw, uint32_t c, uint32_t n) {
    uint32_t const outputs = tile_.outputs;
    coords const size = f_.outputs_first ? coords{1, 1, outputs, n} : coords{1, 1, n, outputs};
    read_floats(weights_, part(f_.weights, weight(fh, fw, c), size));
    if (!f_.outputs_first || n == 1) return;
    float by_output[lanes * lanes];
    std::copy_n(weights_, n * outputs, by_output);
    for (uint32_t i = 0; i < n; ++i)
      for (uint32_t o = 0; o < outputs; ++o) weights_[i * outputs + o] = by_output[o * n + i];
  }

  // Into a buffer without gaps.
  static void read_floats(float* to, values const& from) {
    coords const& size = from.at.size;
    alignas(64) char codes[lanes * lanes * 4];
    void* start = codes;
    copy(kernels::flat(&start, from.at.order.bytes, size), from.at);
    from.codes->read_floats(to, codes, size[0] * size[1] * size[2] * size[3]);
  }

  values const out_, in_;
  Filter const& f_;
  Form const form_;
  bool const grouped_ = f_.depth() < depth_of_image();
  bool const reads_in_place_ = can_read_in_place(), writes_in_place_ = are_flat_floats(out_);

  uint32_t most_pixels_ = float_tile::most_pixels;  // of a tile
  uint32_t first_output_ = 0, first_row_ = 0;       // of the filter
  float_tile tile_;  // it is changed from tile to tile: a copy for each would cost a quarter of the speed
  float scale_[float_tile::most_outputs], bias_[float_tile::most_outputs];
  float sums_[float_tile::most_pixels * lanes], pixels_[float_tile::most_pixels * lanes],
      weights_[lanes * lanes];
};

}  // namespace

void multiply_real(values const& out, values const& rows, RealMatrix const& m) {
  Filter const f = {.weights = m.weights, .scale = {}, .bias = m.bias, .outputs_first = m.outputs_first};
  if (!empty(out.at)) Convolution<Plain>(out, rows, f, Plain{1, 1}).run();
}

namespace {

// Taps may lie beyond the image, where they don't count. But not those with gaps between them: a few numbers
// could then ask for years of work.
template <class Form> int convolve(values const& out, Tensor const& in, Filter const& f, Form const& form) {
  auto const [images, rows, columns, depth] = out.at.size;
  if constexpr (std::is_same_v<Form, Plain>)
    if ((form.dilation_h > 1 || form.dilation_w > 1) && !fits(out.at.size, view_of(in).size, f, form))
      return status::error;
  if (images > view_of(in).size[0] || !f.serves(depth)) return status::error;
  if (f.depthwise && (f.depth() != 1 || depth > view_of(in).size[3])) return status::error;
  if (!empty(out.at)) Convolution<Form>(out, in, f, form).run();
  return 0;
}

int convolve_plain(Tensor& out, Tensor const& in, Filter const& f, Tensor const& stride) {
  auto const [b, stride_h, stride_w, d] = stride.get_dims_4();
  return convolve(out, in, f, Plain{stride_h, stride_w});
}

std::optional<Plain> dilated(Tensor const& stride, Tensor const& dilation) {
  float const dh = std::trunc(value(dilation)), dw = std::trunc(value(dilation, {0, 0, 0, 1}));
  if (!(dh >= 0 && dw >= 0 && dh < 0x1p31f && dw < 0x1p31f)) return std::nullopt;
  auto const [b, stride_h, stride_w, d] = stride.get_dims_4();
  return Plain{stride_h, stride_w, uint32_t(dh), uint32_t(dw)};
}

}  // namespace

// What becomes of a layer's results. The names are stored with its ops.
inline float identity(float x) { return x; }
inline float relu(float x) { return std::max(x, 0.0f); }
inline float relu6(float x) { return std::min(relu(x), 6.0f); }

template <float (*F)(float)> Filter activated(Filter f) {
  f.rectified = F != identity;
  f.most = F(INFINITY);
  return f;
}
template <class T, float (*F)(float), class W>
int conv_layer_impl(T& out, T const& in, W const& weights, Tensor const& stride, Tensor const& bias,
                    Tensor const& scale) {
  return convolve_plain(out, in, activated<F>({weights, scale, bias}), stride);
}

template <class T, class W>
int conv_impl(T& out, T const& in, W const& weights, Tensor const& stride, Tensor const& scale) {
  return convolve_plain(out, in, {weights, scale, {}}, stride);
}

// The last tap must lie inside.
template <class T, class W>
int conv_layer_dil_impl(T& out, T const& in, W const& weights, Tensor const& stride, Tensor const& bias,
                        Tensor const& scale, Tensor const& dilation) {
  auto const form = dilated(stride, dilation);
  Filter const f = {weights, scale, bias};
  return form && fits(view_of(out).size, view_of(in).size, f, *form) ? convolve(out, in, f, *form)
                                                                     : status::error;
}

// Float layers pad their own results, which the next layer often needs: the part of `out` that the result is;
// all around it becomes 0. Null where it has no such part.
std::optional<values> inside_of_zeros(Tensor& out, Shape4 const& before, Shape4 const& size) {
  values part = out;
  if (!contains(part, before.dims, size.dims)) return std::nullopt;
  for (int i = 0; i < 4; ++i) {
    uint32_t const start = before.dims[i], end = start + size.dims[i];
    clear({range(part.at, i, 0, start), part.codes});
    clear({range(part.at, i, end, part.at.size[i] - end), part.codes});
    part.at = range(part.at, i, start, size.dims[i]);
  }
  return part;
}

// Weights that don't serve all outputs are those of several filters.
template <float (*F)(float)>
int float_conv_layer(Tensor& out, Tensor const& in, Tensor const& weights, Tensor const& stride,
                     Tensor const& bias, Tensor const& scale, Tensor const& dilation, Shape4 const& before,
                     Shape4 const& size) {
  auto const form = dilated(stride, dilation);
  auto const result = inside_of_zeros(out, before, size);
  uint32_t const outputs = size.dims[3], of_filter = view_of(weights).size[3];
  if (!form || !result || of_filter == 0) return status::error;
  Filter f = activated<F>({weights, scale, bias});
  if (outputs > of_filter) f.filters = (outputs - 1) / of_filter + 1;
  if (f.filters > 1 && (of_filter % lanes != 0 || view_of(weights).size[0] % f.filters != 0))
    return status::error;
  return convolve(*result, in, f, *form);
}

// Weights are [rows, columns, channels, 1].
template <float (*F)(float)>
int float_depthwise_layer(Tensor& out, Tensor const& in, Tensor const& weights, Tensor const& stride,
                          Tensor const& bias, Tensor const& scale, Tensor const& dilation,
                          Shape4 const& before, Shape4 const& size) {
  auto const form = dilated(stride, dilation);
  auto const result = inside_of_zeros(out, before, size);
  Filter const f = {
      .weights = weights, .scale = scale, .bias = bias, .outputs_first = true, .depthwise = true};
  return form && result ? convolve(*result, in, activated<F>(f), *form) : status::error;
}

template <class T, class W>
int conv_layer_impl_s2(T& out, T const& in, W const& weights, Tensor const& stride, Tensor const& bias,
                       Tensor const& scale) {
  if (auto const [b, stride_h, stride_w, d] = stride.get_dims_4(); stride_h != 2 || stride_w != 2) {
    log_line("tarsine/ops/src/conv:219:Oops: s2 conv is not stride 2?");
    return status::error;
  }
  Filter const f = {weights, scale, bias};
  if (view_of(in).size[3] < 4 * kernels::round_up(f.depth(), lanes)) return status::error;
  return convolve(out, in, f, Phases{f.columns() % 2 == 1});
}

// What the layer above reads. The odd columns of a phase follow the even ones, or lie one pixel further
// right. The matrix unit wants no odd rows for a filter of one row, and no odd columns for any other of one
// column: the output has no room for them.
template <class T> int conv_depthtospace(T& out, T const& in, Shape4 const& filter) {
  auto const [images, rows, columns, depth] = view_of(in).size;
  uint32_t const width = filter.dim(1), shift = width > 1 && width % 2;
  bool const one_row = filter.dim(0) == 1, one_column = !one_row && width == 1;
  bool const two = (one_row || one_column) && view_of(out).size[3] <= 2 * kernels::round_up(depth, lanes);
  uint32_t const phases = two ? 2 : 4;
  for (bool const write : {false, true})  // nothing is written unless all fits
    for (uint32_t c = 0; c < depth; c += lanes)
      for (uint32_t i = 0; i < phases; ++i) {
        uint32_t const phase = two && one_column ? 2 * i : i, y = phase / 2, x = phase % 2;
        coords const size = {images, (rows + 1 - y) / 2, (columns + 1 - x) / 2, std::min(lanes, depth - c)};
        coords const to = {0, 0, x * shift, phases * c + i * lanes};
        if (!write && !contains(out, to, size)) return status::error;
        if (write) assign_repeated(part(out, to, size), part(in, {0, y, x, c}, size, {1, 2, 2, 1}));
      }
  return 0;
}

// The weights of some input channels as those of more, the others of which count nothing.
int slicing_weights_impl(Tensor& out, Tensor const& weights, Tensor const& offset) {
  coords const to = view_of(out).size, from = view_of(weights).size;
  if (from[0] < to[0] || from[1] < to[1] || from[3] < to[3]) return status::error;
  uint32_t const first = std::min(offset.get_dims_4()[3], to[2]), n = std::min(from[2], to[2] - first);
  clear(out);
  return assign_repeated(part(out, {0, 0, first, 0}, {to[0], to[1], n, to[3]}),
                         part(weights, {}, {to[0], to[1], n, to[3]}));
}

int bcast_replicate(Tensor& out, Tensor const& x) {
  coords size = view_of(out).size;
  size[3] = std::min(size[3], 1u);
  return contains(x, {}, size) ? assign_repeated(out, part(x, {}, size)) : status::error;
}

// Small constants, which are made while a graph is prepared.
int normalize_channel_scales(cls::PlainFloat& out, cls::PlainFloat const& scales,
                             cls::PlainFloat const& divisor) {
  float const by = value(divisor);
  auto const to = front(out, scales);
  return to ? pointwise(
                  *to, [by](float x) { return x / by; }, scales)
            : status::error;
}
int requantize_bias(cls::QuantInt32& out, cls::PlainFloat const& bias, cls::PlainFloat const&) {
  return assign_front(out, bias);
}

void conv_ops() {
  using namespace cls;
  Cost const one_by_one = {by_products}, of_croutons = {by_products, 0x1p-10f};
  op<conv_impl<Tensor, Tensor>>("Conv2d_valid");
  op<conv_impl<PlainFloat, PlainFloat>>("Conv2d_valid", SNAIL);
  op<conv_impl<QUint8Crouton, QuantUint8>>("Conv2d_valid");
  op<conv_impl<QUint8WideCrouton, QuantUint8>>("Conv2d_valid");
  op<conv_impl<QUint16Crouton, QuantUint8>>("Conv2d_valid", SNAIL);

  op<conv_layer_impl<Tensor, identity, Tensor>>("ConvLayer_valid");
  op<conv_layer_impl<PlainFloat, identity, PlainFloat>>("ConvLayer_valid", one_by_one);
  op<conv_layer_impl<F16Crouton, identity, F16Crouton>>("ConvLayer_valid");
  op<conv_layer_impl<QuantUint8, identity, QuantUint8>>("ConvLayer_valid", one_by_one);
  op<conv_layer_impl<QuantUint16, identity, QuantUint8>>("ConvLayer_valid");
  op<conv_layer_impl<QUint8Crouton, identity, QuantUint8>>("ConvLayer_valid", of_croutons);
  op<conv_layer_impl<QUint8WideCrouton, identity, QuantUint8>>("ConvLayer_valid", of_croutons);
  op<conv_layer_impl<F16Crouton, identity, PlainFloat16>>("ConvLayer_valid");

  op<float_conv_layer<identity>>("FloatConvLayer");
  op<float_conv_layer<relu>>("FloatConvLayer_relu");
  op<float_conv_layer<relu6>>("FloatConvLayer_relu6");
  op<float_depthwise_layer<identity>>("FloatDepthwiseConvLayer");
  op<float_depthwise_layer<relu>>("FloatDepthwiseConvLayer_relu");
  op<float_depthwise_layer<relu6>>("FloatDepthwiseConvLayer_relu6");

  op<conv_layer_dil_impl<Tensor, Tensor>>("ConvLayer_valid.dilated");
  op<conv_layer_dil_impl<PlainFloat, PlainFloat>>("ConvLayer_valid.dilated", one_by_one);
  op<conv_layer_dil_impl<QuantUint8, QuantUint8>>("ConvLayer_valid.dilated", one_by_one);
  op<conv_layer_dil_impl<QuantUint16, QuantUint8>>("ConvLayer_valid.dilated", one_by_one);
  op<conv_layer_dil_impl<QUint8Crouton, QuantUint8>>("ConvLayer_valid.dilated", of_croutons);
  op<conv_layer_dil_impl<QUint8WideCrouton, QuantUint8>>("ConvLayer_valid.dilated", of_croutons);
  op<conv_layer_dil_impl<PlainFloat16, PlainFloat16>>("ConvLayer_valid.dilated", one_by_one);

  op<conv_layer_impl_s2<Tensor, Tensor>>("ConvLayer_stride2");
  op<conv_layer_impl_s2<PlainFloat, PlainFloat>>("ConvLayer_stride2", one_by_one);
  op<conv_layer_impl_s2<QuantUint8, QuantUint8>>("ConvLayer_stride2", one_by_one);
  op<conv_layer_impl_s2<QuantUint16, QuantUint8>>("ConvLayer_stride2");
  op<conv_layer_impl_s2<QUint8Crouton, QuantUint8>>("ConvLayer_stride2", of_croutons);
  op<conv_layer_impl_s2<QUint8WideCrouton, QuantUint8>>("ConvLayer_stride2", of_croutons);

  op<conv_layer_impl<Tensor, relu, Tensor>>("ConvLayer_valid_relu");
  op<conv_layer_impl<Tensor, relu6, Tensor>>("ConvLayer_valid_relu6");
  op<conv_layer_impl<PlainFloat, relu, PlainFloat>>("ConvLayer_valid_relu", one_by_one);
  op<conv_layer_impl<PlainFloat, relu6, PlainFloat>>("ConvLayer_valid_relu6");
  op<conv_layer_impl<QuantUint8, relu, QuantUint8>>("ConvLayer_valid_relu", one_by_one);
  op<conv_layer_impl<QUint8Crouton, relu, QuantUint8>>("ConvLayer_valid_relu", of_croutons);
  op<conv_layer_impl<QUint8WideCrouton, relu, QuantUint8>>("ConvLayer_valid_relu", of_croutons);

  op<normalize_channel_scales>("scale_normalizing");
  op<requantize_bias>("requant_bias");

  op<conv_depthtospace<Tensor>>("ConvLayer_SpaceToDepth_stride2");
  op<conv_depthtospace<PlainFloat>>("ConvLayer_SpaceToDepth_stride2", SNAIL);
  op<conv_depthtospace<QuantUint8>>("ConvLayer_SpaceToDepth_stride2", SNAIL);
  op<conv_depthtospace<QuantUint16>>("ConvLayer_SpaceToDepth_stride2", SNAIL);

  op<slicing_weights_impl>("SlicingWeights");
  op<bcast_replicate>("ConvLayer.bcast_replicate");
}
