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
  using dma_id = uint32_t;  // transfers are counted from 0
  DmaRing() { reset(); }
  ~DmaRing() { wait_all(); }
  DmaRing(DmaRing const&) = delete;

  // Queue a copy of any size, in as many transfers as it takes, and return the id of the last one; 0 where
  // there was none. `flags`: of dma_flags. Nobody may touch the memory before that id is waited for.
  dma_id do_memcpy(void* dst, void const* src, size_t bytes, uint32_t flags = 0);
  dma_id do_memcpy2d(dma_2d, uint32_t flags = 0);
  // The same in one transfer: fewer than 2^24 bytes, or numbers that fit in 16 bits each.
  dma_id do_memcpy_short(void* dst, void const* src, uint32_t bytes, uint32_t flags = 0);
  dma_id do_memcpy2d_short(dma_2d const&, uint32_t flags = 0);

  void wait_for(dma_id);  // returns at once for ids that are long done or were never given
  void wait_all() { wait_for(next_ - 1); }
  dma_id next_id() const { return next_; }
  void reset();  // counts from 0 again; no transfer may be pending

 private:
  user_dma_descriptor_2d& free_descriptor();  // that of the next id
  dma_id submit(user_dma_descriptor&);

  dma_id next_;
  user_dma_descriptor* tail_;
  user_dma_descriptor_2d ring_[slots];  // by the low bits of the id
};

// The transfers of a graph, for the thread that runs it.
class DMA_Manager : public DmaRing<256> {};

// The same for any other thread: lives on its stack while it copies.
class OverlappedDMA : public DmaRing<16> {};

}  // namespace pelk
