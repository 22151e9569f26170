// Copies between flat tensors that go on when the op is done.
#pragma once
#include "include/dma.h"
#include "include/tensor_access.h"

// out = in, for parts of one size. Where both are flat, hold whole pixels and have one encoding, the DMA
// engine does it: the op needs the flag `uses_dma`, so that the graph waits. Anything else is done at once.
// Returns the status of the op.
inline int start_transfer(pelk::DMA_Manager& dma, values out, values in) {
  auto const whole_pixels = [](kernels::view const& v) {
    return v.order.flat() && v.every == coords{1, 1, 1, 1} && v.order.step[2] == v.size[3];
  };
  bool const plain = whole_pixels(out.at) && whole_pixels(in.at) && out.codes->compare_equal(*in.codes);
  if (!plain || out.at.size != in.at.size) return assign_repeated(out, in);
  if (empty(in.at)) return 0;

  join_rows(out.at, in.at);
  auto const [images, rows, columns, channels] = in.at.size;
  size_t const bytes = in.at.order.bytes, row = bytes * columns * channels;
  size_t const out_stride = bytes * out.at.order.step[1], in_stride = bytes * in.at.order.step[1];
  for (uint32_t b = 0; b < images; ++b) {
    void* const to = out.at.at<void>({b, 0, 0, 0});
    void const* const from = in.at.at<void>({b, 0, 0, 0});
    if (rows == 1 || (out_stride == row && in_stride == row))
      dma.do_memcpy(to, from, rows * row);
    else
      dma.do_memcpy2d({to, from, row, rows, out_stride, in_stride});
  }
  return 0;
}
