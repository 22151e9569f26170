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

// The transfers of a graph. Only the thread that runs the graph may use it.
class DMA_Manager {
 public:
  using dma_id = uint32_t;
  DMA_Manager();
  ~DMA_Manager() { wait_all(); }
  DMA_Manager(DMA_Manager const&) = delete;

  dma_id do_memcpy(void* dst, void const* src, size_t bytes, uint32_t flags = 0);
  dma_id do_memcpy2d(dma_2d const&, uint32_t flags = 0);  // the last id; next_id() - 1 where nothing moved
  void wait_for(dma_id);  // returns at once for ids that are long done or were never given
  void wait_all() { wait_for(next_ - 1); }
  dma_id next_id() const { return next_; }

 private:
  static constexpr uint32_t slots = 256;
  user_dma_descriptor_2d& slot();  // free for the next transfer
  dma_id submit(user_dma_descriptor_2d&);

  uint32_t next_ = 0;
  user_dma_descriptor* tail_;
  user_dma_descriptor_2d ring_[slots];
};

// The same for any other thread: lives on its stack while it copies.
class OverlappedDMA {
 public:
  OverlappedDMA();
  ~OverlappedDMA() { wait(); }
  void do_memcpy2d(dma_2d const&);
  void wait();

 private:
  static constexpr uint32_t slots = 16;
  uint32_t issued_ = 0;
  user_dma_descriptor* tail_;
  user_dma_descriptor_2d ring_[slots];
};

}  // namespace pelk
