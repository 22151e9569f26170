/*
 * Copies memory through DMA descriptors that are linked into a chain. A ring hands out its slots
 * in turn: free_descriptor waits for the slot's earlier transfer, describe fills it in, and submit
 * links it behind the tail and returns its id. Larger copies are cut into pieces, and the caller
 * gets the id of the last one. Nothing here takes a lock, so a ring must not be used by two
 * threads at once.
 */
#include "include/dma.h"

#include <algorithm>

#include "include/dma_descriptor.h"

namespace pelk {
namespace {

constexpr uint32_t all_flags =
    dma_order | dma_bypass_src | dma_bypass_dst | dma_compressed_src | dma_compressed_dst;
constexpr uint32_t most_bytes = 0xFFFF00;  // of one transfer; the next one begins as aligned as this one
constexpr size_t most_2d = 0xFFFF;         // of each number of a two-dimensional one

constexpr uint32_t control_word(uint32_t flags, uint32_t bytes) {
  return dma_desc::length.with(flags & all_flags, bytes);
}

void describe(PortableDMA& d, void* dst, void const* src, uint32_t control) {
  d.next = nullptr;
  d.src = src;
  d.dst = dst;
  d.control.store(control, std::memory_order_relaxed);
}

void wait_until_done(PortableDMA const& d) {
  while (!get_dma_desc(d, dma_desc::dstate)) user_dma_poll();
}

void skip_rows(dma_2d& copy, size_t rows) {
  copy.dst = static_cast<char*>(copy.dst) + rows * copy.dst_stride;
  copy.src = static_cast<char const*>(copy.src) + rows * copy.src_stride;
  copy.height -= rows;
}

}  // namespace

// ---- Rings

template <uint32_t slots> void DmaRing<slots>::reset() {
  next_ = 0;
  // The first transfer is linked behind the last slot. All slots are marked as done below, or
  // free_descriptor would wait for transfers that never were.
  tail_ = &ring_[slots - 1];
  for (PortableDMA& d : ring_) d.control.store(dma_desc::dstate.mask(), std::memory_order_relaxed);
}

template <uint32_t slots> PortableDMA2D& DmaRing<slots>::free_descriptor() {
  // With 16 slots, id 20 takes slot 4 and so waits for id 4. Only submit advances next_, so each
  // descriptor must be submitted before another is asked for.
  PortableDMA2D& d = ring_[next_ % slots];
  wait_until_done(d);
  return d;
}

template <uint32_t slots> uint32_t DmaRing<slots>::submit(PortableDMA& d) {
  user_dma_link(tail_, &d);
  tail_ = &d;
  return next_++;
}

template <uint32_t slots>
uint32_t DmaRing<slots>::do_memcpy_short(void* dst, void const* src, uint32_t bytes, uint32_t flags) {
  PortableDMA& d = free_descriptor();
  describe(d, dst, src, control_word(flags, bytes));
  return submit(d);
}

// The two extents and both strides must fit into 16 bits, which do_memcpy2d sees to.
template <uint32_t slots> uint32_t DmaRing<slots>::do_memcpy2d_short(dma_2d const& copy, uint32_t flags) {
  PortableDMA2D& d = free_descriptor();
  uint32_t const control = control_word(flags, uint32_t(copy.width * copy.height));
  describe(d, copy.dst, copy.src, dma_desc::desctype.with(control, 1));
  d.word4 = 0;
  d.roiwidth = uint16_t(copy.width);
  d.roiheight = uint16_t(copy.height);
  d.srcstride = uint16_t(copy.src_stride);
  d.dststride = uint16_t(copy.dst_stride);
  d.srcwidthoffset = d.dstwidthoffset = 0;
  return submit(d);
}

// 0x1FFFF00 bytes go as 0xFFFF00, 0xFFFF00 and 0x100. A copy of 0 bytes still submits one
// transfer, so there is an id to wait for.
template <uint32_t slots>
uint32_t DmaRing<slots>::do_memcpy(void* dst, void const* src, size_t bytes, uint32_t flags) {
  auto* const to = static_cast<char*>(dst);
  auto const* const from = static_cast<char const*>(src);
  size_t done = 0;
  for (; bytes - done > most_bytes; done += most_bytes)
    do_memcpy_short(to + done, from + done, most_bytes, flags);
  return do_memcpy_short(to + done, from + done, uint32_t(bytes - done), flags);
}

template <uint32_t slots> uint32_t DmaRing<slots>::do_memcpy2d(dma_2d copy, uint32_t flags) {
  // The height is left out of this test since it can be cut: 100000 rows go as 65535 and 34465.
  // Too large a width or stride forces a linear copy for each row.
  if (std::max({copy.width, copy.dst_stride, copy.src_stride}) > most_2d) {
    dma_id last = 0;
    for (; copy.height > 0; skip_rows(copy, 1)) last = do_memcpy(copy.dst, copy.src, copy.width, flags);
    return last;
  }
  for (; copy.height > most_2d; skip_rows(copy, most_2d)) {
    dma_2d piece = copy;
    piece.height = most_2d;
    do_memcpy2d_short(piece, flags);
  }
  return do_memcpy2d_short(copy, flags);
}

// A descriptor serves another id only once it is done.
template <uint32_t slots> void DmaRing<slots>::wait_for(dma_id id) {
  // With 16 slots and next_ at 20, id 18 has 1 later transfer and is waited for in slot 2. Id 2
  // has 17, so its slot has been reused and it must be done. Unsigned arithmetic keeps this right
  // when the ids wrap around.
  uint32_t const later_transfers = next_ - id - 1;
  if (later_transfers < slots) wait_until_done(ring_[id % slots]);
}

// The members are defined in this source, so a ring of another size needs its own line here to
// link.
template class DmaRing<256>;
template class DmaRing<16>;

// ---- Single copies

uint32_t dma_linear(void* dst, void const* src, uint32_t bytes, PortableDMA& d) {
  describe(d, dst, src, control_word(dma_bypass_src, bytes));
  user_dma_start(&d);
  return user_dma_wait();
}

// The descriptor lives on this stack frame. It must be done before the function returns, and the
// tail must then point to something that outlives it.
void dma_memcpy(void* dst, void const* src, uint32_t bytes, PortableDMA** tail) {
  static PortableDMA end_of_chain;
  PortableDMA d;
  describe(d, dst, src, control_word(0, bytes));
  user_dma_link(*tail, &d);
  wait_until_done(d);
  *tail = &end_of_chain;
}

}  // namespace pelk
