// The processor's DMA engine. It works through a chain of descriptors and marks each one when it is done.
//
// Here a transfer is done on the calling thread, at once or, where a test wants it so, when the thread polls.
// So chains of different threads never meet.
#pragma once
#include <atomic>
#include <cstdint>

struct user_dma_descriptor {
  static constexpr uint32_t done = 1u << 31;  // in `control`; its other fields: see type() and length()
  user_dma_descriptor* next;
  std::atomic<uint32_t> control;
  uint32_t word4;  // of the two-dimensional form
  void const* src;
  void* dst;
  uint32_t type() const { return control.load(std::memory_order_relaxed) >> 24 & 3; }
  uint32_t length() const { return control.load(std::memory_order_relaxed) & 0xFFFFFF; }
};

// Type 1: rows of bytes, some way apart. The rows and their width say how much moves, not the length.
struct user_dma_descriptor_2d : user_dma_descriptor {
  uint16_t roiwidth, roiheight, srcstride, dststride, srcwidthoffset, dstwidthoffset;
};

// Appends a descriptor, or a chain of them, behind `tail`; an idle engine starts.
void user_dma_link(user_dma_descriptor* tail, user_dma_descriptor*);
void user_dma_start(user_dma_descriptor*);  // a new chain
uint32_t user_dma_poll();                   // the engine's status; may yield the processor
uint32_t user_dma_wait();                   // the same, once the engine is idle
