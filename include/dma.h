// Copies that go on while the program does something else.
#pragma once
#include <cstddef>

#include "platform/user_dma.h"

namespace pelk {

// What may be asked for with a transfer; other bits are ignored.
enum dma_flags : uint32_t {
  dma_order = 1u << 30,
  dma_bypass_src = 1u << 29,
  dma_bypass_dst = 1u << 28,
  dma_compressed_src = 1u << 27,
  dma_compressed_dst = 1u << 26
};

struct dma_2d {  // rows of `width` bytes
  void* dst;
  void const* src;
  size_t width, height, dst_stride, src_stride;
};

// Up to `slots` transfers at once, which finish in the order in which they were asked for. A further one
// waits for the oldest. Only one thread may use it.
template <uint32_t slots> class DmaRing {
 public:
  using dma_id = uint32_t;
  DmaRing();
  ~DmaRing() { wait_all(); }
  DmaRing(DmaRing const&) = delete;

  dma_id do_memcpy(void* dst, void const* src, size_t bytes, uint32_t flags = 0);
  dma_id do_memcpy2d(dma_2d const&, uint32_t flags = 0);  // the last id; next_id() - 1 where nothing moved
  void wait_for(dma_id);  // returns at once for ids that are long done or were never given
  void wait_all() { wait_for(next_ - 1); }
  dma_id next_id() const { return next_; }

 private:
  dma_id submit(dma_2d const&, uint32_t control);  // of one descriptor

  dma_id next_ = 0;
  user_dma_descriptor* tail_;
  user_dma_descriptor_2d ring_[slots];  // by the low bits of the id
};

// The transfers of a graph, for the thread that runs it.
class DMA_Manager : public DmaRing<256> {};

// The same for any other thread: lives on its stack while it copies.
class OverlappedDMA : public DmaRing<16> {
 public:
  void wait() { wait_all(); }
};

}  // namespace pelk
