#include "include/dma.h"

#include <algorithm>

namespace pelk {

namespace {
constexpr uint32_t all_flags = 31u << 26, two_dimensional = 1u << 24, length_bits = 0xFFFFFF;
constexpr size_t most_bytes = 0xFFFF00, most_rows = 0xFFFF;  // of one descriptor
}  // namespace

template <uint32_t slots> DmaRing<slots>::DmaRing() : tail_(&ring_[slots - 1]) {
  for (user_dma_descriptor& d : ring_) d.control = user_dma_descriptor::done;
}

template <uint32_t slots> uint32_t DmaRing<slots>::submit(dma_2d const& c, uint32_t control) {
  wait_for(next_ - slots);
  user_dma_descriptor_2d& d = ring_[next_ % slots];
  d.next = nullptr, d.src = c.src, d.dst = c.dst, d.word4 = 0;
  d.roiwidth = c.width, d.roiheight = c.height, d.srcstride = c.src_stride, d.dststride = c.dst_stride;
  d.srcwidthoffset = d.dstwidthoffset = 0;
  d.control.store(control, std::memory_order_relaxed);
  user_dma_link(tail_, &d);
  tail_ = &d;
  return next_++;
}

template <uint32_t slots>
uint32_t DmaRing<slots>::do_memcpy(void* dst, void const* src, size_t bytes, uint32_t flags) {
  dma_2d c = {dst, src, 0, 0, 0, 0};
  for (; bytes > most_bytes; bytes -= most_bytes) {
    submit(c, (flags & all_flags) | most_bytes);
    c.dst = static_cast<char*>(c.dst) + most_bytes, c.src = static_cast<char const*>(c.src) + most_bytes;
  }
  return submit(c, (flags & all_flags) | uint32_t(bytes));
}

template <uint32_t slots> uint32_t DmaRing<slots>::do_memcpy2d(dma_2d const& all, uint32_t flags) {
  bool const fits = std::max({all.width, all.dst_stride, all.src_stride}) <= 0xFFFF;  // else row by row
  dma_2d c = all;
  for (size_t left = all.height; left > 0; left -= c.height) {
    c.height = fits ? std::min(left, most_rows) : 1;
    if (fits)
      submit(c, (flags & all_flags) | two_dimensional | (c.width * c.height & length_bits));
    else
      do_memcpy(c.dst, c.src, c.width, flags);
    c.dst = static_cast<char*>(c.dst) + c.height * c.dst_stride;
    c.src = static_cast<char const*>(c.src) + c.height * c.src_stride;
  }
  return next_ - 1;
}

template <uint32_t slots> void DmaRing<slots>::wait_for(dma_id id) {
  if (next_ - id - 1 >= slots) return;
  while (!(ring_[id % slots].control.load(std::memory_order_acquire) & user_dma_descriptor::done))
    user_dma_poll();
}

template class DmaRing<256>;
template class DmaRing<16>;

}  // namespace pelk
