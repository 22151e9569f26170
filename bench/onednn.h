// oneDNN's convolutions of 8 bits or of floats, on one core.
#pragma once
#include <algorithm>
#include <array>
#include <dnnl.hpp>
#include <functional>
#include <unordered_map>

#include "tests/support/convolution.h"

// The constructor lets oneDNN choose a primitive and its layouts, then makes and fills a memory
// for each argument in those layouts. After that run() can be repeated on the same data.
class OneDnn {
 public:
  // On square images, with the same padding on all sides.
  OneDnn(test::convolution const& c, int64_t size, int64_t padding, bool floats = false)
      : OneDnn(c, {size, size}, {padding, padding}, floats) {}
  // Rows come before columns; `padding` is that before the first of them.
  OneDnn(test::convolution const& c, std::array<int64_t, 2> size, std::array<int64_t, 2> padding,
         bool floats) {
    using namespace dnnl;
    using type = memory::data_type;
    auto const type_of = [&](type of_codes) { return floats ? type::f32 : of_codes; };
    // With format_tag::any oneDNN picks the layout, so buffers are made from the descriptors of
    // `chosen`, not from these.
    auto const any = [](memory::dims size, type t) { return memory::desc(size, t, memory::format_tag::any); };
    // The pixels from the first to the last that a filter covers: 3 rows with a dilation of 2 span
    // (3 - 1) * 2 + 1 = 5.
    int64_t const row_span = int64_t(c.rows - 1) * c.row_dilation + 1,
                  column_span = int64_t(c.columns - 1) * c.column_dilation + 1;
    // The padding behind follows from the output's extent: 112 outputs at stride 2, with a span of
    // 3 on 224 pixels and none before, need 111 * 2 + 3 - 224 = 1. Pixels left over at the end
    // would make it negative, hence the 0.
    auto const after = [&](int axis, uint32_t extent, int64_t span) {
      return std::max<int64_t>((int64_t(extent) - 1) * c.stride + span - size[axis] - padding[axis], 0);
    };
    // oneDNN counts the pixels skipped between two weights, so a dilation of 1 becomes 0.
    memory::dims const stride = {c.stride, c.stride}, before = {padding[0], padding[1]},
                       behind = {after(0, c.height, row_span), after(1, c.width, column_span)},
                       gaps = {c.row_dilation - 1, c.column_dilation - 1};
    memory::dims weights = {c.out_depth, c.in_depth, c.rows, c.columns};
    // The extra dimension in front is that of the groups: one per channel, each with one output
    // and one input.
    if (c.depthwise) weights = {c.out_depth, 1, 1, c.rows, c.columns};
    memory::desc const image = any({1, c.depthwise ? c.out_depth : c.in_depth, size[0], size[1]},
                                   type_of(type::u8)),
                       filters = any(weights, type_of(type::s8)),
                       bias = any({c.out_depth}, type_of(type::s32)),
                       result = any({1, c.out_depth, c.height, c.width}, type_of(type::u8));
    primitive_attr scales;  // of the codes, one for each channel
#if DNNL_VERSION_MAJOR < 3
    if (!floats) scales.set_output_scales(1 << 1, std::vector<float>(c.out_depth, 0.001f));
    convolution_forward::primitive_desc const chosen(
        {prop_kind::forward_inference, algorithm::convolution_direct, image, filters, bias, result, stride,
         gaps, before, behind},
        scales, engine_);
#else
    if (!floats) {
      // The mask names dimensions of the weights: the output channels, or groups and outputs per
      // group if depthwise. Both give out_depth scales.
      scales.set_scales_mask(DNNL_ARG_WEIGHTS, c.depthwise ? 0b11 : 0b1);
      // The attribute holds just the mask; the scales are passed with each run, as floats even
      // where the data are codes.
      add(DNNL_ARG_ATTR_SCALES | DNNL_ARG_WEIGHTS, {{c.out_depth}, type::f32, memory::format_tag::a}, true);
    }
    convolution_forward::primitive_desc const chosen(engine_, prop_kind::forward_inference,
                                                     algorithm::convolution_direct, image, filters, bias,
                                                     result, stride, gaps, before, behind, scales);
#endif
    convolution_ = convolution_forward(chosen);
    add(DNNL_ARG_SRC, chosen.src_desc(), floats);
    add(DNNL_ARG_WEIGHTS, chosen.weights_desc(), floats);
    add(DNNL_ARG_BIAS, chosen.bias_desc(), floats);
    add(DNNL_ARG_DST, chosen.dst_desc(), floats);
  }
  // execute() may return before the work is done, so a run includes the wait.
  void run() {
    convolution_.execute(stream_, arguments_);
    stream_.wait();
  }

 private:
  // Random bytes fill the integer types, four for each 32-bit bias; floats are thousandths, such
  // as 0.25 from 250.
  void add(int argument, dnnl::memory::desc const& desc, bool floats) {
    dnnl::memory const data(desc, engine_);
    if (floats)
      std::generate_n(static_cast<float*>(data.get_data_handle()), desc.get_size() / sizeof(float),
                      [] { return float(test::up_to(1000)) / 1000; });
    else
      std::generate_n(static_cast<uint8_t*>(data.get_data_handle()), desc.get_size(),
                      std::ref(test::random_number));
    arguments_.emplace(argument, data);
  }
  // Stays in front of stream_, which is initialised from it.
  dnnl::engine engine_{dnnl::engine::kind::cpu, 0};
  dnnl::stream stream_{engine_};
  dnnl::convolution_forward convolution_;
  std::unordered_map<int, dnnl::memory> arguments_;
};
